import type { VesselRecord } from './vesselStore.ts';

/** Names and colours of ship types, and the arrow that stands for a ship. */

export const SHIP_ICON_PX = 32;
const SELECTED_SCALE = 1.2;

const TYPE_NAMES: Readonly<Record<number, string>> = {
  0: '',
  30: 'FISHING',
  31: 'TOWING',
  32: 'TOWING',
  33: 'DREDGER',
  34: 'DIVE OPS',
  35: 'MILITARY',
  36: 'SAILING',
  37: 'PLEASURE',
  50: 'PILOT',
  51: 'SAR',
  52: 'TUG',
  53: 'PORT TENDER',
  54: 'ANTI-POLLUTION',
  55: 'LAW ENFORCE',
  58: 'MEDICAL',
};
const TYPE_NAMES_BY_TENS: Readonly<Record<number, string>> = {
  4: 'HIGH-SPEED',
  6: 'PASSENGER',
  7: 'CARGO',
  8: 'TANKER',
};

const CARGO_LOOK = { words: /cargo|container|bulk|carrier/i, color: '#39d5ff', accent: '57, 213, 255' };
const TYPE_LOOKS = [
  { words: /tanker/i, color: '#ffb347', accent: '255, 179, 71' },
  CARGO_LOOK,
  { words: /passenger|ferry|cruise/i, color: '#ff7adf', accent: '255, 122, 223' },
  { words: /fishing/i, color: '#7cff9b', accent: '124, 255, 155' },
  { words: /tug|tow|pilot|supply|service/i, color: '#f7f0a3', accent: '247, 240, 163' },
];

const SELECTED_ICON = arrowImage('#ffffff', 'rgba(6, 26, 32, 0.95)', 1.1);
const ICONS = new Map(TYPE_LOOKS.map(({ color }) => [color, arrowImage(color, 'rgba(4, 18, 24, 0.9)', 0.7)]));

/** A code of one or two digits gets its name; words stay as they are. */
export function aisShipTypeName(type: string): string {
  const text = type.trim();
  if (!/^\d{1,2}$/.test(text)) return text;
  return TYPE_NAMES[Number(text)] ?? TYPE_NAMES_BY_TENS[Math.floor(Number(text) / 10)] ?? 'OTHER';
}

function vesselTypeColor(type: string): string {
  return lookOf(type).color;
}

/** As "r, g, b". */
export function vesselTypeAccent(type: string): string {
  return lookOf(type).accent;
}

/** All ships of one colour share one image. */
export function shipIcon({ type }: VesselRecord, selected: boolean): string {
  return selected ? SELECTED_ICON : ICONS.get(vesselTypeColor(type))!;
}

export function shipScale({ speed }: VesselRecord, selected: boolean): number {
  const knots = speed ?? 0;
  return (knots >= 18 ? 0.78 : knots >= 8 ? 0.68 : 0.6) * (selected ? SELECTED_SCALE : 1);
}

export function vesselCourseDeg({ heading, course }: VesselRecord): number {
  return heading ?? course ?? 0;
}

function lookOf(type: string) {
  const name = aisShipTypeName(type);
  return TYPE_LOOKS.find(({ words }) => words.test(name)) ?? CARGO_LOOK;
}

function arrowImage(fill: string, stroke: string, strokeWidth: number): string {
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="${SHIP_ICON_PX}" height="${SHIP_ICON_PX}" viewBox="-16 -16 32 32">
    <path d="M0-14 11 10 4 7 0 14-4 7-11 10Z" fill="${fill}" stroke="${stroke}" stroke-width="${strokeWidth}" stroke-linejoin="round"/>
  </svg>`;
  return `data:image/svg+xml;base64,${btoa(svg)}`;
}
