import { type LaunchRecord, launchStatusAllowsOrbit, nameOf } from './launchRecord.ts';

export const MISSION_ACCENT = '#22e6e6';
export const MATCHED_COLOR = '#7bed9f';
export const ESTIMATE_COLOR = '#ffd166';
export const PROJECTED_COLOR = '#c084fc';

const PROVIDER_COLORS: readonly (readonly [RegExp, string])[] = [
  [/nasa|national aeronautics/, '#ff9f43'],
  [/starlink|spacex|space exploration/, '#4cc9f0'],
  [/rocket lab/, '#7bed9f'],
  [/isro|indian space/, '#ff66c4'],
  [/cnsa|china national|long march/, '#ffd166'],
  [/blue origin/, '#a78bfa'],
  [/ula|united launch alliance/, '#f97316'],
  [/arianespace|esa|european space/, '#60a5fa'],
];

export function missionMarkerColor({ provider, name, missionName }: LaunchRecord): string {
  const words = [provider, name, missionName].join(' ').toLowerCase();
  return PROVIDER_COLORS.find(([pattern]) => pattern.test(words))?.[1] ?? (provider ? '#c084fc' : MISSION_ACCENT);
}

export function missionPathPresentation(launch: LaunchRecord, replayAvailable: boolean) {
  const orbit = nameOf(launch.orbit);
  const estimate = replayAvailable ? 'RECONSTRUCTED ESTIMATE' : 'UNAVAILABLE';
  return {
    orbit: orbit && (launchStatusAllowsOrbit(launch.status) ? orbit : `PLANNED · ${orbit}`),
    ascent: launch.trajectory.length > 1 ? 'SUPPLIED TRAJECTORY POINTS' : estimate,
  };
}

/** The UTC date and the time, on two lines. */
export function formatMissionEventTime(timeMs: number | null): string {
  if (timeMs === null) return 'TIME UNAVAILABLE';
  const iso = new Date(timeMs).toISOString();
  return `${iso.slice(0, 10)}\n${iso.slice(11, 19)} UTC`;
}

/** The feed's own name of a launch begins with the rocket, which many launches share. */
export const missionTitle = ({ missionName, name }: LaunchRecord): string => missionName || name;

/** Who launched it, and on which rocket unless the title names that. */
export function missionProviderLine({ provider, missionName, name }: LaunchRecord): string {
  const rocket = missionName ? /^(.+?) \| /.exec(name)?.[1] : null;
  return [provider, rocket].filter(Boolean).join(' · ');
}

/** The first part of a name, in upper case. */
export function shortMissionLabel(name: string, maxLength = 24): string {
  const text = (name.trim() || 'Unnamed mission').replace(/\s+/g, ' ').split(/ [|—] /)[0]!;
  return (text.length > maxLength ? `${text.slice(0, maxLength - 1).trimEnd()}…` : text).toUpperCase();
}

const SITE_PREFIX = /^(orbital launch pad|space launch complex|launch (area|complex|pad|site)) ?[-·:]? ?/i;

function compactLaunchSiteName(site: string): string | null {
  const text = site.replace(/\s+/g, ' ').trim();
  return /^(unknown|unavailable|n\/a)$/i.test(text) ? null : text.replace(SITE_PREFIX, '') || null;
}

export function launchSiteLine({ launchSite }: LaunchRecord): string {
  const site = compactLaunchSiteName(launchSite);
  return site ? `LAUNCH SITE · ${shortMissionLabel(site, 20)}` : 'LAUNCH SITE';
}

function missionDataCompleteness(launch: LaunchRecord): number {
  return (
    (launch.provider ? 1 : 0) +
    (launch.mission ? 2 : 0) +
    (launch.missionName ? 1 : 0) +
    (launch.orbit ? 2 : 0) +
    2 * Math.min(5, launch.payloads.length) +
    2 * Math.min(4, launch.recoveryStages.length) +
    Math.min(12, launch.trajectory.length) +
    Math.min(6, launch.timeline.length)
  );
}

/** Those of which most is known first, then the latest. `index` is the place in the given list. */
export function missionRosterEntries(launches: readonly LaunchRecord[]) {
  return launches
    .map((launch, index) => ({ launch, index }))
    .sort(
      (a, b) =>
        missionDataCompleteness(b.launch) - missionDataCompleteness(a.launch) ||
        Date.parse(b.launch.launchTime) - Date.parse(a.launch.launchTime) ||
        b.index - a.index,
    );
}
