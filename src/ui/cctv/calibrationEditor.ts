import type { LayerParams } from '../../data/dataLayer.ts';
import { CAL_BADGE_LABELS, type CctvPose, wrapHeadingDelta } from '../../layers/cameras/cctv/model/pose.ts';
import type { CctvCameraState } from '../../layers/cameras/cctv/presenter.ts';
import { setText } from '../../lib/dom.ts';
import { element } from '../../lib/element.ts';
import type { Lifetime } from '../../lib/lifetime.ts';
import { cctvElement, showSwitch } from './cctvElements.ts';

interface CalField {
  readonly label: string;
  readonly unit: string;
  readonly decimals: number;
  read(camera: CctvCameraState): number;
  /** The calibration that makes the field show this value. */
  toPatch(value: number, base: CctvPose): LayerParams;
}

// biome-ignore format: one line each
const CCTV_CAL_FIELDS: Readonly<Record<string, CalField>> = {
  heading: { label: 'HDG', unit: '°', decimals: 1, read: (c) => c.headingDeg, toPatch: (v, base) => ({ headingDeg: wrapHeadingDelta(v - base.headingDeg) }) },
  pitch: { label: 'PITCH', unit: '°', decimals: 1, read: (c) => c.pitchDeg, toPatch: (v, base) => ({ pitchDeg: v - base.pitchDeg }) },
  fov: { label: 'FOV', unit: '°', decimals: 0, read: (c) => c.fovDeg, toPatch: (v, base) => ({ fovDeg: v - base.fovDeg }) },
  range: { label: 'RANGE', unit: 'm', decimals: 0, read: (c) => c.rangeM, toPatch: (v, base) => ({ rangeScale: v / base.rangeM }) },
  height: { label: 'HGT', unit: 'm', decimals: 0, read: (c) => c.mountHeightM, toPatch: (v, base) => ({ heightM: v - base.mountHeightM }) },
  north: { label: 'ΔN', unit: 'm', decimals: 1, read: (c) => c.calibration.offsetNorthM, toPatch: (v) => ({ offsetNorthM: v }) },
  east: { label: 'ΔE', unit: 'm', decimals: 1, read: (c) => c.calibration.offsetEastM, toPatch: (v) => ({ offsetEastM: v }) },
};

export interface CalibrationActions {
  /** False when the layer refused. */
  setParams(params: LayerParams): boolean;
  showToast(text: string): void;
}

/** The active camera's pose as seven values that can be typed, and the buttons that adjust, save and reset it. */
export class CalibrationEditor {
  readonly #actions: CalibrationActions;
  readonly #chip = cctvElement<HTMLElement>('quality-chip');
  readonly #adjust = cctvElement('adjust-btn');
  readonly #save = cctvElement('calib-save-btn');
  readonly #reset = cctvElement('calib-reset-btn');
  readonly #values = [...cctvElement<HTMLElement>('cal-readout').querySelectorAll('button')];
  #camera: CctvCameraState | null = null;
  #isAdjusting = false;
  #edit: { readonly button: HTMLButtonElement; readonly input: HTMLInputElement } | null = null;

  constructor(actions: CalibrationActions, lifetime: Lifetime) {
    this.#actions = actions;
    lifetime.listen(this.#adjust, 'click', () => actions.setParams({ calibrationMode: !this.#isAdjusting }));
    lifetime.listen(this.#save, 'click', () => {
      actions.showToast(this.#calibrate({ save: true }) ? 'CCTV calibration saved' : NOT_STORED);
    });
    lifetime.listen(this.#reset, 'click', () => {
      actions.showToast(this.#calibrate({ reset: true }) ? 'CCTV calibration reset' : NOT_STORED);
    });
    for (const button of this.#values) lifetime.listen(button, 'click', () => this.#beginCctvCalValueEdit(button));
  }

  /** Null while the layer is off or no camera is active. */
  show(camera: CctvCameraState | null, isAdjusting: boolean): void {
    if (camera?.id !== this.#camera?.id) this.#edit = null;
    this.#camera = camera;
    this.#isAdjusting = isAdjusting;
    const badge = camera ? CAL_BADGE_LABELS[camera.calBadge] : '--';
    setText(this.#chip, `CAL · ${camera?.calDirty ? 'EDITED (UNSAVED)' : badge}`);
    this.#chip.dataset.calBadge = camera?.calDirty ? 'edited' : (camera?.calBadge ?? '');
    showSwitch(this.#adjust, isAdjusting ? 'ADJUST ON' : 'ADJUST', isAdjusting && camera !== null, camera !== null);
    this.#save.disabled = this.#reset.disabled = !camera;
    for (const button of this.#values) {
      if (button === this.#edit?.button) continue;
      const { label, unit, decimals, read } = fieldOf(button);
      setText(button, camera ? `${label} ${read(camera).toFixed(decimals)}${unit}` : `${label} --`);
      button.disabled = !camera;
    }
  }

  #calibrate(command: LayerParams): boolean {
    const cameraId = this.#camera?.id;
    return !!cameraId && this.#actions.setParams({ selectedCameraId: cameraId, calibration: { cameraId, ...command } });
  }

  #beginCctvCalValueEdit(button: HTMLButtonElement): void {
    const camera = this.#camera;
    if (!camera || this.#edit?.button === button) return;
    const { label, decimals, read, toPatch } = fieldOf(button);
    const value = read(camera).toFixed(decimals);
    const step = decimals ? '0.1' : '1';
    const input = element('input', { class: 'cctv-cal-input', type: 'number', step, value, 'aria-label': label });
    const finish = (commit: boolean) => {
      if (this.#edit?.input !== input) return;
      this.#edit = null;
      if (commit && input.value !== value && Number.isFinite(input.valueAsNumber)) {
        this.#calibrate({ patch: toPatch(input.valueAsNumber, camera.basePose) });
      }
      this.show(this.#camera, this.#isAdjusting);
    };
    input.addEventListener('keydown', (event) => {
      // The page's shortcuts must not hear what is typed.
      event.stopPropagation();
      if (event.key !== 'Enter' && event.key !== 'Escape') return;
      event.preventDefault();
      finish(event.key === 'Enter');
      button.focus();
    });
    input.addEventListener('blur', () => finish(true));
    this.#edit = { button, input };
    this.show(camera, this.#isAdjusting);
    button.replaceChildren(`${label} `, input);
    input.focus();
    input.select();
  }
}

const NOT_STORED = 'CCTV calibration not saved: browser storage is full or blocked';

const fieldOf = (button: HTMLButtonElement) => CCTV_CAL_FIELDS[button.dataset.calField!]!;
