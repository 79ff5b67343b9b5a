/** The packs of things that stand still. Their addresses stay the same whatever they hold, so readers revalidate. */

export const INFRASTRUCTURE_PACK_URLS = {
  datacenters: '/assets/datacenters-osm.geojsonl',
  dams: '/assets/dams-osm.geojsonl',
  names: '/assets/names-DA56NpEe.json',
  cables: '/assets/cable-geo-i2PzBJi6.json',
  landingPoints: '/assets/landing-point-geo-CiAWPhfe.json',
} as const;

export const INSTALLATION_CLASSES = [
  'military_land',
  'airfield',
  'naval_base',
  'range',
  'barracks',
  'base',
  'training_area',
] as const;

export type NamesPackRow = readonly [
  osmKey: string,
  name: string,
  lon: number,
  lat: number,
  west: number,
  south: number,
  east: number,
  north: number,
  classIndex: number,
  areaM2: number,
];

/** The names of military sites. */
export interface InstallationNamesPack {
  /** Begins with "sample: " when the pack is one, and then names where it comes from. */
  readonly release: string;
  readonly snapshots: readonly string[];
  readonly classes: readonly string[];
  readonly records: readonly NamesPackRow[];
}
