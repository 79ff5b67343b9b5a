import { PostProcessStage } from '@cesium/engine';
import { governorRequestRender, holdContinuousRender, releaseContinuousRender } from '../app/renderGovernor.ts';
import type { GlobeViewer } from '../engine/globeViewer.ts';
import { smoothstep } from '../lib/smoothstep.ts';
import { styleStageName } from '../overlay/styleLens.ts';
import { bloomFraction, clampBloomIntensity, DEFAULT_BLOOM_INTENSITY } from './bloomScale.ts';
import { POST_STYLES, SHARPEN_SHADER } from './postStyles.ts';

const STYLE_FADE_MS = 500;
const HOLD = 'style-anim';
const DAY_S = 86_400;
/** A stage this weak is switched off, and costs nothing. */
const MIN_INTENSITY = 0.001;
/** Up to this share of the scale the engine's bloom stays off. */
const MIN_BLOOM_FRACTION = 0.06;
const RESTING_BLOOM = { glowOnly: false, contrast: 256, brightness: -0.35, delta: 0.25, sigma: 0.35, stepSize: 1 };

export interface StyleStage {
  enabled: boolean;
  readonly uniforms: { intensity: number; time?: number } & Record<string, number>;
}

export interface StyleFade {
  readonly start: number;
  readonly from: number;
  readonly to: number;
}

export interface VisualEffectsOptions {
  viewer: { readonly scene: Pick<GlobeViewer['scene'], 'postProcessStages'> };
  requestRender?: (reason: string) => void;
  holdRender?: (name: string) => void;
  releaseRender?: (name: string) => void;
  requestFrame?: (callback: () => void) => number;
  cancelFrame?: (id: number) => void;
  /** Monotonic milliseconds, for the fades. */
  now?: () => number;
  /** Milliseconds since 1970, for the shaders' clock. */
  wallNow?: () => number;
}

/**
 * Owns the post-process stages: one for each style, the engine's bloom, and sharpening. Frames are drawn continuously
 * only during a fade or under an animated style. The engine compiles a stage's shader when it is first enabled.
 */
export class VisualEffects {
  readonly stages = new Map<string, StyleStage>();
  readonly transitions = new Map<string, StyleFade>();
  bloomEnabled = false;
  bloomIntensity = DEFAULT_BLOOM_INTENSITY;
  sharpenEnabled = false;
  /** 0 to 1. */
  sharpenIntensity = 0.49;

  readonly #options: Required<VisualEffectsOptions>;
  readonly #startTime: number;
  readonly #ownStages: PostProcessStage[] = [];
  #sharpenStage: PostProcessStage | null = null;
  #maySharpen = false;
  #previousBloom: { enabled: boolean; uniforms: Record<string, unknown> } | null = null;
  #frameId: number | null = null;
  #stopped = false;

