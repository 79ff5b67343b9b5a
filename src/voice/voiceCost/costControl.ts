import { normalizeVoiceTier, VOICE_MODELS, type VoiceTier } from '../../../contract/voice.ts';
import { readVoiceCloudAuth, type VoiceCloudAuthMode } from '../../app/keys/voiceCloudAuth.ts';
import type { SafeStorage } from '../../lib/storage.ts';
import type { VoiceCredential } from '../realtime/backend.ts';
import type { Usage } from '../realtime/protocol.ts';
import type { VoiceParts } from '../voiceController.ts';
import {
  type CostLimits,
  formatLimit,
  type GivenCostLimits,
  normalizeCostLimits,
  readStoredCostLimits,
  writeStoredCostLimits,
} from './costLimits.ts';
import { type CostState, CostTracker } from './costTracker.ts';
import { count, transcriptionCostUsd, usageCostUsd } from './rates.ts';

const VOICE_TIER_STORAGE_KEY = 'zelmora.voiceCost.tier';

type Voice = VoiceParts<'ui' | 'connection' | 'diagnostics' | 'status' | 'isActive' | 'setStatus' | 'stop' | 'notify'>;

const noUsage = () => ({ responses: 0, input: 0, output: 0, captions: 0 });

/** Prices what the service reports, warns once, and ends the session at the cap. */
export class VoiceCostControl {
  costTracker: CostTracker;
  /** Holds until the next start. */
  costCapStopped = false;
  readonly #voice: Voice;
  readonly #storage: SafeStorage;
  /** Choices that storage refused: they hold until the page closes, or a lowered cap would be ignored. */
  readonly #unstored: { tier?: VoiceTier; limits?: CostLimits } = {};
  #authMode: VoiceCloudAuthMode = readVoiceCloudAuth();
  /** With a ChatGPT sign-in there are no prices, only counts. */
  #oauthUsage = noUsage();
  #transcribeModel: string | null = null;

  constructor(voice: Voice, storage: SafeStorage) {
    this.#voice = voice;
    this.#storage = storage;
    this.costTracker = this.#newTracker();
  }

  /** For the next session. */
  get voiceTier(): VoiceTier {
    return this.#unstored.tier ?? normalizeVoiceTier(this.#storage.read(VOICE_TIER_STORAGE_KEY));
  }

  get voiceLimits(): CostLimits {
    return this.#unstored.limits ?? readStoredCostLimits(this.#storage);
  }

