import { VOICE_DEBUG_LOG_FILE, VOICE_DEBUG_LOG_PATH } from '../../contract/voice.ts';
import type { DataManager } from '../data/manager/dataManager.ts';
import { Lifetime } from '../lib/lifetime.ts';
import { type SafeStorage, safeStorage } from '../lib/storage.ts';
import type { PointerTracker } from '../tools/local/deixis/pointerTracker.ts';
import { RealtimeConversation } from './conversation/conversation.ts';
import { PointerTurns } from './conversation/pointerTurns.ts';
import { ProgressLines } from './conversation/progressLines.ts';
import { Responses } from './conversation/responses.ts';
import { ToolCalls } from './conversation/toolCalls.ts';
import { beaconDebugSink, type DebugSink, RealtimeDiagnostics } from './diagnostics/diagnostics.ts';
import { TurnMetrics } from './diagnostics/turnMetrics.ts';
import { PushToTalk } from './input/pushToTalk.ts';
import { VoiceVisualizer } from './input/visualizer.ts';
import { Earcon } from './narration/earcon.ts';
import { ProgressNarrator } from './narration/progressNarrator.ts';
import { RadioHandoff, type SharedRadio } from './radio/radioHandoff.ts';
import { createRealtimeBackend, type RealtimeBackend } from './realtime/backend.ts';
import { browserCallMedia, type CallMedia } from './realtime/callMedia.ts';
import { RealtimeConnection } from './realtime/connection.ts';
import { isActiveStatus, type VoiceStatus } from './session/sessionEvents.ts';
import type { AdapterContext, StartOptions, StopOptions, VoiceAdapter } from './session/voiceSession.ts';
import { type GlobeView, ViewportContextSender } from './viewport/viewportSender.ts';
import { VoiceCostControl } from './voiceCost/costControl.ts';
import type { GivenCostLimits } from './voiceCost/costLimits.ts';
import type { Speaker, VoiceDisplay } from './widget/voiceControl.ts';

export interface VoiceControllerOptions extends AdapterContext {
  readonly ui: VoiceDisplay;
  readonly view: GlobeView;
  readonly pointer?: PointerTracker | null;
  readonly radioLayer?: SharedRadio | null;
  readonly dataManager?: DataManager | null;
  readonly backend?: RealtimeBackend;
  readonly media?: CallMedia;
  /** Null writes no debug log. */
  readonly debugSink?: DebugSink | null;
  readonly storage?: SafeStorage;
  /** Says something once, wherever the user looks. */
  readonly notify?: (text: string) => void;
}

/** Each part names the others that it uses. It must not touch them in its constructor. */
export type VoiceParts<Name extends keyof RealtimeVoiceController> = Pick<RealtimeVoiceController, Name>;

/** Builds the parts of the voice, and owns the status and the order of a start and a stop. It outlives its sessions. */
export class RealtimeVoiceController implements VoiceAdapter {
  readonly ui: VoiceDisplay;
  readonly pointer: PointerTracker | null;
  readonly notify: (text: string) => void;
  readonly emitSessionEvent: AdapterContext['emit'];
  readonly connection: RealtimeConnection;
  readonly conversation: RealtimeConversation = new RealtimeConversation(this);
  readonly responses: Responses = new Responses(this);
  readonly progressLines: ProgressLines = new ProgressLines(this);
  readonly toolCalls: ToolCalls;
  readonly pointerTurns: PointerTurns;
  readonly narration: ProgressNarrator;
  readonly radio: RadioHandoff;
  readonly viewport: ViewportContextSender;
  readonly cost: VoiceCostControl;
  readonly input: PushToTalk = new PushToTalk(this);
  readonly visualizer: VoiceVisualizer;
  readonly metrics: TurnMetrics;
  readonly diagnostics: RealtimeDiagnostics;
  /** Ends with `stop({ removeUi: true })`. */
  readonly lifetime = new Lifetime();
  #status: VoiceStatus = 'idle';

