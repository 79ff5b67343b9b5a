import type { RegionalBrief } from '../../contract/core.ts';
import { readPoint } from '../http/query.ts';
import { createPlaceNames } from '../places/placeNames.ts';
import type { Feed } from './feed.ts';
import { localWeather } from './openMeteo.ts';
import { findNews } from './regionalNews.ts';

/** What a pilot would ask about the country below: its name, its weather, its news. */
export const regionalBrief: Feed = (services) => {
  const places = createPlaceNames(services.settings);
  return [
    {
      method: 'GET',
      path: '/api/regional-brief',
      async handle(request) {
        const point = readPoint(new URL(request.url).searchParams, 'latitude', 'longitude');
        const weatherSoon = localWeather(services, point).catch(() => null);
        const named = await places.find(point);
        const news = named && (await findNews(services, named.searchText).catch(() => null));
        const weather = await weatherSoon;
        const articles = news?.articles.value ?? [];
        const isNewsMissing = named !== null && news === null;
        const isStale = weather?.stale || news?.articles.stale;
        const answer: RegionalBrief = {
          weather: weather?.value ?? null,
          status: !weather || isNewsMissing ? 'partial' : isStale ? 'stale' : 'ready',
          place: named?.place ?? null,
          articles,
          newsStatus: articles.length > 0 ? 'ready' : isNewsMissing ? 'unavailable' : 'empty',
          newsSource: news?.source ?? 'Google News RSS',
        };
        return Response.json(answer);
      },
    },
  ];
};
