import { Cartesian3, Color, PrimitiveCollection } from '@cesium/engine';
import { haversineKm } from '../../../../../contract/geo.ts';
import type { GlobeViewer } from '../../../../engine/globeViewer.ts';
import { nearest } from '../../nearest.ts';
import type { CctvParts, CctvRecord } from '../cctvState.ts';
import { computeFrustumGeometry, type FrustumPositions, frustumCartesians } from '../model/frustum.ts';
import { isHeadingEstimated } from '../model/pose.ts';
import { createLines, createViewshedPrimitive } from './shapes.ts';

/** The active camera and its nearest neighbours. */
const VISIBLE_SET_SIZE = 14;
const NEIGHBOR_FACTOR = 0.92;
const MIN_KM_PER_DEGREE = 111;

const LINE_COLOR = Color.fromCssColorString('#2fe0ff');
const ACTIVE_CAP_COLOR = Color.fromCssColorString('#d7ff8d');
const ACTIVE_EDGE_COLOR = Color.fromCssColorString('#8dff87');

interface Look {
  readonly active: boolean;
  readonly viewshed: boolean;
  readonly dashed: boolean;
  /** Its picture stands in the scene, and its lines show through buildings. */
  readonly projected: boolean;
}

/** Frustum lines and viewshed volumes. Only cameras on show have any. */
export class Coverage {
  readonly #parts: CctvParts;
  /** Holds all that the layer draws but its icons. */
  #shapes: PrimitiveCollection | null = null;
  readonly #drawn = new Map<CctvRecord, { readonly look: Look; readonly shapes: PrimitiveCollection }>();

  constructor(parts: CctvParts) {
    this.#parts = parts;
  }

  attach(viewer: GlobeViewer): void {
    this.#shapes = viewer.scene.primitives.add(new PrimitiveCollection());
  }

