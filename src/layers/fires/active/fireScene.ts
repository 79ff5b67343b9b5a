import { Cartesian3, type Rectangle } from '@cesium/engine';
import type { LayerServices } from '../../../data/layerServices.ts';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import { listenToScene } from '../../../engine/sceneEvents.ts';
import { Lifetime } from '../../../lib/lifetime.ts';
import { flyToWorldTarget } from '../../../overlay/camera/worldFocus.ts';
import { isClickGesture } from '../../../overlay/picking/clickGesture.ts';
import { cameraPoseSignature } from '../../../overlay/sprites/spritePass.ts';
import { buildFireCard, chooseCardMarks, FIRMS_CARD_LIMIT } from './fireCards.ts';
import { type FireDetection, fireKey } from './fireDetections.ts';
import { createFireDrawing, FIRMS_LAYER_ID, FIRMS_OVERLAY_SOURCE_ID, type FireMark } from './fireDrawing.ts';
import { FireIndex } from './fireIndex.ts';
import { FIRMS_LEVELS, paddedDegreeBounds, selectLodIndex, viewChangedEnough } from './fireLevels.ts';
import { detectionColorStop } from './fireLook.ts';
import { ageOf, confidenceBucket, fireLabel } from './fireTexts.ts';

export type FireSceneServices = Pick<
  LayerServices,
  'surface' | 'render' | 'sprites' | 'overlay' | 'clicks' | 'context' | 'navigation'
>;
export type FireScene = ReturnType<typeof createFireScene>;

export const FIRMS_LAYER_NAME = 'FIRMS Active Fires';
const FIRMS_LOD_CHECK_MS = 650;
const FIRMS_CONTEXT_LIMIT = 50;

