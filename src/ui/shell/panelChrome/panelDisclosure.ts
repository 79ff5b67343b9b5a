import { Lifetime } from '../../../lib/lifetime.ts';
import { isOpen } from './panelStack.ts';

/** Asks for a panel to close or open; `explicit` when the user did more than pass by. */
export type DisclosureRequest = (collapsed: boolean, options?: { explicit: true }) => void;

const INTERACTIVE = 'button, input, select, textarea, a';
const OPEN_PANEL = '.panel-collapsible:not(.collapsed), #param-slider-panel:not(.collapsed)';
/** A turning wheel passes over many things. */
const WHEEL_REST_MS = 280;
/** Whoever goes to a tray to click it finds it open already, and still means to open it. */
const HOVER_CLICK_MS = 500;

export interface PanelDisclosureOptions {
  panel: HTMLElement;
  buttons: readonly HTMLElement[];
  onChange: DisclosureRequest;
}

/** Lets a panel close and open by its buttons, by its title, and anywhere while it is closed. */
export function createPanelDisclosure({ panel, buttons, onChange }: PanelDisclosureOptions): {
  destroy(): void;
} {
  const lifetime = new Lifetime();
  const toggle = () => onChange(isOpen(panel), { explicit: true });
  for (const button of buttons) {
    lifetime.listen(button, 'click', (event) => {
      event.stopPropagation();
      toggle();
    });
  }
  lifetime.listen(panel, 'click', ({ target }) => {
    const node = target as Element;
    // A panel inside this one answers for itself.
    if (node.closest(INTERACTIVE) || node.closest('[data-panel-id], #param-slider-panel') !== panel) return;
    if (!isOpen(panel) || node.closest('.panel-header, .pp-header-row')) toggle();
  });
  lifetime.listen(panel, 'keydown', (event) => handlePanelEscape(event, { panel, onChange }));
  return { destroy: () => lifetime.destroy() };
}

/** Closes the innermost open panel on Escape and takes the focus to whatever opens it again. */
function handlePanelEscape(
  event: KeyboardEvent,
  { panel, onChange }: Pick<PanelDisclosureOptions, 'panel' | 'onChange'>,
): void {
  const target = event.target as Element;
  const innermost = target.closest(OPEN_PANEL);
  if (event.key !== 'Escape' || event.defaultPrevented || !isOpen(panel)) return;
  if (innermost && innermost !== panel && panel.contains(innermost)) return;
  event.preventDefault();
  event.stopPropagation();
  onChange(true, { explicit: true });
  const opener =
    panel.querySelector<HTMLElement>(`[data-dock-toggle-target="${panel.id}"]`) ??
    panel.querySelector<HTMLElement>(`[data-collapse-target="${panel.id}"]`);
  if (opener?.contains(target)) opener.blur();
  else opener?.focus({ preventScroll: true });
}

export interface HoverDisclosureOptions {
  panel: HTMLElement;
  /** The button that opens the tray for fingers and keys. */
  toggle: HTMLElement;
  openDelayMs: number;
  closeDelayMs: number;
  onChange: DisclosureRequest;
  /** What the keyboard goes on with in the open tray. */
  focusTarget?: () => HTMLElement | null;
}

/** Opens a tray while a mouse or a pen rests on it, and by its button. Pinned trays stay open. */
export function createHoverDisclosure({
  panel,
  toggle,
  openDelayMs,
  closeDelayMs,
  onChange,
  focusTarget,
}: HoverDisclosureOptions): { destroy(): void } {
  const lifetime = new Lifetime();
  let timer: number | null = null;
  let wheelAt = Number.NEGATIVE_INFINITY;
  let hoverOpenedAt = Number.NEGATIVE_INFINITY;

  function wait(delayMs: number, action: () => void): void {
    rest();
    timer = lifetime.timeout(action, delayMs);
  }

  function rest(): void {
    lifetime.cancelTimeout(timer);
  }

  function openIfHovered(): void {
    if (isOpen(panel) || !panel.matches(':hover') || performance.now() - wheelAt < WHEEL_REST_MS) return;
    hoverOpenedAt = performance.now();
    onChange(false);
  }

  function closeIfLeft(): void {
    const isInUse = panel.matches(':hover, .dock-pinned') || panel.querySelector(':focus-visible');
    if (isOpen(panel) && !isInUse) onChange(true);
  }

  lifetime.listen(panel, 'pointerenter', ({ pointerType }) => {
    if (pointerType !== 'touch') wait(openDelayMs, openIfHovered);
  });
  lifetime.listen(panel, 'pointerleave', ({ pointerType }) => {
    if (pointerType !== 'touch') wait(closeDelayMs, closeIfLeft);
  });
  lifetime.listen(panel, 'pointerdown', rest);
  lifetime.listen(document, 'pointerdown', ({ target, pointerType }) => {
    // A finger leaves no trace of where it is, and may not have moved the focus.
    if (pointerType === 'touch' && !panel.contains(target as Node)) wait(closeDelayMs, closeIfLeft);
  });
  lifetime.listen(panel, 'focusin', ({ target }) => {
    rest();
    // A closing tray can still be reached while it fades; the focus must not vanish with it.
    if (!isOpen(panel) && !toggle.contains(target as Node)) onChange(false);
  });
  lifetime.listen(panel, 'focusout', ({ relatedTarget }) => {
    if (!panel.contains(relatedTarget as Node | null)) wait(closeDelayMs, closeIfLeft);
  });
  lifetime.listen(
    panel,
    'wheel',
    () => {
      wheelAt = performance.now();
      if (!isOpen(panel)) rest();
    },
    { passive: true },
  );
  lifetime.listen(panel, 'click', ({ target }) => {
    if (!isOpen(panel) && !(target as Element).closest('.panel-collapse-btn, .dock-tray-toggle')) {
      onChange(false, { explicit: true });
    }
  });
  lifetime.listen(toggle, 'click', ({ detail }) => {
    rest();
    if (performance.now() - hoverOpenedAt < HOVER_CLICK_MS) return;
    onChange(isOpen(panel), { explicit: true });
    const isFromKeyboard = detail === 0;
    if (isFromKeyboard && isOpen(panel)) focusTarget?.()?.focus({ preventScroll: true });
  });
  lifetime.listen(toggle, 'keydown', (event) => {
    if (event.repeat && event.key === 'Enter') event.preventDefault(); // or a held key would open and close it
  });
  lifetime.listen(panel, 'keydown', (event) => {
    handlePanelEscape(event, { panel, onChange });
    if (event.key === 'Escape') rest();
  });
  return { destroy: () => lifetime.destroy() };
}
