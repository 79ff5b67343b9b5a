import { BillboardCollection, BoundingSphere, Cartesian3, HeadingPitchRange } from '@cesium/engine';
import { radians } from '../../../../contract/geo.ts';
import { plateReaderCredit } from '../../../app/credits/creditTexts.ts';
import type { LayerServices } from '../../../data/layerServices.ts';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import { listenToScene } from '../../../engine/sceneEvents.ts';
import { pause } from '../../../lib/abort.ts';
import { Lifetime } from '../../../lib/lifetime.ts';
import { isFollowingContact } from '../../../overlay/camera/takeCamera.ts';
import { isClickGesture } from '../../../overlay/picking/clickGesture.ts';
import type { GlobeClick } from '../../../overlay/picking/globeClicks.ts';
import { nearest } from '../nearest.ts';
import { ScreenProjector } from '../screenProjector.ts';
import { type AlprCamera, nearestToCentre } from './alprCamera.ts';
import { AlprCanvasLane } from './alprCanvasLane.ts';
import { AlprMarker, type MarkerSetting } from './alprMarker.ts';
import type { AlprSource } from './alprSource.ts';
import { viewportBox } from './viewportBox.ts';

export const ALPR_LAYER_ID = 'alpr-cameras';
const ALPR_VISIBLE_CAP = 1500;
const FLOOR_BATCH_SIZE = 64;
const ANCHOR_SAMPLE_INTERVAL_MS = 1000;
const CREDIT_SHOW_MS = 5000;

export type AlprServices = Pick<
  LayerServices,
  'surface' | 'render' | 'clicks' | 'context' | 'readout' | 'credits' | 'navigation' | 'resolveAsset'
>;

/** The cameras of the view on the globe, and the selected one. Lives from switching on to switching off. */
export class AlprPresentation {
  /** The cap cut what is drawn. */
  saturated = false;
  onScreen = 0;
  /** Grows whenever cameras come or go. */
  renderRevision = 0;
  readonly #viewer: GlobeViewer;
  readonly #services: AlprServices;
  readonly #source: AlprSource;
  readonly #lifetime = new Lifetime();
  readonly #setting: MarkerSetting;
  readonly #lane: AlprCanvasLane;
  #markers = new Map<string, AlprMarker>();
  #selected: AlprMarker | null = null;
  #lastAnchorSampleAt = 0;
  #floorRequest = 0;
  /** Has been shown since the layer was switched on. */
  #isCredited = false;

