import { clamp } from '../../lib/clamp.ts';

/** The sonar's settings stand on the page's root, where the style sheet and every painter read them. */
export interface SonarSettings {
  rings: number;
  /** Reach of the rings, in percent of the usual one. */
  range: number;
  /** Strength of the drawn display, in percent. */
  intensity: number;
  /** What remains of contacts outside the lit sector, in percent. */
  opacity: number;
  /** Width of the lit sector, in degrees. */
  sector: number;
}

export type SonarSettingName = keyof SonarSettings;

const CYBER_SONAR_DEFAULTS: Readonly<SonarSettings> = Object.freeze({
  rings: 8,
  range: 100,
  intensity: 70,
  opacity: 84,
  sector: 24,
});

export const SONAR_LIMITS: Readonly<Record<SonarSettingName, { key: string; min: number; max: number }>> = {
  rings: { key: 'cyberSonarRings', min: 3, max: 12 },
  range: { key: 'cyberSonarRange', min: 60, max: 120 },
  intensity: { key: 'cyberSonarIntensity', min: 0, max: 100 },
  opacity: { key: 'cyberSonarOpacity', min: 35, max: 100 },
  sector: { key: 'cyberSonarSector', min: 8, max: 60 },
};

export const SONAR_SETTING_NAMES = Object.keys(SONAR_LIMITS) as SonarSettingName[];

export function readCyberSonarSettings(root: Pick<HTMLElement, 'dataset'> = document.documentElement): SonarSettings {
  return fitted((name) => Number.parseFloat(root.dataset[SONAR_LIMITS[name].key] ?? ''));
}

export function writeCyberSonarSettings(
  changes: Partial<SonarSettings>,
  root: HTMLElement = document.documentElement,
): SonarSettings {
  const wanted = { ...readCyberSonarSettings(root), ...changes };
  // No rings, no reach and no sector are not settings: they ask for the default.
  const mayBeZero = (name: SonarSettingName) => name === 'intensity' || name === 'opacity';
  const settings = fitted((name) => (mayBeZero(name) ? wanted[name] : wanted[name] || Number.NaN));
  for (const name of SONAR_SETTING_NAMES) root.dataset[SONAR_LIMITS[name].key] = String(settings[name]);

  const { rings, range, intensity, sector } = settings;
  const properties = {
    '--cyber-sonar-ring-step': `${100 / rings}%`,
    '--cyber-sonar-size-vw': `${(80 * range) / 100}vw`,
    '--cyber-sonar-size-vh': `${(104 * range) / 100}vh`,
    '--cyber-sonar-visual-intensity': String(0.22 + (0.5 * intensity) / 100),
    '--cyber-sonar-sector-quarter': `${sector * 0.25}deg`,
    '--cyber-sonar-sector-middle': `${sector * 0.6}deg`,
    '--cyber-sonar-sector-width': `${sector}deg`,
  };
  for (const [name, value] of Object.entries(properties)) root.style.setProperty(name, value);
  return settings;
}

export function isCyberSonarEnabled(root: HTMLElement = document.documentElement): boolean {
  return root.dataset.cyberSonar !== 'off';
}

function fitted(read: (name: SonarSettingName) => number): SonarSettings {
  const settings = { ...CYBER_SONAR_DEFAULTS };
  for (const name of SONAR_SETTING_NAMES) {
    const value = read(name);
    const { min, max } = SONAR_LIMITS[name];
    if (Number.isFinite(value)) settings[name] = Math.round(clamp(value, min, max));
  }
  return settings;
}
