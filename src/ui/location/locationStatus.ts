import type { Landmark, PresetCity } from '../../../contract/cityPresets.ts';

/** The two lines of the closed location bar. */
export interface LocationLines {
  readonly city: string;
  readonly poi: string;
}

export interface LocationStatus {
  readonly city?: PresetCity | null;
  readonly currentPoi?: Landmark | null;
  readonly searchedLabel?: string | null;
}

const LOCATION_LABEL_PLACEHOLDERS: LocationLines = { city: '📍 Location: --', poi: 'Landmark: --' };

export function formatLocationStatus({ city, currentPoi, searchedLabel }: LocationStatus): LocationLines {
  if (city) return { city: `📍 ${city.name}`, poi: (currentPoi ?? city.pois[0])?.name ?? '--' };
  const [first, ...rest] = (searchedLabel ?? '')
    .split(',')
    .map((part) => part.trim())
    .filter(Boolean);
  return first ? { city: `📍 ${first}`, poi: rest.join(', ') || 'Searched location' } : LOCATION_LABEL_PLACEHOLDERS;
}
