import { Math as EngineMath } from '@cesium/engine';
import type { NavigationCoordinator } from '../../data/links/navigationCoordinator.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { flyToGlobeView, GLOBE_VIEW } from '../../places/flights/globeView.ts';
import type { WorldJump } from '../location/worldJump.ts';

/** Longer than the flight: a lost callback must not leave the button busy. */
const WATCHDOG_MS = 4_200;
const HEIGHT_TOLERANCE_M = 1_000;

export interface GlobeResetResult {
  readonly ok: boolean;
  readonly action: 'zoom_to_globe';
  readonly cancelled: boolean;
  readonly heightKm?: number;
  readonly centeredOn?: { readonly latitude: number; readonly longitude: number };
}

export interface GlobeReset {
  resetToGlobeView(): Promise<GlobeResetResult>;
  destroy(): void;
}

/** The button that stops following and shows the whole Earth. */
export function createGlobeReset(
  viewer: GlobeViewer,
  navigation: NavigationCoordinator,
  worldJump: WorldJump,
  beforeReset: () => void,
): GlobeReset {
  const button = document.getElementById('reset-globe-view');
  const cockpitButton = document.getElementById('cockpit-reset-globe');
  const label = (verb: 'Reset' | 'Resetting') => {
    if (button) button.ariaLabel = `${verb} to full globe view`;
    if (cockpitButton) cockpitButton.ariaLabel = `${verb} cockpit to full globe view`;
  };
  let running: Promise<GlobeResetResult> | null = null;
  let cancelRunning = () => {};
  let destroyed = false;

  function resetToGlobeView(): Promise<GlobeResetResult> {
    if (destroyed) return Promise.resolve({ ok: false, action: 'zoom_to_globe', cancelled: true });
    // Not in `finish`: the engine ends a flight at once when the camera is there already.
    running ??= fly().finally(() => {
      running = null;
    });
    return running;
  }

  function fly(): Promise<GlobeResetResult> {
    return new Promise((resolve) => {
      navigation.stampNavigation();
      beforeReset();
      navigation.releaseFollowCamera({ preserveVesselSelection: false });
      let isOver = false;
      const finish = (cancelled: boolean) => {
        if (isOver) return;
        isOver = true;
        clearTimeout(watchdog);
        worldJump.end();
        label('Reset');
        resolve({ ok: !cancelled, action: 'zoom_to_globe', cancelled, ...whereabouts(viewer) });
      };
      const watchdog = setTimeout(() => finish(!isAtGlobeView(viewer)), WATCHDOG_MS);
      cancelRunning = () => finish(true);
      label('Resetting');
      flyToGlobeView(viewer, {
        onStart: worldJump.begin,
        onComplete: () => finish(false),
        onCancel: () => finish(true),
      });
    });
  }

  const onClick = () => void resetToGlobeView();
  for (const each of [button, cockpitButton]) each?.addEventListener('click', onClick);
  return {
    resetToGlobeView,
    destroy() {
      destroyed = true;
      for (const each of [button, cockpitButton]) each?.removeEventListener('click', onClick);
      cancelRunning();
    },
  };
}

function isAtGlobeView({ camera }: GlobeViewer): boolean {
  return Math.abs(camera.positionCartographic.height - GLOBE_VIEW.heightM) <= HEIGHT_TOLERANCE_M;
}

function whereabouts({ camera }: GlobeViewer) {
  const { latitude, longitude } = camera.positionCartographic;
  const round = (radians: number) => Math.round(EngineMath.toDegrees(radians) * 100) / 100;
  return {
    heightKm: Math.round(GLOBE_VIEW.heightM / 1000),
    centeredOn: { latitude: round(latitude), longitude: round(longitude) },
  };
}
