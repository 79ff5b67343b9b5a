import type { Box } from './geo.ts';

/** What the server answers under `/api/cctv/`. */

type CameraFeedType = 'image' | 'mjpeg' | 'mp4' | 'hls' | 'webm';

/** Ground heights that were measured ahead for one pose, in metres above the ellipsoid. */
export interface CameraGroundHeights {
  readonly mountGroundM: number;
  readonly poseHash: string;
  readonly supports: Readonly<Record<string, number>>;
}

/** Numbers that the operator doesn't give are left out. */
export interface CameraSource {
  readonly id: string;
  readonly lat: number;
  readonly lon: number;
  readonly name: string;
  readonly city: string;
  readonly cityId?: string;
  readonly provider: string;
  readonly headingDeg?: number;
  readonly fovDeg?: number;
  /** Negative is down. */
  readonly pitchDeg?: number;
  readonly rangeM?: number;
  readonly mountHeightM?: number;
  /** Above the sea. */
  readonly groundElevationM?: number;
  readonly headingConfidence?: 'high' | 'medium' | 'low';
  readonly poseSource?: 'curated';
  readonly feedType: CameraFeedType;
  readonly sourceKind: string;
  /** Our own path, never the operator's address. */
  readonly url: string;
  readonly license?: string;
  readonly credit?: string;
  readonly code?: string;
  /** The operator's key, such as "tfl". */
  readonly pack: string;
  readonly groundHeights?: CameraGroundHeights;
}

export interface TrimmedPack {
  readonly pack: string;
  readonly region?: Box;
  readonly served: number;
  readonly available: number;
}

export interface CameraCatalog {
  readonly sources: readonly CameraSource[];
  readonly trimmedPacks: readonly TrimmedPack[];
  /** Operators whose cameras are missing from this answer, all or some. */
  readonly missingProviders?: readonly string[];
}

export interface CameraHealth {
  readonly id: string;
  readonly status: string;
  readonly sourceKind: string;
  readonly feedType: string;
  readonly label: string;
  readonly provider: string;
  readonly message: string;
  readonly updatedAt: number;
}

export interface CameraHealthList {
  readonly cameras: readonly CameraHealth[];
}
