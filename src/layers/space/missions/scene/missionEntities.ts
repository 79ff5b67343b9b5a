import {
  ArcType,
  CallbackPositionProperty,
  type Color,
  Entity,
  type MaterialProperty,
  PolylineDashMaterialProperty,
} from '@cesium/engine';
import { type Path, surfaceSafePath } from '../geometry/paths.ts';
import { ATMOSPHERE_TOP_M } from '../geometry/recovery.ts';
import type { LaunchRecord } from '../launchRecord.ts';
import { ESTIMATE_COLOR, MATCHED_COLOR, missionMarkerColor } from '../launchTexts.ts';
import { type Mission, type MissionFlight, type StageRecovery, trajectoryPositions } from '../mission.ts';
import { projectedOrbitMaterial, tint } from './missionMaterials.ts';

const STAGE_COLORS = ['#ff9f43', '#ff66c4', '#a78bfa', '#7bed9f', '#ffd166', '#60a5fa'];

const stageColor = (index: number, alpha = 1) => tint(STAGE_COLORS[index % STAGE_COLORS.length]!, alpha);
const dashes = (color: Color, dashLength: number, dashPattern: number) =>
  new PolylineDashMaterialProperty({ color, dashLength, dashPattern });
/** Drawn in front of everything; the scene hides those behind the Earth. */
const dot = (pixelSize: number, color: Color) => ({
  pixelSize,
  color,
  disableDepthTestDistance: Number.POSITIVE_INFINITY,
});
const line = (path: Path, width: number, material: Color | MaterialProperty) => ({
  positions: [...path],
  width,
  material,
  arcType: ArcType.NONE,
});

/** The marker on the pad, and the elements that show only while the mission is selected. */
export function createMissionEntities(mission: Mission, reticle: string): { marker: Entity; elements: Entity[] } {
  const { launch, site, flight, recoveries } = mission;
  const { name: launchName, launchTime, launchSite, provider, status } = launch;
  const marker = entityOf(launch, 'launch', {
    position: site,
    point: dot(5, tint(missionMarkerColor(launch))),
    billboard: {
      image: reticle,
      width: 24,
      height: 24,
      show: false,
      disableDepthTestDistance: Number.POSITIVE_INFINITY,
    },
    properties: {
      launchName,
      launchTime,
      launchSite,
      provider,
      mission: launch.mission,
      status,
      orbit: JSON.stringify(launch.orbit ?? {}),
      satelliteName: flight?.track?.name ?? '',
      noradId: flight?.track?.noradId ?? '',
    },
  });
  const elements = [
    ...trajectoryEntities(launch),
    ...recoveries.flatMap((recovery, index) => recoveryEntities(launch, recovery, index)),
    ...(flight ? flightEntities(launch, flight) : []),
  ];
  return { marker, elements };
}

/** One line for each run of points that belong to the same stage. */
function trajectoryEntities(launch: LaunchRecord): Entity[] {
  const runs: LaunchRecord['trajectory'][] = [];
  for (const point of launch.trajectory) {
    if (runs.at(-1)?.[0]?.stage === point.stage) runs.at(-1)!.push(point);
    else runs.push([point]);
  }
  return runs.flatMap((run, index) => {
    if (run.length < 2) return [];
    const polyline = line(surfaceSafePath(trajectoryPositions(run)), 2, stageColor(index, 0.8));
    return entityOf(launch, 'trajectory', { polyline, properties: { stage: run[0]!.stage } }, index);
  });
}

function recoveryEntities(launch: LaunchRecord, { stage, endpoint, path, reentryPath }: StageRecovery, index: number) {
  if (path.length < 2) return [];
  const part = (kind: string, graphics: Entity.ConstructorOptions, properties: object) =>
    entityOf(launch, kind, { ...graphics, properties: { stageId: stage.id, ...properties } }, index);
  const entities = [
    part(
      'reentry-recovery',
      { polyline: line(path, 2, dashes(stageColor(index + 1, 0.82), 12, 0xaaaa)) },
      { phase: 'STAGE_REENTRY_RECOVERY', accuracy: endpoint?.accuracy },
    ),
    part(
      'recovery-end',
      { position: path.at(-1), point: dot(4, stageColor(index + 1)) },
      { phase: 'RECOVERY_ENDPOINT' },
    ),
  ];
  if (reentryPath.length < 2) return entities;
  const reentry = part(
    'reentry',
    { polyline: line(reentryPath, 2.5, dashes(tint(ESTIMATE_COLOR, 0.9), 8, 0xf0f0)) },
    { phase: 'ATMOSPHERIC_REENTRY', altitudeM: ATMOSPHERE_TOP_M, source: 'Estimated 100 km atmospheric interface' },
  );
  return [...entities, reentry];
}

function flightEntities(launch: LaunchRecord, { track, payload, ascentPath, orbitPath }: MissionFlight): Entity[] {
  const source = track ? 'Satellites layer' : 'Approximate mission orbit';
  const entities = [
    entityOf(launch, 'satellite', {
      position: new CallbackPositionProperty((_time, result) => payload.position.clone(result), false),
      point: dot(6, tint(track ? MATCHED_COLOR : ESTIMATE_COLOR)),
      properties: {
        noradId: track?.noradId ?? '',
        phase: track ? 'CURRENT_SATELLITE_POSITION' : 'ESTIMATED_ORBIT_POSITION',
        source,
      },
    }),
    entityOf(launch, 'transfer', {
      polyline: line(ascentPath, 1.5, dashes(tint(MATCHED_COLOR, 0.8), 24, 0xf0f0)),
      properties: {
        phase: 'APPROXIMATE_TRANSFER',
        source: track ? 'Launch site to propagated insertion' : 'Launch site to forward projected insertion',
      },
    }),
  ];
  // A real orbit is a ring that turns, which the scene draws by itself.
  if (track) return entities;
  const polyline = line(orbitPath, 3, projectedOrbitMaterial());
  return [...entities, entityOf(launch, 'orbit', { polyline, properties: { source } })];
}

function entityOf({ id, source }: LaunchRecord, kind: string, options: Entity.ConstructorOptions, index?: number) {
  return new Entity({
    ...options,
    id: `rocket-${kind}:${id}${index === undefined ? '' : `:${index}`}`,
    properties: { launchId: id, source, ...options.properties },
  });
}
