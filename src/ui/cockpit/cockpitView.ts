import { Cartesian3, type Entity } from '@cesium/engine';
import { holdContinuousRender, releaseContinuousRender } from '../../app/renderGovernor.ts';
import type { RequestServices } from '../../app/serverClient/requestServices.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { listenToScene } from '../../engine/sceneEvents.ts';
import type { NavigationOptions } from '../../layers/globalContext/navigation.ts';
import { byId } from '../../lib/dom.ts';
import { Lifetime } from '../../lib/lifetime.ts';
import { isTr3b, toggleTr3b } from '../../overlay/selection/tr3bRegistry.ts';
import { COCKPIT_VISION_MODES, type CockpitVisionMode } from '../../styles/settings/cockpitVision.ts';
import { intervalElapsed } from './camera/cameraSteps.ts';
import { CockpitCamera, type GroundServices } from './camera/cockpitCamera.ts';
import { onCockpitKey } from './cockpitKeys.ts';
import { showVisionMode, updateHud } from './hud/cockpitHud.ts';
import { type CockpitContext, CockpitPanels } from './panels/cockpitPanels.ts';
import { type AircraftLayers, chooseTrackedAircraft, type TrackedAircraftInfo } from './trackedAircraft.ts';

const COCKPIT_CAMERA_INTERVAL_MS = 50;
const COCKPIT_HUD_INTERVAL_MS = 100;
const COCKPIT_CONTEXT_INTERVAL_MS = 250;
const ENTRY_CHECK_INTERVAL_MS = 250;
/** While the Global Context switches aircraft, neither layer may report one. */
const NAVIGATION_GRACE_MS = 1_500;

export interface CockpitServices {
  /** By layer id. */
  aircraftLayers: AircraftLayers;
  context: CockpitContext | undefined;
  ground: GroundServices;
  regional: RequestServices['regional'];
}

export interface CockpitViewOptions {
  services: CockpitServices;
  isEntryAllowed(): boolean;
  getInitialVisionMode(): CockpitVisionMode;
  onVisionChange(mode: CockpitVisionMode, active: boolean, options: { revealParameters: boolean }): void;
  /** Called before anything else moves. */
  onCameraTakeover(): void;
  onEntered(): void;
  onExited(): void;
}

export type AircraftEntity = Entity & { zlmTrackedId?: string };

/** The time in the seat of one aircraft. */
interface Ride {
  readonly entity: AircraftEntity;
  readonly wasShown: boolean;
  readonly camera: CockpitCamera;
  readonly updatedAt: { camera: number; hud: number; context: number };
}

const target = new Cartesian3();

/**
 * The first-person view from the aircraft that the user follows. While it is active it owns the camera, and the body
 * has the class `cockpit-mode`. Tells the window "zlm:cockpit-mode-changed" at entry, exit and each change of aircraft.
 */
export class CockpitView {
  visionMode: CockpitVisionMode = 'optical';
  readonly panels: CockpitPanels;

  readonly #viewer: GlobeViewer;
  readonly #options: CockpitViewOptions;
  readonly #lifetime = new Lifetime();
  #ride: Ride | null = null;
  #navigationDeadline = 0;
  #entryCheckedAt = 0;

