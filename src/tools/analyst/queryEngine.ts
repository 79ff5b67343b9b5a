/** Counts, filters and ranks what the layers have loaded. It fetches nothing but a region's boundary. */
import { agentLayerById, QUERYABLE_LAYER_IDS } from '../../../contract/tools/agentLayers.ts';
import { summarizeFeedStates } from '../../data/feedProvenance.ts';
import { clamp } from '../../lib/clamp.ts';
import {
  type AnalystAnswer,
  type AnalystCoverage,
  type AnalystQuery,
  type AnalystRecordSource,
  type AnalystRefusal,
  type DistanceLookup,
  type LayerRows,
  refuse,
} from './analystTypes.ts';
import {
  displayNotes,
  hasAnswered,
  readLayer,
  recordTotals,
  refuseUnanswered,
  refuseUncovered,
  refuseUnknown,
  refuseUnmet,
  withGap,
} from './coverage.ts';
import { scanAnalystRecords } from './scanRecords.ts';
import { type ResolvedScope, resolveScope } from './scopes.ts';
import { validateAnalystQuery } from './validateQuery.ts';

export const MAX_LISTED = 50;
const DEFAULT_LISTED = 10;
const NOTHING_COVERED = { layersQueried: [], scope: 'none' };

/** What a follow-up narrows: an answer, and every record that it counted. */
export interface AnalystMemory {
  readonly answer: AnalystAnswer;
  readonly matched: readonly LayerRows[];
  readonly distanceOf?: DistanceLookup;
}

export interface QueryOptions {
  isCurrent?: () => boolean;
  /** Ends the lookup of a region. */
  signal?: AbortSignal;
  /** May give what is to be remembered in place of this answer. */
  beforeCommit?: (answer: AnalystAnswer) => Promise<AnalystMemory | null>;
}

export type AnalystQueryEngine = ReturnType<typeof createAnalystQueryEngine>;

export function createAnalystQueryEngine(source: AnalystRecordSource) {
  let memory: AnalystMemory | null = null;
  return {
    /** Only an answer that is still wanted replaces the memory; a refusal leaves it as it was. */
    async query(query: AnalystQuery, options: QueryOptions = {}): Promise<AnalystAnswer | AnalystRefusal> {
      const { isCurrent = () => true, beforeCommit } = options;
      if (query.followUp && !memory) {
        const error = 'There is no previous answer to follow up on. Ask the full question.';
        return refuse('NO_RESULT_CONTEXT', error, { coverage: NOTHING_COVERED });
      }
      const outcome = await answerQuery(source, query, query.followUp ? memory : null, options);
      const isAnswer = outcome && 'answer' in outcome;
      const override = isAnswer && isCurrent() && (await beforeCommit?.(outcome.answer));
      if (!outcome || !isCurrent()) return refuse('CANCELLED', 'This query was superseded.', { cancelled: true });
      if (!isAnswer) return outcome;
      memory = override || outcome;
      return outcome.answer;
    },
    reset(): void {
      memory = null;
    },
    hasMemory: () => memory !== null,
  };
}

