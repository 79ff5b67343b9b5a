/**
 * Everything a controller registers with the page, dropped by one `destroy`.
 * Nothing registered here is called back afterwards.
 */
export class Lifetime {
  #destroyed = false;
  readonly #removers = new Set<() => void>();
  readonly #frames = new Set<number>();
  readonly #timers = new Set<number>();

  get destroyed(): boolean {
    return this.#destroyed;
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
    const id = window.setTimeout(() => {
      this.#timers.delete(id);
      if (!this.#destroyed) callback();
    }, delayMs);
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
    for (const remove of [...this.#removers]) remove();
    for (const id of this.#frames) cancelAnimationFrame(id);
    for (const id of this.#timers) clearTimeout(id);
    this.#frames.clear();
    this.#timers.clear();
  }
}
