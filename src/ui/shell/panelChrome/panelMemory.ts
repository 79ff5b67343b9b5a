import { attempt } from '../../../lib/attempt.ts';
import { safeStorage } from '../../../lib/storage.ts';

const COLLAPSED_KEY = 'zelmora.v6.panelCollapsed.';
const OLD_POSITION_KEY = 'zelmora.v6.panelPos.';
const POSITION_KEY = 'zelmora.v8.panelPos.';
const TOLD_KEY = 'zelmora.v8.layoutResetNotified';

const storage = safeStorage();

/** Whether the user left the panel closed; undefined when that can't be read, null when this browser never knew. */
export function recallCollapsed(panelId: string): boolean | null | undefined {
  const value = storage.read(COLLAPSED_KEY + panelId);
  if (value === null) return null;
  return value === '1' || (value === '0' ? false : undefined);
}

export function keepCollapsed(panelId: string, collapsed: boolean): void {
  storage.write(COLLAPSED_KEY + panelId, collapsed ? '1' : '0');
}

/** Panels could once be dragged about. True, once, when the user did that and finds them moved back. */
export function retirePositions(): boolean {
  const keys = storedKeys();
  for (const key of keys) if (key.startsWith(POSITION_KEY)) storage.remove(key);
  if (storage.read(TOLD_KEY)) return false;
  storage.write(TOLD_KEY, '1');
  return keys.some((key) => key.startsWith(OLD_POSITION_KEY));
}

function storedKeys(): string[] {
  return attempt(() => Object.keys(localStorage)) ?? [];
}
