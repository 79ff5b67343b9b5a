/** The vehicles as seen from above, front up, in white so that a billboard's colour can tint them. */
import { Color } from '@cesium/engine';
import type { TransitMode } from '../../../../../contract/transitFeeds.ts';
import type { StyleClass } from '../../visualStyle.ts';
import { TRANSIT_MODE_LOOKS } from '../transitTexts.ts';

export interface TransitIcon {
  readonly image: string;
  /** On the screen, with the halo. */
  readonly sizePx: number;
  readonly color: Color;
}

const BOX = 96;

/** A rectangle whose short ends bow outwards. */
const bowed = (x: number, side: number, end: number) =>
  `M${-x} ${-side}Q${-x} ${-end} 0 ${-end}T${x} ${-side}V${side}Q${x} ${end} 0 ${end}T${-x} ${side}Z`;
const across = (x: number, ...ys: number[]) => ys.map((y) => `M${-x} ${y}H${x}`).join('');

/** Around the middle of a box of 96 units. */
const TRANSIT_ICON_SHAPES: Readonly<Record<TransitMode, { body: string; details: string }>> = {
  bus: { body: bowed(17, 28, 34), details: across(11, -24, 20) },
  tram: { body: bowed(10, 38, 42.5), details: across(10, -13, 13) + across(8, -34) },
  subway: { body: 'M-11.5 -40H11.5V40H-11.5Z', details: across(11.5, -32, 0, 32) },
  rail: {
    body: 'M-10.5 -34Q-9 -45 0 -45T10.5 -34V40Q10.5 44.5 0 44.5T-10.5 40Z',
    details: across(9, -30) + across(10.5, 6),
  },
  ferry: {
    body: 'M0 -44Q12.5 -30 12.5 -14V34Q12.5 38 0 38T-12.5 34V-14Q-12.5 -30 0 -44Z',
    details: 'M-7.5 -6H7.5V20H-7.5Z',
  },
  unknown: { body: bowed(10, 26, 32), details: '' },
};

const icons = new Map<string, TransitIcon>();

export function transitIcon(mode: TransitMode, styleClass: StyleClass, isSelected: boolean): TransitIcon {
  const key = `${mode}:${isSelected}:${styleClass}`;
  if (!icons.has(key)) icons.set(key, drawIcon(mode, styleClass, isSelected));
  return icons.get(key)!;
}

function drawIcon(mode: TransitMode, styleClass: StyleClass, isSelected: boolean): TransitIcon {
  const { body, details } = TRANSIT_ICON_SHAPES[mode];
  const { accent, retroTint } = TRANSIT_MODE_LOOKS[mode];
  const isMono = styleClass === 'mono';
  const bodyPx = (isSelected ? 30 : 20) * (styleClass === 'normal' ? 1 : 1.3);
  const haloPx = { normal: isSelected ? 1.5 : 1, mono: 2, crt: 1.25 }[styleClass];
  // The halo is a stroke under the body, so only its outer half shows.
  const haloUnits = (2 * haloPx * BOX) / bodyPx;
  const side = BOX + 2 * (Math.ceil(haloUnits / 2) + 1);
  const imagePx = Math.round(((isSelected ? 96 : 48) * side) / BOX);
  const svg = [
    `<svg xmlns="http://www.w3.org/2000/svg" width="${imagePx}" height="${imagePx}" viewBox="${-side / 2} ${-side / 2} ${side} ${side}" fill="none" stroke-linejoin="round" stroke-linecap="round" stroke-width="1.5">`,
    `<path d="${body}" stroke="#05080C" stroke-width="${haloUnits.toFixed(2)}" opacity="${isMono ? 1 : 0.95}"/>`,
    `<path d="${body}" fill="#fff"${isMono ? '' : ' stroke="#000" stroke-opacity="0.34"'}/>`,
    isMono ? '' : `<path d="${details}" stroke="#000" stroke-opacity="0.3"/>`,
    '</svg>',
  ].join('');
  return {
    image: `data:image/svg+xml;base64,${btoa(svg)}`,
    sizePx: (bodyPx * side) / BOX,
    color: Color.fromCssColorString({ normal: accent, mono: '#FFFFFF', crt: retroTint }[styleClass]),
  };
}
