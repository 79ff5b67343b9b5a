import type { RTCDataChannel } from 'werift';
import { type ClientEvent, ScriptedModel, type ScriptedTurn, TICK_MS } from './scriptedModel.ts';

/** The sound is µ-law: one byte a sample, at 8 kHz. */
const SAMPLE_RATE = 8000;
const SAMPLES_PER_PACKET = (SAMPLE_RATE * TICK_MS) / 1000;
/** Of 127. */
const MIN_SPEECH_LOUDNESS = 48;

export type VoicePeer = Awaited<ReturnType<typeof answerCall>>;

/** The far end of a real WebRTC call: it hears the microphone, hums while the model speaks, and carries its events. */
export async function answerCall(offerSdp: string, script: ScriptedTurn[]) {
  const { MediaStream, MediaStreamTrack, RTCPeerConnection, RtpHeader, RtpPacket, usePCMU } = await import('werift');
  const peer = new RTCPeerConnection({
    iceLite: true, // or it would ask a public STUN server
    iceServers: [],
    iceUseIpv4: false,
    iceUseIpv6: false,
    iceAdditionalHostAddresses: ['127.0.0.1'],
    iceInterfaceAddresses: { udp4: '127.0.0.1' },
    maxMessageSize: 262_144, // screenshots don't fit the default
    codecs: { audio: [usePCMU()] },
  });
  const voice = new MediaStreamTrack({ kind: 'audio' });
  peer.addTrack(voice, new MediaStream([voice]));

  const record = { isOpen: false, loudPackets: 0, received: [] as ClientEvent[] };
  let channel: RTCDataChannel | undefined;
  let timer: ReturnType<typeof setInterval> | undefined;

  function converse(opened: RTCDataChannel): void {
    const model = new ScriptedModel(
      script,
      (event) => opened.readyState === 'open' && opened.send(JSON.stringify(event)),
    );
    let [packet, loudBefore] = [0, record.loudPackets];
    record.isOpen = true;
    opened.onMessage.subscribe((text) => {
      const event = JSON.parse(String(text)) as ClientEvent;
      record.received.push(event);
      model.receive(event);
    });
    timer = setInterval(() => {
      model.tick(record.loudPackets > loudBefore);
      loudBefore = record.loudPackets;
      const firstSample = ++packet * SAMPLES_PER_PACKET;
      const header = new RtpHeader({ payloadType: 0, sequenceNumber: packet & 0xffff, timestamp: firstSample });
      voice.writeRtp(new RtpPacket(header, hum(firstSample, model.isSpeaking ? 0.2 : 0)));
    }, TICK_MS);
  }

  /** Without a word to the page, which sees a cut line. */
  async function close(): Promise<void> {
    clearInterval(timer);
    record.isOpen = false;
    await peer.close();
  }

  peer.onTrack.subscribe((microphone) =>
    microphone.onReceiveRtp.subscribe(({ payload }) => {
      if (payload.some((byte) => 127 - (byte & 127) >= MIN_SPEECH_LOUDNESS)) record.loudPackets++;
    }),
  );
  peer.onDataChannel.subscribe((offered) => {
    channel = offered;
    if (offered.readyState === 'open') converse(offered);
    offered.stateChanged.subscribe((state) => {
      if (state === 'open' && !timer) converse(offered);
      if (state === 'closed') setTimeout(close, 500).unref(); // the goodbye must get out first
    });
  });
  peer.connectionStateChange.subscribe((state) => (state === 'failed' || state === 'disconnected') && void close());
  await peer.setRemoteDescription({ type: 'offer', sdp: offerSdp });
  await peer.setLocalDescription(await peer.createAnswer());
  return { answerSdp: peer.localDescription!.sdp, record, close, hangUp: () => channel?.close() };
}

function hum(firstSample: number, volume: number): Buffer {
  return Buffer.from(
    Array.from({ length: SAMPLES_PER_PACKET }, (_, index) => {
      const seconds = (firstSample + index) / SAMPLE_RATE;
      const value = volume * Math.sin(2 * Math.PI * 220 * seconds) * (0.6 + 0.4 * Math.sin(2 * Math.PI * 4 * seconds));
      return (value < 0 ? 127 : 255) - Math.round((127 * Math.log1p(255 * Math.abs(value))) / Math.log(256));
    }),
  );
}
