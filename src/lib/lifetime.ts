/**
 * Collects the cleanups of a controller or a layer (listeners, timers, objects). `destroy` runs them, newest first.
 * Nothing registered here is called back afterwards.
 */
export class Lifetime {
  #destroyed = false;
  readonly #ending = new AbortController();
  readonly #removers = new Set<() => void>();
  readonly #frames = new Set<number>();
  readonly #timers = new Set<number>();

  get destroyed(): boolean {
    return this.#destroyed;
  }

  /** Aborts on `destroy`. */
  get signal(): AbortSignal {
    return this.#ending.signal;
  }

  /** Registers a cleanup; after `destroy` it runs at once. Returns a function that runs it early. It runs only once. */
  add(removal: () => unknown): () => void {
    const remove = () => {
      if (this.#removers.delete(remove)) removal();
    };
    this.#removers.add(remove);
    if (this.#destroyed) remove();
    return remove;
  }

  interval(callback: () => void, everyMs: number): () => void {
    const id = setInterval(callback, everyMs);
    return this.add(() => clearInterval(id));
  }

  listen<Type extends keyof WindowEventMap>(
    target: EventTarget | null | undefined,
    type: Type,
    handler: (event: WindowEventMap[Type]) => unknown,
    options?: AddEventListenerOptions | boolean,
  ): () => void;
  listen(
    target: EventTarget | null | undefined,
    type: string,
    handler: (event: Event) => unknown,
    options?: AddEventListenerOptions | boolean,
  ): () => void;
  listen(
    target: EventTarget | null | undefined,
    type: string,
    handler: (event: never) => unknown,
    options?: AddEventListenerOptions | boolean,
  ): () => void {
    if (this.#destroyed || !target) return () => {};
    const once = typeof options === 'object' && options.once;
    const listener = (event: Event) => {
      if (once) remove();
      return this.#destroyed ? undefined : handler(event as never);
    };
    const remove = () => {
      target.removeEventListener(type, listener, options);
      this.#removers.delete(remove);
    };
    target.addEventListener(type, listener, options);
    this.#removers.add(remove);
    return remove;
  }

  frame(callback: (timestamp: number) => void): number | null {
    if (this.#destroyed) return null;
    const id = requestAnimationFrame((timestamp) => {
      this.#frames.delete(id);
      if (!this.#destroyed) callback(timestamp);
    });
    this.#frames.add(id);
    return id;
  }

  timeout(callback: () => void, delayMs: number): number | null {
    if (this.#destroyed) return null;
    const id = setTimeout(() => {
      this.#timers.delete(id);
      if (!this.#destroyed) callback();
    }, delayMs) as unknown as number;
    this.#timers.add(id);
    return id;
  }

  cancelTimeout(id: number | null): void {
    if (id === null) return;
    clearTimeout(id);
    this.#timers.delete(id);
  }

  destroy(): void {
    if (this.#destroyed) return;
    this.#destroyed = true;
    this.#ending.abort();
    for (const remove of [...this.#removers].reverse()) {
      try {
        remove();
      } catch (error) {
        console.warn('[Lifetime] A removal failed:', error);
      }
    }
    for (const id of this.#frames) cancelAnimationFrame(id);
    for (const id of this.#timers) clearTimeout(id);
    this.#frames.clear();
    this.#timers.clear();
  }
}
