import { governorRequestRender } from '../../app/renderGovernor.ts';
import { isContactSonarActive, isCyberTheme, isSonarSweepVisible } from '../../overlay/sonar/sonarActivity.ts';
import {
  isCyberSonarEnabled,
  readCyberSonarSettings,
  SONAR_LIMITS,
  SONAR_SETTING_NAMES,
  type SonarSettingName,
  writeCyberSonarSettings,
} from '../../overlay/sonar/sonarSettings.ts';
import { showSlider, showText, showToggle } from '../controls/widgets.ts';
import type { Outcome } from '../settings/shareChannel.ts';
import { syncSonarSweepPhase } from './sweepPhase.ts';

/** The settings by the names that tools know them by. They are neither stored nor carried by links. */
const TOOL_SETTINGS = new Map<string, SonarSettingName>([
  ['rings', 'rings'],
  ['rangePct', 'range'],
  ['intensityPct', 'intensity'],
  ['opacityPct', 'opacity'],
  ['sectorDeg', 'sector'],
]);

export type CyberSonarState = ReturnType<typeof getCyberSonarState>;

export function getCyberSonarState() {
  const { rings, range, intensity, opacity, sector } = readCyberSonarSettings();
  const contactRenderer = document.documentElement.dataset.cyberSonarGpu ?? 'not-initialized';
  return {
    enabled: isCyberSonarEnabled(),
    rings,
    rangePct: range,
    intensityPct: intensity,
    opacityPct: opacity,
    sectorDeg: sector,
    cyberSelected: isCyberTheme(),
    mapSweepActive: isSonarSweepVisible(),
    contactSweepActive: contactRenderer === 'supported' && isContactSonarActive(),
    contactRenderer,
  };
}

export function setCyberSonarEnabled(enabled = !isCyberSonarEnabled()): void {
  document.documentElement.dataset.cyberSonar = enabled ? 'on' : 'off';
  if (isCyberTheme()) syncSonarSweepPhase(document.documentElement, enabled);
  syncCyberSonarControl();
  governorRequestRender('cyber-sonar-toggle');
}

export function setCyberSonarSetting(name: SonarSettingName, value: number): void {
  writeCyberSonarSettings({ [name]: value });
  syncCyberSonarControl();
  governorRequestRender(`cyber-sonar-${name}`);
}

/** For tools. Checks everything first, and changes nothing when anything is wrong. */
export function applyCyberSonarSettings(request: unknown): Outcome<{ sonar: CyberSonarState }> {
  const error = findError(request);
  if (error) return { ok: false, error, sonar: getCyberSonarState() };
  const { enabled, ...numbers } = request as { enabled?: boolean };
  for (const [key, value] of Object.entries(numbers)) setCyberSonarSetting(TOOL_SETTINGS.get(key)!, value as number);
  if (enabled !== undefined) setCyberSonarEnabled(enabled);
  return { ok: true, sonar: getCyberSonarState() };
}

export function syncCyberSonarControl(): void {
  const settings = writeCyberSonarSettings({});
  showToggle('cyber-sonar-toggle', isCyberSonarEnabled());
  showText('cyber-sonar-toggle', isCyberSonarEnabled() ? 'ON' : 'OFF');
  for (const name of SONAR_SETTING_NAMES) {
    showSlider(`cyber-sonar-${name}`, settings[name], name === 'rings' ? '' : name === 'sector' ? '°' : '%');
  }
}

function findError(request: unknown): string | null {
  if (typeof request !== 'object' || !request || Array.isArray(request)) {
    return 'Provide Cyber sonar settings as an object.';
  }
  if (Object.keys(request).length === 0) return 'Provide at least one Cyber sonar setting.';
  for (const [key, value] of Object.entries(request)) {
    if (key === 'enabled') {
      if (typeof value !== 'boolean') return 'enabled must be a boolean.';
      continue;
    }
    const name = TOOL_SETTINGS.get(key);
    if (!name) return 'Unknown Cyber sonar setting.';
    const { min, max } = SONAR_LIMITS[name];
    if (!Number.isInteger(value) || value < min || value > max)
      return `${key} must be an integer from ${min} to ${max}.`;
  }
  return isCyberTheme() ? null : 'Cyber sonar controls require the Cyber HUD layout.';
}
