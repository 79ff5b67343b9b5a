import { bench } from 'vitest';
import { createGroundFloor } from './groundFloor.ts';
import { createTerrainHeights } from './terrainHeights.ts';

// One frame of a busy sky: everyone asks how high the ground below is.
const aircraft = Array.from({ length: 10_000 }, (_, index) => ({
  lat: 48 + (index % 100) / 250,
  lon: 16 + Math.floor(index / 100) / 250,
}));

const groundFloor = createGroundFloor({
  terrain: createTerrainHeights({
    source: { getHeights: async (points) => points.map(() => ({ ellipsoid: 200, elevation: 155, geoid: 45 })) },
  }),
});
await groundFloor.resolveGroundFloorCells(aircraft);

bench('floors under 10,000 aircraft', () => {
  for (const { lat, lon } of aircraft) groundFloor.cachedGroundFloor(lat, lon);
});

bench('corridors of 1,000 aircraft', () => {
  for (let index = 0; index < 1_000; index++) {
    const { lat, lon } = aircraft[index]!;
    groundFloor.corridorFloorCells([
      { lat, lon },
      { lat: lat + 0.01, lon: lon + 0.02 },
    ]);
  }
});
