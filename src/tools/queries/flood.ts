import * as v from 'valibot';
import { BHOTE_KOSHI_FLOOD_PATH } from '../../../contract/bhoteKoshiFloodPath.ts';
import { FLOOD_EVENT_ID, FloodEventPack, type FloodObservation } from '../../../contract/floodEvent.ts';
import { ToolError } from '../runtime/toolError.ts';
import { queryTool } from './shared/queryTool.ts';
import { plural, roundPoint, roundTo, sentence } from './shared/results.ts';
import { lineLengthKm, toLatLon } from './shared/shapes.ts';
import { layerView } from './shared/views.ts';

export const getBhoteKoshiFlood = queryTool(
  'get_bhote_koshi_flood',
  ['events'],
  async ({ phase }, { services, signal }) => {
    const { success, output: pack } = v.safeParse(
      FloodEventPack,
      await services.events.getEvent(FLOOD_EVENT_ID, { signal }),
    );
    if (!success || pack.evidenceSpine.length === 0) throw new ToolError('malformed', 'The event pack has no evidence');
    const { id, title, observedDate, evidenceSpine, imagery } = pack;
    const evidence = evidenceSpine
      .filter((record) => !phase || record.phase?.toLowerCase() === phase.toLowerCase())
      .sort((a, b) => a.sequence - b.sequence)
      .map(evidenceRow);
    const path = BHOTE_KOSHI_FLOOD_PATH;
    const lengthKm = roundTo(lineLengthKm(path), 1);
    const [lons, lats] = [path.map(([lon]) => lon), path.map(([, lat]) => lat)];
    const box = {
      label: 'the flood path',
      west: Math.min(...lons),
      south: Math.min(...lats),
      east: Math.max(...lons),
      north: Math.max(...lats),
    };
    const [before, after] = [imagery.before, imagery.after].map(({ observedAt = null, source = null }) => ({
      observed_at: observedAt,
      source,
    }));
    return {
      summary: sentence(
        `${title}, observed ${observedDate}: ${plural(evidence.length, 'evidence record')}${phase ? ` in the ${phase} phase` : ''} along a ${lengthKm} km mapped flood path`,
        imagery.placeholder && 'a schematic reconstruction with placeholder pictures',
        !linksPosts(pack) && 'the records are sites only, no witness post is linked',
      ),
      data: {
        view: layerView(services, FLOOD_EVENT_ID, box),
        id,
        title,
        observed_date: observedDate,
        caveat: pack.reconstruction.caveat,
        phases: [...new Set(evidenceSpine.flatMap((record) => record.phase ?? []))],
        evidence,
        witnesses: pack.witnessAnchors.map(({ title = null, sourceUrl = null, provenance = null, ...place }) => ({
          title,
          ...roundPoint(place, 6),
          source_url: sourceUrl,
          provenance,
        })),
        flood_path: {
          start: toLatLon(path[0]!),
          end: toLatLon(path.at(-1)!),
          length_km: lengthKm,
          description: 'Simplified river centerline from the debris-dammed lake to Trishuli Bazaar.',
        },
        imagery: { box: imagery.rectangle, before, after },
        attribution: floodAttribution(pack),
      },
    };
  },
);

/** Credits only what the pack really holds. */
function floodAttribution(pack: FloodEventPack): string {
  const { imagery, geolocationMap } = pack;
  const map = geolocationMap?.credit ? ` and the ${geolocationMap.credit} geolocation map` : '';
  const pictures = imagery.placeholder
    ? 'drawn placeholders'
    : (imagery.credit ?? imagery.after.source ?? 'see the event pack');
  const posts =
    map || linksPosts(pack) ? `Linked witness posts${map} keep their owners' terms.` : 'No witness post is linked.';
  return `Imagery: ${pictures}. Flood path: a computed line, schematic between the known sites. ${posts}`;
}

function linksPosts({ evidenceSpine, witnessAnchors }: FloodEventPack): boolean {
  return evidenceSpine.some(({ media }) => media.sourceUrl) || witnessAnchors.some(({ sourceUrl }) => sourceUrl);
}

function evidenceRow(record: FloodObservation) {
  return {
    sequence: record.sequence,
    id: record.id,
    title: record.title,
    summary: record.summary ?? null,
    phase: record.phase ?? null,
    ...roundPoint(record),
    location_confidence: record.confidence?.location ?? null,
    time_confidence: record.confidence?.time ?? null,
    captured_at: record.timing?.capturedAt ?? null,
    in_imagery: record.imageryCoverage === 'within',
    source_url: record.media.sourceUrl ?? null,
    platform: record.media.platform ?? null,
    via: record.provenance?.via ?? null,
  };
}
