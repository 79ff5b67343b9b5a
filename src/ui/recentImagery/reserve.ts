import { assignChanged } from '../../lib/reconcile.ts';

/** A control that doesn't apply keeps its place unseen, so that nothing in the panel jumps. */
export function reserve(control: HTMLButtonElement, isReserved: boolean, disabled = false): void {
  control.classList.toggle('reserved', isReserved);
  assignChanged(control, { disabled: isReserved || disabled });
}

export function setPressed(control: HTMLElement, isPressed: boolean): void {
  control.classList.toggle('active', isPressed);
  assignChanged(control, { ariaPressed: String(isPressed) });
}
