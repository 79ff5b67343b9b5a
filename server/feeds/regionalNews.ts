import { XMLParser } from 'fast-xml-parser';
import * as v from 'valibot';
import type { RegionalArticle } from '../../contract/core.ts';
import { usualPause } from '../upstream/refusals.ts';
import { type Kept, MINUTE_MS, SECOND_MS, STALE_MS } from '../upstream/upstream.ts';
import type { FeedServices } from './feed.ts';

export interface RegionalNews {
  readonly source: string;
  readonly articles: Kept<readonly RegionalArticle[]>;
}

const MAX_ARTICLES = 10;
const KEEPING = { freshMs: 15 * MINUTE_MS, staleMs: STALE_MS.weather, failureMs: MINUTE_MS };
const PATIENCE_MS = 4 * SECOND_MS;

/** What was written about a place in the last day; the second source is asked when the first fails. */
export async function findNews(services: Services, text: string): Promise<RegionalNews> {
  try {
    return { source: 'Google News RSS', articles: await askGoogleNews(services, text) };
  } catch {
    return { source: 'GDELT', articles: await askGdelt(services, text) };
  }
}

type Services = Pick<FeedServices, 'settings' | 'upstream'>;

function askGoogleNews({ settings, upstream }: Services, text: string) {
  const query = new URLSearchParams({ q: `${text} when:1d`, hl: 'en-US', gl: 'US', ceid: 'US:en' });
  return upstream.get({
    url: `${settings.addresses.googleNews}/search?${query}`,
    ...KEEPING,
    timeLimitMs: PATIENCE_MS,
    read: (answer) => newestFirst(v.parse(Rss, rssReader.parse(answer.text())).rss.channel.item.map(readItem)),
  });
}

const rssReader = new XMLParser({
  ignoreAttributes: false,
  attributeNamePrefix: '@',
  parseTagValue: false,
  htmlEntities: true,
  isArray: (name) => name === 'item',
});

const Text = v.fallback(v.string(), '');

/** A page that asks for consent is no feed, and fails here. */
const Rss = v.object({
  rss: v.object({
    channel: v.object({
      item: v.optional(
        v.array(
          v.object({
            title: Text,
            link: Text,
            pubDate: Text,
            source: v.fallback(v.object({ '#text': Text, '@url': Text }), { '#text': '', '@url': '' }),
          }),
        ),
        [],
      ),
    }),
  }),
});

type Item = v.InferOutput<typeof Rss>['rss']['channel']['item'][number];

/** Links lead over Google, and titles end in the publisher's name. */
function readItem({ title, link, pubDate, source }: Item): RegionalArticle | null {
  const ending = ` - ${source['#text']}`;
  const ownTitle = title.endsWith(ending) ? title.slice(0, -ending.length) : title;
  return readArticle(ownTitle, link, source['@url'] || link, Date.parse(pubDate));
}

function askGdelt({ settings, upstream }: Services, text: string) {
  const query = new URLSearchParams({
    query: `"${text}" sourcelang:english`,
    mode: 'artlist',
    format: 'json',
    maxrecords: String(MAX_ARTICLES),
    timespan: '1d',
    sort: 'datedesc',
  });
  return upstream.get({
    url: `${settings.addresses.gdelt}/doc/doc?${query}`,
    ...KEEPING,
    // It takes ten seconds or more, even to refuse. The next caller gets what comes after this one has left.
    timeLimitMs: 30 * SECOND_MS,
    patienceMs: PATIENCE_MS,
    pauseAfter: (refusal) => (refusal.status === 429 ? 15 * MINUTE_MS : usualPause(refusal)),
    read(answer) {
      const json = JSON.parse(answer.text().replace(/\p{Cc}/gu, ' '));
      return newestFirst(v.parse(ArticleList, json).articles.map(readGdeltArticle));
    },
  });
}

const ArticleList = v.object({
  articles: v.optional(v.array(v.object({ url: Text, title: Text, seendate: Text })), []),
});

function readGdeltArticle({ url, title, seendate }: v.InferOutput<typeof ArticleList>['articles'][number]) {
  const date = seendate.replace(/^(\d{4})(\d\d)(\d\d)T(\d\d)(\d\d)(\d\d)Z$/, '$1-$2-$3T$4:$5:$6Z');
  return readArticle(title, url, url, Date.parse(date));
}

function readArticle(title: string, url: string, publisher: string, publishedAt: number): RegionalArticle | null {
  const ownTitle = title.replace(/\s+/g, ' ').trim();
  if (!ownTitle || !isWebAddress(url) || Number.isNaN(publishedAt)) return null;
  const domain = isWebAddress(publisher) ? new URL(publisher).hostname.replace(/^www\./, '') : '';
  return { title: ownTitle, url, domain, publishedAt: new Date(publishedAt).toISOString() };
}

const isWebAddress = (text: string) => /^https?:\/\//i.test(text) && URL.canParse(text);

const newestFirst = (articles: readonly (RegionalArticle | null)[]): RegionalArticle[] =>
  articles
    .filter((article) => article !== null)
    .sort((a, b) => (a.publishedAt < b.publishedAt ? 1 : -1))
    .slice(0, MAX_ARTICLES);
