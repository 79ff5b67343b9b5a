import { clamp } from '../../lib/clamp.ts';
import type { WorldOverlayEntry, WorldOverlaySourceOptions } from '../worldOverlayEntry.ts';
import { OverlayLabel } from './overlayLabel.ts';
import { normalizeOverlayEntry, type SettledEntry } from './settledEntry.ts';

type SourceOptions = Readonly<Required<WorldOverlaySourceOptions>>;

/** Hears of every entry, and of its earlier form if there was one. */
export type PublishListener = (entry: SettledEntry, before: SettledEntry | undefined) => void;

const DEFAULT_COHORT_LIMIT = 256;
export const MAX_COHORT_LIMIT = 900;

const DEFAULT_OPTIONS: SourceOptions = {
  visible: true,
  hideInCockpit: false,
  alpha: 1,
  cohortLimit: DEFAULT_COHORT_LIMIT,
  collisionCapacity: 96,
  maxVisible: Number.POSITIVE_INFINITY,
  moving: false,
  solveIntervalMs: 125,
};

/** Everything that one layer has on the overlay. */
export class OverlaySource {
  readonly id: string;
  options = DEFAULT_OPTIONS;
  /** Its labels may be seen now. */
  isShown = true;
  /** By entry id, in the order of publishing. */
  labels = new Map<string, OverlayLabel>();
  /** Those that ask no arbiter. */
  protectedLabels: OverlayLabel[] = [];
  /** The others, by collision group. */
  groups = new Map<string, OverlayLabel[]>();

  readonly #onPublish: PublishListener;

  constructor(id: string, onPublish: PublishListener) {
    this.id = id;
    this.#onPublish = onPublish;
  }

  /** Merges what is given into the options in force. */
  configure(given: WorldOverlaySourceOptions): void {
    const { options } = this;
    this.options = {
      visible: given.visible === undefined ? options.visible : given.visible !== false,
      hideInCockpit: given.hideInCockpit === undefined ? options.hideInCockpit : given.hideInCockpit === true,
      moving: given.moving === undefined ? options.moving : given.moving === true,
      alpha: clamp(numberOr(given.alpha, options.alpha, options.alpha), 0, 1),
      cohortLimit: clamp(
        Math.floor(numberOr(given.cohortLimit, options.cohortLimit, DEFAULT_COHORT_LIMIT) || DEFAULT_COHORT_LIMIT),
        1,
        MAX_COHORT_LIMIT,
      ),
      collisionCapacity: Math.max(0, Math.floor(numberOr(given.collisionCapacity, options.collisionCapacity, 96))),
      maxVisible: Math.max(0, numberOr(given.maxVisible, options.maxVisible, Number.POSITIVE_INFINITY)),
      solveIntervalMs: Math.max(0, numberOr(given.solveIntervalMs, options.solveIntervalMs, 0)),
    };
  }

  /** Takes the place of all entries published before. Labels that stay are kept, so that they don't fade in again. */
  replace(given: readonly WorldOverlayEntry[]): void {
    const entries = given.map((entry) => normalizeOverlayEntry(this.id, entry));
    const previous = this.labels;
    this.labels = new Map();
    for (const entry of entries) this.#publish(entry, previous.get(entry.id));
    this.#group();
  }

  upsert(given: WorldOverlayEntry): void {
    const entry = normalizeOverlayEntry(this.id, given);
    this.#publish(entry, this.labels.get(entry.id));
    this.#group();
  }

  remove(entryId: string): boolean {
    const removed = this.labels.delete(entryId);
    if (removed) this.#group();
    return removed;
  }

  clear(): void {
    this.labels = new Map();
    this.#group();
  }

  #publish(entry: SettledEntry, known: OverlayLabel | undefined): void {
    this.#onPublish(entry, known?.entry);
    if (known) known.entry = entry;
    this.labels.set(entry.id, known ?? new OverlayLabel(entry, this));
  }

  #group(): void {
    this.protectedLabels = [];
    this.groups = new Map();
    for (const label of this.labels.values()) {
      const { entry } = label;
      if (entry.isProtected) {
        this.protectedLabels.push(label);
        continue;
      }
      const group = this.groups.get(entry.collisionGroup);
      if (group) group.push(label);
      else this.groups.set(entry.collisionGroup, [label]);
    }
  }
}

/** A missing value keeps the one in force, one that is no number gives the default. */
function numberOr(given: unknown, inForce: number, fallback: number): number {
  if (given === undefined || given === null) return inForce;
  const value = Number(given);
  return Number.isNaN(value) ? fallback : value;
}
