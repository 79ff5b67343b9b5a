import { roundWithin } from '../../data/links/shareHash.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import type { DetectionOverlay } from '../../overlay/detection/detectionOverlay.ts';
import { isCelestialRingStyleSupported } from '../../overlay/keyhole.ts';
import type { CelestialRing } from '../celestial/celestialRing.ts';
import { showRow, showSlider, showText, showToggle } from '../controls/widgets.ts';
import { CYBER_VISUAL_DEFAULTS, isHudVariant } from '../hud/hudVariants.ts';
import type { IntelHUD } from '../hud/intelHud.ts';
import type { ScopeMask } from '../scopeMask.ts';
import { syncCyberSonarControl } from '../sonar/sonarControls.ts';
import { DISPLAY_DEFAULTS, presetOf, type StyleParamsByStyle, styleLabel } from '../stylePresets.ts';
import { VisualEffects } from '../visualEffects.ts';
import {
  COCKPIT_VISION_STAGES,
  type CockpitVisionMode,
  cutToStyle,
  normalizeCockpitVisionMode,
} from './cockpitVision.ts';
import { DetectionSettings } from './detectionSettings.ts';
import { IrBoost, type LayerParamsTarget } from './irBoost.ts';
import { type PanelOperations, ParameterPanel } from './parameterPanel.ts';
import { PostSettings } from './postSettings.ts';
import type { Outcome, ShareChannel } from './shareChannel.ts';

export interface VisualSettingsOptions {
  viewer: GlobeViewer;
  hud: Pick<IntelHUD, 'visible' | 'setMode' | 'getVariant' | 'setVariant' | 'onStyleChange'>;
  ring: Pick<CelestialRing, 'enabled' | 'visible' | 'setEnabled' | 'focusFullGlobe'>;
  scope: ScopeMask;
  detection: DetectionOverlay;
  share: ShareChannel & { onStyleChange(style: string): void };
  panels: PanelOperations;
  readDataManager: () => LayerParamsTarget | null;
}

/** What the cockpit lends, since it may hold the DISPLAY panel's controls. */
export interface CockpitDisplay {
  readonly displayPortalActive: boolean;
  openDisplay(): void;
}

export interface StyleOptions {
  applyPreset?: boolean;
  /** Opens the DISPLAY panel at the style's sliders. By default with the preset. */
  revealParameters?: boolean;
  /** The style comes from the link that is being restored. */
  restore?: boolean;
  userInitiated?: boolean;
  /** Keeps the style that leaving the Cyber HUD returns to. */
  preserveCyberRestore?: boolean;
}

/**
 * Owns how the globe looks: the style with its preset, the HUD's layout, the ring, the scope and the cockpit's vision.
 * Tells the window "zlm:style-change" with the style, and "zlm:vision-change" with what is really on the screen.
 */
export class VisualSettings {
  activeStyle = 'normal';
  /** Set by the cockpit. */
  cockpitDisplay: CockpitDisplay | null = null;
  readonly effects: VisualEffects;
  readonly post: PostSettings;
  readonly detection: DetectionSettings;
  readonly irBoost: IrBoost;
  readonly hud: VisualSettingsOptions['hud'];
  readonly ring: VisualSettingsOptions['ring'];
  readonly scope: ScopeMask;

  readonly #options: VisualSettingsOptions;
  readonly #parameters: ParameterPanel;
  /** What leaving the Cyber HUD returns to. Any other choice of style meanwhile forgets the style. */
  #beforeCyber: { style: string | null; ironbow: number } | null = null;
  /** Null outside the cockpit. */
  #vision: CockpitVisionMode | null = null;

  constructor(options: VisualSettingsOptions) {
    const { viewer, hud, ring, scope, detection, share, panels, readDataManager } = options;
    this.#options = options;
    this.hud = hud;
    this.ring = ring;
    this.scope = scope;
    this.effects = new VisualEffects({ viewer });
    this.post = new PostSettings(this.effects, share);
    this.detection = new DetectionSettings(detection, share);
    this.irBoost = new IrBoost(viewer.scene, readDataManager);
    this.#parameters = new ParameterPanel(this.effects, share, panels);
    this.effects.initStyles();
    this.effects.initPostProcess();
    // The cockpit shows the sensors without choosing their styles, which would set this.
    for (const style of ['surveillance', 'thermal']) this.applyStyleParams(presetOf(style)!.styleParams);
    this.#showStyle();
  }

  /** What the page shows before any link is restored. */
  applyGlobalPostDefaults(): void {
    this.post.applyBloom(DISPLAY_DEFAULTS.bloom);
    this.post.applySharpen(DISPLAY_DEFAULTS.sharpen);
    this.applyHud({ variant: DISPLAY_DEFAULTS.hudVariant, visible: true });
    this.detection.apply({
      mode: DISPLAY_DEFAULTS.detectionMode,
      densityPct: DISPLAY_DEFAULTS.detectionDensity,
      allocationStrategy: this.detection.storedAllocation,
      fadePct: DISPLAY_DEFAULTS.detectionFadePct,
      outsideOpacityPct: DISPLAY_DEFAULTS.detectionOutsideOpacityPct,
    });
    this.setCelestialRingEnabled(DISPLAY_DEFAULTS.celestialRing, { syncShare: false });
  }

