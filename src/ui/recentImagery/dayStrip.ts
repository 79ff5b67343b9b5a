import { cloudText, dayLabel } from '../../layers/imagery/recent/catalog/imageryDays.ts';
import { sensorLabel } from '../../layers/imagery/recent/catalog/imageryProducts.ts';
import type { RecentImageryLayer } from '../../layers/imagery/recent/recentImageryLayer.ts';
import { SLOTS, type Slot } from '../../layers/imagery/recent/recentImageryState.ts';
import type { RecentImagerySnapshot, SnapshotDay } from '../../layers/imagery/recent/snapshot.ts';
import { element } from '../../lib/element.ts';
import type { Lifetime } from '../../lib/lifetime.ts';
import { assignChanged, renderKeyed } from '../../lib/reconcile.ts';
import cardMarkup from './card.html?raw';
import { emptyStripText, START_HERE } from './panelTexts.ts';

const PLACEHOLDERS = { empty: 'No imagery', error: 'Unavailable', present: 'Loading', unknown: 'Checking' };

/** The row of day cards, with its pointer and keys. Returns the function that renders it. */
export function createDayStrip(strip: HTMLElement, layer: RecentImageryLayer, lifetime: Lifetime) {
  const emptyLine = strip.querySelector<HTMLElement>('.ri-empty')!;
  const cards = () => [...strip.querySelectorAll<HTMLElement>('.ri-card')];
  let centredKey: string | undefined;

  function render(snapshot: RecentImagerySnapshot): void {
    const { candidates, focus } = snapshot;
    renderKeyed(
      strip,
      candidates.map((day) => ({ id: day.key, day })),
      {
        idAttribute: 'key',
        create: () => Object.assign(element('div', { class: 'ri-card', role: 'option' }), { innerHTML: cardMarkup }),
        update: (card, { day }) => renderCard(card, day, snapshot),
      },
    );
    assignChanged(emptyLine, { hidden: candidates.length > 0, textContent: emptyStripText(snapshot) });
    assignChanged(strip, {
      role: candidates.length > 0 ? 'listbox' : 'group',
      ariaOrientation: candidates.length > 0 ? 'horizontal' : null,
    });
    strip.classList.toggle('searching', snapshot.searching);
    if (focus) strip.setAttribute('aria-activedescendant', `ri-card-${focus.index}`);
    else strip.removeAttribute('aria-activedescendant');
    if (focus?.key !== centredKey) revealFocus();
    reportVisibleRange();
  }

  function revealFocus(): void {
    if (strip.clientWidth === 0) return;
    const card = strip.querySelector<HTMLElement>('.focused');
    centredKey = card?.dataset.key;
    if (!card) return;
    const least = card.offsetLeft + card.offsetWidth - strip.clientWidth;
    strip.scrollLeft = Math.min(card.offsetLeft, Math.max(strip.scrollLeft, least));
  }

  function reportVisibleRange(): void {
    const { scrollLeft, clientWidth } = strip;
    const isSeen = cards().map(
      ({ offsetLeft, offsetWidth }) => offsetLeft + offsetWidth > scrollLeft && offsetLeft < scrollLeft + clientWidth,
    );
    if (isSeen.includes(true)) layer.setVisibleRange(isSeen.indexOf(true), isSeen.lastIndexOf(true));
  }

  function onClick({ target }: MouseEvent): void {
    const key = (target as Element).closest<HTMLElement>('.ri-card')?.dataset.key;
    const chip = (target as Element).closest<HTMLElement>('[data-slot]');
    if (!key || chip?.classList.contains('disabled')) return;
    if (chip) layer.toggleAssignment(chip.dataset.slot as Slot, key);
    else layer.preview(key);
    strip.focus({ preventScroll: true });
  }

  function onKey(event: KeyboardEvent): void {
    if (event.ctrlKey || event.metaKey || event.altKey) return;
    const { focus, focusIndex, candidates, mode } = layer.getSnapshot();
    const key = event.key.toLowerCase();
    const index = { arrowleft: focusIndex - 1, arrowright: focusIndex + 1, home: 0, end: candidates.length }[key];
    const slot = key === 'b' ? 'b' : key === 'a' || (key === 's' && mode !== 'ab') ? 'a' : null;
    if (index === undefined && !slot && key !== 'enter') return;
    event.preventDefault();
    if (index !== undefined) layer.focus(index);
    else if (event.repeat || !focus) return;
    else if (!slot) layer.preview(focus.key);
    else if (slot === 'a' || mode === 'ab') layer.toggleAssignment(slot, focus.key);
    revealFocus();
  }

  lifetime.listen(strip, 'click', onClick);
  lifetime.listen(strip, 'keydown', onKey);
  lifetime.listen(strip, 'scroll', reportVisibleRange, { passive: true });
  return render;
}

function renderCard(card: HTMLElement, day: SnapshotDay, { mode, focusIndex, recommended }: RecentImagerySnapshot) {
  const part = <Part extends HTMLElement>(selector: string) => card.querySelector<Part>(selector)!;
  const { status, objectUrl } = day.thumbnail;
  const [date, sensor] = [dayLabel(day.day), sensorLabel(day.product)];
  const cloud = status === 'empty' ? 'no imagery' : cloudText(day.cloud, 'cloud');
  const start = recommended?.key === day.key ? START_HERE[recommended.reason] : null;
  const pinText = mode === 'ab' ? day.pinned && `pinned ${day.pinned.toUpperCase()}` : day.pinned === 'a' && 'shown';
  const label = [date, sensor, cloud, start && 'start here', pinText || (day.preview && 'preview')];
  const isFocused = day.index === focusIndex;

  assignChanged(card, { id: `ri-card-${day.index}`, ariaSelected: String(isFocused) });
  assignChanged(part('.ri-label'), { textContent: label.filter(Boolean).join(' · ') });
  card.classList.toggle('focused', isFocused);
  card.classList.toggle('pinned', day.pinned !== null);
  card.classList.toggle('preview', day.preview);
  assignChanged(part('.ri-thumb').dataset, { status });
  assignChanged(part<HTMLImageElement>('img'), objectUrl ? { src: objectUrl, hidden: false } : { hidden: true });
  assignChanged(part('.ri-placeholder'), { textContent: PLACEHOLDERS[status], hidden: objectUrl !== null });
  assignChanged(part('.ri-flag'), {
    textContent: day.preview ? 'PREVIEW' : 'LOADING',
    hidden: !day.preview && !day.pending,
  });
  assignChanged(part('.ri-start'), { title: start?.title ?? '', hidden: !start });
  assignChanged(part('.ri-date'), { textContent: date });
  assignChanged(part('.ri-sensor'), { textContent: sensor, title: sensor });
  assignChanged(part('.ri-cloud'), { textContent: cloud });
  for (const slot of SLOTS) {
    const chip = part(`[data-slot="${slot}"]`);
    const isUsable = slot === 'a' || mode === 'ab';
    const letter = slot.toUpperCase();
    assignChanged(chip, {
      textContent: slot === 'a' && mode !== 'ab' ? 'SHOW' : letter,
      title: mode === 'ab' ? `Pin ${date} as ${letter}` : `Show ${date}`,
    });
    chip.classList.toggle('reserved', !isUsable);
    chip.classList.toggle('disabled', status === 'empty');
    chip.classList.toggle('active', isUsable && day.pinned === slot);
  }
}
