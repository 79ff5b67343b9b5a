/** Writes the flood's `event.json` from the tables below and the river line: `npx tsx scripts/floodPack.ts`. */
import { writeFileSync } from 'node:fs';
import { BHOTE_KOSHI_FLOOD_PATH } from '../contract/bhoteKoshiFloodPath.ts';
import { FLOOD_EVENT_ID, FLOOD_PACK_PATH, type FloodMedia } from '../contract/floodEvent.ts';
import { haversineKm } from '../contract/geo.ts';

/**
 * In degrees; `observation` counts a site on the edge as within. By these numbers the border gate,
 * Timure and Syabru Besi are within, while Dhunche, at latitude 28.113, lies south of the edge.
 */
const RECTANGLE = { west: 85.295, south: 28.135, east: 85.379, north: 28.292 };
/**
 * Both ends count, so there are 144 steps: 20,742 m of chainage gives about 144 m for each.
 */
const CORRIDOR_POINTS = 145;
const CORRIDOR_START = { chainageM: 23_705, lon: 85.37877, lat: 28.27962, elevationM: 1818.4 };
const CORRIDOR_END = { chainageM: 44_447, lon: 85.30337, lat: 28.13521, elevationM: 1323 };
/** The vertices of the river line that lie between the corridor's two ends. */
const CORRIDOR_RIVER = BHOTE_KOSHI_FLOOD_PATH.slice(104, 248);

const PORTRAIT = { width: 240, height: 426, orientation: 'portrait', fit: 'contain' };
const LANDSCAPE = { width: 480, height: 360, orientation: 'landscape', fit: 'cover' };
/**
 * Later spreads win, so `more` can override the portrait shape as well as the start of the clip.
 * `clip(10.44, { ...LANDSCAPE, width: 426, height: 240 })` gives a landscape clip from 0 to 10.44
 * seconds, 426 by 240.
 */
const clip = (clipOutSec: number, more: FloodMedia = {}) => ({ ...PORTRAIT, clipInSec: 0, clipOutSec, ...more });

/**
 * `observation` takes a row apart by position, so a new column has to go into both at the same
 * place. `progress` is the share of the story at which the site is triggered, and `heightM` ends
 * up as `fallbackElevationM`.
 */
type Row = [
  id: string,
  title: string,
  phase: string,
  progress: number,
  lat: number,
  lon: number,
  heightM: number,
  FloodMedia,
];

// biome-ignore format: a table
const OBSERVATIONS: Row[] = [
  ['immediate-collapse-viewpoint', 'Collapse viewpoint', 'initiation', 0, 28.3632333, 85.4423639, 2850, clip(8.6, { height: 422 })],
  ['debris-dammed-lake', 'Dammed lake', 'damming', 0.065, 28.3346111, 85.4861389, 2750, LANDSCAPE],
  ['second-landslide', 'Second landslide', 'secondary failure', 0.13, 28.3379706, 85.4688823, 2750, clip(9.3)],
  ['gyirong-border-gate', 'Border gate', 'border arrival', 0.195, 28.2808338, 85.3780248, 1818, { ...LANDSCAPE, clipInSec: 26 }],
  ['timure-cluster', 'Timure', 'propagation', 0.26, 28.2519361, 85.3665833, 1689, clip(10.1, { fit: 'cover' })],
  ['syabru-besi', 'Syabru Besi', 'downstream passage', 0.325, 28.1602583333333, 85.3325666666667, 1417, clip(10)],
  ['dhunche', 'Dhunche', 'downstream passage', 0.39, 28.1131861111111, 85.2953305555556, 1300, clip(14.43)],
  ['mailung-upper-trishuli', 'Upper Trishuli', 'downstream passage', 0.455, 28.090925, 85.2322916666667, 950, clip(12)],
  ['mailung-bazzar', 'Mailung', 'downstream passage', 0.52, 28.0761666666667, 85.2125277777778, 800, clip(10, { embedEndAtSec: 7 })],
  ['dandagaun', 'Dandagaun', 'downstream passage', 0.585, 28.0751944444444, 85.2076944444444, 780, clip(13.37)],
  ['dandagaun-viewpoint', 'Dandagaun viewpoint', 'downstream passage', 0.65, 28.0354, 85.1894361111111, 700, clip(12)],
  ['betrawati-bazaar', 'Betrawati', 'downstream consequence', 0.715, 27.9758992572246, 85.1835331689033, 600, clip(10.44, { ...LANDSCAPE, width: 426, height: 240 })],
  ['bhainse', 'Bhainse', 'downstream consequence', 0.747, 27.9623111111111, 85.1739777777778, 500, clip(11.11, { embedStartAtSec: 14 })],
  ['bidur-trishuli-bridge', 'Bidur bridge', 'consequence', 0.78, 27.920858, 85.148029, 510, LANDSCAPE],
  ['devighat-taadi-khola-bridge', 'Devighat bridge', 'downstream consequence', 0.845, 27.8585278, 85.1090318, 350, clip(11.11)],
  ['charaudi', 'Charaudi', 'downstream consequence', 0.91, 27.8032944444444, 84.749375, 300, clip(10)],
];

/**
 * The object is written out as it stands, so its keys are the format of `event.json`.
 * `storyFloodWindow` spans the progress of the border gate, 0.195, to that of Dhunche, 0.39;
 * whoever moves those rows should look at it too.
 */
