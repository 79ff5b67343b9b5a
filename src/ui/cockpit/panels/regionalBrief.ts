import type { LocalWeather, RegionalArticle, RegionalBrief } from '../../../../contract/core.ts';
import type { RequestServices } from '../../../app/serverClient/requestServices.ts';
import { byId, setText } from '../../../lib/dom.ts';
import { element } from '../../../lib/element.ts';
import { NewestRequest } from '../../../lib/newestRequest.ts';
import { regionalDistanceM, weatherCodeLabel } from '../../../places/cockpitUtilities.ts';
import { formatArticleAge, formatPosition, formatWindDirection } from '../hud/readoutFormats.ts';
import type { TrackedAircraftInfo } from '../trackedAircraft.ts';

const REGIONAL_BRIEF_REFRESH_MS = 300_000;
const REGIONAL_BRIEF_REFRESH_DISTANCE_M = 25_000;
const MAX_ARTICLES = 4;

/** Fills the news and local pages for the aircraft's position, and keeps them current as it flies. */
export class RegionalBriefing {
  readonly #regional: RequestServices['regional'];
  readonly #onResize: () => void;
  /** The last request, answered or not: a failure is not asked again at once. */
  #asked: { readonly info: TrackedAircraftInfo; readonly at: number } | null = null;
  readonly #running = new NewestRequest();
  #hasBrief = false;

  constructor(regional: RequestServices['regional'], onResize: () => void) {
    this.#regional = regional;
    this.#onResize = onResize;
  }

  maybeRefreshRegionalBrief(info: TrackedAircraftInfo, now = Date.now()): void {
    setText(byId('cockpit-local-coordinates'), formatPosition(info));
    if (this.#asked?.info.icao24 !== info.icao24) this.reset();
    const asked = this.#asked;
    const isFresh =
      asked &&
      now - asked.at < REGIONAL_BRIEF_REFRESH_MS &&
      regionalDistanceM(asked.info, info) < REGIONAL_BRIEF_REFRESH_DISTANCE_M;
    if (this.#running.isRunning || isFresh) return;
    this.#asked = { info, at: now };
    void this.#request(info);
  }

  /** Drops a running request; the next check asks at once. */
  reset(): void {
    this.#running.cancel();
    this.#asked = null;
    this.#hasBrief = false;
  }

  async #request({ latitude, longitude }: TrackedAircraftInfo): Promise<void> {
    const { signal, finish } = this.#running.start();
    if (!this.#hasBrief) {
      showStatus('loading');
      showWeather(null);
    }
    const brief = await this.#regional.getBrief(latitude, longitude, { signal }).catch(() => null);
    if (signal.aborted) return;
    finish();
    if (brief) {
      this.#hasBrief = true;
      renderRegionalBrief(brief);
    } else showStatus('unavailable');
    this.#onResize();
  }
}

function showStatus(state: 'loading' | 'unavailable'): void {
  const isLoading = state === 'loading';
  showNews([], state, isLoading ? 'ACQUIRING REGIONAL NEWS' : 'REGIONAL NEWS UNAVAILABLE');
  setText(byId('cockpit-local-place'), isLoading ? 'RESOLVING REGION' : 'REGION UNAVAILABLE');
}

function renderRegionalBrief({
  articles = [],
  newsStatus,
  newsSource,
  place,
  weather,
  status,
}: Partial<RegionalBrief>): void {
  const panel = byId('cockpit-signal-stream');
  showNews(
    articles,
    newsStatus ?? 'unavailable',
    newsStatus === 'empty' ? 'NO RECENT LOCATION MATCHES' : 'REGIONAL NEWS UNAVAILABLE',
  );
  setText(byId('cockpit-local-place'), (place?.label || place?.country || 'REGION UNAVAILABLE').toUpperCase());
  showWeather(weather ?? null);
  panel.dataset.regionalStatus = status ?? 'partial';
  if (panel.dataset.briefPage !== 'news') return;
  setText(byId('cockpit-brief-source'), `${(newsSource || 'REGIONAL NEWS').toUpperCase()} · LOCATION QUERY`);
}

function showNews(articles: readonly RegionalArticle[], state: string, textWithoutArticles: string): void {
  const status = byId('cockpit-news-status');
  status.hidden = articles.length > 0;
  status.dataset.state = state;
  setText(status, textWithoutArticles);
  const lines = articles.slice(0, MAX_ARTICLES).map(({ title, url, domain, publishedAt }) => {
    const link = element(
      'a',
      { href: /^https?:\/\//i.test(url) && url, target: '_blank', rel: 'noopener noreferrer' },
      element('strong', {}, title),
      element('span', { class: 'note' }, `${domain || 'SOURCE'} · ${formatArticleAge(publishedAt)}`),
    );
    return element('li', {}, link);
  });
  byId('cockpit-news-list').replaceChildren(...lines);
}

function showWeather(weather: Partial<LocalWeather> | null): void {
  const { temperatureC, windKph, windDirectionDeg, weatherCode, cloudCoverPct, precipitationMm } = weather ?? {};
  const cells = {
    temperature: temperatureC == null ? '—' : `${Math.round(temperatureC)}°C`,
    wind: windKph == null ? '—' : `${Math.round(windKph)} KM/H`,
    'wind-direction': formatWindDirection(windDirectionDeg),
    condition: weatherCodeLabel(weatherCode),
    cloud: cloudCoverPct == null ? 'CLOUD UNKNOWN' : `CLOUD ${Math.round(cloudCoverPct)}%`,
    precipitation: precipitationMm?.toFixed(1) ?? '—',
  };
  for (const [name, text] of Object.entries(cells)) setText(byId(`cockpit-local-${name}`), text);
}
