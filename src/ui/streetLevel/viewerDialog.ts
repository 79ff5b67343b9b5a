import { createFocusTrap } from '../../lib/focusTrap.ts';
import { Lifetime } from '../../lib/lifetime.ts';

const EXPANDED_CLASS = 'sl-viewer-wrap-expanded';
const DIALOG_ATTRIBUTES = { role: 'dialog', 'aria-modal': 'true', 'aria-label': 'Street-level image', tabindex: '-1' };

/** Lifts the viewer out of its panel into a modal dialog, until the returned lifetime ends. */
export function showAsDialog(area: HTMLElement, onEscape: () => void, fallbackFocus: () => HTMLElement): Lifetime {
  const dialog = new Lifetime();
  const isShown = () => area.checkVisibility({ visibilityProperty: true });
  const trap = createFocusTrap({ root: area, isActive: isShown, onEscape, fallbackFocus });
  trap.activate();
  dialog.add(() => trap.deactivate({ restoreFocus: true }));

  const home = document.createComment('street-level viewer');
  area.replaceWith(home);
  document.body.append(area);
  area.classList.add(EXPANDED_CLASS);
  for (const [name, value] of Object.entries(DIALOG_ATTRIBUTES)) area.setAttribute(name, value);
  area.focus({ preventScroll: true });
  dialog.add(() => {
    area.classList.remove(EXPANDED_CLASS);
    for (const name of Object.keys(DIALOG_ATTRIBUTES)) area.removeAttribute(name);
    home.replaceWith(area);
  });

  // Clean view, recording and the cockpit hide the dialog by a class of the body; the page must be usable meanwhile.
  const madeInert = new Set<HTMLElement>();
  const releasePage = () => {
    for (const other of madeInert) other.inert = false;
    madeInert.clear();
  };
  const syncPage = () => {
    if (!isShown()) return releasePage();
    for (const other of document.body.querySelectorAll<HTMLElement>(':scope > :not([inert])')) {
      if (other === area) continue;
      other.inert = true;
      madeInert.add(other);
    }
  };
  const observer = new MutationObserver(syncPage);
  observer.observe(document.body, { attributeFilter: ['class'], childList: true });
  syncPage();
  dialog.add(releasePage);
  dialog.add(() => observer.disconnect());
  return dialog;
}