  detach(viewer: GlobeViewer): void {
    viewer.scene.primitives.remove(this.#shapes);
    this.#shapes = null;
    this.#drawn.clear();
  }

  get shapes(): PrimitiveCollection {
    return this.#shapes!;
  }

  get drawnCount(): number {
    return this.#drawn.size;
  }

  /** Measures the scene without anything of this layer in the way. */
  whileHidden<T>(measure: () => T): T {
    const { icons, state } = this.#parts;
    this.shapes.show = false;
    icons.setShown(false);
    try {
      return measure();
    } finally {
      this.shapes.show = true;
      icons.setShown(state.enabled);
    }
  }

  /** Puts the camera on the ground as it is known now, with everything that belongs to it. */
  applyFrustumGeometry(record: CctvRecord): NonNullable<CctvRecord['frustum']> {
    const { ground, projections, calibrations, state, services } = this.#parts;
    const pose = ground.footprintPose(record);
    const geometry = computeFrustumGeometry(pose, ground.groundAltFor(record), ground.footprintSupportsFor(record));
    const positions = frustumCartesians(geometry);
    const before = record.frustum?.positions;
    const isSame = (name: keyof FrustumPositions) => Cartesian3.equals(before?.[name], positions[name]);
    if (record.frustum && isSame('mount') && isSame('tl') && isSame('br')) return record.frustum;

    record.frustum = { geometry, positions };
    record.position = record.billboard.position = positions.mount;
    record.camera.absoluteHeightM = geometry.mount.alt;
    const drawn = this.#drawn.get(record);
    if (drawn) this.#draw(record, drawn.look);
    projections.updatePlanePlacement(record);
    if (record === state.active) calibrations.refreshGizmo();
    services.render.governorRequestRender('cctv-geometry');
    return record.frustum;
  }

  frustumOf(record: CctvRecord): NonNullable<CctvRecord['frustum']> {
    return record.frustum ?? this.applyFrustumGeometry(record);
  }

  /** Makes the scene agree with the state: icons, lines, volumes, and the picture. */
  refreshCoverageStyles(): void {
    const { state, icons, projections, services } = this.#parts;
    if (!this.#shapes) return;
    const shown = this.#shownRecords();
    for (const [record, { shapes }] of this.#drawn) {
      if (shown.includes(record)) continue;
      this.shapes.remove(shapes);
      this.#drawn.delete(record);
    }
    for (const record of shown) {
      const look: Look = {
        active: record === state.active,
        viewshed: state.coverageMode === 'viewshed',
        dashed: isHeadingEstimated(record.camera),
        projected: record === state.projected,
      };
      if (JSON.stringify(look) !== JSON.stringify(this.#drawn.get(record)?.look)) this.#draw(record, look);
    }
    icons.refreshStyles();
    projections.refresh();
    services.render.governorRequestRender('cctv-styles');
  }

  #shownRecords(): CctvRecord[] {
    const { enabled, active, projected, coverageMode, records } = this.#parts.state;
    if (!enabled || !active) return [];
    if (coverageMode === 'off') return projected ? [projected] : [];
    const { lat, lon } = active.camera;
    return nearest(records, VISIBLE_SET_SIZE, (other) =>
      other === active ? -1 : haversineKm(lat, lon, other.camera.lat, other.camera.lon),
    );
  }

  #draw(record: CctvRecord, look: Look): void {
    const { positions } = this.frustumOf(record);
    const { mount, tl, tr, br, bl } = positions;
    const { cap, edge, fill } = stylesFor(look, record.viewshedHue);
    const id = `cctv-${record.camera.id}`;
    const rays = Object.entries({ tl, tr, br, bl }).map(([name, corner]) => [`${id}-ray-${name}`, [mount, corner]]);
    const shapes = new PrimitiveCollection();
    shapes.add(createLines(Object.fromEntries(rays), edge));
    shapes.add(createLines({ [`${id}-cap`]: [tl, tr, br, bl, tl] }, cap));
    if (look.viewshed) shapes.add(createViewshedPrimitive(positions, fill));
    this.shapes.remove(this.#drawn.get(record)?.shapes);
    this.#drawn.set(record, { look, shapes: this.shapes.add(shapes) });
  }
}

/** How many other cameras are close enough for their views to overlap this one's. */
export function coverageNeighborCount({ camera }: CctvRecord, records: readonly CctvRecord[]): number {
  let count = 0;
  for (const { camera: other } of records) {
    const reachKm = (NEIGHBOR_FACTOR * (camera.rangeM + other.rangeM)) / 1000;
    if (other === camera || Math.abs(other.lat - camera.lat) * MIN_KM_PER_DEGREE > reachKm) continue;
    if (haversineKm(camera.lat, camera.lon, other.lat, other.lon) <= reachKm) count++;
  }
  return count;
}

function stylesFor({ active, viewshed, dashed, projected }: Look, hueDeg: number) {
  const hue = hueDeg / 360;
  const line = Color.fromHsl(hue, 0.9, 0.65, 0.85);
  const lineActive = Color.fromHsl(hue, 0.9, 0.7, 1);
  const plain = active
    ? { cap: ACTIVE_CAP_COLOR.withAlpha(0.82), edge: ACTIVE_EDGE_COLOR.withAlpha(0.58) }
    : { cap: LINE_COLOR.withAlpha(0.2), edge: LINE_COLOR.withAlpha(0.18) };
  const tinted = active ? { cap: lineActive, edge: lineActive } : { cap: line, edge: line.withAlpha(0.6) };
  const { cap, edge } = viewshed ? tinted : plain;
  const hidden = (color: Color, alpha: number) => (projected ? (viewshed ? line : color).withAlpha(alpha) : undefined);
  const pattern = dashed ? ('dashed' as const) : undefined;
  return {
    cap: { color: cap, width: active ? 2.2 : 1, pattern, hiddenColor: hidden(cap, 0.26) },
    edge: { color: edge, width: active ? 1.8 : 0.9, pattern, hiddenColor: hidden(edge, 0.18) },
    fill: Color.fromHsl(hue, 0.85, 0.6, active ? 0.22 : 0.12),
  };
}
