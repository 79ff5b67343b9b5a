/** The layer never flies the globe's camera unasked: the page's controls decide, as they know who holds the view. */

export const CCTV_FOCUS_REQUEST_EVENT = 'zlm:cctv-request-focus';
export const CCTV_WORLD_CLICK_FOCUS_DURATION_SEC = 1.9;

export const CCTV_ACTIVATION_RESULT = Object.freeze({
  ACTIVATED: 'activated',
  UNCHANGED: 'unchanged',
  NOT_FOUND: 'not-found',
} as const);
export type CctvActivationResult = (typeof CCTV_ACTIVATION_RESULT)[keyof typeof CCTV_ACTIVATION_RESULT];

export const CCTV_FOCUS_RESULT = Object.freeze({
  FOCUSED: 'focused',
  NO_ACTIVE_CAMERA: 'no-active-camera',
  TRACKING_HOLDS_VIEW: 'tracking-holds-view',
  COCKPIT_ACTIVE: 'cockpit-active',
} as const);
export type CctvFocusResult = (typeof CCTV_FOCUS_RESULT)[keyof typeof CCTV_FOCUS_RESULT];

declare global {
  interface WindowEventMap {
    'zlm:cctv-request-focus': CustomEvent<{ readonly cameraId: string }>;
  }
}

interface CameraOwnership {
  readonly trackedEntity?: { readonly id: string } | null;
  readonly cockpitActive: boolean;
}

export interface EnableAndFocusOptions {
  target: boolean;
  setEnabled(target: boolean): Promise<unknown>;
  readOwnership(): CameraOwnership;
  shouldFocus(): boolean;
  /** Makes a camera active, and returns its id. */
  activate(): string | null;
  fly(cameraId: string): unknown;
}

/** Switches the layer, and flies to a camera unless the view was held before or after: tracking can start meanwhile. */
export async function setCctvEnabledAndFocus(options: EnableAndFocusOptions): Promise<void> {
  const { target, setEnabled, readOwnership, shouldFocus, activate, fly } = options;
  const isOwned = (when: string) => {
    const { trackedEntity, cockpitActive } = readOwnership();
    const owners = { trackedId: trackedEntity?.id ?? null, cockpitActive };
    if (target) console.debug(`[UI:CCTV] ownership ${when} setEnabled await`, owners);
    return Boolean(trackedEntity) || cockpitActive;
  };
  const wasOwned = isOwned('before');
  await setEnabled(target);
  const isHeld = isOwned('after') || wasOwned;
  const cameraId = target && shouldFocus() ? activate() : null;
  if (cameraId && !isHeld) fly(cameraId);
}
