import { Cartesian3, Math as EngineMath } from '@cesium/engine';
import { messageOf } from '../../contract/messageOf.ts';
import type { GlobeViewer } from '../engine/globeViewer.ts';
import { listenToScene } from '../engine/sceneEvents.ts';
import { pause } from '../lib/abort.ts';
import { CONTEXT_ANCHOR_LAYERS } from './contextAnchors.ts';
import { type FollowedLayer, followedLayerOfKind } from './followedLayers.ts';
import { heightAboveGround } from './ground/heightAboveGround.ts';
import type { TerrainHeights } from './ground/terrainHeights.ts';
import { navigation } from './navigation.ts';

/** From the embedding page: show this view. */
const EMBED_VIEW_MESSAGE = 'zlm:view';
/** To the embedding page: what became of it. */
const EMBED_VIEW_APPLIED_MESSAGE = 'zlm:view-applied';
/** To the embedding page: views are welcome now. */
const EMBED_READY_MESSAGE = 'zlm:ready';

/** A feed may need several rounds before it knows an aircraft. */
const FOLLOW_RETRY_ATTEMPTS = 20;
const FOLLOW_RETRY_INTERVAL_MS = 1000;
const EMBED_FLY_DURATION_S = 2;
const INLINE_RENDER_INTERVAL_MS = 33;
/** After so long without an animation frame the page around us must have stopped them. */
const INLINE_FRAME_WATCHDOG_MS = 250;

interface EmbedCamera {
  readonly lat: number;
  readonly lon: number;
  readonly altitude_m: number;
  readonly heading_deg: number;
  readonly pitch_deg: number;
}

/** A complete view, as `normalizeView` of the view links makes it. */
export interface EmbedView {
  readonly camera: EmbedCamera;
  readonly layers: readonly string[];
  readonly style: string | null;
  readonly map: string | null;
  readonly follow: {
    readonly kind: FollowedLayer['kind'];
    readonly id: string;
    readonly cockpit?: boolean;
  } | null;
  readonly annotations: readonly unknown[];
}

export interface EmbedStep {
  /** The tool, or "camera" or "follow". */
  readonly step: string;
  readonly ok: boolean;
  readonly error?: string;
}

/** Runs one of the tools that the voice agent uses, too. */
type ToolRunner = (name: string, args: Record<string, unknown>) => Promise<unknown>;

interface EmbedTools {
  readonly viewer: GlobeViewer;
  readonly dataManager: { readonly layers: ReadonlyMap<string, unknown>; isEnabled(layerId: string): boolean };
  readonly run: ToolRunner;
  /** Whether a context mode holds layers that it gives back when it ends. */
  readonly hasSavedLayers?: () => boolean;
  readonly isInCockpit?: () => boolean;
  /** Keeps the camera out of the mountains. */
  readonly terrain?: Pick<TerrainHeights, 'resolveEllipsoidalGround'>;
  readonly signal?: AbortSignal | null;
}

export interface EmbedBridgeOptions extends EmbedTools {
  readonly shell: { readonly initialRestorePromise: Promise<unknown>; setCleanView(enabled: boolean): unknown };
  /** Checks a described view; throws an error that tells the embedding page what is wrong. */
  readonly normalizeView: (view: unknown) => EmbedView;
  /** The marks that the page's address carries. */
  readonly parseHashAnnotations: (params: URLSearchParams) => readonly unknown[];
  /** Origins other than the page's own whose pages may drive this one. */
  readonly embedOrigins?: readonly string[];
  readonly location?: Pick<Location, 'hash' | 'search' | 'origin'>;
  readonly windowRef?: Window;
}

/** The page runs inside another page's document. */
export function isInlineEmbed(): boolean {
  return (globalThis as { ZLM_EMBED_INLINE?: unknown }).ZLM_EMBED_INLINE === true;
}

/** Another page shows this one as a part of itself, and chooses the view. */
export function isEmbedMode({ search }: Pick<Location, 'search'> = location): boolean {
  return isInlineEmbed() || new URLSearchParams(search).get('embed') === '1';
}

/**
 * Lets the page around an embedded globe choose what it shows, one view after the other. In every page it also draws
 * the marks that the address carries, once the shared view is back. Returns its end.
 */
