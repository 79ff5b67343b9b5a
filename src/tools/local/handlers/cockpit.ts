import { COCKPIT_TARGET_LAYERS } from '../../../../contract/localTools/vocabulary.ts';
import { getSelectedEntityContext } from '../../../overlay/selection/entityContext.ts';
import { TR3B_CLASS } from '../../../overlay/selection/tr3bRegistry.ts';
import type { ControlCockpitOptions } from '../../../ui/cockpit/cockpitCoordinator.ts';
import { resolveLayerId } from '../aliases.ts';
import { asGiven, wordOf } from '../args.ts';
import type { VoiceToolResult } from '../toolCall.ts';
import { cancellation, refusal, type ToolContext, type ToolHandler, type ToolPage } from '../toolContext.ts';
import { toVoiceContextState } from './contextMode.ts';

/** The first that matches wins. */
const COMMAND_WORDS = [
  ['previous', /\b(previous|prev)\b/],
  ['status', /\b(status|state)\b/],
  ['exit', /\b(exit|leave|quit)\b/],
  ['enter', /\b(enter|open|start)\b/],
  ['next', /\b(next|closest|nearby|nearest)\b/],
] as const;

const LAYER_HINTS = [
  ['ais-live-vessels', /vessel|ship|ais/],
  ['military-installations', /installation|facility|base/],
  ['military', /military/],
] as const;

export const controlCockpit: ToolHandler = (args, context) => {
  const given = args.action || args.command;
  const words = wordOf(given).replace(/[^a-z0-9]+/g, ' ');
  const command = COMMAND_WORDS.find(([, pattern]) => pattern.test(words))?.[0];
  if (!command) return refusal(`Unknown cockpit action: ${asGiven(given)}`);

  const hintedLayer = LAYER_HINTS.find(([, pattern]) => pattern.test(words))?.[0];
  const hintedClass = /helicopter|helo|chopper/.test(words) && 'helicopter';
  const layerId = resolveLayerId(args.targetLayer || hintedLayer || args.layer || args.layerId);
  const options = {
    notificationToken: args.notificationToken,
    targetLayer: COCKPIT_TARGET_LAYERS.find((id) => id === layerId),
    aircraftClass: resolveAircraftClass(args.aircraftClass || hintedClass || args.type || args.filterType),
  };
  return command === 'enter' ? enterCockpit(options, context) : context.controls.controlCockpit(command, options);
};

/**
 * The cockpit needs the contacts mode. When this call switched it on, the former mode comes back with the end of the
 * ride, or at once if entry fails.
 */
async function enterCockpit(options: ControlCockpitOptions, context: ToolContext): Promise<VoiceToolResult> {
  const { controls, signal, isCurrent } = context;
  if (!isCurrent()) {
    return cancellation('Cockpit entry was cancelled before it could run', { state: controls.getCockpitState() });
  }
  const rollbackTarget = controls.getAircraftTrackingTarget();
  const prior = controls.getContextModeState();
  const switchTo = async (mode: string | null, { forCockpit = false } = {}) => {
    const guard = isCurrent() ? { signal, isCurrent } : {};
    return toVoiceContextState(
      await controls.setContextMode(mode, { ...guard, forCockpit, claimVisualAuthority: false }),
    );
  };

  const isOn = prior.mode === 'flights' && !prior.changing;
  const switched = isOn ? null : await switchTo('flights', { forCockpit: true });
  if (switched && (!switched.ok || !isCurrent())) {
    return refusal(switched.error ?? 'Contacts context could not be established for Cockpit entry', {
      cancelled: !isCurrent() || switched.cancelled === true,
      context: switched,
      contextRollback: switched.ok ? await switchTo(prior.mode) : null,
      state: controls.getCockpitState(),
    });
  }
  const selectedTarget = selectedCockpitTarget(context);
  const result = controls.controlCockpit('enter', { ...options, selectedTarget, rollbackTarget });
  return switched && !result.ok ? { ...result, contextRollback: await switchTo(prior.mode) } : result;
}

function selectedCockpitTarget({ dataManager }: ToolPage): ControlCockpitOptions['selectedTarget'] {
  const { layerId, id } = getSelectedEntityContext({ dataManager }) ?? {};
  return id && (layerId === 'flights' || layerId === 'military') ? { layerId, id } : null;
}

function resolveAircraftClass(name: unknown): string | undefined {
  const word = wordOf(name);
  return word.replace(/[\s-]/g, '') === TR3B_CLASS ? TR3B_CLASS : word || undefined;
}
