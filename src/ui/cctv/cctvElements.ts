/** One of the panel's elements, by its id without "cctv-". */
export function cctvElement<Type extends HTMLElement = HTMLButtonElement>(name: string): Type {
  return document.getElementById(`cctv-${name}`) as Type;
}

/** Writing the same text again would make a screen reader repeat it. */
export function setText(element: HTMLElement, text: string): void {
  if (element.textContent !== text) element.textContent = text;
}

export function showSwitch(button: HTMLButtonElement, label: string, isActive: boolean, isUsable: boolean): void {
  setText(button, label);
  button.classList.toggle('active', isActive);
  button.disabled = !isUsable;
}
