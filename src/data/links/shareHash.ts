import { MAX_CAMERA_HEIGHT_M } from '../../../contract/geo.ts';
import type { CameraPose } from '../../engine/cameraPose.ts';
import { clamp } from '../../lib/clamp.ts';
import { resolveLabelDensitySetting } from '../../overlay/labels/labelDensity.ts';
import { normalizeLabelStrategy } from '../../overlay/labels/labelQuotas.ts';
import { decodeLayerStateParams, encodeLayerStateParams, type LayerState } from '../layerState/layerStateCodec.ts';

export type StyleParams = Readonly<Record<string, number>>;

/** How the view is drawn, apart from the map. Percentages unless said otherwise. */
export interface VisualShareState {
  readonly style: string;
  readonly bloom: boolean;
  readonly sharpen: boolean;
  readonly bloomIntensity: number;
  /** The scale of the bloom intensity: 1 ran backwards from 0 to 100, 2 runs from 0 to 200. */
  readonly bloomVersion: number;
  readonly sharpenIntensity: number;
  readonly hudVariant: string;
  readonly hudVisible: boolean;
  readonly detectionMode: string;
  readonly detectionDensity: number;
  readonly detectionAllocation: string;
  readonly detectionFadePct: number;
  readonly detectionOutsideOpacityPct: number;
  readonly celestialRing: boolean;
  readonly scopeEnabled: boolean;
  readonly scopeFeatherPct: number;
  /** Null lets the opacity follow the camera's height. */
  readonly scopeTerminusPct: number | null;
  readonly styleParams: StyleParams | null;
}

interface PanelSpec {
  readonly id: string;
  readonly collapsed: boolean;
  readonly pinned?: boolean | null;
}

export interface PanelState {
  readonly specs: readonly PanelSpec[];
}

/** Everything an address says of a view. */
export interface SharedView extends CameraPose, VisualShareState {
  readonly mapStack: string;
  readonly layerState: LayerState | null;
  readonly panelState: PanelState | null;
}

/** A view read from an address. */
export interface ShareState extends SharedView {
  /** The address names layers, but not in a way that can be trusted. */
  readonly layerStateInvalid: boolean;
  /** When the link was copied, in milliseconds since 1970. */
  readonly sharedAtMs: number | null;
}

/** Visual style to its name in links. */
export const VIEW_LINK_STYLE_TOKENS: Readonly<Record<string, string>> = Object.freeze({
  normal: 'normal',
  retro: 'crt',
  surveillance: 'nvg',
  thermal: 'flir',
  anime: 'anime',
  noir: 'noir',
  snow: 'snow',
});

/** In the order of links. */
export const SHARE_PANELS: readonly { readonly token: string; readonly id: string; readonly pinnable?: true }[] = [
  { token: 'c', id: 'control-panel', pinnable: true },
  { token: 'l', id: 'location-bar', pinnable: true },
  { token: 'd', id: 'data-panel' },
  { token: 'v', id: 'cctv-panel' },
  { token: 'i', id: 'recent-imagery-panel' },
  { token: 't', id: 'street-level-panel' },
  { token: 'r', id: 'radio-panel' },
  { token: 's', id: 'scene-panel' },
  { token: 'g', id: 'global-context-panel' },
  { token: 'p', id: 'pp-toggles' },
  { token: 'm', id: 'param-slider-panel' },
];

type StyleParamRow = readonly [key: string, token: string, min: number, max: number];

export const STYLE_PARAM_TOKENS: Readonly<Record<string, readonly StyleParamRow[]>> = {
  retro: [
    ['pixelation', 'p', 1, 10],
    ['distortion', 'd', 0, 1],
    ['instability', 'i', 0, 1],
  ],
  surveillance: [
    ['gain', 'g', 0, 1],
    ['bloom', 'b', 0, 1],
    ['scanlineStr', 's', 0, 1],
    ['pixelation', 'p', 1, 6],
  ],
  thermal: [
    ['sensitivity', 's', 0, 1],
    ['bloom', 'b', 0, 1],
    ['mode', 'm', 0, 1],
    ['pixelation', 'p', 1, 6],
    ['palette', 'a', 0, 1],
  ],
  anime: [
    ['saturation', 's', 0, 2],
    ['edgeThick', 'e', 0, 1],
  ],
  noir: [
    ['contrastAmt', 'c', 0, 2],
    ['grainAmt', 'g', 0, 1],
    ['vignetteAmt', 'v', 0, 1],
  ],
  snow: [
    ['density', 'd', 0, 1],
    ['wind', 'w', 0, 1],
  ],
};

const DEFAULT_HEIGHT_M = 800;
/** Above the ellipsoid; below it there is only rock. */
const LOWEST_SHORE_M = -450;

