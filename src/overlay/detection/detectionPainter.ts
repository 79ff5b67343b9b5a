import { governorRequestRender } from '../../app/renderGovernor.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { AMBIENT_LABEL_STYLE } from '../labels/cardStyles.ts';
import type { DetectionStyle } from '../labels/detectionStyles.ts';
import { type LabelDensityPct, type LabelProfile, labelBudgetFor, labelScaleBand } from '../labels/labelDensity.ts';
import { acquireAlpha, paintTransitBracket } from '../labels/labelKit.ts';
import type { LabelStrategy } from '../labels/labelQuotas.ts';
import { isContactSonarActive, sonarRepaintDelayMs } from '../sonar/sonarActivity.ts';
import { type LabelPlate, paintLabelPlate } from '../world/cardPainter.ts';
import type { OverlayFrameContext } from '../world/paintLanes.ts';
import { CalloutChoice } from './calloutChoice.ts';
import type { CalloutPlacement } from './callouts.ts';
import { paintDetectDebugLine, paintScanlines, paintSparseGuide } from './decorations.ts';
import type { DetectableLayer } from './detectableObject.ts';
import { ObjectScan } from './objectScan.ts';

const DETECTION_FADE_IN_MS = 220;
const DETECTION_SOLVE_INTERVAL_MS = 125;
/** After a paint that took longer, every other frame keeps the old picture. */
const DETECTION_PAINT_SKIP_THRESHOLD_MS = 22;
const COCKPIT_BRACKET_OPACITY = 0.45;

/** What of the diagnostics stands on the overlay's canvas as data attributes. */
const DATASET_FIELDS = [
  ...['profile', 'densityPct', 'allocationStrategy', 'solveRevision', 'collectiveLabelBudget', 'labelsByLayer'],
  ...['entitlementByLayer', 'labeledKeys', 'labelAlphaByKey', 'bracketOpacityCounts', 'keyholeRadius'],
  ...['keyholeFeatherPx', 'demandByLayer', 'cohortByLayer', 'placementBuildCount', 'observationCount'],
  ...['selectedCount', 'fadingCount', 'paintMs', 'solveMs', 'frameTotalMs', 'throttleSkipCount'],
];

/** What the user chose; the painter reads it in every frame. */
interface DetectionView {
  readonly profile: LabelProfile;
  readonly densityPct: LabelDensityPct;
  readonly allocationStrategy: LabelStrategy;
  readonly style: DetectionStyle;
}

export interface DetectionPainterOptions {
  viewer: Pick<GlobeViewer, 'camera'>;
  layers: readonly DetectableLayer[];
  view: DetectionView;
  /** Draws a line of figures in the corner. */
  debug: boolean;
}

export type DetectionDiagnostics = NonNullable<ReturnType<DetectionPainter['readDiagnostics']>>;

/** Paints Detection's two lanes: brackets on a surface of their own, then callouts on the overlay's common canvas. */
export class DetectionPainter {
  /** The next frame chooses the callouts anew. */
  solveDirty = true;
  cockpitActive = false;
  lastSourceChangeReason: string | null = null;

  readonly #options: DetectionPainterOptions;
  readonly #choice = new CalloutChoice();
  readonly #scan = new ObjectScan(this.#choice);
  readonly #records: (LabelPlate & { key: string; alpha: number; placedAlpha: number })[] = [];
  readonly #timings = { frameTotalMs: 0, paintMs: 0, solveMs: 0, throttleSkipCount: 0 };
  #recordCount = 0;
  #fadingCount = 0;
  #bracketAlpha = 1;
  #enabledAtMs = 0;
  #solvedAtMs = 0;
  #didSolve = false;
  #budget = { collectiveLabelBudget: 0, ambientLabelBudget: 0 };
  #lastFrame: OverlayFrameContext | null = null;
  #layoutRevision = -1;
  #frameCount = 0;
  #sonarPaintedAtMs = Number.NEGATIVE_INFINITY;
  #sonarTimer: ReturnType<typeof setTimeout> | undefined;
  #newsTimer: ReturnType<typeof setTimeout> | undefined;

  constructor(options: DetectionPainterOptions) {
    this.#options = options;
  }

  startFadeIn(): void {
    this.#enabledAtMs = performance.now();
    this.solveDirty = true;
  }

