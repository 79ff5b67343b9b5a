import {
  BoundingSphere,
  Cartesian3,
  ClassificationType,
  Color,
  ColorGeometryInstanceAttribute,
  EasingFunction,
  GeometryInstance,
  GroundPolylineGeometry,
  GroundPolylinePrimitive,
  HeadingPitchRange,
  PolylineColorAppearance,
} from '@cesium/engine';
import { type LonLat, radians } from '../../../../contract/geo.ts';
import { CABLE_SAMPLE_CREDIT, TELEGEOGRAPHY_CREDIT } from '../../../app/credits/creditTexts.ts';
import type { DataLayer } from '../../../data/dataLayer.ts';
import type { LayerServices } from '../../../data/layerServices.ts';
import { createPolledFeed } from '../../../data/polledFeed.ts';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import { positionsOf } from '../../../engine/inDegrees.ts';
import { listenToScene } from '../../../engine/sceneEvents.ts';
import { Lifetime } from '../../../lib/lifetime.ts';
import { flyToFreeView } from '../../../overlay/camera/freeView.ts';
import { cameraHorizonOccluder } from '../../../overlay/sprites/spritePass.ts';
import { createMovementGate } from '../movementGate.ts';
import { createStemField, pixelAngle } from '../stems.ts';
import {
  CABLE_COLOR,
  type CableStem,
  cableLabelEntry,
  linesOf,
  selectPublishedStems,
  stemsOf,
  sweepStems,
} from './cableStems.ts';
import type { CablePacks, CablesSource } from './cablesSource.ts';

const CABLES_LAYER_ID = 'telegeography-submarine-cables';

const CABLE_LABEL_COHORT_LIMIT = 160;
const CABLE_SWEEP_PROBE_INTERVAL_MS = 2_000;
const CABLE_SWEEP_MOTION_EPSILON_M = 250;
const VISIT_HEIGHT_M = 6_500;
/** The world's cables are 1.5 million km long, and the sea is flat: long pieces will do. */
const PIECE_M = 50_000;

export interface CablesLayerOptions
  extends Pick<LayerServices, 'overlay' | 'render' | 'clicks' | 'credits' | 'navigation'> {
  source: CablesSource;
}