/** Keeps cells, sprites, cards and the selection in step with the camera, while the layer is on. */
export function createFireScene(viewer: GlobeViewer, services: FireSceneServices, now: () => number) {
  const { surface, render, overlay, clicks, context, navigation } = services;
  const { scene, camera } = viewer;
  const lifetime = new Lifetime();
  const drawing = createFireDrawing(viewer, services, lifetime);
  let fires = new FireIndex();
  let marks: FireMark[] = [];
  let selected: FireDetection | null = null;
  let levelIndex = -1;
  let drawnView: Rectangle | null = null;
  let lastCheck = { atMs: Number.NEGATIVE_INFINITY, pose: '' };

  function firePosition({ lat, lon }: FireDetection): Cartesian3 {
    return Cartesian3.fromDegrees(lon, lat, surface.anchors.fireAnchorHeight(lat, lon));
  }

  /** True when it drew anew. */
  function renderCurrentLod(force: boolean): boolean {
    const index = selectLodIndex(camera.positionCartographic.height, levelIndex);
    const view = camera.computeViewRectangle(scene.ellipsoid) ?? null;
    if (!force && index === levelIndex && !viewChangedEnough(view, drawnView)) return false;
    [levelIndex, drawnView] = [index, view];
    const { id, gridDegrees, cap } = FIRMS_LEVELS[index]!;
    const bounds = paddedDegreeBounds(view);
    const strongest = fires.strongest(bounds, gridDegrees ? FIRMS_CONTEXT_LIMIT : cap);
    marks = [
      ...drawing.drawCells(gridDegrees ? fires.hottestCells(gridDegrees, bounds, cap) : [], gridDegrees ?? 0),
      ...drawing.drawSprites(gridDegrees ? [] : strongest, firePosition),
    ];
    publishCards();
    const known = [...strongest.slice(0, FIRMS_CONTEXT_LIMIT), ...(selected ? [selected] : [])];
    context.removeEntityContextsForLayer(FIRMS_LAYER_ID, { retainIds: new Set(known.map(fireKey)) });
    for (const fire of known) registerContext(fire);
    if (id === 'close') void liftToGround(strongest);
    return true;
  }

  async function liftToGround(drawn: readonly FireDetection[]): Promise<void> {
    const hasNewFloors = await surface.anchors.warmFireAnchorFloors(drawn).catch(() => false);
    if (hasNewFloors && !lifetime.destroyed && !FIRMS_LEVELS[levelIndex]!.gridDegrees) renderCurrentLod(true);
  }

  function publishCards(): void {
    const own = selected && { fire: selected, position: firePosition(selected), stop: detectionColorStop(selected) };
    const options = {
      labelDistance: FIRMS_LEVELS[levelIndex]?.labelDistance ?? 0,
      nowMs: now(),
      onActivate: selectAndFocusFire,
    };
    const cards = [...(own ? [own] : []), ...chooseCardMarks(viewer, marks, own)].map((mark) =>
      buildFireCard(mark, { ...options, selected: mark === own }),
    );
    overlay.setEntries(FIRMS_OVERLAY_SOURCE_ID, cards, {
      cohortLimit: FIRMS_CARD_LIMIT,
      collisionCapacity: FIRMS_CARD_LIMIT,
      moving: false,
    });
  }

  function registerContext(fire: FireDetection) {
    const entity = { show: true, __localBaseCartesian: firePosition(fire) };
    const { lat: latitude, lon: longitude, frp, confidence, acqMs, sensor } = fire;
    context.registerEntityContext(entity, {
      id: fireKey(fire),
      layerId: FIRMS_LAYER_ID,
      layerName: FIRMS_LAYER_NAME,
      source: 'NASA FIRMS',
      label: fireLabel(fire),
      latitude,
      longitude,
      properties: {
        frp,
        confidence: confidenceBucket(confidence),
        age: ageOf(acqMs, now()) || 'unknown',
        sensor: sensor || 'unknown',
      },
    });
    return entity;
  }

  function selectAndFocusFire(fire: FireDetection): void {
    selected = fire;
    context.selectEntityContext(registerContext(fire));
    publishCards();
    const target = { kind: 'fire', id: fireKey(fire), label: 'FIRE', position: firePosition(fire) } as const;
    navigation.order('fire', () => flyToWorldTarget(viewer, target));
  }

  function clearFireSelection(): void {
    if (!selected) return;
    selected = null;
    context.clearSelectedEntityContextForLayer(FIRMS_LAYER_ID);
    publishCards();
  }

  function checkLevel(): void {
    const atMs = performance.now();
    if (atMs - lastCheck.atMs < FIRMS_LOD_CHECK_MS) return;
    const pose = cameraPoseSignature(camera);
    const hasMoved = pose !== lastCheck.pose;
    lastCheck = { atMs, pose };
    if (hasMoved && !renderCurrentLod(false)) drawing.refreshHorizonCulling();
  }

  /** The globe draws only on request, so the last check of a move may have come before its end. */
  function afterMove(): void {
    if (renderCurrentLod(false)) return;
    drawing.refreshHorizonCulling();
    publishCards();
    render.governorRequestRender('firms-lod-settle');
  }

  lifetime.add(() => {
    clearFireSelection();
    context.removeEntityContextsForLayer(FIRMS_LAYER_ID);
    overlay.clearSource(FIRMS_OVERLAY_SOURCE_ID);
  });
  lifetime.add(listenToScene(scene.preRender, 'firms', checkLevel));
  lifetime.add(listenToScene(camera.moveEnd, 'firms', afterMove));
  lifetime.add(
    clicks.listenForGlobeClicks(viewer, {
      layerId: FIRMS_LAYER_ID,
      cardSources: [FIRMS_OVERLAY_SOURCE_ID],
      owns: drawing.fireOfSprite,
      onClick: ({ card, id }) => (card ? card.entry.activate?.() : selectAndFocusFire(drawing.fireOfSprite(id!)!)),
      onGroundClick: ({ gesture }) => isClickGesture(gesture) && clearFireSelection(),
    }),
  );

  return {
    /** A selected fire stays selected if the new snapshot has it too. */
    show(next: FireIndex): void {
      const before = selected;
      const isSame = (fire: FireDetection) =>
        before && Math.abs(fire.lat - before.lat) < 0.001 && fireKey(fire) === fireKey(before);
      fires = next;
      selected = before && (fires.byFrp.find(isSame) ?? null);
      if (before && !selected) context.clearSelectedEntityContextForLayer(FIRMS_LAYER_ID, { evicted: true });
      renderCurrentLod(true);
    },
    firePosition,
    getSelected: () => selected,
    getDiagnostics: () => ({ level: FIRMS_LEVELS[levelIndex]?.id ?? null, drawn: marks.length }),
    destroy: () => lifetime.destroy(),
  };
}
