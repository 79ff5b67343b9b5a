import { element } from '../../lib/element.ts';
import { styleLabel } from '../../styles/stylePresets.ts';
import type { SceneShot } from '../document/sceneProject.ts';

export interface ShotRowActions {
  select(shot: SceneShot): void;
  load(shot: SceneShot): void;
  rename(shot: SceneShot, title: string): void;
  remove(shot: SceneShot): void;
}

/** Replaces the rows. The list keeps its scroll position, and a button that had the focus has it again. */
export function renderShotRows(list: HTMLElement, shots: readonly SceneShot[], actions: ShotRowActions): void {
  const buttons = () => [...list.querySelectorAll('button')];
  const focused = buttons().indexOf(document.activeElement as HTMLButtonElement);
  const empty = () =>
    element('div', { class: 'empty scene-shot-empty' }, 'No shots yet. Use CAPTURE SHOT to save current look.');
  list.replaceChildren(...(shots.length > 0 ? shots.map((shot) => shotRow(shot, actions)) : [empty()]));
  buttons()[focused]?.focus({ preventScroll: true });
}

export function markActiveShotRow(list: HTMLElement, shotId: string | null): void {
  for (const row of list.querySelectorAll<HTMLElement>('.scene-shot-row')) {
    const isActive = row.classList.toggle('active', row.dataset.sceneShotId === shotId);
    row.ariaCurrent = isActive ? 'true' : null;
    const isInView =
      row.offsetTop >= list.scrollTop && row.offsetTop + row.offsetHeight <= list.scrollTop + list.clientHeight;
    if (isActive && !isInView) list.scrollTop = row.offsetTop;
  }
}

function shotRow(shot: SceneShot, actions: ShotRowActions): HTMLElement {
  const { id, title, visual, durationSec, holdSec } = shot;
  const label = element('span', { class: 'scene-shot-label', title: 'Double-click to rename' }, title);
  label.addEventListener('click', () => actions.select(shot));
  label.addEventListener('dblclick', () => editTitle(label, title, (text) => actions.rename(shot, text)));
  const button = (text: string, classes: string, action: (shot: SceneShot) => void) => {
    const node = element('button', { class: `chip ${classes}`, type: 'button' }, text);
    node.addEventListener('click', () => action(shot));
    return node;
  };
  const buttons = element(
    'span',
    { class: 'scene-shot-actions' },
    button('LOAD', 'scene-shot-btn', actions.load),
    button('DEL', 'scene-shot-btn scene-shot-danger', actions.remove),
  );
  const meta = `${styleLabel(visual.style)} · ${visual.detection.mode} · ${durationSec.toFixed(1)}s + ${holdSec.toFixed(1)}s`;
  return element(
    'div',
    { class: 'scene-shot-row', 'data-scene-shot-id': id },
    element('div', { class: 'scene-shot-top' }, label, buttons),
    element('div', { class: 'note scene-shot-meta' }, meta),
  );
}

/** Enter and leaving the field commit; Escape cancels. */
function editTitle(label: HTMLElement, title: string, rename: (title: string) => void): void {
  if (label.querySelector('input')) return;
  const input = element('input', {
    class: 'field scene-shot-rename',
    'aria-label': 'Shot name',
    value: title,
    maxlength: '4096',
  });
  let isOpen = true;
  const end = (commits: boolean) => {
    if (!isOpen) return;
    isOpen = false;
    const text = input.value.trim();
    label.textContent = title;
    if (commits && text && text !== title) rename(text);
  };
  input.addEventListener('blur', () => end(true));
  input.addEventListener('keydown', (event) => {
    event.stopPropagation();
    if (event.key !== 'Enter' && event.key !== 'Escape') return;
    event.preventDefault();
    end(event.key === 'Enter');
  });
  label.replaceChildren(input);
  input.focus();
  input.select();
}
