import type { DataManager } from '../../data/manager/dataManager.ts';
import type { RadioLayer, RadioUIState } from '../../layers/radio/radioLayer.ts';
import { Lifetime } from '../../lib/lifetime.ts';
import { prefersReducedMotion } from '../../lib/reducedMotion.ts';
import { isInTransition } from './radioText.ts';
import { part, RADIO_SURFACES, renderRadioState, set } from './radioView.ts';
import { createTunerDial } from './tunerDial.ts';

const [SECTION, CONTEXT] = ['radio-panel', 'global-context-panel'];
const BY_USER = { origin: 'user' } as const;

export interface RadioControlsOptions {
  radio: RadioLayer;
  dataManager: Pick<DataManager, 'isEnabled' | 'setEnabled' | 'setLayerParams'>;
  setPanelCollapsed(panelId: string, collapsed: boolean, options?: { explicit: boolean }): void;
  /** While the user's own receiver runs in the section, and while all layers are being cleared. */
  mustStayOpen(): boolean;
  /** Shows the text, and no other toast, when the operation throws or answers false. */
  runUserAction(operation: (notificationToken: object) => Promise<unknown>, failureText: string): Promise<unknown>;
}

export type RadioControls = ReturnType<typeof createRadioControls>;

/** All that the user touches to run the internet radio: its section, the compact controls, and those of the cockpit. */
export function createRadioControls({
  radio,
  dataManager,
  setPanelCollapsed,
  mustStayOpen,
  runUserAction,
}: RadioControlsOptions) {
  const lifetime = new Lifetime();
  const dial = createTunerDial(radio, lifetime);
  const [launcher, popover] = [part('context-radio-toggle-btn')!, part('context-radio-mini')!];
  const isOpen = (panelId: string) => part(panelId)?.classList.contains('collapsed') === false;
  const onClick = (id: string, act: () => unknown) => lifetime.listen(part(id), 'click', act);
  let wasOn = false;

  function render(state: RadioUIState): void {
    renderRadioState(state);
    dial.render(state);
    const isOn = state.enabled || isInTransition(state);
    if (wasOn && !isOn && !mustStayOpen()) setPanelCollapsed(SECTION, true);
    wasOn = isOn;
  }

  function reveal(id: string, block: ScrollLogicalPosition): void {
    const behavior = prefersReducedMotion() ? 'instant' : 'smooth';
    lifetime.frame(() => part(id)?.scrollIntoView({ block, behavior }));
  }

  async function toggleRadio(surface: string): Promise<void> {
    if (isInTransition(radio.getUIState())) return;
    const wanted = !dataManager.isEnabled(radio.id);
    const isDone = await runUserAction(
      (notificationToken) => dataManager.setEnabled(radio.id, wanted, { ...BY_USER, notificationToken }),
      `Radio could not ${wanted ? 'start' : 'stop'} cleanly`,
    );
    if (isDone !== false && wanted && surface === 'radio') reveal('radio-transport', 'nearest');
  }

  function openSection(focus: HTMLElement | null): void {
    setRadioDisclosure(false);
    setPanelCollapsed(SECTION, false, { explicit: true });
    reveal(SECTION, 'start');
    focus?.focus({ preventScroll: true });
  }

  function setRadioDisclosure(open: boolean, { returnFocus = false } = {}): void {
    popover.hidden = !open;
    part('context-radio-dock')?.classList.toggle('disclosure-open', open);
    syncContextRadioLauncherState();
    if (returnFocus) launcher.focus({ preventScroll: true });
  }

  /** In an open context panel the launcher leads to the section, in a closed one it opens the compact controls. */
  function syncContextRadioLauncherState(): void {
    const isExpanded = isOpen(CONTEXT) ? isOpen(SECTION) : !popover.hidden;
    const toSection = isExpanded ? 'Go to expanded Radio section' : 'Expand Radio section in Context';
    const title = isOpen(CONTEXT) ? toSection : `${isExpanded ? 'Close' : 'Open'} compact Radio controls`;
    set(launcher.id, { title, ariaLabel: title, ariaExpanded: String(isExpanded) });
    launcher.setAttribute('aria-controls', isOpen(CONTEXT) ? SECTION : popover.id);
  }

  for (const surface of RADIO_SURFACES) {
    const step = (direction: number) =>
      radio.cycleStation(direction, { ...BY_USER, rotate: surface !== 'cockpit-radio', stationIds: dial.stationIds() });
    const volume = part<HTMLInputElement>(`${surface}-volume`);
    onClick(`${surface}-enable-btn`, () => toggleRadio(surface));
    onClick(`${surface}-prev-btn`, () => step(-1));
    onClick(`${surface}-next-btn`, () => step(1));
    onClick(`${surface}-play-btn`, () => radio.togglePlayback(BY_USER));
    lifetime.listen(volume, 'input', () =>
      dataManager.setLayerParams(radio.id, { volume: volume!.valueAsNumber / 100 }, BY_USER),
    );
  }
  onClick('radio-stop-btn', () => radio.stopPlayback(BY_USER));
  lifetime.listen(part('radio-filter'), 'change', ({ target }) => {
    dataManager.setLayerParams(radio.id, { filter: (target as HTMLSelectElement).value }, BY_USER);
    render(radio.getUIState());
  });

  onClick(launcher.id, () =>
    isOpen(CONTEXT)
      ? openSection(document.querySelector(`[data-collapse-target="${SECTION}"]`))
      : setRadioDisclosure(Boolean(popover.hidden)),
  );
  onClick('context-radio-mini-close-btn', () => setRadioDisclosure(false, { returnFocus: true }));
  onClick('context-radio-details-btn', () => openSection(part('radio-enable-btn')));
  lifetime.listen(popover, 'click', (event) => event.stopPropagation()); // it lies in a header, which a click would open
  lifetime.listen(
    document,
    'pointerdown',
    ({ target }) => popover.hidden || (target as Element).closest?.('#context-radio-dock') || setRadioDisclosure(false),
  );
  lifetime.listen(
    document,
    'keydown',
    (event) => {
      if (event.key !== 'Escape' || popover.hidden) return;
      event.preventDefault();
      event.stopImmediatePropagation();
      setRadioDisclosure(false, { returnFocus: true });
    },
    { capture: true },
  );
  lifetime.listen(document, 'zlm:radio-selected', () => {
    setPanelCollapsed(SECTION, false);
    // In a low window, PAUSE and the word of a dead stream would lie below the edge.
    reveal('radio-playback-state', 'nearest');
  });
  lifetime.add(radio.subscribe(render));
  syncContextRadioLauncherState();

  return { setRadioDisclosure, syncContextRadioLauncherState, destroy: () => lifetime.destroy() };
}