export function startEmbedBridge({
  shell,
  normalizeView,
  parseHashAnnotations,
  embedOrigins = [],
  location = globalThis.location,
  windowRef = window,
  ...tools
}: EmbedBridgeOptions): () => void {
  const { viewer, run, signal } = tools;
  const restored = shell.initialRestorePromise.then(
    () => {},
    () => {},
  );
  const annotations = parseHashAnnotations(new URLSearchParams(location.hash.slice(1)));
  if (annotations.length > 0) {
    void restored.then(async () => {
      if (!signal?.aborted) await runStep(run, 'annotate_map', { annotations });
    });
  }
  if (!isEmbedMode(location)) return () => {};

  windowRef.document.body.classList.add('ui-embed');
  shell.setCleanView(true);
  const inline = isInlineEmbed();
  const stopWatchdog = inline ? startInlineRenderWatchdog(viewer, { windowRef }) : () => {};
  const peer = inline ? windowRef : windowRef.parent;
  const strangers = new Set<string>();
  let queue = restored;

  function post(message: Record<string, unknown>, targetOrigin: string): void {
    if (peer && (inline || peer !== windowRef)) peer.postMessage(message, targetOrigin);
  }

  function mayDrive(origin: string): boolean {
    if (inline || origin === location.origin || embedOrigins.includes(origin)) return true;
    if (!strangers.has(origin)) {
      console.warn(`[Embed] Ignored a view from ${origin}: the setting ZLM_EMBED_ORIGINS doesn't name this origin.`);
    }
    strangers.add(origin);
    return false;
  }

  function onMessage({ source, data, origin }: MessageEvent): void {
    if (source !== peer || data?.type !== EMBED_VIEW_MESSAGE) return;
    const targetOrigin = inline || !origin || origin === 'null' ? '*' : origin;
    const reply = (answer: { ok: boolean; steps?: EmbedStep[]; error?: string }) =>
      post({ type: EMBED_VIEW_APPLIED_MESSAGE, id: data.id ?? null, ...answer }, targetOrigin);
    if (!mayDrive(origin)) {
      reply({ ok: false, error: `The setting ZLM_EMBED_ORIGINS doesn't name ${origin}` });
      return;
    }
    let view: EmbedView;
    try {
      view = normalizeView(data.view);
    } catch (error) {
      reply({ ok: false, error: messageOf(error) });
      return;
    }
    queue = queue.then(async () => {
      if (signal?.aborted) return;
      const steps = await applyEmbedView(view, tools);
      const unknown = (data.view.layers ?? []).filter((id: unknown) => !view.layers.includes(id as string));
      if (unknown.length > 0) {
        steps.push({ step: 'set_layer_visibility', ok: false, error: `Unknown data layers: ${unknown.join(', ')}` });
      }
      reply({ ok: steps.every(({ ok }) => ok), steps });
    });
  }

  windowRef.addEventListener('message', onMessage);
  void restored.then(() => !signal?.aborted && post({ type: EMBED_READY_MESSAGE }, '*'));
  return () => {
    stopWatchdog();
    windowRef.removeEventListener('message', onMessage);
  };
}

/** Shows a view; a step that fails doesn't keep the others from being tried. */
export async function applyEmbedView(
  view: EmbedView,
  options: EmbedTools & { retryMs?: number },
): Promise<EmbedStep[]> {
  const { viewer, dataManager, run, hasSavedLayers, isInCockpit, terrain, signal } = options;
  const { retryMs = FOLLOW_RETRY_INTERVAL_MS } = options;
  const steps: EmbedStep[] = [];
  const step = async (name: string, args: Record<string, unknown> = {}) => {
    steps.push(await runStep(run, name, args));
  };
  const switchLayer = async (layerId: string, enabled: boolean) => {
    const result = await runStep(run, 'set_layer_visibility', { layerId, enabled });
    // Among several layers, the reply has to say which one.
    steps.push(result.ok ? result : { ...result, error: `${layerId}: ${result.error ?? 'Not switched'}` });
  };
  const flyCamera = async () => {
    steps.push({ step: 'camera', ok: await flyToEmbedCamera(viewer, view.camera, terrain) });
  };

  if (view.style) await step('set_visual_style', { style: view.style });
  if (view.map) await step('set_map_stack', { stack: view.map });
  // The cockpit holds on to its own aircraft.
  if (isInCockpit?.()) await step('control_cockpit', { action: 'exit' });
  const layerIds = [...dataManager.layers.keys()];
  const isUnwanted = (layerId: string) => dataManager.isEnabled(layerId) && !view.layers.includes(layerId);
  // A mode ends when one of its layers goes off, and would bring the saved layers back in the middle of this view.
  if (hasSavedLayers?.() && layerIds.some(isUnwanted)) await step('set_context_mode', { mode: 'off' });
  for (const layerId of layerIds) {
    if (isUnwanted(layerId)) await switchLayer(layerId, false);
  }
  // An anchor layer switches the others off as it comes.
  const isAnchor = (layerId: string) => CONTEXT_ANCHOR_LAYERS.includes(layerId);
  for (const layerId of [...view.layers].sort((a, b) => Number(isAnchor(b)) - Number(isAnchor(a)))) {
    if (!dataManager.isEnabled(layerId)) await switchLayer(layerId, true);
  }
  if (!view.follow) await step('stop_tracking');
  await step('clear_annotations');
  const hasMarks = view.annotations.length > 0;
  if (!view.follow || hasMarks) await flyCamera();
  // Their names are looked up near the place that the camera shows.
  if (hasMarks) {
    await step('annotate_map', { annotations: structuredClone(view.annotations), keepCamera: true });
  }
  if (!view.follow) return steps;

  const { layerId } = followedLayerOfKind(view.follow.kind);
  const query = view.follow.id;
  const tryToFollow = async () => {
    const result = await run('track_entity', { query, layerId }).catch(() => null);
    return (result as { ok?: unknown } | null)?.ok === true;
  };
  let following = await tryToFollow();
  if (!following && !hasMarks) await flyCamera();
  for (let attempt = 2; !following && attempt <= FOLLOW_RETRY_ATTEMPTS; attempt += 1) {
    await pause(retryMs, signal).catch(() => {});
    if (signal?.aborted) break;
    following = await tryToFollow();
  }
  steps.push({ step: 'follow', ok: following });
  if (following && view.follow.cockpit) await step('control_cockpit', { action: 'enter', targetLayer: layerId });
  return steps;
}

