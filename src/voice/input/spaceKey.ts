/** Where Space already means something, and where it is free for push-to-talk. */

const roles = (names: string) =>
  names
    .split(' ')
    .map((role) => `[role="${role}"]`)
    .join(',');

const NATIVE_SPACE_CONTROL_SELECTOR = [
  'button,input,textarea,select,option,a[href],summary,audio[controls],video[controls],[contenteditable],[tabindex]',
  roles('button checkbox combobox link listbox menuitem menuitemcheckbox menuitemradio option radio'),
  roles('searchbox slider spinbutton switch tab textbox treeitem'),
].join(',');
const TEXT_ENTRY_SELECTOR = `[contenteditable],textarea,${roles('textbox searchbox spinbutton')}`;
const TEXT_INPUT_TYPE = /^(text|search|email|url|tel|password|number|date|datetime-local|month|week|time)$/;

export const isSpaceKey = ({ code, key }: KeyboardEvent): boolean => code === 'Space' || key === ' ';

export function isPushToTalkKeyEvent(event: KeyboardEvent): boolean {
  const hasModifier = event.altKey || event.ctrlKey || event.metaKey || event.shiftKey;
  return isSpaceKey(event) && !event.defaultPrevented && !hasModifier && !isTextEntryTarget(event.target);
}

/** The control that a tap on Space would activate. The globe's canvases take the focus, but are no controls. */
export function nativeSpaceControl(target: EventTarget | null): HTMLElement | null {
  if (!(target instanceof Element) || target instanceof HTMLCanvasElement) return null;
  return target.closest<HTMLElement>(NATIVE_SPACE_CONTROL_SELECTOR);
}

function isTextEntryTarget(target: EventTarget | null): boolean {
  if (!(target instanceof Element)) return false;
  return target.closest(TEXT_ENTRY_SELECTOR) !== null || TEXT_INPUT_TYPE.test(target.closest('input')?.type ?? '');
}
