import type { CockpitView } from './cockpitView.ts';

const TEXT_FIELDS =
  'input:not([type="range"], [type="checkbox"]), textarea, select, [contenteditable]:not([contenteditable="false"])';
/** While one of these is open, Escape is its own. */
const OPEN_POPOVERS = '#context-radio-dock.disclosure-open, #cockpit-utility-controls .is-expanded';

/** Escape leaves the cockpit, and C enters or leaves it. Runs before the page's other shortcuts, and keeps what it uses. */
export function onCockpitKey(view: CockpitView, event: KeyboardEvent): void {
  if (event.repeat || event.isComposing) return;
  const target = event.target instanceof Element ? event.target : null;
  const consume = () => {
    event.preventDefault();
    event.stopImmediatePropagation();
  };

  if (event.key === 'Escape' && view.active) {
    if (target?.closest('.cesium-credit-lightbox') || document.querySelector(OPEN_POPOVERS)) return;
    consume();
    if (!view.panels.collapseAround(target)) view.exit();
    return;
  }
  if (event.key?.toLowerCase() !== 'c' || event.metaKey || event.ctrlKey || event.altKey) return;
  if (target?.closest(TEXT_FIELDS) || (!view.active && !view.readAircraftAtHand())) return;
  consume();
  if (view.active) view.exit();
  else view.enter();
}
