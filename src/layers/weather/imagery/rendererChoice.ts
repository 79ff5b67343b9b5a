import { createGlobeWeatherRenderer } from './globeRenderer.ts';
import { DEFAULT_ALPHA, type FrameId, type RendererOptions, type WeatherRenderer } from './renderer.ts';
import { createShellWeatherRenderer } from './shellRenderer.ts';

/** Sends frames to the globe or, over 3D tiles, to a shell, and carries the last frame over when the map changes. */
export function createWeatherRendering(options: RendererOptions): WeatherRenderer {
  const renderers = { globe: createGlobeWeatherRenderer(options), tileset: createShellWeatherRenderer(options) };
  let active = renderers.globe;
  let lastGood: FrameId | null = null;
  let replayed: FrameId | null = null;
  let alpha = DEFAULT_ALPHA;
  let hidden = false;

  /** Without any host the renderer in use stays, and hides its imagery. */
  function followHost(): boolean {
    const { kind } = options.getHost();
    if (kind === 'none' || renderers[kind] === active) return false;
    active.clear();
    active = renderers[kind];
    active.setAlpha(alpha);
    active.setHidden(hidden);
    replayed = null;
    if (lastGood && !hidden) void replay({ ...lastGood });
    return true;
  }

  async function replay(frame: FrameId): Promise<void> {
    replayed = frame;
    await active.setFrame(frame.snapshot, frame.time, { infrared: frame.infrared });
    if (replayed !== frame) return;
    replayed = null;
    options.onChange();
  }

  return {
    async setFrame(snapshot, time, { signal, infrared = 'filtered' } = {}) {
      signal?.throwIfAborted();
      followHost();
      replayed = null;
      const isShown = await active.setFrame(snapshot, time, { signal, infrared });
      if (isShown) lastGood = { snapshot, time, infrared };
      return isShown;
    },
    prefetch(snapshot, time, frameOptions) {
      followHost();
      return active.prefetch(snapshot, time, frameOptions);
    },
    cancelPrefetch: () => active.cancelPrefetch(),
    rehome() {
      const hasSwitched = followHost();
      return active.rehome() || hasSwitched;
    },
    setHidden(value) {
      hidden = value;
      if (hidden) replayed = null;
      active.setHidden(hidden);
    },
    setAlpha(value) {
      alpha = value;
      active.setAlpha(alpha);
    },
    clear() {
      [lastGood, replayed, hidden] = [null, null, false];
      active.clear();
    },
    getDiagnostics() {
      const diagnostics = active.getDiagnostics();
      return { ...diagnostics, time: diagnostics.time ?? replayed?.time ?? null };
    },
  };
}