export function writeShareHash(view: SharedView): URLSearchParams {
  const params = new URLSearchParams({
    v: '2',
    lat: view.lat.toFixed(4),
    lon: view.lon.toFixed(4),
    alt: whole(view.alt),
    heading: wholeTurn(view.heading),
    pitch: whole(view.pitch),
    roll: wholeTurn(view.roll),
    style: VIEW_LINK_STYLE_TOKENS[view.style] ?? 'normal',
    bloom: flag(view.bloom),
    sharpen: flag(view.sharpen),
    bi: whole(view.bloomIntensity),
    bv: whole(view.bloomVersion),
    si: whole(view.sharpenIntensity),
    hud: view.hudVariant,
    hv: flag(view.hudVisible),
    dm: view.detectionMode,
    dd: whole(view.detectionDensity),
    da: view.detectionAllocation.toLowerCase(),
    kf: whole(view.detectionFadePct),
    ko: whole(view.detectionOutsideOpacityPct),
    cr: flag(view.celestialRing),
    sc: flag(view.scopeEnabled),
    scf: whole(view.scopeFeatherPct),
    ...(view.scopeTerminusPct !== null && { sce: whole(view.scopeTerminusPct) }),
    map: view.mapStack,
  });
  if (view.layerState) encodeLayerStateParams(params, view.layerState);
  encodePanelState(params, view.panelState);
  encodeStyleParams(params, view.style, view.styleParams);
  return params;
}

/**
 * The view of an address; null when it shows no place. Absent settings take the values that they had when links were
 * first made, which are not always those of a fresh page.
 */
