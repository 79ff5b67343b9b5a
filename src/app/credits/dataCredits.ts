import { Credit, type CreditDisplay } from '@cesium/engine';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import {
  DATA_CREDITS,
  type DataCredit,
  isWebAddress,
  NATURAL_EARTH_CREDIT,
  OPENMAPTILES_SCREEN_CREDIT,
  OSM_SCREEN_CREDIT,
  TOMTOM_CREDIT,
  transitFeedCredit,
  US_CENSUS_CREDIT,
} from './creditTexts.ts';

export type { DataCredit } from './creditTexts.ts';
export { DATA_CREDITS, NATURAL_EARTH_CREDIT, TOMTOM_CREDIT, transitFeedCredit, US_CENSUS_CREDIT };

/** Lists the fixed credits; called once for each viewer. */
export function registerDataCredits(viewer: GlobeViewer, credits: readonly DataCredit[] = DATA_CREDITS): void {
  const display = creditDisplay(viewer);
  for (const { html } of credits) display?.addStaticCredit(new Credit(html));
}

const DYNAMIC_CREDIT_KEYS = new Set<string>();

/** Lists a credit from the first time that its data is shown, and keeps it. False when it could not be listed. */
export function registerDynamicCredit(viewer: GlobeViewer, credit: DataCredit): boolean {
  const display = creditDisplay(viewer);
  if (!display || !credit?.key || !credit.html) return false;
  if (!DYNAMIC_CREDIT_KEYS.has(credit.key)) {
    display.addStaticCredit(new Credit(credit.html));
    DYNAMIC_CREDIT_KEYS.add(credit.key);
  }
  return true;
}

interface ScreenCredit {
  visible: boolean;
  readonly credit: Credit;
}

interface OsmCreditState {
  /** Whether each owner also draws OpenMapTiles data. */
  readonly owners: Map<unknown, boolean>;
  readonly osm: ScreenCredit;
  readonly tiles: ScreenCredit;
}

const OSM_CREDIT_STATES = new WeakMap<GlobeViewer, OsmCreditState>();

/** Shows the short OpenStreetMap credit on the globe until `owner` hides it; true when that changed anything. */
export function showOsmCredit(viewer: GlobeViewer, owner: unknown, { openMapTiles = false } = {}): boolean {
  if (!creditDisplay(viewer) || owner == null) return false;
  let state = OSM_CREDIT_STATES.get(viewer);
  if (!state) {
    state = {
      owners: new Map(),
      osm: { visible: false, credit: new Credit(OSM_SCREEN_CREDIT, true) },
      tiles: { visible: false, credit: new Credit(OPENMAPTILES_SCREEN_CREDIT, true) },
    };
    OSM_CREDIT_STATES.set(viewer, state);
  }
  if (state.owners.get(owner) === openMapTiles) return false;
  state.owners.set(owner, openMapTiles);
  syncOsmCredits(viewer, state);
  return true;
}

export function hideOsmCredit(viewer: GlobeViewer, owner: unknown): boolean {
  const state = viewer && OSM_CREDIT_STATES.get(viewer);
  if (!state?.owners.delete(owner)) return false;
  syncOsmCredits(viewer, state);
  return true;
}

/** Shows a credit on the globe until the returned function is called. */
function showScreenCredit(viewer: GlobeViewer, html: string): () => void {
  const credit = new Credit(html, true);
  creditDisplay(viewer)?.addStaticCredit(credit);
  viewer.scene.requestRender();
  return () => {
    creditDisplay(viewer)?.removeStaticCredit(credit);
    viewer.scene.requestRender();
  };
}

export const credits = Object.freeze({ registerDynamicCredit, showOsmCredit, hideOsmCredit, showScreenCredit });
export type Credits = typeof credits;

function syncOsmCredits(viewer: GlobeViewer, { owners, osm, tiles }: OsmCreditState): void {
  const display = creditDisplay(viewer);
  if (!display) return;
  const sync = (shown: ScreenCredit, wanted: boolean) => {
    if (shown.visible === wanted) return;
    shown.visible = wanted;
    if (wanted) display.addStaticCredit(shown.credit);
    else display.removeStaticCredit(shown.credit);
    viewer.scene.requestRender();
  };
  sync(osm, owners.size > 0);
  sync(tiles, [...owners.values()].includes(true));
}

export interface StackCreditDisplay {
  show(markup?: string | null): void;
  destroy(): void;
}

/** Keeps the active map stack's credit on the globe, at most one at a time. */
export function createStackCreditDisplay(viewer: GlobeViewer): StackCreditDisplay {
  let shownMarkup = '';
  let shownCredit: Credit | undefined;
  const show = (markup?: string | null) => {
    // Layers show this credit too, and it stays until the last of them lets go.
    const isOsm = markup === OSM_SCREEN_CREDIT;
    if (isOsm) showOsmCredit(viewer, show);
    else hideOsmCredit(viewer, show);
    const wanted = isOsm ? '' : (markup ?? '');
    const display = creditDisplay(viewer);
    if (wanted === shownMarkup || !display) return;
    try {
      if (shownCredit) display.removeStaticCredit(shownCredit);
      shownCredit = wanted ? new Credit(withWebLinksOnly(wanted), true) : undefined;
      shownMarkup = wanted;
      if (shownCredit) display.addStaticCredit(shownCredit);
    } catch {
      // The globe matters more than its credit line.
    }
  };
  return { show, destroy: () => show() };
}

/** Links that lead anywhere but to a web address become plain text. */
function withWebLinksOnly(markup: string): string {
  const { body } = new DOMParser().parseFromString(markup, 'text/html');
  for (const link of body.querySelectorAll('a')) {
    if (!isWebAddress(link.getAttribute('href'))) link.replaceWith(...link.childNodes);
  }
  return body.innerHTML;
}

function creditDisplay(viewer: GlobeViewer | null | undefined): CreditDisplay | undefined {
  if (!viewer || viewer.isDestroyed?.()) return undefined;
  const display = viewer.creditDisplay;
  return typeof display?.addStaticCredit === 'function' ? display : undefined;
}
