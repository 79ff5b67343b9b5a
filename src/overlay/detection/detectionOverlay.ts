import { governorRequestRender } from '../../app/renderGovernor.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { Lifetime } from '../../lib/lifetime.ts';
import { AMBIENT_LABEL_STYLE } from '../labels/cardStyles.ts';
import { DETECTION_STYLES, type DetectionStyle } from '../labels/detectionStyles.ts';
import {
  type LabelDensityLevel,
  type LabelDensityPct,
  type LabelProfile,
  labelDensityForProfile,
  labelProfileForDensity,
  normalizeLabelDensityLevel,
  snapLabelDensityPct,
} from '../labels/labelDensity.ts';
import { type LabelStrategy, normalizeLabelStrategy } from '../labels/labelQuotas.ts';
import { sourceChanges } from '../sourceChanges.ts';
import { type PaintLaneHandle, registerWorldOverlayPaintLane } from '../world/worldOverlay.ts';
import type { DetectableLayer } from './detectableObject.ts';
import { type DetectionDiagnostics, DetectionPainter } from './detectionPainter.ts';

export type DetectionMode = LabelDensityLevel;

export interface DetectionTuning {
  densityPct: LabelDensityPct;
  allocationStrategy: LabelStrategy;
}

/**
 * Puts a bracket around every object that the layers offer, and a callout beside as many as the density allows.
 * Here stand the mode and the settings; `detectionPainter.ts` does the work of a frame.
 */
