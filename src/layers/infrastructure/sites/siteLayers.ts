import { Cartesian3, Color } from '@cesium/engine';
import { messageOf } from '../../../../contract/messageOf.ts';
import type { DataLayer } from '../../../data/dataLayer.ts';
import { wholeLimit } from '../../../data/layerHooks.ts';
import type { LayerServices } from '../../../data/layerServices.ts';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import { Lifetime } from '../../../lib/lifetime.ts';
import { siteOverlayCard } from '../siteCard.ts';
import type { InfrastructureSource } from './infrastructureSource.ts';
import {
  featureCentroid,
  infrastructureCardText,
  infrastructureLabelPriority,
  normalizeInfrastructureRecord,
  type SiteFeature,
  type SiteLayerId,
} from './siteFeatures.ts';
import { type Site, showSites, siteLook } from './siteScene.ts';

const SITE_LAYERS = {
  'local-datacenters': { name: 'Datacenters', noun: 'datacenter', color: '#00ffff', icon: '▣', labelGridPx: 138 },
  'local-dams': { name: 'Dams', noun: 'dam', color: '#0088ff', icon: '▰', labelGridPx: 132 },
} as const;

const VISIT_HEIGHT_M = 5_000;

export interface SiteLayerOptions
  extends Pick<LayerServices, 'overlay' | 'render' | 'clicks' | 'context' | 'credits' | 'navigation'> {
  source: Pick<InfrastructureSource, 'getFeatures'>;
}

/** Datacenters or dams: pins from a pack, the best of them with cards. */
export function createLocalGeoJsonLinesLayer(id: SiteLayerId, options: SiteLayerOptions) {
  const { source, overlay, render, clicks, context, credits, navigation } = options;
  const { name, noun, color, icon, labelGridPx } = SITE_LAYERS[id];
  const look = siteLook(Color.fromCssColorString(color));
  const sites = new Map<string, Site>();
  const stats = { count: 0, lastUpdate: null as number | null, error: null as string | null, source: 'OpenStreetMap' };
  let on: Lifetime | null = null;
  /** Null while no sites are shown. */
  let getLodDiagnostics: ReturnType<typeof showSites> | null = null;

  function addSite(feature: SiteFeature, index: number): void {
    const place = featureCentroid(feature);
    if (!place) return;
    const properties = feature.properties ?? {};
    const ownId = `${id}:${feature.id ?? index}`;
    const siteId = sites.has(ownId) ? `${ownId}-${index}` : ownId;
    const record = normalizeInfrastructureRecord(id, feature.id ?? index, place, properties);
    const text = infrastructureCardText(id, record, properties);
    const priority = infrastructureLabelPriority(id, properties);
    const base = Cartesian3.fromDegrees(place.lon, place.lat);
    const tip = base.clone();
    const card = siteOverlayCard({ id: siteId, position: () => tip, ...text, accent: color, priority });
    const ground = { groundM: null, sampledAt: Number.NEGATIVE_INFINITY };
    const site = {
      id: siteId,
      record,
      geometry: feature.geometry!,
      priority,
      card,
      base,
      tip,
      look,
      show: false,
      ...ground,
    };
    sites.set(siteId, site);
    context.registerEntityContext(site, {
      id: siteId,
      layerId: id,
      layerName: name,
      source: stats.source,
      label: text.title,
      latitude: Number(place.lat.toFixed(6)),
      longitude: Number(place.lon.toFixed(6)),
      properties,
    });
  }

  function show(viewer: GlobeViewer, lifetime: Lifetime, features: readonly SiteFeature[]): void {
    lifetime.add(() => {
      context.clearSelectedEntityContextForLayer(id);
      context.removeEntityContextsForLayer(id);
      credits.hideOsmCredit(viewer, id);
      sites.clear();
      getLodDiagnostics = null;
    });
    stats.source = features.some((feature) => feature.properties?.osm_id) ? 'OpenStreetMap' : 'Local';
    features.forEach(addSite);
    if (stats.source === 'OpenStreetMap') credits.showOsmCredit(viewer, id);
    getLodDiagnostics = showSites(viewer, lifetime, {
      layerId: id,
      labelGridPx,
      sites: [...sites.values()],
      overlay,
      render,
    });

    const siteOf = (pickedId: string | null) => sites.get(pickedId?.replace(/#\d+$/, '') ?? '');
    const onClick = (click: { id: string | null }) => visit(viewer, siteOf(click.id));
    lifetime.add(clicks.listenForGlobeClicks(viewer, { layerId: id, owns: siteOf, onClick }));
  }

  function visit({ camera }: GlobeViewer, site: Site | undefined): void {
    if (!site) return;
    const destination = Cartesian3.fromDegrees(site.record.lon, site.record.lat, (site.groundM ?? 0) + VISIT_HEIGHT_M);
    navigation.order(noun, () => camera.flyTo({ destination, duration: 1.5 }));
    context.selectEntityContext(site);
  }

  function disable(): void {
    on?.destroy();
    on = null;
  }

  return {
    id,
    name,
    icon,
    source: 'OpenStreetMap',
    updateInterval: 0,
    maxRetryInterval: 60_000,
    statsRefreshInterval: 1_000,

    enable() {
      disable();
      on = new Lifetime();
    },
    /** Without its pack the layer stays on, empty, says why, and is soon asked to try again. */
    async update(viewer) {
      const lifetime = on;
      if (!lifetime || getLodDiagnostics) return;
      try {
        const features = await source.getFeatures(id, { signal: lifetime.signal });
        if (lifetime.destroyed) return;
        show(viewer, lifetime, features);
        Object.assign(stats, { count: sites.size, lastUpdate: Date.now(), error: null });
      } catch (error) {
        if (lifetime.destroyed) return;
        console.warn(`Failed to load ${id}:`, error);
        Object.assign(stats, { count: 0, error: describeDatasetError(error) });
      }
    },
    disable,
    destroy: disable,

    getStats: () => ({ ...stats }),
    getLodDiagnostics: () => getLodDiagnostics?.() ?? { total: 0, active: 0, budgetLimit: 0, computed: false },
    getAnalystRecords: (limit) => [...sites.values()].slice(0, wholeLimit(limit)).map(({ record }) => record),
  } satisfies DataLayer & { getLodDiagnostics(): object };
}

function describeDatasetError(error: unknown): string {
  if (error instanceof SyntaxError) return 'dataset is malformed';
  return messageOf(error) ? `dataset unavailable (${messageOf(error)})` : 'dataset unavailable';
}
