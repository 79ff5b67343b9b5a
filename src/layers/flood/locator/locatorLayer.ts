import { CustomDataSource } from '@cesium/engine';
import type { LonLatRing } from '../../../../contract/rings.ts';
import { BHOTE_KOSHI_LOCATOR_CREDIT } from '../../../app/credits/creditTexts.ts';
import type { DataLayer } from '../../../data/dataLayer.ts';
import type { LayerServices } from '../../../data/layerServices.ts';
import type { SceneTimelineSeek } from '../../../data/sceneHooks.ts';
import { showDataSource } from '../../../data/showDataSource.ts';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import { abortError, joinSignals, raceWithAbort } from '../../../lib/abort.ts';
import { Lifetime } from '../../../lib/lifetime.ts';
import { createGrowingLine, prepareGrowingLines } from '../growingLine.ts';
import {
  BORDER_DELAY_MS,
  BORDER_DRAW_MS,
  CALLOUT_INTRO_MS,
  type CreateLine,
  closedLonLatRing,
  LocatorMarks,
  PATH_TOTAL_MS,
  PLACES_TOTAL_MS,
} from './locatorMarks.ts';
import { approachPoseAt, startTriggerApproach } from './triggerApproach.ts';

const LAYER_ID = 'bhote-koshi-locator';
const OVERLAY_SOURCE_ID = 'bhote-koshi-locator-callout';
const SOURCE = 'OpenStreetMap + schematic river line';
const GAP_AFTER_BORDER_MS = 200;

// biome-ignore format: a table
const PRESENTATIONS = {
  'nepal-context': ['NEPAL', 'Show the Nepal context callout without a border or country fill', 'Nepal context'],
  'bhote-koshi-regional': ['BHOTE', 'Introduce Nepal, draw its border, then reveal the Bhote Koshi incident', 'Nepal · Bhote Koshi'],
  'bhote-koshi-city-context': ['CITIES', 'Keep the regional incident context and introduce nearby city labels', 'Bhote Koshi · Nearby cities'],
  'bhote-koshi-incident-places': ['PLACES', 'Introduce the reconstruction scene key places from trigger to downstream', 'Bhote Koshi · Incident places'],
  'bhote-koshi-flood-path': ['PATH', 'Animate the sourced cyan river-centerline route to Trishuli Bazaar', 'Bhote Koshi · Flood path'],
  'bhote-koshi-path-overview': ['OVERVIEW', 'Keep the completed flood path and location labels visible', 'Bhote Koshi · Path overview'],
  'bhote-koshi-trigger-record': ['RECORD', 'Reveal the trigger record while making a slow camera approach', 'Bhote Koshi · Trigger record'],
} satisfies Record<string, [label: string, title: string, coverage: string]>;

type Presentation = keyof typeof PRESENTATIONS;

export type BoundaryResolver = (signal: AbortSignal) => Promise<{ readonly ring: LonLatRing | null } | null>;

export interface LocatorLayerOptions extends Pick<LayerServices, 'overlay' | 'render' | 'clicks' | 'credits'> {
  /** Finds Nepal's outline. Without one the border is left out. */
  boundaryResolver?: BoundaryResolver;
  lines?: { prepare: typeof prepareGrowingLines; create: typeof createGrowingLine };
}

