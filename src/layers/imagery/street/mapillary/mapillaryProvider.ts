import type { LatLon } from '../../../../../contract/geo.ts';
import { outsideAddress } from '../../../../app/clientEnvironment.ts';
import { streetDistanceM } from '../geometry/lines.ts';
import { matchesProviderFilter } from '../streetFilter.ts';
import {
  BUILT_IN_PROVIDER_ID,
  type StreetLevelProvider,
  type StreetLevelProviderContext,
  type StreetLevelProviderInstance,
} from '../streetProvider.ts';
import { createMapillaryCoverage, type MapillaryCoverage } from './mapillaryCoverage.ts';
import { IMAGE_PICK_PREFIX, MAPILLARY_COLOR, PICK_PREFIX, SEQUENCE_PICK_PREFIX } from './mapillaryLook.ts';
import { createMapillarySequences, type MapillarySequences } from './mapillarySequences.ts';
import type { MapillaryImage, MapillarySource } from './mapillarySource.ts';
import { createMapillaryViewerMount } from './viewerMount.ts';

const IDLE = { count: 0, loading: false, hint: '', error: null, keyRequired: false, keyRejected: false };
const SERVER_NEEDS_TOKEN_TEXT =
  'The token is only in this browser. For coverage the server needs MAPILLARY_CLIENT_TOKEN too — add it under POWER UP';

export function createMapillaryProvider({ source }: { source: MapillarySource }): StreetLevelProvider {
  const link = `<a href="${encodeURI(outsideAddress('mapillarySite'))}" target="_blank" rel="noopener">Mapillary</a>`;
  return {
    id: BUILT_IN_PROVIDER_ID,
    name: 'Mapillary',
    label: 'MAPILLARY',
    requiresKeyId: 'mapillary',
    pickPrefix: PICK_PREFIX,
    colors: { coverage: MAPILLARY_COLOR },
    credit: { html: `Street Level: imagery © ${link} contributors, CC BY-SA 4.0` },
    create: (context) => createInstance(source, context),
  };
}

function createInstance(source: MapillarySource, context: StreetLevelProviderContext): StreetLevelProviderInstance {
  let coverage: MapillaryCoverage | null = null;
  let sequences: MapillarySequences | null = null;
  let configured: boolean | null = null;

  const sequenceStats = () => sequences?.stats() ?? { selectedId: null, images: 0, loading: false };

  function redraw(): void {
    coverage?.rebuild();
    sequences?.rerender();
  }

  return {
    viewer: createMapillaryViewerMount(source.token, context.services.render),
    init(viewer) {
      sequences = createMapillarySequences({
        viewer,
        context,
        source,
        onSelectionChange: () => coverage?.showSelection(),
      });
    },
    async status() {
      const status = await source.getStatus().catch(() => ({ configured: source.hasToken() }));
      configured = status.configured;
      coverage?.refresh();
      return status;
    },
    activate(viewer) {
      const selectedId = () => sequenceStats().selectedId;
      coverage = createMapillaryCoverage({
        viewer,
        context,
        source,
        selectedId,
        isConfigured: () => configured === true,
      });
      coverage.refresh();
    },
    deactivate() {
      coverage?.destroy();
      coverage = null;
      sequences?.clearSelection();
    },
    destroy: () => sequences?.destroy(),
    refreshCoverage: () => coverage?.refresh(),
    setFilter: redraw,
    setSurface() {
      redraw();
      coverage?.refresh();
    },
    coverageStats() {
      if (configured !== false) return coverage?.stats() ?? IDLE;
      return { ...IDLE, keyRequired: true, hint: source.hasToken() ? SERVER_NEEDS_TOKEN_TEXT : '' };
    },
    sequenceStats,
    selectSequence: (id) => sequences?.select(id),
    clearSequence: () => sequences?.clearSelection(),
    handlePick(id) {
      if (id.startsWith(IMAGE_PICK_PREFIX)) void context.actions.openImage(id.slice(IMAGE_PICK_PREFIX.length));
      else void sequences?.select(id.slice(SEQUENCE_PICK_PREFIX.length).split('~')[0]!);
    },
    async nearestImage(point, { signal }) {
      const images = await source.nearestImages(point, { signal });
      const filter = context.getFilter();
      const nearest = images
        .sort((a, b) => distanceM(a, point) - distanceM(b, point))
        .find(({ is_pano, captured_at }) =>
          matchesProviderFilter({ isPano: is_pano, capturedAt: captured_at }, filter),
        );
      return nearest?.id ?? null;
    },
  };
}

function distanceM({ computed_geometry, geometry }: MapillaryImage, point: LatLon): number {
  const place = (computed_geometry ?? geometry)?.coordinates;
  return place ? streetDistanceM({ lon: place[0], lat: place[1] }, point) : Number.MAX_VALUE;
}
