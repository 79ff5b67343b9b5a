import { byId } from '../../../lib/dom.ts';
import type { Lifetime } from '../../../lib/lifetime.ts';
import type { CockpitPanels } from './cockpitPanels.ts';

/** A press here leaves a popover open. */
const FRIENDLY_REGIONS = '#cockpit-utility-controls, .cockpit-vision-controls, #left-panel-stack, #cockpit-context';

export type SetCockpitDisclosure = (which: string, open: boolean, options?: { returnFocus?: boolean }) => void;

/**
 * Opens and closes the popovers of the cockpit's utility strip, one at a time. Each `.cockpit-utility-control` of the
 * markup is one: `data-utility` names it, `data-label` words it, and it holds a launcher and a popover.
 */
export function bindUtilityPopovers(
  panels: CockpitPanels,
  lifetime: Lifetime,
  onOpen: (which: string) => void,
): SetCockpitDisclosure {
  const controls = [...byId('cockpit-utility-controls').querySelectorAll<HTMLElement>('.cockpit-utility-control')];
  const launcherOf = (control: HTMLElement) => control.querySelector<HTMLElement>('.cockpit-utility-launcher')!;
  let opened: HTMLElement | undefined;

  const setCockpitDisclosure: SetCockpitDisclosure = (which, open, { returnFocus = false } = {}) => {
    const named = controls.find(({ dataset }) => dataset.utility === which);
    opened = open ? named : undefined;
    for (const control of controls) {
      const isOpen = control.classList.toggle('is-expanded', control === opened);
      const launcher = launcherOf(control);
      control.querySelector<HTMLElement>('.cockpit-utility-popover')!.hidden = !isOpen;
      launcher.ariaExpanded = String(isOpen);
      launcher.ariaLabel = launcher.title = `${isOpen ? 'Collapse' : 'Expand'} ${control.dataset.label}`;
    }
    if (opened) {
      panels.setSignalCollapsed(true);
      onOpen(which);
    } else if (panels.active && !panels.signalUserCollapsed) panels.setSignalCollapsed(false);
    if (!open && returnFocus && named) launcherOf(named).focus({ preventScroll: true });
    panels.scheduleContextLayout();
  };
  const close = (returnFocus = false) =>
    opened && setCockpitDisclosure(opened.dataset.utility!, false, { returnFocus });

  function onKeyDown(event: KeyboardEvent): void {
    const target = event.target instanceof HTMLElement ? event.target : null;
    if (event.key !== 'Escape' || !opened) return;
    if (target?.closest(':is(.panel-collapsible, #param-slider-panel):not(.collapsed)')) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    const isOnLauncher = target === launcherOf(opened);
    close(!isOnLauncher);
    if (isOnLauncher) target.blur();
  }

  for (const control of controls) {
    lifetime.listen(launcherOf(control), 'click', () =>
      setCockpitDisclosure(control.dataset.utility!, control !== opened),
    );
  }
  lifetime.listen(document, 'keydown', onKeyDown, true);
  lifetime.listen(document, 'pointerdown', ({ target }) => (target as Element).closest?.(FRIENDLY_REGIONS) || close());
  lifetime.listen(window, 'zlm:cockpit-mode-changed', () => panels.active || close());
  lifetime.listen(window, 'zlm:cockpit-signal-expanded', () => close());
  return setCockpitDisclosure;
}
