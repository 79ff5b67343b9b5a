/** The flood's event pack, as the layer and the agent read it. See `public/events/bhote-koshi-2026/README.md`. */

import * as v from 'valibot';

export const FLOOD_EVENT_ID = 'bhote-koshi-2026';
export const FLOOD_PACK_PATH = `/events/${FLOOD_EVENT_ID}/`;

const text = v.optional(v.string());
const number = v.optional(v.number());
/** Anything but a web address counts as no link. */
const link = v.fallback(v.optional(v.pipe(v.string(), v.regex(/^https?:\/\//i))), undefined);
const place = { lat: v.number(), lon: v.number() };

const Image = v.object({ path: v.string(), label: v.string(), observedAt: v.nullish(v.string()), source: text });

const Media = v.object({
  /** The witness post. Without one, the card opens nothing. */
  sourceUrl: link,
  posterUrl: link,
  posterPath: text,
  videoPath: text,
  platform: text,
  publisher: text,
  width: number,
  height: number,
  orientation: text,
  fit: text,
  clipInSec: number,
  clipOutSec: number,
  embedStartAtSec: number,
  embedEndAtSec: number,
  rightsStatus: text,
});

const Observation = v.object({
  id: v.string(),
  sequence: v.number(),
  title: v.optional(v.string(), ''),
  shortTitle: text,
  summary: text,
  phase: text,
  ...place,
  fallbackElevationM: number,
  elevationM: number,
  imageryCoverage: text,
  trigger: v.optional(v.object({ mode: text, storyProgress: number, chainageM: number }), {}),
  timing: v.optional(v.object({ capturedAt: v.nullish(v.string()), note: text })),
  confidence: v.optional(v.object({ location: text, time: text })),
  media: v.optional(Media, {}),
  provenance: v.optional(v.object({ via: text, viaUrl: link, rights: text })),
  corroboration: v.optional(v.object({ kind: text, sourceCount: number, displayedSourceCount: number, note: text })),
});

const CorridorPoint = v.object({ chainageM: v.number(), ...place, elevationM: v.number() });

const Viewpoint = v.object({
  ...place,
  targetElevationM: v.number(),
  rangeM: v.number(),
  headingDeg: v.number(),
  pitchDeg: v.number(),
});

export const FloodEventPack = v.object({
  id: text,
  title: text,
  observedDate: text,
  geolocationMap: v.optional(v.object({ credit: text, sourceUrl: link })),
  imagery: v.object({
    rectangle: v.object({ west: v.number(), south: v.number(), east: v.number(), north: v.number() }),
    /** The pictures are drawn, not observed; the panel says so. */
    placeholder: v.optional(v.boolean()),
    /** Shown on the globe's credit line. */
    credit: text,
    before: Image,
    after: Image,
  }),
  reconstruction: v.object({
    elapsedSeconds: v.number(),
    caveat: v.string(),
    corridor: v.array(CorridorPoint),
    /** The span of the story's progress over which the corridor is drawn. */
    storyFloodWindow: v.optional(v.object({ start: number, end: number })),
  }),
  witnessAnchors: v.optional(
    v.array(v.object({ id: text, title: text, ...place, sourceUrl: link, provenance: text })),
    [],
  ),
  fieldReports: v.array(v.object({ label: v.string(), status: v.string(), url: link })),
  viewpoints: v.object({ corridor: Viewpoint }),
  evidenceSpine: v.optional(v.array(Observation), []),
});

export type FloodEventPack = v.InferOutput<typeof FloodEventPack>;
export type FloodObservation = v.InferOutput<typeof Observation>;
export type FloodMedia = v.InferOutput<typeof Media>;
export type FloodCorridorPoint = v.InferOutput<typeof CorridorPoint>;
export type FloodViewpoint = v.InferOutput<typeof Viewpoint>;

export function floodPackUrl(path: string): string {
  return FLOOD_PACK_PATH + path.replace(/^\/+/, '');
}
