import type { LayerStats } from '../../data/dataLayer.ts';
import type { DataManager } from '../../data/manager/dataManager.ts';
import { byId } from '../../lib/dom.ts';
import type { Lifetime } from '../../lib/lifetime.ts';
import type { ContextControls } from './modes/contextControls.ts';
import type { ContextMode, ContextModeState } from './modes/contextModes.ts';

export interface SearchableInstallations {
  searchNearby(): Promise<unknown>;
  getStats(): LayerStats;
}

export interface ContextPanelOptions {
  controls: ContextControls;
  lifetime: Lifetime;
  installations: SearchableInstallations | undefined;
  readDataManager(): DataManager | null;
  claimVisualAuthority(): void;
  expandPanel(): void;
  showToast(text: string): void;
}

const INSTALLATIONS = 'military-installations';
const MODES = [
  { mode: 'flights', name: 'Contacts', buttonId: 'global-context-flights-btn', viewId: 'context-flights-view' },
  {
    mode: 'space-missions',
    name: 'Space Missions',
    buttonId: 'global-context-missions-btn',
    viewId: 'context-missions-view',
  },
] as const;

/** Binds the two mode buttons of the Context panel, and the search for nearby sites. */
export function bindContextPanel(options: ContextPanelOptions): void {
  const { controls, lifetime, installations, showToast } = options;
  const buttons = MODES.map(({ buttonId }) => byId(buttonId));
  const searchButton = byId('installations-search-btn');

  for (const [index, { mode, name }] of MODES.entries()) {
    lifetime.listen(buttons[index], 'click', () => press(mode, name));
    lifetime.listen(buttons[index], 'keydown', (event) => {
      const step = { ArrowRight: index + 1, ArrowLeft: index - 1, Home: 0, End: -1 }[event.key];
      if (step === undefined) return;
      event.preventDefault();
      const target = buttons.at(step % buttons.length)!;
      target.focus({ preventScroll: true });
      target.click();
    });
  }
  lifetime.listen(searchButton, 'click', searchSites);

  async function press(mode: ContextMode, name: string): Promise<void> {
    const state = controls.getContextModeState();
    if (state.changing || controls.isClearing) return;
    const target = state.mode === mode ? null : mode;
    options.claimVisualAuthority();
    const succeeded = await controls.runUserFacingContextAction(
      (notificationToken) => controls.selectContextMode(target, { notificationToken }),
      `${name} could not complete the requested transition; try again`,
    );
    if (target && succeeded && !lifetime.destroyed) options.expandPanel();
  }

  async function searchSites(): Promise<void> {
    const manager = options.readDataManager();
    if (!manager?.layers.has(INSTALLATIONS) || !installations || searchButton.ariaBusy === 'true') return;
    showBusy(searchButton, true);
    await controls.runUserFacingContextAction(async (notificationToken) => {
      const isOn = await manager.setEnabled(INSTALLATIONS, true, { origin: 'user', notificationToken });
      if (!isOn || lifetime.destroyed || (await installations.searchNearby()) === false) return false;
      const { statusMessage, status } = installations.getStats();
      const usual = status === 'zoom-in' ? 'Zoom in to search mapped installations' : 'Nearby installations refreshed';
      showToast(statusMessage || usual);
      return true;
    }, 'Nearby installations could not be refreshed; try again');
    showBusy(searchButton, false);
  }
}

/** Somebody else's link brings the contacts along without their mode. */
export function showContextMode({ mode, changing }: ContextModeState, hasContacts: boolean): void {
  const view = mode ?? (hasContacts ? 'flights' : null);
  const panel = byId('global-context-panel');
  panel.classList.toggle('context-enabled', mode !== null);
  panel.dataset.contextMode = mode ?? 'none';
  byId('context-mode-standby').hidden = view !== null;
  for (const each of MODES) {
    const button = byId(each.buttonId);
    button.ariaSelected = String(button.classList.toggle('active', each.mode === mode));
    showBusy(button, changing);
    byId(each.viewId).hidden = each.mode !== view;
  }
}

/** The button stays enabled, so that it keeps the focus. */
function showBusy(button: HTMLElement, isBusy: boolean): void {
  button.ariaDisabled = button.ariaBusy = String(isBusy);
}
