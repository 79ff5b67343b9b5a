export interface FocusTrapOptions {
  root: HTMLElement;
  /** Whether the dialog is on top; otherwise keys go their usual way. */
  isActive: () => boolean;
  onEscape: () => void;
  /** Takes the focus when the element that had it is gone or hidden. */
  fallbackFocus?: () => HTMLElement | null;
}

export interface FocusTrap {
  /** Remembers who has the focus, and from now on keeps it inside. */
  activate(): void;
  deactivate(options?: { restoreFocus?: boolean }): void;
  destroy(): void;
}

const FOCUSABLE = ':is(button, input, select, textarea, a[href], [tabindex]):not([tabindex="-1"], :disabled)';

/** Keeps Tab inside a dialog, and hands it Escape. */
export function createFocusTrap({ root, isActive, onEscape, fallbackFocus }: FocusTrapOptions): FocusTrap {
  let listening: AbortController | null = null;
  let focusedBefore: HTMLElement | null = null;
  let destroyed = false;

  function handleKey(event: KeyboardEvent): void {
    if (event.defaultPrevented || !isActive()) return;
    if (event.key === 'Escape') {
      event.preventDefault();
      event.stopPropagation();
      onEscape();
    } else if (event.key === 'Tab') {
      const target = leap(event.shiftKey);
      if (!target) return;
      event.preventDefault();
      target.focus();
    }
  }

  /** The element to focus when Tab would leave the dialog. */
  function leap(backwards: boolean): HTMLElement | undefined {
    const stops = [...root.querySelectorAll<HTMLElement>(FOCUSABLE)].filter((stop) => stop.checkVisibility());
    const [leaving, entering] = backwards ? [stops[0], stops.at(-1)] : [stops.at(-1), stops[0]];
    const focused = document.activeElement;
    const isInside = focused !== root && root.contains(focused);
    return isInside && focused !== leaving ? undefined : entering;
  }

  function deactivate({ restoreFocus = false } = {}): void {
    if (!listening) return;
    listening.abort();
    listening = null;
    if (!restoreFocus) return;
    const target = focusedBefore?.checkVisibility() ? focusedBefore : fallbackFocus?.();
    target?.focus({ preventScroll: true });
  }

  return {
    activate() {
      if (destroyed || listening) return;
      focusedBefore = document.activeElement as HTMLElement | null;
      listening = new AbortController();
      document.addEventListener('keydown', handleKey, { capture: true, signal: listening.signal });
    },
    deactivate,
    destroy() {
      destroyed = true;
      deactivate();
    },
  };
}
