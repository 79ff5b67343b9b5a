import type { CostLimits } from './costLimits.ts';
import { formatUsd, voiceModelById } from './rates.ts';

export type CostState = ReturnType<CostTracker['state']>;

const INCOMPLETE_NOTE =
  'Estimate is incomplete — a response was still in flight when the session ended, so its usage was never reported.';

/** The running estimate of one session. */
export class CostTracker {
  readonly model: ReturnType<typeof voiceModelById>;
  readonly #limits: CostLimits;
  #totalUsd = 0;
  #responses = 0;
  #incomplete = false;

  constructor(modelId: string, limits: CostLimits) {
    this.model = voiceModelById(modelId);
    this.#limits = limits;
  }

  /** Says which limits this very charge has reached. */
  recordUsd(amount: number) {
    const before = this.#totalUsd;
    if (amount > 0) {
      this.#totalUsd += amount;
      this.#responses++;
    }
    const crossed = (limit: number) => before < limit && this.#totalUsd >= limit;
    return { ...this.state(), warnCrossed: crossed(this.#limits.warnUsd), capCrossed: crossed(this.#limits.capUsd) };
  }

  markIncomplete(): void {
    this.#incomplete = true;
  }

  state() {
    const totalUsd = this.#totalUsd;
    const incomplete = this.#incomplete;
    const capReached = totalUsd >= this.#limits.capUsd;
    return {
      tier: this.model.tier,
      modelId: this.model.id,
      ratesRecognized: this.model.recognized,
      totalUsd,
      responses: this.#responses,
      ...this.#limits,
      level: capReached ? 'cap' : totalUsd >= this.#limits.warnUsd ? 'warn' : 'ok',
      capReached,
      incomplete,
      display: formatUsd(totalUsd) + (incomplete ? '*' : ''),
      note: incomplete ? INCOMPLETE_NOTE : null,
    };
  }
}
