import type { LatLon } from '../../../contract/geo.ts';
import type { PublishedSettings, RestoredSettings } from '../../data/links/shareLinkManager.ts';
import type { DataManager } from '../../data/manager/dataManager.ts';
import type { detection } from '../../overlay/detection/detectionOverlay.ts';
import type { DetectionSettings } from '../../styles/settings/detectionSettings.ts';
import type { PostSettings } from '../../styles/settings/postSettings.ts';
import type { VisualSettings } from '../../styles/settings/visualSettings.ts';
import type { CinematicPreset, PartialVisualState, VisualState } from '../../styles/settings/visualState.ts';
import type { applyCyberSonarSettings } from '../../styles/sonar/sonarControls.ts';
import type { CockpitCoordinator } from '../cockpit/cockpitCoordinator.ts';
import type { CockpitView } from '../cockpit/cockpitView.ts';
import type { ContextControls } from '../context/modes/contextControls.ts';
import type { LocationNavigation } from '../location/locationNavigation.ts';
import type { ShellParts } from './shellParts.ts';

/** What subjects add to `Controls`. */
export interface SubjectOperations
  extends Pick<VisualSettings, 'setStyle' | 'setHudVisible' | 'setHudLayout' | 'setCelestialRingEnabled'>,
    Pick<PostSettings, 'setBloom' | 'setSharpen'>,
    Pick<DetectionSettings, 'setDetection' | 'getDetectionState'>,
    Pick<
      ContextControls,
      'setContextMode' | 'getContextModeState' | 'clearSelectedLayers' | 'waitForContextLayerSettlement'
    >,
    Pick<CockpitCoordinator, 'getCockpitState' | 'controlCockpit' | 'getAircraftTrackingTarget'>,
    Pick<LocationNavigation, 'setOrbit' | 'toggleOrbit' | 'clearSearchedLocation' | 'subscribeLocationSearch'> {
  setCyberSonar: typeof applyCyberSonarSettings;
  getDetectionDiagnostics: typeof detection.readDetectionDiagnostics;
  getVisualState(): VisualState;
  applyVisualState(state?: PartialVisualState, options?: { isCurrent?: (() => boolean) | null }): Promise<boolean>;
  applyCinematicPreset(preset?: CinematicPreset): void;
  readonly cockpitView: CockpitView;
  /**
   * Names the place of a flight that did not begin in the location bar. Call it once the flight has begun. When that is cut
   * short far from `place`, the name goes.
   */
  namePlace(label: string, place?: LatLon): void;
}

/**
 * All that the shell knows of one panel or controller, in a file of `subjects/`:
 *
 *     export const tides: ShellSubject = {
 *       connect({ feedback, lifetime }, dataManager) {
 *         const layer = dataManager.layers.get('tides')!.module as TidesLayer;
 *         const panel = createTidesPanel({ layer, showToast: (text) => feedback.showToast(text) });
 *         lifetime.add(panel.destroy);
 *       },
 *     };
 *
 * A controller that other subjects need gets a place in `ShellParts`; what the rest of the page may call stands in
 * `operations`.
 */
export interface ShellSubject {
  /** Called after the shared controls and the earlier subjects are built, and before the panels are laid out. */
  setUp?(parts: ShellParts): void;
  /** Every layer is registered, and none is restored yet. */
  connect?(parts: ShellParts, dataManager: DataManager): void;
  /** A long flight between cities or up to the globe view begins or ends; work that follows the view may pause. */
  onWorldJump?(parts: ShellParts, isJumping: boolean): void;
  /** The view is about to be reset to the whole globe: whoever holds the camera, such as the cockpit, lets go. */
  onGlobeReset?(parts: ShellParts): void;
  operations?(parts: ShellParts): Partial<SubjectOperations>;
  /** Its share of `getControlState`. */
  controlState?(parts: ShellParts): object;
  /** Its settings for share links. Also called before `setUp`. After a change, call `publishShareState`. */
  shareSettings?(parts: Partial<ShellParts>): PublishedSettings | undefined;
  restoreSettings?(parts: ShellParts, settings: RestoredSettings): void;
  /** Called in reverse order, and awaited. Also called when `setUp` never ran. */
  tearDown?(parts: Partial<ShellParts>): unknown;
}
