import { Cartesian2, Cartesian3, SceneTransforms } from '@cesium/engine';
import { degrees, METRES_PER_DEGREE, radians, wrapLongitude } from '../../../../contract/geo.ts';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import { clamp } from '../../../lib/clamp.ts';
import { element } from '../../../lib/element.ts';
import { cameraPoseSignature } from '../../../overlay/sprites/spritePass.ts';
import { viewBounds } from '../weatherView.ts';
import { sampleWindAt, type WindField, windSpeed } from './windField.ts';
import { windSpeedColor } from './windPalettes.ts';

const PIXELS_PER_PARTICLE = 420;
const TRAIL_HALF_LIFE_S = 0.65;
const WHOLE_GLOBE = { west: -180, south: -89, east: 180, north: 89 };

interface Particle {
  lon: number;
  lat: number;
  /** In seconds. */
  age: number;
  life: number;
}

export interface ParticleFrame {
  readonly field: WindField;
  /** Since the last frame. */
  readonly seconds: number;
  /** Arrows that stand, in place of trails that move. */
  readonly isStill: boolean;
  readonly colorsBySpeed: boolean;
}

/** The flow as particles on a canvas over the globe, for when streamlines can't be built. */
export class WindParticles {
  painted = 0;
  readonly #viewer: GlobeViewer;
  readonly #canvas = element('canvas', { 'data-zlm-wind': '1', 'aria-hidden': 'true' });
  readonly #context = this.#canvas.getContext('2d')!;
  #particles: Particle[] = [];
  #view = WHOLE_GLOBE;
  #drawnView = '';
  #width = 1;
  #height = 1;
  readonly #wind = { u: 0, v: 0 };
  readonly #head = new Cartesian2();
  readonly #tail = new Cartesian2();
  readonly #position = new Cartesian3();
  readonly #toCamera = new Cartesian3();

