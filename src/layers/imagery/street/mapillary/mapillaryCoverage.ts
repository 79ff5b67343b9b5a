import { GroundPolylinePrimitive } from '@cesium/engine';
import type { LonLat } from '../../../../../contract/geo.ts';
import { messageOf } from '../../../../../contract/messageOf.ts';
import type { Tile } from '../../../../app/vectorTiles/tileMaths.ts';
import type { GlobeViewer } from '../../../../engine/globeViewer.ts';
import { listenToScene } from '../../../../engine/sceneEvents.ts';
import { Lifetime } from '../../../../lib/lifetime.ts';
import { scheduleIdle } from '../../../../lib/scheduleIdle.ts';
import { onCameraMoved } from '../geometry/cameraMoved.ts';
import type { StreetLevelProviderContext } from '../streetProvider.ts';
import { CoverageTile, type TileStage } from './coverageTile.ts';
import { type MapillarySource, MapillarySourceError } from './mapillarySource.ts';
import { wantedTiles } from './wantedTiles.ts';

const CAMERA_DEBOUNCE_MS = 320;
const MAX_STALE_MS = 6000;
const RETRY_MS = 15_000;
const REMESH = { passGapMs: 1500, tileGapMs: 120, idleTimeoutMs: 500 };
const REJECTED_TEXT = 'Mapillary rejected MAPILLARY_CLIENT_TOKEN — replace it under POWER UP';
const RATE_LIMITED_TEXT = 'Coverage requests are being rate-limited — they resume on their own';
const OFF_GLOBE_TEXT = 'Point the camera at the globe for street-level coverage';

export interface CoverageOptions {
  viewer: GlobeViewer;
  context: StreetLevelProviderContext;
  source: MapillarySource;
  /** Whether the server is known to have a token. */
  isConfigured(): boolean;
  selectedId(): string | null;
}

export type MapillaryCoverage = ReturnType<typeof createMapillaryCoverage>;

