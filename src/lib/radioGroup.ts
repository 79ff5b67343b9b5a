import { assignChanged } from './reconcile.ts';

const radiosOf = (group: Element) => [...group.querySelectorAll<HTMLButtonElement>('button[role="radio"]')];

/** Marks the button with this value as chosen, and makes it the group's only stop for Tab. */
export function renderRadioGroup(group: Element, value: string, chosenClass: string): void {
  for (const button of radiosOf(group)) {
    const isChosen = button.value === value;
    button.classList.toggle(chosenClass, isChosen);
    assignChanged(button, { ariaChecked: String(isChosen), tabIndex: isChosen ? 0 : -1 });
  }
}

/** Reports the value of the button that is clicked, or reached by the arrow keys, Home or End. */
export function bindRadioGroup(group: Element, onChoose: (value: string) => void, signal: AbortSignal): void {
  const buttons = radiosOf(group);
  for (const [index, button] of buttons.entries()) {
    const [next, previous] = [(index + 1) % buttons.length, index - 1];
    const places = { ArrowRight: next, ArrowDown: next, ArrowLeft: previous, ArrowUp: previous, Home: 0, End: -1 };
    const onKey = (event: KeyboardEvent) => {
      if (!(event.key in places)) return;
      event.preventDefault();
      const target = buttons.at(places[event.key as keyof typeof places])!;
      target.focus();
      if (target !== button) target.click();
    };
    button.addEventListener('click', () => onChoose(button.value), { signal });
    button.addEventListener('keydown', onKey, { signal });
  }
}
