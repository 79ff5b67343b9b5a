import { pause } from '../../lib/abort.ts';
import { afterTransition } from '../../lib/afterTransition.ts';
import { createProviderSettings } from '../providerSettings/providerSettings.ts';

interface Destroyable {
  destroy(): void;
}

export interface ChromeShell {
  /** Settles when the view from the link has been restored. */
  readonly initialRestorePromise: Promise<unknown>;
}

export interface StartChromeOptions<Shell extends ChromeShell, Data> {
  loadingScreen: HTMLElement;
  controls: Shell;
  dataManager: Data;
  signal: AbortSignal;
  /** Resolves when the present view has something to show. */
  untilMapShows: (signal: AbortSignal) => Promise<void>;
  /** Greets the user once the globe is in view. */
  initializeWelcome?: (services: { controls: Shell; dataManager: Data }) => Destroyable | null;
  initializeSettings?: (options: { signal: AbortSignal }) => Promise<Destroyable | null>;
}

/** The loading screen stays at least this long, so that it doesn't flash. */
const MIN_LOADING_MS = 1000;
/** A shared view waits for the layer that it follows, but one slow feed must not keep the globe hidden. */
const MAX_RESTORING_MS = 10_000;
/** A slow device may still have nothing to show then, and a tab in the background draws nothing at all. */
const MAX_LOADING_MS = 20_000;
const MAX_FADING_MS = 900;

/** Hides the loading screen, greets the user, and sets up the provider settings. Returns a function that undoes it. */
export function startChrome<Shell extends ChromeShell, Data>({
  loadingScreen,
  controls,
  dataManager,
  signal,
  untilMapShows,
  initializeWelcome,
  initializeSettings = createProviderSettings,
}: StartChromeOptions<Shell, Data>): () => Promise<void> {
  const lifetime = new AbortController();
  const ended = AbortSignal.any([signal, lifetime.signal]);
  let welcome: Destroyable | null | undefined;
  let stopFading = () => {};

  async function liftLoadingScreen(): Promise<void> {
    const restored = Promise.race([controls.initialRestorePromise, pause(MAX_RESTORING_MS, ended)]);
    const standing = Promise.all([restored.then(() => untilMapShows(ended)), pause(MIN_LOADING_MS, ended)]);
    await Promise.race([standing, pause(MAX_LOADING_MS, ended)]).catch(() => {});
    if (ended.aborted) return;
    loadingScreen.classList.add('hidden');
    stopFading = afterTransition(loadingScreen, MAX_FADING_MS, () => {
      if (!ended.aborted) welcome = initializeWelcome?.({ controls, dataManager });
    });
  }

  async function startSettings(): Promise<Destroyable | null> {
    try {
      return signal.aborted ? null : await initializeSettings({ signal });
    } catch (error) {
      console.error('Provider settings initialization failed', error);
      return null;
    }
  }

  const settings = startSettings();
  liftLoadingScreen();
  return async () => {
    lifetime.abort();
    stopFading();
    welcome?.destroy();
    (await settings)?.destroy();
  };
}
