import { Cartesian3 } from '@cesium/engine';
import { evaluateSubject } from './cohorts.ts';
import {
  type Contact,
  collectSourceStates,
  INSTALLATIONS,
  identityOf,
  isFlightLayer,
  positionsOf,
  type Subject,
  sourceRevision,
  subjectKey,
  VESSELS,
} from './contextSources.ts';
import { type GlobalContextState, isInCockpit } from './contextState.ts';

export const AWARENESS_MOVE_THRESHOLD_M = 250;
export const MAX_VESSELS = 12_000;

export type SubjectKeeper = ReturnType<typeof createSubjectKeeper>;

/** Keeps the subject, where it is, and what is near it. */
export function createSubjectKeeper(state: GlobalContextState, onChange: () => void) {
  const { layers } = state;
  let evaluatedFrom: Cartesian3 | null = null;
  let revision = '';

  function selectSubject(given: Subject): void {
    if (!state.viewer || !given.position) return;
    const subject = { ...given, id: String(given.id), position: Cartesian3.clone(given.position) };
    const key = subjectKey(subject);
    state.visited.add(key);
    if (!state.isRetracing && subjectKey(state.history[state.historyIndex] ?? null) !== key) {
      state.history = [
        ...state.history.slice(0, state.historyIndex + 1),
        { ...subject, aircraftClass: classOf(subject) },
      ];
      state.historyIndex += 1;
    }
    Object.assign(state, { subject, subjectMissing: false });
    refreshSelectedSubject({ force: true });
  }

  /** Remembered, so that a step through the history can be filtered by it after the aircraft has left the window. */
  function classOf({ layerId, id, position, aircraftClass }: Subject): string | undefined {
    if (!isFlightLayer(layerId)) return aircraftClass;
    const around: readonly Contact[] = layers[layerId]?.getNearby?.(position, 1_000, 25, { includeHidden: true }) ?? [];
    const item = around.find((near) => identityOf(near) === id);
    return item?.aircraftClass ?? item?.klass ?? item?.type ?? aircraftClass;
  }

  function refreshSelectedSubject({ force = false } = {}): void {
    if (!state.viewer || !state.subject) return;
    const states = collectSourceStates(layers, state.dataManager);
    const latest = sourceRevision(states);
    const hasNews = latest !== revision;
    const subject = locate(state.subject, hasNews || !isInCockpit());
    state.subject = subject;
    layers[VESSELS]?.setContextAnchor?.(subject.position);
    if (!state.passive) layers[INSTALLATIONS]?.setContextAnchor?.(subject.position);

    const hasMoved =
      !evaluatedFrom || Cartesian3.distance(evaluatedFrom, subject.position) >= AWARENESS_MOVE_THRESHOLD_M;
    if (state.results && !force && !hasNews && !hasMoved) {
      state.results = { ...state.results, subject };
      onChange();
      return;
    }
    state.results = evaluateSubject(subject, layers, states);
    [revision, evaluatedFrom] = [latest, subject.position];
    onChange();
  }

  /** Where its layer has the subject now; where it was last, when the layer doesn't say. */
  function locate(subject: Subject, maySearch: boolean): Subject {
    const { layerId, id } = subject;
    const layer = layers[layerId];
    const followed = layer?.getTrackedSubject?.();
    if (followed?.id === id && followed.position) {
      state.subjectMissing = false;
      return { ...subject, label: followed.label || subject.label, position: Cartesian3.clone(followed.position) };
    }
    if (!maySearch || !(isFlightLayer(layerId) || layerId === VESSELS)) return subject;
    const isPresent = layer?.hasContact?.(id);
    if (typeof isPresent === 'boolean') state.subjectMissing = !isPresent;
    const found = layerId === VESSELS ? positionsOf(layer, MAX_VESSELS) : [layer?.findByQuery?.(id) as Contact | null];
    const position = found.find((item) => item && identityOf(item) === id)?.position;
    return position ? { ...subject, position: Cartesian3.clone(position) } : subject;
  }

  function clearAwarenessSubject(): void {
    for (const id of [VESSELS, INSTALLATIONS]) layers[id]?.setContextAnchor?.(null);
    Object.assign(state, { subject: null, subjectMissing: false, results: null, history: [], historyIndex: -1 });
    state.visited.clear();
    [revision, evaluatedFrom] = ['', null];
    onChange();
  }

  return { selectSubject, refreshSelectedSubject, clearAwarenessSubject };
}
