import { Cartesian3, Cartographic, Color, CustomDataSource, type Entity } from '@cesium/engine';
import type { LayerServices } from '../../../data/layerServices.ts';
import { showDataSource } from '../../../data/showDataSource.ts';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import { listenToScene } from '../../../engine/sceneEvents.ts';
import { clamp } from '../../../lib/clamp.ts';
import type { Lifetime } from '../../../lib/lifetime.ts';
import type { ContextEntity } from '../../../overlay/selection/entityContext.ts';
import { cameraHorizonOccluder } from '../../../overlay/sprites/spritePass.ts';
import type { WorldOverlayEntry } from '../../../overlay/worldOverlayEntry.ts';
import { groundFill, groundLine } from '../groundShapes.ts';
import { createMovementGate } from '../movementGate.ts';
import { createStemField, pixelAngle, raiseStem, type Stem, type StemLook } from '../stems.ts';
import {
  CARD_COHORT_LIMIT,
  createActiveSites,
  infrastructureActiveLimit,
  infrastructureMotionEpsilonM,
  pickCardsByGrid,
} from './activeSites.ts';
import type { InfrastructureRecord, SiteGeometry } from './siteFeatures.ts';

const PASS_INTERVAL_MS = 450;
const PROBE_INTERVAL_MS = 1_000;
const STEM_PX = 65;
/** From afar a taller stem would lean over to another coast, with its point and its card. */
const MAX_STEM_M = 30_000;
/** From further away, a stem that begins at sea level looks the same. */
const GROUND_DISTANCE_M = 75_000;
const GROUND_RETRY_MS = 2_000;
const MAX_GROUND_RETRIES = 30;
const MAX_GROUND_HEIGHT_M = 9_000;
/** Each sample of the 3D tiles draws the scene once more. */
const MAX_SAMPLES_A_PASS = 4;

export interface Site extends Stem, ContextEntity {
  readonly record: InfrastructureRecord;
  readonly geometry: SiteGeometry;
  readonly priority: number;
  readonly card: WorldOverlayEntry;
  show: boolean;
  /** Null until it is known. */
  groundM: number | null;
  sampledAt: number;
}

export interface SiteSceneOptions extends Pick<LayerServices, 'overlay' | 'render'> {
  layerId: string;
  labelGridPx: number;
  sites: readonly Site[];
}

export function siteLook(color: Color): StemLook {
  const point = { pointColor: color, pointPx: 10, outlineColor: Color.BLACK, outlineWidth: 2, isOnTop: true };
  return { lineColor: color, lineWidth: 3.5, ...point };
}

