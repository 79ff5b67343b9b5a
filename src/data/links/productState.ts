/** What a listener receives; everything in it is frozen. */
export interface StateMessage<State, Change> {
  readonly state: State;
  readonly change: Change | null;
  readonly revision: number;
  /** The state at the time of subscribing. */
  readonly initial: boolean;
}

export interface ProductState<State, Change> {
  getSnapshot(): State;
  subscribe(listener: StateListener<State, Change>, options?: { emitCurrent?: boolean }): () => void;
  /** Tells everyone the state of this moment; false when the store is destroyed. */
  publish(change?: Change | null): boolean;
  destroy(): void;
}

export type StateListener<State, Change> = (message: StateMessage<State, Change>) => void;

/**
 * Tells listeners of changes in a component that keeps its own state. Each hears every later revision once, in order;
 * what a listener publishes while it is told waits until the others have heard the current one.
 */
export function createProductState<State, Change = unknown>(source: () => State): ProductState<State, Change> {
  interface Subscription {
    readonly listener: StateListener<State, Change>;
    seenRevision: number;
  }
  const subscriptions = new Set<Subscription>();
  let queue: StateMessage<State, Change>[] = [];
  let revision = 0;
  let delivering = false;
  let destroyed = false;
  let lastSnapshot: State;

  function getSnapshot(): State {
    if (!destroyed) lastSnapshot = freezeProductState(source());
    return lastSnapshot;
  }

  function deliver(): void {
    delivering = true;
    for (let message = queue.shift(); message; message = queue.shift()) {
      for (const subscription of [...subscriptions]) {
        if (!subscriptions.has(subscription) || subscription.seenRevision >= message.revision) continue;
        subscription.seenRevision = message.revision;
        tell(subscription.listener, message);
      }
    }
    delivering = false;
  }

  function tell(listener: StateListener<State, Change>, message: StateMessage<State, Change>): void {
    try {
      listener(message);
    } catch (error) {
      console.error('Product state listener failed', error);
    }
  }

  return Object.freeze({
    getSnapshot,
    subscribe(listener: StateListener<State, Change>, { emitCurrent = true } = {}) {
      if (typeof listener !== 'function') throw new TypeError('Expected a state listener');
      if (destroyed) return () => {};
      const subscription = { listener, seenRevision: revision };
      subscriptions.add(subscription);
      if (emitCurrent) tell(listener, Object.freeze({ state: getSnapshot(), change: null, revision, initial: true }));
      return () => {
        subscriptions.delete(subscription);
      };
    },
    publish(change: Change | null = null) {
      if (destroyed) return false;
      const message = { state: getSnapshot(), change: freezeProductState(change), revision: revision + 1 };
      revision += 1;
      queue.push(Object.freeze({ ...message, initial: false }));
      if (!delivering) deliver();
      return true;
    },
    destroy() {
      destroyed = true;
      subscriptions.clear();
      queue = [];
    },
  });
}

/** A frozen copy; only plain data can be copied. */
function freezeProductState<T>(value: T, path: readonly unknown[] = []): T {
  if (value === null || ['string', 'number', 'boolean', 'undefined'].includes(typeof value)) return value;
  if (typeof value !== 'object') throw new TypeError('Product state must contain plain data');
  if (path.includes(value)) throw new TypeError('Circular product state');
  const inside = [...path, value];
  if (Array.isArray(value)) return Object.freeze(value.map((item) => freezeProductState(item, inside))) as T;
  const prototype = Object.getPrototypeOf(value);
  if (prototype !== null && prototype !== Object.prototype) {
    throw new TypeError('Product state must contain plain records');
  }
  return Object.freeze(
    Object.fromEntries(Object.entries(value).map(([key, item]) => [key, freezeProductState(item, inside)])),
  ) as T;
}
