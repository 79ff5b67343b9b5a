import { newsAbout } from '../earth/news.ts';
import type { WorldService } from '../service.ts';

/** GDELT's search through the world's news. */
export const gdelt: WorldService = {
  name: 'gdelt',
  settings: { ZLM_GDELT_URL: '/api/v2' },

  handle(request, path, { clock, seed }) {
    if (path !== '/api/v2/doc/doc') return new Response(null, { status: 404 });
    const phrase = /"([^"]*)"/.exec(new URL(request.url).searchParams.get('query') ?? '')?.[1] ?? '';
    // Mistakes are answered 200, in plain text.
    if (phrase.length < 3) return new Response('The specified phrase is too short.\n');
    const articles = newsAbout(phrase, clock.now(), seed).map(({ title, domain, path, publishedAt }) => ({
      url: `https://${domain}${path}`,
      url_mobile: '',
      title,
      seendate: new Date(publishedAt).toISOString().replace(/[-:]|\.\d+/g, ''),
      socialimage: '',
      domain,
      language: 'English',
      sourcecountry: 'United States',
    }));
    return Response.json(articles.length > 0 ? { articles } : {});
  },
};
