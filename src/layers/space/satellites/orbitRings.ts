import {
  ArcType,
  type Color,
  ColorGeometryInstanceAttribute,
  GeometryInstance,
  PolylineColorAppearance,
  PolylineGeometry,
  Primitive,
  PrimitiveCollection,
} from '@cesium/engine';
import { gstime } from 'satellite.js';
import { computeOrbitPath, orbitFrameModelMatrix } from '../orbits/propagation.ts';
import type { Satellite } from './satelliteCatalog.ts';
import { ISS_NORAD_ID } from './satelliteClasses.ts';

/** The orbits of the ISS and of the followed satellite. Each is computed once; afterwards only its matrix turns. */
export class OrbitRings {
  readonly primitives = new PrimitiveCollection({ show: false });
  readonly #rings = new Map<number, { primitive: Primitive; gmstAtBake: number }>();

  /** A satellite that has a ring keeps it. */
  add({ noradId, satrec }: Satellite, color: Color, date: Date): void {
    if (this.#rings.has(noradId)) return;
    const positions = computeOrbitPath(satrec, date);
    if (positions.length < 2) return;
    const primitive = new Primitive({
      geometryInstances: new GeometryInstance({
        geometry: new PolylineGeometry({
          positions,
          width: noradId === ISS_NORAD_ID ? 2.5 : 2,
          arcType: ArcType.NONE,
          vertexFormat: PolylineColorAppearance.VERTEX_FORMAT,
        }),
        attributes: {
          color: ColorGeometryInstanceAttribute.fromColor(color.withAlpha(0.6)),
          depthFailColor: ColorGeometryInstanceAttribute.fromColor(color.withAlpha(0.35)),
        },
      }),
      appearance: new PolylineColorAppearance({ translucent: true }),
      depthFailAppearance: new PolylineColorAppearance({ translucent: true }),
      asynchronous: false,
      allowPicking: false,
    });
    this.primitives.add(primitive);
    this.#rings.set(noradId, { primitive, gmstAtBake: gstime(date) });
  }

  remove(noradId: number): void {
    this.primitives.remove(this.#rings.get(noradId)?.primitive);
    this.#rings.delete(noradId);
  }

  clear(): void {
    this.primitives.removeAll();
    this.#rings.clear();
  }

  rotate(date: Date): void {
    for (const { primitive, gmstAtBake } of this.#rings.values()) {
      orbitFrameModelMatrix(gmstAtBake, date, primitive.modelMatrix);
    }
  }
}
