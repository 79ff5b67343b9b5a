/** A least-recently-used cache with a size limit in bytes. */
export interface MemoryCache<T> {
  get(key: string): T | undefined;
  set(key: string, value: T): void;
  readonly size: number;
  readonly bytes: number;
}

export function createMemoryCache<T>(maxBytes: number): MemoryCache<T> {
  const entries = new Map<string, { value: T; bytes: number }>();
  let total = 0;

  function remove(key: string): void {
    total -= entries.get(key)?.bytes ?? 0;
    entries.delete(key);
  }

  return {
    get(key) {
      const entry = entries.get(key);
      if (!entry) return undefined;
      entries.delete(key);
      entries.set(key, entry);
      return entry.value;
    },
    set(key, value) {
      remove(key);
      const bytes = roughBytes(value) + 2 * key.length;
      if (bytes > maxBytes) return; // it would push out everything else, and then go itself
      entries.set(key, { value, bytes });
      total += bytes;
      for (const oldest of entries.keys()) {
        if (total <= maxBytes) break;
        remove(oldest);
      }
    },
    get size() {
      return entries.size;
    },
    get bytes() {
      return total;
    },
  };
}

const SAMPLED_ITEMS = 8;

/** What a value takes up in memory; long lists are judged by a few of their items. */
function roughBytes(value: unknown, seen = new Set<object>()): number {
  if (typeof value === 'string') return 16 + value.length;
  if (typeof value !== 'object' || value === null || seen.has(value)) return 8;
  seen.add(value);
  if (ArrayBuffer.isView(value) || value instanceof ArrayBuffer) return 64 + value.byteLength;
  if (value instanceof Map || value instanceof Set) return 64 + roughBytes([...value], seen);
  const items = Array.isArray(value) ? value : Object.values(value);
  const step = Math.max(1, Math.floor(items.length / SAMPLED_ITEMS));
  let sampled = 0;
  let bytes = 0;
  for (let index = 0; index < items.length; index += step) {
    bytes += 8 + roughBytes(items[index], seen);
    sampled++;
  }
  return 32 + (sampled && (bytes / sampled) * items.length);
}
