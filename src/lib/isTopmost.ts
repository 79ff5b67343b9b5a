/** Whether a dialog is in sight and nothing lies over its middle. */
export function isTopmost(dialog: HTMLElement): boolean {
  if (!dialog.checkVisibility()) return false;
  const { left, top, width, height } = dialog.getBoundingClientRect();
  const hit = document.elementFromPoint(left + width / 2, top + height / 2);
  return hit === null || dialog.contains(hit); // null: its middle lies outside the window
}
