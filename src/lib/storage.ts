import { attempt } from './attempt.ts';

/**
 * The browser's storage, which may be full, blocked or absent. Reading then finds nothing, and writing answers false,
 * so that callers can tell the user.
 */
export interface SafeStorage {
  read(key: string): string | null;
  write(key: string, value: string): boolean;
  remove(key: string): boolean;
}

/** For a page that must leave no trace: it reads what is there, and forgets what it writes. */
export function readOnlyStorage({ read }: SafeStorage = safeStorage()): SafeStorage {
  return { read, write: () => true, remove: () => true };
}

/** The value of stored JSON; undefined when it is broken, null when there is none. */
export function readJson(storage: SafeStorage, key: string): unknown {
  return attempt(() => JSON.parse(storage.read(key) ?? 'null'));
}

export function safeStorage(open: () => Storage = () => localStorage): SafeStorage {
  return {
    read(key) {
      return attempt(() => open().getItem(key)) ?? null;
    },
    write(key, value) {
      try {
        open().setItem(key, value);
        return true;
      } catch {
        return false;
      }
    },
    remove(key) {
      try {
        open().removeItem(key);
        return true;
      } catch {
        return false;
      }
    },
  };
}
