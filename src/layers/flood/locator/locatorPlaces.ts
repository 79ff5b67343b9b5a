/** Where the locator's marks stand. */

export interface Anchor {
  readonly lat: number;
  readonly lon: number;
  readonly heightM: number;
}

export interface Place extends Anchor {
  readonly id: string;
  readonly title: string;
  readonly placement: 'left' | 'right' | 'below';
}

export const NEPAL_CONTEXT_ANCHOR: Anchor = { lat: 28.3949, lon: 84.124, heightM: 6_800 };
export const BHOTE_KOSHI_INCIDENT_ANCHOR: Anchor = { lat: 28.3632333, lon: 85.4423639, heightM: 5_200 };

export const TRIGGER_RECORD = {
  lat: 28.271,
  lon: 85.515,
  heightM: 4_200,
  title: 'USGS INITIAL REPORT',
  details: [
    '26 AUG 2026 · 08:37 NPT',
    '28.2710° N · 85.5150° E',
    'INITIAL M4.4 · RECLASSIFIED M5.2 LANDSLIDE',
    'USGS EVENT us7000tbwb · OPEN SOURCE',
  ],
  path: '/earthquakes/eventpage/us7000tbwb/executive',
} as const;

export const NEARBY_CITY_LABELS = places(
  ['kathmandu', 'KATHMANDU', 27.7017, 85.3206, 3_600, 'left'],
  ['bhaktapur', 'BHAKTAPUR', 27.673, 85.43, 3_400, 'right'],
  ['dhulikhel', 'DHULIKHEL', 27.6221, 85.5428, 3_600, 'below'],
);

/** From upstream to downstream. */
export const BHOTE_KOSHI_INCIDENT_PLACES = places(
  ['immediate-collapse-viewpoint', 'COLLAPSE VIEWPOINT', 28.3632333, 85.4423639, 2_850, 'left'],
  ['debris-dammed-lake', 'DAMMED LAKE', 28.3346111, 85.4861389, 2_750, 'right'],
  ['second-landslide', 'SECOND LANDSLIDE', 28.3379706, 85.4688823, 2_750, 'left'],
  ['gyirong-border-gate', 'BORDER GATE', 28.2808338, 85.3780248, 1_818, 'right'],
  ['timure-cluster', 'TIMURE', 28.2519361, 85.3665833, 1_689, 'left'],
  ['syabru-besi', 'SYABRU BESI', 28.1602583, 85.3325667, 1_417, 'right'],
  ['dhunche', 'DHUNCHE', 28.1131861, 85.2953306, 1_300, 'left'],
  ['mailung-upper-trishuli', 'UPPER TRISHULI', 28.090925, 85.2322917, 950, 'right'],
  ['mailung-bazzar', 'MAILUNG', 28.0761667, 85.2125278, 800, 'left'],
  ['dandagaun', 'DANDAGAUN', 28.0751944, 85.2076944, 780, 'below'],
  ['dandagaun-viewpoint', 'DANDAGAUN VIEWPOINT', 28.0354, 85.1894361, 700, 'right'],
  ['betrawati-bazaar', 'BETRAWATI', 27.9758993, 85.1835332, 600, 'left'],
  ['bhainse', 'BHAINSE', 27.9623111, 85.1739778, 500, 'below'],
  ['bidur-trishuli-bridge', 'BIDUR BRIDGE', 27.920858, 85.148029, 510, 'left'],
  ['devighat-taadi-khola-bridge', 'DEVIGHAT BRIDGE', 27.8585278, 85.1090318, 350, 'right'],
);

function places(...rows: [string, string, number, number, number, Place['placement']][]): readonly Place[] {
  return rows.map(([id, title, lat, lon, heightM, placement]) => ({ id, title, lat, lon, heightM, placement }));
}
