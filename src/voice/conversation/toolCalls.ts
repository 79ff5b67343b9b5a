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

interface ModelCall extends FunctionCall {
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
  /** Each call may need what the one before it did. */
  readonly #waiting: ModelCall[] = [];
  /** Held until the call's screenshot is sent too: the next call may move the camera. */
  #running: AbortController | null = null;
  #unnamedCalls = 0;

  constructor(voice: Voice, runAction: RunAction) {
    this.#voice = voice;
    this.#runAction = runAction;
  }

  get isBusy(): boolean {
    return this.#running !== null;
  }

  handle(call: ModelCall): void {
    if (!this.#take(call)) return;
    this.#waiting.push(call);
    this.#startNext();
  }

  abortTools(): void {
    this.#running?.abort();
    this.#running = null;
    for (const call of this.#waiting.splice(0)) this.#refuse(call);
  }

  reset(): void {
    this.abortTools();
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
    while (!this.isBusy && this.#waiting.length > 0) {
      const call = this.#waiting.shift()!;
      if (this.#voice.responses.superseded.has(call.responseId)) this.#refuse(call);
      else void this.#answer(call);
    }
  }

  #refuse(call: ModelCall): void {
    const { name, responseId } = call;
    this.#sendToolOutput(call, { ok: false, action: name, superseded: true, error: SUPERSEDED });
    this.#voice.diagnostics.debugLog('tool.call.skipped_superseded', { responseId, skipped: [name] });
  }

  async #answer(call: ModelCall): Promise<void> {
    const { connection, responses, radio, viewport, diagnostics } = this.#voice;
    const channel = connection.openChannel;
    const { userTurns } = responses;
    const args = parseToolArguments(call.arguments);
    const handle = new AbortController();
    this.#running = handle;
    responses.pendingResponseInstructions = null; // the last call asks for the follow-up
    this.#voice.setStatus('executing', 'Running command');
    const result = await this.#run(call, args, handle);
    if (!connection.isOpen(channel)) return;
    diagnostics.debugLog('tool.result', { name: call.name, callId: idOf(call), result });
    const output = this.#sendToolOutput(call, result);
    if (isRadioPlaybackStart(result) && !result.radioPlaybackRequested && !result.radioPlaybackSuppressed) {
      return this.#voice.stop();
    }

    // After a newer command the model answers that one.
    const isNewest = () => responses.userTurns === userTurns;
    if (output && isNewest()) {
      await viewport
        .sendVisualContextIfUseful(output)
        .catch((error) => diagnostics.debugLog('viewport_context.failed', { error: messageOf(error) }));
      if (!connection.isOpen(channel)) return;
    }
    // A call that was aborted no longer holds up any other.
    if (this.#running === handle) this.#running = null;
    this.#startNext();
    if (this.isBusy) return;
    if (output && isNewest()) {
      responses.queueResponseCreate(toolFollowUpInstructions(radio.pendingRadioPlaybackResult ?? output, args));
    }
    this.#voice.setStatus('listening', 'Ask or command');
  }

  async #run(call: ModelCall, args: ToolArguments, handle: AbortController): Promise<ToolOutput> {
    const { connection, responses, narration, radio, metrics, diagnostics } = this.#voice;
    const { name, responseId, hasPreamble } = call;
    const callId = idOf(call) ?? `tool-${++this.#unnamedCalls}`;
    const channel = connection.openChannel;
    const isCurrent = () => !handle.signal.aborted && !responses.userTurnPending && connection.isOpen(channel);
    const radioCall = RadioCall.begin(radio, name, args, { handle, responseId, isCurrent });
    const timing = metrics.toolStart(name);
    if (hasPreamble) narration.preamble();
    narration.toolStarted(callId, { label: progressSubject(name, args), narrate: !radioCall });
    diagnostics.debugLog('tool.call', { name, callId: idOf(call), arguments: args });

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
