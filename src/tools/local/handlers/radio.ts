/** No action starts the sound: `radioPlaybackRequested` asks the voice to start it once the agent has spoken. */

import { normalizeCountry } from '../../../../contract/countries.ts';
import { safeNumber } from '../../../../contract/values.ts';
import type { RadioLayer } from '../../../layers/radio/radioLayer.ts';
import { probeLayerLifecycle } from '../../agentLayers/layerLifecycle.ts';
import { asGiven, textOf, wordOf } from '../args.ts';
import { layerOf } from '../contacts.ts';
import type { ToolArgs, VoiceToolResult } from '../toolCall.ts';
import { BY_VOICE, cancellation, refusal, type ToolContext, type ToolHandler } from '../toolContext.ts';
import { isSettled, switchLayer } from './layerSwitch.ts';
import { readCoordinatePair, resolveRadioAnchor } from './radioAnchor.ts';

const LAYER_ID = 'radio';
const SELECTION_HINTS = ['category', 'locationId', 'locationQuery', 'country', 'stationQuery'];

interface RadioCall extends ToolContext {
  readonly args: ToolArgs;
  readonly radio: RadioLayer;
}

const ACTIONS = new Map<string, (call: RadioCall) => VoiceToolResult | Promise<VoiceToolResult>>([
  ['enable', (call) => switchRadio(true, call)],
  ['disable', (call) => switchRadio(false, call)],
  ['status', () => ({ ok: true })],
  ['volume', setVolume],
  ['stop', ({ radio }) => (radio.stopPlayback(BY_VOICE) ? { ok: true } : refusal('Radio could not be stopped'))],
  ['pause', pause],
  ['play', play],
  ['resume', play],
  ['next', (call) => step(1, call)],
  ['previous', (call) => step(-1, call)],
  ['select', select],
]);

export const handleControlRadio: ToolHandler = async (args, context) => {
  const lifecycle = () => probeLayerLifecycle(context.dataManager, LAYER_ID);
  const radio = layerOf<RadioLayer>(context.dataManager, LAYER_ID);
  if (!radio) return refusal('Radio layer unavailable', lifecycle());

  const hasHint = readCoordinatePair(args).provided || SELECTION_HINTS.some((hint) => args[hint]);
  const radioAction = wordOf(args.action) === 'play' && hasHint ? 'select' : wordOf(args.action);
  const act = ACTIONS.get(radioAction);
  if (!act) throw new Error(`Unknown Radio action: ${asGiven(args.action)}`);

  const result = findFault(args) ?? (context.isCurrent() ? await act({ ...context, args, radio }) : superseded());
  const { selected, filter, audioState, volume, voiceDucked } = radio.getUIState();
  return {
    ...result,
    radioAction,
    ...lifecycle(),
    stationId: selected?.id ?? null,
    category: filter,
    audioState,
    volumePct: Math.round(volume * 100),
    mutedForVoice: voiceDucked,
  };
};

function findFault(args: ToolArgs): VoiceToolResult | undefined {
  if (!normalizeCountry(textOf(args.country)).valid) {
    return refusal('Radio country must be a recognized code or country name (80 characters maximum)');
  }
  const { provided, point } = readCoordinatePair(args);
  if (provided && !point)
    return refusal('Radio coordinates require a complete numeric latitude/longitude pair in range');
  return undefined;
}

async function switchRadio(enabled: boolean, call: RadioCall, error?: string): Promise<VoiceToolResult> {
  const { reached, isStale, isCancelled, failure, intent } = await switchLayer(LAYER_ID, enabled, call);
  if (isStale) return superseded(intent);
  if (reached && !isCancelled) return { ok: true };
  return refusal(error ?? (failure || `Radio could not be ${enabled ? 'enabled' : 'disabled'}`), {
    ...intent,
    ...(isCancelled && { cancelled: true }),
  });
}

/** Switches the radio on if need be, and then acts, unless the turn has ended meanwhile. */
async function whenOn(call: RadioCall, error: string, act: () => VoiceToolResult): Promise<VoiceToolResult> {
  if (isSettled(LAYER_ID, true, call)) return act();
  const switched = await switchRadio(true, call, error);
  if (!switched.ok) return switched;
  return call.isCurrent() ? act() : superseded();
}

function withStations(call: RadioCall, act: () => VoiceToolResult): Promise<VoiceToolResult> {
  return whenOn(call, 'Radio could not be enabled', () => {
    const { stationCount, error } = call.radio.getUIState();
    return stationCount > 0 ? act() : refusal(error ?? 'No healthy Radio stations are available');
  });
}

function setVolume(call: RadioCall) {
  const percent = safeNumber(call.args.volumePct);
  if (percent === undefined || percent < 0 || percent > 100) return refusal('Radio volume must be from 0 to 100');
  const notOn = 'Radio must be fully enabled before changing volume';
  if (isSettled(LAYER_ID, false, call)) return refusal(notOn);
  return whenOn(call, notOn, () =>
    call.dataManager.setLayerParams(LAYER_ID, { volume: percent / 100 }, BY_VOICE) ? { ok: true } : refusal(notOn),
  );
}

function pause({ radio, dataManager }: RadioCall): VoiceToolResult {
  const { enabled, lifecycleState } = probeLayerLifecycle(dataManager, LAYER_ID);
  if (!enabled && lifecycleState !== 'enabling') return { ok: true, changed: false };
  // The call itself has paused it, so usually nothing sounds by now.
  return { ok: true, changed: radio.pause(BY_VOICE) };
}

function play(call: RadioCall) {
  const { radio } = call;
  return withStations(call, () =>
    playbackRequest(Boolean(radio.getUIState().selected) || radio.cycleStation(1, { autoplay: false })),
  );
}

function step(direction: number, call: RadioCall) {
  const { radio, dataManager, args } = call;
  return withStations(call, () => {
    if (args.category) dataManager.setLayerParams(LAYER_ID, { filter: textOf(args.category) }, BY_VOICE);
    return playbackRequest(radio.cycleStation(direction, { autoplay: false }));
  });
}

async function select(call: RadioCall): Promise<VoiceToolResult> {
  const { args, radio, isCurrent } = call;
  const anchor = await resolveRadioAnchor(args, call).catch((cause) => {
    if (isCurrent()) throw cause;
    return null;
  });
  if (!isCurrent()) return superseded();
  const location = textOf(args.locationQuery || args.locationId);
  if (location && !anchor) return refusal(`Could not resolve Radio location "${location}"`);

  return withStations(call, () => {
    const request = {
      categoryId: textOf(args.category) || 'all',
      anchor,
      country: normalizeCountry(textOf(args.country)).code || anchor?.country,
      stationQuery: textOf(args.stationQuery),
    };
    if (!radio.selectRequestedStation(request, { autoplay: false })) {
      return refusal('No Radio station matched that location and category');
    }
    return { ...playbackRequest(true), requestedLocation: anchor?.label ?? null };
  });
}

function playbackRequest(hasStation: boolean): VoiceToolResult {
  return { ok: hasStation, radioPlaybackRequested: hasStation };
}

function superseded(intent?: object): VoiceToolResult {
  return cancellation('Radio request was superseded by a newer voice turn', intent);
}
