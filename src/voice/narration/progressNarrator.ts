import { Lifetime } from '../../lib/lifetime.ts';
import { progressPhrase } from '../../tools/speech/stepTexts.ts';
import type { ProgressReport } from '../session/sessionEvents.ts';
import type { Earcon } from './earcon.ts';

const NARRATION_TIMING = {
  earconAfterMs: 700,
  firstLineMs: 1500,
  stepGapMs: 3000,
  maxStepLines: 2,
  stillWorkingMs: 8000,
  earconMaxMs: 15_000,
  /** How long the earcon goes on after the last tool, while the answer is on its way. */
  replyGraceMs: 3000,
} as const;

export interface ProgressNarratorOptions {
  /** False when the line can't be spoken now. */
  readonly speak: (text: string) => boolean;
  /** Withdraws a line that is not audible yet. */
  readonly retract: () => void;
  readonly stop: () => void;
  readonly earcon: Pick<Earcon, 'available' | 'start' | 'stop'>;
  readonly onNarration: (kind: 'earcon' | 'progress') => void;
}

interface RunningTool {
  readonly label: string;
  readonly narrate: boolean;
  report?: ProgressReport;
  spokenStep?: string;
}

const newTurn = () => ({ preambleSpoken: false, stepLines: 0, stillSpoken: false, lastLineAt: -Infinity });

/** Decides when the silence of a turn is filled with the earcon, or with one of a few short lines. */
export class ProgressNarrator {
  readonly #options: ProgressNarratorOptions;
  readonly #tools = new Map<string, RunningTool>();
  #turn = newTurn();
  #timers = new Lifetime();
  #isFirstLineScheduled = false;
  #isAudible = false;
  #earconLimit: ReturnType<typeof setTimeout> | null = null;

  constructor(options: ProgressNarratorOptions) {
    this.#options = options;
  }

  userTurnEnded(): void {
    this.#endTurn();
    this.#timers.timeout(() => this.#startEarcon(), NARRATION_TIMING.earconAfterMs);
  }

  cancel(): void {
    this.#endTurn();
    this.#options.stop();
  }

  audible(): void {
    this.#isAudible = true;
    this.#stopEarcon();
  }

  quiet(): void {
    this.#isAudible = false;
    if (this.#tools.size > 0) this.#timers.timeout(() => this.#startEarcon(), NARRATION_TIMING.earconAfterMs);
  }

  /** The model has said what it is about to do, so steps need no lines. */
  preamble(): void {
    this.#turn.preambleSpoken = true;
  }

  toolStarted(callId: string, { label = '', narrate = true } = {}): void {
    this.#tools.set(callId, { label, narrate });
    if (!narrate) return;
    if (!this.#isFirstLineScheduled) this.#timers.timeout(() => this.#speakStep(), NARRATION_TIMING.firstLineMs);
    this.#isFirstLineScheduled = true;
    this.#timers.timeout(() => {
      if (this.#tools.has(callId)) this.#turn.stillSpoken ||= this.#speak(progressPhrase('still', label));
    }, NARRATION_TIMING.stillWorkingMs);
  }

  progress(callId: string, report: ProgressReport): void {
    const tool = this.#tools.get(callId);
    if (!tool || tool.report?.step === report.step) return;
    tool.report = report;
    if (tool.narrate && this.#turn.stepLines > 0) this.#speakStep();
  }

  toolFinished(callId: string): void {
    if (!this.#tools.delete(callId) || this.#tools.size > 0) return;
    this.#clearTimers();
    this.#options.retract();
    if (this.#earconLimit) this.#timers.timeout(() => this.#stopEarcon(), NARRATION_TIMING.replyGraceMs);
  }

  #speakStep(): void {
    const turn = this.#turn;
    const tool = [...this.#tools.values()].findLast(({ narrate }) => narrate);
    if (!tool?.report || tool.report.step === tool.spokenStep) return;
    if (turn.preambleSpoken || turn.stepLines >= NARRATION_TIMING.maxStepLines) return;
    const waitMs = turn.lastLineAt + NARRATION_TIMING.stepGapMs - performance.now();
    if (turn.stepLines > 0 && waitMs > 0) {
      this.#timers.timeout(() => this.#speakStep(), waitMs);
    } else if (this.#speak(progressPhrase(tool.report.step, tool.report.label || tool.label))) {
      turn.stepLines++;
      tool.spokenStep = tool.report.step;
    }
  }

  #speak(text: string | null): boolean {
    if (!text || !this.#options.speak(text)) return false;
    this.#turn.lastLineAt = performance.now();
    this.#stopEarcon();
    this.#options.onNarration('progress');
    return true;
  }

  #startEarcon(): void {
    const { earcon, onNarration } = this.#options;
    if (this.#earconLimit || this.#isAudible || !earcon.available) return;
    earcon.start();
    this.#earconLimit = setTimeout(() => this.#stopEarcon(), NARRATION_TIMING.earconMaxMs);
    onNarration('earcon');
  }

  #stopEarcon(): void {
    if (!this.#earconLimit) return;
    clearTimeout(this.#earconLimit);
    this.#earconLimit = null;
    this.#options.earcon.stop();
  }

  #endTurn(): void {
    this.#clearTimers();
    this.#stopEarcon();
    this.#tools.clear();
    this.#turn = newTurn();
    this.#isAudible = false;
  }

  #clearTimers(): void {
    this.#timers.destroy();
    this.#timers = new Lifetime();
    this.#isFirstLineScheduled = false;
  }
}
