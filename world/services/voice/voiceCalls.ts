import type { Clock } from '../../clock.ts';
import type { ScriptedTurn } from './scriptedModel.ts';
import { answerCall, type VoicePeer } from './voicePeer.ts';

/** Every call begins with this turn, until someone sends a script. */
const DEFAULT_TURN: ScriptedTurn = {
  heard: 'Fly to Paris and show the ships.',
  calls: [
    { name: 'fly_to_location', arguments: { locationId: 'paris' } },
    { name: 'set_layer_visibility', arguments: { layerId: 'ais-live-vessels', enabled: true } },
  ],
  say: 'Flying to Paris. Ships are on.',
};

export interface VoiceDirections {
  /** Each is played when the microphone next carries sound. */
  readonly turns?: readonly ScriptedTurn[];
  /** Ends the latest call: with a goodbye, or without. */
  readonly end?: 'hangUp' | 'cut';
}

/** The voice calls of one world. */
export class VoiceCalls {
  readonly #peers: VoicePeer[] = [];
  #script: ScriptedTurn[] | null = null;

  async answer(offerSdp: string): Promise<string> {
    const peer = await answerCall(offerSdp, this.#script ?? [DEFAULT_TURN]);
    this.#peers.push(peer);
    return peer.answerSdp;
  }

  /** Returns what the latest call has heard and received. The first script must come before its call. */
  async direct({ turns, end }: VoiceDirections): Promise<VoicePeer['record'] | null> {
    const peer = this.#peers.at(-1);
    if (turns) {
      this.#script ??= [];
      this.#script.push(...turns);
    }
    if (end === 'hangUp') peer?.hangUp();
    if (end === 'cut') await peer?.close();
    return peer?.record ?? null;
  }

  async close(): Promise<void> {
    await Promise.all(this.#peers.splice(0).map((peer) => peer.close()));
  }
}

const callsByClock = new WeakMap<Clock, VoiceCalls>();

export function voiceCallsOf(clock: Clock): VoiceCalls {
  if (!callsByClock.has(clock)) callsByClock.set(clock, new VoiceCalls());
  return callsByClock.get(clock)!;
}
