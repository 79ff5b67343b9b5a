import { messageOf } from '../../../contract/messageOf.ts';
import type { LayerParams } from '../../data/dataLayer.ts';
import type { StreetLevelLayer } from '../../layers/imagery/street/streetLevelLayer.ts';
import type { StreetLevelUIState } from '../../layers/imagery/street/uiState.ts';
import { element } from '../../lib/element.ts';
import { Lifetime } from '../../lib/lifetime.ts';
import { bindRadioGroup, renderRadioGroup } from '../../lib/radioGroup.ts';
import { assignChanged, renderKeyed } from '../../lib/reconcile.ts';
import { safeStorage } from '../../lib/storage.ts';
import { renderToggleChips } from '../dataPanel/toggleChips.ts';
import { buildStreetPanelView, SINCE_STOPS, type StreetPanelView } from './streetPanelView.ts';
import { showAsDialog } from './viewerDialog.ts';

const STREET_RENDER_MODE_STORAGE_KEY = 'zlm:street-level:render-mode';
const TOGGLE_FAILED_TEXT = 'Street Level toggle failed';

/** Switches and filters go through the data manager, so that links and this browser remember them. */
interface StreetPanelActions {
  /** Or about to be. */
  isEnabled(): boolean;
  setEnabled(on: boolean): Promise<unknown>;
  setParams(params: LayerParams): void;
  /** A photo was chosen. */
  expandPanel(): void;
  showToast(text: string): void;
}

export interface StreetLevelPanelOptions {
  root: HTMLElement;
  layer: StreetLevelLayer;
  actions: StreetPanelActions;
}

export type StreetLevelPanel = ReturnType<typeof createStreetLevelPanel>;

/** A photo was chosen. One that the viewer steps to by itself doesn't count. */
const isOpening = ({ street }: StreetLevelUIState) => street.open && street.loading;

