import { roundWithin } from '../../data/links/shareHash.ts';
import { showRow, showSlider, showToggle } from '../controls/widgets.ts';
import type { VisualEffects } from '../visualEffects.ts';
import type { Outcome, ShareChannel } from './shareChannel.ts';

export interface PostEffectState {
  enabled: boolean;
  /** Bloom runs to 200, sharpening to 100. */
  intensityPct: number;
}

/** From a tool, so anything may stand in it. */
export type PostEffectRequest = { enabled?: unknown; intensityPct?: unknown };

/** From a link, a scene or a preset. A field of the wrong type is skipped. */
export type PostEffectValues = { enabled?: boolean; intensity?: number };

/** Bloom and sharpening, with their switches and sliders. */
export class PostSettings {
  readonly #effects: VisualEffects;
  readonly #share: ShareChannel;

  constructor(effects: VisualEffects, share: ShareChannel) {
    this.#effects = effects;
    this.#share = share;
  }

  get bloom(): PostEffectState {
    return { enabled: this.#effects.bloomEnabled, intensityPct: this.#effects.bloomIntensity };
  }

  get sharpen(): PostEffectState {
    return { enabled: this.#effects.sharpenEnabled, intensityPct: Math.round(this.#effects.sharpenIntensity * 100) };
  }

  /** An intensity alone doesn't switch it on. */
  setBloom(request: PostEffectRequest = {}): Outcome<{ bloom: PostEffectState }> {
    return { ...this.#request('bloom', request, (values) => this.applyBloom(values)), bloom: this.bloom };
  }

  setSharpen(request: PostEffectRequest = {}): Outcome<{ sharpen: PostEffectState }> {
    return { ...this.#request('sharpen', request, (values) => this.applySharpen(values)), sharpen: this.sharpen };
  }

  applyBloom({ enabled, intensity }: PostEffectValues): void {
    if (typeof intensity === 'number') this.#effects.applyBloomIntensity(intensity);
    if (typeof enabled === 'boolean') this.#effects.setBloomEnabled(enabled);
    show('bloom', this.bloom);
  }

  applySharpen({ enabled, intensity }: PostEffectValues): void {
    if (Number.isFinite(intensity)) this.#effects.applySharpenIntensity(roundWithin(intensity!, 0, 100) / 100);
    if (typeof enabled === 'boolean') this.#effects.setSharpenEnabled(enabled);
    show('sharpen', this.sharpen);
  }

  #request(name: string, { enabled, intensityPct }: PostEffectRequest, apply: (values: PostEffectValues) => void) {
    if (enabled !== undefined && typeof enabled !== 'boolean') {
      return { ok: false, error: `Invalid ${name} enabled value: ${enabled}` };
    }
    if (intensityPct !== undefined && !Number.isFinite(intensityPct)) {
      return { ok: false, error: `Invalid ${name} intensity: ${intensityPct}` };
    }
    if (enabled === undefined && intensityPct === undefined) return { ok: true };
    this.#share.claim();
    apply({ enabled, intensity: intensityPct as number | undefined });
    this.#share.publish();
    return { ok: true };
  }
}

function show(name: string, { enabled, intensityPct }: PostEffectState): void {
  showToggle(`${name}-toggle`, enabled);
  showRow(`${name}-slider-row`, enabled);
  showSlider(`${name}-intensity-slider`, intensityPct);
}
