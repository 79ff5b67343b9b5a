import type { RadioStation } from '../../../contract/radio.ts';
import type { RadioLayer, RadioUIState } from '../../layers/radio/radioLayer.ts';
import { clamp } from '../../lib/clamp.ts';
import { element } from '../../lib/element.ts';
import type { Lifetime } from '../../lib/lifetime.ts';
import { renderKeyed } from '../../lib/reconcile.ts';
import { part, write } from './radioView.ts';
import { radioTunerPointerPosition, radioTunerScale } from './tunerScale.ts';

/** Where each key takes the needle, from a slot, on a band whose last slot is `max`. */
const KEY_MOVES: Readonly<Record<string, (slot: number, max: number) => number>> = {
  ArrowLeft: (slot) => slot - 1,
  ArrowRight: (slot) => slot + 1,
  PageDown: (slot, max) => slot - Math.max(1, Math.round(max / 10)),
  PageUp: (slot, max) => slot + Math.max(1, Math.round(max / 10)),
  Home: () => 0,
  End: (_, max) => max,
};

const LABEL_HALF_PX = 16;

/** The dial. An invisible slider lies over it and takes pointer, keys and screen readers. Letting go plays the station. */
export function createTunerDial(radio: RadioLayer, lifetime: Lifetime) {
  const [tuner, scale, slider] = [
    part('radio-tuner')!,
    part('radio-tuner-scale')!,
    part<HTMLInputElement>('radio-tuner-slider')!,
  ];
  let band: readonly RadioStation[] = [];
  let coordinate = 0;
  /** What holds the needle: a pointer's id, a key, or a screen reader's input. */
  let holder: number | string | null = null;

  const stationUnderNeedle = () => band[Math.round(coordinate)];

  function draw(isOffAir = false): void {
    const { ticks, ratio } = radioTunerScale(coordinate, band.length, scale.clientWidth);
    const [station, channel] = [stationUnderNeedle(), Math.round(coordinate) + 1];
    const twoDigits = (number: number) => String(number).padStart(2, '0');
    tuner.style.setProperty('--radio-tuner-ratio', String(ratio));
    renderKeyed(scale, ticks, {
      idAttribute: 'stationIndex',
      create: () => element('span', { class: 'radio-tuner-tick' }),
      update(tick, { xPx, label, current }) {
        tick.style.left = `${xPx}px`;
        tick.textContent = label;
        tick.classList.toggle('is-current', current);
        // Centred on its tick, the first or last number would be cut off.
        tick.classList.toggle('is-first', xPx >= 0 && xPx < LABEL_HALF_PX);
        tick.classList.toggle('is-last', xPx <= scale.clientWidth && xPx > scale.clientWidth - LABEL_HALF_PX);
      },
    });
    slider.max = String(Math.max(0, band.length - 1));
    slider.valueAsNumber = channel - 1;
    const [value, name, spoken] = isOffAir
      ? ['OFF AIR', 'STATION UNAVAILABLE', 'Station unavailable after directory refresh']
      : station
        ? [
            `CH ${twoDigits(channel)} / ${twoDigits(band.length)}`,
            station.name,
            `${station.name}, station ${channel} of ${band.length}`,
          ]
        : ['NO STATIONS', 'NO STATION AVAILABLE', 'No station available'];
    write('radio-tuner-value', value);
    write('radio-tuner-station', name);
    slider.ariaValueText = spoken;
  }

  function hold(by: number | string | null): void {
    holder = by;
    tuner.classList.toggle('is-dragging', by !== null);
  }

  function begin(by: number | string): boolean {
    if (holder === null && (slider.disabled || band.length === 0 || !radio.beginTuning())) return false;
    hold(by);
    return true;
  }

  function move(to: number): void {
    coordinate = clamp(to, 0, band.length - 1);
    draw();
    radio.previewTuningStation(stationUnderNeedle()?.id ?? null);
  }

  function end(commit: boolean): void {
    if (holder === null) return;
    const station = stationUnderNeedle();
    hold(null);
    if (commit && station) radio.commitTuningStation(station.id, { origin: 'user' });
    else radio.cancelTuning();
  }

  function follow({ clientX }: PointerEvent): void {
    const { left, width } = slider.getBoundingClientRect();
    move(radioTunerPointerPosition(clientX, left, width, band.length));
  }

  lifetime.listen(slider, 'pointerdown', (event) => {
    event.preventDefault();
    if (holder !== null || !begin(event.pointerId)) return;
    slider.focus({ preventScroll: true });
    if (event.isTrusted) slider.setPointerCapture(event.pointerId);
    follow(event);
  });
  lifetime.listen(slider, 'pointermove', (event) => holder === event.pointerId && follow(event));
  lifetime.listen(slider, 'pointerup', (event) => holder === event.pointerId && end(true));
  for (const type of ['pointercancel', 'lostpointercapture'] as const)
    lifetime.listen(slider, type, (event) => holder === event.pointerId && end(false));
  lifetime.listen(slider, 'keydown', (event) => {
    const to = KEY_MOVES[event.key]?.(Math.round(coordinate), band.length - 1);
    if (event.key === 'Escape' && holder !== null) end(false);
    else if (to !== undefined && begin(event.key)) move(to);
    else return;
    event.preventDefault();
    event.stopPropagation();
  });
  lifetime.listen(slider, 'keyup', ({ key }) => holder === key && end(true));
  lifetime.listen(slider, 'input', () => {
    const to = slider.valueAsNumber;
    if (holder !== null && holder !== 'input') draw();
    else if (begin('input')) move(to);
  });
  lifetime.listen(slider, 'change', () => holder === 'input' && end(true));
  lifetime.listen(slider, 'blur', () => end(true));
  const resizes = new ResizeObserver(() => draw(radio.getUIState().tuningUnavailableStationId !== null));
  resizes.observe(scale);
  lifetime.add(() => resizes.disconnect());
  lifetime.add(radio.endTuning);

  return {
    stationIds: () => band.map(({ id }) => id),
    render(state: RadioUIState): void {
      const { filter, categories, selected } = state;
      tuner.hidden = slider.disabled = !state.presentationActive || state.filteredCount === 0;
      tuner.classList.toggle('is-static', state.tuningStatic);
      write(
        'radio-tuner-band-label',
        `${filter === 'all' ? 'DIRECTORY' : (categories.find(({ id }) => id === filter)?.label ?? filter).toUpperCase()} BAND`,
      );
      if (state.tuningActive) return;
      hold(null);
      band = radio.getTunerStations();
      coordinate = Math.max(
        0,
        band.findIndex(({ id }) => id === selected?.id),
      );
      draw(state.tuningUnavailableStationId !== null);
    },
  };
}
