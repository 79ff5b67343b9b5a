import { CustomDataSource } from '@cesium/engine';
import type { PerimeterRecord } from '../../../../contract/fires.ts';
import type { DataLayer } from '../../../data/dataLayer.ts';
import { wholeLimit } from '../../../data/layerHooks.ts';
import type { LayerServices } from '../../../data/layerServices.ts';
import { createPolledFeed } from '../../../data/polledFeed.ts';
import { showDataSource } from '../../../data/showDataSource.ts';
import { Lifetime } from '../../../lib/lifetime.ts';
import { openLink } from '../../../lib/openLink.ts';
import { isClickGesture } from '../../../overlay/picking/clickGesture.ts';
import { createIncidentPages, type IncidentPagesOptions } from './incidentPages.ts';
import {
  buildPerimeterCard,
  CONTAINMENT_LEGEND,
  containmentColor,
  describeIncident,
  type Incident,
  PERIMETER_ENTITY_PREFIX,
  perimeterAnchor,
  perimeterEntities,
} from './perimeterLook.ts';
import {
  createIncidentIndexSource,
  createIncidentPublicationSource,
  type FirePerimeterSource,
  UNITED_STATES,
} from './perimeterSources.ts';

const PERIMETER_OVERLAY_SOURCE_ID = 'fire-perimeters';
const PERIMETER_CARD_OPTIONS = { cohortLimit: 1, collisionCapacity: 1, moving: false };

export interface FirePerimetersLayerOptions
  extends Pick<LayerServices, 'overlay' | 'render' | 'clicks' | 'surface'>,
    Partial<Omit<IncidentPagesOptions, 'onChange'>> {
  source: FirePerimeterSource;
  openExternal?: (url: string) => void;
}

/** The outlines of wildfires, coloured by containment, with a card for the one that was clicked. */
export function createFirePerimetersLayer({
  source,
  overlay,
  render,
  clicks,
  surface: { anchors },
  inciwebSource = createIncidentIndexSource(),
  inciwebPublications = createIncidentPublicationSource(),
  openExternal = openLink,
  now = () => Date.now(),
}: FirePerimetersLayerOptions) {
  const shapes = new CustomDataSource(PERIMETER_OVERLAY_SOURCE_ID);
  const feed = createPolledFeed({
    name: 'FirePerimeters',
    async load(signal) {
      const age: { stale?: true; lastUpdate?: number } = {};
      const onStale = (lastUpdate: number) => Object.assign(age, { stale: true, lastUpdate });
      return { rows: await source.getSnapshot({ signal, onStale }), age };
    },
    show: ({ rows }) => show(rows),
    now,
  });
  const pages = createIncidentPages({ inciwebSource, inciwebPublications, onChange: publishIncidentCard, now });
  let on: Lifetime | null = null;
  let incidents = new Map<string, Incident>();
  let signature = '';
  let selectedId: string | null = null;

  function show(rows: readonly PerimeterRecord[]): number {
    // A new outline comes with a new time of update, so the rest of a row tells whether anything changed.
    const next = rows
      .map(({ polygons: _, ...facts }) => JSON.stringify(facts))
      .sort()
      .join();
    if (next !== signature) {
      const entities = rows.flatMap(perimeterEntities);
      incidents = new Map(
        rows.map(({ polygons, ...facts }) => [facts.stableId, { ...facts, anchor: perimeterAnchor(polygons) }]),
      );
      // Not with events suspended: the engine would miss an entity that is replaced by one of the same id.
      shapes.entities.removeAll();
      for (const entity of entities) shapes.entities.add(entity);
      signature = next;
      console.info(`[Data:FirePerimeters] Updated: ${rows.length} incidents, ${entities.length} polygons`);
    }
    publishIncidentCard();
    return rows.length;
  }

  function publishIncidentCard(): void {
    const incident = incidents.get(selectedId ?? '');
    if (!on || !incident) {
      selectedId = null;
      overlay.clearSource(PERIMETER_OVERLAY_SOURCE_ID);
      return;
    }
    const link = pages.linkOf(incident, on.signal);
    const card = buildPerimeterCard(incident, now(), {
      link,
      isInciwebDown: pages.isUnavailable(),
      heightM: anchors.fireAnchorHeight(incident.anchor.lat, incident.anchor.lon),
    });
    overlay.setEntries(
      PERIMETER_OVERLAY_SOURCE_ID,
      [{ ...card, activate: link ? () => openExternal(link) : null }],
      PERIMETER_CARD_OPTIONS,
    );
  }

  async function select(stableId: string | null): Promise<void> {
    selectedId = stableId;
    publishIncidentCard();
    // Most wildfires burn in the mountains, where a card at sea level would point past them.
    const anchor = incidents.get(stableId ?? '')?.anchor;
    if (anchor && (await anchors.warmFireAnchorFloors([anchor]).catch(() => false))) publishIncidentCard();
  }

  function disable(): void {
    on?.destroy();
    on = null;
    publishIncidentCard();
  }

  return {
    id: 'fire-perimeters',
    name: 'Fire Perimeters',
    icon: '🔥',
    source: 'NIFC WFIGS',
    updateInterval: 300_000,

    enable(viewer) {
      disable();
      on = new Lifetime();
      on.add(showDataSource(viewer, shapes, render));
      on.add(feed.cancel);
      on.add(
        clicks.listenForGlobeClicks(viewer, {
          layerId: 'fire-perimeters',
          owns: (id) => id.startsWith(PERIMETER_ENTITY_PREFIX),
          onClick: ({ card, id }) => (card ? card.entry.activate?.() : select(incidentIdOf(id!))),
          onGroundClick: ({ gesture }) => isClickGesture(gesture) && select(null),
        }),
      );
    },
    /** Never refuses: a failure stands in the stats, and the manager asks again. */
    async update(_viewer, { signal }) {
      if (!on) return;
      pages.refreshIncidentIndex(on.signal);
      await feed.update(signal);
    },
    disable,
    destroy() {
      disable();
      feed.reset();
      shapes.entities.removeAll();
      [incidents, signature] = [new Map(), ''];
    },

    getLoadedArea: () => UNITED_STATES,
    describeThing(id) {
      const incident = incidents.get(incidentIdOf(id));
      return incident && describeIncident(incident);
    },
    getStats: () => ({ ...feed.getStats(), ...feed.data?.age }),
    getRowControls() {
      const colors = [...incidents.values()].map(({ containedPct }) => containmentColor(containedPct));
      return {
        chips: [],
        legend: CONTAINMENT_LEGEND.map((row) => ({
          ...row,
          count: colors.filter((color) => color === row.color).length,
        })),
      };
    },
    getAnalystRecords: (limit) =>
      [...(on ? incidents.values() : [])]
        .slice(0, wholeLimit(limit))
        .map(({ stableId, anchor, ...facts }) => ({ ...facts, ...anchor, id: stableId })),
  } satisfies DataLayer;
}

/** From the id of one of its outlines. */
function incidentIdOf(entityId: string): string {
  return entityId.split(':')[1] ?? '';
}
