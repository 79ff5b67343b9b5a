import { messageOf } from '../../../contract/messageOf.ts';
import { Lifetime } from '../../lib/lifetime.ts';
import type { VoiceParts } from '../voiceController.ts';
import type { RealtimeBackend } from './backend.ts';
import type { CallMedia } from './callMedia.ts';
import type { ClientEvent } from './protocol.ts';

/** How long a disconnected peer may take to recover. */
const DISCONNECT_GRACE_MS = 6000;

type Voice = VoiceParts<
  'cost' | 'input' | 'visualizer' | 'conversation' | 'diagnostics' | 'status' | 'setStatus' | 'stop' | 'fatalError'
>;

/** Owns the microphone, the peer connection and its event channel. */
export class RealtimeConnection {
  pc: RTCPeerConnection | null = null;
  dc: RTCDataChannel | null = null;
  stream: MediaStream | null = null;
  readonly #voice: Voice;
  readonly #backend: RealtimeBackend;
  readonly #media: CallMedia;
  /** Holds all that one call acquires. What arrives after its end is released at once. */
  #call: Lifetime | null = null;
  #startEpoch = 0;

  constructor(voice: Voice, backend: RealtimeBackend, media: CallMedia) {
    this.#voice = voice;
    this.#backend = backend;
    this.#media = media;
  }

  /** The channel while it is open. Whoever waits compares it afterwards: a new session has another. */
  get openChannel(): RTCDataChannel | null {
    return this.dc?.readyState === 'open' ? this.dc : null;
  }

  isOpen(channel: RTCDataChannel | null): boolean {
    return channel !== null && channel === this.openChannel;
  }

  /** Never fails: a failure becomes the error status, unless the call was given up meanwhile. */
  async connect(): Promise<void> {
    if (!this.#media.isSupported()) {
      this.#voice.setStatus('error', 'WebRTC microphone support unavailable');
      return;
    }
    const call = new Lifetime();
    this.#call = call;
    const epoch = ++this.#startEpoch;
    try {
      await this.#dial(call, epoch);
    } catch (error) {
      const { diagnostics } = this.#voice;
      if (call.destroyed) diagnostics.debugLog('session.start.abandoned', { epoch, currentEpoch: this.#startEpoch });
      else this.#voice.fatalError('Realtime connection', error, diagnostics.connectionDiagnostics());
    }
  }

  close(): void {
    this.#call?.destroy();
    this.#call = this.pc = this.dc = this.stream = null;
  }

  /** False when the channel is not open, or refuses the message. */
  sendRealtimeEvent(message: ClientEvent, logName = 'client.event'): boolean {
    const channel = this.openChannel;
    if (!channel) return false;
    const { type } = message;
    this.#voice.diagnostics.debugLog(logName, { type, message });
    try {
      channel.send(JSON.stringify(message));
      return true;
    } catch (error) {
      this.#voice.diagnostics.debugLog('client.send.failed', { logName, type, error: messageOf(error) });
      return false;
    }
  }

  async #dial(call: Lifetime, epoch: number): Promise<void> {
    const { cost, input, visualizer, diagnostics } = this.#voice;
    const { signal } = call;
    const { tier, authMode } = cost.prepareSession();
    this.#voice.setStatus('connecting', 'Requesting microphone');
    this.#log('session.starting', { epoch, tier, authMode });

    const credential = await this.#backend.requestToken({ tier, authMode, signal });
    signal.throwIfAborted();
    const { ratesRecognized } = cost.bindServedModels(credential);
    const served = { servedModel: credential.model, servedTier: credential.tier };
    diagnostics.debugLog('session.token.ready', { hasToken: true, ...served, ratesRecognized });

    const stream = await this.#media.captureMicrophone();
    for (const track of stream.getTracks()) call.add(() => track.stop());
    signal.throwIfAborted();
    this.stream = stream;
    input.syncMicrophone();
    visualizer.startVoiceVisualizer(stream);

    const pc = this.#openPeer(call);
    for (const track of stream.getTracks()) pc.addTrack(track, stream);
    this.#openChannel(call, pc);

    // The service needs no ICE candidates of ours, so the offer goes out without waiting for them.
    const offer = await pc.createOffer();
    signal.throwIfAborted();
    await pc.setLocalDescription(offer);
    signal.throwIfAborted();
    const offerSdp = offer.sdp ?? '';
    this.#log('webrtc.offer.created', { sdpLength: offerSdp.length });

    const sdp = await this.#backend.negotiate({ offerSdp, credential, signal });
    signal.throwIfAborted();
    await pc.setRemoteDescription({ type: 'answer', sdp });
    signal.throwIfAborted();
    this.#log('webrtc.answer.applied');
  }

  #openPeer(call: Lifetime): RTCPeerConnection {
    const { visualizer, diagnostics } = this.#voice;
    const speaker = this.#media.createSpeaker();
    call.add(() => speaker.remove());
    const pc = this.#media.createPeer();
    call.add(() => pc.close());
    this.pc = pc;

    call.listen(pc, 'track', (event) => {
      const [voice] = (event as RTCTrackEvent).streams;
      if (!voice) return;
      speaker.srcObject = voice;
      visualizer.startAssistantVoiceVisualizer(voice);
    });
    call.listen(
      pc,
      'iceconnectionstatechange',
      () => pc.iceConnectionState === 'failed' && this.#fail('ICE connection'),
    );
    call.listen(pc, 'icecandidateerror', (event) => {
      const { errorCode, errorText, address, port, url } = event as RTCPeerConnectionIceErrorEvent;
      const details = { errorCode, errorText, address, port, url, ...diagnostics.connectionDiagnostics() };
      diagnostics.reportError('ICE candidate', event, details);
    });
    this.#watchHealth(call, pc);
    return pc;
  }