  setVoiceTier(name: string): VoiceTier {
    const tier = normalizeVoiceTier(name);
    this.#unstored.tier = this.#storage.write(VOICE_TIER_STORAGE_KEY, tier) ? undefined : tier;
    this.#applyChoice();
    if (this.#voice.isActive()) this.#voice.setStatus(this.#voice.status, `${tier.toUpperCase()} applies next session`);
    return tier;
  }

  toggleVoiceTier(): VoiceTier {
    return this.setVoiceTier(otherTier(this.voiceTier));
  }

  setVoiceCostLimits(given: GivenCostLimits): CostLimits {
    const limits = normalizeCostLimits(given);
    this.#unstored.limits = writeStoredCostLimits(this.#storage, limits) ? undefined : limits;
    this.#applyChoice();
    return limits;
  }

  /** Returns what to ask the server for. */
  prepareSession(): { tier: VoiceTier; authMode: VoiceCloudAuthMode } {
    this.#authMode = readVoiceCloudAuth();
    this.#oauthUsage = noUsage();
    this.costCapStopped = false;
    this.costTracker = this.#newTracker();
    this.syncCostUi();
    return { tier: this.costTracker.model.tier, authMode: this.#authMode };
  }

  bindServedModels({ model, transcribeModel }: VoiceCredential): CostState {
    this.costTracker = this.#newTracker(model || this.costTracker.model.id);
    this.#transcribeModel = transcribeModel;
    const state = this.costTracker.state();
    if (!state.ratesRecognized) {
      console.warn(
        `[ZLM voice] unrecognised Realtime model "${state.modelId}" — billing this session at the most expensive known rates. Update the rate table in src/voice/voiceCost.`,
      );
    }
    this.syncCostUi();
    return state;
  }

  recordUsage(usage: Usage | null | undefined): void {
    if (!usage) return;
    this.#oauthUsage.responses++;
    this.#oauthUsage.input += count(usage.input_tokens);
    this.#oauthUsage.output += count(usage.output_tokens);
    this.#charge(usageCostUsd(usage, this.costTracker.model.rates));
  }

  recordTranscriptionUsage(usage: Usage | undefined): void {
    if (!usage) return;
    this.#oauthUsage.captions++;
    this.#charge(transcriptionCostUsd(usage, this.#transcribeModel));
  }

  markIncomplete(): void {
    this.costTracker.markIncomplete();
    this.syncCostUi();
  }

  syncCostUi(): void {
    const { ui } = this.#voice;
    const state = this.costTracker.state();
    const tier = this.voiceTier;
    const nextModel = VOICE_MODELS[tier];
    ui.showTier(
      tier,
      this.#voice.isActive() && state.modelId !== nextModel
        ? `Next session: ${nextModel} — this session stays on ${state.modelId}`
        : `Voice model: ${nextModel} — click to switch to ${otherTier(tier)}; applies next session`,
    );
    ui.showCost(this.#authMode === 'oauth' ? describeCounts(this.#oauthUsage, state) : describeCost(state));
  }

  #newTracker(modelId: string = VOICE_MODELS[this.voiceTier]): CostTracker {
    return new CostTracker(modelId, this.voiceLimits);
  }

  /** A running session keeps its own model and limits. */
  #applyChoice(): void {
    if (!this.#voice.isActive() && !this.#voice.connection.pc) this.costTracker = this.#newTracker();
    this.syncCostUi();
  }

  #charge(amountUsd: number): void {
    const { diagnostics } = this.#voice;
    const state = this.#authMode === 'oauth' ? null : this.costTracker.recordUsd(amountUsd);
    this.syncCostUi();
    if (!state) return;
    const { display, tier, modelId, responses, level, capUsd } = state;
    const costUsd = Number(state.totalUsd.toFixed(6));
    if (state.warnCrossed) {
      console.warn(
        `[ZLM voice] session cost ${display} crossed the ${formatLimit(state.warnUsd)} warning threshold (model ${modelId}); hard cap ${formatLimit(capUsd)}.`,
      );
      const end = Number.isFinite(capUsd) ? ` It ends at ${dollars(capUsd)}.` : '';
      if (!state.capCrossed) this.#voice.notify(`The voice call has cost about ${dollars(state.totalUsd)}.${end}`);
    }
    diagnostics.debugLog('voice.cost', { costUsd, tier, modelId, responses, level });
    if (!state.capCrossed) return;
    this.costCapStopped = true;
    console.warn(
      `[ZLM voice] session cost ${display} reached the ${formatLimit(capUsd)} cap — ending the voice session.`,
    );
    diagnostics.debugLog('voice.cost.cap', { costUsd, capUsd, tier, modelId });
    this.#voice.stop({ preserveStatus: true });
    this.#voice.setStatus('idle', `Session ended — cost cap ${display}`);
    this.#voice.notify(`The voice call has ended: it has cost ${dollars(state.totalUsd)}.`);
    this.syncCostUi();
  }
}

const dollars = (amount: number) => `$${amount.toFixed(2)}`;

const otherTier = (tier: VoiceTier): VoiceTier => (tier === 'mini' ? 'standard' : 'mini');

function describeCost({ display, level, modelId, responses, warnUsd, capUsd, note }: CostState) {
  const title = `Estimated session cost on ${modelId} — ${responses} response(s). Warns at ${formatLimit(warnUsd)}, ends the session at ${formatLimit(capUsd)}.`;
  return { text: display, level, title: note ? `${title} ${note}` : title };
}

function describeCounts({ responses, input, output, captions }: ReturnType<typeof noUsage>, { incomplete }: CostState) {
  const title = `ChatGPT OAuth session: ${responses} response(s), ${input} input and ${output} output tokens, ${captions} caption transcription(s) reported. USD cost and the API spend cap are unavailable for this auth mode.`;
  const note = incomplete ? ' Usage is incomplete because a response was still in flight when the session ended.' : '';
  return { text: 'COST UNKNOWN', level: 'unknown', title: title + note };
}
