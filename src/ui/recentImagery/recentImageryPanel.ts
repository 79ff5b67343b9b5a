import { messageOf } from '../../../contract/messageOf.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import type { RecentImageryBoxTool } from '../../layers/imagery/recent/boxTool.ts';
import type { RecentImageryLayer } from '../../layers/imagery/recent/recentImageryLayer.ts';
import { RECENT_IMAGERY_LAYER_ID, SLOTS, type Slot } from '../../layers/imagery/recent/recentImageryState.ts';
import { element } from '../../lib/element.ts';
import { Lifetime } from '../../lib/lifetime.ts';
import { bindRadioGroup, renderRadioGroup } from '../../lib/radioGroup.ts';
import { assignChanged } from '../../lib/reconcile.ts';
import { createRailCard } from '../railCards/railCard.ts';
import { createRailCardBlocks } from '../railCards/railCardBlocks.ts';
import { createDayStrip } from './dayStrip.ts';
import { createDivider } from './divider.ts';
import { exportPicture } from './exportPicture.ts';
import { countText, dayInSlot, detailLines, recentImageryHint, slotText } from './panelTexts.ts';
import markup from './readout.html?raw';
import { reserve, setPressed } from './reserve.ts';

const RECENT_IMAGERY_PANEL_ID = 'recent-imagery-panel';

export interface RecentImageryPanelOptions {
  /** The panel's body. */
  container: HTMLElement;
  layer: RecentImageryLayer;
  viewer: GlobeViewer;
  tool: RecentImageryBoxTool;
}

