import { PROGRESS_METADATA_TAG, type ServerEvent } from '../realtime/protocol.ts';
import { countWords, findHedgePhrases, messageText } from './spokenText.ts';

/** A turn is over when all has been quiet for so long. */
const TURN_SETTLE_MS = 2500;

export type TurnSpan = ReturnType<typeof toSpan>;

export interface ToolTiming {
  readonly name: string;
  readonly startedAt: number;
  ms: number | null;
  ok: boolean | null;
}

class Turn {
  readonly id: number;
  readonly kind: 'voice' | 'text' | 'tool';
  speechStartAt: number | null = null;
  /** End of the user's utterance; the span's times count from here. */
  eouAt: number | null = null;
  firstAudio: { at: number; source: 'buffer' | 'transcript' } | null = null;
  firstTextAt: number | null = null;
  lastAudioStop: number | null = null;
  audible = false;
  gaps: number[] = [];
  activeResponses = 0;
  readonly tools: ToolTiming[] = [];
  readonly deltas = { count: 0, firstAt: null as number | null, lastAt: null as number | null };
  readonly texts = { preamble: [] as string[], progress: [] as string[], answer: [] as string[] };
  readonly counts = { progress: 0, earcon: 0, responses: 0, interruptions: 0, bargeIns: 0 };

  constructor(id: number, kind: Turn['kind']) {
    this.id = id;
    this.kind = kind;
  }
}

/** Measures each turn: how long the user waited, what ran, and how much was said. Nothing depends on it. */
export class TurnMetrics {
  readonly #emit: (span: TurnSpan) => void;
  #turn: Turn | null = null;
  #sequence = 0;
  #settleTimer: ReturnType<typeof setTimeout> | undefined;
  /** Until the service has reported playback, the first transcript stands in for the first sound. */
  #hasPlaybackEvents = false;

  constructor(emit: (span: TurnSpan) => void) {
    this.#emit = emit;
  }

  userText(): void {
    this.#open('text').eouAt = performance.now();
  }

