import { navigation } from '../../app/navigation.ts';
import type { CctvLayer } from '../../layers/cameras/cctv/cctvLayer.ts';
import { CAL_BADGE_LABELS, isVideoFeedType } from '../../layers/cameras/cctv/model/pose.ts';
import type { CctvCameraState, CctvListEntry, CctvUiState } from '../../layers/cameras/cctv/presenter.ts';
import { setText } from '../../lib/dom.ts';
import { Lifetime } from '../../lib/lifetime.ts';
import { type CalibrationActions, CalibrationEditor } from './calibrationEditor.ts';
import { cctvElement, showSwitch } from './cctvElements.ts';
import { CctvPicture } from './cctvPicture.ts';
import { CctvSummary, CctvSyncChip } from './cctvProgress.ts';

export interface CctvActions extends CalibrationActions {
  /** Without a target, to the opposite state. True when the layer ends up as asked. */
  toggleEnabled(target?: boolean): Promise<boolean>;
  expandPanel(): void;
}

export type PanelLayer = Pick<
  CctvLayer,
  'subscribe' | 'focusNearest' | 'focusCamera' | 'selectCamera' | 'cycleCamera' | 'getActiveVideoElement'
>;

/** Ten thousand options slow every layout of the page, so a long list is filled only while the user is in it. */
const MAX_STANDING_OPTIONS = 500;

const COVERAGE = {
  off: { label: 'COVERAGE OFF', next: 'on' },
  on: { label: 'COVERAGE ON', next: 'viewshed' },
  viewshed: { label: 'VIEWSHED ON', next: 'off' },
} as const;

/** The CCTV panel. It keeps no camera data: it shows what the layer publishes, and turns clicks into its operations. */
export class CctvControls {
  readonly #cctv: PanelLayer;
  readonly #actions: CctvActions;
  readonly #lifetime = new Lifetime();
  readonly #panel = cctvElement<HTMLElement>('panel');
  readonly #select = cctvElement<HTMLSelectElement>('camera-select');
  readonly #syncChip = new CctvSyncChip();
  readonly #summary = new CctvSummary();
  readonly #picture: CctvPicture;
  readonly #editor: CalibrationEditor;
  #unsubscribe = () => {};
  #state: CctvUiState | null = null;
  #liveCameras: readonly CctvListEntry[] = [];
  #listed: readonly CctvListEntry[] | null = null;
  #lastChosenId: string | null = null;
  #isLiveOnly = false;
  #isListInUse = false;

