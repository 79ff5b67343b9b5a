import { governorRequestRender } from '../../app/renderGovernor.ts';
import { roundWithin } from '../../data/links/shareHash.ts';
import { renderRadioGroup } from '../../lib/radioGroup.ts';
import { type SafeStorage, safeStorage } from '../../lib/storage.ts';
import type { DetectionMode, DetectionOverlay } from '../../overlay/detection/detectionOverlay.ts';
import { getKeyholeFadeTuning, setKeyholeFadeTuning } from '../../overlay/keyhole.ts';
import {
  labelDensityForProfile,
  labelProfileForDensity,
  normalizeLabelDensityLevel,
  snapLabelDensityPct,
} from '../../overlay/labels/labelDensity.ts';
import { LABEL_STRATEGIES, type LabelStrategy, normalizeLabelStrategy } from '../../overlay/labels/labelQuotas.ts';
import { showRow, showSlider, showToggle } from '../controls/widgets.ts';
import { PRESET_DETECTION, presetOf } from '../stylePresets.ts';
import type { Outcome, ShareChannel } from './shareChannel.ts';

const DETECTION_ALLOCATION_STORAGE_KEY = 'zlm:detection-allocation:v1';

export interface DetectionState {
  detectionMode: DetectionMode;
  densityPct: number;
  allocationStrategy: LabelStrategy;
  /** How far beyond the keyhole labels fade, in percent of its radius. */
  fadePct: number;
  outsideOpacityPct: number;
}

/** From a link, a scene or a preset. What can't be read is skipped. */
export interface DetectionValues {
  mode?: string;
  densityPct?: number;
  allocationStrategy?: string;
  fadePct?: number;
  outsideOpacityPct?: number;
}

/** From a tool, so anything may stand in it. */
export type DetectionChange = { [Name in keyof DetectionValues | 'enabled']?: unknown };

type DetectionSnapshot = { mode: DetectionMode; densityPct: number };

/** Detection's switch and sliders, and who decides over them: the user, a style's preset, or the contacts mode. */
export class DetectionSettings {
  readonly #overlay: DetectionOverlay;
  readonly #share: ShareChannel;
  readonly #storage: SafeStorage;
  /** Once the user has set Detection, presets leave it alone. */
  #userOverridden = false;
  /** How Detection stood before the contacts mode switched it on. */
  #contactsRestore: DetectionSnapshot | null = null;

  constructor(overlay: DetectionOverlay, share: ShareChannel, storage = safeStorage()) {
    this.#overlay = overlay;
    this.#share = share;
    this.#storage = storage;
  }

  get mode(): DetectionMode {
    return this.#overlay.getDetectionMode();
  }