/** Keeps the best of the sites in sight on the globe, for as long as the lifetime lasts. */
export function showSites(viewer: GlobeViewer, on: Lifetime, options: SiteSceneOptions) {
  const { layerId, labelGridPx, sites, overlay, render } = options;
  const { scene, camera, canvas } = viewer;
  const field = createStemField(viewer);
  const shapes = new CustomDataSource(layerId);
  const shapesBySite = new Map<Site, Entity[]>();
  const gate = createMovementGate(PROBE_INTERVAL_MS);
  const choose = createActiveSites<Site>();
  let active: ReadonlySet<Site> = new Set();
  let shown: readonly Site[] = [];
  let published: readonly Site[] = [];
  let budgetLimit = 0;
  let passedAt = Number.NEGATIVE_INFINITY;
  let retries = 0;
  let retry: number | null = null;

  function pass(): void {
    const now = performance.now();
    if (now - passedAt < PASS_INTERVAL_MS) return;
    passedAt = now;
    const { positionWC: eye, positionCartographic } = camera;
    const horizon = cameraHorizonOccluder(camera);
    if (gate.shouldRun(eye, infrastructureMotionEpsilonM(positionCartographic.height), now)) {
      const inSight = sites.filter(({ base }) => horizon.isPointVisible(base));
      const sighted = inSight.map((site) => ({ site, distanceM: Cartesian3.distance(eye, site.base) }));
      budgetLimit = infrastructureActiveLimit(positionCartographic.height);
      active = choose(sighted, budgetLimit, now);
    }

    for (const site of shown) site.show = false;
    shown = [...active].filter(({ base }) => horizon.isPointVisible(base));
    const near = shown.filter(({ base }) => Cartesian3.distance(eye, base) < GROUND_DISTANCE_M);
    findGround(near, now);
    const stemAngle = pixelAngle(viewer) * STEM_PX;
    for (const site of shown) {
      site.show = true;
      raiseStem(site, clamp(Cartesian3.distance(eye, site.base) * stemAngle, 1, MAX_STEM_M));
    }
    field.draw(shown);
    drawShapes(near);
    publishCards();
  }

  function findGround(near: readonly Site[], now: number): void {
    let samples = MAX_SAMPLES_A_PASS;
    for (const site of near) {
      const { lat, lon } = site.record;
      const place = Cartographic.fromDegrees(lon, lat);
      let heightM: number | undefined;
      if (scene.globe.show) {
        if (scene.globe.tilesLoaded) heightM = scene.globe.getHeight(place);
      } else if (site.groundM === null && now - site.sampledAt >= GROUND_RETRY_MS && samples-- > 0) {
        site.sampledAt = now;
        if (scene.sampleHeightSupported) heightM = scene.sampleHeight(place, field.parts());
      }
      if (heightM === undefined || !(Math.abs(heightM) <= MAX_GROUND_HEIGHT_M) || heightM === site.groundM) continue;
      site.groundM = heightM;
      Cartesian3.fromDegrees(lon, lat, heightM, undefined, site.base);
      retries = 0;
    }
    if (retry !== null || retries >= MAX_GROUND_RETRIES || near.every(({ groundM }) => groundM !== null)) return;
    retries += 1;
    retry = on.timeout(() => {
      retry = null;
      render.governorRequestRender(`local-ground-retry:${layerId}`);
    }, GROUND_RETRY_MS);
  }

  /** From further away a building or a dam is smaller than its point. */
  function drawShapes(near: readonly Site[]): void {
    for (const [site, entities] of shapesBySite) {
      if (site.show) continue;
      for (const entity of entities) shapes.entities.remove(entity);
      shapesBySite.delete(site);
    }
    for (const site of near) {
      if (!shapesBySite.has(site))
        shapesBySite.set(
          site,
          shapesOf(site).map((shape) => shapes.entities.add(shape)),
        );
    }
  }

  function publishCards(): void {
    const carded = pickCardsByGrid(shown, {
      width: canvas.clientWidth,
      height: canvas.clientHeight,
      cellPx: labelGridPx,
      project: ({ tip }) => scene.cartesianToCanvasCoordinates(tip),
    });
    if (carded.length === published.length && carded.every((site, index) => site === published[index])) return;
    published = carded;
    const cards = carded.map(({ card }) => card);
    overlay.setEntries(layerId, cards, { cohortLimit: CARD_COHORT_LIMIT, collisionCapacity: 96, moving: false });
  }

  function lookAgain(): void {
    gate.markDirty();
    passedAt = Number.NEGATIVE_INFINITY;
    retries = 0;
    render.governorRequestRender(layerId);
  }

  on.add(field.destroy);
  on.add(showDataSource(viewer, shapes, render));
  on.add(() => overlay.clearSource(layerId));
  on.add(listenToScene(scene.preRender, layerId, pass));
  on.add(listenToScene(camera.moveEnd, layerId, lookAgain));
  lookAgain();
  return () => ({ total: sites.length, active: active.size, budgetLimit, computed: budgetLimit > 0 });
}

/** Their ids are the site's own, then "#" and a number. */
function shapesOf({ id, geometry, look: { lineColor } }: Site): Entity.ConstructorOptions[] {
  if (geometry.type === 'Point') return [];
  if (geometry.type === 'LineString') return [groundLine(`${id}#0`, geometry.coordinates, lineColor)];
  return (geometry.type === 'Polygon' ? [geometry.coordinates] : geometry.coordinates).flatMap((polygon, index) => [
    groundFill(`${id}#${2 * index}`, polygon, lineColor.withAlpha(0.3)),
    groundLine(`${id}#${2 * index + 1}`, polygon[0] ?? [], lineColor),
  ]);
}
