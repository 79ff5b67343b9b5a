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

export function safeStorage(open: () => Storage = () => localStorage): SafeStorage {
  return {
    read(key) {
      try {
        return open().getItem(key);
      } catch {
        return null;
      }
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