export function parseShareHash(hash: string, { nowMs = Date.now() } = {}): ShareState | null {
  const params = new URLSearchParams(hash.replace(/^#/, ''));
  const lat = readNumber(params, 'lat', Number.NaN);
  const lon = readNumber(params, 'lon', Number.NaN);
  if (Number.isNaN(lat) || Number.isNaN(lon)) return null;

  const style = styleOfToken(params.get('style'));
  const detection = resolveLabelDensitySetting(params.get('dm') ?? 'OFF', readNumber(params, 'dd', 50), 50);
  const layerState = decodeLayerStateParams(params);
  return {
    lat,
    lon,
    alt: readNumber(params, 'alt', DEFAULT_HEIGHT_M),
    heading: readNumber(params, 'heading', 0),
    pitch: readNumber(params, 'pitch', -35),
    roll: readNumber(params, 'roll', 0),
    style,
    styleParams: parseStyleParams(params, style),
    bloom: params.get('bloom') === '1',
    sharpen: params.get('sharpen') === '1',
    bloomIntensity: readNumber(params, 'bi', 50),
    bloomVersion: readNumber(params, 'bv', 1),
    sharpenIntensity: readNumber(params, 'si', 49),
    hudVariant: params.get('hud') || 'tactical',
    hudVisible: params.get('hv') === '1',
    detectionMode: detection.enabled ? detection.profile : 'OFF',
    detectionDensity: detection.densityPct,
    detectionAllocation: normalizeLabelStrategy(params.get('da')),
    detectionFadePct: roundWithin(readNumber(params, 'kf', 16), 0, 40),
    detectionOutsideOpacityPct: roundWithin(readNumber(params, 'ko', 5), 0, 100),
    celestialRing: params.get('cr') === '1',
    scopeEnabled: (params.get('sc') ?? '1') === '1',
    scopeFeatherPct: roundWithin(readNumber(params, 'scf', 35), 0, 100),
    scopeTerminusPct: clampScopeTerminusPct(readNumber(params, 'sce', Number.NaN)),
    mapStack: params.get('map') || 'photoreal',
    layerState,
    layerStateInvalid: params.get('v') === '2' && params.has('l') && !layerState,
    panelState: parsePanelState(params),
    sharedAtMs: parseSharedAt(params, { nowMs }),
  };
}

function encodePanelState(params: URLSearchParams, panelState: PanelState | null | undefined): void {
  const items = SHARE_PANELS.flatMap(({ token, id, pinnable }) => {
    const spec = panelState?.specs.find((candidate) => candidate.id === id);
    if (typeof spec?.collapsed !== 'boolean') return [];
    const collapsed = `${token}.c.${flag(spec.collapsed)}`;
    return pinnable && typeof spec.pinned === 'boolean' ? [collapsed, `${token}.p.${flag(spec.pinned)}`] : [collapsed];
  });
  setOrDelete(params, 'ui', items.join('_'));
}

function parsePanelState(params: URLSearchParams): PanelState | null {
  if (params.get('v') !== '2') return null;
  const specs = new Map<string, { id: string; collapsed?: boolean; pinned: boolean | null }>();
  for (const item of (params.get('ui') ?? '').trim().split('_')) {
    const [, token, field, value] = /^([a-z])\.([cp])\.([01])$/.exec(item) ?? [];
    const panel = SHARE_PANELS.find((candidate) => candidate.token === token);
    if (!panel) continue;
    const spec = specs.get(panel.id) ?? { id: panel.id, pinned: null };
    if (field === 'c') spec.collapsed = value === '1';
    else if (panel.pinnable) spec.pinned = value === '1';
    specs.set(panel.id, spec);
  }
  const known = [...specs.values()].filter((spec): spec is PanelSpec & typeof spec => spec.collapsed !== undefined);
  return known.length > 0 ? { specs: known } : null;
}

/** Hundredths of each parameter's value. */
function encodeStyleParams(
  params: URLSearchParams,
  styleId: string,
  values: Readonly<Record<string, unknown>> | null | undefined,
): void {
  const items = styleParamRows(styleId).flatMap(([key, token, min, max]) => {
    const value = values?.[key];
    return Number.isFinite(value) ? [`${token}.${Math.round(clamp(value as number, min, max) * 100)}`] : [];
  });
  setOrDelete(params, 'sp', items.join('_'));
}

function parseStyleParams(params: URLSearchParams, styleId: string): StyleParams | null {
  if (params.get('v') !== '2') return null;
  const values: Record<string, number> = {};
  for (const item of (params.get('sp') ?? '').split('_')) {
    const [, token, hundredths] = /^([a-z])\.(-?\d+)$/.exec(item) ?? [];
    const row = styleParamRows(styleId).find((candidate) => candidate[1] === token);
    if (row) values[row[0]] = clamp(Number(hundredths) / 100, row[2], row[3]);
  }
  return Object.keys(values).length > 0 ? values : null;
}

/** The moment a link was copied, in milliseconds since 1970; null when unknown or not past. */
function parseSharedAt(params: URLSearchParams, { nowMs = Date.now() } = {}): number | null {
  const text = params.get('at') ?? '';
  const ms = /^[1-9]\d*$/.test(text) ? Number(text) * 1000 : Number.NaN;
  return Number.isSafeInteger(ms) && ms <= nowMs ? ms : null;
}

/** The fixed opacity of the scope's edge, as far as it may go. */
export function clampScopeTerminusPct(value: number | null | undefined): number | null {
  return Number.isFinite(value) ? roundWithin(value as number, 94, 100) : null;
}

export function roundWithin(value: number, min: number, max: number): number {
  return clamp(Math.round(value), min, max);
}

/**
 * The pose nearest to a shared one that shows the globe. An address may name the Earth's centre or a place beyond the
 * stars, and neither can be drawn.
 */
export function reachablePose({ lat, lon, alt, heading, pitch, roll }: CameraPose): CameraPose {
  return {
    lat: clamp(lat, -90, 90),
    lon: wrapDegrees(lon),
    alt: alt < LOWEST_SHORE_M ? DEFAULT_HEIGHT_M : Math.min(alt, MAX_CAMERA_HEIGHT_M),
    heading: wrapDegrees(heading),
    // From so far away the Earth is small and easily missed.
    pitch: alt > MAX_CAMERA_HEIGHT_M ? -90 : clamp(pitch, -90, 90),
    roll: wrapDegrees(roll),
  };
}

function styleOfToken(token: string | null): string {
  return Object.keys(VIEW_LINK_STYLE_TOKENS).find((style) => VIEW_LINK_STYLE_TOKENS[style] === token) ?? 'normal';
}

function styleParamRows(styleId: string): readonly StyleParamRow[] {
  return Object.hasOwn(STYLE_PARAM_TOKENS, styleId) ? STYLE_PARAM_TOKENS[styleId]! : [];
}

function setOrDelete(params: URLSearchParams, key: string, text: string): void {
  if (text) params.set(key, text);
  else params.delete(key);
}

/** The number at the start of a value, whatever follows it. */
function readNumber(params: URLSearchParams, key: string, otherwise: number): number {
  const value = Number.parseFloat(params.get(key) ?? '');
  return Number.isFinite(value) ? value : otherwise;
}

function wrapDegrees(degrees: number): number {
  return Math.abs(degrees) <= 180 ? degrees : ((((degrees + 180) % 360) + 360) % 360) - 180;
}

function whole(value: number): string {
  return String(Math.round(value));
}

/** The engine calls a level camera 0 or nearly 360. */
function wholeTurn(degrees: number): string {
  return String(Math.round(degrees) % 360);
}

function flag(on: boolean): string {
  return on ? '1' : '0';
}
