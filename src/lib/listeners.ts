/** The listeners of one kind of event. When one throws, the error is logged and the others are still called. */
export class Listeners<Event = void> {
  readonly #listeners = new Set<(event: Event) => unknown>();
  readonly #name: string;

  /** The name is for the log, such as "[Data] activity listener". */
  constructor(name: string) {
    this.#name = name;
  }

  /** Returns a function that removes the listener. Anything but a function is ignored. */
  add(listener: (event: Event) => unknown): () => void {
    if (typeof listener !== 'function') return () => {};
    this.#listeners.add(listener);
    return () => {
      this.#listeners.delete(listener);
    };
  }

  get size(): number {
    return this.#listeners.size;
  }

  clear(): void {
    this.#listeners.clear();
  }

  publish(event: Event): void {
    for (const listener of this.#present()) {
      try {
        listener(event);
      } catch (error) {
        this.#logError(error);
      }
    }
  }

  /** Asks one listener after the other, waiting for each, until one gives the answer looked for. */
  async ask<Answer>(event: Event, read: (answer: unknown) => Answer | null): Promise<Answer | null> {
    for (const listener of this.#present()) {
      try {
        const answer = read(await listener(event));
        if (answer !== null) return answer;
      } catch (error) {
        this.#logError(error);
      }
    }
    return null;
  }

  /** Skips listeners that are added or removed while the event is being sent. */
  *#present(): Generator<(event: Event) => unknown, void> {
    for (const listener of [...this.#listeners]) {
      if (this.#listeners.has(listener)) yield listener;
    }
  }

  #logError(error: unknown): void {
    console.warn(`${this.#name} error:`, error);
  }
}
