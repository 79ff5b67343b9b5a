/** The flood's evidence scene as data: the preset of version 12, and the beats that version 18 added. */

import type { SceneBeatControls } from '../../data/sceneHooks.ts';
import type { CameraPose } from '../../engine/cameraPose.ts';
import type { ShotLayers } from '../document/sceneProject.ts';
import { type CameraPathPoint, type PathRow, pathPoint, type SceneShotPack, type ShotPatch } from './sceneRecipe.ts';

export const FLOOD_LAYER_ID = 'bhote-koshi-2026';
export const FLOOD_LOCATOR_ID = 'bhote-koshi-locator';
export const INCIDENT_PLACES = 'bhote-koshi-incident-places';

type Row = readonly [id: string, title: string, ...PathRow];

/** The id is the locator's presentation. */
// biome-ignore format: a table
const OVERVIEW_ROWS: readonly Row[] = [
  ['nepal-context', 'Global Incident Context', 27.5962, 78.5718, 15_628_002, 0, -90, 4, 0.9],
  ['nepal-context', 'Nepal-Focused Globe Rotation', 28.7248, 81.3226, 2_068_966, 0, -90, 4, 0.9],
  ['bhote-koshi-regional', 'Bhote Koshi Regional Approach', 27.0354, 84.6287, 809_543, 0, -90, 4, 0.9],
  ['bhote-koshi-city-context', 'Bhote Koshi Nearby Cities', 27.891, 85.428, 225_734, 0, -90, 4, 0.9],
  [INCIDENT_PLACES, 'Bhote Koshi Incident Corridor', 28.0529, 85.2189, 126_931, 0, -90, 4, 11],
  ['bhote-koshi-flood-path', 'Bhote Koshi Flood Path', 28.1691, 85.352, 60_328, 0, -90, 4, 0.9],
  ['bhote-koshi-path-overview', 'Bhote Koshi Corridor Overview', 27.8986, 84.8723, 53_247, 60, -48, 4, 0.9],
  ['bhote-koshi-trigger-record', 'Bhote Koshi Upper Valley', 28.4187, 85.4341, 7_977, 155, -28, 4, 8],
];

// biome-ignore format: a table
const PRESET_ROWS: readonly Row[] = [
  ['immediate-collapse-viewpoint', 'Upper Valley Collapse', 28.417, 85.3937, 9_850, 146, -34, 4.2, 1.4],
  ['debris-dammed-lake', 'Debris-Dammed Lake', 28.392914, 85.570921, 10_744, 232, -37, 4.2, 1.4],
  ['gyirong-border-gate', 'Nepal-China Border Gate', 28.316789, 85.399734, 5_900, 208, -42, 4.2, 2.5],
  ['timure-cluster', 'Timure Evidence Cluster', 28.285968, 85.379136, 5_032, 198, -40, 4.2, 4],
  ['syabru-besi', 'Syabru Besi Passage', 28.210306, 85.361527, 5_893, 205, -38, 4.2, 4],
  ['bidur-trishuli-bridge', 'Bidur / Trishuli Consequence', 27.981737, 85.196273, 7_422, 215, -40, 4.2, 4],
];

// biome-ignore format: a table
const ADDED_ROWS: readonly Row[] = [
  ['second-landslide', 'Second landslide', 28.399234, 85.535806, 10_145, 224, -38, 4.2, 11],
  ['dhunche', 'Dhunche', 28.161431, 85.324278, 6_212, 208, -39, 4.2, 16],
  ['mailung-upper-trishuli', 'Mailung / Upper Trishuli bridge', 28.140642, 85.265996, 6_353, 211, -40, 4.2, 13],
  ['mailung-bazzar', 'Mailung Bazzar, Dandaguan', 28.126526, 85.248027, 6_331, 212, -40, 4.2, 15],
  ['dandagaun', 'Dandagaun, Rasuwa', 28.124424, 85.245154, 6_311, 214, -40, 4.2, 15],
  ['dandagaun-viewpoint', 'Dandagaun viewpoint restaurant', 28.086663, 85.229914, 6_740, 215, -41, 4.2, 13],
  ['betrawati-bazaar', 'Betrawati Bazaar', 28.029827, 85.227694, 7_034, 216, -41, 4.2, 12],
  ['bhainse', 'Bhainse', 28.023087, 85.229449, 8_051, 219, -41, 4.2, 13],
  ['devighat-taadi-khola-bridge', 'Devighat / Taadi Khola Bridge', 27.921132, 85.177113, 9_056, 224, -42, 4.2, 13],
  ['charaudi', 'Charaudi', 27.865095, 84.838424, 10_347, 232, -42, 4.2, 11],
];