/** Keeps the coverage tiles around the camera on the globe, from the provider's activation to its end. */
export function createMapillaryCoverage({ viewer, context, source, isConfigured, selectedId }: CoverageOptions) {
  const lifetime = new Lifetime();
  const stage: TileStage = { viewer, context, selectedId, onDrawn: watchFrames };
  const tiles = new Map<string, CoverageTile>();
  const pending = new Map<string, AbortController>();
  /** Since the last retry. */
  const failed = new Set<string>();
  /** Of the zoom before, drawn until the new tiles are. */
  const stale: CoverageTile[] = [];
  const toRemesh = new Set<CoverageTile>();
  const requestRender = () => context.services.render.governorRequestRender('mapillary-coverage');
  let zoom: number | undefined;
  /** Why no tile may be asked for. */
  let block: 'no key' | 'rejected' | 'rate limit' | null = null;
  let error: string | null = null;
  let hint = '';
  let lastUpdate: number | undefined;
  let staleTimer: number | null = null;
  let retryTimer: number | null = null;
  let remeshedAt = Number.NEGATIVE_INFINITY;
  let isRemeshing = false;
  let stopWatching: (() => void) | null = null;

  function refresh({ isOnTheWay = false } = {}): void {
    if (!isOnTheWay) failed.clear();
    if (block || !isConfigured()) return;
    const list = wantedTiles(viewer, context.groundCaster);
    const wanted = new Map(list.map((tile) => [`${tile.z}/${tile.x}/${tile.y}`, tile]));
    hint = list.length > 0 ? '' : OFF_GLOBE_TEXT;
    if (list[0]?.z !== zoom) retireTiles();
    zoom = list[0]?.z;
    dropUnless((key) => wanted.has(key));
    for (const tile of tiles.values()) tile.followGround();
    for (const [key, tile] of wanted)
      if (!tiles.has(key) && !pending.has(key) && !failed.has(key)) void load(key, tile);
    watchFrames();
    context.notify();
  }

  function dropUnless(isKept: (key: string) => boolean): void {
    for (const key of [...tiles.keys(), ...pending.keys()]) {
      if (isKept(key)) continue;
      tiles.get(key)?.remove();
      tiles.delete(key);
      pending.get(key)?.abort();
      pending.delete(key);
    }
  }

  async function load(key: string, tile: Tile): Promise<void> {
    const request = new AbortController();
    pending.set(key, request);
    try {
      const [bytes] = await Promise.all([
        source.getTile('coverage', tile.z, tile.x, tile.y, { signal: request.signal }),
        GroundPolylinePrimitive.initializeTerrainHeights(),
      ]);
      if (request.signal.aborted) return;
      tiles.set(key, new CoverageTile(stage, tile, bytes));
      lastUpdate = Date.now();
      if (!block) error = null;
    } catch (failure) {
      if (request.signal.aborted) return;
      failed.add(key);
      onFailure(failure);
    }
    pending.delete(key);
    watchFrames();
    context.notify();
  }

  function onFailure(failure: unknown): void {
    const { keyRejected, keyRequired, retryAfterSec } = failure instanceof MapillarySourceError ? failure : NO_REFUSAL;
    if (keyRejected) [block, error] = ['rejected', REJECTED_TEXT];
    else if (keyRequired) block = 'no key';
    else if (retryAfterSec) {
      [block, error] = ['rate limit', RATE_LIMITED_TEXT];
      retryAfter(retryAfterSec * 1000);
    } else if (!block) {
      error = messageOf(failure) || 'Coverage tile failed';
      if (failed.size === 1) retryAfter(RETRY_MS); // later failures don't put it off
    }
  }

  function retryAfter(delayMs: number): void {
    lifetime.cancelTimeout(retryTimer);
    retryTimer = lifetime.timeout(() => {
      if (block === 'rate limit') [block, error] = [null, null];
      refresh();
    }, delayMs);
  }

  function retireTiles(): void {
    for (const tile of tiles.values()) tile.stopCasting();
    stale.push(...tiles.values());
    tiles.clear();
    lifetime.cancelTimeout(staleTimer);
    staleTimer = lifetime.timeout(dropStale, MAX_STALE_MS);
  }

  function dropStale(): void {
    if (stale.length > 0) requestRender();
    for (const tile of stale.splice(0)) tile.remove();
  }

  /** The engine builds lines over several frames and doesn't say when it is done. */
  function watchFrames(): void {
    requestRender();
    stopWatching ??= lifetime.add(listenToScene(viewer.scene.postRender, 'mapillary-coverage', onFrame));
  }

  function onFrame(): void {
    const isBuilding = [...tiles.values(), ...stale].map((tile) => tile.settle()).includes(false);
    requestRender();
    if (isBuilding) return;
    if (pending.size === 0) dropStale();
    stopWatching?.();
    stopWatching = null;
  }

  function onMeshSampled(cells: readonly LonLat[]): void {
    for (const tile of tiles.values()) if (cells.some((cell) => tile.contains(cell))) toRemesh.add(tile);
    if (isRemeshing || toRemesh.size === 0) return;
    isRemeshing = true;
    lifetime.timeout(remeshNextTile, Math.max(0, remeshedAt + REMESH.passGapMs - performance.now()));
  }

  function remeshNextTile(): void {
    const [tile] = toRemesh;
    toRemesh.delete(tile!);
    remeshedAt = performance.now();
    if (context.getSurface() === 'terrain' && [...tiles.values()].includes(tile!)) tile!.redrawLines();
    isRemeshing = toRemesh.size > 0;
    if (isRemeshing) lifetime.timeout(() => scheduleIdle(remeshNextTile, REMESH.idleTimeoutMs), REMESH.tileGapMs);
  }

  // On the way, tiles that have failed wait for their retry.
  lifetime.add(onCameraMoved(viewer, CAMERA_DEBOUNCE_MS, () => refresh({ isOnTheWay: true })));
  lifetime.add(listenToScene(viewer.camera.moveEnd, 'mapillary-coverage', () => refresh()));
  // The zoom depends on the height of the ground, which is only known once the terrain has loaded.
  lifetime.add(
    listenToScene(viewer.scene.globe.tileLoadProgressEvent, 'mapillary-coverage', (waiting: number) => {
      if (waiting === 0 && !error) refresh();
    }),
  );
  lifetime.add(context.meshSampler.onSampled(onMeshSampled));
  lifetime.add(() => {
    dropUnless(() => false);
    dropStale();
    requestRender();
  });

  return {
    refresh,
    /** Draws every tile again, without asking for it. */
    rebuild(): void {
      dropStale();
      for (const tile of tiles.values()) tile.draw();
      context.notify();
    },
    /** Call it when `selectedId` has changed. */
    showSelection: watchFrames,
    stats() {
      const drawn = [...tiles.values()];
      // A sequence that crosses tiles counts once.
      const sequenceIds = new Set(drawn.flatMap(({ sequences }) => sequences.map(({ id }) => id)));
      return {
        count: drawn.reduce((sum, { dotCount }) => sum + dotCount, sequenceIds.size),
        lineCount: sequenceIds.size,
        loading: pending.size > 0,
        lastUpdate,
        hint,
        error,
        keyRequired: block === 'no key',
        keyRejected: block === 'rejected',
      };
    },
    destroy: () => lifetime.destroy(),
  };
}

const NO_REFUSAL = { keyRejected: false, keyRequired: false, retryAfterSec: null };
