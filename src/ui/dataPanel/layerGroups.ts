/** Where each layer stands in the data panel. A layer that isn't listed comes last. */
const DATA_PANEL_GROUPS: readonly { readonly label: string; readonly layerIds: readonly string[] }[] = [
  {
    label: 'Movement',
    layerIds: [
      'satellites',
      'flights',
      'military',
      'local-adsb',
      'ais-live-vessels',
      'traffic',
      'transit',
      'bikeshare',
    ],
  },
  { label: 'Cameras', layerIds: ['cctv', 'recent-imagery', 'street-level'] },
  {
    label: 'Infrastructure',
    layerIds: [
      'alpr-cameras',
      'military-installations',
      'local-datacenters',
      'telegeography-submarine-cables',
      'local-dams',
    ],
  },
  { label: 'Events', layerIds: ['rocket-launches', 'earthquakes', 'local-firms', 'fire-perimeters'] },
  {
    label: 'Weather',
    layerIds: ['wind', 'weather-radar', 'weather-satellite', 'weather-lightning', 'weather-cyclones'],
  },
  { label: 'Utilities', layerIds: ['directions', 'radio'] },
];

/** Shorter than the layers' own. */
const DATA_PANEL_DISPLAY_NAMES: Readonly<Record<string, string>> = Object.freeze({
  'ais-live-vessels': 'Live Vessels',
  bikeshare: 'Bike Share',
  cctv: 'Cameras',
  'street-level': 'Street Level',
  'alpr-cameras': 'Mapped ALPR Cameras',
  'local-datacenters': 'Data Centers',
  'local-firms': 'Active Fires',
});

export function dataPanelDisplayName({ id, name }: { readonly id: string; readonly name?: string }): string {
  return DATA_PANEL_DISPLAY_NAMES[id] ?? (name || id);
}

/** The layers group by group, in the panel's order. */
export function groupLayers<Layer extends { readonly id: string }>(
  layers: readonly Layer[],
): { label: string; layers: Layer[] }[] {
  const byId = new Map(layers.map((layer) => [layer.id, layer]));
  const listed = DATA_PANEL_GROUPS.map(({ label, layerIds }) => ({
    label,
    layers: layerIds.flatMap((id) => {
      const layer = byId.get(id);
      byId.delete(id);
      return layer ? [layer] : [];
    }),
  }));
  return [...listed, { label: 'Other layers', layers: [...byId.values()] }].filter((group) => group.layers.length > 0);
}