/** Places the flood on the map, from the country down to the landslide: one short timed presentation at a time. */
export function createBhoteKoshiLocatorLayer({
  overlay,
  render,
  clicks,
  credits,
  boundaryResolver = async () => null,
  lines = { prepare: prepareGrowingLines, create: createGrowingLine },
}: LocatorLayerOptions) {
  let presentation: Presentation = 'bhote-koshi-regional';
  /** Shows the record without moving the camera. */
  let isPreview = true;
  let on: Lifetime | null = null;
  let stage: { viewer: GlobeViewer; source: CustomDataSource } | null = null;
  let shown: Lifetime | null = null;
  /** Null while it is looked up, empty when there is none. */
  let border: LonLatRing | null = null;
  let cancelApproach = () => {};
  /** The moment that a film was set to, where everything stands still; null while it plays. */
  let moment: SceneTimelineSeek | null = null;

  const now = () => (moment ? moment.shotElapsedSec * 1000 : performance.now());
  const showsBorder = () => presentation === 'bhote-koshi-regional' || presentation === 'bhote-koshi-city-context';

  function present(): void {
    shown?.destroy();
    if (!stage) return;
    const { viewer, source } = stage;
    const lifetime = new Lifetime();
    const createLine: CreateLine = (points, strokes) => lines.create(viewer.scene, points, strokes);
    const marks = new LocatorMarks(source.entities, createLine, now);
    shown = lifetime;
    lifetime.add(() => {
      cancelApproach();
      marks.destroy();
      overlay.clearSource(OVERLAY_SOURCE_ID);
    });
    addMarks(marks, viewer);

    const { entries } = marks;
    const publish = (moving: boolean) =>
      overlay.setEntries(OVERLAY_SOURCE_ID, entries, {
        cohortLimit: entries.length,
        collisionCapacity: entries.length,
        moving,
      });
    const placesAppear = presentation === 'bhote-koshi-incident-places';
    publish(placesAppear);
    if (placesAppear) lifetime.timeout(() => publish(false), PLACES_TOTAL_MS);
    lifetime.add(
      clicks.listenForGlobeClicks(viewer, {
        layerId: OVERLAY_SOURCE_ID,
        owns: () => false,
        onClick: ({ id }) => entries.find((entry) => entry.id === id)?.activate?.(),
      }),
    );
    const pulse = () => {
      marks.advance();
      render.governorRequestRender('bhote-koshi-locator-callout-pulse');
      lifetime.frame(pulse);
    };
    pulse();
  }

  function addMarks(marks: LocatorMarks, viewer: GlobeViewer) {
    const startAt = moment ? 0 : now();
    switch (presentation) {
      case 'nepal-context':
        return marks.addNepal(startAt, 'right');
      case 'bhote-koshi-incident-places':
        return marks.addPlaces(startAt, { halos: true });
      case 'bhote-koshi-flood-path':
      case 'bhote-koshi-path-overview':
        marks.addFloodPath(presentation === 'bhote-koshi-flood-path' ? startAt : startAt - PATH_TOTAL_MS);
        return marks.addPlaces(startAt - PLACES_TOTAL_MS);
      case 'bhote-koshi-trigger-record': {
        let revealAt = isPreview ? startAt : Number.POSITIVE_INFINITY;
        if (moment) revealAt = moment.flightDurationSec * 1000;
        marks.addFloodPath(startAt - PATH_TOTAL_MS);
        marks.addTriggerRecord(() => revealAt);
        if (isPreview || moment) return;
        cancelApproach = startTriggerApproach(viewer, () => {
          revealAt = performance.now();
        });
        return;
      }
      default:
        return addCountry(marks, startAt);
    }
  }

  function addCountry(marks: LocatorMarks, startAt: number): void {
    marks.addNepal(startAt, 'left');
    if (!border) return;
    const drawnMs = BORDER_DELAY_MS + BORDER_DRAW_MS;
    const hasCities = presentation === 'bhote-koshi-city-context';
    if (border.length > 0) marks.addBorder(border, hasCities ? startAt - drawnMs : startAt);
    if (hasCities) {
      marks.addIncident(startAt - CALLOUT_INTRO_MS);
      marks.addCities(startAt);
    } else marks.addIncident(startAt + (border.length > 0 ? drawnMs + GAP_AFTER_BORDER_MS : BORDER_DELAY_MS));
  }

  async function findBorder(signal: AbortSignal): Promise<LonLatRing> {
    try {
      const ring = closedLonLatRing((await raceWithAbort(boundaryResolver(signal), signal))?.ring);
      if (ring.length === 0 && showsBorder()) console.warn('[Data:BhoteKoshiLocator] Nepal boundary unavailable');
      return ring;
    } catch (error) {
      if (!signal.aborted) console.warn('[Data:BhoteKoshiLocator] Nepal boundary lookup failed:', error);
      return [];
    }
  }

  function end(): void {
    shown?.destroy();
    on?.destroy();
    on = shown = stage = border = null;
    render.governorRequestRender('bhote-koshi-locator-disable');
  }

  return {
    id: LAYER_ID,
    name: 'Bhote Koshi Locator',
    icon: '◎',
    source: SOURCE,
    showInTogglePanel: false,
    updateInterval: 0,

    async enable(viewer, options) {
      end();
      const lifetime = new Lifetime();
      const signal = joinSignals(lifetime.signal, options?.signal)!;
      const endIfCancelled = () => {
        if (!signal.aborted) return;
        if (on === lifetime) end();
        throw abortError('Bhote Koshi locator activation cancelled');
      };
      on = lifetime;
      await lines.prepare();
      endIfCancelled();
      stage = { viewer, source: new CustomDataSource(LAYER_ID) };
      lifetime.add(showDataSource(viewer, stage.source, render));
      credits.registerDynamicCredit(viewer, BHOTE_KOSHI_LOCATOR_CREDIT);
      credits.showOsmCredit(viewer, LAYER_ID);
      lifetime.add(() => credits.hideOsmCredit(viewer, LAYER_ID));
      present();

      const ring = await findBorder(signal);
      endIfCancelled();
      border = ring;
      if (showsBorder()) present();
    },
    disable() {
      end();
      moment = null;
    },
    destroy: end,

    setParams(params) {
      const name =
        params.presentation === 'bhote-koshi-path-border' ? 'bhote-koshi-path-overview' : String(params.presentation);
      const former = moment && presentation;
      presentation = Object.hasOwn(PRESENTATIONS, name) ? (name as Presentation) : 'bhote-koshi-regional';
      isPreview = params.preview === true;
      moment = (params.timelineSeek as SceneTimelineSeek | undefined) ?? null;
      // From one moment to another the marks move by themselves.
      if (!moment || former !== presentation) present();
    },
    getParams: () => ({ presentation }),
    /** A record that is already showing stays. */
    cancelSceneMotion: () => cancelApproach(),
    getSceneHoldCamera: (from, holdElapsedSec) =>
      presentation === 'bhote-koshi-trigger-record' ? approachPoseAt(from, holdElapsedSec) : from,

    getRowControls: () => ({
      chips: Object.entries(PRESENTATIONS).map(([id, [label, title]]) => ({
        id,
        label,
        title,
        active: id === presentation,
        params: { presentation: id, ...(id === 'bhote-koshi-trigger-record' && { preview: true }) },
      })),
      legend: [],
    }),
    getStats() {
      const lacksBorder = (showsBorder() || presentation === 'nepal-context') && !border?.length;
      return {
        count: on ? 1 : 0,
        status: !on ? 'idle' : lacksBorder ? 'degraded' : 'nominal',
        source: SOURCE,
        coverage: on ? PRESENTATIONS[presentation][2] : 'Incident locator',
      };
    },
  } satisfies DataLayer;
}
