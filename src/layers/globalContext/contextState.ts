import type { GlobeViewer } from '../../engine/globeViewer.ts';
import type { AwarenessResults } from './cohorts.ts';
import type { SourceLayers, SourceSwitches, Subject } from './contextSources.ts';

/** What the parts of the layer share. */
export interface GlobalContextState {
  readonly layers: SourceLayers;
  /** Null while the layer is off. */
  viewer: GlobeViewer | null;
  dataManager: SourceSwitches | null;
  /** It follows what the user selects, but switches nothing on and moves no camera by itself. */
  passive: boolean;
  subject: Subject | null;
  subjectMissing: boolean;
  results: AwarenessResults | null;
  /** The subjects so far, oldest first. */
  history: Subject[];
  historyIndex: number;
  /** Keys of the subjects of this round. */
  readonly visited: Set<string>;
  /** The layer itself is changing what is followed, so that the old subject's end is no news. */
  isSteering: boolean;
  /** The selection that is about to come is a step in the history, not a new entry. */
  isRetracing: boolean;
}

export function createContextState(layers: SourceLayers): GlobalContextState {
  return {
    layers,
    viewer: null,
    dataManager: null,
    passive: true,
    subject: null,
    subjectMissing: false,
    results: null,
    history: [],
    historyIndex: -1,
    visited: new Set(),
    isSteering: false,
    isRetracing: false,
  };
}

/** The source layers announce their changes at once, while `change` runs. */
export function steer<T>(state: GlobalContextState, change: () => T, { isRetracing = false } = {}): T {
  Object.assign(state, { isSteering: true, isRetracing });
  try {
    return change();
  } finally {
    Object.assign(state, { isSteering: false, isRetracing: false });
  }
}

/** There the camera is taken, and ships and sites are selected without a flight. */
export function isInCockpit(): boolean {
  return globalThis.document?.body.classList.contains('cockpit-mode') ?? false;
}
