import type { WeatherManifest, WeatherProductName } from '../../../../contract/weather.ts';
import type { ImageryHost } from '../../../app/mapStacks/imageryHost.ts';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import type { InfraredMode } from './frameDownload.ts';
import { boundsKey } from './weatherSource.ts';

/** Shows one frame of observed weather, and keeps it until the next is whole. */
export interface WeatherRenderer {
  /** True once the frame is on show; false when it failed, was abandoned, or has nowhere to be drawn. */
  setFrame(snapshot: WeatherManifest, time: string, options?: FrameOptions): Promise<boolean>;
  /** Loads a later frame ahead of time. True when something was loaded. */
  prefetch(snapshot: WeatherManifest, time: string, options?: FrameOptions): Promise<boolean>;
  cancelPrefetch(): void;
  /** Follows a change of the map. True when something changed. */
  rehome(): boolean;
  setHidden(hidden: boolean): void;
  setAlpha(alpha: number): void;
  /** Removes everything, and forgets what was cached. */
  clear(): void;
  getDiagnostics(): RendererDiagnostics;
}

interface FrameOptions {
  signal?: AbortSignal | null;
  infrared?: InfraredMode;
}

export interface RendererOptions {
  viewer: GlobeViewer;
  getHost(): ImageryHost;
  /** Loading began or ended, or something failed. */
  onChange(): void;
  /** For one frame, counted from its start or from the last tile that arrived. */
  timeoutMs?: number;
  fetchImpl?: typeof fetch;
}

export interface RendererDiagnostics {
  readonly host: 'globe' | 'shell';
  readonly product: WeatherProductName | null;
  /** Of the frame on show. */
  readonly time: string | null;
  readonly infrared: InfraredMode;
  readonly loading: boolean;
  readonly hidden: boolean;
  readonly imageryCount: number;
  readonly frameLoadMs: number | null;
  readonly error: string | null;
  readonly [detail: string]: unknown;
}

export interface FrameId {
  readonly snapshot: WeatherManifest;
  readonly time: string;
  readonly infrared: InfraredMode;
}

export const DEFAULT_ALPHA = 0.7;

export function isSameFrame(a: FrameId | null | undefined, b: FrameId): boolean {
  const key = ({ snapshot, time, infrared }: FrameId) =>
    [snapshot.product, boundsKey(snapshot.bounds), time, infrared].join();
  return a ? key(a) === key(b) : false;
}
