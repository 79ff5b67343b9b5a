/** Who hears of one kind of event. What a listener throws is logged, and the others still hear. */
export class Listeners<Event = void> {
  readonly #listeners = new Set<(event: Event) => unknown>();
  readonly #name: string;

  /** The name is for the log, such as "[Data] activity listener". */
  constructor(name: string) {
    this.#name = name;
  }

  /** Returns the removal. Anything but a function is ignored. */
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

  /** Those added while the event is told don't hear it, and those removed meanwhile no longer do. */
  *#present(): Generator<(event: Event) => unknown, void> {
    for (const listener of [...this.#listeners]) {
      if (this.#listeners.has(listener)) yield listener;
    }
  }

  #logError(error: unknown): void {
    console.warn(`${this.#name} error:`, error);
  }
}
