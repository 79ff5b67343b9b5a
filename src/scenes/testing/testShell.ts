import { setNavigationPolicy } from '../../app/navigation.ts';
import type { SafeStorage } from '../../lib/storage.ts';
import type { SceneShell } from '../director/sceneShell.ts';

/** The page's controls, reduced to what they were last told. */
export function createTestShell() {
  const page = {
    style: 'normal',
    contextMode: 'off',
    recording: false,
    inCockpit: false,
    toasts: [] as string[],
    handOff: () => {},
  };
  setNavigationPolicy({
    order(_, move) {
      if (page.inCockpit) return false;
      page.handOff();
      return move();
    },
    reserve: () => null,
  });
  const shell: SceneShell = {
    getCameraState: () => ({ lat: 1, lon: 2, alt: 3_000, heading: 0, pitch: -90.00000000000001, roll: 0 }),
    subscribeCameraHandoff(listener) {
      page.handOff = listener;
      return () => {};
    },
    clearSearchedLocation() {},
    setRecordingMode: (on) => void Object.assign(page, { recording: on }),
    showToast: (text) => void page.toasts.push(text),
    getVisualState: () => ({ style: page.style }),
    getContextModeState: () => ({ mode: page.contextMode }),
    setContextMode: async (contextMode) => Object.assign(page, { contextMode }) && { ok: true },
    applyVisualState: async ({ style }) => Object.assign(page, { style }),
  };
  return { page, shell };
}

export function memoryStorage(entries: Record<string, string> = {}): SafeStorage & { entries: typeof entries } {
  return {
    entries,
    read: (key) => entries[key] ?? null,
    write: (key, value) => Reflect.set(entries, key, value),
    remove: (key) => Reflect.deleteProperty(entries, key),
  };
}
