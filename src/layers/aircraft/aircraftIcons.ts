import type { AircraftClass } from './aircraftClasses.ts';

export type AircraftIconKind = AircraftClass | 'tr3b' | 'tr3bHot';

/** The drawings' unit square; their origin is its middle. */
const AIRCRAFT_ICON_VIEWBOX = 96;
const AIRCRAFT_ICON_HALF = AIRCRAFT_ICON_VIEWBOX / 2;
export const AIRCRAFT_ICON_LARGE_PX = 192;

type Point = readonly [x: number, y: number];

/** One half of an outline, from nose to tail; the other half is its mirror image. */
function hull(...right: readonly Point[]): string {
  const left = right.toReversed().map(([x, y]) => [-x, y] as const);
  return `<path d="M${[...right, ...left].map((point) => point.join(' ')).join('L')}Z"/>`;
}

/** The same on both sides. */
function pair(draw: (side: 1 | -1) => string): string {
  return draw(1) + draw(-1);
}

function pods(x: number, top: number, width: number, length: number, rounding = width / 2): string {
  return pair(
    (side) =>
      `<rect x="${side * x - width / 2}" y="${top}" width="${width}" height="${length}" rx="${rounding}" ry="${rounding}"/>`,
  );
}

/** White, so that the billboard's colour alone tints it; the thin dark edge keeps it legible over snow and cloud. */
function silhouette(shapes: string, { edgeAlpha = 0.6, edgeWidth = 2.2 } = {}): string {
  const edge = `stroke="#000" stroke-opacity="${edgeAlpha}" stroke-width="${edgeWidth}" stroke-linejoin="round"`;
  return `<g fill="#fff" ${edge}>${shapes}</g>`;
}

const WIDE_EDGE = { edgeAlpha: 0.65, edgeWidth: 2.8 };

const AIRCRAFT_ICON_PATHS: Readonly<Record<AircraftIconKind, string>> = {
  airliner: silhouette(
    pods(12.5, -9.5, 5, 11) +
      hull(
        ...nose(-42, 3.7),
        [3.7, -9],
        [33.2, 12],
        [34, 16],
        [13, 6.5],
        [3.7, 6],
        [3.2, 26],
        [13.4, 33.4],
        [14, 37],
        [2, 35.2],
        [0.9, 39],
        [0, 40],
      ),
  ),
  widebody: silhouette(
    pods(15, -11.5, 7.4, 13) +
      hull(
        ...nose(-45, 4.8),
        [4.8, -11],
        [40.6, 14],
        [41.5, 18.5],
        [16, 7.5],
        [4.8, 7],
        [4, 27],
        [16.2, 35.5],
        [17, 39.4],
        [2.6, 37.4],
        [1.1, 41.5],
        [0, 42.5],
      ),
  ),
  quadjet: silhouette(
    pods(16, -14, 6, 13, 1) +
      pods(30, -3, 6, 13, 1) +
      hull(
        ...nose(-45, 5.8),
        [5.8, -13],
        [45, 16],
        [46, 20.5],
        [17, 9],
        [5.8, 9],
        [4.8, 27],
        [19, 36],
        [20, 40],
        [3.2, 38.4],
        [1.3, 43],
        [0, 44],
      ),
    WIDE_EDGE,
  ),
  turboprop: silhouette(
    pair((side) => `<circle cx="${side * 13.5}" cy="-16" r="7.5" fill-opacity="0.5" stroke="none"/>`) +
      pods(13.5, -16, 4.6, 13, 1.6) +
      hull(
        ...nose(-34, 3.6),
        [3.6, -9.5],
        [35, -7],
        [36, -5],
        [35.4, -1.5],
        [3.6, 1],
        [2.6, 24],
        [12.4, 26.5],
        [13, 28.5],
        [12.6, 31],
        [1.6, 32],
        [0, 35],
      ),
  ),
  light: silhouette(
    '<ellipse cy="-27" rx="9" ry="1.8" fill-opacity="0.5" stroke="none"/>' +
      hull(
        [0, -27],
        [1.6, -26],
        [3.2, -22],
        [3.5, -13],
        [26, -12],
        [27, -10],
        [26.4, -4.5],
        [3.5, -3.5],
        [1.8, 18],
        [11, 19.5],
        [11.5, 21],
        [11, 24.5],
        [1, 25],
        [0, 27],
      ),
  ),
  glider: silhouette(
    hull(
      ...nose(-26, 2.4),
      [2.3, -9],
      [22, -8.4],
      [44.4, -4.6],
      [45, -3.4],
      [22, -3.4],
      [2.2, -2.6],
      [1.1, 10],
      [0.9, 25],
      [8, 25.6],
      [8.4, 27.2],
      [8, 29],
      [0.8, 29.4],
      [0, 31],
    ),
    WIDE_EDGE,
  ),
  helicopter: silhouette(
    '<circle cy="-6" r="31" fill-opacity="0.22" stroke="none"/>' +
      hull(
        [0, -26],
        [4, -24.5],
        [7.2, -19],
        [8, -11],
        [6.8, -2],
        [3.6, 6],
        [1.7, 12],
        [1.3, 32],
        [7.5, 32.6],
        [7.5, 35.6],
        [1.3, 36],
        [0.8, 41],
        [0, 42],
      ) +
      '<circle cx="3.4" cy="39" r="5" fill-opacity="0.5" stroke="none"/>' +
      [45, -45]
        .map(
          (angle) =>
            `<rect x="-31" y="-1.3" width="62" height="2.6" rx="1.3" transform="translate(0 -6)rotate(${angle})"/>`,
        )
        .join(''),
  ),
  fastjet: silhouette(
    hull(
      [0, -40],
      [1.4, -33],
      [3, -25],
      [3.8, -14],
      [6, -9],
      [26.2, 14],
      [27, 20],
      [6.4, 20],
      [6, 24],
      [13.4, 31],
      [13.6, 35.5],
      [4.6, 34],
      [3.6, 37],
      [0.8, 32.5],
    ),
  ),
  bizjet: silhouette(
    pods(6.6, 11, 4.6, 12) +
      hull(
        ...nose(-38, 3.2),
        [3.2, -5],
        [26.4, 9],
        [27, 12.6],
        [3.2, 9.5],
        [2.5, 26],
        [14.6, 32],
        [15, 35],
        [1.6, 34.4],
        [0, 38],
      ),
  ),
  uav: silhouette(
    hull(
      [0, -28],
      [2, -27],
      [3.3, -23],
      [3.3, -17],
      [2.2, -8],
      [42.4, -5.6],
      [43, -4],
      [42.6, -2.2],
      [2.2, 0],
      [1.8, 17],
      [12, 26],
      [13, 29.5],
      [11, 29.5],
      [1.4, 23],
      [0, 25],
    ),
  ),
  tr3b: triangle('#0b0e13', '#8fa3b8', (radius) => `r="${radius}" fill="#cfe0f2" fill-opacity="0.45"`),
  tr3bHot:
    '<defs><radialGradient id="glow"><stop offset="0" stop-color="#fff"/>' +
    '<stop offset="0.35" stop-color="#fff" stop-opacity="0.85"/>' +
    '<stop offset="1" stop-color="#fff" stop-opacity="0"/></radialGradient></defs>' +
    triangle('#030405', '#5d6b7a', (radius) => `r="${radius * 2.1}" fill="url(#glow)"`),
};