export class DetectionOverlay {
  /** While Detection is on, its mode is the profile of the density. So the last mode needs no memory of its own. */
  #isOn = false;
  #suspendReason: string | null = null;
  readonly #view: DetectionTuning & { profile: LabelProfile; style: DetectionStyle } = {
    profile: 'BALANCED',
    densityPct: 50,
    allocationStrategy: 'ELASTIC',
    style: DETECTION_STYLES._default,
  };
  #mounted: {
    readonly painter: DetectionPainter;
    readonly lanes: readonly [brackets: PaintLaneHandle, callouts: PaintLaneHandle];
    readonly lifetime: Lifetime;
    readonly onModeChange: (mode: DetectionMode) => void;
  } | null = null;

  /** Call after the world overlay stands. Layers are asked in the given order. */
  initDetection(
    viewer: Pick<GlobeViewer, 'camera'>,
    layers: readonly DetectableLayer[],
    onModeChange: (mode: DetectionMode) => void = () => {},
  ): void {
    this.#unmount();
    const debug = new URLSearchParams(location.search).get('detectDebug') === '1';
    const painter = new DetectionPainter({ viewer, layers, view: this.#view, debug });
    const brackets = registerWorldOverlayPaintLane('detection', (frame) => painter.paintDetectionLane(frame), {
      id: 'detection',
      target: 'detection',
      shouldPaint: (frame) => painter.shouldPaintDetection(frame),
    });
    const callouts = registerWorldOverlayPaintLane('detection', (frame) => painter.paintCalloutLane(frame), {
      id: 'detection-callouts',
    });
    const lifetime = new Lifetime();
    lifetime.listen(window, 'zlm:cockpit-mode-changed', (event: Event) => {
      painter.cockpitActive = (event as CustomEvent<{ active?: boolean } | null>).detail?.active === true;
      brackets.requestPaint();
    });
    lifetime.add(sourceChanges.add((reason) => this.markSourcesChanged(reason)));
    this.#mounted = { painter, lanes: [brackets, callouts], lifetime, onModeChange };
    this.setDetectionStyle('normal');
    this.#syncSurface();
    console.info('[Detection] Initialized');
  }

  /** The density, the strategy and the style are kept for the next time. */
  destroyDetection(): void {
    this.#isOn = false;
    this.#suspendReason = null;
    this.#syncSurface();
    this.#unmount();
  }

  getDetectionMode(): DetectionMode {
    return this.#isOn ? this.#view.profile : 'OFF';
  }

  /** Switches between off and the last mode. */
  cycleDetectionMode(): void {
    this.#switch(!this.#isOn);
  }

  /** Takes a mode or one of its older names; any other text changes nothing. */
  setDetectionModeByLabel(label: string): void {
    const mode = normalizeLabelDensityLevel(label);
    if (!mode) return;
    if (mode !== 'OFF' && mode !== this.#view.profile) this.#setDensity(labelDensityForProfile(mode));
    this.#switch(mode !== 'OFF');
  }

  getDetectionTuning(): DetectionTuning {
    const { densityPct, allocationStrategy } = this.#view;
    return { densityPct, allocationStrategy };
  }

  setDetectionTuning({ densityPct, allocationStrategy }: { densityPct?: number; allocationStrategy?: string }): void {
    const view = this.#view;
    const before = this.getDetectionTuning();
    if (Number.isFinite(densityPct)) this.#setDensity(snapLabelDensityPct(densityPct));
    view.allocationStrategy = normalizeLabelStrategy(allocationStrategy, view.allocationStrategy);
    if (!this.#mounted) return;
    const densityChanged = view.densityPct !== before.densityPct;
    if (densityChanged || view.allocationStrategy !== before.allocationStrategy)
      this.#mounted.painter.solveDirty = true;
    if (densityChanged && this.#isOn) this.#mounted.onModeChange(view.profile);
    this.#mounted.lanes[0].requestPaint();
  }

  /** Hides Detection during a long camera jump. The mode and the callouts stay. */
  suspendDetection(reason = 'transition'): void {
    this.#suspendReason = reason || 'transition';
    this.#mounted?.painter.hide();
    this.#syncSurface();
  }

  resumeDetection(): void {
    this.#suspendReason = null;
    this.#syncSurface();
  }

  /** A layer has other objects now: the next frame chooses the callouts anew. */
  markSourcesChanged(reason = 'sources-changed'): void {
    if (!this.#isOn || !this.#mounted) return;
    this.#mounted.painter.solveDirty = true;
    this.#mounted.painter.lastSourceChangeReason = reason;
  }

  /** Takes the colours that go with a visual style. */
  setDetectionStyle(name: string): void {
    const style = Object.hasOwn(DETECTION_STYLES, name) ? DETECTION_STYLES[name]! : DETECTION_STYLES._default;
    this.#view.style = style;
    const lane = this.#mounted?.lanes[0];
    if (!lane?.surface) return;
    lane.surface.style.mixBlendMode = style.blend;
    lane.surface.style.filter = `${style.filter} drop-shadow(0 0 ${AMBIENT_LABEL_STYLE.glowPx}px ${style.glow})`;
    lane.requestPaint();
  }

  readDetectionDiagnostics(): DetectionDiagnostics | null {
    return this.#mounted?.painter.readDiagnostics() ?? null;
  }

  #setDensity(densityPct: LabelDensityPct): void {
    this.#view.densityPct = densityPct;
    this.#view.profile = labelProfileForDensity(densityPct);
  }

  #switch(on: boolean): void {
    this.#isOn = on;
    if (on) this.#mounted?.painter.startFadeIn();
    else this.#mounted?.painter.clear();
    this.#syncSurface();
    this.#mounted?.onModeChange(this.getDetectionMode());
    console.info(`[Detection] Mode: ${this.getDetectionMode()}`);
  }

  #syncSurface(): void {
    if (!this.#mounted) return;
    const { lanes } = this.#mounted;
    const isSuspended = this.#suspendReason !== null;
    for (const lane of lanes) lane.setActive(this.#isOn && !isSuspended);
    const { surface } = lanes[0];
    // The painter shows it again, once there is something on it.
    if (surface && (!this.#isOn || isSuspended)) surface.style.display = 'none';
    governorRequestRender('detection-visibility');
  }

  #unmount(): void {
    if (!this.#mounted) return;
    const { painter, lanes, lifetime } = this.#mounted;
    painter.clear();
    lifetime.destroy();
    for (const lane of lanes) lane.unregister();
    this.#mounted = null;
  }
}

/** One page has one Detection. */
export const detection = new DetectionOverlay();
