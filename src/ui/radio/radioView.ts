import type { RadioUIState } from '../../layers/radio/radioLayer.ts';
import { isSounding } from '../../layers/radio/radioPlayer.ts';
import { assignChanged, renderKeyed } from '../../lib/reconcile.ts';
import { badgeText, isInTransition, stationMeta, statusLine } from './radioText.ts';

/** The radio is run from three places, whose ids begin so: its section, the compact controls, the cockpit. */
export const RADIO_SURFACES = ['radio', 'context-radio-mini', 'cockpit-radio'] as const;

export function part<Part extends HTMLElement = HTMLElement>(id: string): Part | null {
  return document.getElementById(id) as Part | null;
}

export function set<Part extends HTMLElement = HTMLButtonElement>(id: string, values: Partial<NoInfer<Part>>): void {
  const target = part<Part>(id);
  if (target) assignChanged(target, values);
}

export const write = (id: string, textContent: string) => set(id, { textContent });
const mark = (id: string, name: string, isOn: boolean) => part(id)?.classList.toggle(name, isOn);

export function renderRadioState(state: RadioUIState): void {
  const {
    enabled,
    selected,
    loading,
    lifecycleUncertain: isUncertain,
    audioState,
    presentationActive: isReady,
  } = state;
  mark('title-bar', 'radio-broadcasting', audioState === 'playing');
  mark('radio-panel', 'radio-enabled', enabled);
  mark('radio-panel', 'lifecycle-uncertain', isUncertain);
  for (const id of ['context-radio-dock', 'context-radio-toggle-btn', 'radio-layer-state']) mark(id, 'active', enabled);
  write('radio-layer-state', badgeText(state));
  renderFilter(state);

  write('radio-station-name', selected?.name ?? 'NO STATION SELECTED');
  write('radio-station-meta', stationMeta(state));
  write('radio-station-tags', selected?.tags.length ? ['TAGS', ...selected.tags.slice(0, 8)].join(' · ') : '');
  set<HTMLAnchorElement>(
    'radio-station-homepage',
    selected?.homepage ? { hidden: false, href: selected.homepage } : { hidden: true },
  );
  // These have no line of their own for what became of a press on play.
  const station = selected && (audioState === 'error' ? `${selected.name} · stream unavailable` : selected.name);
  write(
    'context-radio-mini-station',
    isUncertain ? 'RADIO STATE UNCERTAIN' : (station ?? (loading ? 'SYNCING DIRECTORY' : 'RADIO READY')),
  );
  write('cockpit-radio-station', isUncertain ? 'UNCERTAIN' : (station ?? (loading ? 'SYNCING' : 'READY')));

  for (const surface of RADIO_SURFACES) renderTransport(surface, state);
  set('radio-stop-btn', { disabled: !isReady || audioState === 'stopped' });
  const { text, isError } = statusLine(state);
  write('radio-playback-state', text);
  mark('radio-playback-state', 'error', isError);
}

function renderFilter({ categories, filter, presentationActive, stationCount }: RadioUIState): void {
  const select = part<HTMLSelectElement>('radio-filter')!;
  renderKeyed(select, categories, {
    idAttribute: 'category',
    create: ({ id }) => new Option('', id),
    update(option, { label, count, color }) {
      assignChanged(option, { textContent: `● ${label} (${count})`, ariaLabel: `${label} (${count})` });
      option.style.color = color;
    },
  });
  assignChanged(select, { value: filter, disabled: !presentationActive || stationCount === 0 });
  select.style.color = categories.find(({ id }) => id === filter)?.color ?? '';
}

function renderTransport(surface: string, state: RadioUIState): void {
  const { enabled, lifecycleUncertain: isUncertain, audioState, presentationActive: isReady } = state;
  const [isBusy, action] = [isInTransition(state), enabled ? 'Disable' : 'Enable'];
  mark(`${surface}-enable-btn`, 'active', enabled);
  // Never disabled, so that it keeps the focus.
  set(`${surface}-enable-btn`, {
    textContent: (isBusy ? state.lifecycleState : isUncertain ? 'Reconcile' : action).toUpperCase(),
    ariaLabel: isUncertain ? 'Reconcile Radio — lifecycle uncertain' : `${action} Radio`,
    ariaPressed: String(enabled),
    ariaDisabled: String(isBusy),
    ariaBusy: String(isBusy),
  });

  const disabled = !isReady || state.filteredCount === 0;
  const verb = isSounding(audioState) ? 'Pause' : audioState === 'paused' ? 'Resume' : 'Play';
  const ariaLabel = `${verb} ${state.selected ? 'selected' : 'nearest'} radio station`;
  set(`${surface}-prev-btn`, { disabled });
  set(`${surface}-next-btn`, { disabled });
  set(`${surface}-play-btn`, { disabled, ariaLabel, title: verb });
  mark(`${surface}-play-btn`, 'active', verb === 'Pause');
  const icon = part(`${surface}-play-btn`)?.querySelector('.icon');
  if (icon) icon.textContent = verb === 'Pause' ? 'pause' : 'play_arrow';
  else write(`${surface}-play-btn`, verb.toUpperCase());

  const percent = String(Math.round(state.volume * 100));
  const isHeld = document.activeElement?.id === `${surface}-volume`;
  set<HTMLInputElement>(`${surface}-volume`, { disabled: !isReady, ...(!isHeld && { value: percent }) });
  write(`${surface}-volume-value`, `${percent}%`);
}
