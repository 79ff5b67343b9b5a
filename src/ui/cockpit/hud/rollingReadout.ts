import { element } from '../../../lib/element.ts';

/** A little longer than a roll takes. */
const MIN_CHANGE_INTERVAL_MS = 220;

export interface RollOptions {
  /** For a value that wraps, such as 360 for a heading. */
  circularRange?: number;
  immediate?: boolean;
  now?: number;
}

/** Shows a number whose changed digits roll, upwards when it grew. */
export function setRollingReadout(
  readout: HTMLElement,
  text: string,
  value: number | null,
  { circularRange = 0, immediate = false, now = performance.now() }: RollOptions = {},
): void {
  const { dataset } = readout;
  const before = dataset.rollingText;
  if (text === before || (!immediate && now - Number(dataset.rollingAt) < MIN_CHANGE_INTERVAL_MS)) return;
  let delta = (value ?? Number.NaN) - Number(dataset.rollingValue);
  if (circularRange > 0 && Math.abs(delta) > circularRange / 2) delta -= Math.sign(delta) * circularRange;

  dataset.rollingText = readout.ariaLabel = text;
  dataset.rollingAt = String(now);
  if (value === null) delete dataset.rollingValue;
  else dataset.rollingValue = String(value);

  const old = immediate || !before ? text : before.padStart(text.length).slice(-text.length);
  readout.replaceChildren(...[...text].map((glyph, index) => tokenOf(old[index]!, glyph, delta < 0)));
}

function tokenOf(old: string, glyph: string, isDown: boolean): HTMLElement {
  const token = element('span', { class: 'cockpit-roll-token', 'aria-hidden': 'true' }, glyph);
  if (old === glyph || !/^\d\d$/.test(old + glyph)) return token;
  const glyphs = (isDown ? [glyph, old] : [old, glyph]).map((each) => element('span', {}, each));
  token.classList.add('is-rolling', isDown ? 'roll-down' : 'roll-up');
  token.replaceChildren(element('span', { class: 'cockpit-roll-track' }, ...glyphs));
  return token;
}