  constructor({ cctv, actions }: { cctv: PanelLayer; actions: CctvActions }) {
    this.#cctv = cctv;
    this.#actions = actions;
    this.#picture = new CctvPicture(() => cctv.getActiveVideoElement());
    this.#editor = new CalibrationEditor(actions, this.#lifetime);
    this.#bindButtons();
    const observer = new MutationObserver(() => this.#showPicture());
    observer.observe(this.#panel, { attributeFilter: ['class', 'hidden'] });
    this.#lifetime.add(() => observer.disconnect());
    this.#lifetime.listen(document, 'visibilitychange', () => this.#showPicture());
  }

  connect(): void {
    this.#unsubscribe();
    if (this.#lifetime.destroyed) return;
    this.#unsubscribe = this.#lifetime.add(this.#cctv.subscribe((state) => this.#renderCctvState(state)));
  }

  getState(): CctvUiState | null {
    return this.#state;
  }

  destroy(): void {
    this.#lifetime.destroy();
    this.#editor.show(null, false);
    this.#picture.show(null, false);
    this.#syncChip.show(null);
    this.#summary.stop();
  }

  /** Every button but the switch is disabled while the layer is off. */
  #bindButtons(): void {
    const { toggleEnabled, setParams } = this.#actions;
    const onClick = (name: string, action: (state: CctvUiState) => unknown) =>
      this.#lifetime.listen(cctvElement(`${name}-btn`), 'click', () => this.#state && action(this.#state));
    onClick('enable', () => toggleEnabled());
    onClick('nearest', () => this.#flyTo(this.#cctv.focusNearest({ focus: false }), 1.8));
    onClick('prev', () => this.#flyTo(this.#step(-1), 1.4));
    onClick('next', () => this.#flyTo(this.#step(1), 1.4));
    onClick('focus', ({ activeCameraId }) => activeCameraId && this.#choose(activeCameraId, 1.9));
    onClick('coverage', ({ coverageMode }) => setParams({ coverageMode: COVERAGE[coverageMode].next }));
    onClick('auto-hop', ({ autoHop }) => setParams({ autoHop: !autoHop }));
    onClick('projection', ({ showProjection }) => setParams({ showProjection: !showProjection }));
    onClick('live-filter', (state) => {
      this.#isLiveOnly = !this.#isLiveOnly;
      this.#renderCameraList(state);
      const live = this.#liveCameras;
      if (this.#isLiveOnly && live[0] && !live.some(({ id }) => id === state.activeCameraId))
        this.#choose(live[0].id, 2.2);
    });
    for (const type of ['pointerdown', 'focus', 'blur']) {
      this.#lifetime.listen(this.#select, type, () => {
        this.#isListInUse = type !== 'blur';
        if (this.#state) this.#renderCameraList(this.#state);
      });
    }
    this.#lifetime.listen(this.#select, 'change', () => this.#choose(this.#select.value, 2.2));
  }

  #flyTo(cameraId: string | null, seconds: number): void {
    if (cameraId) navigation.order('camera', () => this.#cctv.focusCamera(cameraId, seconds));
  }

  #choose(id: string, seconds: number): void {
    this.#flyTo(this.#cctv.selectCamera(id) ? id : null, seconds);
    this.#actions.setParams({ selectedCameraId: id });
  }

  #step(step: 1 | -1): string | null {
    const live = this.#liveCameras;
    if (!this.#isLiveOnly || live.length === 0) return this.#cctv.cycleCamera(step);
    const index = live.findIndex(({ id }) => id === this.#state?.activeCameraId);
    const { id } = live.at(index < 0 ? Math.min(0, step) : (index + step) % live.length)!;
    return this.#cctv.selectCamera(id) ? id : null;
  }

  #renderCctvState(state: CctvUiState): void {
    const { enabled: on, count, coverageMode, autoHop, showProjection, cameraList } = state;
    if (cameraList !== this.#state?.cameraList) {
      this.#liveCameras = cameraList.filter(({ feedType }) => isVideoFeedType(feedType));
    }
    this.#state = state;
    const active = on ? state.activeCamera : null;
    if (active) {
      // A panel that the user has closed stays so while the layer chooses: at a reload, after a context mode, or hopping.
      const chosenId = state.activeCameraChosen ? active.id : null;
      if (chosenId && chosenId !== this.#lastChosenId && !autoHop) this.#actions.expandPanel();
      this.#lastChosenId = chosenId;
    }

    this.#syncChip.show(on ? state.loading : null);
    const power = cctvElement('enable-btn');
    const isStarting = state.startingSinceMs !== null;
    showSwitch(power, on ? 'CCTV ON' : isStarting ? 'ENABLING' : 'CCTV OFF', on, true);
    power.ariaBusy = String(isStarting);
    power.classList.toggle('primary', !on);
    this.#renderCameraList(state);
    for (const name of ['nearest', 'prev', 'next']) cctvElement(`${name}-btn`).disabled = !on || count === 0;
    cctvElement('focus-btn').disabled = !active;
    showSwitch(cctvElement('coverage-btn'), COVERAGE[coverageMode].label, coverageMode !== 'off', on);
    showSwitch(cctvElement('auto-hop-btn'), autoHop ? 'AUTO HOP ON' : 'AUTO HOP OFF', autoHop, on);
    showSwitch(cctvElement('projection-btn'), showProjection ? 'PROJECTION ON' : 'PROJECTION OFF', showProjection, on);
    this.#editor.show(active, state.calibrationMode);
    // The list cuts names at the end, where the cameras of one road differ.
    const name = cctvElement<HTMLElement>('name');
    name.hidden = !active;
    setText(name, active?.name ?? '');
    setText(
      cctvElement('meta'),
      active ? describeCamera(active, state) : describeCatalog(state, this.#liveCameras.length),
    );
    this.#showPicture();
    this.#summary.show(on ? state.summary : 'Enable CCTV to start camera-linked intelligence summaries.');
  }

  #renderCameraList({ enabled, cameraList, activeCameraId }: CctvUiState): void {
    const liveCount = this.#liveCameras.length;
    const filter = cctvElement('live-filter-btn');
    showSwitch(filter, this.#isLiveOnly ? 'LIVE ONLY' : 'ALL CAMS', this.#isLiveOnly, enabled && cameraList.length > 0);
    filter.title = liveCount
      ? `Filter to live streaming video cameras (${liveCount} available)`
      : 'No live streaming cameras available in current catalog';
    const shown = this.#isLiveOnly ? this.#liveCameras : cameraList;
    const isWhole = shown.length <= MAX_STANDING_OPTIONS || this.#isListInUse;
    const listed = isWhole ? shown : shown.filter(({ id }) => id === activeCameraId);
    if (isWhole ? listed !== this.#listed : this.#listed?.length !== 1 || listed[0] !== this.#listed[0]) {
      this.#listed = listed;
      const options = new DocumentFragment();
      for (const { id, city, name, feedType } of listed) {
        options.append(new Option(`${isVideoFeedType(feedType) ? '🔴 LIVE · ' : ''}${city} · ${name}`, id));
      }
      this.#select.replaceChildren(options);
    }
    this.#select.disabled = !enabled || shown.length === 0;
    if (this.#select.value !== (activeCameraId ?? '')) this.#select.value = activeCameraId ?? '';
  }

  #showPicture(): void {
    const isInSight = !document.hidden && !this.#panel.classList.contains('collapsed');
    this.#picture.show(this.#state?.enabled ? this.#state.activeCamera : null, isInSight);
  }
}

function describeCamera(camera: CctvCameraState, { showProjection }: CctvUiState): string {
  return [
    camera.city,
    `HDG ${Math.round(camera.headingDeg)}°`,
    `FOV ${Math.round(camera.fovDeg)}°`,
    `RANGE ${Math.round(camera.rangeM)}m`,
    showProjection ? 'MONITOR' : 'OFF',
    CAL_BADGE_LABELS[camera.calBadge],
    camera.isVideo && '🔴 LIVE FEED',
    camera.sourceLabel || 'Configured Source',
    camera.credit,
    camera.sourceMessage,
  ]
    .filter(Boolean)
    .join(' · ');
}

function describeCatalog({ count, enabled }: CctvUiState, liveCount: number): string {
  if (count === 0) return 'Enable CCTV to load camera intersections';
  const next = enabled ? 'click a camera to activate' : 'enable CCTV to activate';
  return `${count} cameras loaded${liveCount ? ` (${liveCount} live)` : ''} · ${next}`;
}
