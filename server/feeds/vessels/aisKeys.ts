import { MINUTE_MS } from '../../upstream/upstream.ts';

/** AISStream has refused valid keys, so a refused one gets another try after this pause. */
const REFUSED_PAUSE_MS = 30 * MINUTE_MS;
/** A page's key is forgotten when no request has brought it for so long. */
const PAGE_KEY_LIFETIME_MS = 30 * MINUTE_MS;
/** Pages ask every minute. Two of them with different keys must not make the connection go back and forth. */
const PAGE_KEY_HOLD_MS = 2 * MINUTE_MS;

/** Which key the one connection uses: the server's own, else the one that a page brought. Memory only. */
export class AisKeys {
  readonly #now: () => number;
  readonly #refusedUntil = new Map<string, number>();
  #page: { key: string; seenAt: number } | null = null;
  own: string | undefined;

  constructor(now: () => number) {
    this.#now = now;
  }

  offer(key: string): void {
    const page = this.#page;
    const isHeld = page && page.key !== key && !this.#isRefused(page.key) && this.#pageKeyAge() < PAGE_KEY_HOLD_MS;
    if (!isHeld) this.#page = { key, seenAt: this.#now() };
  }

  refuse(key: string): void {
    for (const old of this.#refusedUntil.keys()) if (!this.#isRefused(old)) this.#refusedUntil.delete(old);
    this.#refusedUntil.set(key, this.#now() + REFUSED_PAUSE_MS);
  }

  /** A page's key that is in use stays in use when the pause of the server's own key ends. */
  choose(inUse?: string): string | undefined {
    if (this.#pageKeyAge() > PAGE_KEY_LIFETIME_MS) this.#page = null;
    const pageKey = this.#page?.key;
    if (inUse && inUse === pageKey && this.own && this.#refusedUntil.has(this.own)) return inUse;
    return [this.own, pageKey].find((key) => key && !this.#isRefused(key));
  }

  #pageKeyAge(): number {
    return this.#page ? this.#now() - this.#page.seenAt : 0;
  }

  #isRefused(key: string): boolean {
    return this.#now() < (this.#refusedUntil.get(key) ?? 0);
  }
}
