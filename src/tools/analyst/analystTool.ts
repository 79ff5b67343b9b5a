/** The `analyst_query` tool: the engine's answer in the form that the agent is given, with hints on how to tell it. */
import { agentLayerById } from '../../../contract/tools/agentLayers.ts';
import { isFlightLayer } from '../../layers/globalContext/contextSources.ts';
import type { AnalystAnswer, AnalystItem, AnalystQuery } from './analystTypes.ts';
import { type ContactsWindowAnswer, contactsWindowAnswer, contactsWindowSnapshot } from './contactsWindow.ts';
import { isAroundPoint } from './coverage.ts';
import { parseTimeValue } from './fields.ts';
import type { AnalystQueryEngine } from './queryEngine.ts';
import type { AnalystLayers } from './recordSource.ts';
import { hasPosition } from './scanRecords.ts';

const ACTION = 'analyst_query';
const LAYER_WARMING_MS = 45_000;
const IDENTITY_FIELDS = ['icao24', 'mmsi', 'registration', 'label', 'callsign', 'name', 'noradId'];

/** `voiceEnabledAt` has, by layer, when the agent last switched it on. */
export function isLayerWarming(voiceEnabledAt: ReadonlyMap<string, number>, layerId: string): boolean {
  return Date.now() - (voiceEnabledAt.get(layerId) ?? -Infinity) < LAYER_WARMING_MS;
}

export async function runAnalystQueryTool(
  engine: AnalystQueryEngine,
  dataManager: AnalystLayers,
  args: Readonly<Record<string, unknown>>,
  voiceEnabledAt: ReadonlyMap<string, number>,
  isCurrent: () => boolean,
  signal?: AbortSignal,
) {
  const listOf = (value: unknown) => (Array.isArray(value) ? value : []);
  const query: AnalystQuery = {
    ...args,
    // One name in place of a list still means that layer, not the default one.
    layers: typeof args.layers === 'string' ? [args.layers] : listOf(args.layers).map(String),
    filters: listOf(args.filters),
  };
  let fromWindow = null as ContactsWindowAnswer | null;
  const beforeCommit = async (answer: AnalystAnswer) =>
    (fromWindow = await contactsWindowAnswer(dataManager, query, answer, isCurrent));
  const answer = await engine.query(query, { isCurrent, signal, beforeCommit });
  if (!answer.ok) {
    const { remembered: _, ...refusal } = answer;
    return { ...refusal, action: ACTION };
  }
  if (fromWindow) return { ...toResult(fromWindow.answer), ...fromWindow.facts };

  const layerIds = answer.coverage.layersQueried.map(({ layerKey }) => layerKey);
  const warming = layerIds.filter((id) => isLayerWarming(voiceEnabledAt, id)).join(', ');
  const caveat = [warming && `${warming} just turned on — still loading, counts will rise`, answer.display.caveat]
    .filter(Boolean)
    .join('; ');
  return {
    ...toResult({
      ...answer,
      display: { ...answer.display, ...(caveat && { caveat }) },
    }),
    ...(layerIds.some(isFlightLayer) && contactsHints(dataManager, answer)),
  };
}

/** Only the fields that the catalog names, so that a list of 50 stays short. */
function compactAnalystItem(item: AnalystItem): Record<string, unknown> {
  const compact: Record<string, unknown> = { layerKey: item.layerKey, id: item.id };
  const copy = (name: string, value = item[name]) => {
    if (value != null) compact[name] ??= value;
  };
  for (const name of IDENTITY_FIELDS) copy(name);
  if (hasPosition(item)) for (const name of ['lat', 'lon'] as const) copy(name, Number(item[name].toFixed(4)));
  copy('distanceKm');
  for (const [name, { type }] of Object.entries(agentLayerById(item.layerKey)?.query?.fields ?? {})) {
    if (type === 'time') copy('time', new Date(parseTimeValue(item[name])).toJSON());
    else copy(name);
  }
  copy('ageHours');
  return compact;
}

function toResult(answer: AnalystAnswer) {
  const { feedProvenance } = answer.coverage;
  const items = answer.items.map(compactAnalystItem);
  return { ...answer, action: ACTION, listed: items.length, items, feedProvenance, feedState: feedProvenance.overall };
}

/** The user sees the panel's count. Where this answer differs from it, the agent is told why. */
function contactsHints(dataManager: AnalystLayers, { count, scopeLabel, coverage }: AnalystAnswer) {
  const contactsWindow = contactsWindowSnapshot(dataManager);
  if (!contactsWindow) return null;
  const { aircraft, radiusKm, centeredOn } = contactsWindow;
  const isCounted = aircraft !== 'unknown';
  return {
    contactsWindow,
    contactsWindowCount: isCounted ? aircraft : null,
    contactsWindowSubject: centeredOn,
    ...(isCounted &&
      isAroundPoint(coverage) && {
        countsReconciliation:
          `Contacts is ACTIVE: its window holds ${aircraft} aircraft within ${radiusKm} km of ${centeredOn}, and that is the answer to a bare "how many aircraft are nearby". ` +
          `This query measured something else — ${count} ${scopeLabel}. Give this one only if the operator asked about that specific area, and name both scopes if you give both.`,
      }),
  };
}
