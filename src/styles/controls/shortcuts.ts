import { STYLE_LABELS } from '../stylePresets.ts';

/** The keys "1" to "7". */
const STYLE_KEYS: ReadonlyMap<string, string> = new Map(
  Object.keys(STYLE_LABELS).map((style, index) => [String(index + 1), style]),
);

export interface ShortcutActions {
  setStyle(style: string): void;
  toggleHud(): void;
  toggleOrbit(): void;
  toggleCleanView(): void;
  toggleLayers(): void;
  cycleDetection(): void;
  toggleCctv(): void;
}

const LETTER_KEYS = new Map<string, Exclude<keyof ShortcutActions, 'setStyle'>>([
  ['h', 'toggleHud'],
  ['o', 'toggleOrbit'],
  ['v', 'toggleCleanView'],
  ['f', 'toggleLayers'],
  ['d', 'cycleDetection'],
  ['c', 'toggleCctv'],
]);

export function bindApplicationShortcuts({ actions }: { actions: ShortcutActions }): { destroy(): void } {
  function onKey(event: KeyboardEvent): void {
    // Ctrl+C, Ctrl+F and their like belong to the browser.
    if (event.ctrlKey || event.metaKey || event.altKey) return;
    if (isTypedIntoField(event)) return;
    const style = STYLE_KEYS.get(event.key);
    if (style) actions.setStyle(style);
    const action = LETTER_KEYS.get(event.key.toLowerCase());
    if (action) actions[action]();
  }
  document.addEventListener('keydown', onKey);
  return { destroy: () => document.removeEventListener('keydown', onKey) };
}

export function isTypedIntoField({ target }: KeyboardEvent): boolean {
  return target instanceof HTMLElement && (target.isContentEditable || !!target.closest('input, textarea, select'));
}
