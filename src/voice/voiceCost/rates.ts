/** What the service charges, in US dollars per million tokens. */
import { VOICE_MODELS, type VoiceTier } from '../../../contract/voice.ts';
import type { Usage } from '../realtime/protocol.ts';

interface Rates {
  readonly textInput: number;
  readonly textCachedInput: number;
  readonly textOutput: number;
  readonly audioInput: number;
  readonly audioCachedInput: number;
  readonly audioOutput: number;
  readonly imageInput?: number;
  readonly imageCachedInput?: number;
}

// biome-ignore format: a table
const TIER_RATES: Readonly<Record<VoiceTier, Rates>> = {
  standard: { textInput: 4, textCachedInput: 0.4, textOutput: 24, audioInput: 32, audioCachedInput: 0.4, audioOutput: 64, imageInput: 5, imageCachedInput: 0.5 },
  mini: { textInput: 0.6, textCachedInput: 0.06, textOutput: 2.4, audioInput: 10, audioCachedInput: 0.3, audioOutput: 20, imageInput: 0.8, imageCachedInput: 0.08 },
};

/** Any other model counts as the dearest of them, so that the cap still protects. */
const TRANSCRIBE_RATES = {
  'gpt-4o-mini-transcribe': captionRates(1.25, 3, 5),
  'gpt-4o-transcribe': captionRates(2.5, 6, 10),
};
const TRANSCRIBE_USD_PER_SECOND = 0.006 / 60;

/** A model that we don't know is billed like the most expensive one, so that the cap still protects. */
export function voiceModelById(modelId: string) {
  const id = modelId.trim();
  const tier: VoiceTier = id === VOICE_MODELS.mini ? 'mini' : 'standard';
  return { id, tier, rates: TIER_RATES[tier], recognized: id === VOICE_MODELS[tier] };
}

export function usageCostUsd(usage: Usage, rates: Rates): number {
  const { textIn, audioIn, imageIn, textCached, audioCached, imageCached, textOut, audioOut } = usageBreakdown(usage);
  const text = textIn * rates.textInput + textCached * rates.textCachedInput + textOut * rates.textOutput;
  const audio = audioIn * rates.audioInput + audioCached * rates.audioCachedInput + audioOut * rates.audioOutput;
  const image = imageIn * (rates.imageInput ?? 0) + imageCached * (rates.imageCachedInput ?? 0);
  return (text + audio + image) / 1e6;
}

export function transcriptionCostUsd(usage: Usage, model: string | null): number {
  if (usage.type === 'duration') return count(usage.seconds) * TRANSCRIBE_USD_PER_SECOND;
  const known = Object.entries(TRANSCRIBE_RATES).find(([id]) => id === model?.trim())?.[1];
  return usageCostUsd(usage, known ?? TRANSCRIBE_RATES['gpt-4o-transcribe']);
}

/** Cached tokens are counted inside the input. Whatever the details leave unexplained is billed as audio. */
function usageBreakdown({ input_token_details: input = {}, output_token_details: output = {}, ...totals }: Usage) {
  const cached = input.cached_tokens_details;
  const textCached = count(cached?.text_tokens);
  const imageCached = count(cached?.image_tokens);
  const audioCached = cached
    ? count(cached.audio_tokens)
    : Math.min(count(input.cached_tokens), count(input.audio_tokens));
  const textIn = count(count(input.text_tokens) - textCached);
  const imageIn = count(count(input.image_tokens) - imageCached);
  const explained = textIn + imageIn + textCached + audioCached + imageCached;
  const audioIn = Math.max(0, count(input.audio_tokens) - audioCached, count(totals.input_tokens) - explained);
  const textOut = count(output.text_tokens);
  const audioOut = Math.max(count(output.audio_tokens), count(totals.output_tokens) - textOut);
  return { textIn, audioIn, imageIn, textCached, audioCached, imageCached, textOut, audioOut };
}

export function formatUsd(amount: number): string {
  return `~$${(count(amount) > 0 ? Math.max(amount, 0.01) : 0).toFixed(2)}`;
}

/** Anything but a positive number counts as 0. */
export function count(value: number | undefined): number {
  return value !== undefined && Number.isFinite(value) && value > 0 ? value : 0;
}

function captionRates(textInput: number, audioInput: number, textOutput: number): Rates {
  return {
    textInput,
    textCachedInput: textInput,
    textOutput,
    audioInput,
    audioCachedInput: audioInput,
    audioOutput: textOutput,
  };
}
