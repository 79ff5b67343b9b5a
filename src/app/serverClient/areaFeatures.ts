import type { LatLon } from './requestServices.ts';

/** What an OpenStreetMap element says of a place, with its outline. */
export interface AreaFeature {
  readonly id: number;
  readonly category: 'administrative' | 'feature';
  readonly names: AreaNames;
  /** OpenStreetMap's `admin_level`; 99 when it has none. */
  readonly level: number;
  readonly building: boolean;
  readonly heightM: number | null;
  /** The outer ring; for footprints to frame, every point of every member. */
  readonly coordinates: readonly LatLon[];
  readonly center: LatLon | null;
  readonly point: LatLon | null;
  readonly provenance: { readonly type: string; readonly id: number };
}

export interface AreaNames {
  readonly primary?: string;
  readonly english?: string;
  readonly official?: string;
  readonly alternate?: string;
  readonly short?: string;
}
