/** A layer whose things the camera can follow, and how links and the browser's storage keep what is followed. */
export interface FollowedLayer {
  readonly layerId: 'flights' | 'military' | 'satellites';
  /** What views and embedding pages call such a thing. */
  readonly kind: 'aircraft' | 'military_aircraft' | 'satellite';
  /** The layer whose kept options hold the followed thing. */
  readonly optionOwner: 'flights' | 'satellites';
  /** The option, and the layer's own param, that names the followed thing. */
  readonly optionKey: string;
  /** What the user hears such a thing called. */
  readonly label: string;
  /** How long a shared follow waits for a thing that isn't there yet. */
  readonly expiryWindowMs: number;
  readonly hasCockpit: boolean;
}

/** At most one of them is kept as followed. */
export const FOLLOWED_LAYERS: readonly FollowedLayer[] = [
  {
    layerId: 'flights',
    kind: 'aircraft',
    optionOwner: 'flights',
    optionKey: 'selectedFlightsTrackingId',
    label: 'flight',
    expiryWindowMs: 90_000,
    hasCockpit: true,
  },
  {
    layerId: 'military',
    kind: 'military_aircraft',
    optionOwner: 'flights',
    optionKey: 'selectedMilitaryTrackingId',
    label: 'military flight',
    expiryWindowMs: 45_000,
    hasCockpit: true,
  },
  {
    layerId: 'satellites',
    kind: 'satellite',
    optionOwner: 'satellites',
    optionKey: 'selectedSatTrackingId',
    label: 'satellite',
    expiryWindowMs: 300_000,
    hasCockpit: false,
  },
];

export function followedLayer(layerId: string): FollowedLayer | undefined {
  return FOLLOWED_LAYERS.find((layer) => layer.layerId === layerId);
}

export function followedLayerOfKind(kind: FollowedLayer['kind']): FollowedLayer {
  return FOLLOWED_LAYERS.find((layer) => layer.kind === kind)!;
}