const PRESET_CONTROLS: Record<string, SceneBeatControls> = {
  'immediate-collapse-viewpoint': { evidenceMediaAutoplay: true },
  'debris-dammed-lake': { evidenceMediaAutoplay: true },
  'gyirong-border-gate': {
    imageryComparison: true,
    evidenceSequence: true,
    evidenceSequenceDurationSec: 2.5,
    deferEvidenceUntilCameraSettled: true,
    evidenceRevealDurationSec: 2.5,
  },
  'timure-cluster': { imageryComparison: true, evidenceSequence: true, evidenceSequenceDurationSec: 4 },
  'syabru-besi': { imageryComparison: true, evidenceSequence: true, evidenceSequenceDurationSec: 4 },
  'bidur-trishuli-bridge': { evidenceSequence: true, evidenceSequenceDurationSec: 4 },
};

const OVERVIEW = OVERVIEW_ROWS.map(([presentation, title, ...row]) => ({
  ...pathPoint(row),
  title,
  layers: locator(presentation),
}));
const PRESET_BEATS = PRESET_ROWS.map((row) => beatPoint(row, PRESET_CONTROLS[row[0]]));
const PHOTOREAL = { mapStack: 'photoreal' };

export const FLOOD_SCENE_BEATS: readonly CameraPathPoint[] = Object.freeze([
  ...ADDED_ROWS.map((row) => beatPoint(row)),
  {
    ...pathPoint([28.0834, 85.206, 113_520, 64, -83, 4, 11]),
    title: 'Final view',
    roll: 174,
    layers: { ...beat('final-view'), ...locator(INCIDENT_PLACES) },
  },
]);

export const BHOTE_KOSHI_EVIDENCE_SCENE: SceneShotPack = Object.freeze<SceneShotPack>({
  id: 'bhote-koshi-nepal-evidence-pack',
  version: 12,
  title: 'Bhote Koshi Evidence Sequence',
  style: 'normal',
  ui: { hudMode: 'full' },
  layers: { [FLOOD_LOCATOR_ID]: false },
  releaseLayerIds: [FLOOD_LAYER_ID, FLOOD_LOCATOR_ID],
  post: { bloom: 0, sharpen: true, detectionMode: 'OFF', ...PHOTOREAL },
  legacySceneBootstrap: {
    targetSceneTitle: 'Nepal Flood Incident',
    fromShotTitles: ['Shot 1', 'Shot 2', 'Shot 3'],
    cameraPath: OVERVIEW,
  },
  cameraPath: PRESET_BEATS,
  requiredShotTitles: [...OVERVIEW_ROWS, ...PRESET_ROWS].map(([, title]) => title),
  requiredSourcePackBeatIds: PRESET_ROWS.map(([id]) => id),
  requiredSourcePackLayerId: FLOOD_LAYER_ID,
  photorealSurfaceBeatIds: PRESET_ROWS.slice(2).map(([id]) => id),
  runtimeControlsByBeat: PRESET_CONTROLS,
  shotPatches: [
    overviewPatch(0, 'immediate-collapse-viewpoint'),
    overviewPatch(1, 'debris-dammed-lake'),
    overviewPatch(2, 'gyirong-border-gate'),
    overviewPatch(3, 'timure-cluster'),
    { ...overviewPatch(4, 'syabru-besi'), camera: poseOf(OVERVIEW[4]!), holdSec: 11 },
    overviewPatch(5, 'bidur-trishuli-bridge'),
    overviewPatch(6, 'gyirong-border-gate'),
    { ...overviewPatch(7, 'immediate-collapse-viewpoint', OVERVIEW[7]!.layers), holdSec: 8 },
    { title: 'Upper Valley Collapse', camera: poseOf(PRESET_BEATS[0]!), layers: PRESET_BEATS[0]!.layers },
    ...PRESET_ROWS.slice(2).map(([, title]) => ({ title, visual: PHOTOREAL })),
  ],
});

function beat(beatId: string, sceneControls?: SceneBeatControls): ShotLayers {
  const params = {
    presentation: 'scene-beat',
    beatId,
    beatReveal: 0.36,
    split: 0.5,
    ...(sceneControls && { sceneControls }),
  };
  return { [FLOOD_LAYER_ID]: { enabled: true, params } };
}

function locator(presentation: string): ShotLayers {
  return { [FLOOD_LOCATOR_ID]: { enabled: true, params: { presentation } } };
}

function beatPoint([id, title, ...row]: Row, controls?: SceneBeatControls): CameraPathPoint {
  return { ...pathPoint(row), title, layers: beat(id, controls) };
}

function overviewPatch(index: number, beatId: string, moreLayers?: ShotLayers): ShotPatch {
  return { title: OVERVIEW[index]!.title, visual: PHOTOREAL, layers: { ...beat(beatId), ...moreLayers } };
}

function poseOf({ lat, lon, alt, heading, pitch, roll }: CameraPose): CameraPose {
  return { lat, lon, alt, heading, pitch, roll };
}
