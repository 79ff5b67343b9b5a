import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { Lifetime } from '../../lib/lifetime.ts';
import { bindRadioGroup } from '../../lib/radioGroup.ts';
import { SONAR_SETTING_NAMES } from '../../overlay/sonar/sonarSettings.ts';
import type { VisualSettings } from '../settings/visualSettings.ts';
import { setCyberSonarEnabled, setCyberSonarSetting } from '../sonar/sonarControls.ts';
import { createFrameRateMonitor } from './frameRateMonitor.ts';
import { bindApplicationShortcuts, type ShortcutActions } from './shortcuts.ts';

export interface DisplayBindingsOptions {
  viewer: Pick<GlobeViewer, 'scene'>;
  settings: VisualSettings;
  /** What other controllers do for the keys. */
  operations: Pick<ShortcutActions, 'toggleOrbit' | 'toggleLayers' | 'toggleCctv'> & {
    toggleCleanView(value?: boolean): void;
  };
}

/** Joins the keyboard, the style buttons and the DISPLAY panel to the settings. It keeps no setting of its own. */
export function bindDisplayControls({ viewer, settings, operations }: DisplayBindingsOptions): { destroy(): void } {
  const lifetime = new Lifetime();
  const { post, detection, scope, ring } = settings;
  const byId = (id: string) => document.getElementById(id);
  const onClick = (id: string, action: () => unknown) => lifetime.listen(byId(id), 'click', () => action());
  const onSlide = (id: string, action: (value: number) => unknown) =>
    lifetime.listen(byId(id), 'input', ({ target }) => action((target as HTMLInputElement).valueAsNumber));
  const setStyle = (style: string) => settings.setStyle(style, { userInitiated: true });
  const toggleHud = () => settings.setHudVisible(settings.hud.visible ? 'off' : 'on');
  const cycleDetection = () => detection.setDetection({ enabled: detection.mode === 'OFF' });

  for (const button of document.querySelectorAll<HTMLElement>('.style-btn')) {
    lifetime.listen(button, 'click', () => setStyle(button.dataset.style ?? 'normal'));
  }

  onClick('hud-toggle', toggleHud);
  lifetime.listen(byId('hud-layout-select'), 'change', ({ target }) => {
    settings.setHudLayout((target as HTMLSelectElement).value);
  });
  onClick('cyber-sonar-toggle', () => setCyberSonarEnabled());
  for (const name of SONAR_SETTING_NAMES) onSlide(`cyber-sonar-${name}`, (value) => setCyberSonarSetting(name, value));

  onClick('detection-toggle', cycleDetection);
  onSlide('detection-density-slider', (densityPct) => detection.setDetection({ densityPct }));
  const allocation = byId('detection-allocation');
  if (allocation)
    bindRadioGroup(allocation, (allocationStrategy) => detection.setDetection({ allocationStrategy }), lifetime.signal);
  onSlide('detection-fade-slider', (fadePct) => settings.change(() => detection.apply({ fadePct })));
  onSlide('detection-opacity-slider', (pct) => settings.change(() => detection.apply({ outsideOpacityPct: pct })));

  onClick('scope-toggle', () => settings.change(() => settings.applyScope({ enabled: !scope.isScopeMaskEnabled() })));
  onSlide('scope-feather-slider', (featherPct) => settings.change(() => settings.applyScope({ featherPct })));
  onClick('celestial-toggle', () => {
    // A ring that is on but out of sight is brought into view, not switched off.
    const on = !(ring.enabled && ring.visible);
    settings.setCelestialRingEnabled(on, { focus: on });
  });

  onClick('bloom-toggle', () => post.setBloom({ enabled: !post.bloom.enabled }));
  onSlide('bloom-intensity-slider', (intensityPct) => post.setBloom({ intensityPct }));
  onClick('sharpen-toggle', () => post.setSharpen({ enabled: !post.sharpen.enabled }));
  onSlide('sharpen-intensity-slider', (intensityPct) => post.setSharpen({ intensityPct }));

  onClick('clean-view-toggle', () => operations.toggleCleanView());
  onClick('clean-view-exit', () => operations.toggleCleanView(false));

  const actions = { ...operations, setStyle, toggleHud, cycleDetection };
  lifetime.add(createFrameRateMonitor({ viewer }).destroy);
  lifetime.add(bindApplicationShortcuts({ actions }).destroy);
  return { destroy: () => lifetime.destroy() };
}
