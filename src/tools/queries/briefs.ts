/** Overviews. The briefs read no feed themselves: each section is the answer of another tool. */
import type { RegionalBrief } from '../../../contract/core.ts';
import { type AreaArgument, AWARENESS_RADIUS_KM } from '../../../contract/tools/queryArguments.ts';
import type { QueryToolName } from '../../../contract/tools/queryTools.ts';
import { buildFeedStateSnapshot, summarizeFeedStates } from '../../data/feedProvenance.ts';
import type { FeedState } from '../../data/feedState.ts';
import type { ToolResult } from '../runtime/defineTool.ts';
import { ToolError } from '../runtime/toolError.ts';
import { areaCenter, circleArea, resolveArea, resolveLocation } from './shared/areas.ts';
import { type QueryContext, queryTool } from './shared/queryTool.ts';
import { askAll, plural } from './shared/results.ts';
import { toolView } from './shared/views.ts';
import { weatherLine, weatherObservation } from './shared/weatherObservation.ts';

const SITUATION_SECTION_LIMIT = 5;
const AWARENESS_SECTION_LIMIT = 10;
const MAX_HEADLINES = 10;

interface Section {
  readonly key: string;
  readonly tool: QueryToolName;
  readonly args: object;
}

type SectionAnswer = Omit<ToolResult, 'images'> | { readonly unavailable: true; readonly reason: string };

export const situationBrief = queryTool('situation_brief', ['weather'], async (args, context) => {
  const { area, sections, answers, text } = await runBrief(args.area, context);
  const view = toolView(context.services, { area, layers: sections.flatMap(({ layer }) => layer ?? []) });
  return { summary: `Situation in ${area.label}: ${text}`, data: { view, area: area.label, sections: answers } };
});

export const getHudCaption = queryTool('get_hud_caption', ['weather', 'summary'], async (args, context) => {
  const { area, sections, answers, lines } = await runBrief(args.area, context);
  const layers = sections.map(({ key, label }) => ({ id: key, name: label, feedState: sectionStatus(answers[key]!) }));
  const snapshots = layers.map((layer) => ({
    ...buildFeedStateSnapshot({ ...layer, enabled: true }),
    ...layer,
  }));
  const { ok, data } = await context.services.summary.summarize(
    {
      placeLabels: [area.label],
      location: area.label,
      center: areaCenter(area),
      observations: lines,
      enabledLayerLabels: layers.map(({ name }) => name),
      enabledLayers: layers,
      feedProvenance: summarizeFeedStates(snapshots),
    },
    { signal: context.signal },
  );
  const caption = (data as { summary?: unknown } | null)?.summary;
  if (!ok || typeof caption !== 'string' || !caption)
    throw new ToolError('unavailable', 'The caption service did not answer');
  return { summary: caption, data: { area: area.label, caption } };
});

export const militaryAwareness = queryTool('military_awareness', ['military'], async (args, context) => {
  const { radius_km = AWARENESS_RADIUS_KM } = args;
  const location = await resolveLocation(args.location, context);
  const { lat, lon } = location;
  const nearest = { area: { lat, lon, radius_km }, limit: AWARENESS_SECTION_LIMIT };
  const { answers, text } = await runSections(context, [
    { key: 'military_aircraft', tool: 'aircraft_in_area', args: { ...nearest, military: true } },
    { key: 'aircraft', tool: 'aircraft_in_area', args: nearest },
    { key: 'vessels', tool: 'vessels_in_area', args: nearest },
    { key: 'installations', tool: 'find_military_installations', args: nearest },
  ]);
  const layers = ['military', 'ais-live-vessels', 'military-installations'];
  return {
    summary: `Military awareness within ${radius_km} km of ${location.label}: ${text}`,
    data: {
      view: toolView(context.services, { area: circleArea(lat, lon, radius_km), layers }),
      location,
      radius_km,
      sections: answers,
    },
  };
});

export const getRegionalBrief = queryTool('get_regional_brief', ['regional'], async (args, context) => {
  const { services, signal } = context;
  const location = await resolveLocation(args.location, context);
  const brief = (await services.regional.getBrief(location.lat, location.lon, {
    signal,
  })) as Partial<RegionalBrief> | null;
  if (!brief) throw new ToolError('malformed', 'Malformed regional brief');
  const { place } = brief;
  const weather = weatherObservation(brief.weather);
  const articles = (brief.articles ?? [])
    .slice(0, MAX_HEADLINES)
    .map(({ title, url, domain, publishedAt }) => ({ title, url, source: domain, published_at: publishedAt }));
  const headlines =
    brief.newsStatus === 'unavailable' ? 'headlines are unavailable' : plural(articles.length, 'recent headline');
  return {
    summary: `${place?.label ?? location.label}: ${weatherLine(weather)}; ${headlines}.`,
    data: {
      location,
      place: place
        ? {
            label: place.label,
            locality: place.locality,
            region: place.region,
            country: place.country,
            kind: place.kind ?? null,
          }
        : null,
      weather,
      news_source: brief.newsSource ?? null,
      articles,
    },
  };
});

/** Every section resolves a place name again, which the geocode cache answers. */
async function runBrief(given: AreaArgument, context: QueryContext) {
  const area = await resolveArea(given, context);
  const location = given.place ? { place: given.place } : areaCenter(area);
  const top = { area: given, limit: SITUATION_SECTION_LIMIT };
  const result = await runSections<Section & { label: string; layer?: string }>(context, [
    { key: 'weather', label: 'Weather', tool: 'get_weather', args: { location } },
    { key: 'earthquakes', layer: 'earthquakes', label: 'Earthquakes', tool: 'get_earthquakes', args: top },
    { key: 'fires', layer: 'local-firms', label: 'Active fires', tool: 'get_active_fires', args: top },
    { key: 'aircraft', layer: 'flights', label: 'Aircraft', tool: 'aircraft_in_area', args: top },
    { key: 'vessels', layer: 'ais-live-vessels', label: 'Ships', tool: 'vessels_in_area', args: top },
    {
      key: 'cyclones',
      layer: 'weather-cyclones',
      label: 'Tropical cyclones',
      tool: 'get_cyclones',
      args: { area: given },
    },
  ]);
  return { area, ...result };
}

async function runSections<Each extends Section>({ tools, signal }: QueryContext, all: readonly Each[]) {
  const sections = all.filter(({ tool }) => tools.has(tool));
  const outcomes = await askAll(sections, signal, ({ tool, args }) => tools.call(tool, args));
  const answers: Record<string, SectionAnswer> = {};
  for (const { feed, value, failure } of outcomes) {
    answers[feed.key] = value
      ? { summary: value.summary, data: value.data }
      : { unavailable: true, reason: failure instanceof ToolError ? failure.message : 'unavailable right now' };
  }
  const lines = outcomes.flatMap(({ value }) => value?.summary ?? []);
  return { sections, answers, lines, text: lines.join(' ') || 'no section answered.' };
}

function sectionStatus(answer: SectionAnswer): FeedState {
  if ('unavailable' in answer) return 'unavailable';
  const data: { freshness?: string; stale?: boolean; missing_sources?: string[]; unavailable_feeds?: string[] } =
    answer.data;
  if (data.freshness === 'stale' || data.stale) return 'stale';
  return data.missing_sources?.length || data.unavailable_feeds?.length ? 'degraded' : 'nominal';
}
