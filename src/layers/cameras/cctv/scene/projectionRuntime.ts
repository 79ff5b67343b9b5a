import {
  Color,
  ColorGeometryInstanceAttribute,
  GeometryInstance,
  Material,
  MaterialAppearance,
  type Matrix4,
  PerInstanceColorAppearance,
  PlaneGeometry,
  PlaneOutlineGeometry,
  Primitive,
  PrimitiveCollection,
} from '@cesium/engine';
import type { CctvSource } from '../cctvSource.ts';
import { type CctvCamera, isVideoFeedType } from '../model/pose.ts';
import {
  createCanvas,
  loadStill,
  PROJECTION_CANVAS_HEIGHT,
  PROJECTION_CANVAS_WIDTH,
  paintProjectionPlaceholder,
  projectionFrameSignature,
} from './framePainting.ts';
import { createLivePlayback, type LivePlayback } from './livePlayback.ts';

const STILL_REFRESH_MS = 10_000;
const TEXTURE_SWAP_INTERVAL_MS = 1000;
const TINT = Color.WHITE.withAlpha(0.95);
const OUTLINE_COLOR = Color.fromCssColorString('#6be8ff').withAlpha(0.55);

export interface ProjectionRuntimeOptions {
  camera: CctvCamera;
  source: CctvSource;
  /** Holds the plane. */
  parent: PrimitiveCollection;
  /** What the placeholder says. */
  readStatus(): string;
  /** The video has failed, and stills have taken its place. */
  onVideoFailure(): void;
}

/** One camera's picture on a plane: its live video, else its latest still, else a placeholder. */
export class ProjectionRuntime {
  readonly #options: ProjectionRuntimeOptions;
  readonly #shapes = new PrimitiveCollection({ show: false });
  readonly #planes: Primitive[];
  readonly #appearance: MaterialAppearance;
  /** Painted in turn: the engine uploads a texture only when it is handed another canvas. */
  readonly #buffers: HTMLCanvasElement[] = [];
  readonly #ending = new AbortController();
  #video: HTMLVideoElement | null = null;
  #playback: LivePlayback | null = null;
  /** A bitmap that waits to be painted. */
  #still: 'none' | 'loading' | ImageBitmap = 'none';
  /** Names what the plane shows, so that the same is never uploaded twice. */
  #shown = '';
  #lastRequestAt = Number.NEGATIVE_INFINITY;
  #lastSwapAt = Number.NEGATIVE_INFINITY;

