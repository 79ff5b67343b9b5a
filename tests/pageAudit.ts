import axe from 'axe-core';
import type { Page } from 'playwright';

/** What stands on the page in a place of its own. */
const REGIONS = [
  '#title-bar, #top-center-actions, .status-line, #intel-hud > *',
  '.stacks > aside > .panel, #context-radio-mini',
  '#command-dock, .dock-popover-content, #zlm-voice-card, .zlm-voice-error-tray, #key-setup-chip, #globe-credits',
  '.cockpit-topline > div, .rim .value, #cockpit-context, #cockpit-signal-stream, .cockpit-utility-launcher, .cockpit-utility-popover, #view-switcher',
].join();

/** Regions that cover one another, and controls that a finger or the keyboard can't reach, as sentences. */
export function findLayoutFaults(page: Page): Promise<string[]> {
  return page.evaluate(async (regionSelector) => {
    // A layout takes up to three frames, and may start a transition that asks for another.
    for (let round = 0; round < 2; round++) {
      for (let frame = 0; frame < 3; frame++) await new Promise(requestAnimationFrame);
      const moves = document.getAnimations().filter((move) => move.effect?.getComputedTiming().endTime !== Infinity);
      for (const move of moves) move.finish();
    }

    const faults: string[] = [];
    const nameOf = (node: Element) => (node.id ? `#${node.id}` : `${node.localName}.${[...node.classList].join('.')}`);
    const isShown = (node: Element) => {
      const { width, height } = node.getBoundingClientRect();
      return width > 1 && height > 1 && node.checkVisibility({ opacityProperty: true, visibilityProperty: true });
    };
    const shown = (selector: string, root: ParentNode = document) =>
      [...root.querySelectorAll<HTMLElement>(selector)].filter(isShown);

    const isSmallPage = innerWidth <= 720 || innerHeight <= 600;
    const dialog = shown('[role=dialog], dialog').at(-1);
    const regions = dialog ? [dialog] : shown(regionSelector);
    for (const [index, region] of regions.entries()) {
      const a = region.getBoundingClientRect();
      // On a phone the closed panels are a row that scrolls.
      const scrolls = isSmallPage && region.matches('.stacks .collapsed');
      if (!scrolls && Math.min(a.left, a.top, innerWidth - a.right, innerHeight - a.bottom) < -1) {
        faults.push(`${nameOf(region)} leaves the page`);
      }
      for (const other of regions.slice(index + 1)) {
        const b = other.getBoundingClientRect();
        const overlap = Math.min(a.right - b.left, b.right - a.left, a.bottom - b.top, b.bottom - a.top);
        const isPhoneCredits =
          isSmallPage && [region, other].every((each) => each.matches('#command-dock, #globe-credits'));
        if (overlap > 1 && !region.contains(other) && !isPhoneCredits)
          faults.push(`${nameOf(region)} meets ${nameOf(other)}`);
      }
    }

    // With nothing open, every panel must be on offer.
    if (
      !dialog &&
      !document.querySelector(
        '.cockpit-mode, .disclosure-open, :is(.stacks > aside, #command-dock) > :is(.panel, [data-panel-id]):not(.collapsed, [hidden])',
      )
    ) {
      for (const panel of document.querySelectorAll('.stacks > aside > .panel:not([hidden])')) {
        if (!isShown(panel)) faults.push(`${nameOf(panel)} can't be opened`);
      }
    }

    const scrolled = [...document.querySelectorAll('*')]
      .filter((node) => node.scrollHeight > node.clientHeight || node.scrollWidth > node.clientWidth)
      .map((node) => ({ node, left: node.scrollLeft, top: node.scrollTop }));
    for (const control of shown('button, a[href], input, select, textarea, summary, [tabindex="0"]', dialog)) {
      if (control.closest('#globe-container, [inert], :disabled')) continue;
      control.scrollIntoView({ block: 'center', inline: 'nearest', behavior: 'instant' });
      const { x, y, width, height } = [...control.getClientRects()].at(-1)!;
      const hit = document.elementFromPoint(x + width / 2, y + height / 2);
      if (!control.contains(hit) && !hit?.closest('label')?.contains(control)) {
        faults.push(`${nameOf(control)} is ${hit ? `under ${nameOf(hit)}` : 'off the page'}`);
      }
      // Arrow keys lead through these groups.
      if (
        control.tabIndex < 0 &&
        !control.closest('[role=radiogroup], [role=tablist], [role=listbox], [role=toolbar]')
      ) {
        faults.push(`Tab passes ${nameOf(control)} by`);
      }
    }
    for (const { node, left, top } of scrolled) {
      const { overflowX, overflowY, textOverflow } = getComputedStyle(node);
      // Code can scroll what hides its overflow, and a user can't.
      const isCutOff =
        (overflowX === 'hidden' &&
          textOverflow !== 'ellipsis' &&
          node.scrollWidth > node.clientWidth + 2 &&
          !node.matches('.icon, .material-symbols-outlined, .radio-tuner-dial, #sl-viewer *')) ||
        (overflowY === 'hidden' && node.scrollTop !== top);
      if (isCutOff && isShown(node) && regions.some((region) => region.contains(node)))
        faults.push(`${nameOf(node)} cuts off its content`);
      node.scrollTo({ left, top, behavior: 'instant' });
    }
    return [...new Set(faults)];
  }, REGIONS);
}

/** What axe-core holds to be serious or critical. */
export async function findAccessibilityFaults(page: Page): Promise<string[]> {
  if (!(await page.evaluate(() => 'axe' in window))) await page.evaluate(axe.source);
  const { violations } = await page.evaluate(() =>
    (window as unknown as { axe: typeof axe }).axe.run({
      resultTypes: ['violations'],
      rules: { 'target-size': { enabled: true } },
    }),
  );
  return violations
    .filter(({ impact }) => impact === 'serious' || impact === 'critical')
    .flatMap(({ id, nodes }) => nodes.map(({ target, failureSummary }) => `${id}: ${target}: ${failureSummary}`));
}
