import { messageOf } from '../../../contract/messageOf.ts';
import { joinSignals } from '../../lib/abort.ts';
import { Lifetime } from '../../lib/lifetime.ts';
import { Listeners } from '../../lib/listeners.ts';
import { isActiveStatus, type RunAction, type VoiceSessionEvent, type VoiceStatus } from './sessionEvents.ts';

export interface StartOptions {
  /** The microphone is open only while Space is held. */
  readonly pushToTalk?: boolean;
}

export interface StopOptions {
  /** Ends the voice for good, with its widget. */
  readonly removeUi?: boolean;
  readonly preserveStatus?: boolean;
  readonly preserveRadioPlayback?: boolean;
}

/** Whatever carries the conversation. It reports every change of state, failures too, through `emit`. */
export interface VoiceAdapter {
  start(options?: StartOptions): Promise<void>;
  stop(options?: StopOptions): void;
  sendTextCommand(text: string): void;
  notifyMapEvent(event: object): boolean;
}

export interface AdapterContext {
  readonly emit: (event: VoiceSessionEvent) => void;
  readonly runAction: RunAction;
}

export interface VoiceSessionOptions<Adapter> {
  readonly createAdapter: (context: AdapterContext) => Adapter;
  readonly runner: RunAction;
  /** The application's end. */
  readonly signal?: AbortSignal | null;
}

/**
 * Stands between the conversation and the tools. Tells its listeners what happens, and cancels every running tool
 * when the user speaks, or the session stops, fails or connects anew.
 */
export class VoiceSession<Adapter extends VoiceAdapter = VoiceAdapter> {
  readonly adapter: Adapter;
  readonly #runner: RunAction;
  readonly #lifetime = new Lifetime();
  readonly #listeners = new Listeners<VoiceSessionEvent>('[ZLM Voice] session listener');
  /** Shared by all calls since the last cancellation. */
  #calls = new AbortController();
  #state: VoiceStatus = 'idle';

  constructor({ createAdapter, runner, signal }: VoiceSessionOptions<Adapter>) {
    this.#runner = runner;
    this.adapter = createAdapter({ emit: (event) => this.#emit(event), runAction: this.runAction });
    this.#lifetime.listen(signal, 'abort', () => this.destroy());
    if (signal?.aborted) this.destroy();
  }

  get state(): VoiceStatus {
    return this.#state;
  }

  get disposed(): boolean {
    return this.#lifetime.destroyed;
  }

  /** Ends when the session is disposed. */
  get signal(): AbortSignal {
    return this.#lifetime.signal;
  }

  isActive(): boolean {
    return isActiveStatus(this.#state);
  }

  subscribe(listener: (event: VoiceSessionEvent) => void): () => void {
    return this.#lifetime.add(this.#listeners.add(listener));
  }

  async start(options?: StartOptions): Promise<void> {
    if (!this.disposed && !this.isActive()) await this.adapter.start(options);
  }

  stop(options?: StopOptions): void {
    if (this.disposed) return;
    this.#cancelCalls();
    this.adapter.stop(options);
  }

  sendText(text: string): void {
    if (!this.disposed) this.adapter.sendTextCommand(text);
  }

  sendMapEvent(event: object): boolean {
    return !this.disposed && this.adapter.notifyMapEvent(event);
  }

  destroy(): void {
    if (this.disposed) return;
    this.#dispose();
    this.adapter.stop({ removeUi: true });
  }

  /** A cancelled call fails with "Voice action cancelled", and listeners hear that instead of a result. */
  readonly runAction: RunAction = async (name, args, options = {}) => {
    const { callId } = options;
    const signal = joinSignals(this.#calls.signal, options.signal)!;
    const isCurrent = () => !signal.aborted && (options.isCurrent?.() ?? true);
    if (!this.isActive() || !isCurrent()) throw cancellation();
    this.#emit({ type: 'action-call', name, callId, arguments: args });
    try {
      if (!isCurrent()) throw cancellation(); // a listener may have stopped the session
      const result = await this.#runner(name, args, {
        ...options,
        signal,
        isCurrent,
        progress: (report) => {
          if (!isCurrent() || !report.step) return;
          this.#emit({ type: 'progress', name, callId, step: report.step, label: report.label });
          options.progress?.(report);
        },
      });
      if (!isCurrent()) throw cancellation();
      this.#emit({ type: 'action-result', name, callId, result });
      return result;
    } catch (error) {
      if (!isCurrent()) {
        this.#emit({ type: 'action-cancelled', name, callId });
        throw cancellation();
      }
      this.#emit({ type: 'action-result', name, callId, result: { ok: false, error: messageOf(error) } });
      throw error;
    }
  };

  #emit(event: VoiceSessionEvent): void {
    if (this.disposed) return;
    if (event.type === 'disposed') {
      this.#dispose();
      return;
    }
    if (event.type === 'state') {
      this.#state = event.state;
      if (!this.isActive() || event.state === 'connecting') this.#cancelCalls();
    }
    if (event.type === 'interruption') this.#cancelCalls();
    this.#listeners.publish(event);
  }

  #cancelCalls(): void {
    const calls = this.#calls;
    this.#calls = new AbortController();
    calls.abort();
  }

  #dispose(): void {
    this.#state = 'idle';
    this.#cancelCalls();
    this.#lifetime.destroy();
  }
}

const cancellation = () => new DOMException('Voice action cancelled', 'AbortError');
