import { Color } from '@cesium/engine';

export const ISS_NORAD_ID = 25_544;
export const ISS_COLOR = '#ff4444';

/** In the order of the legend. */
const SATELLITE_CLASSES = {
  station: { label: 'STATION', color: '#fff6e5', blurb: 'Crewed stations and their visiting vehicles' },
  nav: { label: 'NAV', color: '#4fd8ff', blurb: 'GNSS navigation — GPS, GLONASS, Galileo' },
  geo: { label: 'GEO', color: '#c89bff', blurb: 'Geostationary belt — comms and weather, fixed over the equator' },
  visual: { label: 'VISUAL', color: '#9fb3c4', blurb: 'Brightest naked-eye objects — CelesTrak visual group' },
  comms: { label: 'COMMS', color: '#54697f', blurb: 'Broadband constellation shell — shown only in DENSE mode' },
} as const;

type SatelliteClass = keyof typeof SATELLITE_CLASSES;

const SATELLITE_GROUP_CLASSES = {
  stations: { klass: 'station', subtype: null, pixelSize: 8 },
  visual: { klass: 'visual', subtype: null, pixelSize: 6 },
  'gps-ops': { klass: 'nav', subtype: 'GPS', pixelSize: 6 },
  glonass: { klass: 'nav', subtype: 'GLONASS', pixelSize: 6 },
  galileo: { klass: 'nav', subtype: 'GALILEO', pixelSize: 6 },
  geo: { klass: 'geo', subtype: null, pixelSize: 5 },
  dense: { klass: 'comms', subtype: 'STARLINK', pixelSize: 3 },
} as const;
const ISS_SATELLITE_CLASS = { klass: 'station', subtype: 'ISS' } as const;

export type SatelliteGroup = keyof typeof SATELLITE_GROUP_CLASSES;

interface Classed {
  readonly noradId: number;
  readonly group: SatelliteGroup;
}

/** The core catalog. A satellite that several groups list belongs to the first. */
export const SATELLITE_GROUPS: readonly { readonly tag: SatelliteGroup; readonly path: string }[] = [
  { tag: 'stations', path: 'stations' },
  { tag: 'visual', path: 'visual' },
  { tag: 'gps-ops', path: 'gps-ops' },
  { tag: 'glonass', path: 'glo-ops' },
  { tag: 'galileo', path: 'galileo' },
  { tag: 'geo', path: 'geo' },
];
export const STARLINK_GROUP = 'starlink';

function classifySatellite({ noradId, group }: Classed): { klass: SatelliteClass; subtype: string | null } {
  return noradId === ISS_NORAD_ID ? ISS_SATELLITE_CLASS : SATELLITE_GROUP_CLASSES[group];
}

/** Such as "NAV · GPS". */
export function satelliteClassLabel(satellite: Classed): string {
  const { klass, subtype } = classifySatellite(satellite);
  return SATELLITE_CLASSES[klass].label + (subtype ? ` · ${subtype}` : '');
}

/** One row for each class that occurs. */
export function satelliteClassLegend(satellites: Iterable<Classed>) {
  const counts = new Map<string, number>();
  for (const satellite of satellites) {
    const { klass } = classifySatellite(satellite);
    counts.set(klass, (counts.get(klass) ?? 0) + 1);
  }
  return Object.entries(SATELLITE_CLASSES)
    .map(([klass, look]) => ({ klass, ...look, count: counts.get(klass) ?? 0 }))
    .filter(({ count }) => count > 0);
}

const ISS_POINT_STYLE = {
  pixelSize: 12,
  color: Color.fromCssColorString(ISS_COLOR),
  outlineColor: Color.WHITE.withAlpha(0.3),
  outlineWidth: 2,
};
const SATELLITE_POINT_STYLES = new Map(
  Object.entries(SATELLITE_GROUP_CLASSES).map(([group, { klass, pixelSize }]) => {
    const color = Color.fromCssColorString(SATELLITE_CLASSES[klass].color).withAlpha(group === 'dense' ? 0.9 : 1);
    return [group, { pixelSize, color, outlineColor: Color.TRANSPARENT, outlineWidth: 0 }];
  }),
);

export function pointStyleFor({ noradId, group }: Classed) {
  return noradId === ISS_NORAD_ID ? ISS_POINT_STYLE : SATELLITE_POINT_STYLES.get(group)!;
}
