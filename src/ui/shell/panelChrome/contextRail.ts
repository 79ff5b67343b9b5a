import { byPreference, type HudState, isOpen, stackPanels } from './panelStack.ts';

/** Closed because another panel of the rail is open; it comes back with another layout of the HUD. */
export const ACCORDION_COLLAPSED = 'cyber-accordion-collapsed';

/** What the HUD's layout asks of the right rail: one open panel under "cyber", no closed ones beside it under "tactical". */
export function followHudInRail(
  rail: HTMLElement,
  hud: HudState,
  preferredPanelIds: readonly string[],
  onCollapse: (panel: HTMLElement) => void,
): void {
  const panels = stackPanels(rail);
  const open = panels.filter(isOpen);
  const isAccordion = hud.variant === 'cyber';
  const [kept] = byPreference(open, preferredPanelIds);
  const changed = isAccordion
    ? open.filter((panel) => panel !== kept)
    : panels.filter(({ classList }) => classList.contains(ACCORDION_COLLAPSED));
  for (const panel of changed) {
    panel.classList.toggle('collapsed', isAccordion);
    panel.classList.toggle(ACCORDION_COLLAPSED, isAccordion);
    onCollapse(panel);
  }
  rail.classList.toggle('layout-exclusive', hud.variant === 'tactical' && panels.some(isOpen));
}
