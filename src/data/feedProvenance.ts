import type { LayerStats } from './dataLayer.ts';
import { type FeedState, feedError, normalizeFeedState, worstFeedState } from './feedState.ts';
import type { LayerRow } from './manager/managerEvents.ts';

/** The state of a layer's feed, for the HUD's summary and the agent. */
export interface FeedStateSnapshot {
  readonly id: string;
  readonly name: string;
  readonly enabled: boolean;
  readonly feedState: FeedState | 'off';
  readonly source: string | null;
  readonly count: number;
  readonly lastUpdate: number | null;
  readonly ageSec: number | null;
  readonly ageLabel: string | null;
  readonly error: string | null;
}

export interface FeedProvenance {
  /** The worst state among the layers; null without any. */
  readonly overall: string | null;
  readonly layers: readonly FeedStateSnapshot[];
  /** Tells the agent how to report counts under these states. */
  readonly note: string;
}

type DescribedLayer = Pick<LayerRow, 'id' | 'enabled'> &
  Partial<Pick<LayerRow, 'name' | 'source'>> & { readonly stats?: LayerStats };

export function feedStateSnapshots(layers: readonly DescribedLayer[], now = Date.now()): FeedStateSnapshot[] {
  return layers.map((layer) => buildFeedStateSnapshot(layer, { now }));
}

export function buildFeedStateSnapshot(layer: DescribedLayer, { now = Date.now() } = {}): FeedStateSnapshot {
  const { id, name, enabled, stats = {} } = layer;
  const source = String(stats.source ?? layer.source ?? '').trim() || null;
  const ageSec = stats.lastUpdate ? Math.max(0, Math.floor((now - stats.lastUpdate) / 1000)) : null;
  return {
    id,
    name: name ?? id,
    enabled,
    feedState: enabled ? normalizeFeedState({ ...stats, source: source ?? undefined }) : 'off',
    source,
    count: stats.count ?? 0,
    lastUpdate: stats.lastUpdate ?? null,
    ageSec,
    ageLabel: ageSec === null ? null : formatAge(ageSec),
    error: feedError(stats) || null,
  };
}

export function summarizeFeedStates(layers: readonly FeedStateSnapshot[]): FeedProvenance {
  const overall = worstFeedState(layers.map(({ feedState }) => feedState));
  return { overall, layers, note: feedProvenanceNote(layers, overall) };
}

function feedProvenanceNote(layers: readonly FeedStateSnapshot[], overall: string | null): string {
  if (!overall) return 'No layer snapshot is attached. Do not invent a feed-state or a count.';
  if (overall === 'nominal') {
    return 'Queried enabled layers are nominal. Still name the count scope; do not claim whole-world coverage.';
  }
  if (overall === 'off') {
    const names = layers.map(({ name }) => name).join(', ') || 'the requested layer';
    return `${names} is off. Do not invent a count; say the layer is off and offer to enable it.`;
  }
  const troubled = layers.filter(({ feedState }) => feedState !== 'nominal' && feedState !== 'off');
  const states = troubled.map(({ name, feedState, source, ageLabel, error }) => {
    const details = [source, ageLabel, error].filter(Boolean).join(', ');
    return `${name} is ${feedState.toUpperCase()}${details && ` (${details})`}`;
  });
  const told = states.join('; ') || `${overall.toUpperCase()} feed`;
  return `${told}. Narrate that provenance with any count; do not describe this as live.`;
}

export function formatAge(seconds: number): string {
  if (seconds < 5) return 'just now';
  if (seconds < 60) return `${seconds}s ago`;
  return seconds < 3600 ? `${Math.floor(seconds / 60)}m ago` : `${Math.floor(seconds / 3600)}h ago`;
}
