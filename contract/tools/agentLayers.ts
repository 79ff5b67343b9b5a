/** The agent's vocabulary of data layers. The server reads it too, for the tools' enumerations and descriptions. */
import { AGENT_LAYER_DEFS, type AgentLayerDef } from './agentLayerDefs.ts';

const FIELD_TYPES = { n: 'number', t: 'text', f: 'flag', ms: 'time' } as const;
export type AgentFieldType = (typeof FIELD_TYPES)[keyof typeof FIELD_TYPES];

export interface AgentField {
  readonly type: AgentFieldType;
  readonly unit?: string;
}

interface AgentLayerQuery {
  readonly fields: Readonly<Record<string, AgentField>>;
  readonly timeField: string | null;
  readonly window: string | null;
  readonly caveat: string | null;
  readonly area?: string;
}

export interface AgentLayer {
  readonly id: string;
  readonly aliases: readonly string[];
  readonly noun?: string;
  readonly toggle: boolean;
  readonly context: boolean;
  readonly track: boolean;
  readonly noQuery: string | null;
  readonly query: AgentLayerQuery | null;
}

/** A layer's field names by type. */
export type AnalystFieldGroups = Readonly<Record<'numeric' | 'text' | 'flags' | 'time', readonly string[]>> &
  Pick<AgentLayerQuery, 'window' | 'timeField' | 'caveat'>;

const AGENT_LAYER_CATALOG: readonly AgentLayer[] = Object.freeze(AGENT_LAYER_DEFS.map(normalizeAgentLayerDef));

export const TOGGLEABLE_LAYER_IDS = idsWith('toggle');
export const CONTEXT_LAYER_IDS = idsWith('context');
export const QUERYABLE_LAYER_IDS = idsWith('query');

/** From a spoken name in lower case to a layer id. */
export const LAYER_NAME_ALIASES: ReadonlyMap<string, string> = new Map(
  AGENT_LAYER_CATALOG.flatMap(({ id, aliases }) => [id, id.replaceAll('-', ' '), ...aliases].map((name) => [name, id])),
);

export const ANALYST_FIELD_INDEX: Readonly<Record<string, AnalystFieldGroups>> = Object.freeze(
  Object.fromEntries(AGENT_LAYER_CATALOG.flatMap(({ id, query }) => (query ? [[id, groupFields(query)]] : []))),
);

const LAYERS_BY_ID = new Map(AGENT_LAYER_CATALOG.map((layer) => [layer.id, layer]));

export function agentLayerById(id: string): AgentLayer | null {
  return LAYERS_BY_ID.get(id) ?? null;
}

/** What a layer's records are called when they are counted. */
export function nounOfLayer(id: string): string | undefined {
  const layer = agentLayerById(id);
  return layer?.noun ?? layer?.aliases[0];
}

/** "altitudeM" is "altitude", and "routeDestination" is "route destination". */
export function fieldWords(field: string): string {
  return field.replace(/(M|Mps|Kts?|Km|Hpa|Deg|Pct|Ms)$/, '').replace(/[A-Z]/g, (letter) => ` ${letter.toLowerCase()}`);
}

function normalizeAgentLayerDef({ query, ...layer }: AgentLayerDef): AgentLayer {
  const fields = Object.entries(query?.fields ?? {}).map(
    ([name, [code, unit]]) => [name, { type: FIELD_TYPES[code], ...(unit && { unit }) }] as const,
  );
  return {
    toggle: true,
    context: false,
    track: false,
    noQuery: null,
    ...layer,
    query: query
      ? {
          timeField: null,
          window: null,
          caveat: null,
          ...query,
          fields: Object.fromEntries(fields),
        }
      : null,
  };
}

function idsWith(ability: keyof AgentLayer): readonly string[] {
  return Object.freeze(AGENT_LAYER_CATALOG.filter((layer) => layer[ability]).map(({ id }) => id));
}

function groupFields({ fields, window, timeField, caveat }: AgentLayerQuery): AnalystFieldGroups {
  const named = (type: AgentFieldType) => Object.keys(fields).filter((name) => fields[name]!.type === type);
  return {
    numeric: named('number'),
    text: named('text'),
    flags: named('flag'),
    time: named('time'),
    window,
    timeField,
    caveat,
  };
}
