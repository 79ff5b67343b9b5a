import { element, setAttributes } from '../../lib/element.ts';

/**
 * The engine's list of data attributions answers only to a pointer. This opens, closes and leaves it by keyboard.
 * False when the page has no such list.
 */
export function enableCreditLightboxKeyboard(page: Document): boolean {
  const expand = page.querySelector<HTMLElement>('#globe-credits .cesium-credit-expand-link');
  const lightbox = page.querySelector<HTMLElement>('.cesium-credit-lightbox');
  const close = lightbox?.querySelector<HTMLElement>('.cesium-credit-lightbox-close');
  if (!expand || !lightbox || !close) return false;

  lightbox.id ||= 'globe-credit-lightbox';
  setAttributes(lightbox, { role: 'dialog', 'aria-label': 'Data attribution' });
  setAttributes(expand, {
    role: 'button',
    tabindex: '0',
    'aria-haspopup': 'dialog',
    'aria-controls': lightbox.id,
    'aria-expanded': 'false',
  });
  setAttributes(close, { role: 'button', tabindex: '0', 'aria-label': 'Close data attribution' });
  if (expand.dataset.zlmKeyboardReady === 'true') return true;
  expand.dataset.zlmKeyboardReady = 'true';

  pressByKeyboard(expand);
  pressByKeyboard(close);
  lightbox.addEventListener('keydown', (event) => {
    if (event.key !== 'Escape' || event.defaultPrevented) return;
    event.preventDefault();
    event.stopPropagation();
    close.click();
  });
  const closed = () => {
    expand.setAttribute('aria-expanded', 'false');
    expand.focus();
  };
  const shownCredits = element('ul');
  lightbox.querySelector('ul')?.before(shownCredits);
  expand.addEventListener('click', () => {
    // A narrow page has no room for all of its credits beside the link, so the list repeats them.
    const shown = page.querySelectorAll('#globe-credits .cesium-credit-textContainer > :not(.cesium-credit-delimiter)');
    shownCredits.replaceChildren(...[...shown].map((credit) => element('li', {}, credit.cloneNode(true))));
    expand.setAttribute('aria-expanded', 'true');
    close.focus();
  });
  close.addEventListener('click', closed);
  lightbox.parentElement?.addEventListener('click', ({ target }) => {
    if (!lightbox.contains(target as Node)) closed();
  });
  return true;
}

/** As a button does: Enter acts at once, Space when it is let go. */
function pressByKeyboard(element: HTMLElement): void {
  let armed = false;
  element.addEventListener('keydown', (event) => {
    if (event.key !== 'Enter' && event.key !== ' ') return;
    event.preventDefault();
    if (event.repeat) return;
    if (event.key === 'Enter') element.click();
    else armed = true;
  });
  element.addEventListener('keyup', (event) => {
    if (event.key !== ' ') return;
    event.preventDefault();
    if (armed) element.click();
    armed = false;
  });
  element.addEventListener('blur', () => {
    armed = false;
  });
}