/** The cables under the sea, and where they come ashore. */
export function createCablesLayer({ source, overlay, render, clicks, credits, navigation }: CablesLayerOptions) {
  let on: { readonly viewer: GlobeViewer; readonly lifetime: Lifetime; isDrawn: boolean } | null = null;
  let referenceLabelCount = 0;
  /** What is drawn. */
  let byId: ReadonlyMap<string, CableStem> = new Map();
  const feed = createPolledFeed<CablePacks>({
    name: CABLES_LAYER_ID,
    load: async (signal): Promise<CablePacks> => feed.data ?? source.fetch(signal),
    show(packs) {
      if (on) draw(on.viewer, on.lifetime, packs);
      return packs.cables.features.length + packs.landingPoints.features.length;
    },
  });

  function draw(viewer: GlobeViewer, lifetime: Lifetime, packs: CablePacks): void {
    const { scene, camera } = viewer;
    const stems = stemsOf(packs);
    byId = new Map(stems.map((stem) => [stem.id, stem]));
    const routes = routesOf(stems);
    const field = createStemField(viewer);
    const gate = createMovementGate(CABLE_SWEEP_PROBE_INTERVAL_MS);

    function sweep(): void {
      if (routes)
        routes.classificationType = scene.globe.show ? ClassificationType.TERRAIN : ClassificationType.CESIUM_3D_TILE;
      if (!gate.shouldRun(camera.positionWC, CABLE_SWEEP_MOTION_EPSILON_M, performance.now())) return;
      const inSight = sweepStems(stems, camera.positionWC, cameraHorizonOccluder(camera), pixelAngle(viewer));
      field.draw(inSight);
      const labels = selectPublishedStems(inSight, CABLE_LABEL_COHORT_LIMIT).map(cableLabelEntry);
      referenceLabelCount = labels.length;
      overlay.setEntries(CABLES_LAYER_ID, labels, {
        cohortLimit: CABLE_LABEL_COHORT_LIMIT,
        collisionCapacity: 96,
        moving: false,
      });
    }

    function lookAgain(): void {
      gate.markDirty();
      render.governorRequestRender(CABLES_LAYER_ID);
    }

    if (routes) scene.groundPrimitives.add(routes);
    lifetime.add(() => {
      scene.groundPrimitives.remove(routes);
      field.destroy();
      overlay.clearSource(CABLES_LAYER_ID);
      referenceLabelCount = 0;
      byId = new Map();
    });
    lifetime.add(listenToScene(scene.preRender, CABLES_LAYER_ID, sweep));
    lifetime.add(listenToScene(camera.moveEnd, CABLES_LAYER_ID, lookAgain));
    lifetime.add(
      clicks.listenForGlobeClicks(viewer, {
        layerId: CABLES_LAYER_ID,
        owns: (id) => byId.has(id),
        onClick: ({ id }) => navigation.order('cable', () => flyToReference(viewer, byId.get(id!)!.reference)),
      }),
    );
    credits.registerDynamicCredit(viewer, packs.cables.sample ? CABLE_SAMPLE_CREDIT : TELEGEOGRAPHY_CREDIT);
    lookAgain();
  }

  function disable(): void {
    feed.cancel();
    on?.lifetime.destroy();
    on = null;
  }

  return {
    id: CABLES_LAYER_ID,
    name: 'Submarine Cables',
    icon: '≋',
    source: 'Cable pack',
    updateInterval: 0,
    maxRetryInterval: 60_000,
    statsRefreshInterval: 500,

    enable(viewer) {
      disable();
      on = { viewer, lifetime: new Lifetime(), isDrawn: false };
    },
    async update(_viewer, { signal }) {
      const current = on;
      if (current && !current.isDrawn) current.isDrawn = await feed.update(signal);
    },
    disable,
    destroy() {
      disable();
      feed.reset();
    },

    describeThing(id) {
      const stem = byId.get(id);
      if (!stem) return null;
      const [longitude, latitude] = stem.reference;
      const kind = stem.kind === 'cable' ? 'submarine cable' : 'cable landing point';
      const name = String(stem.feature.properties.name ?? stem.label);
      return { name, kind, latitude, longitude, facts: { source: feed.data?.label } };
    },
    getStats: () => ({ ...feed.getStats(), source: feed.data?.label, referenceLabelCount }),
  } satisfies DataLayer;
}

/** All cables in one batch. Each line carries the id of its cable's stem. */
function routesOf(stems: readonly CableStem[]): GroundPolylinePrimitive | null {
  const geometryInstances = stems.flatMap(({ id, feature }) => {
    const color =
      Color.fromCssColorString(feature.properties.color ?? CABLE_COLOR) ?? Color.fromCssColorString(CABLE_COLOR);
    const attributes = { color: ColorGeometryInstanceAttribute.fromColor(color.withAlpha(0.92)) };
    return linesOf(feature)
      .map(positionsOf)
      .filter((positions) => positions.some((position) => Cartesian3.distance(position, positions[0]!) > 1))
      .map((positions) => new GroundPolylineGeometry({ positions, width: 2.5, granularity: PIECE_M }))
      .map((geometry) => new GeometryInstance({ id, geometry, attributes }));
  });
  if (geometryInstances.length === 0) return null;
  return new GroundPolylinePrimitive({ geometryInstances, appearance: new PolylineColorAppearance() });
}

function flyToReference(viewer: GlobeViewer, [lon, lat]: LonLat): void {
  const pitch = radians(-52);
  flyToFreeView(viewer, new BoundingSphere(Cartesian3.fromDegrees(lon, lat)), {
    offset: new HeadingPitchRange(viewer.camera.heading, pitch, VISIT_HEIGHT_M / Math.sin(-pitch)),
    duration: 1.35,
    easingFunction: EasingFunction.CUBIC_IN_OUT,
  });
}
