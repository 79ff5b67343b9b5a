import type { GlobeViewer } from '../engine/globeViewer.ts';
import { listenToScene } from '../engine/sceneEvents.ts';
import { clamp } from '../lib/clamp.ts';
import { element } from '../lib/element.ts';
import { Lifetime } from '../lib/lifetime.ts';
import { smoothstep } from '../lib/smoothstep.ts';
import { getKeyholeGeometry, setKeyholeShaded } from '../overlay/keyhole.ts';

const SCOPE_FEATHER_RATIO_DEFAULT = 0.11;
const SCOPE_MASK_COLOR = '5, 5, 8';
/** From far out a little of the sky shows through. */
const SCOPE_TERMINUS_OPACITY = 0.94;
const SCOPE_FULL_OPACITY_ALTITUDE_M = 7_000_000;
const SCOPE_TERMINUS_ALTITUDE_M = 10_000_000;
const SCOPE_OPACITY_STEP = 0.005;
const SCOPE_REFRESH_INTERVAL_MS = 120;
const MAX_BACKING_SCALE = 2;

/** In steps, so that a camera flight redraws the mask a dozen times at most. */
export function scopeOpacity(heightM: number, override: number | null = null): number {
  const span = SCOPE_TERMINUS_ALTITUDE_M - SCOPE_FULL_OPACITY_ALTITUDE_M;
  const nearness = Number.isFinite(heightM) ? clamp((SCOPE_TERMINUS_ALTITUDE_M - heightM) / span, 0, 1) : 0;
  const eased = smoothstep(nearness);
  const opacity = override ?? SCOPE_TERMINUS_OPACITY + (1 - SCOPE_TERMINUS_OPACITY) * eased;
  return Number((Math.round(opacity / SCOPE_OPACITY_STEP) * SCOPE_OPACITY_STEP).toFixed(3));
}

/** Darkens everything outside the keyhole, so that the globe is seen as through a scope. */
export class ScopeMask {
  #enabled = true;
  #feather = SCOPE_FEATHER_RATIO_DEFAULT;
  #override: number | null = null;
  #opacity = SCOPE_TERMINUS_OPACITY;
  #mounted: { viewer: GlobeViewer; canvas: HTMLCanvasElement; lifetime: Lifetime } | null = null;

  initScopeMask(viewer: GlobeViewer): void {
    if (this.#mounted) return;
    const canvas = element('canvas', { id: 'scope-mask', 'aria-hidden': 'true' });
    const lifetime = new Lifetime();
    this.#mounted = { viewer, canvas, lifetime };
    viewer.container.append(canvas);
    lifetime.add(() => canvas.remove());
    lifetime.add(() => setKeyholeShaded(false));

    const sizes = new ResizeObserver(() => this.#redraw());
    sizes.observe(viewer.container);
    lifetime.add(() => sizes.disconnect());
    this.#watchPixelRatio(lifetime);

    const refresh = () => this.#enabled && this.#readOpacity() !== this.#opacity && this.#redraw();
    let refreshedAt = Number.NEGATIVE_INFINITY;
    lifetime.add(listenToScene(viewer.camera.moveEnd, 'Scope mask', refresh));
    lifetime.add(
      listenToScene(viewer.scene.preRender, 'Scope mask', () => {
        if (performance.now() - refreshedAt < SCOPE_REFRESH_INTERVAL_MS) return;
        refreshedAt = performance.now();
        refresh();
      }),
    );
    this.#redraw();
  }

  /** The settings stay. */
  destroyScopeMask(): void {
    this.#mounted?.lifetime.destroy();
    this.#mounted = null;
  }

  isScopeMaskEnabled(): boolean {
    return this.#enabled;
  }

  setScopeMaskEnabled(enabled: boolean): void {
    this.#enabled = enabled;
    this.#redraw();
  }

  /** The width of the soft edge, in keyhole radii. */
  getScopeMaskFeather(): number {
    return this.#feather;
  }

  setScopeMaskFeather(feather: number): void {
    this.#feather = clamp(feather || 0, 0, 1);
    this.#redraw();
  }

  /** A fixed opacity; null while it follows the camera's height. */
  getScopeTerminusOverride(): number | null {
    return this.#override;
  }

  setScopeTerminusOverride(opacity: number | null): void {
    this.#override = Number.isFinite(opacity) ? clamp(opacity!, SCOPE_TERMINUS_OPACITY, 1) : null;
    this.#redraw();
  }

  /** A window that moves to another screen keeps its size, but needs other pixels. */
  #watchPixelRatio(lifetime: Lifetime): void {
    const changed = () => {
      this.#watchPixelRatio(lifetime);
      this.#redraw();
    };
    lifetime.listen(matchMedia(`(resolution: ${devicePixelRatio}dppx)`), 'change', changed, { once: true });
  }

  #readOpacity(): number {
    return scopeOpacity(this.#mounted?.viewer.camera.positionCartographic?.height ?? Number.NaN, this.#override);
  }

  #redraw(): void {
    if (!this.#mounted) return;
    const { viewer, canvas } = this.#mounted;
    const { clientWidth: width, clientHeight: height } = viewer.container;
    const ctx = canvas.getContext('2d');
    canvas.hidden = !this.#enabled;
    setKeyholeShaded(canvas.checkVisibility()); // small pages hide it
    this.#opacity = this.#readOpacity();
    if (!this.#enabled || !ctx || !(width > 0 && height > 0)) return;

    const scale = Math.min(MAX_BACKING_SCALE, devicePixelRatio || 1);
    canvas.width = Math.round(width * scale); // which clears it
    canvas.height = Math.round(height * scale);
    ctx.scale(scale, scale);
    const { centerX, centerY, radius } = getKeyholeGeometry(width, height);
    const inner = radius * (1 - this.#feather / 2);
    const outer = radius * (1 + this.#feather / 2);
    const dark = `rgba(${SCOPE_MASK_COLOR}, ${this.#opacity})`;
    ctx.rect(0, 0, width, height);
    if (outer - inner < 1) {
      ctx.moveTo(centerX + inner, centerY);
      ctx.arc(centerX, centerY, inner, 0, 2 * Math.PI);
      ctx.fillStyle = dark;
    } else {
      const edge = ctx.createRadialGradient(centerX, centerY, inner, centerX, centerY, outer);
      edge.addColorStop(0, `rgba(${SCOPE_MASK_COLOR}, 0)`);
      edge.addColorStop(1, dark);
      ctx.fillStyle = edge;
    }
    ctx.fill('evenodd');
  }
}
