import { Cartographic } from '@cesium/engine';
import { isRecord } from '../../../../contract/values.ts';
import { getSelectedEntityContext } from '../../../overlay/selection/entityContext.ts';
import { summarizeEntity } from '../../../places/view/entitySummary.ts';
import { buildSceneContext } from '../../../places/view/viewContext.ts';
import { getViewTarget } from '../../../places/view/viewTarget.ts';
import { resolveLayerId } from '../aliases.ts';
import { clampedOf, pointOf, rounded, wordOf } from '../args.ts';
import { entityTargetSummary, findEntity } from '../entityLookup.ts';
import type { ToolArgs, VoiceToolResult } from '../toolCall.ts';
import type { ToolHandler, ToolPage } from '../toolContext.ts';
import { listVisibleEntities } from '../visibleEntities.ts';

const MAX_SCAN_HEIGHT_M = 100_000;
const SLOW_NOTICE_MS = 500;

export const handleGetEntityContext: ToolHandler = async (args, context) => {
  const { viewer, dataManager } = context;
  const wanted = wordOf(args.scope) || 'auto';
  if (wanted === 'target' && isRecord(args.target)) return entityContextAtTarget(args.target, args, context);

  const beganMs = performance.now();
  const record = getSelectedEntityContext({ dataManager });
  const selected = record && summarizeEntity(record, { includeProperties: true });
  const scope = selected && (wanted === 'selected' || wanted === 'auto') ? 'selected' : 'in_view';
  const target = getViewTarget(viewer);
  const pendingScene = sceneAround(target, context); // its look-ups run during the scan
  const around = scope === 'in_view' && { ...scan(target, args, context), visibleScanSkipped: isTooHigh(context) };
  const scene = await pendingScene;

  const tookMs = Math.round(performance.now() - beganMs);
  if (tookMs >= SLOW_NOTICE_MS) console.info(`[ZLM Voice] ${scope} scene context completed in ${tookMs}ms`);
  return { ok: true, scope, scene, selected, ...around };
};

/** For what the pointer or a number of the last list designates. */
async function entityContextAtTarget(target: ToolArgs, args: ToolArgs, page: ToolPage): Promise<VoiceToolResult> {
  const point = pointOf(target.lat, target.lon) ?? findEntity(page.dataManager, target);
  const selected = entityTargetSummary(page.dataManager, target);
  const place = point ? Cartographic.fromDegrees(point.lon, point.lat) : getViewTarget(page.viewer);
  const answer = { ok: true, scope: 'pointer', scene: await sceneAround(place, page), selected };
  if (selected) return answer;
  const pointer = point && { pointer: { latitude: rounded(point.lat, 5), longitude: rounded(point.lon, 5) } };
  return { ...answer, ...pointer, ...scan(place, args, page) };
}

function sceneAround(place: Cartographic | null, { viewer, controls, dataManager, placeSearch }: ToolPage) {
  const activeStyle = controls.getVisualState().style;
  const { mapLabel } = controls;
  return buildSceneContext(viewer, { activeStyle, mapLabel }, dataManager, place, placeSearch);
}

function scan(target: Cartographic | null, args: ToolArgs, page: ToolPage) {
  const layerId = resolveLayerId(args.layerId || args.layer);
  const limit = Math.round(clampedOf(args.limit, 1, 12) ?? 5);
  const visible = isTooHigh(page) ? [] : listVisibleEntities(page.viewer, page.dataManager, { layerId, limit, target });
  return { visible, count: visible.length };
}

function isTooHigh({ viewer }: ToolPage): boolean {
  return viewer.camera.positionCartographic.height > MAX_SCAN_HEIGHT_M;
}
