import { CITY_POIS } from '../../../contract/cityPresets.ts';
import { element } from '../../lib/element.ts';
import { Lifetime } from '../../lib/lifetime.ts';
import type { LocationLines } from './locationStatus.ts';

const LANDMARK_KEYS = ['Q', 'W', 'E', 'R', 'T'];

export interface LocationControlsOptions {
  /** The city whose landmarks are shown. */
  getExpandedCity(): string | null;
  onCity(cityId: string): void;
  onPoi(cityId: string, index: number): void;
  onSearch(text: string): void;
}

/** The view of the location bar: pills, keys, the search field and the status lines. It decides nothing. */
export class LocationControls {
  readonly search = document.querySelector<HTMLInputElement>('#location-search');

  readonly #options: LocationControlsOptions;
  readonly #lifetime = new Lifetime();
  readonly #pills = document.getElementById('location-pills');
  readonly #poiRow = document.getElementById('poi-row');
  readonly #divider = document.getElementById('location-bar-divider');
  readonly #orbitIndicator = element(
    'div',
    { id: 'orbit-indicator' },
    element('span', { class: 'orbit-icon' }, '↻'),
    ' ORBIT',
  );
  /** Of the landmark pills that are shown. */
  #row?: Lifetime;

  constructor(options: LocationControlsOptions) {
    this.#options = options;
    const lifetime = this.#lifetime;
    const pills = Object.entries(CITY_POIS).map(([id, { name }]) => {
      const pill = element('button', { type: 'button', class: 'chip location-pill', 'data-location-id': id }, name);
      lifetime.listen(pill, 'click', () => options.onCity(id));
      return pill;
    });
    this.#pills?.replaceChildren(...pills);
    document.body.append(this.#orbitIndicator);
    lifetime.add(() => this.#orbitIndicator.remove());

    lifetime.listen(document, 'keydown', (event) => this.#onKey(event));
    this.#listenForSearch();
  }

  showPois(cityId: string): void {
    this.#row?.destroy();
    const row = new Lifetime();
    this.#row = row;
    const pills = (CITY_POIS[cityId]?.pois ?? []).map(({ name }, index) => {
      const pill = element(
        'button',
        { type: 'button', class: 'poi-pill', 'data-poi-index': String(index) },
        element('span', { class: 'poi-pill-key' }, LANDMARK_KEYS[index] ?? String(index + 1)),
        element('span', { class: 'poi-pill-name' }, name),
      );
      row.listen(pill, 'click', () => this.#options.onPoi(cityId, index));
      return pill;
    });
    this.#poiRow?.replaceChildren(...pills);
    row.frame(() => this.#expandRow(true)); // its content must stand before it opens
  }

  hidePois(): void {
    this.#row?.destroy();
    this.#expandRow(false);
  }

  highlightPoi(index: number | null): void {
    highlight(this.#poiRow, (pill) => pill.dataset.poiIndex === String(index));
  }

  highlightCity(cityId: string | null): void {
    highlight(this.#pills, (pill) => pill.dataset.locationId === cityId);
  }

  renderStatus({ city, poi }: LocationLines): void {
    document.getElementById('location-mini-city')?.replaceChildren(city);
    document.getElementById('location-mini-poi')?.replaceChildren(poi);
  }

  showOrbit(isActive: boolean): void {
    this.#orbitIndicator.classList.toggle('active', isActive);
  }

  destroy(): void {
    this.#row?.destroy();
    this.#lifetime.destroy();
  }

  #listenForSearch(): void {
    const { search } = this;
    if (!search) return;
    const magnifier = document.getElementById('search-toggle');
    const placeName = document.getElementById('location-toggle');
    let openedWith = '';
    const open = () => {
      openedWith = search.value;
      search.classList.add('expanded');
      search.focus();
      search.select(); // typing replaces the name that the device's position left there
    };
    // The field keeps the focus, or it would close before the click, which would open it again.
    this.#lifetime.listen(magnifier, 'mousedown', (event) => event.preventDefault());
    this.#lifetime.listen(magnifier, 'click', () => {
      if (!search.classList.contains('expanded')) open();
      else if (search.value.trim() && search.value !== openedWith) this.#options.onSearch(search.value);
      else search.blur();
    });
    // Whoever clicks the place's name means to type another. A finger goes for the cities, which a keyboard would cover.
    let isFinger = false;
    this.#lifetime.listen(placeName, 'pointerdown', ({ pointerType }) => {
      isFinger = pointerType === 'touch';
    });
    // On the bar, since the name's own click may close the tray, which the focus opens again.
    this.#lifetime.listen(placeName?.parentElement, 'click', ({ target, detail }) => {
      if (detail > 0 && !isFinger && placeName!.contains(target as Node)) open();
    });
    this.#lifetime.listen(search, 'keydown', ({ key, isComposing }) => {
      if (isComposing) return;
      if (key === 'Enter') this.#options.onSearch(search.value);
      if (key !== 'Escape') return;
      search.value = '';
      search.blur();
    });
    // It gives its room back, and keeps its text. In another window's turn it is still the active element.
    this.#lifetime.listen(search, 'blur', () => {
      if (document.activeElement !== search) search.classList.remove('expanded');
    });
  }

  #expandRow(isExpanded: boolean): void {
    this.#poiRow?.classList.toggle('expanded', isExpanded);
    this.#divider?.classList.toggle('visible', isExpanded);
  }

  #onKey({ key, target, ctrlKey, metaKey, altKey }: KeyboardEvent): void {
    const cityId = this.#options.getExpandedCity();
    const isTyping = target instanceof Element && target.matches('select, input, textarea');
    if (!cityId || isTyping || ctrlKey || metaKey || altKey) return;
    const index = LANDMARK_KEYS.indexOf(key.toUpperCase());
    if (CITY_POIS[cityId]?.pois[index]) this.#options.onPoi(cityId, index);
  }
}

function highlight(row: HTMLElement | null, isActive: (pill: HTMLElement) => boolean): void {
  for (const pill of row?.querySelectorAll('button') ?? []) {
    pill.ariaPressed = String(pill.classList.toggle('active', isActive(pill)));
  }
}
