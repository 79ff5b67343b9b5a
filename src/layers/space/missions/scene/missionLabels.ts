import type { WorldOverlayEntry, WorldOverlayHost } from '../../../../overlay/worldOverlayEntry.ts';
import {
  ESTIMATE_COLOR,
  formatMissionEventTime,
  launchSiteLine,
  MATCHED_COLOR,
  MISSION_ACCENT,
  missionTitle,
  PROJECTED_COLOR,
  shortMissionLabel,
} from '../launchTexts.ts';
import type { Mission } from '../mission.ts';
import type { MissionView } from '../missionView.ts';

const MARKERS_SOURCE = 'rocket-missions';
const SELECTED_SOURCE = 'rocket-mission-selected';
const MARKERS_OPTIONS = { cohortLimit: 48, collisionCapacity: 24, moving: false };
const SELECTED_OPTIONS = { cohortLimit: 12, collisionCapacity: 12, moving: true, solveIntervalMs: 0 };

const LABEL = {
  variant: 'label',
  collisionGroup: 'ambient-label',
  interactive: false,
  verticalOnly: true,
  placement: 'above',
  edgeFade: 'keyhole',
  horizonCull: true,
  terrainOcclusion: false,
} as const;
const SELECTED = { selected: true, protected: true, paintLane: 'selected' } as const;

/** Either the names of all launches, or the labels of the selected mission. */
export function publishMissionLabels(overlay: WorldOverlayHost, view: MissionView): void {
  const { missions, selected, hoveredId, replay } = view;
  overlay.clearSource(selected ? MARKERS_SOURCE : SELECTED_SOURCE);
  if (selected) {
    const details = [launchSiteLine(selected.launch)];
    const marker = { ...markerEntry(selected), ...SELECTED, details, priority: Number.MAX_SAFE_INTEGER };
    overlay.setEntries(SELECTED_SOURCE, [...(replay ? [] : [marker]), ...elementEntries(selected)], SELECTED_OPTIONS);
    return;
  }
  const hover = { pinned: true, priority: Number.MAX_SAFE_INTEGER - 1 };
  const entries = missions
    .map((mission) => ({ ...markerEntry(mission), ...(mission.launch.id === hoveredId && hover) }))
    .sort((a, b) => b.priority - a.priority || (a.id < b.id ? -1 : 1));
  overlay.setEntries(MARKERS_SOURCE, entries.slice(0, MARKERS_OPTIONS.cohortLimit), MARKERS_OPTIONS);
}

export function clearMissionLabels(overlay: WorldOverlayHost): void {
  overlay.clearSource(MARKERS_SOURCE);
  overlay.clearSource(SELECTED_SOURCE);
}

/** Later launches win their place first. */
function markerEntry({ launch, site }: Mission) {
  return {
    ...LABEL,
    id: `launch:${launch.id}`,
    position: site,
    title: shortMissionLabel(missionTitle(launch), 26),
    accent: MISSION_ACCENT,
    priority: Math.floor(Date.parse(launch.launchTime) / 1000),
    paintLane: 'ambient-label',
    distanceScale: { near: 1_000, nearValue: 1.08, far: 20_000_000, farValue: 0.78 },
    gapPx: 12,
  } satisfies WorldOverlayEntry;
}

/** What belongs to the selected mission. Unlike its own name, these give way to panels and to one another. */
function elementEntries({ launch: { id }, flight, recoveries }: Mission): WorldOverlayEntry[] {
  if (!flight) return [];
  const { track, payload, orbitLabelPosition } = flight;
  const entries: WorldOverlayEntry[] = [
    ...recoveries.flatMap(({ reentryPath }, index) => {
      const look = { title: 'STAGE RE-ENTRY', accent: ESTIMATE_COLOR, priority: 700_000 - index };
      return reentryPath.length > 1 ? [{ id: `reentry:${id}:${index}`, position: reentryPath[0]!, ...look }] : [];
    }),
    {
      id: `payload-position:${id}`,
      position: () => payload.position,
      title: track ? shortMissionLabel(track.name, 22) : 'EST. ORBIT POSITION',
      details: formatMissionEventTime(payload.timeMs).split('\n'),
      accent: track ? MATCHED_COLOR : ESTIMATE_COLOR,
      priority: 900_000,
      gapPx: 12,
    },
    {
      id: `orbit:${id}`,
      position: () => orbitLabelPosition,
      title: track ? 'ORBIT' : 'PROJECTED ORBIT',
      accent: track ? MISSION_ACCENT : PROJECTED_COLOR,
      priority: 800_000,
    },
  ];
  return entries.map((entry) => ({ ...LABEL, gapPx: 8, ...entry }));
}