  constructor(viewer: GlobeViewer) {
    this.#viewer = viewer;
    this.#canvas.style.cssText = 'position:absolute;inset:0;width:100%;height:100%;pointer-events:none;z-index:1';
    viewer.container.append(this.#canvas);
  }

  get count(): number {
    return this.#particles.length;
  }

  /** Whether the camera or the window has changed since the last frame. */
  get isOutdated(): boolean {
    return this.#drawnView !== this.#currentView();
  }

  draw(frame: ParticleFrame): void {
    const context = this.#context;
    const isNewView = this.isOutdated;
    if (isNewView) this.#adoptView();
    context.globalCompositeOperation = 'destination-out';
    context.globalAlpha = frame.isStill ? 1 : 1 - 0.5 ** (frame.seconds / TRAIL_HALF_LIFE_S);
    context.fillRect(0, 0, this.#width, this.#height);
    context.globalCompositeOperation = 'source-over';

    // The higher the camera, the faster the particles, so that they cross the screen at about the same pace.
    const degreesPerMetre =
      clamp(this.#viewer.camera.positionCartographic.height / 400, 0.002, 4000) / METRES_PER_DEGREE;
    this.painted = 0;
    for (const particle of this.#particles) {
      if (isNewView && !this.#project(particle.lon, particle.lat, this.#head)) this.#respawn(particle);
      this.#advance(particle, frame, degreesPerMetre);
    }
  }

  destroy(): void {
    this.#canvas.remove();
  }

  #currentView(): string {
    const { camera, canvas } = this.#viewer;
    return `${cameraPoseSignature(camera)} ${canvas.clientWidth} ${canvas.clientHeight} ${devicePixelRatio}`;
  }

  #adoptView(): void {
    const [width, height] = [this.#viewer.canvas.clientWidth || 1, this.#viewer.canvas.clientHeight || 1];
    const ratio = Math.min(2, devicePixelRatio);
    [this.#width, this.#height, this.#drawnView] = [width, height, this.#currentView()];
    // Setting the size also wipes the canvas.
    Object.assign(this.#canvas, { width: Math.ceil(width * ratio), height: Math.ceil(height * ratio) });
    this.#context.scale(ratio, ratio);
    const { west, south, east, north } = viewBounds(this.#viewer) ?? WHOLE_GLOBE;
    this.#view = {
      west,
      east: east < west ? east + 360 : east,
      south: Math.max(-89, south),
      north: Math.min(89, north),
    };
    const count = clamp(Math.floor((width * height) / PIXELS_PER_PARTICLE), 200, width < 600 ? 1000 : 3000);
    if (count !== this.count)
      this.#particles = Array.from({ length: count }, () => this.#respawn({ lon: 0, lat: 0, age: 0, life: 0 }));
  }

  #advance(
    particle: Particle,
    { field, seconds, isStill, colorsBySpeed }: ParticleFrame,
    degreesPerMetre: number,
  ): void {
    const { u, v } = sampleWindAt(field, particle.lon, particle.lat, this.#wind);
    const eastward = (u * degreesPerMetre) / Math.cos(radians(particle.lat));
    const northward = v * degreesPerMetre;
    const step = isStill ? 0 : Math.min(0.1, seconds);
    particle.lon = wrapLongitude(particle.lon + eastward * step);
    particle.lat = clamp(particle.lat + northward * step, -89, 89);
    particle.age += step;
    const { lon, lat, age, life } = particle;
    const headVisibility = this.#project(lon, lat, this.#head);
    if (age > life || !headVisibility) return void this.#respawn(particle);

    const tailSeconds = isStill ? 3 : 2;
    const tailVisibility = this.#project(
      lon - eastward * tailSeconds,
      clamp(lat - northward * tailSeconds, -89, 89),
      this.#tail,
    );
    const strength = Math.min(headVisibility, tailVisibility) * Math.min(1, age / 0.8, (life - age) / 1.2);
    if (strength <= 0 || Cartesian2.distance(this.#head, this.#tail) > Math.min(80, 0.08 * this.#width)) return;
    this.#paint(strength, colorsBySpeed ? windSpeedColor(windSpeed(u, v)) : '#9ddce4', isStill);
    this.painted++;
  }

  #paint(strength: number, color: string, hasArrowhead: boolean): void {
    const dx = this.#head.x - this.#tail.x;
    const dy = this.#head.y - this.#tail.y;
    const length = Math.hypot(dx, dy);
    this.#setPen(1, 0.55 * strength, color);
    this.#strokeToHead(dx, dy);
    if (length <= 0.6) return;
    this.#setPen(1.35, 0.9 * strength, '#d6f4f5');
    this.#strokeToHead(0.28 * dx, 0.28 * dy);
    if (!hasArrowhead || length <= 2) return;
    this.#strokeToHead((3 * dx + 2 * dy) / length, (3 * dy - 2 * dx) / length);
    this.#strokeToHead((3 * dx - 2 * dy) / length, (3 * dy + 2 * dx) / length);
  }

  #setPen(width: number, alpha: number, color: string): void {
    this.#context.lineWidth = width;
    this.#context.globalAlpha = alpha;
    this.#context.strokeStyle = color;
  }

  #strokeToHead(dx: number, dy: number): void {
    const { x, y } = this.#head;
    this.#context.beginPath();
    this.#context.moveTo(x - dx, y - dy);
    this.#context.lineTo(x, y);
    this.#context.stroke();
  }

  /** How well the place can be seen: 0 off the canvas and at the horizon, 1 from about 17° above it. */
  #project(lon: number, lat: number, point: Cartesian2): number {
    const { scene, camera } = this.#viewer;
    const position = Cartesian3.fromDegrees(lon, lat, 0, scene.ellipsoid, this.#position);
    const toCamera = Cartesian3.subtract(camera.positionWC, position, this.#toCamera);
    const facing =
      Cartesian3.dot(position, toCamera) / (Cartesian3.magnitude(position) * Cartesian3.magnitude(toCamera));
    if (!(facing > 0) || !SceneTransforms.worldToWindowCoordinates(scene, position, point)) return 0;
    return point.x >= 0 && point.x <= this.#width && point.y >= 0 && point.y <= this.#height
      ? Math.min(1, facing / 0.3)
      : 0;
  }

  /** Anywhere in view, evenly by area. */
  #respawn(particle: Particle): Particle {
    const { west, south, east, north } = this.#view;
    for (let tries = 0; tries < 6; tries++) {
      particle.lon = wrapLongitude(between(west, east));
      particle.lat = degrees(Math.asin(between(Math.sin(radians(south)), Math.sin(radians(north)))));
      if (this.#project(particle.lon, particle.lat, this.#head)) break;
    }
    particle.age = between(1, 8);
    particle.life = between(8, 12);
    return particle;
  }
}

const between = (min: number, max: number) => min + Math.random() * (max - min);
