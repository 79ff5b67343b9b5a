import * as v from 'valibot';
import { takeChain } from '../../contract/rings.ts';
import { type PackedJson, packJson } from '../http/packedJson.ts';

/** Runs in a worker thread when the answer is large: the outlines of a region weigh tens of megabytes. */

const MAX_OUTLINE_POINTS = 400;

const Line = v.array(v.object({ lat: v.number(), lon: v.number() }));
const Members = v.array(v.looseObject({ role: v.optional(v.unknown()), geometry: v.optional(v.unknown()) }));
const Answer = v.looseObject({ elements: v.array(v.unknown()), remark: v.optional(v.string()) });

/** The answer as it came. Null when Overpass gave up. */
export function packMap(bytes: Uint8Array): PackedJson | null {
  const answer = readAnswer(bytes);
  return answer && packJson(answer);
}

/** Mapped land with short outlines, and how many elements there are. Null when Overpass gave up. */
export function packInstallations(bytes: Uint8Array): { packed: PackedJson; count: number } | null {
  const answer = readAnswer(bytes);
  return answer && { packed: packJson({ elements: answer.elements.map(slim) }), count: answer.elements.length };
}

function readAnswer(bytes: Uint8Array) {
  const answer = v.parse(Answer, JSON.parse(new TextDecoder().decode(bytes)));
  // It answers 200 when it gave up half-way, with whatever it had by then.
  return /runtime error|timed out|out of memory/i.test(answer.remark ?? '') ? null : answer;
}

/** What the page takes: a way with its outline, a relation with its outer rings. */
function slim(element: unknown): unknown {
  const { type, id, tags, lat, lon, center, bounds, geometry, members } = (element ?? {}) as Record<string, unknown>;
  const rings = v.is(Members, members) ? outerRings(members) : undefined;
  return { type, id, tags, lat, lon, center, bounds, geometry: thinOutline(geometry), rings };
}

/** The long outline of a relation comes in pieces, of which neighbours share a point. */
function outerRings(members: v.InferOutput<typeof Members>) {
  const lines = members.flatMap(({ role, geometry }) => (v.is(Line, geometry) && role !== 'inner' ? [geometry] : []));
  const rings: unknown[] = [];
  while (lines.length > 0) {
    const ring = thinOutline(takeChain(lines, (a, b) => a.lat === b.lat && a.lon === b.lon));
    if (ring) rings.push(ring);
  }
  return rings;
}

function thinOutline(geometry: unknown): unknown[] | undefined {
  const points = Array.isArray(geometry) ? geometry : [];
  const every = Math.ceil(points.length / (MAX_OUTLINE_POINTS - 1));
  const outline = points.filter((_, index) => index % every === 0 || index === points.length - 1);
  return outline.length >= 3 ? outline : undefined;
}
