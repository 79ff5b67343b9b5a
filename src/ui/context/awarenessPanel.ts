import type { Cohort, NearContact } from '../../layers/globalContext/cohorts.ts';
import { identityOf } from '../../layers/globalContext/contextSources.ts';
import {
  contactLabel,
  formatAwarenessDistance,
  formatCohortCount,
  NO_TEXT,
} from '../../layers/globalContext/contextText.ts';
import type { GlobalContextSnapshot } from '../../layers/globalContext/snapshots.ts';
import { element } from '../../lib/element.ts';
import { assignChanged, renderKeyed } from '../../lib/reconcile.ts';
import type { CohortPages } from './cohortPages.ts';

/**
 * Writes a snapshot into the panel. Distances change several times a second, so elements stay and only their texts
 * change: a button that was made anew between press and release would lose its click.
 */
export function createAwarenessPanel(panel: HTMLElement, pages: CohortPages) {
  const part = <Part extends HTMLElement>(selector: string) => panel.querySelector<Part>(selector)!;
  const [standby, results, note] = [
    part('.military-awareness-standby'),
    part('.military-awareness-results'),
    part('.military-awareness-note'),
  ];

  function showStandby(isOn: boolean): void {
    write(standby, 'strong', isOn ? 'CONTEXT READY' : 'GLOBAL CONTEXT OFF');
    write(
      standby,
      'span',
      isOn ? 'SELECT A FLIGHT, VESSEL, OR MAPPED INSTALLATION' : 'ENABLE TO LOAD OBSERVED / MAPPED PROXIMITY',
    );
  }

  function showResults({ subject, radiusM, navigation, cohorts }: GlobalContextSnapshot): void {
    write(results, '.military-awareness-subject strong', contactLabel(subject));
    write(results, '.military-awareness-subject span', ` · ${formatAwarenessDistance(radiusM)} FLIGHT / VESSEL WINDOW`);
    writeNames(part('.military-awareness-subject + details'), subject.memberNames);
    assignChanged(part<HTMLButtonElement>('[data-awareness-action="previous"]'), { disabled: !navigation.canPrevious });
    assignChanged(part<HTMLButtonElement>('[data-awareness-action="next"]'), { disabled: !navigation.canNext });
    renderKeyed(part('.military-awareness-rows'), cohorts, {
      idAttribute: 'cohort',
      create: createRow,
      update: updateRow,
    });
  }

  function updateRow(row: HTMLElement, cohort: Cohort): void {
    const { page, pages: pageCount, items } = pages.pageOf(cohort);
    assignChanged(row, { className: `military-awareness-row ${cohort.relationship.toLowerCase()}` });
    write(row, 'output', formatCohortCount(cohort) + (pageCount > 1 ? ` · ${page + 1}/${pageCount}` : ''));
    write(row, '.note', [cohort.source, cohort.coverage, cohort.reason].filter(Boolean).join(' · '));
    const contacts = items.map((item, index) => ({ id: identityOf(item) || `unknown-${index}`, item }));
    renderKeyed(row.querySelector('ul')!, contacts, {
      idAttribute: 'contact',
      create: ({ item }) => createContact(cohort.id, item),
      update: (entry, { item }) => updateContact(entry, item),
    });
  }

  return function render(snapshot: GlobalContextSnapshot | null, isOn: boolean): void {
    const focused = panel.contains(document.activeElement) ? document.activeElement : null;
    assignChanged(standby, { hidden: snapshot !== null });
    assignChanged(results, { hidden: snapshot === null });
    if (snapshot) showResults(snapshot);
    else showStandby(isOn);
    // The keyboard stays in the panel when its button moves or goes.
    if (!(focused instanceof HTMLElement)) return;
    const isUsable = focused.isConnected && !focused.matches(':disabled');
    (isUsable ? focused : note).focus({ preventScroll: true });
  };
}

function write(parent: Element, selector: string, textContent: string): void {
  assignChanged(parent.querySelector(selector)!, { textContent });
}

function writeNames(block: HTMLElement, names: readonly string[] = []): void {
  assignChanged(block, { hidden: names.length === 0 });
  write(block, 'summary', `Named areas (${names.length})`);
  write(block, 'p', names.join('\n'));
}

function createRow({ label }: Cohort): HTMLElement {
  const head = element(
    'div',
    { class: 'row-head' },
    element('span', {}, label),
    element('output', { 'aria-live': 'polite' }),
  );
  return element('div', {}, head, element('p', { class: 'note' }), element('ul'));
}

function createContact(layerId: string, item: NearContact): HTMLElement {
  const id = identityOf(item);
  const texts = [element('span'), ' ', element('span')];
  const target = id
    ? element(
        'button',
        {
          type: 'button',
          class: 'contact military-awareness-target',
          'data-awareness-layer': layerId,
          'data-awareness-id': id,
        },
        ...texts,
      )
    : element('span', { class: 'contact military-awareness-target unavailable', role: 'img' }, ...texts);
  return element(
    'li',
    {},
    target,
    element('details', { class: 'military-awareness-names' }, element('summary'), element('p')),
  );
}

function updateContact(entry: HTMLElement, item: NearContact): void {
  const label = contactLabel(item);
  const distance = formatAwarenessDistance(item.distanceM);
  const name = label === NO_TEXT ? 'Unavailable' : label;
  const ariaLabel = identityOf(item) ? `Focus ${name}, ${distance}` : 'Unavailable';
  assignChanged(entry.querySelector('.contact')!, { ariaLabel });
  write(entry, '.contact > :first-child', label);
  write(entry, '.contact > :last-child', distance);
  writeNames(entry.querySelector('details')!, item.memberNames);
}
