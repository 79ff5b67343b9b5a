import { showRow, showToggle } from '../../styles/controls/widgets.ts';

/** The part of the HUD that a recording borrows. */
export interface RecordableHud {
  readonly visible: boolean;
  getMode(): string;
  setMode(mode: string): void;
  getVariant(): string;
  setVariant(variant: string): void;
}

export interface RecordingModeOptions {
  readHud?: () => RecordableHud | null | undefined;
  /** Links tell how the HUD stands. */
  syncShareState?: () => void;
}

export interface RecordingSettings {
  hidePanels?: boolean;
  /** "off", "minimal" or "full"; any other lets the picture's style decide. */
  hudMode?: string;
  /** "9:16" for upright pictures; any other is 16:9. */
  safeFrame?: string;
}

const GAP_PX = 6;
const HUD_TEXTS = '#intel-hud :is(.hud-corner > div, .hud-edge > span, .hud-top-bar > span, #hud-bottom-line)';

/** Clears the page for a video of the globe, and shows what of it the picture will hold. */
export class RecordingMode {
  readonly #options: RecordingModeOptions;
  readonly #frame = document.getElementById('safe-frame-overlay');
  /** How the HUD stood before the recording. */
  #hudBefore: { mode: string; variant: string } | null = null;
  readonly #sizes = new ResizeObserver(() => this.#breakLines());
  #recording = false;
  #destroyed = false;

  constructor(options: RecordingModeOptions = {}) {
    this.#options = options;
  }

  get recording(): boolean {
    return this.#recording;
  }

  setRecordingMode(
    on: boolean,
    { hidePanels = true, hudMode = 'minimal', safeFrame = '16:9' }: RecordingSettings = {},
  ): void {
    if (this.#destroyed) return;
    this.#recording = on;
    document.body.classList.toggle('recording-mode', on && hidePanels);
    this.#frame?.classList.toggle('active', on);
    this.#frame?.classList.toggle('ratio-16-9', on && safeFrame !== '9:16');
    this.#frame?.classList.toggle('ratio-9-16', on && safeFrame === '9:16');

    const hud = this.#options.readHud?.();
    if (hud && on) this.#borrow(hud, hudMode);
    else if (hud) this.#giveBack(hud);
    this.#sizes.disconnect();
    // The frame is as large as the page, whose edges some texts follow.
    const parts = document.querySelectorAll(`#safe-frame-overlay, ${HUD_TEXTS}`);
    if (on) for (const part of parts) this.#sizes.observe(part);
    this.#options.syncShareState?.();
  }

  destroy(): void {
    if (this.#recording) this.setRecordingMode(false);
    this.#destroyed = true;
  }

  /** The guide's lines stop where the HUD writes. */
  #breakLines(): void {
    if (!this.#frame) return;
    const gaps = [...document.querySelectorAll(HUD_TEXTS)]
      .filter((text) => text.checkVisibility({ visibilityProperty: true }))
      .map((text) => text.getBoundingClientRect())
      .map(({ x, y, width, height }) => `M${x - GAP_PX} ${y}h${width + 2 * GAP_PX}v${height}H${x - GAP_PX}Z`);
    this.#frame.style.clipPath = `path(evenodd, "M0 0H${innerWidth}V${innerHeight}H0Z${gaps.join('')}")`;
  }

  #borrow(hud: RecordableHud, hudMode: string): void {
    this.#hudBefore ??= { mode: hud.getMode(), variant: hud.getVariant() };
    const isShown = hudMode === 'full' || hudMode === 'minimal';
    if (isShown) hud.setVariant(hudMode === 'full' ? 'tactical' : 'minimal');
    hud.setMode(isShown ? 'on' : hudMode === 'off' ? 'off' : 'auto');
    showHudState(hud);
  }

  #giveBack(hud: RecordableHud): void {
    if (this.#hudBefore) hud.setVariant(this.#hudBefore.variant);
    hud.setMode(this.#hudBefore?.mode ?? 'auto');
    this.#hudBefore = null;
    showHudState(hud);
  }
}

function showHudState(hud: RecordableHud): void {
  const layout = document.getElementById('hud-layout-select') as HTMLSelectElement | null;
  if (layout) layout.value = hud.getVariant();
  showToggle('hud-toggle', hud.visible);
  showRow('hud-layout-row', hud.visible);
}