  serverEvent({ type, response }: ServerEvent): void {
    const now = performance.now();
    const turn = this.#turn;
    if (type === 'input_audio_buffer.speech_started') {
      if (turn?.audible) turn.counts.interruptions++;
      this.#open('voice').speechStartAt = now;
      return;
    }
    if (!turn) return;
    if (type.endsWith('.delta')) {
      turn.deltas.count++;
      turn.deltas.firstAt ??= now;
      turn.deltas.lastAt = now;
    }
    switch (type) {
      case 'input_audio_buffer.speech_stopped':
        turn.eouAt = now;
        break;
      case 'response.created':
        turn.activeResponses++;
        clearTimeout(this.#settleTimer);
        break;
      case 'response.output_audio_transcript.delta':
        turn.firstTextAt ??= now;
        if (!this.#hasPlaybackEvents) this.#audioStarted(turn, 'transcript');
        break;
      case 'output_audio_buffer.started':
        this.#hasPlaybackEvents = true;
        if (turn.firstAudio?.source === 'transcript') {
          Object.assign(turn, { firstAudio: null, lastAudioStop: null, gaps: [], audible: false });
        }
        this.#audioStarted(turn, 'buffer');
        break;
      case 'output_audio_buffer.stopped':
      case 'output_audio_buffer.cleared':
        this.#audioStopped(turn);
        break;
      case 'response.done':
        recordResponse(turn, response);
        if (turn.firstAudio?.source !== 'buffer') this.#audioStopped(turn);
        this.#scheduleSettle();
    }
  }

  toolStart(name: string): ToolTiming {
    const timing = { name, startedAt: performance.now(), ms: null, ok: null };
    (this.#turn ?? this.#open('tool')).tools.push(timing);
    clearTimeout(this.#settleTimer);
    return timing;
  }

  toolEnd(timing: ToolTiming, ok: boolean): void {
    timing.ms = Math.round(performance.now() - timing.startedAt);
    timing.ok = ok;
    this.#scheduleSettle();
  }

  narration(kind: 'progress' | 'earcon'): void {
    if (this.#turn) this.#turn.counts[kind]++;
  }

  bargeIn(): void {
    if (!this.#turn) return;
    this.#turn.counts.interruptions++;
    this.#turn.counts.bargeIns++;
  }

  flush(reason = 'stop'): void {
    clearTimeout(this.#settleTimer);
    const turn = this.#turn;
    this.#turn = null;
    if (turn) this.#emit(toSpan(turn, reason));
  }

  #open(kind: Turn['kind']): Turn {
    this.flush('next_turn');
    this.#turn = new Turn(++this.#sequence, kind);
    return this.#turn;
  }

  #audioStarted(turn: Turn, source: 'buffer' | 'transcript'): void {
    if (turn.audible) return;
    clearTimeout(this.#settleTimer);
    const at = performance.now();
    const silentSince = turn.firstAudio ? turn.lastAudioStop : turn.eouAt;
    if (silentSince !== null) turn.gaps.push(at - silentSince);
    turn.firstAudio ??= { at, source };
    turn.audible = true;
  }

  #audioStopped(turn: Turn): void {
    if (!turn.audible) return;
    turn.audible = false;
    turn.lastAudioStop = performance.now();
    this.#scheduleSettle();
  }

  #scheduleSettle(): void {
    const turn = this.#turn;
    if (!turn || turn.audible || turn.activeResponses > 0 || turn.tools.some(({ ms }) => ms === null)) return;
    clearTimeout(this.#settleTimer);
    this.#settleTimer = setTimeout(() => this.flush('settled'), TURN_SETTLE_MS);
  }
}

function recordResponse(turn: Turn, response: ServerEvent['response']): void {
  turn.activeResponses = Math.max(0, turn.activeResponses - 1);
  turn.counts.responses++;
  const output = response?.output ?? [];
  const isProgress = response?.metadata?.zlm === PROGRESS_METADATA_TAG;
  const firstCall = output.findIndex(({ type }) => type === 'function_call');
  output.forEach((item, index) => {
    const text = item.type === 'message' && messageText(item);
    if (text) turn.texts[isProgress ? 'progress' : index < firstCall ? 'preamble' : 'answer'].push(text);
  });
}

function toSpan({ id, kind, eouAt, firstAudio, deltas, gaps, texts, counts, ...turn }: Turn, reason: string) {
  const between = (from: number | null, to: number | null) =>
    from === null || to === null ? null : Math.round(to - from);
  const answer = texts.answer.join(' ');
  const spoken = [...texts.preamble, ...texts.progress, answer].join(' ');
  return {
    turn: id,
    kind,
    reason,
    eou_ms: between(turn.speechStartAt, eouAt),
    first_audio_ms: between(eouAt, firstAudio?.at ?? null),
    first_audio_source: firstAudio?.source ?? null,
    first_text_ms: between(eouAt, turn.firstTextAt),
    deltas: { count: deltas.count, first_ms: between(eouAt, deltas.firstAt), last_ms: between(eouAt, deltas.lastAt) },
    max_silence_ms: gaps.length > 0 ? Math.round(Math.max(...gaps)) : null,
    no_audio: firstAudio === null,
    tools: turn.tools.map(({ name, ms, ok }) => ({ name, ms, ok })),
    preamble: texts.preamble.length > 0,
    preamble_text: texts.preamble.join(' ') || null,
    progress_lines: counts.progress,
    earcons: counts.earcon,
    responses: counts.responses,
    spoken_words: countWords(spoken),
    answer_words: countWords(answer),
    answer_text: answer || null,
    hedge_hits: findHedgePhrases(spoken),
    interruptions: counts.interruptions,
    barge_ins: counts.bargeIns,
  };
}
