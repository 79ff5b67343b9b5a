import type { LatLon } from '../../../../contract/geo.ts';
import type { GroundSnap } from '../../../app/ground/groundSnap.ts';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import { latLonOf } from '../../../engine/inDegrees.ts';
import type { AircraftSnapshotSource } from '../contacts.ts';
import { PlaybackClock } from '../motion/playbackClock.ts';
import type { Aircraft } from './aircraft.ts';
import { createFeedState, type FeedState } from './feedRecord.ts';

/** How the flights and the military layer differ. */
export interface FleetRules {
  /** Also the pick owner and the first half of a tracked id. */
  readonly layerId: string;
  /** Whose tracked aircraft other icons give way to. */
  readonly focusOwner: string;
  /** For messages, such as "Flights". */
  readonly name: string;
  /** How far behind the present the fleet is shown: about as long as the feed takes for the next snapshot. */
  readonly renderDelayMs: number;
  /** Assumed of an aircraft in the air that never told its height. */
  readonly unknownAltitudeM: number;
  /** The same for the way it came. */
  readonly unknownTrailAltitudeM: number;
  /** Aircraft within this distance of the camera are kept above the ground, as is the tracked one. */
  readonly floorRadiusM: number;
  /** An aircraft that was in the air has likely landed when it is slow and below this. */
  readonly landedBelowM: number;
  /** The feed itself tells type, registration and operator. */
  readonly feedKnowsIdentity: boolean;
  /** Speed, course and drawn height stay as they were when a report leaves them out. */
  readonly keepsLastMotion: boolean;
  /** A history that is too long for the trail loses detail rather than its beginning. */
  readonly thinsLongTrails: boolean;
}

/** How the user wants aircraft to look; the names are those of the layer's params. */
interface DisplaySettings {
  models3d: boolean;
  /** How far around the camera aircraft get 3D models. */
  models3dMode: 'proximity' | 'all';
  /** An infrared style is on. */
  irBoost: boolean;
}

/** What the parts of one layer share. Whatever only one of them needs, it keeps to itself. */
export interface FleetState {
  readonly rules: FleetRules;
  readonly feed: FeedState;
  /** By ICAO address, in the order of arrival. */
  readonly fleet: Map<string, Aircraft>;
  /** Tells which moment is shown. */
  readonly clock: PlaybackClock;
  readonly groundSnap: GroundSnap;
  readonly display: DisplaySettings;
  /** Null before `init` and after `destroy`. */
  viewer: GlobeViewer | null;
  /** Heights above the sea can be turned into heights above the ellipsoid. */
  geoidReady: boolean;
  trackedId: string | null;
  /** Ends with `destroy`; `init` brings a new one. */
  lifetime: AbortController;
  /** The browser's clock. */
  readonly now: () => number;
}

export interface FleetStateOptions {
  rules: FleetRules;
  source: AircraftSnapshotSource;
  groundSnap: GroundSnap;
  now?: () => number;
}

export function createFleetState({ rules, source, groundSnap, now = Date.now }: FleetStateOptions): FleetState {
  return {
    rules,
    feed: createFeedState(source),
    fleet: new Map(),
    clock: new PlaybackClock({ delayMs: rules.renderDelayMs, now }),
    groundSnap,
    display: { models3d: true, models3dMode: 'proximity', irBoost: false },
    viewer: null,
    geoidReady: false,
    trackedId: null,
    lifetime: new AbortController(),
    now,
  };
}

export function trackedAircraft({ fleet, trackedId }: FleetState): Aircraft | null {
  return (trackedId && fleet.get(trackedId)) || null;
}

/** The place under the camera. */
export function placeBelow(viewer: GlobeViewer | null): LatLon | null {
  const position = viewer?.camera?.positionCartographic;
  return position && Number.isFinite(position.latitude + position.longitude) ? latLonOf(position) : null;
}
