/** A set that forgets its oldest ids beyond a limit. */
export class RecentIds {
  readonly #ids = new Set<string>();
  readonly #max: number;

  constructor(max: number) {
    this.#max = max;
  }

  add(id: string | null | undefined): void {
    if (!id) return;
    this.#ids.add(id);
    if (this.#ids.size > this.#max) this.delete(this.#ids.values().next().value);
  }

  has(id: string | null | undefined): boolean {
    return !!id && this.#ids.has(id);
  }

  /** Whether it was there. */
  delete(id: string | null | undefined): boolean {
    return !!id && this.#ids.delete(id);
  }

  clear(): void {
    this.#ids.clear();
  }
}

/** Unique enough within one conversation: the time, then random characters. */
export function freshId(prefix: string, separator: string, randomLength: number): string {
  return [
    prefix,
    Date.now().toString(36),
    Math.random()
      .toString(36)
      .slice(2, 2 + randomLength),
  ].join(separator);
}