/** The controls of the Street Level layer, and the home of its photo viewer. */
export function createStreetLevelPanel({ root, layer, actions }: StreetLevelPanelOptions) {
  const lifetime = new Lifetime();
  // Found once, since the viewer's controls leave the panel while it is expanded.
  const parts = new Map([...root.querySelectorAll<HTMLElement>('[id^="sl-"]')].map((node) => [node.id, node]));
  const part = <Part extends HTMLElement = HTMLButtonElement>(id: string) => parts.get(`sl-${id}`) as Part;
  const [area, host, since] = [part('viewer-wrap'), part('viewer'), part<HTMLInputElement>('since')];
  let state = layer.getUIState();
  let view: StreetPanelView;
  let dialog: Lifetime | null = null;
  let isResizeDue = false;

  function render(next: StreetLevelUIState): void {
    const wasOpening = isOpening(state);
    state = next;
    view = buildStreetPanelView(state);
    const { text, tone, title } = view.status;
    const className = tone ? `sl-status is-${tone}` : 'sl-status';
    assignChanged(root.dataset, { slEnabled: String(state.enabled) });
    assignChanged(part('status'), { textContent: text, title, className, ariaPressed: String(state.enabled) });
    renderToggleChips(part('provider-chips'), view.providers);
    assignChanged(part('error'), { hidden: !view.error });
    assignChanged(part('error-text'), { textContent: view.error ?? '' });
    assignChanged(part('coverage-meta'), { textContent: view.meta });
    renderFilters();
    renderViewer();
    if (isOpening(state) && !wasOpening) actions.expandPanel();
  }

  function renderFilters(): void {
    assignChanged(part('controls'), { disabled: view.controlsDisabled });
    renderRadioGroup(part('pano'), state.filter.pano, 'is-active');
    if (document.activeElement !== since) assignChanged(since, { value: String(view.since.index) });
    if (since.valueAsNumber === view.since.index) labelSince(view.since.label);
    renderKeyed(
      part('legend'),
      state.legend.map((entry) => ({ ...entry, id: entry.key })),
      {
        idAttribute: 'key',
        create({ label, color }) {
          const swatch = element('span', { class: 'rail-card-legend-swatch' });
          swatch.style.background = color;
          return element('li', { class: 'rail-card-legend-entry' }, swatch, label);
        },
      },
    );
  }

  function labelSince(label: string): void {
    assignChanged(part('since-label'), { textContent: label });
    assignChanged(since, { ariaValueText: label });
  }

  function renderViewer(): void {
    const { open, follow, followAvailable, renderMode, externalUrl } = state.street;
    const { loading, captionLeft, captionRight, linkLabel, followTitle } = view.viewer;
    if (!open && !dialog && area.contains(document.activeElement)) part('status').focus();
    assignChanged(area, { hidden: !open });
    if (!open) setViewerExpanded(false);
    assignChanged(part('viewer-placeholder'), { hidden: !loading });
    assignChanged(part('follow-btn'), { ariaPressed: String(follow), disabled: !followAvailable, title: followTitle });
    part('follow-btn').classList.toggle('active', follow);
    renderRadioGroup(part('render'), renderMode, 'is-active');
    assignChanged(part('image-by'), { textContent: captionLeft });
    assignChanged(part('image-when'), { textContent: captionRight });
    const link = externalUrl ? { hidden: false, href: externalUrl, textContent: linkLabel } : { hidden: true };
    assignChanged(part<HTMLAnchorElement>('image-link'), link);
  }

  function setViewerExpanded(expanded: boolean): void {
    if (expanded === (dialog !== null)) return;
    const button = part('viewer-expand');
    const fallbackFocus = () => (area.hidden ? part('status') : button);
    dialog?.destroy();
    dialog = expanded ? showAsDialog(area, () => setViewerExpanded(false), fallbackFocus) : null;
    assignChanged(button, { ariaPressed: String(expanded), ariaLabel: expanded ? 'Shrink' : 'Expand' });
    button.firstElementChild!.textContent = expanded ? '⤡' : '⤢';
    button.lastElementChild!.textContent = expanded ? 'SHRINK' : 'EXPAND';
    requestViewerResize();
  }

  function requestViewerResize(): void {
    if (isResizeDue) return;
    isResizeDue = true;
    lifetime.frame(() => {
      isResizeDue = false;
      if (host.clientWidth > 0 && host.clientHeight > 0) layer.resizeViewer();
    });
  }

  function setEnabled(on: boolean, failureText: string): void {
    actions.setEnabled(on).catch((error: unknown) => actions.showToast(messageOf(error) || failureText));
  }

  function onChipClick({ target }: MouseEvent): void {
    const chipId = (target as Element).closest<HTMLElement>('[data-chip-id]')?.dataset.chipId;
    const chip = view.providers.find(({ id }) => id === chipId);
    if (!chip) return;
    if (view.controlsDisabled) actions.showToast(chip.title!);
    else if (!chip.active) {
      actions.setParams({ [chip.id]: true });
      if (!actions.isEnabled()) setEnabled(true, 'Street Level could not start');
    } else if (view.providers.some((other) => other.active && other !== chip)) actions.setParams({ [chip.id]: false });
    else setEnabled(false, TOGGLE_FAILED_TEXT);
  }

  function chooseRenderMode(mode: string | null): void {
    if (mode !== 'fill' && mode !== 'letterbox') return;
    layer.setViewerRenderMode(mode);
    safeStorage().write(STREET_RENDER_MODE_STORAGE_KEY, mode);
  }

  const stop = () => SINCE_STOPS[since.valueAsNumber]!;
  lifetime.listen(since, 'input', () => labelSince(stop().label));
  lifetime.listen(since, 'change', () => actions.setParams({ sinceDays: stop().days }));
  lifetime.listen(part('status'), 'click', () => setEnabled(!actions.isEnabled(), TOGGLE_FAILED_TEXT));
  lifetime.listen(part('provider-chips'), 'click', onChipClick);
  lifetime.listen(part('follow-btn'), 'click', () => layer.setFollow(!state.street.follow));
  lifetime.listen(part('viewer-close'), 'click', layer.closeViewer);
  lifetime.listen(part('viewer-expand'), 'click', () => setViewerExpanded(!dialog));
  bindRadioGroup(part('pano'), (pano) => actions.setParams({ pano }), lifetime.signal);
  bindRadioGroup(part('render'), chooseRenderMode, lifetime.signal);
  chooseRenderMode(safeStorage().read(STREET_RENDER_MODE_STORAGE_KEY));

  const sizeWatch = new ResizeObserver(requestViewerResize);
  sizeWatch.observe(host);
  lifetime.add(() => sizeWatch.disconnect());
  layer.attachViewerHost(host);
  lifetime.add(() => layer.attachViewerHost(null));
  lifetime.add(() => dialog?.destroy());
  lifetime.add(layer.subscribe(render));
  render(state);

  return {
    isViewerExpanded: () => dialog !== null,
    setViewerExpanded,
    destroy: () => lifetime.destroy(),
  };
}