  constructor(viewer: GlobeViewer, source: AlprSource, services: AlprServices) {
    this.#viewer = viewer;
    this.#services = services;
    this.#source = source;
    const { scene } = viewer;
    const image = (name: string) => services.resolveAsset(`/assets/alpr-marker-${name}.svg`);
    this.#setting = {
      scene,
      billboards: scene.primitives.add(new BillboardCollection({ scene })),
      images: { normal: image('normal'), selected: image('selected'), brackets: image('selected-brackets') },
      origin: source.attribution.name,
      cachedFloor: services.surface.groundFloor.cachedGroundFloor,
    };
    this.#lane = new AlprCanvasLane(viewer, this.#setting);
    const onClick = (click: GlobeClick) => this.#onClick(click);
    const onOtherClick = ({ gesture }: GlobeClick) => isClickGesture(gesture) && this.#selected && this.#select(null);
    const owns = (id: string) => this.#markers.has(id);
    const lifetime = this.#lifetime;
    lifetime.add(
      services.clicks.listenForGlobeClicks(viewer, {
        layerId: ALPR_LAYER_ID,
        owns,
        onClick,
        onGroundClick: onClick,
        onOtherClick,
      }),
    );
    lifetime.add(listenToScene(scene.postRender, ALPR_LAYER_ID, () => this.#updateSelectedAnchor()));
    lifetime.listen(
      window,
      'zlm:map-stack-changed',
      ({ detail }) => detail.status === 'ready' && this.#onSurfaceChange(),
    );
  }

  get count(): number {
    return this.#markers.size;
  }

  /** Draws those of the records that lie in the view. */
  renderRecords(records: readonly AlprCamera[]): number {
    const { context, credits, render } = this.#services;
    const visible = this.#visibleOf(records);
    const before = this.#markers;
    const selectedId = this.#selected?.record.id;
    this.#markers = new Map(visible.map((record) => [record.id, this.#markerFor(record, before.get(record.id))]));
    const gone = [...before].filter(([id, marker]) => this.#markers.get(id) !== marker);
    for (const [, marker] of gone) marker.remove();
    if (gone.length > 0 || before.size !== visible.length) this.renderRevision++;
    context.removeEntityContextsForLayer(ALPR_LAYER_ID, { retainIds: new Set(this.#markers.keys()) });
    // A finer tile may have moved the selected camera, which then has a new marker.
    const selected = this.#markers.get(selectedId ?? '') ?? null;
    if (selected !== this.#selected) {
      this.#selected = null;
      this.#select(selected);
    }

    const markers = [...this.#markers.values()];
    const projector = new ScreenProjector().aim(this.#viewer);
    this.onScreen = markers.filter(({ groundPosition }) => projector.isInView(groundPosition)).length;
    this.#lane.sync(markers);
    void this.#resolveFloors(visible);
    if (visible.length > 0) this.#showCredit();
    else credits.hideOsmCredit(this.#viewer, ALPR_LAYER_ID);
    render.governorRequestRender('alpr-render');
    return visible.length;
  }

  /** Waits a moment for the ground, so that most cameras appear at their final height. */
  async prepareFloors(records: readonly AlprCamera[]): Promise<void> {
    const deadline = pause(this.#services.surface.groundFloor.FLOOR_RESOLVE_DEADLINE_MS);
    await Promise.race([this.#resolveFloors(this.#visibleOf(records)), deadline]);
  }

  /** Selects the camera nearest the viewer, and flies to it. */
  focusNearest(): boolean {
    const { camera } = this.#viewer;
    const distanceOf = ({ groundPosition }: AlprMarker) =>
      Cartesian3.distanceSquared(groundPosition, camera.positionWC);
    const [marker] = nearest([...this.#markers.values()], 1, distanceOf);
    if (!marker || isFollowingContact(this.#viewer)) return false;
    this.#select(marker);
    const { navigation, render } = this.#services;
    navigation.order('camera', () =>
      camera.flyToBoundingSphere(new BoundingSphere(marker.positionAt(groundUnder(marker) ?? 0), 30), {
        duration: 1.2,
        offset: new HeadingPitchRange(camera.heading, radians(-45), 800),
      }),
    );
    render.governorRequestRender('alpr-focus');
    return true;
  }

  destroy(): void {
    const { context, credits, render } = this.#services;
    this.#lifetime.destroy();
    context.clearSelectedEntityContextForLayer(ALPR_LAYER_ID);
    context.removeEntityContextsForLayer(ALPR_LAYER_ID);
    this.#lane.destroy();
    this.#viewer.scene.primitives.remove(this.#setting.billboards);
    credits.hideOsmCredit(this.#viewer, ALPR_LAYER_ID);
    render.governorRequestRender('alpr-render');
  }

  /** OpenStreetMap's as long as its cameras are shown, and that of another source for a moment. */
  #showCredit(): void {
    const { credits } = this.#services;
    const { name, text, href } = this.#source.attribution;
    if (name === 'OpenStreetMap') {
      credits.showOsmCredit(this.#viewer, ALPR_LAYER_ID);
    } else if (!this.#isCredited) {
      this.#isCredited = true;
      const hide = this.#lifetime.add(credits.showScreenCredit(this.#viewer, plateReaderCredit(text, href)));
      this.#lifetime.timeout(hide, CREDIT_SHOW_MS);
    }
  }

  #visibleOf(records: readonly AlprCamera[]): readonly AlprCamera[] {
    const box = viewportBox(this.#viewer);
    const inside = records.filter(
      ({ latitude: lat, longitude: lon }) =>
        box && lat >= box.south && lat <= box.north && lon >= box.west && lon <= box.east,
    );
    this.saturated = inside.length > ALPR_VISIBLE_CAP;
    return box ? nearestToCentre(inside, box, ALPR_VISIBLE_CAP) : [];
  }

  #markerFor(record: AlprCamera, known: AlprMarker | undefined): AlprMarker {
    if (known && (known.record === record || JSON.stringify(known.record) === JSON.stringify(record))) return known;
    const marker = new AlprMarker(record, this.#setting);
    const { id, latitude, longitude, source: sourceTag, osmTimestamp: _, ...facts } = record;
    this.#services.context.registerEntityContext(marker, {
      ...{ id, latitude, longitude },
      layerId: ALPR_LAYER_ID,
      layerName: 'ALPR Cameras',
      source: this.#source.attribution.description,
      label: 'ALPR camera',
      properties: { ...facts, sourceTag },
    });
    return marker;
  }

  /** A batch at a time, until a newer view asks. */
  async #resolveFloors(records: readonly AlprCamera[]): Promise<void> {
    const { surface, render } = this.#services;
    const { signal } = this.#lifetime;
    const request = ++this.#floorRequest;
    for (let start = 0; start < records.length && request === this.#floorRequest; start += FLOOR_BATCH_SIZE) {
      const batch = records.slice(start, start + FLOOR_BATCH_SIZE);
      const cells = batch.map(({ latitude: lat, longitude: lon }) => ({ lat, lon }));
      await surface.groundFloor.resolveGroundFloorCells(cells, { signal });
      if (signal.aborted) return;
      const clamped = batch.flatMap(({ id }) => this.#markers.get(id) ?? []).filter(({ isClamped }) => isClamped);
      for (const marker of clamped) marker.placeOnFloor();
      if (clamped.length > 0) render.governorRequestRender('alpr-floor');
    }
  }

  #onSurfaceChange(): void {
    const markers = [...this.#markers.values()];
    for (const marker of markers) {
      Object.assign(marker, { anchor: null, cardPosition: null, isAnchorChecked: false });
      marker.setOnCanvas(false);
      marker.placeOnFloor();
    }
    this.#lastAnchorSampleAt = 0;
    this.#lane.sync(markers);
    this.#services.render.governorRequestRender('alpr-surface');
  }

  /** A click on the selected camera, or on none, ends the selection. */
  #onClick({ id, position, gesture }: GlobeClick): void {
    const marker = this.#lane.pick(position) ?? this.#markers.get(id ?? '') ?? null;
    if (isClickGesture(gesture) && (marker || this.#selected)) this.#select(marker === this.#selected ? null : marker);
  }

  #select(marker: AlprMarker | null): void {
    const { context, render } = this.#services;
    this.#selected?.setSelected(false);
    this.#selected = marker;
    this.#lastAnchorSampleAt = 0;
    marker?.setSelected(true);
    if (marker) context.selectEntityContext(marker);
    else context.clearSelectedEntityContextForLayer(ALPR_LAYER_ID);
    this.#updateSelectedAnchor();
    this.#lane.sync([...this.#markers.values()]);
    render.governorRequestRender('alpr-selection');
  }

  #updateSelectedAnchor(): void {
    const { context, render, readout } = this.#services;
    const marker = this.#selected;
    if (!marker) return;
    if (context.getSelectedEntityContext()?.id !== marker.record.id) {
      this.#select(null);
      return;
    }
    if (marker.anchor || Date.now() - this.#lastAnchorSampleAt < ANCHOR_SAMPLE_INTERVAL_MS) return;
    this.#lastAnchorSampleAt = Date.now();
    const heightM = groundUnder(marker);
    const position = heightM === null ? null : marker.positionAt(heightM);
    if (!position || (marker.cardPosition && Cartesian3.distance(position, marker.cardPosition) <= 0.1)) return;
    marker.cardPosition = position;
    readout.refreshTrackedReadout(marker);
    render.governorRequestRender('alpr-anchor');
  }
}

const groundUnder = (marker: AlprMarker) => marker.sampleSceneHeight() ?? marker.terrainHeight() ?? marker.floorM;
