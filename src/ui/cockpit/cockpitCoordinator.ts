import { AIRCRAFT_LAYERS } from '../../../contract/flights.ts';
import { messageOf } from '../../../contract/messageOf.ts';
import type { DataManager } from '../../data/manager/dataManager.ts';
import { isFlightLayer, subjectKey } from '../../layers/globalContext/contextSources.ts';
import { attempt } from '../../lib/attempt.ts';
import type { ContextModeState } from '../context/modes/contextModes.ts';
import type { CockpitServices, CockpitView } from './cockpitView.ts';
import { type AircraftRef, cockpitSubjectRef } from './trackedAircraft.ts';

const BY_VOICE = { origin: 'voice' } as const;

export interface ControlCockpitOptions {
  notificationToken?: unknown;
  targetLayer?: string | null;
  aircraftClass?: string | null;
  /** The aircraft to follow before entering. */
  selectedTarget?: AircraftRef | null;
  /** What to follow again when entry fails. Left out: what is followed now. Null: nothing. */
  rollbackTarget?: AircraftRef | null;
}

export interface CoordinatorOptions extends Pick<CockpitServices, 'aircraftLayers' | 'context'> {
  view: Pick<
    CockpitView,
    'active' | 'visionMode' | 'readAircraftInfo' | 'readAircraftAtHand' | 'enter' | 'exit' | 'navigateContext'
  >;
  readContext(): Pick<ContextModeState, 'changing'>;
  isEntryAllowed(): boolean;
}

type CockpitState = ReturnType<CockpitCoordinator['getCockpitState']>;

export type CockpitActionResult = {
  readonly ok: boolean;
  readonly action: 'control_cockpit';
  readonly error?: string | null;
  readonly state: CockpitState;
  readonly notificationToken?: unknown;
};

/** The cockpit needs the contacts mode, settled, with both layers of aircraft. */
export function isCockpitEntryAllowed(
  { mode, changing }: ContextModeState,
  manager: Pick<DataManager, 'isEnabled'> | null,
): boolean {
  return mode === 'flights' && !changing && AIRCRAFT_LAYERS.every((layerId) => manager?.isEnabled(layerId));
}

/** The cockpit as the agent's tools see and steer it. */
export class CockpitCoordinator {
  readonly #options: CoordinatorOptions;

  constructor(options: CoordinatorOptions) {
    this.#options = options;
  }

  getAircraftTrackingTarget(): AircraftRef | null {
    return cockpitSubjectRef(this.#options.view.readAircraftInfo());
  }

  getCockpitState() {
    const { view, context, readContext, isEntryAllowed } = this.#options;
    const { active, visionMode } = view;
    const snapshot = context?.getContextSnapshot() ?? null;
    const info = view.readAircraftInfo();
    const entryAllowed = !active && isEntryAllowed() && view.readAircraftAtHand() !== null;
    const reason = isEntryAllowed()
      ? 'no-tracked-aircraft'
      : readContext().changing
        ? 'contacts-starting'
        : 'contacts-inactive';
    return {
      active,
      entryAllowed,
      entryBlockedReason: active || entryAllowed ? null : reason,
      visionMode,
      subject: info && { id: info.icao24, layerId: info.layerId, callsign: info.callsign },
      navigation: snapshot?.navigation ?? null,
      awareness: snapshot && {
        radiusM: snapshot.radiusM,
        subject: { id: snapshot.subject.id, layerId: snapshot.subject.layerId },
        cohorts: snapshot.cohorts.map(({ id, source, count, relationship, reason, coverage }) => {
          return { id, source, count, relationship, reason, coverage };
        }),
        navigation: snapshot.navigation,
      },
      activeTracked: active,
      activeMapView: entryAllowed,
    };
  }

  /** Takes "status", "enter", "exit", "next" or "previous". Never throws. */
  controlCockpit(action: unknown, options: ControlCockpitOptions = {}): CockpitActionResult {
    const name = String(action ?? '').toLowerCase();
    const error = name === 'status' ? null : this.#act(name, action, options);
    const extra = name === 'status' ? { notificationToken: options.notificationToken ?? null } : { error };
    return { ok: error === null, action: 'control_cockpit', state: this.getCockpitState(), ...extra };
  }

  /** Answers what went wrong, or null. */
  #act(name: string, given: unknown, options: ControlCockpitOptions): string | null {
    const { view } = this.#options;
    if (name === 'enter') return view.active ? this.#change(options) : this.#enter(options);
    if (name === 'exit') return view.exit() ? null : 'Cockpit was already inactive';
    if (name !== 'next' && name !== 'previous') return `Unknown cockpit action: ${given}`;
    return this.#navigate(name === 'next' ? 1 : -1, options);
  }

