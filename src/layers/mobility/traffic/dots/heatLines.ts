import {
  ClassificationType,
  Color,
  GeometryInstance,
  GroundPolylineGeometry,
  GroundPolylinePrimitive,
  Material,
  PolylineMaterialAppearance,
  type Scene,
} from '@cesium/engine';
import { segmentLengths } from './dotMotion.ts';
import type { DotRoad } from './dotRoads.ts';
import { congestionBucket } from './dotStyle.ts';

const TRAFFIC_HEAT_LINE_CAP = 400;
const TRAFFIC_HEAT_ALPHA = 0.55;
const TRAFFIC_HEAT_PULSE = 0.2;

/** Red glowing lines along jammed roads and faint amber ones along slow roads, draped over the 3D tiles. */
export class HeatLines {
  count = 0;
  readonly #scene: Scene;
  #primitives: GroundPolylinePrimitive[] = [];
  #glow: Color | null = null;
  #isSupported: boolean | undefined;

  constructor(scene: Scene) {
    this.#scene = scene;
  }

  rebuild(roads: readonly DotRoad[], isMono: boolean): void {
    this.remove();
    const congested = roads
      .map((road) => ({ road, bucket: congestionBucket(road.flow) }))
      .filter(({ road, bucket }) => !road.flow?.closure && (bucket === 'jam' || bucket === 'slow'))
      .map((line) => ({ ...line, lengthM: segmentLengths(line.road.waypoints).reduce((sum, length) => sum + length) }))
      .filter(({ lengthM }) => lengthM > 1)
      .sort((a, b) => a.bucket.localeCompare(b.bucket) || b.lengthM - a.lengthM);
    if (congested.length === 0 || !this.#canDrape()) return;
    if (congested.length > TRAFFIC_HEAT_LINE_CAP) {
      console.info(
        `[Data:Traffic] Heat-lines capped at ${TRAFFIC_HEAT_LINE_CAP} (${congested.length} congested roads in view)`,
      );
    }
    const kept = congested.slice(0, TRAFFIC_HEAT_LINE_CAP);
    const roadsOf = (bucket: string) => kept.filter((line) => line.bucket === bucket).map(({ road }) => road);
    const glow = Material.fromType(Material.PolylineGlowType, {
      glowPower: 0.25,
      color: Color.fromCssColorString(isMono ? '#ffffff' : '#e05252').withAlpha(TRAFFIC_HEAT_ALPHA),
    });
    const faint = Material.fromType(Material.ColorType, {
      color: Color.fromCssColorString(isMono ? '#b3b3b3' : '#f0b23e').withAlpha(0.2),
    });
    this.#add(roadsOf('jam'), 9, glow);
    this.#add(roadsOf('slow'), 4, faint);
    this.#glow = glow.uniforms.color;
    this.count = kept.length;
  }

  pulse(now: number): void {
    if (this.#glow) this.#glow.alpha = TRAFFIC_HEAT_ALPHA + TRAFFIC_HEAT_PULSE * Math.sin(now / 260);
  }

  remove(): void {
    for (const primitive of this.#primitives) this.#scene.groundPrimitives.remove(primitive);
    this.#primitives = [];
    this.#glow = null;
    this.count = 0;
  }

  #canDrape(): boolean {
    if (this.#isSupported === undefined) {
      this.#isSupported = GroundPolylinePrimitive.isSupported(this.#scene);
      if (!this.#isSupported) console.warn('[Data:Traffic] No support for ground polylines — heat-lines disabled');
    }
    return this.#isSupported;
  }

  #add(roads: readonly DotRoad[], width: number, material: Material): void {
    if (roads.length === 0) return;
    const primitive = new GroundPolylinePrimitive({
      geometryInstances: roads.map(
        ({ waypoints }) =>
          new GeometryInstance({ geometry: new GroundPolylineGeometry({ positions: [...waypoints], width }) }),
      ),
      appearance: new PolylineMaterialAppearance({ material }),
      classificationType: ClassificationType.CESIUM_3D_TILE,
      allowPicking: false,
    });
    this.#primitives.push(this.#scene.groundPrimitives.add(primitive));
  }
}