  constructor(viewer: GlobeViewer, options: CockpitViewOptions) {
    const lifetime = this.#lifetime;
    this.#viewer = viewer;
    this.#options = options;
    this.panels = new CockpitPanels({ ...options.services, lifetime });
    const presses = {
      'cockpit-entry': () => this.enter(),
      'map-view-switch': () => this.exit(),
      'tr3b-toggle': () => this.toggleTrackedTr3b(),
      'cockpit-context-previous': () => this.navigateContext(-1, { origin: 'user' }),
      'cockpit-context-next': () => this.navigateContext(1, { origin: 'user' }),
      'cockpit-vision-previous': () => this.cycleVisionMode(-1),
      'cockpit-vision-current': () => this.cycleVisionMode(),
      'cockpit-vision-next': () => this.cycleVisionMode(),
    };
    for (const [id, press] of Object.entries(presses)) lifetime.listen(byId(id), 'click', press);
    lifetime.listen(document, 'keydown', (event) => onCockpitKey(this, event), true);
    lifetime.add(listenToScene(viewer.scene.preUpdate, 'cockpit', () => this.update()));
    lifetime.add(
      listenToScene(viewer.trackedEntityChanged, 'cockpit', () => {
        // Not at once: the other aircraft layer must see the new entity too, or it would never let go of its own.
        if (this.active) queueMicrotask(() => this.#adoptTrackedEntity());
        else this.syncEntry();
      }),
    );
  }

  get active(): boolean {
    return this.#ride !== null;
  }

  get trackedEntity(): AircraftEntity | null {
    return this.#ride?.entity ?? null;
  }

  readAircraftInfo(): TrackedAircraftInfo | null {
    const entity: AircraftEntity | undefined = this.#viewer.trackedEntity ?? this.#ride?.entity;
    return chooseTrackedAircraft(this.#options.services.aircraftLayers, entity?.zlmTrackedId);
  }

  /** The aircraft that the follow camera has. */
  readAircraftAtHand(): { entity: AircraftEntity; info: TrackedAircraftInfo } | null {
    const entity = this.#viewer.trackedEntity;
    const info = entity?.position && this.readAircraftInfo();
    return entity && info ? { entity, info } : null;
  }

  /** Shows the buttons that fit the followed aircraft. */
  syncEntry(): void {
    if (this.#lifetime.destroyed) return;
    const id = this.active ? undefined : this.readAircraftAtHand()?.info.icao24;
    const toggle = byId('tr3b-toggle');
    const pressed = String(id !== undefined && isTr3b(id));
    byId('cockpit-entry').toggleAttribute('hidden', !id || !this.#options.isEntryAllowed());
    toggle.toggleAttribute('hidden', !id);
    if (toggle.ariaPressed === pressed) return;
    toggle.ariaPressed = pressed;
    toggle.title = pressed === 'true' ? 'Restore real aircraft' : 'Reclassify as TR-3B';
  }

  toggleTrackedTr3b(): boolean {
    const info = this.readAircraftInfo();
    if (!info) return false;
    toggleTr3b(info.icao24);
    this.#options.services.aircraftLayers[info.layerId]?.refreshTr3b(info.icao24);
    this.syncEntry();
    return true;
  }

  enter(): boolean {
    const options = this.#options;
    const aircraft = !this.#lifetime.destroyed && !this.active && options.isEntryAllowed() && this.readAircraftAtHand();
    if (!aircraft) return false;
    const { entity, info } = aircraft;
    options.onCameraTakeover();
    this.#viewer.camera.cancelFlight();
    const ride = this.#board(entity, info);
    this.#showActive(true);
    this.panels.open(info);
    this.#showReadouts(ride, info, performance.now());
    this.setVisionMode(options.getInitialVisionMode());
    byId('map-view-switch').focus({ preventScroll: true });
    options.onEntered();
    dispatchCockpitModeChanged(info);
    return true;
  }

  /** With `restoreTracking`, the follow camera takes the aircraft again. */
  exit({ restoreTracking = true } = {}): boolean {
    const entity = this.trackedEntity;
    if (!entity) return false;
    this.#alight();
    this.panels.close();
    this.#showActive(false);
    this.#options.onExited();
    this.setVisionMode('optical');
    dispatchCockpitModeChanged(null);
    if (restoreTracking && this.#viewer.entities.contains(entity)) {
      const [layerId = '', ...id] = entity.zlmTrackedId?.split(':') ?? [];
      this.#viewer.trackedEntity = entity;
      this.#options.services.aircraftLayers[layerId]?.refocusTrackedById(id.join(':'));
    }
    this.syncEntry();
    if (!this.#lifetime.destroyed) byId('cockpit-entry').focus({ preventScroll: true });
    return true;
  }

  /** Steps to the Global Context's previous or next contact; from the cockpit, only to aircraft. */
  navigateContext(direction: number, options: NavigationOptions = {}): boolean {
    const { context } = this.#options.services;
    if (this.#lifetime.destroyed || !context) return false;
    const request = this.active ? { ...options, aircraftOnly: true } : options;
    const moved = direction < 0 ? context.navigatePrevious(request) : context.navigateNext(request);
    this.#navigationDeadline = moved && this.active ? performance.now() + NAVIGATION_GRACE_MS : 0;
    this.#adoptTrackedEntity();
    return moved;
  }

  setVisionMode(mode: CockpitVisionMode, { revealParameters = false } = {}): void {
    this.visionMode = mode;
    showVisionMode(mode);
    this.#options.onVisionChange(mode, this.active, { revealParameters });
  }

  cycleVisionMode(step: 1 | -1 = 1): void {
    const index = (COCKPIT_VISION_MODES.indexOf(this.visionMode) + step) % COCKPIT_VISION_MODES.length;
    this.setVisionMode(COCKPIT_VISION_MODES.at(index)!, { revealParameters: true });
  }

  /** Runs before every frame. */
  update(now = performance.now()): void {
    this.#adoptTrackedEntity();
    const ride = this.#ride;
    if (!ride) {
      if (!intervalElapsed(now, this.#entryCheckedAt, ENTRY_CHECK_INTERVAL_MS)) return;
      this.#entryCheckedAt = now;
      this.syncEntry();
      return;
    }
    const { entity, camera, updatedAt } = ride;
    const isThere = this.#viewer.entities.contains(entity);
    if (isThere && !intervalElapsed(now, updatedAt.camera, COCKPIT_CAMERA_INTERVAL_MS)) return;
    const info = isThere && this.readAircraftInfo();
    if (!info) {
      if (now >= this.#navigationDeadline) this.exit({ restoreTracking: false });
      return;
    }
    updatedAt.camera = now;
    if (!entity.position?.getValue(this.#viewer.clock.currentTime, target)) return;
    camera.step(target, info, now);
    this.#showReadouts(ride, info, now);
  }

  /** Ends all listening, and gives the camera back. */
  dispose(): void {
    this.#lifetime.destroy();
    this.exit({ restoreTracking: false });
  }

  /** Whoever makes the viewer follow another aircraft moves the cockpit there. */
  #adoptTrackedEntity(): void {
    const aircraft = this.active && this.readAircraftAtHand();
    if (!aircraft) return;
    this.#alight();
    this.#board(aircraft.entity, aircraft.info);
    dispatchCockpitModeChanged(aircraft.info);
  }

  #board(entity: AircraftEntity, { track }: TrackedAircraftInfo): Ride {
    const camera = new CockpitCamera(this.#viewer, this.#options.services.ground, {
      entity,
      track,
      now: performance.now(),
    });
    const ride = { entity, camera, wasShown: entity.show, updatedAt: { camera: 0, hud: 0, context: 0 } };
    this.#ride = ride;
    entity.show = false; // it would fill the view
    this.#viewer.trackedEntity = undefined;
    return ride;
  }

  #alight(): void {
    const ride = this.#ride;
    this.#ride = null;
    this.#navigationDeadline = 0;
    if (ride && this.#viewer.entities.contains(ride.entity)) ride.entity.show = ride.wasShown;
  }

  #showActive(active: boolean): void {
    (active ? holdContinuousRender : releaseContinuousRender)('cockpit');
    this.#viewer.scene.screenSpaceCameraController.enableInputs = !active;
    document.body.classList.toggle('cockpit-mode', active);
    byId('cockpit-hud').hidden = byId('view-switcher').hidden = !active;
    this.syncEntry();
  }

  #showReadouts({ camera, updatedAt }: Ride, info: TrackedAircraftInfo, now: number): void {
    if (!intervalElapsed(now, updatedAt.hud, COCKPIT_HUD_INTERVAL_MS)) return;
    updateHud(info, camera, updatedAt.hud === 0);
    updatedAt.hud = now;
    if (!intervalElapsed(now, updatedAt.context, COCKPIT_CONTEXT_INTERVAL_MS)) return;
    updatedAt.context = now;
    this.panels.update(info, camera.heading);
  }
}

/** Null says that the cockpit was left. */
function dispatchCockpitModeChanged(info: TrackedAircraftInfo | null): void {
  const detail = {
    active: info !== null,
    subjectId: info?.icao24.toLowerCase() ?? null,
    layerId: info?.layerId ?? null,
  };
  window.dispatchEvent(new CustomEvent('zlm:cockpit-mode-changed', { detail }));
}