  constructor({
    ui,
    view,
    emit,
    runAction,
    pointer = null,
    radioLayer = null,
    dataManager = null,
    backend = createRealtimeBackend(),
    media = browserCallMedia,
    debugSink = beaconDebugSink,
    storage = safeStorage(),
    notify = () => {},
  }: VoiceControllerOptions) {
    this.ui = ui;
    this.pointer = pointer;
    this.notify = notify;
    this.emitSessionEvent = emit;
    this.connection = new RealtimeConnection(this, backend, media);
    this.toolCalls = new ToolCalls(this, runAction);
    this.pointerTurns = new PointerTurns(this, pointer);
    this.radio = new RadioHandoff(this, radioLayer, dataManager);
    this.viewport = new ViewportContextSender(this, view);
    this.cost = new VoiceCostControl(this, storage);
    this.visualizer = new VoiceVisualizer(ui.bars);
    this.diagnostics = new RealtimeDiagnostics(this, debugSink, storage);
    this.metrics = new TurnMetrics((span) => {
      this.diagnostics.debugLog('turn.span', span);
      emit({ type: 'turn-metrics', span });
    });
    const earcon = new Earcon(() => this.input.pushToTalkMode && !this.input.pushToTalkKeyHeld);
    this.lifetime.add(() => earcon.dispose());
    this.narration = new ProgressNarrator({
      earcon,
      speak: (text) =>
        !this.input.pushToTalkKeyHeld && this.conversation.canNarrate() && this.progressLines.speakProgressLine(text),
      retract: () => this.progressLines.retractProgressLine(),
      stop: () => this.progressLines.stopProgressLine(),
      onNarration: (kind) => this.metrics.narration(kind),
    });
    this.radio.observe(this.lifetime);
    this.cost.syncCostUi();
    this.diagnostics.debugLog('controller.created', { status: this.#status });
  }

  get status(): VoiceStatus {
    return this.#status;
  }

  isActive(): boolean {
    return isActiveStatus(this.#status);
  }

  async start({ pushToTalk = false }: StartOptions = {}): Promise<void> {
    if (this.isActive() || this.lifetime.destroyed) return;
    const { input } = this;
    const isKeyHeld = pushToTalk && input.pushToTalkKeyHeld;
    this.stop({ preserveStatus: true }); // after an error the old call may still stand
    input.pushToTalkMode = pushToTalk;
    input.pushToTalkKeyHeld = isKeyHeld;
    await this.connection.connect();
  }

  /** Safe in any state, and more than once. */
  stop({ removeUi = false, preserveStatus = false, preserveRadioPlayback = false }: StopOptions = {}): void {
    if (this.lifetime.destroyed) return;
    const connection = this.diagnostics.connectionDiagnostics();
    this.diagnostics.debugLog('session.stop', { removeUi, preserveStatus, status: this.#status, connection });
    this.radio.stopHandoff({ preserveRadioPlayback });
    if (this.responses.phase === 'active') this.cost.markIncomplete();
    this.metrics.flush('stop');
    this.connection.close();
    this.visualizer.stopVoiceVisualizer();
    for (const part of [
      this.conversation,
      this.responses,
      this.progressLines,
      this.toolCalls,
      this.pointerTurns,
      this.viewport,
    ]) {
      part.reset();
    }
    this.narration.cancel();
    this.input.resetSession();
    if (removeUi) this.lifetime.destroy();
    else if (!preserveStatus) this.setStatus('idle', 'Voice off');
    this.radio.setRadioVoiceDucking(false);
    if (removeUi) this.emitSessionEvent({ type: 'disposed' });
  }

  fatalError(source: string, error?: unknown, extra?: object): void {
    this.stop({ preserveStatus: true });
    this.diagnostics.reportError(source, error, extra);
  }

  setStatus(status: VoiceStatus, detail?: string): void {
    const { input } = this;
    this.#status = status;
    this.emitSessionEvent({ type: 'state', state: status, detail });
    this.ui.showStatus(status, (status === 'listening' && input.hint) || detail);
    input.syncMicrophone();
    if (!this.isActive() || status === 'connecting') this.setVoiceSpeaker('idle');
    if (this.isActive() && (status !== 'listening' || input.pushToTalkKeyHeld)) this.radio.pauseRadioForVoice();
  }

  /** The assistant's sound outlasts its response: `keepVisualizerSpeaker` leaves the meter on it. */
  setVoiceSpeaker(speaker: Speaker, { keepVisualizerSpeaker = false } = {}): void {
    if (!keepVisualizerSpeaker || this.visualizer.speaker !== 'ai') this.visualizer.speaker = speaker;
    this.ui.showSpeaker(speaker);
    if (speaker !== 'idle') this.radio.pauseRadioForVoice();
  }

  /** Throws when no session is connected. */
  sendTextCommand(text: string): void {
    this.conversation.sendTextCommand(text);
  }

  notifyMapEvent(event: object): boolean {
    return this.conversation.notifyMapEvent(event);
  }

  setVoiceTier(tier: string) {
    return this.cost.setVoiceTier(tier);
  }

  /** In US dollars, or "off"; they apply from the next session. */
  setVoiceCostLimits(limits: GivenCostLimits) {
    return this.cost.setVoiceCostLimits(limits);
  }

  retainedImageFrame() {
    return this.viewport.retainedFrame;
  }

  announcePointer(): boolean {
    return this.pointerTurns.announcePointer();
  }

  getDiagnostics() {
    const { sessionId, debugSink, errors } = this.diagnostics;
    return {
      status: this.#status,
      connection: this.diagnostics.connectionDiagnostics(),
      recentErrors: [...errors],
      debugLog: debugSink && { endpoint: VOICE_DEBUG_LOG_PATH, file: VOICE_DEBUG_LOG_FILE, sessionId },
      cost: this.cost.costTracker.state(),
    };
  }
}
