import type { CctvCameraState } from '../../layers/cameras/cctv/presenter.ts';
import { setText } from '../../lib/dom.ts';
import { cctvElement } from './cctvElements.ts';
import { startCctvVideoMirror } from './videoMirror.ts';

/** The panel's picture, live or still, and the badge that says which it is. */
export class CctvPicture {
  readonly #getVideo: () => HTMLVideoElement | null;
  readonly #wrap = cctvElement<HTMLElement>('frame-wrap');
  readonly #image = cctvElement<HTMLImageElement>('frame');
  readonly #canvas = cctvElement<HTMLCanvasElement>('video');
  readonly #badge = cctvElement<HTMLElement>('source-badge');
  #camera: CctvCameraState | null = null;
  #mirror: { stop(): void } | null = null;
  /** Loads the next still out of sight, so that the picture never flashes empty. */
  #preloader: HTMLImageElement | null = null;

  constructor(getVideo: () => HTMLVideoElement | null) {
    this.#getVideo = getVideo;
  }

  /** Null while the layer is off or no camera is active. */
  show(camera: CctvCameraState | null, isInSight: boolean): void {
    const hasChanged = camera?.id !== this.#camera?.id;
    const isLive = camera?.isVideo === true;
    this.#camera = camera;
    this.#canvas.hidden = !isLive;
    if (hasChanged || !isLive || !isInSight) {
      this.#mirror?.stop();
      this.#mirror = null;
    }
    if (isLive && isInSight) this.#mirror ??= startCctvVideoMirror(this.#canvas, this.#getVideo);
    if (hasChanged || isLive) this.#clearCctvFrame();
    const isOld = camera?.frameUrl !== this.#image.dataset.currentSrc;
    if (camera && !isLive && isInSight && isOld && !this.#preloader) this.#queueCctvFrame(camera);
    this.#syncCctvSourceBadge();
  }

  #queueCctvFrame({ id, frameUrl }: CctvCameraState): void {
    Object.assign(this.#image.dataset, { cameraId: id, currentSrc: frameUrl, loading: 'true', error: '' });
    this.#wrap.classList.toggle('loading', !this.#hasFrame);
    const preloader = new Image();
    this.#preloader = preloader;
    preloader.onload = preloader.onerror = (event) => {
      if (preloader === this.#preloader) this.#settleCctvFrame(frameUrl, (event as Event).type === 'load');
    };
    preloader.src = frameUrl;
  }

  /** A failure leaves the last good frame. */
  #settleCctvFrame(address: string, succeeded: boolean): void {
    this.#preloader = null;
    Object.assign(this.#image.dataset, { loading: '', error: succeeded ? '' : 'true' });
    this.#wrap.classList.remove('loading');
    if (succeeded) {
      this.#image.src = address;
      this.#image.classList.add('active');
      this.#wrap.classList.add('has-frame');
    }
    this.#syncCctvSourceBadge();
  }

  #clearCctvFrame(): void {
    this.#preloader = null;
    this.#image.removeAttribute('src');
    this.#image.classList.remove('active');
    Object.assign(this.#image.dataset, { cameraId: '', currentSrc: '', loading: '', error: '' });
    this.#wrap.classList.remove('loading', 'has-frame');
  }

  get #hasFrame(): boolean {
    return this.#image.classList.contains('active');
  }

  #syncCctvSourceBadge(): void {
    const [state, text] = this.#describeSource();
    this.#badge.dataset.frameState = state;
    setText(this.#badge, text);
  }

  #describeSource(): [state: string, text: string] {
    const camera = this.#camera;
    if (!camera) return ['idle', 'SOURCE · UNKNOWN'];
    if (!this.#hasFrame && this.#preloader) return ['loading', 'FRAME · LOADING'];
    if (!this.#hasFrame && this.#image.dataset.error) return ['error', 'FRAME · UNAVAILABLE'];
    const kind = camera.sourceKind.toUpperCase();
    return camera.isVideo ? ['live', `🔴 LIVE · ${kind}`] : ['ready', `${kind} · ${camera.sourceStatus.toUpperCase()}`];
  }
}
