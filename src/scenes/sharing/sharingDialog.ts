import { element } from '../../lib/element.ts';
import { Lifetime } from '../../lib/lifetime.ts';
import { SceneDocumentError } from '../document/checks.ts';

const GENERIC_FAILURE = 'Could not complete this action. Check the file, references and selected assets.';

/** A modal dialog that runs one action at a time, and shows in its status line what became of it. */
export class SharingDialog {
  readonly #lifetime = new Lifetime();
  readonly #body = element('div', { class: 'dialog-body' });
  readonly #status = element('p', { class: 'director-dialog-status', role: 'status' });
  readonly #footer = element('footer', { class: 'dialog-foot' });
  #busy = false;

  constructor(title: string) {
    const head = element('header', { class: 'dialog-head' }, element('h2', { class: 'dialog-title' }, title));
    const dialog = element(
      'dialog',
      { class: 'dialog director-sharing-dialog', 'aria-label': title, 'data-director-dialog': true },
      head,
      this.#body,
      this.#status,
      this.#footer,
    );
    this.#footer.append(this.#button('Cancel', () => this.close(), { class: 'btn quiet' }));
    this.#lifetime.listen(dialog, 'close', () => this.close());
    // The page's own shortcuts rest while the dialog is open.
    this.#lifetime.listen(dialog, 'keydown', (event) => event.stopPropagation());
    document.body.append(dialog);
    dialog.showModal();
    this.#lifetime.add(() => {
      dialog.close();
      dialog.remove();
    });
  }

  /** Ends when the dialog closes. */
  get signal(): AbortSignal {
    return this.#lifetime.signal;
  }

  get busy(): boolean {
    return this.#busy;
  }

  close(): void {
    this.#lifetime.destroy();
  }

  say(...paragraphs: string[]): void {
    this.#body.append(...paragraphs.map((text) => element('p', {}, text)));
  }

  setStatus(text: string): void {
    this.#status.textContent = text;
  }

  field<Input extends HTMLElement>(label: string, input: Input): Input {
    input.ariaLabel = label;
    this.#body.append(element('label', {}, element('span', { class: 'note' }, label), input));
    return input;
  }

  bodyActions(actions: Record<string, () => unknown>): void {
    const buttons = Object.entries(actions).map(([label, action]) => this.#button(label, () => this.run(action)));
    this.#body.append(element('div', { class: 'btn-row' }, ...buttons));
  }

  footerAction(label: string, action: () => unknown, attributes?: Record<string, string | true>): HTMLButtonElement {
    return this.#footer.appendChild(this.#button(label, () => this.run(action), attributes));
  }

  async run(action: () => unknown): Promise<void> {
    if (this.#busy || this.#lifetime.destroyed) return;
    this.#busy = true;
    try {
      await action();
    } catch (error) {
      this.setStatus(error instanceof SceneDocumentError ? error.message : GENERIC_FAILURE);
    } finally {
      this.#busy = false;
    }
  }

  #button(label: string, onClick: () => unknown, attributes?: Record<string, string | true>): HTMLButtonElement {
    const button = element('button', { class: 'btn', type: 'button', ...attributes }, label);
    this.#lifetime.listen(button, 'click', onClick);
    return button;
  }
}
