/**
 * Calls back when the element's own transition ends, and after `mostMs` at the latest. Returns a function that cancels
 * it.
 */
export function afterTransition(node: HTMLElement, mostMs: number, callback: () => void): () => void {
  const waiting = new AbortController();
  const timer = setTimeout(finish, mostMs);
  node.addEventListener('transitionend', ({ target }) => target === node && finish(), { signal: waiting.signal });

  function cancel(): void {
    clearTimeout(timer);
    waiting.abort();
  }

  function finish(): void {
    cancel();
    callback();
  }

  return cancel;
}
