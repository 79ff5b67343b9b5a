import { safeNumber } from '../../../../contract/values.ts';
import { followedLayer } from '../../../app/followedLayers.ts';
import type { createFirmsLayer } from '../../../layers/fires/active/firmsLayer.ts';
import type { AisVesselsLayer } from '../../../layers/vessels/vesselsLayer.ts';
import { attempt } from '../../../lib/attempt.ts';
import { flyToLandmark } from '../../../places/flights/landmarkFlight.ts';
import { resolveLayerId } from '../aliases.ts';
import { pointOf, textOf } from '../args.ts';
import {
  entityDisplayLabel,
  feedOutage,
  findInLayer,
  type LayerRecord,
  layerOf,
  TRACKABLE_LAYERS,
} from '../contacts.ts';
import type { ToolArgs, VoiceToolResult } from '../toolCall.ts';
import { BY_VOICE, cancellation, refusal, type ToolContext, type ToolPage } from '../toolContext.ts';
import { orderMove } from './navigation.ts';

const FIRES = 'local-firms';
const FIRE_VIEW = { range: 14_000, pitch: -50, heading: 0, buildingHeight: 0, duration: 2.2 };
const VESSEL_VIEW = { range: 6_000, pitch: -45, heading: 0, buildingHeight: 0, duration: 2 };

type TrackableLayer = (typeof TRACKABLE_LAYERS)[number];

export function handleTrackEntity(args: ToolArgs, context: ToolContext): VoiceToolResult {
  const { dataManager } = context;
  if (!context.isCurrent()) return cancellation('Tracking request was superseded by a newer voice turn');
  const query = textOf(args.query);
  if (!query) throw new Error('track_entity needs a query');

  const named = resolveLayerId(args.layerId);
  const rows = TRACKABLE_LAYERS.filter(({ layerId }) => !named || layerId === named);
  // A ship may well be called "Fire Fighter".
  const namesContactLayer = named !== undefined && rows.length > 0;
  if (!namesContactLayer && /\bfires?\b/i.test(query)) return flyToStrongestFire(query, context);

  const searched = rows.filter(({ layerId }) => dataManager.isEnabled(layerId));
  for (const row of searched) {
    const match = findInLayer(dataManager, row.layerId, query);
    if (match) return follow(row, match, query, context);
  }

  const skipped = rows.filter((row) => !searched.includes(row)).map(({ layerId }) => layerId);
  const outages = searched.flatMap(({ layerId }) => feedOutage(dataManager, layerId) ?? []);
  const finding =
    outages.length > 0 ? `Could not look for "${query}": ${outages.join('; ')}` : `Nothing matched "${query}"`;
  return refusal(skipped.length > 0 ? `${finding} (disabled layers skipped: ${skipped.join(', ')})` : finding, {
    query,
  });
}

function follow({ layerId, kind }: TrackableLayer, match: LayerRecord, query: string, page: ToolPage): VoiceToolResult {
  const { viewer, dataManager, floorServices: ground } = page;
  const point = pointOf(match.latitude, match.longitude);
  if (kind === 'vessel' && !point) return refusal('The matched vessel has no usable position', { layerId, kind });

  return orderMove(kind, () => {
    let ok: boolean;
    if (kind === 'vessel') {
      ok = layerOf<AisVesselsLayer>(dataManager, layerId)!.selectById(textOf(match.mmsi));
      flyToLandmark(viewer, point!.lat, point!.lon, { ...VESSEL_VIEW, ground });
    } else {
      ok = layerOf(dataManager, layerId)?.trackById?.(textOf(match.noradId ?? match.icao24), BY_VOICE) === true;
    }
    const altitudeM = safeNumber(match.altitudeM);
    return {
      ok,
      layerId,
      kind,
      label: entityDisplayLabel(match, query),
      latitude: point?.lat ?? null,
      longitude: point?.lon ?? null,
      altitudeM: altitudeM === undefined ? null : Math.round(altitudeM),
      error: ok ? null : 'Match found but tracking failed',
    };
  });
}

function flyToStrongestFire(query: string, page: ToolPage): VoiceToolResult {
  const { viewer, dataManager, floorServices: ground } = page;
  if (!dataManager.isEnabled(FIRES)) return refusal('The FIRMS fires layer is not enabled', { query });
  const fire = layerOf<ReturnType<typeof createFirmsLayer>>(dataManager, FIRES)!.getStrongestFire();
  if (!fire) return refusal(feedOutage(dataManager, FIRES) ?? 'No fire detections loaded yet', { query });
  return orderMove('fire', () => {
    flyToLandmark(viewer, fire.latitude, fire.longitude, { ...FIRE_VIEW, ground });
    return { ok: true, kind: 'fire', layerId: FIRES, ...fire, label: fire.label || 'Strongest fire' };
  });
}

/** Also forgets what a link or the last visit still wants to follow. */
export function stopAllTracking({ viewer, dataManager }: ToolPage): VoiceToolResult {
  const released: string[] = [];
  const failedLayerIds: string[] = [];
  for (const { layerId, kind } of TRACKABLE_LAYERS) {
    const layer = layerOf(dataManager, layerId);
    if (!layer) continue;
    const isReleased = attempt(() => {
      if (!(kind === 'vessel' ? layer.getSelectedInfo?.() : layer.getTrackedInfo?.())) return true;
      if ((kind === 'vessel' ? layer.clearSelection!() : layer.stopTracking!(BY_VOICE)) === false) return false;
      released.push(layerId);
      return true;
    });
    const key = followedLayer(layerId)?.optionKey;
    const isForgotten = !key || attempt(() => dataManager.setLayerParams(layerId, { [key]: null }, BY_VOICE));
    if (!isReleased || !isForgotten) failedLayerIds.push(layerId);
  }
  viewer.trackedEntity = undefined;
  if (failedLayerIds.length === 0) return { ok: true, released };
  return refusal(`Tracking could not be cleared for: ${failedLayerIds.join(', ')}`, { released, failedLayerIds });
}
