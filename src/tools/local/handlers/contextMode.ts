import { contextModeLabel } from '../../../ui/context/modes/contextModes.ts';
import { contactsWindowSnapshot } from '../../analyst/contactsWindow.ts';
import { resolveContextMode } from '../aliases.ts';
import { asGiven } from '../args.ts';
import { cancellation, refusal, type ToolHandler, type ToolPage } from '../toolContext.ts';

/** The fields that name a mode, and the word for none. */
const CONTEXT_STATE_FIELDS = Object.entries({ mode: 'off', entering: null, priorMode: null });

export const setContextMode: ToolHandler = async (args, context) => {
  const { controls, signal, isCurrent } = context;
  const mode = resolveContextMode(args.mode || args.contextMode) ?? (args.mode == null ? 'off' : undefined);
  if (!mode) return refusal(`Unknown context mode: ${asGiven(args.mode)}`);
  const state = () => toVoiceContextState(controls.getContextModeState());
  if (!isCurrent()) return cancellation('Context request was cancelled before it could run', state());

  if (mode !== 'off') controls.setPanelCollapsed('global-context-panel', false, { explicit: true });
  const result = toVoiceContextState(await controls.setContextMode(mode, { signal, isCurrent }));
  if (!result.ok && !isCurrent()) {
    return cancellation(result.error ?? 'Context request was cancelled before it completed', { ...result, ...state() });
  }
  return { ...result, ...(mode === 'flights' && contactsWindowField(context)) };
};

/** Names the modes as the user does ("contacts"), and keeps their ids in `modeInternal` and its like. */
export function toVoiceContextState<State extends object>(state: State): State {
  const copy = { ...state } as Record<string, unknown>;
  for (const [field, none] of CONTEXT_STATE_FIELDS) {
    if (!(field in copy)) continue;
    const id = copy[field] as string | null;
    copy[field] = id ? contextModeLabel(id) : none;
    copy[`${field}Internal`] = id;
  }
  return copy as State;
}

export function contactsWindowField({ dataManager }: ToolPage): object {
  const contactsWindow = contactsWindowSnapshot(dataManager);
  return contactsWindow ? { contactsWindow } : {};
}
