import { isOpen } from './panelStack.ts';

/** Lets the buttons that open and close a panel tell what they would do now. */
export function syncCollapseButtons(panel: HTMLElement): void {
  const open = isOpen(panel);
  const verb = open ? 'Collapse' : 'Expand';
  const title = panel.querySelector('.panel-title, .pp-header-label, .location-toolbar-label')?.textContent?.trim();
  const label = panel.id === 'radio-panel' ? 'Radio section' : title || 'panel';
  // The stylesheet draws these as icons.
  const [closed, opened] = panel.matches('.opens-left > *') ? ['◀', '▶'] : ['+', '−'];
  const buttons = panel.querySelectorAll<HTMLElement>(
    `[data-collapse-target="${panel.id}"], [data-dock-toggle-target="${panel.id}"]`,
  );
  for (const button of buttons) {
    if (button.dataset.collapseTarget) button.textContent = open ? opened! : closed!;
    button.ariaExpanded = String(open);
    button.ariaLabel = button.title = `${verb} ${label}`;
  }
}
