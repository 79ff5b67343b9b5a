import { identityOf, isFlightLayer } from '../../../layers/globalContext/contextSources.ts';
import { contactLabel } from '../../../layers/globalContext/contextText.ts';
import type { GlobalContextSnapshot } from '../../../layers/globalContext/snapshots.ts';
import { byId, setText } from '../../../lib/dom.ts';
import { element } from '../../../lib/element.ts';
import { formatDistance, formatUtcTime } from '../hud/readoutFormats.ts';
import type { AircraftRef } from '../trackedAircraft.ts';

const MAX_SIGNALS = 5;

export interface CockpitSignal {
  readonly key: string;
  readonly tone: 'track' | 'nearby' | 'nearby military' | 'info' | 'warning';
  readonly title: string;
  readonly detail: string;
  /** The flight that a press on the line moves the cockpit to. */
  readonly target?: AircraftRef;
}

type CockpitSignalItem = CockpitSignal & { readonly timestamp: number };

/** The first briefing page. Its lines are reused by key, so focus and hover survive four refreshes a second. */
export class LiveSignals {
  readonly #list = byId('cockpit-signal-list');
  readonly #onResize: () => void;
  /** What was last pushed under each key. */
  readonly #signatures = new Map<string, string>();
  #items: readonly CockpitSignalItem[] = [];

  constructor(onResize: () => void) {
    this.#onResize = onResize;
  }

  clear(): void {
    this.#signatures.clear();
    this.#show([]);
  }

  /** Adds a line at the top, unless its key says the same already. */
  pushCockpitSignal(signal: CockpitSignal): void {
    const signature = `${signal.title}|${signal.detail}`;
    if (this.#signatures.get(signal.key) === signature) return;
    this.#signatures.set(signal.key, signature);
    this.#show([{ ...signal, timestamp: Date.now() }, ...this.#items].slice(0, MAX_SIGNALS));
  }

  updateCockpitSignals(snapshot: GlobalContextSnapshot): void {
    const since = new Map(this.#items.map(({ key, timestamp }) => [key, timestamp]));
    const now = snapshot.evaluatedAt ?? Date.now();
    this.#signatures.clear();
    this.#show(signalsOf(snapshot).map((signal) => ({ ...signal, timestamp: since.get(signal.key) ?? now })));
  }

  #show(items: readonly CockpitSignalItem[]): void {
    const list = this.#list;
    const unused = new Set(list.querySelectorAll('li'));
    const focused = [...unused].find((line) => line.contains(document.activeElement));
    const lines = items.map((item) => {
      const line = [...unused].find(({ dataset }) => dataset.signalKey === item.key) ?? createLine(item);
      unused.delete(line);
      fillLine(line, item);
      return line;
    });
    if (focused && unused.has(focused)) {
      document
        .querySelector<HTMLElement>('[data-cockpit-brief-index][aria-current="true"]')
        ?.focus({ preventScroll: true });
    }
    for (const line of unused) line.remove();
    // Moving an element takes its focus away, so the others move round the focused one.
    for (const [index, line] of lines.entries()) {
      if (line !== focused && list.children[index] !== line) list.insertBefore(line, list.children[index] ?? null);
      else while (list.children[index] !== line) list.append(list.children[index]!);
    }
    if (items.length !== this.#items.length) this.#onResize();
    this.#items = items;
  }
}

/** The subject and the nearest flights; unknown inputs take the last place. */
function signalsOf({ subject, cohorts }: GlobalContextSnapshot): CockpitSignal[] {
  const flight = (layerId: string, id: string, title: string, state: string) => ({
    key: `flight:${layerId}:${id}`,
    title,
    detail: `${layerId === 'military' ? 'MILITARY' : 'COMMERCIAL'} FLIGHT · ${state}`,
    target: { layerId, id },
  });
  const signals: CockpitSignal[] = cohorts
    .filter(({ id }) => isFlightLayer(id))
    .flatMap(({ id, nearest }) => nearest.map((item) => ({ layerId: id, item })))
    .sort((a, b) => a.item.distanceM - b.item.distanceM)
    .map(({ layerId, item }) => ({
      ...flight(layerId, identityOf(item), contactLabel(item), formatDistance(item.distanceM)),
      tone: layerId === 'military' ? 'nearby military' : 'nearby',
    }));
  if (isFlightLayer(subject.layerId)) {
    signals.unshift({ ...flight(subject.layerId, subject.id, subject.label || subject.id, 'CURRENT'), tone: 'track' });
  }
  const unknown = cohorts.filter(({ count }) => count === null);
  if (unknown.length === 0) return signals.slice(0, MAX_SIGNALS);
  const detail = unknown.map(({ source }) => source).join(' · ') || 'SOURCE STATUS UNAVAILABLE';
  const title = describeUnknownInputs(unknown.length);
  return [...signals.slice(0, MAX_SIGNALS - 1), { key: 'input-status', tone: 'warning', title, detail }];
}

export function describeUnknownInputs(count: number): string {
  return `${count} ${count === 1 ? 'INPUT' : 'INPUTS'} UNKNOWN`;
}

function createLine({ key, target }: CockpitSignal): HTMLLIElement {
  const title = target
    ? element(
        'button',
        {
          type: 'button',
          class: 'cockpit-signal-target',
          'data-signal-layer': target.layerId,
          'data-signal-id': target.id,
        },
        element('span', { class: 'cockpit-signal-target-label' }),
        element('span', { class: 'icon', 'aria-hidden': 'true' }, 'chevron_right'),
      )
    : element('strong');
  return element(
    'li',
    { 'data-signal-key': key },
    element('time'),
    element('div', {}, title, element('span', { class: 'note' })),
  );
}

function fillLine(line: HTMLLIElement, { tone, title, detail, target, timestamp }: CockpitSignalItem): void {
  const className = target ? `${tone} actionable` : tone;
  const button = line.querySelector('button');
  const label = `Select flight ${title}`;
  if (line.className !== className) line.className = className;
  if (button && button.ariaLabel !== label) button.ariaLabel = label;
  setText(line.querySelector('time')!, formatUtcTime(timestamp));
  setText(line.querySelector('strong, .cockpit-signal-target-label')!, title);
  setText(line.querySelector('.note')!, detail);
}
