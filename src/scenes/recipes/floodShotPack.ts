import type { SceneBeatControls } from '../../data/sceneHooks.ts';
import { WITNESS_PATH_SITE_IDS } from '../../layers/flood/witnessSites.ts';
import { BHOTE_KOSHI_EVIDENCE_SCENE, FLOOD_SCENE_BEATS } from './floodEvidenceScene.ts';
import type { SceneShotPack } from './sceneRecipe.ts';

const FINAL_VIEW = 'final-view';
const MAILUNG_BAZZAR = 'mailung-bazzar';
const MEDIA_EXIT_SEC = 0.65;

export const FLOOD_SCENE_BEAT_ORDER: readonly string[] = Object.freeze([
  'immediate-collapse-viewpoint',
  'debris-dammed-lake',
  'second-landslide',
  'gyirong-border-gate',
  'timure-cluster',
  'syabru-besi',
  'dhunche',
  'mailung-upper-trishuli',
  MAILUNG_BAZZAR,
  'dandagaun',
  'dandagaun-viewpoint',
  'betrawati-bazaar',
  'bhainse',
  'bidur-trishuli-bridge',
  'devighat-taadi-khola-bridge',
  'charaudi',
  FINAL_VIEW,
]);

/** How long the drawn river takes to reach a beat. */
const FLOOD_PATH_TRAVEL_SEC_BY_BEAT: Readonly<Record<string, number>> = Object.freeze({
  'debris-dammed-lake': 4.8,
  'second-landslide': 6.5,
  'timure-cluster': 2.1,
  'syabru-besi': 2.8,
  dhunche: 2.5,
  'mailung-upper-trishuli': 2.9,
  [MAILUNG_BAZZAR]: 2.1,
  dandagaun: 1.2,
  'dandagaun-viewpoint': 2.5,
  'betrawati-bazaar': 2.9,
  bhainse: 1.5,
  'bidur-trishuli-bridge': 2.6,
});

const MEDIA_PATH_BEATS = WITNESS_PATH_SITE_IDS.slice(0, 2);
const DOWNSTREAM_SITES = WITNESS_PATH_SITE_IDS.slice(2);
const TRAVEL_BEATS = ['timure-cluster', 'syabru-besi', ...DOWNSTREAM_SITES];
const COMPARISON_BEATS = ['gyirong-border-gate', 'timure-cluster', 'syabru-besi'];
const HISTORY_BEATS = ['devighat-taadi-khola-bridge', 'charaudi', FINAL_VIEW];
const FIXED_CARDS: Readonly<Record<string, { holdSec: number; sequenceSec?: number }>> = {
  'immediate-collapse-viewpoint': { holdSec: 10 },
  'gyirong-border-gate': { holdSec: 8, sequenceSec: 2.5 },
  'timure-cluster': { holdSec: 12 },
  'syabru-besi': { holdSec: 11 },
};

export const BHOTE_KOSHI_SHOT_PACK = buildBhoteKoshiSceneBeats(BHOTE_KOSHI_EVIDENCE_SCENE);

