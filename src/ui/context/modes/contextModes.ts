import { messageOf } from '../../../../contract/messageOf.ts';
import type { ChangeOrigin } from '../../../data/dataLayer.ts';
import type { DataManager } from '../../../data/manager/dataManager.ts';
import { AWARENESS_SOURCE_LAYERS } from '../../../layers/globalContext/contextSources.ts';

export const GLOBAL_CONTEXT = 'military-awareness';
export const MISSIONS = 'rocket-launches';
export const RADIO = 'radio';

/** The contacts mode has the id "flights". */
export type ContextMode = 'flights' | 'space-missions';

/** The layers that a mode keeps. The first is its anchor, which switches the others on. */
export const CONTEXT_MODE_LAYERS = Object.freeze({
  flights: [GLOBAL_CONTEXT, ...AWARENESS_SOURCE_LAYERS],
  'space-missions': [MISSIONS, 'satellites'],
}) satisfies Record<ContextMode, readonly string[]>;

const CONTEXT_MODE_LABELS: Readonly<Record<string, string>> = {
  flights: 'contacts',
  'space-missions': 'space-missions',
};
const CONTEXT_ALWAYS_ALLOWED_LAYERS: readonly string[] = [RADIO];

export type ContextModeState = {
  readonly mode: ContextMode | null;
  readonly active: boolean;
  readonly changing: boolean;
  readonly entering: ContextMode | null;
  readonly canContact: boolean;
  readonly canMission: boolean;
  readonly snapshotCaptured: boolean;
};

export type ContextError = Error & { failedLayerIds?: readonly string[] };

export function contextModeAllowedLayers(mode: ContextMode | null): ReadonlySet<string> {
  return new Set([...(mode ? CONTEXT_MODE_LAYERS[mode] : [GLOBAL_CONTEXT]), ...CONTEXT_ALWAYS_ALLOWED_LAYERS]);
}

export function contextModeLabel(mode: string | null | undefined, { emptyAs = 'off' } = {}): string {
  if (!mode) return emptyAs;
  return Object.hasOwn(CONTEXT_MODE_LABELS, mode) ? CONTEXT_MODE_LABELS[mode]! : mode;
}

export function isContextUserOrigin(origin: ChangeOrigin | null | undefined): boolean {
  return origin === 'user' || origin === 'voice';
}

/** Links and the browser's storage learn that these layers, as far as they are off, are off because the user wants it. */
export function adoptLayersOff(manager: DataManager, layerIds: Iterable<string>): void {
  for (const id of layerIds) {
    if (!manager.isEffectivelyEnabled(id)) manager.adoptLayerVisibility(id, false, { origin: 'user' });
  }
}

export function contextError(message: string, failedLayerIds: readonly string[]): ContextError {
  return Object.assign(new Error(message), { failedLayerIds });
}

export function failedLayerIdsOf(error: unknown): readonly string[] {
  return (error as ContextError | null)?.failedLayerIds ?? [];
}

/** The first error's message, with the failed layers of both. */
export function mergeContextFailures(first: unknown, second: unknown): ContextError {
  const ids = new Set([...failedLayerIdsOf(first), ...failedLayerIdsOf(second)]);
  return contextError(messageOf(first ?? second), [...ids]);
}
