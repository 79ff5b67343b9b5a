/** Finds straight stretches of water for the simulated ships: `npx tsx scripts/seaLanes.ts`. */
import { writeFileSync } from 'node:fs';
import { destinationOf, haversineKm, type LatLon } from '../contract/geo.ts';
import { chance } from '../world/earth/noise.ts';
import { allPlaces } from '../world/earth/places.ts';
import type { SeaLane } from '../world/earth/sea/ships.ts';
import { isLand } from '../world/earth/water.ts';

const PORTS = 260;
const OCEAN_LANES = 260;
const MIN_PORT_SPACING_KM = 60;
/** Of a port's harbour, coastal and offshore lanes: how far out each begins at least, and how long it is. */
const PORT_LANES_KM = [
  [2, 8],
  [8, 40],
  [20, 200],
] as const;

const lanes: SeaLane[] = [];
const ports: LatLon[] = [];

for (const [index, town] of allPlaces().entries()) {
  if (ports.length === PORTS) break;
  if (ports.some(({ lat, lon }) => haversineKm(lat, lon, town.lat, town.lon) < MIN_PORT_SPACING_KM)) continue;
  const found: SeaLane[] = [];
  for (const [outKm, lengthKm] of PORT_LANES_KM.toReversed()) {
    const lane = findLane(lengthKm, town.name, (attempt) =>
      destinationOf(town.lat, town.lon, 360 * chance(index, attempt, outKm), (outKm + attempt / 5) * 1000),
    );
    // A town without open sea near by is no port.
    if (!lane) break;
    found.push(lane);
  }
  if (found.length > 0) ports.push(town);
  lanes.push(...found);
}

for (let index = 0; index < OCEAN_LANES; index++) {
  const lane = findLane(1500, allPlaces()[0]!.name, (attempt) => ({
    lat: -45 + 105 * chance(index, attempt, 1),
    lon: -180 + 360 * chance(index, attempt, 2),
  }));
  if (lane) lanes.push([lane[0], lane[1], lane[2], lane[3], lanes[index]![4]]);
}

const file = new URL('../world/earth/packs/seaLanes.json', import.meta.url);
writeFileSync(file, `[\n${lanes.map((lane) => JSON.stringify(lane)).join(',\n')}\n]\n`);
console.log(`${lanes.length} lanes`);

function findLane(lengthKm: number, port: string, startOf: (attempt: number) => LatLon): SeaLane | null {
  const stepKm = Math.min(2, lengthKm / 80);
  for (let attempt = 0; attempt < 150; attempt++) {
    const start = startOf(attempt);
    const [lat, lon] = [Number(start.lat.toFixed(3)), Number(start.lon.toFixed(3))];
    const course = Math.floor(360 * chance(lanes.length, attempt, lengthKm));
    let km = 0;
    for (; km <= lengthKm; km += stepKm) {
      const spot = destinationOf(lat, lon, course, km * 1000);
      if (Math.abs(spot.lat) > 70 || isLand(spot.lat, spot.lon)) break;
    }
    if (km > lengthKm) return [lat, lon, course, lengthKm, port];
  }
  return null;
}
