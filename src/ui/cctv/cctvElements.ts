import { setText } from '../../lib/dom.ts';

/** One of the panel's elements, by its id without "cctv-". */
export function cctvElement<Type extends HTMLElement = HTMLButtonElement>(name: string): Type {
  return document.getElementById(`cctv-${name}`) as Type;
}

export function showSwitch(button: HTMLButtonElement, label: string, isActive: boolean, isUsable: boolean): void {
  setText(button, label);
  button.classList.toggle('active', isActive);
  button.disabled = !isUsable;
}
