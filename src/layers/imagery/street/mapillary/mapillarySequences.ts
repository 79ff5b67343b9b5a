import { type Billboard, NearFarScalar } from '@cesium/engine';
import type { LatLon, LonLat } from '../../../../../contract/geo.ts';
import { messageOf } from '../../../../../contract/messageOf.ts';
import type { GlobeViewer } from '../../../../engine/globeViewer.ts';
import { NewestRequest } from '../../../../lib/newestRequest.ts';
import { RecentMap } from '../../../../lib/recentMap.ts';
import { streetDistanceM } from '../geometry/lines.ts';
import { meshCellKey } from '../geometry/meshSampler.ts';
import { createCompassSprites, drawImageConeSprite, placeSprite } from '../geometry/sprites.ts';
import { matchesProviderFilter } from '../streetFilter.ts';
import type { StreetLevelProviderContext } from '../streetProvider.ts';
import { IMAGE_PICK_PREFIX, MAPILLARY_COLOR } from './mapillaryLook.ts';
import type { MapillaryImage, MapillarySource } from './mapillarySource.ts';

const MIN_IMAGE_SPACING_M = 3;
const MAX_CACHED_SEQUENCES = 40;
const CONE_SIZE_PX = 26;
const CONE_SCALE = new NearFarScalar(200, 1.1, 6000, 0.35);

interface SequenceImage extends LatLon {
  readonly id: string;
  readonly compassAngle: number;
  readonly capturedAt: number;
  readonly isPano: boolean;
}

export interface SequencesOptions {
  viewer: GlobeViewer;
  context: StreetLevelProviderContext;
  source: MapillarySource;
  onSelectionChange(): void;
}

export type MapillarySequences = ReturnType<typeof createMapillarySequences>;

/** The selected sequence, with a cone for each of its images. */
export function createMapillarySequences({ viewer, context, source, onSelectionChange }: SequencesOptions) {
  const { services, groundCaster, meshSampler, actions } = context;
  const sprites = createCompassSprites(viewer.scene, services.sprites, 'street-level:mapillary-cones');
  const [flatSprite, panoSprite] = [false, true].map((pano) => drawImageConeSprite({ color: MAPILLARY_COLOR, pano }));
  const cache = new RecentMap<string, readonly SequenceImage[]>(MAX_CACHED_SEQUENCES);
  let selectedId: string | null = null;
  let images: readonly SequenceImage[] = [];
  /** One for each image, or null where the filter hides it. */
  let cones: (Billboard | null)[] = [];
  const request = new NewestRequest();

  const points = () => images.map(({ lon, lat }): LonLat => [lon, lat]);

  function show(id: string | null, next: readonly SequenceImage[] = []): void {
    request.cancel();
    selectedId = id;
    images = next;
    onSelectionChange();
    drawCones();
    actions.reportError(null);
  }

  async function select(id: string): Promise<void> {
    if (!id || id === selectedId) return;
    const known = cache.peek(id);
    show(id, known);
    if (known) return;
    const { signal } = request.start();
    try {
      const found = thinSequenceImages((await source.getSequenceImages(id, { signal })).flatMap(toSequenceImage));
      cache.set(id, found);
      if (!signal.aborted) show(id, found);
    } catch (error) {
      if (signal.aborted) return;
      show(null);
      actions.reportError(messageOf(error) || 'Sequence images unavailable');
    }
  }

  function drawCones(): void {
    const filter = context.getFilter();
    sprites.clear();
    cones = images.map((image) => (matchesProviderFilter(image, filter) ? addCone(image) : null));
    placeCones();
    if (context.getSurface() !== 'terrain' || images.length === 0) return;
    const drawn = images;
    void groundCaster.prepare(points()).then((isReady) => {
      if (!isReady || images !== drawn) return;
      meshSampler.request(points());
      placeCones();
    });
  }

  function addCone({ id, isPano }: SequenceImage): Billboard {
    const size = { width: CONE_SIZE_PX, height: CONE_SIZE_PX, scaleByDistance: CONE_SCALE };
    const cone = sprites.add({ id: IMAGE_PICK_PREFIX + id, ...size });
    cone.setImage(isPano ? 'mly-cone-pano' : 'mly-cone', (isPano ? panoSprite : flatSprite)!);
    return cone;
  }

  function placeCones(): void {
    const heights = context.getSurface() === 'terrain' ? groundCaster.castPoints(points(), meshSampler.meshAt) : null;
    for (const [index, image] of images.entries()) {
      const cone = cones[index];
      if (cone) placeSprite(cone, image, heights?.[index], image.compassAngle);
    }
    sprites.cull();
    services.render.governorRequestRender('mapillary-sequence');
  }

  const stopListening = meshSampler.onSampled((cells) => {
    const sampled = new Set(cells.map(([lon, lat]) => meshCellKey(lon, lat)));
    if (images.some(({ lon, lat }) => sampled.has(meshCellKey(lon, lat)))) placeCones();
  });

  return {
    select,
    clearSelection: () => show(null),
    rerender: drawCones,
    stats: () => ({ selectedId, images: images.length, loading: request.isRunning }),
    destroy(): void {
      stopListening();
      sprites.destroy();
    },
  };
}

function toSequenceImage({ id, geometry, compass_angle, captured_at, is_pano }: MapillaryImage): SequenceImage[] {
  if (!geometry) return [];
  const [lon, lat] = geometry.coordinates;
  return [{ id, lon, lat, compassAngle: compass_angle, capturedAt: captured_at, isPano: is_pano }];
}

/** In the order of capture, without the heaps that a camera leaves at every red light. */
function thinSequenceImages(images: SequenceImage[]): SequenceImage[] {
  const kept: SequenceImage[] = [];
  for (const image of images.sort((a, b) => a.capturedAt - b.capturedAt)) {
    const last = kept.at(-1);
    if (!last || streetDistanceM(last, image) >= MIN_IMAGE_SPACING_M) kept.push(image);
  }
  return kept;
}
