import type { Image, Viewer } from 'mapillary-js';
import { outsideAddress } from '../../../../app/clientEnvironment.ts';
import type { RenderGovernor } from '../../../../app/renderGovernor.ts';
import { Listeners } from '../../../../lib/listeners.ts';
import {
  BUILT_IN_PROVIDER_ID,
  type StreetPose,
  type StreetRenderMode,
  type StreetViewerAdapter,
} from '../streetProvider.ts';

type Library = typeof import('./viewerLibrary.ts');

/** Mapillary's own photo viewer, loaded when it is first needed. */
export function createMapillaryViewerMount(accessToken: string, render: RenderGovernor): StreetViewerAdapter {
  const listeners = new Listeners<StreetPose>('[Data:StreetLevel] pose listener');
  let library: Library | undefined;
  let viewer: Viewer | null = null;
  let renderMode: StreetRenderMode = 'letterbox';
  let unmounts = 0;
  /** Null while closed: the viewer then goes on sending events that mean nothing. */
  let requestedId: string | null = null;
  let image: Image | null = null;
  let logoWatch: MutationObserver | null = null;

  const modeOf = ({ RenderMode }: Library) => (renderMode === 'fill' ? RenderMode.Fill : RenderMode.Letterbox);

  async function mount(container: HTMLElement): Promise<void> {
    const unmountsBefore = unmounts;
    library = await import('./viewerLibrary.ts');
    if (unmounts !== unmountsBefore) throw new Error('Mapillary viewer was unmounted');
    if (viewer?.getContainer() === container) return;
    viewer?.remove();
    viewer = new library.Viewer({
      container,
      accessToken,
      // Without the slash, the last segment of the address would be lost.
      dataProvider: new library.GraphDataProvider({ accessToken, endpoint: `${outsideAddress('mapillaryGraph')}/` }),
      component: { cover: false, bearing: true, zoom: true, attribution: true },
      trackResize: false,
      renderMode: modeOf(library),
    });
    // The library draws its logo as a link without a name, and anew for each image.
    logoWatch?.disconnect();
    logoWatch = new MutationObserver(() => {
      container.querySelector('.mapillary-attribution-icon-container')?.setAttribute('aria-label', 'Mapillary');
    });
    logoWatch.observe(container, { childList: true, subtree: true });
    viewer.on('image', (event) => void publishPose(event.image));
    viewer.on('pov', () => void publishPose());
    viewer.on('position', () => void publishPose());
  }

  async function publishPose(newImage?: Image): Promise<void> {
    if (!viewer || requestedId === null) return;
    image = newImage ?? image;
    const reading = await Promise.all([viewer.getPosition(), viewer.getPointOfView()]).catch(() => null);
    if (!reading || !image) return;
    const [{ lng, lat }, { bearing, tilt }] = reading;
    listeners.publish({
      providerId: BUILT_IN_PROVIDER_ID,
      imageId: String(image.id),
      position: { lon: lng, lat },
      bearing: Number.isFinite(bearing) ? bearing : null,
      tilt: tilt || 0,
      altitude: [image.computedAltitude, image.originalAltitude].find(Number.isFinite) ?? null,
      isPano: image.cameraType === 'spherical',
      capturedAt: image.capturedAt ?? null,
      sequenceId: image.sequenceId ?? null,
      creator: image.creatorUsername ?? null,
      externalUrl: `${outsideAddress('mapillarySite')}/app/?pKey=${encodeURIComponent(image.id)}&focus=photo`,
    });
    render.governorRequestRender('mapillary-viewer');
  }

  function close(): void {
    requestedId = null;
    image = null;
    viewer?.getComponent<import('mapillary-js').SequenceComponent>('sequence').stop();
  }

  return {
    mount,
    prewarm: mount,
    close,
    async open(imageId) {
      if (!viewer) throw new Error('Mapillary viewer is not mounted');
      requestedId = imageId;
      // A prewarmed viewer was built in a hidden element, without any size.
      viewer.resize();
      const shown = await viewer.moveTo(imageId);
      if (requestedId === imageId) await publishPose(shown);
    },
    unmount() {
      close();
      unmounts++;
      logoWatch?.disconnect();
      viewer?.remove();
      viewer = null;
    },
    resize: () => viewer?.resize(),
    setRenderMode(mode) {
      renderMode = mode;
      if (library) viewer?.setRenderMode(modeOf(library));
    },
    onPose: (listener) => listeners.add(listener),
  };
}
