/*
 * Makes up headlines about a place without storing them. Each hour draws its own repeatable
 * numbers from the place and the seed, so a later call with the same seed finds the same articles
 * again for the hours both cover.
 */
import { chance } from './noise.ts';

export interface Article {
  readonly title: string;
  readonly publisher: string;
  readonly domain: string;
  readonly path: string;
  readonly publishedAt: number;
}

const HOUR_MS = 3_600_000;
const PUBLISHERS = ['Morning Post', 'Evening Courier', 'Free Press', 'Chronicle'];
const EVENTS = [
  'Bridge in % reopens after repairs',
  '% plants ten thousand trees',
  'Storm keeps firefighters in % busy',
  'New tram line planned for %',
  'Museum night draws crowds in %',
  '% airport counts more passengers',
  'Old mill in % becomes a library',
  'Farmers in % expect a good harvest',
  'School choir from % wins a prize',
  'Ferry between % and its neighbour runs again',
];

/** What was written about a place, the newest first: something every few hours. Nobody writes about the open sea. */
export function newsAbout(place: string, untilMs: number, seed: number, hours = 24): Article[] {
  if (/ocean/i.test(place)) return [];
  // Mixes the name into the seed, so that places differ in their news.
  const salt = [...place].reduce((sum, letter) => sum + letter.charCodeAt(0), seed);
  const lastHour = Math.floor(untilMs / HOUR_MS);
  const articles: Article[] = [];
  for (let hour = lastHour; hour > lastHour - hours; hour--) {
    // About three hours in ten have an article, some seven a day.
    if (chance(hour, salt, 701) > 0.3) continue;
    const publisher = PUBLISHERS[Math.floor(PUBLISHERS.length * chance(hour, salt, 702))]!;
    const event = EVENTS[Math.floor(EVENTS.length * chance(hour, salt, 703))]!;
    articles.push({
      title: event.replace('%', place),
      publisher: `${place} ${publisher}`,
      domain: `${publisher.toLowerCase().replace(' ', '-')}.example`,
      path: `/${hour}`,
      publishedAt: (hour - chance(hour, salt, 704)) * HOUR_MS,
    });
  }
  return articles;
}