  constructor(options: ProjectionRuntimeOptions) {
    this.#options = options;
    const { camera, parent } = options;
    this.#appearance = new MaterialAppearance({ material: createMaterial(), flat: true, closed: false });
    const { vertexFormat } = MaterialAppearance.MaterialSupport.TEXTURED;
    const id = `cctv-${camera.id}-plane`;
    const attributes = { color: ColorGeometryInstanceAttribute.fromColor(OUTLINE_COLOR) };
    this.#planes = [
      { geometry: new PlaneGeometry({ vertexFormat }), appearance: this.#appearance },
      { geometry: new PlaneOutlineGeometry(), attributes, appearance: new PerInstanceColorAppearance({ flat: true }) },
    ].map(({ appearance, ...shape }) => {
      const geometryInstances = new GeometryInstance({ id, ...shape });
      return this.#shapes.add(new Primitive({ geometryInstances, appearance, asynchronous: false }));
    });
    parent.add(this.#shapes);

    if (isVideoFeedType(camera.feedType)) this.#startVideo();
    else this.refreshProjectionImage();
  }

  /** Null for stills, also after the video has failed. */
  get video(): HTMLVideoElement | null {
    return this.#video;
  }

  setVisible(visible: boolean): void {
    this.#shapes.show = visible;
  }

  place(matrix: Matrix4): void {
    for (const plane of this.#planes) plane.modelMatrix = matrix;
  }

  /** Asks for a new still now, unless one is on its way. */
  refreshProjectionImage(): void {
    if (this.#video || this.#still === 'loading') return;
    const { source, camera } = this.#options;
    this.#lastRequestAt = Date.now();
    this.#setStill('loading');
    const bucket = Math.floor(this.#lastRequestAt / STILL_REFRESH_MS);
    const { signal } = this.#ending;
    void loadStill(`${source.getFrameUrl(camera, STILL_REFRESH_MS)}&projTs=${bucket}`, signal).then((still) => {
      if (signal.aborted) still?.close();
      else this.#setStill(still ?? 'none');
    });
  }

  /** Before each frame in which the plane is shown. */
  drawProjectionFrame(): void {
    const video = this.#video;
    if (video && video.readyState >= video.HAVE_CURRENT_DATA && video.videoWidth > 0) {
      this.#showVideo(video);
      return;
    }
    const now = Date.now();
    if (typeof this.#still === 'object') this.#showStill(this.#still);
    else if (!/^(still|video)/.test(this.#shown) && now - this.#lastSwapAt >= TEXTURE_SWAP_INTERVAL_MS) {
      const status = this.#options.readStatus();
      this.#paint(`placeholder ${status}`, (ctx) => paintProjectionPlaceholder(ctx, this.#options.camera, status));
    }
    if (this.#still === 'none' && now - this.#lastRequestAt >= STILL_REFRESH_MS) this.refreshProjectionImage();
  }

  destroy(): void {
    this.#playback?.dispose();
    this.#ending.abort();
    this.#setStill('none');
    this.#options.parent.remove(this.#shapes);
    this.#appearance.material.destroy();
    // Gives the pixels back at once; the collector doesn't know how heavy a canvas is.
    for (const buffer of this.#buffers) buffer.width = 0;
  }

  #startVideo(): void {
    const { camera, source, onVideoFailure } = this.#options;
    const video = document.createElement('video');
    this.#video = Object.assign(video, { muted: true, playsInline: true, crossOrigin: 'anonymous', preload: 'auto' });
    this.#playback = createLivePlayback(video, source.getMediaUrl(camera), camera.feedType, {
      onFailure: () => {
        this.#video = null;
        this.#shown = '';
        this.refreshProjectionImage();
        onVideoFailure();
      },
    });
  }

  /** The engine copies each frame by itself, into a texture of the size that the video had at first. */
  #showVideo(video: HTMLVideoElement): void {
    const { videoWidth: width, videoHeight: height } = video;
    if (this.#shown.startsWith('video') && video.width === width && video.height === height) return;
    this.#shown = 'video';
    this.#appearance.material.destroy();
    this.#appearance.material = createMaterial();
    this.#appearance.material.uniforms.image = Object.assign(video, { width, height });
  }

  #showStill(still: ImageBitmap): void {
    const name = `still ${projectionFrameSignature(still)}`;
    this.#paint(name, (ctx) => ctx.drawImage(still, 0, 0, PROJECTION_CANVAS_WIDTH, PROJECTION_CANVAS_HEIGHT));
    this.#setStill('none');
  }

  #setStill(still: 'none' | 'loading' | ImageBitmap): void {
    if (typeof this.#still === 'object') this.#still.close();
    this.#still = still;
  }

  #paint(name: string, paint: (ctx: CanvasRenderingContext2D) => void): void {
    if (name === this.#shown) return;
    this.#shown = name;
    this.#lastSwapAt = Date.now();
    const buffer =
      this.#buffers.length < 2
        ? createCanvas(PROJECTION_CANVAS_WIDTH, PROJECTION_CANVAS_HEIGHT)
        : this.#buffers.shift()!;
    this.#buffers.push(buffer);
    const ctx = buffer.getContext('2d')!;
    ctx.clearRect(0, 0, buffer.width, buffer.height);
    paint(ctx);
    this.#appearance.material.uniforms.image = buffer;
  }
}

const createMaterial = () => Material.fromType(Material.ImageType, { color: TINT });
