import { pause } from '../../lib/abort.ts';
import { afterTransition } from '../../lib/afterTransition.ts';
import { createProviderSettings } from '../providerSettings/providerSettings.ts';

interface Destroyable {
  destroy(): void;
}

export interface ChromeShell {
  /** Settles when the view that the address asks for stands. */
  readonly initialRestorePromise: Promise<unknown>;
}

export interface StartChromeOptions<Shell extends ChromeShell, Data> {
  loadingScreen: HTMLElement;
  styleManager: Shell;
  dataManager: Data;
  signal: AbortSignal;
  /** Greets the user once the globe is in view. */
  initializeWelcome?: (services: { styleManager: Shell; dataManager: Data }) => Destroyable | null;
  initializeSettings?: (options: { signal: AbortSignal }) => Promise<Destroyable | null>;
}

/** So long, at least, the loading screen stays: a flash of it would only disturb. */
const MIN_LOADING_MS = 1000;
/** A shared view waits for all its layers, and one slow feed must not keep the globe from sight. */
const MAX_LOADING_MS = 10_000;
const MAX_FADING_MS = 900;

/** Lifts the loading screen, greets the user, and makes the provider settings reachable. Returns how to undo it. */
export function startChrome<Shell extends ChromeShell, Data>({
  loadingScreen,
  styleManager,
  dataManager,
  signal,
  initializeWelcome,
  initializeSettings = createProviderSettings,
}: StartChromeOptions<Shell, Data>): () => Promise<void> {
  const lifetime = new AbortController();
  const ended = AbortSignal.any([signal, lifetime.signal]);
  let welcome: Destroyable | null | undefined;
  let stopFading = () => {};

  async function liftLoadingScreen(): Promise<void> {
    const restored = styleManager.initialRestorePromise;
    const standing = Promise.all([restored, pause(MIN_LOADING_MS, ended)]);
    await Promise.race([standing, pause(MAX_LOADING_MS, ended)]).catch(() => {});
    if (ended.aborted) return;
    loadingScreen.classList.add('hidden');
    stopFading = afterTransition(loadingScreen, MAX_FADING_MS, () => {
      if (!ended.aborted) welcome = initializeWelcome?.({ styleManager, dataManager });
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
