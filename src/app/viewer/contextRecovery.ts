import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { readJson, type SafeStorage, safeStorage } from '../../lib/storage.ts';
import './contextRecovery.css';

const RELOADS_KEY = 'zlm:context-reloads:v1';
const MAX_RELOADS = 3;
const WITHIN_MS = 10 * 60_000;
/** Drivers mostly come back within a second; some never say so. */
const MAX_WAIT_MS = 5_000;

export interface ContextRecoveryOptions {
  reload?: () => void;
  storage?: SafeStorage;
}

/**
 * Brings the globe back after the device took its graphics context away: after sleep, on phones, or after hours in the
 * background. The engine cannot go on with a new context, so the page is loaded anew; its address holds the view.
 * Returns a function that undoes it.
 */
export function installContextRecovery(
  { canvas, container }: GlobeViewer,
  { reload = () => location.reload(), storage = safeStorage(() => sessionStorage) }: ContextRecoveryOptions = {},
): () => void {
  const removal = new AbortController();
  const { signal } = removal;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let message: HTMLElement | undefined;

  const lost = (event: Event) => {
    event.preventDefault(); // Otherwise the browser never gives a new context.
    message?.remove();
    if (!mayReload()) {
      message = showMessage(container, {
        text: 'The graphics of this device keep failing. Close other tabs or programs that draw a lot, then reload.',
        reload,
      });
      return;
    }
    message = showMessage(container, { text: 'The graphics were interrupted. Bringing the globe back…' });
    canvas.addEventListener('webglcontextrestored', reloadWhenSeen, { once: true, signal });
    timer = setTimeout(reloadWhenSeen, MAX_WAIT_MS);
  };

  /** A hidden page might lose the new context as well. */
  const reloadWhenSeen = () => {
    clearTimeout(timer);
    if (signal.aborted) return;
    if (document.hidden) {
      document.addEventListener('visibilitychange', reloadWhenSeen, { once: true, signal });
      return;
    }
    removal.abort();
    if (storage.write(RELOADS_KEY, JSON.stringify([...recentReloads(), Date.now()]))) reload();
  };

  const recentReloads = (): number[] => {
    const times = readJson(storage, RELOADS_KEY);
    return Array.isArray(times) ? times.filter((time) => Date.now() - time < WITHIN_MS) : [];
  };
  /** Without storage nothing could end a chain of reloads. */
  const mayReload = () =>
    recentReloads().length < MAX_RELOADS && storage.write(RELOADS_KEY, JSON.stringify(recentReloads()));

  canvas.addEventListener('webglcontextlost', lost, { signal });
  return () => {
    removal.abort();
    clearTimeout(timer);
    message?.remove();
  };
}

function showMessage(container: Element, { text, reload }: { text: string; reload?: () => void }): HTMLElement {
  const message = document.createElement('div');
  message.className = 'context-message';
  message.setAttribute('role', 'alert');
  message.append(text);
  if (reload) {
    const button = document.createElement('button');
    button.type = 'button';
    button.className = 'btn primary';
    button.textContent = 'RELOAD';
    button.addEventListener('click', () => reload());
    message.append(button);
  }
  container.append(message);
  return message;
}
