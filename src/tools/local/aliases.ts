/** The model says "night vision" as often as "surveillance": spoken names, and the ids that they stand for. */

import { CITY_POIS } from '../../../contract/cityPresets.ts';
import { PANEL_IDS, VISUAL_STYLE_IDS } from '../../../contract/localTools/vocabulary.ts';
import { LAYER_NAME_ALIASES } from '../../../contract/tools/agentLayers.ts';
import { textOf, wordOf } from './args.ts';

const PANEL_ALIASES = aliasTable({
  'data-panel': ['data', 'data layers', 'layers', 'layer menu', 'data layer menu'],
  'location-bar': ['locations', 'location'],
  'control-panel': ['styles', 'filters', 'visual styles', 'map stack', 'stack', 'basemap', 'map sources', 'sources'],
  'cctv-panel': ['cctv', 'cameras'],
  'radio-panel': ['radio', 'internet radio', 'radio stations'],
  'global-context-panel': ['context', 'context panel', 'global context', 'right context', 'context right panel'],
  'scene-panel': ['scenes', 'scene'],
  'pp-toggles': ['post processing', 'hud controls'],
  'weather-panel': ['weather', 'weather panel'],
  'recent-imagery-panel': ['recent imagery', 'imagery panel'],
});

const CONTEXT_MODE_ALIASES = aliasTable({
  off: ['off', 'none', 'clear'],
  flights: ['contacts', 'contact', 'flights'],
  'space-missions': ['space missions', 'space-mission', 'space mission', 'space-missions', 'missions'],
});

const STYLE_ALIASES = aliasTable({
  normal: ['filter off', 'off', 'default'],
  surveillance: ['night vision', 'nvg'],
  thermal: ['flir'],
});

const BASEMAP_ALIASES = aliasTable({
  photoreal: ['photoreal', 'google 3d', 'google', '3d', 'photorealistic'],
  'bing-aerial': ['bing-aerial', 'bing aerial'],
  'bing-labels': ['bing-labels', 'bing labels', 'labels', 'aerial with labels'],
  'esri-imagery': ['esri-imagery', 'esri', 'esri imagery', 'esri satellite'],
  osm: ['osm', 'openstreetmap', 'open street map', 'road', 'roads', 'road map'],
});

const CITY_ALIASES = aliasTable({
  nyc: ['new york', 'new york city'],
  sf: ['san francisco'],
  dc: ['washington', 'washington dc', 'washington d.c.'],
});

/** A name that is not known comes back as it is: the page may have layers that the agent's catalog lacks. */
export function resolveLayerId(name: unknown): string | undefined {
  return LAYER_NAME_ALIASES.get(wordOf(name)) ?? (textOf(name) || undefined);
}

export function resolvePanelId(name: unknown): string | undefined {
  return PANEL_IDS.find((id) => id === textOf(name)) ?? PANEL_ALIASES.get(wordOf(name));
}

export function resolveContextMode(name: unknown) {
  return CONTEXT_MODE_ALIASES.get(wordOf(name));
}

export function resolveVisualStyle(name: unknown) {
  return STYLE_ALIASES.get(wordOf(name)) ?? VISUAL_STYLE_IDS.find((id) => id === wordOf(name));
}

export function resolveMapStack(name: unknown) {
  return BASEMAP_ALIASES.get(wordOf(name));
}

export function resolveCityId(name: unknown): string | undefined {
  const word = wordOf(name);
  return Object.hasOwn(CITY_POIS, word) ? word : CITY_ALIASES.get(word);
}

function aliasTable<Id extends string>(namesById: Record<Id, string[]>): ReadonlyMap<string, Id> {
  const ids = Object.keys(namesById) as Id[];
  return new Map(ids.flatMap((id) => namesById[id].map((name) => [name, id] as const)));
}
