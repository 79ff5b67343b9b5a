import { clamp } from '../../../lib/clamp.ts';
import { byId } from '../../../lib/dom.ts';
import { isCyberTheme } from '../../../overlay/sonar/sonarActivity.ts';

const MAX_COMPACT_WIDTH_PX = 760;
/** Of a phone held sideways. */
const MAX_LOW_HEIGHT_PX = 430;
const COCKPIT_UTILITY_REC_GAP_PX = 12;
const COCKPIT_UTILITY_SIGNAL_GAP_PX = 8;
const COCKPIT_UTILITY_MIN_TOP_PX = 96;
const COCKPIT_UTILITY_MIN_TOP_RATIO = 0.12;
const COCKPIT_LAUNCHER_MIN_HEIGHT_PX = 50;
const MIN_EXPANDED_HEIGHT_PX = 120;
const CONTROL_GAP_PX = 7;
const BOTTOM_INSET_PX = 80;

type Pixels = Record<string, number | undefined>;

const isLow = () => innerHeight <= MAX_LOW_HEIGHT_PX;
/** On a page this narrow the stylesheet places everything. */
const isCompactCockpit = () => innerWidth <= MAX_COMPACT_WIDTH_PX && !isLow();
/** On a phone one panel is open at a time, as a sheet. */
export const hasSheets = () => isCompactCockpit() || isLow();

/** Places the contact panel, the briefing panel and the utility strip clear of each other and of the page's own regions. */
export function layOutCockpit(): void {
  syncSignalLayout();
  syncContextLayout();
}

/** Under the HUD's corner if there is room, and never below `bottom`. */
function placeUtilityStrip(room: {
  recBottom: number;
  bottom: number;
  stripHeight: number;
  viewportHeight: number;
  launcherHeight: number;
}) {
  const minTop = Math.max(COCKPIT_UTILITY_MIN_TOP_PX, room.viewportHeight * COCKPIT_UTILITY_MIN_TOP_RATIO);
  const limit = room.bottom - COCKPIT_UTILITY_SIGNAL_GAP_PX;
  const top = Math.max(minTop, Math.min(room.recBottom + COCKPIT_UTILITY_REC_GAP_PX, limit - room.stripHeight));
  return { top, maxHeight: Math.max(room.launcherHeight, limit - top) };
}

/** Where an open popover and the other launcher don't both fit, the launcher gives way. */
function fitExpandedUtility(availableHeight: number, expandedHeight: number, launcherHeight: number) {
  const available = Math.max(MIN_EXPANDED_HEIGHT_PX, availableHeight);
  const reserve = CONTROL_GAP_PX + launcherHeight;
  const primaryOnly = expandedHeight + reserve > available;
  return { primaryOnly, maxHeight: Math.max(MIN_EXPANDED_HEIGHT_PX, available - (primaryOnly ? 0 : reserve)) };
}

function syncContextLayout(): void {
  const panel = byId('cockpit-context');
  const isWide = !isCompactCockpit();
  panel.dataset.layoutMode = isWide ? 'bottom-left' : 'compact-bottom';
  setPixels(panel, { '--cockpit-context-left': isWide ? sideMargin() : undefined });
  setPixels(panel, { '--cockpit-context-top': isWide && isCyberTheme() ? cyberContactTop(panel) : undefined });
}

function cyberContactTop(panel: HTMLElement): number {
  const { left, right, height } = panel.getBoundingClientRect();
  const dataPanel = isCollapsed(panel) ? boxOf('#data-panel:not(.collapsed)') : null;
  const wanted = Math.max(cyberTop(), dataPanel ? dataPanel.bottom + 8 : 0);
  const limits = ['#globe-credits', '#command-dock', '#view-switcher'].flatMap((selector) => {
    const box = boxOf(selector);
    return box && box.left < right && box.right > left && box.top > wanted ? [box.top - 8] : [];
  });
  return Math.max(cyberTop(), Math.min(wanted, Math.min(innerHeight - 24, ...limits) - height));
}

