import { messageOf } from '../../../contract/messageOf.ts';
import { progressSubject } from '../../tools/speech/stepTexts.ts';
import { isRadioPlaybackStart, RadioCall } from '../radio/radioCall.ts';
import { callKeys, type FunctionCall, parseToolArguments } from '../realtime/protocol.ts';
import type { RunAction, ToolArguments, ToolOutput } from '../session/sessionEvents.ts';
import type { VoiceParts } from '../voiceController.ts';
import { toolFollowUpInstructions } from './followUp.ts';

const SUPERSEDED = 'Superseded by a newer command from the operator — this call was not run.';
const TOO_LONG = 'The result is too long to send. Ask for fewer rows or less.';

type Voice = VoiceParts<
  'connection' | 'responses' | 'narration' | 'radio' | 'viewport' | 'metrics' | 'diagnostics' | 'setStatus' | 'stop'
>;

interface CallOrigin {
  readonly responseId: string | null;
  /** The model spoke in the response that made the call. */
  readonly hasPreamble: boolean;
}

/** Runs each function call of the model once and in order, sends its output, and asks for the follow-up. */
export class ToolCalls {
  readonly #voice: Voice;
  readonly #runAction: RunAction;
  /** Kept until the session ends: on a busy page a call's second announcement can come late. */
  readonly #processedCalls = new Set<string>();
  readonly #running = new Set<AbortController>();
  /** Each call may need what the one before it did. These wait to be told whether they may still run. */
  readonly #waiting: ((mayRun: boolean) => void)[] = [];
  /** The user's turns whose calls have run and still send a screenshot; one entry for each call. */
  readonly #finishing: number[] = [];
  #unnamedCalls = 0;

  constructor(voice: Voice, runAction: RunAction) {
    this.#voice = voice;
    this.#runAction = runAction;
  }

  get isBusy(): boolean {
    return this.#running.size > 0 || this.#waiting.length > 0;
  }

  async handle(call: FunctionCall, origin: CallOrigin): Promise<void> {
    const { connection, responses, radio, viewport, diagnostics } = this.#voice;
    const { name } = call;
    if (!this.#take(call)) return;
    const mayRun = !this.isBusy || (await new Promise<boolean>((resolve) => this.#waiting.push(resolve)));
    if (!mayRun || responses.superseded.has(origin.responseId)) {
      if (mayRun) this.#startNext();
      this.#sendToolOutput(call, { ok: false, action: name, superseded: true, error: SUPERSEDED });
      diagnostics.debugLog('tool.call.skipped_superseded', { responseId: origin.responseId, skipped: [name] });
      return;
    }

    const channel = connection.openChannel;
    const { userTurns } = responses;
    const args = parseToolArguments(call.arguments);
    responses.pendingResponseInstructions = null; // the call that is done last asks for the follow-up
    this.#voice.setStatus('executing', 'Running command');
    const result = await this.#run(call, args, origin);
    if (!connection.isOpen(channel)) return;
    diagnostics.debugLog('tool.result', { name, callId: idOf(call), result });
    const output = this.#sendToolOutput(call, result);
    if (isRadioPlaybackStart(result) && !result.radioPlaybackRequested && !result.radioPlaybackSuppressed) {
      return this.#voice.stop();
    }

    // After a newer command the model answers that one.
    const isNewest = () => responses.userTurns === userTurns;
    if (output && isNewest()) {
      this.#finishing.push(userTurns);
      await viewport
        .sendVisualContextIfUseful(output)
        .catch((error) => diagnostics.debugLog('viewport_context.failed', { error: messageOf(error) }));
      this.#finishing.splice(this.#finishing.indexOf(userTurns), 1);
      if (!connection.isOpen(channel) || this.isBusy || this.#finishing.includes(userTurns)) return;
      if (isNewest()) {
        responses.queueResponseCreate(toolFollowUpInstructions(radio.pendingRadioPlaybackResult ?? output, args));
      }
    }
    if (!this.isBusy) this.#voice.setStatus('listening', 'Ask or command');
  }

  abortTools(): void {
    for (const handle of this.#running) handle.abort();
    this.#running.clear();
    for (const tell of this.#waiting.splice(0)) tell(false);
  }

  reset(): void {
    this.#processedCalls.clear();
  }

  /** False for a repeat. */
  #take(call: FunctionCall): boolean {
    const keys = callKeys(call);
    if (keys.some((key) => this.#processedCalls.has(key))) return false;
    for (const key of keys) this.#processedCalls.add(key);
    return true;
  }

  #startNext(): void {
    this.#waiting.shift()?.(true);
  }

  async #run(call: FunctionCall, args: ToolArguments, { responseId, hasPreamble }: CallOrigin): Promise<ToolOutput> {
    const { connection, responses, narration, radio, metrics, diagnostics } = this.#voice;
    const { name } = call;
    const callId = idOf(call) ?? `tool-${++this.#unnamedCalls}`;
    const channel = connection.openChannel;
    const handle = new AbortController();
    const isCurrent = () => !handle.signal.aborted && !responses.userTurnPending && connection.isOpen(channel);
    const radioCall = RadioCall.begin(radio, name, args, { handle, responseId, isCurrent });
    const timing = metrics.toolStart(name);
    if (hasPreamble) narration.preamble();
    narration.toolStarted(callId, { label: progressSubject(name, args), narrate: !radioCall });
    diagnostics.debugLog('tool.call', { name, callId: idOf(call), arguments: args });

    this.#running.add(handle);
    const output: ToolOutput = await this.#runAction(name, args, {
      signal: handle.signal,
      callId,
      progress: (report) => narration.progress(callId, report),
      isCurrent: () => isCurrent() && !radioCall?.isOutdated(),
    }).catch((error) => ({
      ok: false,
      error: messageOf(error) || 'ZLM command failed',
      tool: name,
      ...radioCall?.lifecycle(),
    }));
    // A call that was aborted no longer holds up any other.
    if (this.#running.delete(handle)) this.#startNext();

    const result = radioCall?.finish(output) ?? output;
    metrics.toolEnd(timing, result.ok === true);
    narration.toolFinished(callId);
    return result;
  }

  /** Returns what the model was told, if anything. */
  #sendToolOutput(call: FunctionCall, result: ToolOutput): ToolOutput | null {
    const callId = idOf(call);
    if (!callId) return null;
    const send = (output: ToolOutput) =>
      this.#voice.connection.sendRealtimeEvent(
        {
          type: 'conversation.item.create',
          item: { type: 'function_call_output', call_id: callId, output: JSON.stringify(output) },
        },
        'client.function_call_output',
      );
    // The browser refuses long messages. Without any output the model would wait and stay silent.
    const refusal = { ok: false, tool: call.name, error: TOO_LONG };
    return send(result) ? result : send(refusal) ? refusal : null;
  }
}

const idOf = (call: FunctionCall): string | null => call.call_id ?? call.id ?? null;