/** Shows the layer's snapshot, and calls its operations. */
export function createRecentImageryPanel({ container, layer, viewer, tool }: RecentImageryPanelOptions) {
  const lifetime = new Lifetime();
  const panel = document.getElementById(RECENT_IMAGERY_PANEL_ID)!;
  const count = document.getElementById('recent-imagery-panel-count')!;
  const root = element('section', { class: 'ri-readout', 'aria-label': 'Recent imagery' });
  root.innerHTML = markup;
  container.append(root);
  const part = <Part extends HTMLElement = HTMLButtonElement>(id: string) => root.querySelector<Part>(`#ri-${id}`)!;
  const action = (id: string) => root.querySelector<HTMLButtonElement>(`[data-action-id="${id}"]`)!;

  const exporting = new Set<Slot>();
  let exportError: string | null = null;
  let detailsOpen = false;
  let snapshot = layer.getSnapshot();

  const actions = createRailCardBlocks({ container: part('actions'), cardId: RECENT_IMAGERY_LAYER_ID });
  const exports = createRailCardBlocks({ container: part('exports'), cardId: RECENT_IMAGERY_LAYER_ID });
  const details = createRailCard({
    container: part('details'),
    cardClassName: 'ri-details-card',
    onOpen: toggleDetails,
  })!;
  const divider = createDivider(viewer, layer.setSplit);
  const renderStrip = createDayStrip(part('strip'), layer, lifetime);
  const opacity = part<HTMLInputElement>('opacity');

  function render(): void {
    renderFrame();
    renderActions();
    renderNotice();
    renderStrip(snapshot);
    const hint = recentImageryHint(snapshot);
    assignChanged(part('hint'), { textContent: hint, title: hint });
    renderRadioGroup(part('mode'), snapshot.mode, 'active');
    for (const slot of SLOTS) renderSlot(slot);
    renderControls();
    renderDetails();
    divider.render(snapshot);
  }

  function renderFrame(): void {
    for (const frame of [panel, root]) assignChanged(frame, { hidden: !snapshot.enabled });
    assignChanged(count, { textContent: countText(snapshot) });
  }

  function renderActions(): void {
    const list = [
      {
        id: 'select-box',
        label: 'SELECT BOX',
        title: 'Drag a box on the map (Esc cancels)',
        onClick: () => (tool.isActive() ? tool.cancel('toggle') : tool.start()),
      },
      {
        id: 'use-view',
        label: 'USE VIEW',
        title: 'Use the current view as the box',
        onClick: () => layer.useCurrentView(viewer),
      },
      {
        id: 'clear',
        label: 'CLEAR',
        title: 'Forget the box and its images',
        disabled: !snapshot.box && !snapshot.boxError,
        onClick: layer.clear,
      },
    ];
    actions.update([{ id: 'actions', type: 'actions', actions: list }]);
    setPressed(action('select-box'), snapshot.toolActive);
  }

  function renderNotice(): void {
    const warning = snapshot.boxError ?? snapshot.error ?? exportError;
    const borrowed = snapshot.borrowedEsri ? 'Imagery on Esri · Google 3D returns when cleared' : '';
    const text = warning ?? snapshot.notice ?? borrowed;
    const className = `${warning ? 'warn' : 'info'}${snapshot.zoomToFit ? ' has-action' : ''}`;
    assignChanged(part('notice'), { className, title: text });
    assignChanged(part('notice-text'), { textContent: text });
    reserve(part('zoom-in'), !snapshot.zoomToFit);
  }

  function renderSlot(slot: Slot): void {
    const { mode, preview } = snapshot;
    const row = part(`slot-${slot}`);
    const day = dayInSlot(snapshot, slot);
    const isBasemap = slot === 'b' && mode !== 'ab';
    const state = !day ? 'empty' : day === preview ? 'preview' : 'pinned';
    const tag = mode === 'ab' ? slot.toUpperCase() : isBasemap ? 'VS' : 'IMAGE';
    const value = isBasemap ? 'Basemap' : slotText(day, day === preview);
    const unpinText = mode === 'ab' ? `Unpin ${tag}` : 'Unpin the image';
    assignChanged(row.dataset, { state });
    row.classList.toggle('lit', isBasemap ? mode === 'basemap' : day?.sourceOff === false);
    assignChanged(row.querySelector('.ri-slot-tag')!, { textContent: tag });
    assignChanged(row.querySelector<HTMLElement>('.ri-slot-value')!, { textContent: value, title: value });
    assignChanged(part(`unpin-${slot}`), { title: unpinText, ariaLabel: unpinText });
    reserve(part(`unpin-${slot}`), state !== 'pinned');
  }

  function renderControls(): void {
    const { alpha, shown, comparison, swapped, mode } = snapshot;
    const percent = Math.round(alpha * 100);
    assignChanged(opacity, { value: String(percent), disabled: !shown.a && !shown.b });
    assignChanged(part('opacity-value'), { textContent: `${percent}%` });
    reserve(part('swap'), !comparison.active);
    setPressed(part('swap'), swapped);
    const list = SLOTS.map((slot) => ({
      id: `export-${slot}`,
      label: mode === 'ab' ? `EXPORT ${slot.toUpperCase()}` : 'EXPORT',
      title: `Download ${mode === 'ab' ? slot.toUpperCase() : 'the image'} as a PNG`,
      disabled: !exportableDay(slot),
      onClick: () => void exportImage(slot),
    }));
    exports.update([{ id: 'exports', type: 'actions', actions: list }]);
    reserve(action('export-b'), mode !== 'ab', !exportableDay('b'));
  }

  function renderDetails(): void {
    const { showUnavailable, hiddenCount } = snapshot;
    const toggleEmpty = {
      id: 'toggle-empty',
      label: showUnavailable ? 'HIDE EMPTY DAYS' : `SHOW EMPTY DAYS · ${hiddenCount}`,
      title: 'Days the probe found empty in this box',
      disabled: !showUnavailable && hiddenCount === 0,
      onClick: () => layer.setShowUnavailable(!showUnavailable),
    };
    details.update([
      {
        id: 'details',
        title: 'Details',
        open: detailsOpen,
        compact: snapshot.readout || 'Times, coverage, sources',
        blocks: [
          { id: 'lines', type: 'lines', lines: detailLines(snapshot) },
          { id: 'actions', type: 'actions', actions: [toggleEmpty] },
        ],
      },
    ]);
  }

  function toggleDetails(): void {
    detailsOpen = !detailsOpen;
    renderDetails();
    const card = part('details');
    if (detailsOpen) card.scrollIntoView({ block: card.offsetHeight > container.clientHeight ? 'start' : 'nearest' });
  }

  function exportableDay(slot: Slot) {
    const day = dayInSlot(snapshot, slot);
    return day && !day.sourceOff && !exporting.has(slot) ? day.candidate : null;
  }

  /** True when a file was handed to the browser. */
  async function exportImage(slot: Slot = 'a'): Promise<boolean> {
    const day = exportableDay(slot);
    if (!day || !snapshot.box) return false;
    exporting.add(slot);
    exportError = null;
    render();
    try {
      await exportPicture(day, snapshot.box, lifetime.signal);
      return true;
    } catch (error) {
      exportError = `Export failed · ${messageOf(error)}`;
      return false;
    } finally {
      exporting.delete(slot);
      if (!lifetime.destroyed) render();
    }
  }

  function onEscape(event: KeyboardEvent): void {
    const strip = part('strip');
    const isInStrip = strip.contains(event.target as Node);
    // An armed tool takes the key before it gets here.
    if (event.key !== 'Escape' || !(layer.clearPreview() || isInStrip)) return;
    event.preventDefault();
    strip.blur();
  }

  function forgetExportError(): void {
    exportError = null;
    renderNotice();
  }

  for (const id of ['actions', 'strip']) lifetime.listen(part(id), 'click', forgetExportError, true);
  for (const slot of SLOTS) lifetime.listen(part(`unpin-${slot}`), 'click', () => layer.setAssignment(slot, null));
  lifetime.listen(part('zoom-in'), 'click', layer.zoomToFit);
  lifetime.listen(part('swap'), 'click', layer.swapSides);
  lifetime.listen(opacity, 'input', () => layer.setAlpha(opacity.valueAsNumber / 100));
  lifetime.listen(root, 'keydown', onEscape);
  bindRadioGroup(part('mode'), layer.setMode, lifetime.signal);
  layer.setToolHandler(() => tool.cancel('layer'));
  lifetime.add(
    layer.subscribe((next, kind) => {
      snapshot = next;
      if (kind === 'split') divider.render(snapshot);
      else if (kind === 'alpha') renderControls();
      else render();
    }),
  );
  lifetime.add(() => {
    layer.setToolHandler(null);
    for (const built of [divider, actions, exports, details]) built.destroy();
    root.remove();
    count.textContent = '';
    panel.hidden = true;
  });
  render();

  return { root, exportImage, destroy: () => lifetime.destroy() };
}