const pack = {
  schemaVersion: 1,
  id: FLOOD_EVENT_ID,
  title: 'Bhote Koshi Outburst Flood',
  observedDate: '2026-08-26',
  imagery: {
    rectangle: RECTANGLE,
    placeholder: true,
    before: placeholder('pre.webp', 'BEFORE'),
    after: placeholder('post.webp', 'AFTER'),
  },
  reconstruction: {
    elapsedSeconds: 4170,
    label: 'SCHEMATIC DOWNSTREAM PROGRESSION, NOT MODELED ARRIVAL TIME',
    caveat:
      'Both pictures are drawn placeholders, not satellite images, and no witness posts are linked. ' +
      'The river line, its heights and the progression are schematic, not an official hazard model.',
    corridor: resampleCorridor(),
    storyFloodWindow: { start: 0.195, end: 0.39 },
  },
  witnessAnchors: [],
  fieldReports: [],
  viewpoints: {
    corridor: { lat: 28.207, lon: 85.3548, targetElevationM: 1536, rangeM: 8600, headingDeg: 344, pitchDeg: -39 },
    witness: {
      lat: 28.2775,
      lon: 85.374,
      targetElevationM: 1795,
      rangeM: 1700,
      headingDeg: 0,
      pitchDeg: -60,
      imagery: 'before',
    },
  },
  evidenceSpine: OBSERVATIONS.map(observation),
};

// Resolved against this module, so the script may be started from any folder. `FLOOD_PACK_PATH` is
// joined without separators and therefore has to begin and end with a slash.
writeFileSync(new URL(`../public${FLOOD_PACK_PATH}event.json`, import.meta.url), `${JSON.stringify(pack, null, 2)}\n`);

function placeholder(path: string, side: string) {
  return { path, observedAt: null, label: `${side} · PLACEHOLDER`, source: 'Drawn placeholder, no satellite image' };
}

/**
 * `map` hands over the index, so the order of the rows decides `sequence`, which starts at 1. The
 * corroboration hangs on the id `timure-cluster`: renaming that row would drop it without an
 * error.
 */
function observation([id, title, phase, storyProgress, lat, lon, fallbackElevationM, media]: Row, index: number) {
  const isWithin = lon >= RECTANGLE.west && lon <= RECTANGLE.east && lat >= RECTANGLE.south && lat <= RECTANGLE.north;
  return {
    id,
    sequence: index + 1,
    title,
    shortTitle: title,
    summary: `A site of the reconstruction, in its "${phase}" stage. No witness post is linked in this pack.`,
    phase,
    lat,
    lon,
    fallbackElevationM,
    imageryCoverage: isWithin ? 'within' : 'outside',
    trigger: { mode: 'phase', storyProgress },
    timing: { capturedAt: null, note: 'capture time unverified' },
    confidence: { time: 'unverified' },
    media,
    ...(id === 'timure-cluster' && {
      corroboration: {
        kind: 'multi-source geolocation cluster',
        sourceCount: 5,
        displayedSourceCount: 0,
        note: 'Five placements on a map, not five confirmations of the time. None of them is linked in this pack.',
      },
    }),
  };
}

/** Even steps along the river; chainage and height are a straight ramp between the two ends. */
function resampleCorridor() {
  // The river's own vertices carry no chainage or height; just the two ends do, which is why those
  // values are ramped below.
  const line = [CORRIDOR_START, ...CORRIDOR_RIVER.map(([lon, lat]) => ({ lon, lat })), CORRIDOR_END];
  // The distance run from the corridor's start to each vertex, index for index with `line`.
  const km = [0];
  // The first point is sliced off, so `i` is the index of the point before `to`.
  for (const [i, to] of line.slice(1).entries())
    km.push(km[i]! + haversineKm(line[i]!.lat, line[i]!.lon, to.lat, to.lon));
  // Through `toFixed` and back to a number, which keeps long binary fractions out of the JSON.
  // Halfway along, the height is 1818.4 − 495.4 · 0.5 = 1570.7.
  const mix = (from: number, to: number, share: number, decimals: number) =>
    Number((from + (to - from) * share).toFixed(decimals));
  return Array.from({ length: CORRIDOR_POINTS }, (_, index) => {
    const share = index / (CORRIDOR_POINTS - 1);
    const atKm = share * km.at(-1)!;
    // The first vertex at or past the wanted distance ends the stretch. At distance 0 that is
    // vertex 0, which has none before it, hence the floor of 1. Further on, the vertex before is
    // strictly nearer, so a doubled vertex can't cause a division by zero below.
    const next = Math.max(
      1,
      km.findIndex((each) => each >= atKm),
    );
    // The share of this stretch, not of the corridor: with vertices at 0, 1 and 3 km, a point at 2
    // km has `next` 2 and lies (2 − 1) / (3 − 1) = 0.5 along it.
    const within = (atKm - km[next - 1]!) / (km[next]! - km[next - 1]!);
    return {
      chainageM: mix(CORRIDOR_START.chainageM, CORRIDOR_END.chainageM, share, 0),
      lon: mix(line[next - 1]!.lon, line[next]!.lon, within, 5),
      lat: mix(line[next - 1]!.lat, line[next]!.lat, within, 5),
      elevationM: mix(CORRIDOR_START.elevationM, CORRIDOR_END.elevationM, share, 1),
    };
  });
}