  /** Runs a change that the user made, so that it wins over a waiting shared view and reaches the link. */
  change(apply: () => void): void {
    this.#options.share.claim();
    apply();
    this.#options.share.publish();
  }

  setStyle(style: string, options: StyleOptions = {}): void {
    const { applyPreset = true, revealParameters = applyPreset, restore, preserveCyberRestore } = options;
    const { share, detection } = this.#options;
    if (!restore) share.claim();
    if (this.#beforeCyber && (options.userInitiated || !preserveCyberRestore)) this.#beforeCyber.style = null;
    if (style === this.activeStyle) {
      if (revealParameters) this.#revealParameters();
      return;
    }
    const previous = this.activeStyle;
    this.activeStyle = style;
    this.#showStyle();
    this.setCelestialRingEnabled(false, { syncShare: false });
    // The cockpit keeps its vision mode on the screen; the new style shows when it ends.
    if (!this.#vision) {
      this.#fade(previous, 0);
      this.#fade(style, 1);
    }
    if (applyPreset) this.#applyStylePresetDefaults(style);
    this.#parameters.show(this.#styleOnScreen);
    if (revealParameters) this.#revealParameters();
    this.hud.onStyleChange(this.#styleOnScreen);
    this.#showHud();
    detection.setDetectionStyle(style);
    this.#syncVision();
    window.dispatchEvent(new CustomEvent('zlm:style-change', { detail: { style } }));
    share.onStyleChange(style);
    share.publish();
  }

  applyStyleParams(styleParams: StyleParamsByStyle): void {
    for (const [style, values] of Object.entries(styleParams)) this.effects.writeStyleParams(style, values ?? {});
    this.#parameters.show(this.#styleOnScreen);
  }

  /** The cockpit calls this with every vision mode, and with `active` false when it ends. */
  setCockpitVision(mode: string, active: boolean, { revealParameters = false } = {}): void {
    const wasActive = this.#vision !== null;
    this.#vision = active ? normalizeCockpitVisionMode(mode) : null;
    if (active || wasActive) {
      cutToStyle(this.effects, this.#styleOnScreen);
      this.hud.onStyleChange(this.#styleOnScreen);
      this.#showHud();
    }
    this.#syncVision();
    this.#parameters.show(this.#styleOnScreen);
    if (!active || !this.#parameters.isActive) return;
    const isOpen = document.getElementById('cockpit-display-toggle-btn')?.ariaExpanded === 'true';
    if (isOpen) this.#parameters.revealInPlace();
    else if (revealParameters) this.cockpitDisplay?.openDisplay();
  }

  /** Takes "on", "off" or "auto", in which the HUD shows with the three sensor styles. */
  setHudVisible(wanted: unknown): Outcome<{ visible?: boolean; mode?: string; layout?: string }> {
    const mode = String(wanted ?? '').toLowerCase();
    if (!['on', 'off', 'auto'].includes(mode))
      return { ok: false, error: `Unknown HUD visibility mode: ${wanted ?? ''}` };
    this.change(() => this.hud.setMode(mode));
    this.#showHud();
    return { ok: true, visible: this.hud.visible, mode, layout: this.hud.getVariant() };
  }

  /** Entering the Cyber layout brings the thermal style along, and leaving it takes that back. */
  setHudLayout(layout: unknown): Outcome<{ visible?: boolean; layout?: string }> {
    if (!isHudVariant(layout)) return { ok: false, error: `Unknown HUD layout: ${layout ?? ''}` };
    this.change(() => {
      const wasCyber = this.hud.getVariant() === 'cyber';
      const before = this.#beforeCyber;
      const ironbow = this.effects.readStyleParams('thermal')!.palette!;
      this.applyHud({ variant: String(layout) });
      const isCyber = this.hud.getVariant() === 'cyber';
      const quietly = { applyPreset: false, preserveCyberRestore: true };
      if (isCyber) this.#beforeCyber = wasCyber ? before : { style: this.activeStyle, ironbow };
      if (isCyber && !wasCyber) {
        this.setStyle(CYBER_VISUAL_DEFAULTS.style, quietly);
        this.applyStyleParams({ thermal: { palette: CYBER_VISUAL_DEFAULTS.ironbow } });
      } else if (!isCyber && before) {
        if (before.style) this.setStyle(before.style, quietly);
        // Unless the user has moved the slider.
        if (ironbow === CYBER_VISUAL_DEFAULTS.ironbow) this.applyStyleParams({ thermal: { palette: before.ironbow } });
      }
    });
    return { ok: true, layout: this.hud.getVariant(), visible: this.hud.visible };
  }

  /** From a link, a scene or a preset: the style stays as it is. */
  applyHud({ variant, visible }: { variant?: string; visible?: boolean }): void {
    if (variant) {
      this.hud.setVariant(variant);
      this.#beforeCyber = null;
      syncCyberSonarControl();
    }
    if (typeof visible === 'boolean') this.hud.setMode(visible ? 'on' : 'off');
    this.#showHud();
  }

  applyScope({ enabled, featherPct }: { enabled?: boolean; featherPct?: number }): void {
    if (typeof enabled === 'boolean') this.scope.setScopeMaskEnabled(enabled);
    if (Number.isFinite(featherPct)) this.scope.setScopeMaskFeather(roundWithin(featherPct!, 0, 100) / 100);
    showToggle('scope-toggle', this.scope.isScopeMaskEnabled());
    showRow('scope-feather-row', this.scope.isScopeMaskEnabled());
    showSlider('scope-feather-slider', Math.round(this.scope.getScopeMaskFeather() * 100));
  }

  /** With `focus`, the camera flies out until the whole globe fits inside the ring. */
  setCelestialRingEnabled(
    enabled: unknown,
    { syncShare = true, focus = false }: { syncShare?: unknown; focus?: unknown } = {},
  ): Outcome<{ celestialRing: { enabled: boolean; visible: boolean }; cameraFocused: boolean }> {
    const { ring } = this;
    const state = () => ({ celestialRing: { enabled: ring.enabled, visible: ring.visible }, cameraFocused: false });
    const refuse = (error: string) => ({ ok: false, error, ...state() });
    const isSupported = isCelestialRingStyleSupported(this.activeStyle);
    if (typeof enabled !== 'boolean') return refuse(`Invalid celestial ring enabled value: ${enabled}`);
    if (typeof syncShare !== 'boolean' || typeof focus !== 'boolean') {
      return refuse('Celestial ring options must be boolean');
    }
    if (enabled && !isSupported) return refuse('Celestial ring is available only in Normal style');

    if (syncShare) this.change(() => ring.setEnabled(enabled));
    else ring.setEnabled(enabled);
    showToggle('celestial-toggle', enabled);
    const button = document.getElementById('celestial-toggle') as HTMLButtonElement | null;
    if (button) {
      button.disabled = !isSupported;
      button.ariaDisabled = String(!isSupported);
      button.title = isSupported
        ? 'Celestial ring — reveal the full globe'
        : 'Celestial ring — available in Normal style';
    }
    const cameraFocused = enabled && focus && ring.focusFullGlobe();
    return { ok: true, ...state(), cameraFocused };
  }

  destroy(): void {
    this.#parameters.destroy();
    this.irBoost.follow('normal');
    this.effects.destroy();
  }

  get #styleOnScreen(): string {
    return this.#vision ? COCKPIT_VISION_STAGES[this.#vision] : this.activeStyle;
  }

  #fade(style: string, to: number): void {
    const stage = this.effects.stages.get(style);
    if (stage) this.effects.startTransition(style, stage.uniforms.intensity, to);
  }

  #applyStylePresetDefaults(style: string): void {
    const preset = presetOf(style);
    if (!preset) return;
    this.applyStyleParams(preset.styleParams);
    this.post.applyBloom(preset.bloom);
    this.post.applySharpen(preset.sharpen);
    const variant = this.hud.getVariant() === 'cyber' ? undefined : preset.hudVariant;
    this.applyHud({ variant, visible: preset.hudVisible });
    this.detection.applyStylePreset(preset.detection);
  }

  #revealParameters(): void {
    if (!this.#vision && !this.cockpitDisplay?.displayPortalActive) this.#parameters.reveal();
  }

  #syncVision(): void {
    const style = this.#vision === 'optical' ? 'normal' : (this.#vision ?? this.activeStyle);
    this.irBoost.follow(style);
    window.dispatchEvent(new CustomEvent('zlm:vision-change', { detail: { style, cockpit: this.#vision !== null } }));
  }

  #showStyle(): void {
    const style = this.activeStyle;
    document.documentElement.dataset.zlmStyle = style;
    for (const button of document.querySelectorAll<HTMLElement>('.style-btn')) {
      button.classList.toggle('active', button.dataset.style === style);
      button.ariaPressed = String(button.dataset.style === style);
    }
    showText('active-style-name', styleLabel(style));
    showText('style-mini-value', styleLabel(style));
  }

  #showHud(): void {
    showToggle('hud-toggle', this.hud.visible);
    showRow('hud-layout-row', this.hud.visible);
    const select = document.getElementById('hud-layout-select') as HTMLSelectElement | null;
    if (select) select.value = this.hud.getVariant();
    this.#options.panels.scheduleAdaptivePanelLayout({ settle: true });
  }
}
