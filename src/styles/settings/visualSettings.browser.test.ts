import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { createTestGlobe } from '../../engine/testing/testGlobe.ts';
import { DetectionOverlay } from '../../overlay/detection/detectionOverlay.ts';
import { pageMarkup } from '../../ui/page/testing/testPage.ts';
import { CelestialRing } from '../celestial/celestialRing.ts';
import { bindDisplayControls } from '../controls/displayBindings.ts';
import { IntelHUD } from '../hud/intelHud.ts';
import { ScopeMask } from '../scopeMask.ts';
import { applyCyberSonarSettings } from '../sonar/sonarControls.ts';
import { VisualSettings } from './visualSettings.ts';
import { applyVisualState, getVisualState, readShareState } from './visualState.ts';

let viewer: GlobeViewer;
let settings: VisualSettings;
let parts: { destroy(): void }[];
const operations = { toggleOrbit: vi.fn(), toggleLayers: vi.fn(), toggleCctv: vi.fn(), toggleCleanView: vi.fn() };
const press = (key: string, init: KeyboardEventInit = {}, target: Element = document.body) =>
  target.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, ...init }));
const intensities = () => [...settings.effects.stages].filter(([, stage]) => stage.enabled).map(([id]) => id);

beforeEach(() => {
  viewer = createTestGlobe();
  viewer.useDefaultRenderLoop = false;
  document.body.insertAdjacentHTML('beforeend', pageMarkup);
  const hud = new IntelHUD(viewer, {
    knownPoints: [],
    summaryService: { summarize: vi.fn() },
    summaryPolicy: { canRequest: () => false },
    readViewLabels: vi.fn(),
  });
  const ring = new CelestialRing(viewer, { enabled: false });
  settings = new VisualSettings({
    viewer,
    hud,
    ring,
    scope: new ScopeMask(),
    detection: new DetectionOverlay(),
    share: { claim() {}, publish() {}, onStyleChange() {} },
    panels: { setPanelCollapsed() {}, scheduleAdaptivePanelLayout() {} },
    readDataManager: () => null,
  });
  settings.applyGlobalPostDefaults();
  parts = [bindDisplayControls({ viewer, settings, operations }), hud, ring, settings, viewer];
});

afterEach(() => {
  for (const part of parts) part.destroy();
  localStorage.clear();
});

test('keys choose styles, but not with a modifier or inside a field', () => {
  press('c', { ctrlKey: true });
  press('3', { metaKey: true });
  press('3', {}, document.getElementById('hud-layout-select')!);
  expect([settings.activeStyle, operations.toggleCctv.mock.calls.length]).toEqual(['normal', 0]);

  press('d');
  press('3');
  expect(settings.effects.readStyleParams('surveillance')).toMatchObject({ gain: 0.18 });
  expect(document.querySelectorAll('#param-sliders input')).toHaveLength(4);
  // The preset leaves alone what the user has set.
  expect([settings.detection.mode, viewer.scene.fog.enabled]).toEqual(['OFF', false]);
  expect(settings.setCelestialRingEnabled(true).error).toBe('Celestial ring is available only in Normal style');
});

test('leaving the Cyber layout brings the earlier look back, unless the user chose a style meanwhile', () => {
  expect(applyCyberSonarSettings({ rings: 6 }).error).toBe('Cyber sonar controls require the Cyber HUD layout.');
  settings.setHudLayout('CYBER');
  expect(getVisualState(settings)).toMatchObject({ style: 'thermal', styleParams: { thermal: { palette: 0.42 } } });
  expect(applyCyberSonarSettings({ rings: 6, sectorDeg: 70 })).toMatchObject({ ok: false, sonar: { rings: 8 } });
  settings.setHudLayout('tactical');
  expect(getVisualState(settings)).toMatchObject({ style: 'normal', styleParams: { thermal: { palette: 0 } } });

  settings.setHudLayout('cyber');
  press('2');
  expect(settings.hud.getVariant()).toBe('cyber');
  settings.setHudLayout('minimal');
  expect(getVisualState(settings)).toMatchObject({ style: 'retro', styleParams: { thermal: { palette: 0 } } });
});

test('the cockpit keeps its vision through a change of style, which shows when it ends', () => {
  const hudMode = () => document.getElementById('hud-mode')!.textContent;
  settings.setCockpitVision('nvg', true);
  expect(settings.effects.readStyleParams('surveillance')).toMatchObject({ gain: 0.18 });
  settings.setStyle('noir');
  expect([intensities(), hudMode(), viewer.scene.fog.enabled]).toEqual([['surveillance'], 'NVG', false]);
  settings.setCockpitVision('optical', false);
  expect([intensities(), hudMode(), viewer.scene.fog.enabled]).toEqual([['noir'], 'NOIR', true]);
});

test('the contacts mode borrows Detection, and links carry what the user had', () => {
  const { detection } = settings;
  expect(detection.setDetection({ mode: 'dense', densityPct: 50 }).error).toBe(
    'Detection mode DENSE conflicts with density 50%',
  );
  expect(detection.setDetection({ enabled: false, mode: 'survey' })).toMatchObject({
    detectionMode: 'OFF',
    densityPct: 25,
  });
  detection.syncContactsDetection(true, 'normal');
  expect([detection.mode, readShareState(settings).detectionMode]).toEqual(['DENSE', 'OFF']);
  // A page that was reloaded in the mode gets them from its address.
  detection.applyShared({ mode: 'OFF', densityPct: 25 });
  expect([detection.mode, readShareState(settings).detectionMode]).toEqual(['DENSE', 'OFF']);
  detection.syncContactsDetection(false, 'normal');
  expect(detection.getDetectionState()).toMatchObject({ detectionMode: 'OFF', densityPct: 25 });
});

test('a captured state comes back whole, and an overtaken one gives the map back', async () => {
  const first = getVisualState(settings);
  settings.setStyle('thermal');
  settings.post.setBloom({ enabled: true, intensityPct: 250 });
  settings.detection.setDetection({ mode: 'sparse', allocationStrategy: 'weighted', fadePct: 30 });
  expect(await applyVisualState(settings, first, { map: null })).toBe(true);
  expect(getVisualState(settings)).toEqual(first);

  const stacks = ['osm'];
  const map = {
    getActiveId: () => stacks.at(-1)!,
    getSwitchGeneration: () => stacks.length,
    select: async (id: string) => stacks.push(id),
  };
  expect(await applyVisualState(settings, first, { map, isCurrent: () => stacks.length === 1 })).toBe(false);
  expect(stacks).toEqual(['osm', 'photoreal', 'osm']);
});
