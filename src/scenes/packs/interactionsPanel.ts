import { ScreenSpaceEventHandler, ScreenSpaceEventType } from '@cesium/engine';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { raceWithAbort } from '../../lib/abort.ts';
import { element } from '../../lib/element.ts';
import { Lifetime } from '../../lib/lifetime.ts';
import { isPointerFree } from '../../overlay/picking/pointerOwnership.ts';
import { scenePointAt } from '../../overlay/styleLens.ts';
import type { SceneAction, SceneInteraction, SceneShot } from '../document/sceneProject.ts';
import { type FeatureTargets, featureKey, sourceLink } from './packHandle.ts';

export interface InteractionsOptions {
  /** Carries out everything but a card. False when it was refused. */
  execute(action: SceneAction, signal: AbortSignal): Promise<boolean>;
  /** Whether actions may run now. */
  available?(): boolean;
}

export interface InteractionState {
  active: boolean;
  busy: boolean;
  selected: string | null;
  count: number;
}

export type InteractionsPanel = ReturnType<typeof createInteractionsPanel>;

const IDLE: InteractionState = Object.freeze({ active: false, busy: false, selected: null, count: 0 });

/** The actions of a loaded shot, as buttons; a click on a feature points out those that belong to it. One runs at a time. */
export function createInteractionsPanel(viewer: GlobeViewer, { execute, available = () => true }: InteractionsOptions) {
  let shown: Lifetime | null = null;
  let state = IDLE;
  const mayAct = () => isPointerFree() && available();

  function clear(): void {
    shown?.destroy();
    shown = null;
    state = IDLE;
  }

  function activate({ interactions = [] }: SceneShot, targets: FeatureTargets): void {
    clear();
    if (interactions.length === 0) return;
    if (!interactions.every(({ target }) => targets.has(featureKey(target)))) {
      throw new Error('Interaction feature is missing from the loaded pack');
    }
    const lifetime = new Lifetime();
    shown = lifetime;
    state = { ...IDLE, active: true, count: interactions.length };

    const status = element(
      'p',
      { class: 'note', role: 'status' },
      'Select a feature or use Tab and Enter to choose an action.',
    );
    const cardArea = element('div', { 'data-director-action-card': true });
    const buttons = new Map(
      interactions.map((interaction) => {
        const { id, label } = interaction;
        const button = element(
          'button',
          { class: 'btn', type: 'button', 'data-director-action': id, 'aria-pressed': 'false' },
          label,
        );
        lifetime.listen(button, 'click', () => dispatch(interaction));
        return [interaction, button];
      }),
    );
    const panel = element(
      'section',
      { 'aria-label': 'Scene actions', 'data-director-interactions': true },
      element('h2', { class: 'cap' }, 'Scene actions'),
      status,
      ...buttons.values(),
      cardArea,
    );
    viewer.container.append(panel);
    lifetime.add(() => panel.remove());

    const clicks = new ScreenSpaceEventHandler(viewer.canvas);
    lifetime.add(() => clicks.destroy());
    clicks.setInputAction(({ position }: ScreenSpaceEventHandler.PositionedEvent) => {
      const picked = mayAct() && viewer.scene.pick(scenePointAt(viewer.scene, position))?.id;
      const matches = interactions.filter(({ target }) => targets.get(featureKey(target)) === picked);
      if (!matches[0]) return;
      for (const [interaction, button] of buttons) button.classList.toggle('outlined', matches.includes(interaction));
      status.textContent = `Selected feature: ${matches[0].target.featureId}. Choose an action.`;
      buttons.get(matches[0])!.focus({ preventScroll: true });
    }, ScreenSpaceEventType.LEFT_CLICK);

    async function dispatch({ id, action }: SceneInteraction): Promise<void> {
      if (state.busy) return;
      const focused = document.activeElement;
      present({ busy: true, selected: id });
      const isDone = await raceWithAbort(perform(action), lifetime.signal).catch(() => false);
      if (lifetime.destroyed) return;
      present({ busy: false });
      // A button loses the focus while it is disabled.
      if (focused instanceof HTMLElement && document.activeElement === document.body)
        focused.focus({ preventScroll: true });
      status.textContent = isDone ? 'Action complete' : 'Action unavailable or cancelled';
    }

    async function perform(action: SceneAction): Promise<boolean> {
      if (!mayAct()) return false;
      cardArea.replaceChildren();
      if (action.type !== 'card') return execute(action, lifetime.signal);
      cardArea.append(element('p', {}, action.text), ...(action.url ? [sourceLink(action.url)] : []));
      return true;
    }

    function present(change: Partial<InteractionState>): void {
      state = { ...state, ...change };
      for (const [{ id }, button] of buttons) {
        button.disabled = state.busy;
        button.ariaPressed = String(id === state.selected);
        button.classList.toggle('outlined', id === state.selected);
      }
    }
  }

  return { activate, clear, destroy: clear, getState: (): InteractionState => ({ ...state }) };
}
