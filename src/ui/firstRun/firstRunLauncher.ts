import { isInlineEmbed } from '../../app/embedBridge.ts';
import type { DataManager } from '../../data/manager/dataManager.ts';
import { afterTransition } from '../../lib/afterTransition.ts';
import { createFocusTrap } from '../../lib/focusTrap.ts';
import { isTopmost } from '../../lib/isTopmost.ts';
import { Lifetime } from '../../lib/lifetime.ts';
import { type SafeStorage, safeStorage } from '../../lib/storage.ts';
import {
  FIRST_RUN_MISSIONS,
  FIRST_RUN_SESSION_KEY,
  FIRST_RUN_SUPPRESS_KEY,
  launchFirstRunMission,
  type MissionOutcome,
  type MissionServices,
  shouldShowFirstRunLauncher,
} from './firstRunMissions.ts';

const FIRST_RUN_BLOCKING_BODY_CLASSES = ['cockpit-mode', 'scene-playback-mode', 'recording-mode', 'ui-clean-view'];
const MAX_FADING_MS = 400;
/**
 * The state of the tab's history entry while the launcher is open. After a reload it tells that the view in the address
 * is this page's own, not a link's.
 */
const OPEN_STATE = 'zlm:first-run-open';

export interface FirstRunOptions {
  controls: {
    readonly hasShareState: boolean;
    setContextMode(mode: string): Promise<MissionOutcome>;
    setPanelCollapsed(panelId: string, collapsed: boolean, options: { explicit: boolean }): void;
    resetToGlobeView(): Promise<unknown>;
  };
  dataManager: Pick<DataManager, 'setEnabled'>;
  storage?: SafeStorage;
  session?: SafeStorage;
  search?: string;
}

export interface FirstRunLauncher {
  dismiss(options?: { restoreFocus?: boolean }): void;
  isTopmost(): boolean;
  destroy(): void;
}

/** Offers a newcomer four places to start. Null when the launcher is not to be shown. */
export function initFirstRunLauncher(options: FirstRunOptions): FirstRunLauncher | null {
  const {
    controls,
    storage = safeStorage(),
    session = safeStorage(() => sessionStorage),
    search = location.search,
  } = options;
  const found = document.getElementById('first-run-launcher');
  if (!found || found.dataset.initialized) return null;
  const dialog = found;
  dialog.dataset.initialized = 'true';
  const hasShareState = controls.hasShareState && history.state !== OPEN_STATE;
  if (!shouldShowFirstRunLauncher({ hasShareState, isInlineEmbed: isInlineEmbed(), search, storage, session })) {
    dialog.remove();
    return null;
  }

  const list = dialog.querySelector<HTMLElement>('.first-run-choices')!;
  const choices = [...dialog.querySelectorAll<HTMLElement>('[data-first-run-choice]')];
  const checkbox = dialog.querySelector<HTMLInputElement>('[data-first-run-suppress]')!;
  const status = dialog.querySelector<HTMLElement>('[data-first-run-status]')!;
  /** Ends at the dismissal. */
  const lifetime = new Lifetime();
  const isOnTop = () => dialog.classList.contains('visible') && isTopmost(dialog);
  const trap = createFocusTrap({
    root: dialog,
    isActive: isOnTop,
    onEscape: dismiss,
    fallbackFocus: () => document.body,
  });
  const bodyClasses = new MutationObserver(followPageMode);

  for (const choice of choices) lifetime.listen(choice, 'click', () => launch(choice.dataset.firstRunChoice!));
  lifetime.listen(checkbox, 'change', saveSuppression);
  lifetime.listen(window, 'resize', markScrollable);
  lifetime.listen(dialog, 'scroll', markScrollable);
  lifetime.add(() => bodyClasses.disconnect());
  bodyClasses.observe(document.body, { attributeFilter: ['class'] });
  trap.activate();
  history.replaceState(OPEN_STATE, '');
  followPageMode();

  function followPageMode(): void {
    const isBlocked = FIRST_RUN_BLOCKING_BODY_CLASSES.some((name) => document.body.classList.contains(name));
    if (isBlocked && !dialog.hidden) dismiss({ restoreFocus: false });
    if (isBlocked || !dialog.hidden) return;
    dialog.hidden = false;
    lifetime.frame(() => {
      dialog.classList.add('visible');
      markScrollable();
      choices[0]?.focus({ preventScroll: true });
    });
  }

  function markScrollable(): void {
    list.dataset.scrollable = String(list.scrollHeight > list.clientHeight + 1);
    // On a low page the whole dialog scrolls. Its last lines must be readable once they are reached.
    dialog.dataset.scrollable = String(dialog.scrollHeight - dialog.scrollTop > dialog.clientHeight + 1);
  }

  async function launch(choice: string): Promise<void> {
    if (dialog.ariaBusy === 'true') return;
    showBusy(true);
    delete status.dataset.sticky;
    status.textContent = FIRST_RUN_MISSIONS[choice]?.busyText ?? 'Working…';
    const { ok, failedLayerIds = [] } = await launchFirstRunMission(choice, missionServices(options)).catch(
      (error): MissionOutcome => {
        console.warn('[First run] Mission launch failed:', error);
        return { ok: false };
      },
    );
    if (lifetime.destroyed) return;
    if (ok) return dismiss();
    const ids = failedLayerIds.length > 0 ? ` (${failedLayerIds.join(', ')})` : '';
    showError(`Could not open that mission${ids}. Retry or explore manually.`);
    showBusy(false);
  }

  function showBusy(isBusy: boolean): void {
    dialog.dataset.state = isBusy ? 'loading' : 'ready';
    dialog.ariaBusy = String(isBusy);
    for (const choice of choices) choice.ariaDisabled = String(isBusy);
  }

  function showError(text: string): void {
    status.dataset.sticky = 'true';
    status.textContent = text;
  }

  function saveSuppression(): void {
    const { checked } = checkbox;
    if (checked ? storage.write(FIRST_RUN_SUPPRESS_KEY, 'suppressed') : storage.remove(FIRST_RUN_SUPPRESS_KEY)) return;
    checkbox.checked = !checked;
    showError('This browser is blocking storage, so that could not be saved.');
  }

  function dismiss({ restoreFocus = true } = {}): void {
    if (lifetime.destroyed) return;
    lifetime.destroy();
    session.write(FIRST_RUN_SESSION_KEY, 'dismissed');
    history.replaceState(null, '');
    trap.deactivate({ restoreFocus });
    dialog.classList.remove('visible');
    dialog.ariaHidden = 'true';
    dialog.inert = true;
    afterTransition(dialog, MAX_FADING_MS, () => dialog.remove());
  }

  return {
    dismiss,
    isTopmost: isOnTop,
    destroy() {
      lifetime.destroy();
      trap.destroy();
      dialog.remove();
    },
  };
}

function missionServices({ controls, dataManager }: FirstRunOptions): MissionServices {
  return {
    async setContextMode(mode) {
      const result = await controls.setContextMode(mode);
      if (result.ok) controls.setPanelCollapsed('global-context-panel', false, { explicit: true });
      return result;
    },
    setLayerEnabled: (layerId) => dataManager.setEnabled(layerId, true, { origin: 'user' }),
    flyToGlobe: () => controls.resetToGlobeView(),
  };
}