  get storedAllocation(): LabelStrategy {
    return normalizeLabelStrategy(this.#storage.read(DETECTION_ALLOCATION_STORAGE_KEY));
  }

  /** A link made during the contacts mode carries the user's own Detection. */
  get shareable(): DetectionSnapshot {
    return this.#contactsRestore ?? this.#snapshot();
  }

  getDetectionState(): DetectionState {
    const { fadeRatio, outsideOpacity } = getKeyholeFadeTuning();
    return {
      detectionMode: this.mode,
      ...this.#overlay.getDetectionTuning(),
      fadePct: Math.round(fadeRatio * 100),
      outsideOpacityPct: Math.round(outsideOpacity * 100),
    };
  }

  /** For the user and the tools. Checks everything first, and changes nothing when anything is wrong. */
  setDetection(request: DetectionChange = {}): Outcome<DetectionState> {
    const error = findError(request);
    if (error) return { ok: false, error, ...this.getDetectionState() };
    const { enabled, ...values } = request as DetectionValues & { enabled?: boolean };
    if (Object.values(request).some((value) => value != null)) {
      this.#share.claim();
      this.#userOverridden = true;
    }
    const named = values.mode ? normalizeLabelDensityLevel(values.mode) : null;
    const densityPct = values.densityPct ?? (named && named !== 'OFF' ? labelDensityForProfile(named) : undefined);
    this.apply({ ...values, densityPct, mode: enabled === false ? 'OFF' : (named ?? undefined) }, { persist: true });
    if (enabled && !named && this.mode === 'OFF') this.#overlay.cycleDetectionMode();
    this.#share.publish();
    return { ok: true, ...this.getDetectionState() };
  }

  /** With `persist`, the browser remembers the allocation. */
  apply({ mode, densityPct, fadePct, outsideOpacityPct, ...rest }: DetectionValues, { persist = false } = {}): void {
    const allocationStrategy = parseStrategy(rest.allocationStrategy);
    this.#overlay.setDetectionTuning({ densityPct, allocationStrategy });
    if (allocationStrategy && persist) this.#storage.write(DETECTION_ALLOCATION_STORAGE_KEY, allocationStrategy);
    setKeyholeFadeTuning({ fadeRatio: toRatio(fadePct, 40), outsideOpacity: toRatio(outsideOpacityPct, 100) });
    if (mode) this.#overlay.setDetectionModeByLabel(mode);
    governorRequestRender('detection-settings');
    this.show();
  }

  /** A link carries the user's own Detection, which the contacts mode keeps for its end. */
  applyShared(values: DetectionValues): void {
    this.apply(values);
    if (!this.#contactsRestore || !values.mode) return;
    this.#contactsRestore = this.#snapshot();
    if (this.mode === 'OFF') this.apply(PRESET_DETECTION);
  }

  applyStylePreset(values: DetectionValues): void {
    if (!this.#userOverridden) this.apply(values);
  }

  /** The contacts mode switches Detection on, and gives the earlier state back unless the style's preset wants it on. */
  syncContactsDetection(contactsActive: boolean, activeStyle: string): void {
    const before = this.#contactsRestore;
    if (contactsActive === (before !== null)) return;
    const current = this.#snapshot();
    this.#contactsRestore = contactsActive ? current : null;
    if (before) {
      const styleOwnsIt = !this.#userOverridden && presetOf(activeStyle) !== undefined;
      if (!styleOwnsIt && (before.mode !== current.mode || before.densityPct !== current.densityPct))
        this.apply(before);
    } else if (current.mode === 'OFF') this.apply(PRESET_DETECTION);
    this.#share.publish();
  }

  show(): void {
    const {
      detectionMode: mode,
      densityPct,
      allocationStrategy,
      fadePct,
      outsideOpacityPct,
    } = this.getDetectionState();
    showToggle('detection-toggle', mode !== 'OFF');
    const button = document.getElementById('detection-toggle');
    button?.classList.toggle('panoptic', mode === 'DENSE');
    // The name holds the word that is shown, which is what a user of voice control says.
    button?.setAttribute('aria-label', `Detection overlay: ${mode === 'OFF' ? 'detect off' : mode.toLowerCase()}`);
    button?.querySelector('.pp-label')?.replaceChildren(mode === 'OFF' ? 'DETECT' : mode);
    for (const row of ['slider', 'allocation', 'fade', 'opacity']) showRow(`detection-${row}-row`, mode !== 'OFF');
    showSlider('detection-density-slider', densityPct);
    showSlider('detection-fade-slider', fadePct);
    showSlider('detection-opacity-slider', outsideOpacityPct);
    const allocation = document.getElementById('detection-allocation');
    if (allocation) renderRadioGroup(allocation, allocationStrategy, 'active');
  }

  #snapshot(): DetectionSnapshot {
    return { mode: this.mode, densityPct: this.#overlay.getDetectionTuning().densityPct };
  }
}

function findError(request: DetectionChange): string | null {
  const { enabled, mode, densityPct, allocationStrategy, fadePct, outsideOpacityPct } = request;
  const isNoNumber = (value: unknown) => value != null && !Number.isFinite(value);
  if (enabled !== undefined && typeof enabled !== 'boolean') return `Invalid detection enabled value: ${enabled}`;
  const named = normalizeLabelDensityLevel(mode);
  if (mode && !named) return `Unknown detection mode: ${mode}`;
  if (isNoNumber(densityPct)) return `Invalid density: ${densityPct}`;
  if (named && named !== 'OFF' && densityPct != null && labelProfileForDensity(densityPct) !== named) {
    return `Detection mode ${named} conflicts with density ${snapLabelDensityPct(densityPct)}%`;
  }
  if (allocationStrategy != null && !parseStrategy(allocationStrategy)) {
    return `Unknown allocation strategy: ${allocationStrategy}`;
  }
  if (isNoNumber(fadePct)) return `Invalid fade distance: ${fadePct}`;
  return isNoNumber(outsideOpacityPct) ? `Invalid outside opacity: ${outsideOpacityPct}` : null;
}

function parseStrategy(value: unknown): LabelStrategy | undefined {
  return LABEL_STRATEGIES.find((strategy) => strategy === String(value).trim().toUpperCase());
}

function toRatio(pct: number | undefined, maxPct: number): number | undefined {
  return Number.isFinite(pct) ? roundWithin(pct!, 0, maxPct) / 100 : undefined;
}
