import { onTestFinished, vi } from 'vitest';
import { pause } from '../../lib/abort.ts';
import type { SharedRadio } from '../radio/radioHandoff.ts';
import { createRealtimeBackend } from '../realtime/backend.ts';
import type { CallMedia } from '../realtime/callMedia.ts';
import type { RunAction, VoiceSessionEvent } from '../session/sessionEvents.ts';
import { VoiceSession } from '../session/voiceSession.ts';
import { RealtimeVoiceController } from '../voiceController.ts';

export const SECRET = 'ek_0123456789abcdef';

class TestChannel extends EventTarget {
  readyState = 'connecting';
  // biome-ignore lint/suspicious/noExplicitAny: tests read whatever was sent
  readonly sent: any[] = [];
  send = (text: string) => this.sent.push(JSON.parse(text));
  close = () => this.become('closed', 'close');
  become(readyState: string, event: string): void {
    this.readyState = readyState;
    this.dispatchEvent(new Event(event));
  }
}

class TestPeer extends EventTarget {
  connectionState = 'new';
  readonly channel = new TestChannel();
  addTrack() {}
  createDataChannel = () => this.channel;
  createOffer = async () => ({ sdp: 'offer' });
  setLocalDescription = async () => {};
  setRemoteDescription = async () => this.channel.become('open', 'open');
  close = () => this.become('closed');
  become(connectionState: string): void {
    this.connectionState = connectionState;
    this.dispatchEvent(new Event('connectionstatechange'));
  }
}

interface TestVoiceOptions {
  runner?: RunAction;
  /** Answers the token request. */
  token?: () => Response;
  /** The browser's prompt for the microphone. */
  prompt?: () => Promise<unknown>;
  radioLayer?: SharedRadio;
  /** How long a screenshot takes. */
  captureMs?: number;
}

/** The real session and controller, over a call whose far end the test plays. Timers are fake. */
export function testVoice({
  runner = async (action) => ({ ok: true, action }),
  token = () => Response.json({ value: SECRET, expires_at: Date.now() / 1000 + 600 }),
  prompt = async () => {},
  radioLayer,
  captureMs = 0,
}: TestVoiceOptions = {}) {
  vi.useFakeTimers();
  const peer = new TestPeer();
  const microphone = { isLive: false, enabled: true, stop: () => Object.assign(microphone, { isLive: false }) };
  const media = {
    isSupported: () => true,
    createPeer: () => peer,
    createSpeaker: () => ({ srcObject: null, remove() {} }),
    async captureMicrophone() {
      await prompt();
      microphone.isLive = true;
      return { getTracks: () => [microphone], getAudioTracks: () => [microphone] };
    },
  } as unknown as CallMedia;
  const stored = new Map<string, string>();
  const log: unknown[] = [];
  const events: VoiceSessionEvent[] = [];
  const ui = { bars: [], showStatus: vi.fn(), showSpeaker() {}, showInput() {}, showTier() {}, showCost: vi.fn() };
  const notify = vi.fn();
  const capture = async () => {
    if (captureMs) await pause(captureMs);
    return { dataUrl: 'data:image/jpeg;base64,AAAA', rect: null };
  };
  const session = new VoiceSession({
    runner,
    createAdapter: (context) =>
      new RealtimeVoiceController({
        ...context,
        ui,
        media,
        radioLayer,
        notify,
        view: { capture, capturePointer: capture, readCameraKey: () => 'here' },
        debugSink: (record) => log.push(record),
        storage: {
          read: (key) => stored.get(key) ?? null,
          write: (key, text) => !!stored.set(key, text),
          remove: () => true,
        },
        backend: createRealtimeBackend({
          callsEndpoint: '/calls',
          fetchImpl: async (url) => (url === '/calls' ? new Response('answer', { status: 201 }) : token()),
        }),
      }),
  });
  session.subscribe((event) => events.push(event));
  onTestFinished(() => {
    session.destroy();
    vi.useRealTimers();
  });

  async function hear(...serverEvents: object[]): Promise<void> {
    for (const event of serverEvents) {
      peer.channel.dispatchEvent(new MessageEvent('message', { data: JSON.stringify(event) }));
      await vi.advanceTimersByTimeAsync(0);
    }
  }
  const { sent } = peer.channel;
  return {
    session,
    voice: session.adapter,
    peer,
    microphone,
    ui,
    notify,
    stored,
    log,
    events,
    hear,
    sent,
    outputs: () => sent.filter(({ item }) => item?.output).map(({ item }) => JSON.parse(item.output)),
    responseRequests: () => sent.filter(({ type }) => type === 'response.create'),
  };
}

export const speechStarted = { type: 'input_audio_buffer.speech_started' };

export const created = (id: string, metadata?: object) => ({ type: 'response.created', response: { id, metadata } });

export const done = (id: string, fields: object = {}) => ({
  type: 'response.done',
  response: { id, status: 'completed', ...fields },
});

/** Both announcements of one call. */
export function called(response_id: string, name: string, args: object = {}, call_id = `call_${name}`): object[] {
  const fields = { call_id, name, arguments: JSON.stringify(args) };
  return [
    { type: 'response.function_call_arguments.done', response_id, item_id: `item_${call_id}`, ...fields },
    {
      type: 'response.output_item.done',
      response_id,
      item: { type: 'function_call', id: `item_${call_id}`, ...fields },
    },
  ];
}