/** Expands the preset's six beats to seventeen, each with its controls and the least time that it needs. */
function buildBhoteKoshiSceneBeats(preset: SceneShotPack): SceneShotPack {
  const points = new Map(
    [...preset.cameraPath, ...FLOOD_SCENE_BEATS].map((point) => [
      point.layers?.[preset.requiredSourcePackLayerId]?.params?.beatId,
      point,
    ]),
  );
  const cameraPath = FLOOD_SCENE_BEAT_ORDER.map((id) => points.get(id)!);
  const withoutFinalView = FLOOD_SCENE_BEAT_ORDER.filter((id) => id !== FINAL_VIEW);
  const finalView = points.get(FINAL_VIEW)!;
  return Object.freeze({
    ...preset,
    version: 18,
    cameraPath,
    requiredShotTitles: [
      ...preset.requiredShotTitles.slice(0, -preset.cameraPath.length),
      ...cameraPath.map(({ title }) => title!),
    ],
    requiredSourcePackBeatIds: FLOOD_SCENE_BEAT_ORDER,
    photorealSurfaceBeatIds: FLOOD_SCENE_BEAT_ORDER,
    runtimeControlsByBeat: Object.fromEntries(
      FLOOD_SCENE_BEAT_ORDER.map((id) => [
        id,
        beatControls(id, points.get(id)!.hold, preset.runtimeControlsByBeat[id]),
      ]),
    ),
    shotPatches: [...preset.shotPatches, { title: finalView.title!, layers: finalView.layers }],
    runtimeHoldSecByBeat: { [MAILUNG_BAZZAR]: 7.65 },
    expansionFromVersion: 17,
    previousRequiredSourcePackBeatIds: withoutFinalView,
    previousRequiredSourcePackBeatIdVariants: [preset.requiredSourcePackBeatIds, withoutFinalView],
    adoptExistingShotTitles: [finalView.title!],
  });
}

function beatControls(id: string, holdSec: number, preset: SceneBeatControls | undefined): SceneBeatControls {
  const hasMedia = id !== FINAL_VIEW;
  const isWitness = WITNESS_PATH_SITE_IDS.includes(id);
  const travelSec = FLOOD_PATH_TRAVEL_SEC_BY_BEAT[id];
  const controls: SceneBeatControls = {
    ...preset,
    evidenceMediaAutoplay: hasMedia,
    ...(hasMedia && { mediaPlaybackHoldSec: id === MAILUNG_BAZZAR ? 7 : 6, mediaExitDurationSec: MEDIA_EXIT_SEC }),
    deferEvidenceUntilCameraSettled: hasMedia,
    evidenceRevealDurationSec: 0.9,
    evidencePath: isWitness ? 'source' : COMPARISON_BEATS.includes(id) ? 'comparison' : 'none',
    ...(TRAVEL_BEATS.includes(id) && {
      evidencePathDuringCamera: true,
      evidencePathPersistent: true,
      evidencePathTravelDurationSec: travelSec,
    }),
    ...(MEDIA_PATH_BEATS.includes(id) && {
      evidencePathDuringMedia: true,
      evidencePathPersistent: true,
      evidencePathStartDelaySec: 0,
    }),
    ...(isWitness && {
      evidenceHoldCard: true,
      evidencePathHistory: true,
      evidencePathDurationSec: travelSec,
      minimumHoldSec: Math.max(4, holdSec),
    }),
    ...(DOWNSTREAM_SITES.includes(id) && { evidencePathElevation: 'source' }),
    ...(HISTORY_BEATS.includes(id) && {
      evidencePath: 'history',
      evidencePathHistory: true,
      evidencePathHistoryBeatId: WITNESS_PATH_SITE_IDS.at(-1),
      evidencePathPersistent: true,
      evidencePathElevation: 'source',
    }),
  };
  const neededSec = playingSec(controls);
  const card = FIXED_CARDS[id];
  return {
    ...controls,
    ...(card && { evidenceHoldCard: true, evidenceSequenceDurationSec: card.sequenceSec ?? card.holdSec }),
    minimumHoldSec:
      id === MAILUNG_BAZZAR ? neededSec : Math.max(controls.minimumHoldSec ?? 0, neededSec, card?.holdSec ?? 0),
  };
}

/** The media and the path's growth, which is over on arrival, runs beside the media, or follows them. */
function playingSec(controls: SceneBeatControls): number {
  const mediaSec = (controls.mediaPlaybackHoldSec ?? 0) + (controls.mediaExitDurationSec ?? 0);
  if (controls.evidencePathDuringCamera) return mediaSec;
  const pathSec =
    controls.evidencePathDurationSec || (controls.evidenceSequence && controls.evidenceSequenceDurationSec) || 0;
  return controls.evidencePathDuringMedia ? Math.max(mediaSec, pathSec) : mediaSec + pathSec;
}
