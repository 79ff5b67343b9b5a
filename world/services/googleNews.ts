import { newsAbout } from '../earth/news.ts';
import type { WorldService } from '../service.ts';

/** Google's news search as RSS. */
export const googleNews: WorldService = {
  name: 'google-news',
  settings: { ZLM_GOOGLE_NEWS_URL: '/rss' },

  handle(request, path, { clock, seed }) {
    if (path !== '/rss/search') return new Response(null, { status: 404 });
    const query = new URL(request.url).searchParams.get('q') ?? '';
    const place = query.replace(/ when:\w+$/, '');
    const items = newsAbout(place, clock.now(), seed).map(
      ({ title, publisher, domain, path, publishedAt }) =>
        `<item><title>${escaped(`${title} - ${publisher}`)}</title>` +
        `<link>https://news.google.com/rss/articles/CBMi${path.slice(1)}?oc=5&amp;x=1</link>` +
        `<guid isPermaLink="false">CBMi${path.slice(1)}</guid>` +
        `<pubDate>${new Date(publishedAt).toUTCString()}</pubDate>` +
        `<description>${escaped(`<a href="https://${domain}${path}">${title}</a>`)}</description>` +
        `<source url="https://www.${domain}">${escaped(publisher)}</source></item>`,
    );
    return new Response(
      `<?xml version="1.0" encoding="UTF-8" standalone="yes"?><rss version="2.0"><channel>` +
        `<title>${escaped(`"${query}" - Google News`)}</title>${items.join('')}</channel></rss>`,
      { headers: { 'content-type': 'application/xml; charset=utf-8' } },
    );
  },
};

const escaped = (text: string) =>
  text.replace(/[&<>"']/g, (letter) => `&${{ '&': 'amp', '<': 'lt', '>': 'gt', '"': 'quot', "'": '#39' }[letter]};`);