  constructor(options: VisualEffectsOptions) {
    this.#options = {
      requestRender: governorRequestRender,
      holdRender: holdContinuousRender,
      releaseRender: releaseContinuousRender,
      requestFrame: (callback) => requestAnimationFrame(callback),
      cancelFrame: (id) => cancelAnimationFrame(id),
      now: () => performance.now(),
      wallNow: Date.now,
      ...options,
    };
    this.#startTime = this.#options.wallNow();
  }

  initStyles(): void {
    if (this.#stopped || this.stages.size > 0) return;
    for (const { name, uniforms: parameters, fragmentShader } of Object.values(POST_STYLES)) {
      const uniforms: Record<string, number> = { intensity: 0 };
      if (/uniform\s+float\s+time\b/.test(fragmentShader)) uniforms.time = 0;
      for (const [key, parameter] of Object.entries(parameters)) uniforms[key] = parameter.default;
      this.stages.set(name, this.#addStage(name, fragmentShader, uniforms));
    }
  }

  /** Takes over the engine's bloom and adds the sharpen stage, which runs after the styles. */
  initPostProcess(sharpenIntensity = this.sharpenIntensity): void {
    if (this.#stopped || this.#sharpenStage) return;
    const bloom = this.#bloom;
    const uniforms = Object.fromEntries(Object.keys(RESTING_BLOOM).map((key) => [key, bloom.uniforms[key]]));
    this.#previousBloom = { enabled: bloom.enabled, uniforms };
    bloom.enabled = false;
    Object.assign(bloom.uniforms, RESTING_BLOOM);
    this.#sharpenStage = this.#addStage('sharpen', SHARPEN_SHADER, { amount: 1.3 });
    this.applySharpenIntensity(sharpenIntensity);
  }

  setStageIntensity(stage: StyleStage | undefined, value: number): void {
    if (this.#stopped || !stage) return;
    stage.uniforms.intensity = value;
    stage.enabled = value > MIN_INTENSITY;
    if (stage.enabled && stage.uniforms.time !== undefined) this.startAnimationLoop();
    this.#options.requestRender('style-stage');
  }

  startTransition(styleId: string, from: number, to: number): void {
    if (this.#stopped) return;
    this.transitions.set(styleId, { start: this.#options.now(), from, to });
    this.startAnimationLoop();
  }

  startAnimationLoop(): void {
    if (!this.#stopped) this.#frameId ??= this.#options.requestFrame(this.#animate);
  }

  /** The values that the sliders of a style show; null for a style without a stage. */
  readStyleParams(styleId: string): Record<string, number> | null {
    const stage = this.stages.get(styleId);
    if (!stage) return null;
    return Object.fromEntries(Object.keys(POST_STYLES[styleId]!.uniforms).map((name) => [name, stage.uniforms[name]!]));
  }

  /** Names that the style doesn't define, and values that are no numbers, are ignored. */
  writeStyleParams(styleId: string, values: Readonly<Record<string, unknown>>, reason = 'style-param'): void {
    const stage = this.stages.get(styleId);
    if (!stage) return;
    for (const name of Object.keys(POST_STYLES[styleId]!.uniforms)) {
      if (Number.isFinite(values[name])) stage.uniforms[name] = values[name] as number;
    }
    this.#options.requestRender(reason);
  }

  applyBloomIntensity(value: number): void {
    if (this.#stopped) return;
    this.bloomIntensity = clampBloomIntensity(value);
    this.#options.requestRender('bloom');
    if (!this.#previousBloom) return;
    const share = Math.max(0, (bloomFraction(this.bloomIntensity) - MIN_BLOOM_FRACTION) / (1 - MIN_BLOOM_FRACTION));
    const eased = smoothstep(share);
    Object.assign(this.#bloom.uniforms, {
      contrast: 255 - 168 * eased,
      brightness: -0.5 + 0.36 * eased,
      sigma: 0.28 + 6.3 * eased,
      delta: 0.2 + 2.25 * eased,
      stepSize: 1 + 1.25 * eased,
    });
    this.#syncBloomEnabled();
  }

  setBloomEnabled(enabled: boolean): void {
    if (this.#stopped) return;
    this.bloomEnabled = enabled;
    this.#syncBloomEnabled();
    this.#options.requestRender('bloom');
  }

  applySharpenIntensity(fraction: number): void {
    if (this.#stopped) return;
    this.sharpenIntensity = fraction;
    if (this.#sharpenStage) this.#sharpenStage.uniforms.amount = 0.1 + 2 * fraction;
    this.#options.requestRender('sharpen');
  }

  setSharpenEnabled(enabled: boolean): void {
    if (this.#stopped) return;
    this.sharpenEnabled = enabled;
    this.#syncSharpenEnabled();
  }

  /** Until this is called nothing is sharpened, whatever the switch says: it would delay the first view of the map. */
  startSharpening(): void {
    this.#maySharpen = true;
    if (!this.#stopped) this.#syncSharpenEnabled();
  }

  /** Ends all animation for good. The picture stays as it is. */
  stop(): void {
    if (this.#stopped) return;
    this.#stopped = true;
    if (this.#frameId !== null) this.#options.cancelFrame(this.#frameId);
    this.#frameId = null;
    this.#options.releaseRender(HOLD);
    this.transitions.clear();
  }

  destroy(): void {
    this.stop();
    for (const stage of this.#ownStages.splice(0)) this.#options.viewer.scene.postProcessStages.remove(stage);
    if (!this.#previousBloom) return;
    Object.assign(this.#bloom.uniforms, this.#previousBloom.uniforms);
    this.#bloom.enabled = this.#previousBloom.enabled;
    this.#previousBloom = null;
  }

  get #bloom() {
    return this.#options.viewer.scene.postProcessStages.bloom;
  }

  #addStage(id: string, fragmentShader: string, uniforms: Record<string, number>): PostProcessStage {
    const stage = new PostProcessStage({ name: styleStageName(id), fragmentShader, uniforms });
    stage.enabled = false;
    this.#options.viewer.scene.postProcessStages.add(stage);
    this.#ownStages.push(stage);
    return stage;
  }

  #syncSharpenEnabled(): void {
    if (this.#sharpenStage) this.#sharpenStage.enabled = this.sharpenEnabled && this.#maySharpen;
    this.#options.requestRender('sharpen');
  }

  #syncBloomEnabled(): void {
    if (!this.#previousBloom) return;
    this.#bloom.enabled = this.bloomEnabled && bloomFraction(this.bloomIntensity) > MIN_BLOOM_FRACTION;
  }

  readonly #animate = (): void => {
    const { now, wallNow, holdRender, releaseRender, requestFrame } = this.#options;
    if (this.#stopped) return;
    for (const [styleId, { start, from, to }] of this.transitions) {
      const progress = Math.min((now() - start) / STYLE_FADE_MS, 1);
      const eased = progress < 0.5 ? 2 * progress ** 2 : 1 - (2 - 2 * progress) ** 2 / 2;
      this.setStageIntensity(this.stages.get(styleId), progress === 1 ? to : from + (to - from) * eased);
      if (progress === 1) this.transitions.delete(styleId);
    }
    let isMoving = this.transitions.size > 0;
    for (const { enabled, uniforms } of this.stages.values()) {
      if (!enabled || uniforms.time === undefined) continue;
      // The shaders' numbers are too short to tell the frames of a later day apart.
      uniforms.time = ((wallNow() - this.#startTime) / 1000) % DAY_S;
      isMoving = true;
    }
    (isMoving ? holdRender : releaseRender)(HOLD);
    this.#frameId = isMoving ? requestFrame(this.#animate) : null;
  };
}