function syncSignalLayout(): void {
  const panel = byId('cockpit-signal-stream');
  const strip = byId('cockpit-utility-controls');
  const expanded = strip.querySelector<HTMLElement>('.cockpit-utility-control.is-expanded');
  const other = strip.querySelector<HTMLElement>('.cockpit-utility-control:not(.is-expanded)');
  const isWide = !isCompactCockpit();
  const dataTop = isWide && isCyberTheme() ? boxOf('#data-panel')?.top : undefined;
  const launcherHeight = Math.max(COCKPIT_LAUNCHER_MIN_HEIGHT_PX, other?.offsetHeight ?? 0);
  const signal: Pixels = { '--cockpit-signal-top': undefined, '--cockpit-signal-max-height': undefined };
  let utility: { top?: number; maxHeight?: number; expandedMaxHeight?: number; primaryOnly?: boolean } = {};
  let cyberPanelHeight: number | undefined;
  panel.dataset.layoutMode = isWide ? 'bottom-right' : 'compact-top';
  setPixels(panel, { ...signal, '--cockpit-signal-right': isWide ? sideMargin() : undefined });

  if (dataTop !== undefined) {
    // The cyber layout hangs both columns from the top of the data panel.
    const contact = byId('cockpit-context');
    const contactReserve = (isCollapsed(contact) ? contact.offsetHeight : 64) + 8;
    const signalReserve = launcherHeight + (isCollapsed(panel) ? panel.offsetHeight : 44) + 16;
    const height = Math.max(
      MIN_EXPANDED_HEIGHT_PX,
      0.82 * innerHeight - dataTop - Math.max(contactReserve, signalReserve),
    );
    const top = expanded
      ? dataTop + height + launcherHeight + 16
      : Math.max(cyberTop(), dataTop + strip.offsetHeight + 28);
    signal['--cockpit-signal-top'] = top;
    signal['--cockpit-signal-max-height'] = Math.max(44, innerHeight - top - BOTTOM_INSET_PX);
    utility = { top: dataTop, maxHeight: height + 8 + launcherHeight, expandedMaxHeight: height };
    cyberPanelHeight = height;
  } else if (isWide) {
    const recBottom = boxOf('#intel-hud .hud-top-right')?.bottom ?? 0;
    // An open popover hides the briefing panel of a low page.
    const bottom = (boxOf('#cockpit-signal-stream') ?? boxOf('#view-switcher'))?.top ?? innerHeight - BOTTOM_INSET_PX;
    const place = placeUtilityStrip({
      recBottom,
      bottom,
      stripHeight: strip.offsetHeight,
      viewportHeight: innerHeight,
      launcherHeight,
    });
    const fit = expanded && other ? fitExpandedUtility(place.maxHeight, fullHeightOf(expanded), launcherHeight) : null;
    utility = { ...place, expandedMaxHeight: fit?.maxHeight ?? place.maxHeight, primaryOnly: fit?.primaryOnly };
  } else utility = { primaryOnly: expanded !== null };

  if (utility.primaryOnly && other?.contains(document.activeElement)) {
    expanded?.querySelector<HTMLElement>('.cockpit-utility-launcher')?.focus({ preventScroll: true });
  }
  strip.classList.toggle('layout-primary-only', utility.primaryOnly === true);
  setPixels(panel, signal);
  setPixels(document.body, { '--cyber-cockpit-panel-height': cyberPanelHeight });
  setPixels(byId('cockpit-hud'), {
    '--cockpit-utility-top': utility.top,
    '--cockpit-utility-max-height': utility.maxHeight,
    '--cockpit-utility-expanded-max-height': utility.expandedMaxHeight,
  });
}

const isCollapsed = (panel: HTMLElement) => panel.dataset.collapsed === 'true';
const sideMargin = () => clamp(0.04 * innerWidth, 24, 58);
const cyberTop = () => clamp(0.28 * innerHeight, 255, 300);
const fullHeightOf = (control: HTMLElement) =>
  [...control.children].reduce((sum, child) => sum + child.scrollHeight, 0);

/** Null when it is not rendered. */
function boxOf(selector: string): DOMRect | null {
  const found = document.querySelector(selector);
  return found?.checkVisibility({ opacityProperty: true, visibilityProperty: true })
    ? found.getBoundingClientRect()
    : null;
}

function setPixels({ style }: HTMLElement, values: Pixels): void {
  for (const [name, value] of Object.entries(values))
    style.setProperty(name, value === undefined ? '' : `${value.toFixed(1)}px`);
}