/** Resolves true when the camera arrived, false when somebody took it on the way. */
async function flyToEmbedCamera(
  viewer: GlobeViewer,
  camera: EmbedCamera,
  terrain?: EmbedTools['terrain'],
): Promise<boolean> {
  const { lat, lon, altitude_m } = camera;
  const heightM = terrain ? await heightAboveGround(terrain, { lat, lon, heightM: altitude_m }) : altitude_m;
  if (viewer.isDestroyed()) return false;
  const fly = () =>
    new Promise<boolean>((resolve) => {
      viewer.camera.flyTo({
        destination: Cartesian3.fromDegrees(lon, lat, heightM),
        orientation: {
          heading: EngineMath.toRadians(camera.heading_deg),
          pitch: EngineMath.toRadians(camera.pitch_deg),
          roll: 0,
        },
        duration: EMBED_FLY_DURATION_S,
        complete: () => resolve(true),
        cancel: () => resolve(false),
      });
    });
  return navigation.order('view', fly);
}

/** Draws by itself while the page around an inline embed withholds animation frames. Returns its end. */
function startInlineRenderWatchdog(
  viewer: GlobeViewer,
  { windowRef = window, now = () => performance.now() }: { windowRef?: Window; now?: () => number } = {},
): () => void {
  let lastFrameMs = now();
  let failed = false;
  let frame = windowRef.requestAnimationFrame(function onFrame() {
    lastFrameMs = now();
    frame = windowRef.requestAnimationFrame(onFrame);
  });
  const removeListener = listenToScene(viewer.scene.renderError, 'Embed', (_scene: unknown, error: unknown) => {
    if (!failed) console.error('[Zelmora panel] render error:', describeRenderError(error));
    failed = true;
  });
  const timer = windowRef.setInterval(() => {
    if (failed || now() - lastFrameMs < INLINE_FRAME_WATCHDOG_MS || viewer.isDestroyed()) return;
    viewer.resize();
    viewer.render();
  }, INLINE_RENDER_INTERVAL_MS);
  return () => {
    windowRef.clearInterval(timer);
    windowRef.cancelAnimationFrame(frame);
    removeListener();
  };
}

export function describeRenderError(error: unknown): string {
  if (error instanceof Error) return `${error.name}: ${error.message}\n${error.stack}`;
  try {
    const fields = error && typeof error === 'object' ? Object.getOwnPropertyNames(error) : null;
    return JSON.stringify(error, fields) ?? String(error);
  } catch {
    return String(error);
  }
}

async function runStep(run: ToolRunner, name: string, args: Record<string, unknown>): Promise<EmbedStep> {
  try {
    const result = (await run(name, args)) as { ok?: unknown; error?: unknown } | null | undefined;
    const error = result?.error;
    return { step: name, ok: result?.ok !== false, ...(typeof error === 'string' && error && { error }) };
  } catch (error) {
    return { step: name, ok: false, error: messageOf(error) };
  }
}