async function answerQuery(
  source: AnalystRecordSource,
  query: AnalystQuery,
  earlier: AnalystMemory | null,
  { isCurrent, signal }: QueryOptions,
): Promise<AnalystMemory | AnalystRefusal | null> {
  // A layer that is named twice is still counted once.
  const named = [...new Set(query.layers)];
  const layerIds = earlier?.matched.map(({ key }) => key) ?? (named.length > 0 ? named : ['flights']);
  const badLayers = earlier ? checkSameLayers(named, layerIds) : checkQueryable(layerIds);
  if (badLayers) return badLayers;
  const { spec, refusal } = validateAnalystQuery(query, layerIds);
  if (refusal) return refusal;

  const read = earlier ? [] : layerIds.map((id) => readLayer(source, id));
  const { layersQueried: layersRead, feedProvenance } = earlier?.answer.coverage ?? {
    layersQueried: read.map(({ coverage }) => coverage),
    feedProvenance: summarizeFeedStates(read.map(({ snapshot }) => snapshot)),
  };
  if (!layersRead.some(hasAnswered)) return refuseUnanswered(layersRead);

  const inherited = query.scope ? null : earlier;
  const scope = inherited
    ? scopeOf(inherited.answer)
    : await resolveScope(query.scope ?? { kind: 'view' }, source, signal);
  if ('refusal' in scope) return { ...scope.refusal, coverage: { layersQueried: layersRead, scope: scope.tag } };
  const layersQueried = earlier
    ? layersRead
    : read.map(({ coverage, area }) => withGap(coverage, area, scope.isCoveredBy));

  const byDistance = spec.sort?.by === 'distance';
  const distanceOf = inherited?.distanceOf;
  const scan = await scanAnalystRecords(earlier?.matched ?? read, {
    ...spec,
    limit: clamp(Math.round(Number(query.limit) || DEFAULT_LISTED), 1, MAX_LISTED),
    inScope: scope.contains,
    distanceOf,
    origin: byDistance ? (scope.center ?? source.getViewContext()) : undefined,
    now: source.now?.() ?? Date.now(),
    isCurrent,
  });
  if (!scan) return null;

  const { tag, note, label, detail, centeredOn } = scope;
  const records = recordTotals(layersQueried);
  const coverage: AnalystCoverage = {
    layersQueried,
    records,
    scope: tag,
    ...(note && { note }),
    feedProvenance,
    followUp: earlier !== null,
  };
  const refused =
    refuseUnknown(scan.unknown, coverage) ||
    (scan.count === 0 && !earlier && refuseUncovered(coverage, label)) ||
    (scan.count === 0 &&
      scan.unknown.length === 0 &&
      refuseUnmet(spec.filters, earlier?.matched ?? read, scope, coverage));
  if (refused) return refused;
  const unanswered = layersQueried.filter((layer) => !hasAnswered(layer)).map(({ layerKey }) => layerKey);
  const answer: AnalystAnswer = {
    ok: true,
    count: scan.count,
    complete: !records.truncated && scan.unknown.length === 0 && layersQueried.every(({ gap }) => !gap),
    ...(unanswered.length > 0 && { partial: true, unanswered }),
    items: scan.items,
    ...(spec.sort && { sortedBy: spec.sort.by }),
    summary: scan.summary,
    scopeLabel: label,
    display: { scope: detail, ...displayNotes(coverage, scan, byDistance || scope.center !== undefined) },
    coverage,
    ...(centeredOn && { centeredOn }),
  };
  return { answer, matched: scan.matched, distanceOf };
}

function scopeOf({ coverage, scopeLabel, display }: AnalystAnswer): ResolvedScope {
  return { tag: coverage.scope, label: scopeLabel, detail: display.scope, note: coverage.note };
}

function checkSameLayers(layers: readonly string[], remembered: readonly string[]): AnalystRefusal | null {
  if (layers.length === 0 || (layers.length === remembered.length && layers.every((id) => remembered.includes(id))))
    return null;
  const error = `The last answer was about ${remembered.join(', ')}, not ${layers.join(', ')}. Ask again without followUp.`;
  return refuse('FOLLOW_UP_MISMATCH', error, { layers, remembered, coverage: NOTHING_COVERED });
}

function checkQueryable(layers: readonly string[]): AnalystRefusal | null {
  const allowed = QUERYABLE_LAYER_IDS;
  const unsupported = layers
    .filter((id) => !allowed.includes(id))
    .map((id) => {
      const reason = agentLayerById(id)?.noQuery;
      return reason ? `${id} (${reason})` : id;
    });
  if (unsupported.length === 0) return null;
  const error = `I can't query ${unsupported.join(', ')} — queryable layers: ${allowed.join(', ')}.`;
  return refuse('UNSUPPORTED_LAYER', error, { allowed, coverage: { layersQueried: [], scope: 'unsupported-layer' } });
}
