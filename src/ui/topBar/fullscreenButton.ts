declare global {
  interface Window {
    /** The Android app that may hold this page. */
    AndroidBridge?: { isAndroid?(): boolean };
  }
}

const wired = new WeakSet<HTMLElement>();

/** Lets the button fill the screen with the page and give it back. A second call changes nothing. */
export function wireFullscreenButton(): void {
  const button = document.getElementById('fullscreen-view-btn');
  if (!button || wired.has(button)) return;
  wired.add(button);
  // On Android the app around the page owns the screen; on an iPhone only a video can fill it.
  if (isAndroid() || !document.fullscreenEnabled) {
    button.hidden = true;
    return;
  }

  function showState(): void {
    const isFull = document.fullscreenElement !== null || fillsScreen();
    button!.querySelector('.material-symbols-outlined')!.textContent = isFull ? 'fullscreen_exit' : 'fullscreen';
    button!.ariaLabel = isFull ? 'Exit full screen view' : 'Toggle full screen view';
    button!.title = `${button!.ariaLabel} in browser (F11)`;
    button!.ariaPressed = String(isFull);
  }

  button.addEventListener('click', (event) => {
    event.preventDefault();
    event.stopPropagation();
    pressF11();
    toggleFullscreen();
    setTimeout(showState, 50);
  });
  document.addEventListener('fullscreenchange', showState);
  window.addEventListener('resize', showState);
  window.addEventListener('keydown', ({ key }) => key === 'F11' && setTimeout(showState, 150));
  showState();
}

async function toggleFullscreen(): Promise<void> {
  if (document.fullscreenElement) return document.exitFullscreen().catch(() => {});
  for (const root of [document.documentElement, document.body]) {
    try {
      return await root.requestFullscreen({ navigationUI: 'hide' });
    } catch {
      // Where the root element is refused, the body may pass; where both are, the page stays as it is.
    }
  }
}

/** Tells an app around the page, which may handle the key itself. */
function pressF11(): void {
  const init = { key: 'F11', code: 'F11', keyCode: 122, which: 122, bubbles: true, cancelable: true, composed: true };
  for (const type of ['keydown', 'keyup']) {
    for (const target of [window, document, document.documentElement]) {
      target.dispatchEvent(new KeyboardEvent(type, init));
    }
  }
}

/** The browser's own full screen, by F11, has no element to show for it. */
function fillsScreen(): boolean {
  return innerWidth === screen.width && innerHeight === screen.height;
}

function isAndroid(): boolean {
  return window.AndroidBridge?.isAndroid?.() === true || /android/i.test(navigator.userAgent);
}
