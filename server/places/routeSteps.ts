import * as v from 'valibot';
import type { RouteStep } from '../../contract/places.ts';

const Text = v.fallback(v.string(), '');

export const OsrmStep = v.object({
  distance: v.number(),
  duration: v.number(),
  name: Text,
  ref: Text,
  mode: Text,
  destinations: Text,
  exits: Text,
  rotary_name: Text,
  maneuver: v.object({
    location: v.tuple([v.number(), v.number()]),
    type: Text,
    modifier: Text,
    bearing_after: v.fallback(v.number(), 0),
    exit: v.optional(v.number()),
  }),
});
type OsrmStep = v.InferOutput<typeof OsrmStep>;

/** OSRM sends manoeuvres but no sentences. */
export function wordSteps(legs: readonly (readonly OsrmStep[])[]): RouteStep[] {
  return legs.flatMap((steps, leg) =>
    steps.map((step) => {
      const [lon, lat] = step.maneuver.location;
      const goal = leg === legs.length - 1 ? 'Destination' : `Stop ${leg + 1}`;
      return { instruction: sentenceOf(step, goal), lat, lon, distanceM: step.distance, durationS: step.duration };
    }),
  );
}

const COMPASS = ['north', 'northeast', 'east', 'southeast', 'south', 'southwest', 'west', 'northwest'];
const TURNS: Readonly<Record<string, string>> = {
  uturn: 'Turn round',
  left: 'Turn left',
  right: 'Turn right',
  'sharp left': 'Turn sharp left',
  'sharp right': 'Turn sharp right',
  'slight left': 'Bear left',
  'slight right': 'Bear right',
};
const ORDINAL_ENDINGS: Readonly<Record<string, string>> = { one: 'st', two: 'nd', few: 'rd', other: 'th' };
const ordinals = new Intl.PluralRules('en', { type: 'ordinal' });

function sentenceOf(step: OsrmStep, goal: string): string {
  const { type, modifier, exit, bearing_after } = step.maneuver;
  const [name, ref, exits] = [step.name, step.ref, step.exits].map((list) => list.split(';', 1)[0]!.trim());
  const road = name && ref && name !== ref ? `${name} (${ref})` : name || ref;
  const side = /left|right/.exec(modifier)?.[0];
  const target = step.destinations || road;
  const turn = TURNS[modifier] ?? 'Go straight on';
  const stay = road ? `Stay on ${road}` : 'Go straight on';

  if (type === 'arrive') return `${goal} reached${phrase(', on the', side)}`;
  if (step.mode === 'ferry') return `Board the ferry${phrase('', road)}`;
  switch (type) {
    case 'depart':
      return `Start towards the ${COMPASS[Math.round(bearing_after / 45) % 8]}${phrase(' along', road)}`;
    case 'continue':
      if (modifier === 'uturn') return `${turn}${phrase(' on', road)}`;
      return side ? `Follow ${road || 'the road'} to the ${side}` : stay;
    case 'new name':
      return road ? `The road becomes ${road}` : stay;
    case 'merge':
      return `Join ${road || 'the road'}${phrase(', keeping', side)}`;
    case 'on ramp':
      return `Take the slip road${phrase(' on the', side)}${phrase(' to', target)}`;
    case 'off ramp':
      return `Leave at ${exits ? `exit ${exits}` : 'the exit'}${phrase(' for', target)}`;
    case 'fork':
      return `At the fork keep ${side ?? 'straight on'}${phrase(' for', target)}`;
    case 'end of road':
      return `Where the road ends, ${turn.toLowerCase()}${phrase(' into', road)}`;
    case 'roundabout':
    case 'rotary': {
      const circle = step.rotary_name || 'the roundabout';
      if (!exit) return `Go into ${circle}`;
      return `At ${circle} take the ${exit}${ORDINAL_ENDINGS[ordinals.select(exit)]} exit${phrase(' into', road)}`;
    }
    case 'roundabout turn':
      return `At the small roundabout ${turn.toLowerCase()}${phrase(' into', road)}`;
    case 'exit roundabout':
    case 'exit rotary':
      return `Leave the roundabout${phrase(' into', road)}`;
    case 'notification':
    case 'use lane':
      return stay;
    default:
      return `${turn}${phrase(' into', road)}`;
  }
}

/** Nothing without a subject. */
function phrase(words: string, subject: string | undefined): string {
  return subject ? `${words} ${subject}` : '';
}
