import { chance } from '../earth/noise.ts';
import type { WorldService } from '../service.ts';

const SLOT_MS = 6 * 60_000;
const SLOTS_A_DAY = 240;

/** Where plates meet, and how deep they dive there. */
const FAULTS = [
  ['Honshu, Japan', 38, 142, 90],
  ['Tonga', -20, -176.5, 600],
  ['Fiji', -19, 179.5, 600],
  ['Sumatra, Indonesia', -2, 100, 120],
  ['Mindanao, Philippines', 7, 126.5, 150],
  ['Antofagasta, Chile', -23, -69.5, 250],
  ['Oaxaca, Mexico', 16, -97, 60],
  ['Southern Alaska', 59, -152, 140],
  ['Central California', 36.5, -120.5, 15],
  ['Crete, Greece', 35, 25, 60],
  ['Hindu Kush, Afghanistan', 36.4, 70.8, 230],
  ['South Sandwich Islands', -58, -25.5, 100],
] as const;

/** The last day's earthquakes. As in the real list most are tiny, and some lack a magnitude or lie above the sea. */
export const usgs: WorldService = {
  name: 'usgs',
  settings: { EARTHQUAKE_FEED_URL: '/earthquakes/feed/v1.0/summary/all_day.geojson' },
  handle(_request, _path, { clock, seed }) {
    const newest = Math.floor(clock.now() / SLOT_MS);
    const features = Array.from({ length: SLOTS_A_DAY }, (_, age) => quakeOf(newest - age, seed));
    const metadata = { generated: clock.now(), count: features.length, status: 200 };
    return Response.json({ type: 'FeatureCollection', metadata, features });
  },
};

function quakeOf(slot: number, seed: number) {
  const roll = (salt: number) => chance(slot, seed, salt);
  const [place, lat, lon, maxDepthKm] = FAULTS[Math.floor(roll(1) * FAULTS.length)]!;
  const mag = slot % 60 === 0 ? null : Number((7.4 * roll(2) ** 4.5 - 0.4).toFixed(1));
  const coordinates = [
    ((lon + 5 * roll(3) - 2.5 + 540) % 360) - 180,
    lat + 5 * roll(4) - 2.5,
    maxDepthKm * roll(5) - 1,
  ];
  return {
    type: 'Feature',
    id: `us${slot.toString(36)}`,
    properties: { mag, place, time: slot * SLOT_MS, type: 'earthquake' },
    geometry: { type: 'Point', coordinates },
  };
}
