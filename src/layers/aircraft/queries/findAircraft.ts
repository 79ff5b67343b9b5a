import type { Aircraft } from '../fleet/aircraft.ts';

/** How well an aircraft fits what was asked for, the best first. */
const FLIGHT_MATCH_TIERS = Object.freeze({
  HEX_EXACT: 0,
  CALLSIGN_EXACT: 1,
  REGISTRATION_EXACT: 2,
  CALLSIGN_PREFIX: 3,
  REGISTRATION_PREFIX: 4,
  CALLSIGN_SUBSTRING: 5,
  REGISTRATION_SUBSTRING: 6,
  NONE: Number.POSITIVE_INFINITY,
});

/** The best match by address, callsign or registration. Among equals the lowest address wins, whatever came first. */
export function findAircraft(fleet: Iterable<Aircraft>, query: string): Aircraft | null {
  const text = query.trim().toLowerCase();
  if (!text) return null;
  const plain = plainRegistration(text);
  let best: Aircraft | null = null;
  let bestTier: number = FLIGHT_MATCH_TIERS.NONE;
  for (const aircraft of fleet) {
    const tier = matchTier(aircraft, text, plain);
    if (tier === FLIGHT_MATCH_TIERS.HEX_EXACT) return aircraft;
    if (tier > bestTier || tier === FLIGHT_MATCH_TIERS.NONE) continue;
    if (tier === bestTier && best && aircraft.id >= best.id) continue;
    best = aircraft;
    bestTier = tier;
  }
  return best;
}

function matchTier({ id, record }: Aircraft, text: string, plain: string): number {
  const tiers = FLIGHT_MATCH_TIERS;
  if (id === text) return tiers.HEX_EXACT;
  const callsign = record.callsign.trim().toLowerCase();
  const registration = (plain && plainRegistration(record.registration ?? '')) || null;
  if (callsign === text) return tiers.CALLSIGN_EXACT;
  if (registration === plain) return tiers.REGISTRATION_EXACT;
  if (callsign.startsWith(text)) return tiers.CALLSIGN_PREFIX;
  if (registration?.startsWith(plain)) return tiers.REGISTRATION_PREFIX;
  if (callsign.includes(text)) return tiers.CALLSIGN_SUBSTRING;
  if (registration?.includes(plain)) return tiers.REGISTRATION_SUBSTRING;
  return tiers.NONE;
}

/** Registrations are written with and without their hyphen. */
function plainRegistration(text: string): string {
  return text.toUpperCase().replace(/[^A-Z0-9]/g, '');
}
