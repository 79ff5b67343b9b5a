import { clampScopeTerminusPct } from '../../data/links/shareHash.ts';
import type { PublishedSettings, RestoredSettings } from '../../data/links/shareLinkManager.ts';
import { BLOOM_SCALE_VERSION, normalizeBloomIntensity } from '../bloomScale.ts';
import type { StyleParamsByStyle } from '../stylePresets.ts';
import type { VisualSettings } from './visualSettings.ts';

/** Carries the visual settings out of the page and back: into links, and into the shots of a scene. */

export interface VisualState {
  style: string;
  bloom: { enabled: boolean; intensity: number; version: number };
  sharpen: { enabled: boolean; intensity: number };
  hud: { visible: boolean; variant: string };
  detection: { mode: string; density: number; allocation: string; fadePct: number; outsideOpacityPct: number };
  scope: { enabled: boolean; featherPct: number };
  mapStack: string;
  /** Of all six styles, not only the one on the screen. */
  styleParams: StyleParamsByStyle;
}

/** What is left out stays as it is. */
export type PartialVisualState = {
  [Name in Exclude<keyof VisualState, 'styleParams'>]?: Partial<VisualState[Name]> | null;
} & { styleParams?: StyleParamsByStyle | null; bloomVersion?: number };

export interface CinematicPreset {
  /** A number is the intensity. */
  bloom?: Partial<VisualState['bloom']> | number | null;
  bloomVersion?: number;
  /** A flag switches it. */
  sharpen?: Partial<VisualState['sharpen']> | boolean | null;
  hudVariant?: string;
  detectionMode?: string;
  detectionDensity?: number;
  detectionAllocation?: string;
  styleParams?: StyleParamsByStyle;
}

export interface MapSwitch {
  getActiveId(): string;
  /** Grows with every switch. */
  getSwitchGeneration(): number;
  select(id: string): Promise<unknown>;
}

export function readShareState({ post, hud, detection, ring, scope }: VisualSettings): PublishedSettings {
  const { allocationStrategy, fadePct, outsideOpacityPct } = detection.getDetectionState();
  const terminus = scope.getScopeTerminusOverride();
  return {
    bloomEnabled: post.bloom.enabled,
    sharpenEnabled: post.sharpen.enabled,
    bloomIntensity: post.bloom.intensityPct,
    bloomVersion: BLOOM_SCALE_VERSION,
    sharpenIntensity: post.sharpen.intensityPct,
    hudVariant: hud.getVariant(),
    hudVisible: hud.visible,
    detectionMode: detection.shareable.mode,
    detectionDensity: detection.shareable.densityPct,
    detectionAllocation: allocationStrategy,
    detectionFadePct: fadePct,
    detectionOutsideOpacityPct: outsideOpacityPct,
    celestialRingEnabled: ring.enabled,
    scopeEnabled: scope.isScopeMaskEnabled(),
    scopeFeatherPct: Math.round(scope.getScopeMaskFeather() * 100),
    scopeTerminusPct: terminus === null ? null : Math.round(terminus * 100),
  };
}

/** The style's preset comes first, and the link's own values over it. */
export function restoreShareState(settings: VisualSettings, link: RestoredSettings): void {
  const { style, styleParams } = link;
  if (style && style !== 'normal') settings.setStyle(style, { revealParameters: false, restore: true });
  if (style && styleParams) settings.applyStyleParams({ [style]: styleParams });
  settings.post.applyBloom({
    enabled: link.bloom,
    intensity: onBloomScale(link.bloomIntensity, link.bloomVersion ?? 1),
  });
  settings.post.applySharpen({ enabled: link.sharpen, intensity: link.sharpenIntensity });
  settings.applyHud({ variant: link.hudVariant, visible: link.hudVisible });
  settings.detection.applyShared({
    mode: link.detectionMode,
    densityPct: link.detectionDensity,
    allocationStrategy: link.detectionAllocation,
    fadePct: link.detectionFadePct,
    outsideOpacityPct: link.detectionOutsideOpacityPct,
  });
  if (link.celestialRing !== undefined) settings.setCelestialRingEnabled(link.celestialRing, { syncShare: false });
  settings.applyScope({ enabled: link.scopeEnabled, featherPct: link.scopeFeatherPct });
  if (link.scopeTerminusPct === undefined) return;
  const terminusPct = clampScopeTerminusPct(link.scopeTerminusPct);
  settings.scope.setScopeTerminusOverride(terminusPct === null ? null : terminusPct / 100);
}

