import { Cartesian3, Cartographic } from '@cesium/engine';
import { expect, test } from 'vitest';
import { createGroundFloor } from '../../../app/ground/groundFloor.ts';
import { DisplayFloor } from './displayFloor.ts';

test('a taxiing aircraft keeps its height over unknown ground and comes down gently', () => {
  /** By the longitude's thousandths. */
  const floors = new Map([
    [0, 100],
    [2, 90],
  ]);
  const floor = new DisplayFloor(
    createGroundFloor({
      terrain: {
        cachedRealEllipsoidalGround: (lat, lon) => (lat === 48 ? (floors.get(Math.round(lon * 1000)) ?? null) : null),
        resolveEllipsoidalGround: async () => [],
      },
    }),
  );
  let nowMs = 0;
  const heightAt = (thousandths: number) => {
    nowMs += 80;
    const position = Cartesian3.fromDegrees(thousandths / 1000, 48, 50);
    floor.lift(position, nowMs);
    return Cartographic.fromCartesian(position).height;
  };
  expect(heightAt(0)).toBeCloseTo(101.5);
  expect(heightAt(1)).toBeCloseTo(101.5);
  const descent = Array.from({ length: 60 }, () => heightAt(2));
  expect(descent[0]).toBeGreaterThan(99);
  expect(descent.at(-1)).toBeCloseTo(91.5);
  expect(descent).toEqual(descent.toSorted((a, b) => b - a));
});