  /** Paints nothing until the next frame has run. The callouts keep their places. */
  hide(): void {
    this.#recordCount = 0;
    this.#scan.brackets.clear();
    this.#cancelSonarCadence();
    clearTimeout(this.#newsTimer);
    this.#newsTimer = undefined;
  }

  /** Forgets every callout. */
  clear(): void {
    this.hide();
    this.#choice.clear();
    this.solveDirty = true;
  }

  shouldPaintDetection({ layoutRevision, timestamp }: OverlayFrameContext): boolean {
    this.#frameCount += 1;
    if (layoutRevision !== this.#layoutRevision) return true;
    if (!isContactSonarActive()) this.#cancelSonarCadence();
    else if (sonarRepaintDelayMs(this.#sonarPaintedAtMs, timestamp) > 0) {
      this.#scheduleSonarCadence();
      return false;
    }
    if (this.#timings.paintMs <= DETECTION_PAINT_SKIP_THRESHOLD_MS || this.#frameCount % 2 === 0) return true;
    this.#timings.throttleSkipCount += 1;
    governorRequestRender('detection-paint-skipped');
    return false;
  }

  paintDetectionLane(frame: OverlayFrameContext): void {
    const { timestamp } = frame;
    if (frame.layoutRevision !== this.#layoutRevision) this.solveDirty = true;
    this.#layoutRevision = frame.layoutRevision;
    this.#lastFrame = frame;

    const timings = this.#timings;
    const startedAt = performance.now();
    timings.solveMs = 0;
    this.#runDetectionFrame(frame);
    timings.frameTotalMs = performance.now() - startedAt;
    timings.paintMs = Math.max(0, timings.frameTotalMs - timings.solveMs);

    if (this.#scan.counts.visibleCount > 0 && isContactSonarActive()) {
      this.#sonarPaintedAtMs = timestamp;
      this.#scheduleSonarCadence();
    } else this.#cancelSonarCadence();
    if (this.#scan.mayBeLate) this.#lookForNews();
    if (this.#didSolve) this.#writeDetectionDataset(frame.canvas);
    if (timestamp - this.#enabledAtMs < DETECTION_FADE_IN_MS || this.#choice.isAnimating(timestamp)) {
      governorRequestRender('detection-animation');
    }
  }

  paintCalloutLane(frame: OverlayFrameContext): void {
    const { ctx } = frame;
    this.#scan.brackets.trace(ctx, 'rimmed', (color, alpha) => {
      paintTransitBracket(ctx, color, alpha * this.#bracketAlpha);
    });
    clearUnderPanels(frame);
    ctx.textAlign = 'left';
    ctx.textBaseline = 'alphabetic';
    for (let index = 0; index < this.#recordCount; index += 1) {
      const record = this.#records[index]!;
      paintLabelPlate(ctx, record, record.alpha);
    }
  }

  /** A copy of what the last frame did; null before the first. */
  readDiagnostics() {
    const frame = this.#lastFrame;
    if (!frame) return null;
    const { viewer, view } = this.#options;
    const { arbiter, summary, placementBuildCount } = this.#choice;
    const isEmpty = this.#scan.counts.observationCount === 0;
    const solve = isEmpty ? null : arbiter.diagnostics();
    const cohort = isEmpty ? { demandByLayer: {}, cohortByLayer: {}, cohortCount: 0 } : summary;
    const labeledKeys = isEmpty ? [] : [...arbiter.selectedKeys];
    const records = this.#records.slice(0, this.#recordCount);
    return structuredClone({
      profile: view.profile,
      densityPct: view.densityPct,
      allocationStrategy: view.allocationStrategy,
      viewScale: labelScaleBand(viewer.camera.positionCartographic.height),
      ...this.#scan.counts,
      ...cohort,
      ...this.#budget,
      ...this.#timings,
      candidateCount: cohort.cohortCount,
      candidatesByLayer: cohort.cohortByLayer,
      placementBuildCount,
      selectedCount: labeledKeys.length,
      fadingCount: this.#fadingCount,
      didSolve: this.#didSolve,
      bracketPresentationOpacity: this.#presentationOpacity,
      labelsByLayer: solve?.labelsByLayer ?? {},
      entitlementByLayer: solve?.quotas ?? {},
      labeledKeys,
      labelAlphaByKey: Object.fromEntries(records.map(({ key, placedAlpha }) => [key, placedAlpha])),
      solveRevision: arbiter.solveRevision,
      keyholeRadius: frame.keyhole.radius,
      keyholeFeatherPx: frame.keyhole.featherPx,
      calloutOcclusionCount: frame.uiRectCount,
      lastSourceChangeReason: this.lastSourceChangeReason,
      calloutRects: records.map(({ x, y, w, h, alpha }) => ({ x, y, w, h, alpha })),
    });
  }

  get #presentationOpacity(): number {
    return this.cockpitActive ? COCKPIT_BRACKET_OPACITY : 1;
  }

  #runDetectionFrame(frame: OverlayFrameContext): void {
    const { ctx, timestamp } = frame;
    const { layers, view, debug } = this.#options;
    const { profile: mode, style } = view;
    const willSolve = this.solveDirty || timestamp - this.#solvedAtMs >= DETECTION_SOLVE_INTERVAL_MS;
    ctx.font = AMBIENT_LABEL_STYLE.font;
    this.#choice.digitWidthPx ||= ctx.measureText('0000000000').width / 10 || 6;
    this.#choice.startFrame(frame, willSolve);
    this.#scan.run(layers, frame, { mode, style, willSolve });

    const { observationCount, visibleCount } = this.#scan.counts;
    this.#recordCount = this.#fadingCount = 0;
    this.#didSolve = willSolve && observationCount > 0;
    let hasPicture = mode === 'SPARSE' || debug;
    if (this.#didSolve) this.#solve();
    else if (willSolve) this.#choice.clear(); // or the last callouts would fade out over the next objects
    if (willSolve) this.#solvedAtMs = timestamp;
    this.solveDirty = false;

    if (observationCount > 0) {
      const fadeIn = acquireAlpha(this.#enabledAtMs, timestamp, DETECTION_FADE_IN_MS);
      this.#bracketAlpha = fadeIn * this.#presentationOpacity;
      ctx.lineWidth = mode === 'DENSE' ? 1 : 1.25;
      this.#scan.brackets.trace(ctx, 'plain', (color, alpha) => {
        ctx.globalAlpha = alpha * this.#bracketAlpha;
        ctx.strokeStyle = color;
        ctx.stroke();
        hasPicture = true;
      });
      clearUnderPanels(frame);
      this.#fillCalloutRecords(fadeIn);
    }

    // The browser blends the whole surface into every frame, so scanlines alone aren't worth showing it.
    frame.surface.style.display = hasPicture ? '' : 'none';
    if (!hasPicture) return;
    paintScanlines(frame, style);
    if (mode === 'SPARSE') paintSparseGuide(frame, style);
    if (!debug) return;
    const fields = [mode, `VIS:${visibleCount}`, `SRC:${observationCount}`, `DENS:${view.densityPct}%`];
    const lastFrame = `${this.#timings.frameTotalMs.toFixed(1)}ms`;
    paintDetectDebugLine(frame, style, [...fields, view.allocationStrategy, lastFrame].join('  '));
  }

  #solve(): void {
    const { viewer, view } = this.#options;
    const collectiveLabelBudget = labelBudgetFor(viewer.camera.positionCartographic.height, view.densityPct);
    const ambientLabelBudget = Math.max(0, collectiveLabelBudget - this.#scan.counts.protectedVisibleCount);
    this.#budget = { collectiveLabelBudget, ambientLabelBudget };
    const startedAt = performance.now();
    this.#choice.solve(ambientLabelBudget, view.allocationStrategy);
    this.#timings.solveMs = performance.now() - startedAt;
    this.lastSourceChangeReason = null;
  }

  /** The second lane paints from these, also in frames that the first one skips. */
  #fillCalloutRecords(fadeIn: number): void {
    const { style } = this.#options.view;
    for (const entry of this.#choice.renderEntries()) {
      const { candidate, temporalAlpha } = entry;
      const placement = entry.placement as CalloutPlacement;
      if (!entry.selected) this.#fadingCount += 1;
      const placedAlpha = temporalAlpha * placement.keyholeAlpha;
      const alpha = fadeIn * placedAlpha * candidate.sonarFactor;
      if (alpha <= 0.001) continue;
      this.#records[this.#recordCount] ??= {
        font: AMBIENT_LABEL_STYLE.font,
        microFont: AMBIENT_LABEL_STYLE.microFont,
      } as never;
      const record = Object.assign(this.#records[this.#recordCount]!, placement.rect);
      this.#recordCount += 1;
      record.key = candidate.key;
      record.alpha = alpha;
      record.placedAlpha = placedAlpha;
      record.primary = candidate.primary;
      record.micro = candidate.micro;
      record.primaryX = record.x + candidate.size.primaryX;
      record.microX = record.x + candidate.size.microX;
      record.baseline = record.y + candidate.size.baseline;
      record.leadFromX = placement.leadFromX;
      record.leadFromY = placement.leadFromY;
      record.leadToX = placement.leadToX;
      record.leadToY = placement.leadToY;
      record.plate = style.plate;
      record.accent = candidate.color;
      record.label = style.label;
    }
  }

  #writeDetectionDataset({ dataset }: HTMLElement): void {
    const diagnostics: Record<string, unknown> = this.readDiagnostics()!;
    for (const name of DATASET_FIELDS) {
      const value = diagnostics[name];
      dataset[name] = typeof value === 'string' ? value : JSON.stringify(value);
    }
  }

  /** This may have been the last frame for a while. */
  #lookForNews(): void {
    this.#newsTimer ??= setTimeout(() => {
      this.#newsTimer = undefined;
      governorRequestRender('detection-news');
    }, DETECTION_SOLVE_INTERVAL_MS);
  }

  #scheduleSonarCadence(): void {
    this.#sonarTimer ??= setTimeout(
      () => {
        this.#sonarTimer = undefined;
        if (isContactSonarActive()) governorRequestRender('cyber-sonar-cadence');
      },
      sonarRepaintDelayMs(this.#sonarPaintedAtMs, performance.now()),
    );
  }

  #cancelSonarCadence(): void {
    clearTimeout(this.#sonarTimer);
    this.#sonarTimer = undefined;
    this.#sonarPaintedAtMs = Number.NEGATIVE_INFINITY;
  }
}

/** Brackets would strike through the page's texts, or shine through its panels. */
function clearUnderPanels({ ctx, uiRects }: OverlayFrameContext): void {
  for (const { x, y, w, h } of uiRects) ctx.clearRect(x, y, w, h);
}
