import { expect, test } from 'vitest';
import {
  compassTapeTicks,
  compassTickLabel,
  formatArticleAge,
  formatDistance,
  formatHeading,
  formatRelativeBearing,
  formatWindDirection,
  speedTapeTicks,
} from './readoutFormats.ts';

const ageOf = (hours: number) => formatArticleAge(new Date(0).toISOString(), hours * 3_600_000);

test('the tapes scroll by fractions of a step', () => {
  const ticks = speedTapeTicks(95);
  expect([ticks[0], ticks[8]]).toMatchObject([
    { value: 50, slot: -4.5 },
    { value: 130, slot: 3.5 },
  ]);
  expect(compassTapeTicks(44).map(compassTickLabel).join(' ')).toBe('300 330 N 030 060 E 120');
});

test.each([
  [formatHeading(359.6), '000'],
  [formatRelativeBearing(-7), 'AHEAD'],
  [formatRelativeBearing(-8), 'L 008°'],
  [formatDistance(9_949), '9.9 KM'],
  [formatDistance(10_000), '10 KM'],
  [formatWindDirection(350), 'N · 350°'],
  [formatWindDirection(23), 'NE · 23°'],
  [ageOf(1.5), '2H AGO'],
  [ageOf(48), '2D AGO'],
  [formatArticleAge('soon'), 'TIME UNKNOWN'],
])('%s reads %s', (text, wanted) => expect(text).toBe(wanted));
