/*
 * Draws one billboard for each camera record in a shared collection, which starts hidden and is
 * registered with the sprites service. The records hold their own billboards, so the refresh
 * passes walk the shared state and write to those billboards directly. Two passes write the
 * colour: refreshStyles when the active camera changes, and refreshFocusStyles when dimming
 * changes the alpha. An icon can only be added after attach, because add needs the collection.
 */
import { type Billboard, BillboardCollection, type Cartesian3, Color, NearFarScalar } from '@cesium/engine';
import type { GlobeViewer } from '../../../../engine/globeViewer.ts';
import { cameraHorizonOccluder } from '../../../../overlay/sprites/spritePass.ts';
import { CCTV_LAYER_ID, type CctvParts, type CctvRecord } from '../cctvState.ts';

const ICON_PX = 24;
/** White with a dark rim; the billboard's colour tints it. */
const ICON = `data:image/svg+xml,${encodeURIComponent(
  `<svg xmlns="http://www.w3.org/2000/svg" width="72" height="72" viewBox="0 0 36 36">
  <g fill="#fff" stroke="#04121a" stroke-width="2" stroke-linejoin="round">
  <path d="M24 16l9-5v14l-9-5z"/><rect x="3" y="9" width="22" height="18" rx="4"/></g>
  <circle cx="14" cy="18" r="4.5" fill="#04121a"/><circle cx="14" cy="18" r="1.8" fill="#fff"/></svg>`,
)}`;
const NORMAL_COLOR = Color.fromCssColorString('#6be8ff').withAlpha(0.88);
const ACTIVE_COLOR = Color.fromCssColorString('#ffd97a').withAlpha(0.95);
/**
 * Full size factor 1.25 up to 350 m, falling to 0.42 at 4,000 km. It multiplies the billboard's
 * own scale, so a near active icon is 24 × 1.25 × 1.25 = 37.5 px wide.
 */
const SCALE_BY_DISTANCE = new NearFarScalar(350, 1.25, 4_000_000, 0.42);
const FOCUS_PASS_INTERVAL_MS = 80;
/**
 * Reused for every alpha write in a pass; the billboard copies the colour it is given.
 */
const scratchColor = new Color();

/** One billboard for each camera. */
export class Icons {
  readonly #parts: CctvParts;
  #collection: BillboardCollection | null = null;
  #highlighted: CctvRecord | null = null;
  #lastFocusPassAt = 0;
  /**
   * Icons that the last pass left dimmed or still fading. It goes into the decision whether
   * another pass is needed.
   */
  #dimmedCount = 0;

  constructor(parts: CctvParts) {
    this.#parts = parts;
  }

  attach(viewer: GlobeViewer): void {
    this.#collection = viewer.scene.primitives.add(new BillboardCollection({ show: false }));
    this.#parts.services.sprites.registerSpriteCollection(CCTV_LAYER_ID, this.#collection);
  }

  detach(viewer: GlobeViewer): void {
    this.#parts.services.sprites.unregisterSpriteCollection(CCTV_LAYER_ID, this.#collection);
    // The scene destroys the collection as it removes it, so unregistering comes first.
    viewer.scene.primitives.remove(this.#collection);
    this.#collection = this.#highlighted = null;
    this.#dimmedCount = 0;
  }

  add(id: string, position: Cartesian3): Billboard {
    return this.#collection!.add({
      id,
      position,
      image: ICON,
      width: ICON_PX,
      height: ICON_PX,
      color: NORMAL_COLOR,
      scaleByDistance: SCALE_BY_DISTANCE,
      disableDepthTestDistance: Number.POSITIVE_INFINITY,
    });
  }

  remove(record: CctvRecord): void {
    // Otherwise the next refreshStyles would restyle a billboard that has left the collection.
    if (record === this.#highlighted) this.#highlighted = null;
    this.#collection?.remove(record.billboard);
  }

  setShown(shown: boolean): void {
    if (this.#collection) this.#collection.show = shown;
  }

  refreshStyles(): void {
    const { active, enabled } = this.#parts.state;
    this.setShown(enabled);
    // Leaving early also keeps the alpha that the focus pass has written to the icons.
    if (active === this.#highlighted) return;
    if (this.#highlighted) Object.assign(this.#highlighted.billboard, { color: NORMAL_COLOR, scale: 1 });
    if (active) Object.assign(active.billboard, { color: ACTIVE_COLOR, scale: 1.25 });
    this.#highlighted = active;
  }

  /** Nothing hides the icons by depth, not even the Earth. */
  refreshHorizonCulling(): void {
    const { viewer, records } = this.#parts.state;
    if (!viewer) return;
    const horizon = cameraHorizonOccluder(viewer.camera);
    for (const { billboard, position } of records) billboard.show = horizon.isPointVisible(position);
  }

  get needsFocusPass(): boolean {
    const { focus } = this.#parts.services;
    return focus.focusPassIsNeeded(focus.getFocusTarget(), this.#dimmedCount);
  }

  /** Dims the icons that lie over what another layer follows. */
  refreshFocusStyles(): void {
    const { state, services } = this.#parts;
    const { focus } = services;
    const nowMs = focus.focusNowMs(performance.now());
    if (!state.viewer || !this.needsFocusPass || nowMs - this.#lastFocusPassAt < FOCUS_PASS_INTERVAL_MS) return;
    this.#lastFocusPassAt = nowMs;
    // Counted afresh in each pass, fading icons included.
    this.#dimmedCount = 0;
    const { scene, camera } = state.viewer;
    const target = focus.getFocusTarget();
    for (const record of state.records) {
      const { billboard, position } = record;
      // Distance scaling is left out: 12 px for a normal icon, 15 px for the active one.
      const halfPx = (ICON_PX * billboard.scale) / 2;
      // An icon beyond the horizon gets no target, but is still advanced and counted.
      const over = billboard.show ? target : null;
      const dim = focus.advanceProjectedSpriteFocus(billboard, position, scene, camera, nowMs, over, undefined, halfPx);
      if (dim.active || dim.transitioning) this.#dimmedCount++;
      const base = record === state.active ? ACTIVE_COLOR : NORMAL_COLOR;
      // Starts from the base colour, not the current one, so that dimming doesn't build up: a
      // factor of 0.5 gives 0.44 for a normal icon in each pass.
      const alpha = base.alpha * dim.factor;
      if (focus.focusAlphaNeedsWrite(billboard.color.alpha, alpha))
        billboard.color = base.withAlpha(alpha, scratchColor);
    }
  }
}