  #watchHealth(call: Lifetime, pc: RTCPeerConnection): void {
    let graceTimer: number | null = null;
    call.listen(pc, 'connectionstatechange', () => {
      if (pc.connectionState === 'failed') {
        this.#fail('WebRTC connection');
      } else if (pc.connectionState === 'connected') {
        call.cancelTimeout(graceTimer);
        graceTimer = null;
      } else if (pc.connectionState === 'disconnected' && graceTimer === null) {
        this.#log('webrtc.disconnected.grace', { graceMs: DISCONNECT_GRACE_MS });
        graceTimer = call.timeout(() => {
          graceTimer = null;
          if (pc.connectionState === 'disconnected') this.#fail('WebRTC connection lost');
        }, DISCONNECT_GRACE_MS);
      }
    });
  }

  #openChannel(call: Lifetime, pc: RTCPeerConnection): void {
    const dc = pc.createDataChannel('oai-events');
    call.add(() => dc.close());
    this.dc = dc;
    call.listen(dc, 'open', () => {
      this.#voice.setStatus('listening', 'Ask or command');
      this.#log('data_channel.open');
    });
    call.listen(dc, 'message', ({ data }) => this.openChannel && this.#voice.conversation.handleRealtimeEvent(data));
    call.listen(dc, 'error', (event) => this.#failChannel('Realtime data channel', event));
    call.listen(dc, 'close', () => this.#failChannel('Realtime data channel closed'));
  }

  /** The browser gives no reason for a lost line. */
  #fail(source: string, error: unknown = new Error('The call to the voice service was cut off.')): void {
    this.#voice.fatalError(source, error, this.#voice.diagnostics.connectionDiagnostics());
  }

  /** When the service hangs up, it may have said why, which tells the user more than the end of the channel. */
  #failChannel(source: string, error?: unknown): void {
    const { status, diagnostics } = this.#voice;
    if (status === 'error') {
      diagnostics.logError(source, error, diagnostics.connectionDiagnostics());
      this.#voice.stop({ preserveStatus: true }); // the muted microphone would else stay captured
    } else {
      this.#fail(source, error);
    }
  }

  #log(event: string, payload: object = {}): void {
    const { diagnostics } = this.#voice;
    diagnostics.debugLog(event, { ...payload, connection: diagnostics.connectionDiagnostics() });
  }
}