export function getVisualState(settings: VisualSettings, mapStack = 'photoreal'): VisualState {
  const { activeStyle, effects, post, hud, detection, scope } = settings;
  const { detectionMode, densityPct, allocationStrategy, fadePct, outsideOpacityPct } = detection.getDetectionState();
  return {
    style: activeStyle,
    bloom: { enabled: post.bloom.enabled, intensity: post.bloom.intensityPct, version: BLOOM_SCALE_VERSION },
    sharpen: { enabled: post.sharpen.enabled, intensity: post.sharpen.intensityPct },
    hud: { visible: hud.visible, variant: hud.getVariant() },
    detection: { mode: detectionMode, density: densityPct, allocation: allocationStrategy, fadePct, outsideOpacityPct },
    scope: { enabled: scope.isScopeMaskEnabled(), featherPct: Math.round(scope.getScopeMaskFeather() * 100) },
    mapStack,
    styleParams: Object.fromEntries([...effects.stages.keys()].map((id) => [id, effects.readStyleParams(id)!])),
  };
}

/** False when `isCurrent` turned false on the way. Rejects when the map can't be switched. */
export async function applyVisualState(
  settings: VisualSettings,
  state: PartialVisualState,
  { map, isCurrent }: { map: MapSwitch | null; isCurrent?: (() => boolean) | null },
): Promise<boolean> {
  const isStale = () => isCurrent?.() === false;
  if (isStale()) return false;
  const { style, bloom, sharpen, hud, scope, detection, mapStack, styleParams } = state;
  if (style && style !== settings.activeStyle) settings.setStyle(style, { applyPreset: false });
  const intensity = onBloomScale(bloom?.intensity, bloom?.version ?? state.bloomVersion);
  settings.post.applyBloom({ enabled: bloom?.enabled, intensity });
  settings.post.applySharpen(sharpen ?? {});
  settings.applyHud(hud ?? {});
  settings.applyScope(scope ?? {});
  settings.detection.apply(
    { ...detection, densityPct: detection?.density, allocationStrategy: detection?.allocation },
    { persist: true },
  );

  if (mapStack && map) {
    if (isStale()) return false;
    const before = { id: map.getActiveId(), generation: map.getSwitchGeneration() };
    await map.select(mapStack);
    if (isStale()) {
      const wasLastSwitch = map.getSwitchGeneration() - before.generation <= 1;
      if (wasLastSwitch && map.getActiveId() !== before.id) await map.select(before.id);
      return false;
    }
  }
  if (styleParams) settings.applyStyleParams(styleParams);
  return true;
}

/** Leaves the style alone. An intensity without a flag switches its effect on, or off when it is 0. */
export function applyCinematicPreset(settings: VisualSettings, preset: CinematicPreset): void {
  const bloom = typeof preset.bloom === 'number' ? { intensity: preset.bloom } : (preset.bloom ?? {});
  const sharpen = typeof preset.sharpen === 'boolean' ? { enabled: preset.sharpen } : (preset.sharpen ?? {});
  const isAboveZero = (intensity: number | undefined) => (intensity === undefined ? undefined : intensity > 0);
  const intensity = onBloomScale(bloom.intensity, bloom.version ?? preset.bloomVersion);
  settings.post.applyBloom({ intensity, enabled: bloom.enabled ?? isAboveZero(intensity) });
  settings.post.applySharpen({ ...sharpen, enabled: sharpen.enabled ?? isAboveZero(sharpen.intensity) });
  settings.applyHud({ variant: preset.hudVariant });
  // The density comes after the mode, and wins over it.
  settings.detection.apply({ mode: preset.detectionMode });
  settings.detection.apply(
    { densityPct: preset.detectionDensity, allocationStrategy: preset.detectionAllocation },
    { persist: true },
  );
  if (preset.styleParams) settings.applyStyleParams(preset.styleParams);
}

function onBloomScale(intensity: number | undefined, version = BLOOM_SCALE_VERSION): number | undefined {
  return typeof intensity === 'number' ? normalizeBloomIntensity(intensity, version) : undefined;
}
