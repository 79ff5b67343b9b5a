import type { LatLon } from '../../../contract/geo.ts';
import { takeChain } from '../../../contract/rings.ts';
import { METRES_PER_FOOT } from '../../../contract/units.ts';
import { flatDistanceM, polygonAreaM2 } from './areaGeometry.ts';
import type { OsmElement } from './featureOutcome.ts';

const SAME_POINT_DEG = 1e-7;
const CLOSED_GAP_M = 30;
/** A ring may lack a piece, because the answer ends at a box or a member is missing. */
const OPEN_GAP_SHARE = 0.15;
const OPEN_GAP_M = 1200;
const LEVEL_HEIGHT_M = 3.3;
const NO_ADMIN_LEVEL = 99;

/** What an OpenStreetMap element says of a place, with its outline. */
export interface AreaFeature {
  readonly id: number;
  readonly category: 'administrative' | 'feature';
  readonly names: AreaNames;
  /** OpenStreetMap's `admin_level`; 99 when it has none. */
  readonly level: number;
  readonly building: boolean;
  readonly heightM: number | null;
  /** The outer ring, empty when it can't be closed; in focus mode every known point. */
  readonly coordinates: readonly LatLon[];
  readonly center: LatLon | null;
  readonly point: LatLon | null;
  readonly provenance: { readonly type: string; readonly id: number };
}

interface AreaNames {
  readonly primary?: string;
  readonly english?: string;
  readonly official?: string;
  readonly alternate?: string;
  readonly short?: string;
}

/** `focus`: a relation gives all its members' points, to frame them, in place of one ring. */
export function toAreaFeatures(elements: readonly OsmElement[], { focus = false } = {}): AreaFeature[] {
  return elements.map((element) => {
    const { id, type, tags = {}, center = middleOfBounds(element) } = element;
    return {
      id,
      category: type === 'area' ? 'administrative' : 'feature',
      names: {
        primary: tags.name,
        english: tags['name:en'],
        official: tags.official_name,
        alternate: tags.alt_name,
        short: tags.short_name,
      },
      level: Number(tags.admin_level) || NO_ADMIN_LEVEL,
      building: Boolean(tags.building),
      heightM: buildingHeightM(tags),
      coordinates: element.geometry
        ? knownPoints(element.geometry)
        : focus
          ? memberPoints(element)
          : outerRing(element),
      center,
      point: isPoint(element) ? { lat: element.lat, lon: element.lon } : center,
      provenance: { type, id },
    };
  });
}

/** Asked for centre and geometry together, Overpass gives only the geometry and its bounds. */
function middleOfBounds({ bounds }: OsmElement): LatLon | null {
  return bounds ? { lat: (bounds.minlat + bounds.maxlat) / 2, lon: (bounds.minlon + bounds.maxlon) / 2 } : null;
}

function memberPoints({ members = [] }: OsmElement): LatLon[] {
  return members.flatMap(({ geometry }) => knownPoints(geometry));
}

/** Joins the outer members into rings and takes the largest. */
function outerRing({ members = [] }: OsmElement): LatLon[] {
  const lines = members
    .filter(({ role }) => !role || role === 'outer')
    .map(({ geometry }) => knownPoints(geometry))
    .filter((line) => line.length >= 2);
  const chains: LatLon[][] = [];
  while (lines.length > 0) chains.push(takeChain(lines, isSamePoint));

  const closed = chains.filter((chain) => gapM(chain) <= CLOSED_GAP_M);
  if (closed.length > 0) return largest(closed);
  if (chains.length === 0) return [];
  const open = largest(chains);
  return gapM(open) <= Math.min(OPEN_GAP_SHARE * diagonalM(open), OPEN_GAP_M) ? open : [];
}

function largest(rings: readonly LatLon[][]): LatLon[] {
  return rings.reduce((best, ring) => (polygonAreaM2(ring) > polygonAreaM2(best) ? ring : best));
}

function gapM(chain: readonly LatLon[]): number {
  const [first, last] = [chain[0]!, chain.at(-1)!];
  return flatDistanceM(first.lat, first.lon, last.lat, last.lon);
}

function diagonalM(ring: readonly LatLon[]): number {
  let [south, west, north, east] = [90, 180, -90, -180];
  for (const { lat, lon } of ring) {
    south = Math.min(south, lat);
    north = Math.max(north, lat);
    west = Math.min(west, lon);
    east = Math.max(east, lon);
  }
  return flatDistanceM(south, west, north, east);
}

function knownPoints(geometry: readonly (LatLon | null)[] | undefined): LatLon[] {
  return (geometry ?? []).filter(isPoint).map(({ lat, lon }) => ({ lat, lon }));
}

function isPoint(point: Partial<LatLon> | null | undefined): point is LatLon {
  return Number.isFinite(point?.lat) && Number.isFinite(point?.lon);
}

function isSamePoint(a: LatLon, b: LatLon): boolean {
  return Math.abs(a.lat - b.lat) <= SAME_POINT_DEG && Math.abs(a.lon - b.lon) <= SAME_POINT_DEG;
}

function buildingHeightM(tags: Readonly<Record<string, string>>): number | null {
  const height = lengthM(tags.height) || lengthM(tags['building:height']);
  if (height) return height;
  const levels = Number(tags['building:levels']);
  return levels > 0 ? levels * LEVEL_HEIGHT_M + lengthM(tags['roof:height']) : null;
}

/** Reads "12", "12,5 m" or "40 ft"; 0 when there is nothing to read. */
function lengthM(text = ''): number {
  const value = Number.parseFloat(text.replace(',', '.'));
  if (!(value > 0)) return 0;
  return /ft|feet|foot/i.test(text) ? value * METRES_PER_FOOT : value;
}
