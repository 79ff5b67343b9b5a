export interface FireAnchors {
  /** Metres above the ellipsoid; 0 while the ground is unknown. */
  fireAnchorHeight(lat: number, lon: number): number;
  /** True when some of the points gained a floor and should be drawn again. */
  warmFireAnchorFloors(points: readonly { readonly lat: number; readonly lon: number }[]): Promise<boolean>;
}