  #navigate(direction: number, { targetLayer, aircraftClass }: ControlCockpitOptions): string | null {
    const moved = this.#options.view.navigateContext(direction, { targetLayer, aircraftClass, ...BY_VOICE });
    return moved ? null : 'No further context target was available';
  }

  /** "Enter" in the cockpit means another aircraft, when it names one of another kind. */
  #change(options: ControlCockpitOptions): string | null {
    const { targetLayer, aircraftClass } = options;
    const isThere = !targetLayer || targetLayer === this.getAircraftTrackingTarget()?.layerId;
    return isThere && !aircraftClass ? 'You are in the cockpit already' : this.#navigate(1, options);
  }

  #enter({ targetLayer, aircraftClass, selectedTarget = null, rollbackTarget }: ControlCockpitOptions): string | null {
    const { context, readContext, isEntryAllowed } = this.#options;
    if (!isEntryAllowed()) {
      return readContext().changing
        ? 'Contacts is still starting up — try Cockpit again in a moment'
        : 'Contacts must be active to enter Cockpit — say "open contacts" first';
    }
    const current = this.getAircraftTrackingTarget();
    const restoreTo = rollbackTarget === undefined ? current : rollbackTarget;
    if (targetLayer && !isFlightLayer(targetLayer))
      return `Cockpit flies aircraft only — ${targetLayer} contacts cannot be entered`;

    const isSameLayer = (selectedTarget ?? current)?.layerId === targetLayer;
    if (targetLayer && (!isSameLayer || aircraftClass)) {
      if (context?.navigateNext({ targetLayer, aircraftClass, ...BY_VOICE }))
        return this.#enterWithRollback(null, restoreTo);
      if (!isSameLayer) {
        const kind = targetLayer === 'military' ? 'military' : 'civilian';
        const what = aircraftClass ? `${aircraftClass} ${kind}` : kind;
        return `No ${what} contact is available to enter — track one first, or say "next ${kind}"`;
      }
    }
    return this.#enterWithRollback(selectedTarget, restoreTo);
  }

  #enterWithRollback(selected: AircraftRef | null, restoreTo: AircraftRef | null): string | null {
    const { view, aircraftLayers } = this.#options;
    const selectedLayer = selected && aircraftLayers[selected.layerId];
    const attempted = selectedLayer ? selected : this.getAircraftTrackingTarget();
    let error: string | null = null;
    try {
      if (selectedLayer && !selectedLayer.trackById(selected.id, BY_VOICE)) {
        error = 'Selected aircraft could not be tracked for Cockpit entry';
      } else if (view.enter()) return null;
    } catch (cause) {
      error = messageOf(cause);
      // The first error is the one to tell.
      attempt(() => view.exit({ restoreTracking: subjectKey(attempted) === subjectKey(restoreTo) }));
    }
    const rollbackError =
      subjectKey(attempted) === subjectKey(restoreTo) ? null : this.#trackAgain(attempted, restoreTo);
    return error ?? rollbackError ?? 'Cockpit entry was unavailable';
  }

  #trackAgain(attempted: AircraftRef | null, restoreTo: AircraftRef | null): string | null {
    const { aircraftLayers } = this.#options;
    try {
      if (attempted) aircraftLayers[attempted.layerId]?.stopTracking(BY_VOICE);
      if (!restoreTo) return null;
      const layer = aircraftLayers[restoreTo.layerId];
      layer?.stopTracking(BY_VOICE);
      return layer?.trackById(restoreTo.id, BY_VOICE) ? null : 'Prior aircraft tracking could not be restored';
    } catch (cause) {
      return messageOf(cause);
    }
  }
}
