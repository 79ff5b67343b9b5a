import { element } from '../../../../lib/element.ts';
import type { Lifetime } from '../../../../lib/lifetime.ts';
import type { LaunchRecord } from '../launchRecord.ts';
import { missionMarkerColor, missionRosterEntries, missionTitle, shortMissionLabel } from '../launchTexts.ts';

export interface MissionRosterActions {
  /** Both by the launch's place in the layer's list. */
  selectAt(index: number): void;
  previewAt(index: number | null): void;
}

/** The list of missions. Resting on a row, by pointer or keyboard, previews its mission; the later of the two wins. */
export function createMissionRoster(root: HTMLElement, actions: MissionRosterActions, lifetime: Lifetime) {
  const list = root.querySelector<HTMLElement>('[data-mission-roster-list]')!;
  let pointed: number | null = null;
  let focused: number | null = null;
  let previewed: number | null = null;

  const rowOf = (target: EventTarget | null) =>
    target instanceof Element && list.contains(target)
      ? target.closest<HTMLElement>('.space-mission-roster-item')
      : null;
  const indexOf = (target: EventTarget | null) => {
    const row = rowOf(target);
    return row && Number(row.dataset.missionRosterIndex);
  };

  function preview(index: number | null): void {
    if (index === previewed) return;
    previewed = index;
    actions.previewAt(index);
  }

  function point(index: number | null): void {
    if (index === pointed) return;
    pointed = index;
    preview(pointed ?? focused);
  }

  function focus(index: number | null): void {
    focused = index;
    preview(focused ?? pointed);
  }

  function resetPreview(): void {
    pointed = focused = null;
    preview(null);
  }

  // Not mouseover: that also comes when the list moves below a resting pointer.
  lifetime.listen(list, 'mousemove', ({ target }) => point(indexOf(target)));
  lifetime.listen(list, 'mouseleave', () => point(null));
  lifetime.listen(list, 'focusin', ({ target }) => focus(indexOf(target)));
  lifetime.listen(list, 'focusout', ({ relatedTarget }) => focus(indexOf(relatedTarget)));
  lifetime.listen(list, 'click', ({ target }) => {
    const index = indexOf(target);
    if (index !== null) actions.selectAt(index);
  });

  function showNote(count: string, note: string): void {
    root.querySelector('[data-mission-roster-count]')!.textContent = count;
    list.replaceChildren(element('p', { class: 'space-mission-roster-empty' }, note));
  }

  return {
    resetPreview,
    /** For when there is no earlier list to keep. */
    showUnavailable: () => showNote('—', 'MISSIONS UNAVAILABLE · TRYING AGAIN'),
    /** The keyboard stays on its mission's row, or moves behind the list when that row is gone. */
    render(launches: readonly LaunchRecord[]): void {
      const focusedId = rowOf(document.activeElement)?.dataset.missionRosterId;
      const rows = missionRosterEntries(launches).map(({ launch, index }) => createRow(launch, index));
      showNote(`${launches.length} / 30D`, 'NO MISSIONS AVAILABLE IN THE CURRENT 30-DAY WINDOW');
      if (rows.length > 0) list.replaceChildren(...rows);
      resetPreview();
      if (focusedId === undefined) return;
      const row = rows.find(({ dataset }) => dataset.missionRosterId === focusedId);
      (row ?? root.querySelector<HTMLElement>('[data-mission-roster-focus-continuation]'))?.focus({
        preventScroll: true,
      });
    },
  };
}

function createRow(launch: LaunchRecord, index: number): HTMLElement {
  const label = shortMissionLabel(missionTitle(launch), 27);
  const provider = `${launch.provider ?? 'UNSPECIFIED OPERATOR'} · `;
  const date = launch.launchTime.slice(0, 10);
  return element(
    'button',
    {
      type: 'button',
      class: 'space-mission-roster-item',
      'data-mission-roster-index': String(index),
      'data-mission-roster-id': launch.id,
      'aria-label': `Select ${label}, ${provider}${date}`,
    },
    element('span', {
      class: 'space-mission-roster-marker',
      style: `--mission-roster-color: ${missionMarkerColor(launch)}`,
    }),
    element(
      'span',
      { class: 'space-mission-roster-copy' },
      element('strong', {}, label),
      ' ',
      element('small', {}, provider, element('time', {}, date)),
    ),
    element('span', { 'aria-hidden': 'true' }, '›'),
  );
}
