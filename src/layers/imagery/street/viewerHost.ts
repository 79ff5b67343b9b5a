import type { LatLon } from '../../../../contract/geo.ts';
import { messageOf } from '../../../../contract/messageOf.ts';
import { NewestRequest } from '../../../lib/newestRequest.ts';
import type { StreetFollowController } from './followController.ts';
import { viewCentre } from './geometry/view.ts';
import type { StreetPositionMarker } from './positionMarker.ts';
import { NEAREST_IMAGE_RADIUS_M, type StreetPose, type StreetRenderMode } from './streetProvider.ts';
import { CLOSED_VIEWER, type ProviderEntry, providersOn, type StreetState } from './streetState.ts';

/** Keeps one provider's photo viewer in the panel's element, opens images in it, and follows its poses. */
export function createStreetViewerHost(
  state: StreetState,
  follow: StreetFollowController,
  marker: StreetPositionMarker,
) {
  const { street } = state;
  let host: HTMLElement | null = null;
  let mounted: { readonly entry: ProviderEntry; readonly stopListening: () => void } | null = null;
  /** The search or the opening that is under way. */
  const request = new NewestRequest();

  function update(fields: Partial<typeof street>): void {
    Object.assign(street, fields);
    state.notify();
  }

  /** True when the image is shown. */
  async function open(providerId: string, imageId: string): Promise<boolean> {
    const entry = state.providers.get(providerId);
    if (!entry || !imageId) return false;
    const { signal } = request.start();
    if (!host) {
      update({ loading: false, error: 'Open the Street Level panel to view imagery' });
      return false;
    }
    const ticket = street.follow ? null : follow.beginFraming();
    const { name, label } = entry.def;
    update({ open: true, loading: true, error: null, providerId, providerName: name, providerLabel: label });
    try {
      const adapter = adopt(entry);
      await adapter.mount(host);
      signal.throwIfAborted();
      await adapter.open(imageId);
      signal.throwIfAborted();
    } catch (error) {
      if (!signal.aborted) update({ loading: false, error: messageOf(error) || 'Image could not be opened' });
      return false;
    }
    if (ticket && !street.follow) follow.lookAtPosition(ticket);
    update({ loading: false });
    syncSequence();
    return true;
  }

  async function openNearest(point: LatLon | null = state.viewer && viewCentre(state.viewer)): Promise<boolean> {
    if (!point) return false;
    const { signal } = request.start();
    update({ loading: true, error: null });
    let error = `No street-level imagery within ${NEAREST_IMAGE_RADIUS_M} m of the view centre`;
    for (const entry of providersOn(state)) {
      const imageId = await entry.instance.nearestImage(point, { signal }).catch((failure: unknown) => {
        error = messageOf(failure);
      });
      if (signal.aborted) return false;
      if (imageId && entry.on && state.enabled) return open(entry.def.id, imageId);
    }
    update({ loading: false, error: state.enabled && providersOn(state).length > 0 ? error : null });
    return false;
  }

  /** Makes this provider's viewer the one in use. */
  function adopt(entry: ProviderEntry) {
    const adapter = entry.instance.viewer;
    if (mounted?.entry !== entry) {
      release();
      mounted = { entry, stopListening: adapter.onPose(onPose) };
      adapter.setRenderMode?.(street.renderMode);
    }
    return adapter;
  }

  function release(): void {
    mounted?.stopListening();
    mounted?.entry.instance.viewer.close();
    mounted?.entry.instance.viewer.unmount();
    mounted = null;
  }

  function onPose(pose: StreetPose): void {
    if (!street.open || pose.providerId !== mounted?.entry.def.id) return;
    const isNewSequence = pose.sequenceId !== street.sequenceId;
    update(pose);
    marker.update();
    follow.followCamera();
    if (isNewSequence && !street.loading) syncSequence();
  }

  function syncSequence(): void {
    const instance = mounted?.entry.instance;
    if (!state.enabled || !street.sequenceId || instance?.sequenceStats?.().selectedId === street.sequenceId) return;
    instance?.selectSequence?.(street.sequenceId);
  }

  /** The viewer stays mounted for the next image. */
  function close(): void {
    request.cancel();
    follow.cancelFraming();
    mounted?.entry.instance.viewer.close();
    update(CLOSED_VIEWER);
    marker.update();
  }

  const resize = () => mounted?.entry.instance.viewer.resize();

  return {
    open,
    openNearest,
    close,
    resize,
    attach(element: HTMLElement | null): void {
      host = element;
      if (host && street.open) resize();
    },
    setRenderMode(mode: StreetRenderMode): void {
      mounted?.entry.instance.viewer.setRenderMode?.(mode);
      update({ renderMode: mode });
    },
    prewarm(): void {
      if (!host || !state.enabled) return;
      // A failure shows when an image is opened.
      for (const { instance } of providersOn(state)) instance.viewer.prewarm?.(host).catch(() => {});
    },
    /** Also removes a viewer that was only prewarmed. */
    unmount(entry: ProviderEntry): void {
      if (mounted?.entry === entry) {
        close();
        release();
      } else {
        entry.instance.viewer.unmount();
      }
    },
  };
}