function nose(top: number, halfWidth: number): Point[] {
  return [
    [0, top],
    [halfWidth * 0.45, top + 1.2],
    [halfWidth * 0.8, top + 4],
    [halfWidth, top + 9],
  ];
}

function triangle(fill: string, edge: string, light: (radius: number) => string): string {
  const lights = [
    [0, -25, 5],
    [28, 22, 5],
    [-28, 22, 5],
    [0, 7, 3.5],
  ] as const;
  return (
    `<path d="M0 -38L40 30L-40 30Z" fill="${fill}" stroke="${edge}" stroke-opacity="0.6" stroke-width="1.6" stroke-linejoin="round"/>` +
    lights.map(([x, y, radius]) => `<circle cx="${x}" cy="${y}" ${light(radius)}/>`).join('')
  );
}

const urls = new Map<string, string>();

/** An image of the aircraft seen from above, nose up. Made once for each kind and size. */
export function aircraftIconUrl(kind: string, sizePx = 64): string {
  const known = (Object.hasOwn(AIRCRAFT_ICON_PATHS, kind) ? kind : 'airliner') as AircraftIconKind;
  const key = `${known}@${sizePx}`;
  let url = urls.get(key);
  if (!url) {
    const svg =
      `<svg xmlns="http://www.w3.org/2000/svg" width="${sizePx}" height="${sizePx}" ` +
      `viewBox="0 0 ${AIRCRAFT_ICON_VIEWBOX} ${AIRCRAFT_ICON_VIEWBOX}">` +
      `<g transform="translate(${AIRCRAFT_ICON_HALF} ${AIRCRAFT_ICON_HALF})">${AIRCRAFT_ICON_PATHS[known]}</g></svg>`;
    url = `data:image/svg+xml;base64,${btoa(svg)}`;
    urls.set(key, url);
  }
  return url;
}

let dotUrl: string | null = null;

/** What distant aircraft shrink to in the cockpit's view. */
export function cockpitContactDotUrl(): string {
  if (dotUrl) return dotUrl;
  const canvas = document.createElement('canvas');
  canvas.width = canvas.height = 16;
  const context = canvas.getContext('2d')!;
  context.shadowColor = 'rgba(255, 255, 255, 0.55)';
  context.shadowBlur = 2.5;
  context.strokeStyle = 'rgba(255, 255, 255, 0.82)';
  context.lineWidth = 1.25;
  context.beginPath();
  context.arc(8, 8, 4.25, 0, 2 * Math.PI);
  context.stroke();
  context.shadowBlur = 1.5;
  context.fillStyle = 'rgba(255, 255, 255, 0.98)';
  context.beginPath();
  context.arc(8, 8, 1.55, 0, 2 * Math.PI);
  context.fill();
  dotUrl = canvas.toDataURL('image/png');
  return dotUrl;
}
