import * as v from 'valibot';
import type { IncidentIndexEntry, IncidentPublication } from '../../../contract/fires.ts';
import { HttpError } from '../../http/httpError.ts';
import { DAY_MS, HOUR_MS, MINUTE_MS, SECOND_MS, STALE_MS } from '../../upstream/upstream.ts';
import type { Feed, FeedServices } from '../feed.ts';

/** Which fires have a page on InciWeb, and how old each page is. One list answers both questions. */
export const inciweb: Feed = (services) => [
  {
    method: 'GET',
    path: '/api/fire-perimeters/inciweb/index',
    handle: async () => Response.json((await loadIncidents(services)).map(({ entry }) => entry)),
  },
  {
    method: 'GET',
    path: '/api/fire-perimeters/inciweb/publication/:id',
    async handle(_, { segments }) {
      if (!/^\d{1,12}$/.test(segments.id!)) throw new HttpError(400, 'An incident id is a number.');
      const incident = (await loadIncidents(services)).find(({ entry }) => entry.incident_id === segments.id);
      if (!incident) throw new HttpError(404, 'InciWeb has no such incident.');
      return Response.json(incident.publication);
    },
  },
];

const Text = v.fallback(v.pipe(v.string(), v.trim()), '');
const Incident = v.object({
  id: v.pipe(v.unknown(), v.transform(String), v.trim(), v.digits()),
  title: v.pipe(v.string(), v.trim(), v.nonEmpty()),
  field_unit_code: Text,
  created: Text,
  changed: Text,
});

async function loadIncidents({ settings, upstream }: FeedServices) {
  const { value } = await upstream.get({
    url: `${settings.addresses.inciweb}/api/map_data`,
    freshMs: 6 * HOUR_MS,
    staleMs: STALE_MS.steady,
    failureMs: MINUTE_MS,
    disk: true,
    read: (answer) =>
      v.parse(v.array(v.unknown()), answer.json()).flatMap((row) => {
        const incident = v.safeParse(Incident, row);
        return incident.success ? [toIncident(incident.output, answer.receivedAt)] : [];
      }),
  });
  return value;
}

function toIncident({ id, title, field_unit_code, created, changed }: v.InferOutput<typeof Incident>, nowMs: number) {
  const entry: IncidentIndexEntry = { incident_id: id, incident_title: withoutEntities(title), tau: field_unit_code };
  const ageMs = readAge(changed);
  const publication: IncidentPublication = {
    createdMs: Date.parse(/datetime="([^"]+)"/.exec(created)?.[1] ?? '') || null,
    changedMs: ageMs === null ? null : nowMs - ageMs,
  };
  return { entry, publication };
}

const UNITS_MS: Readonly<Record<string, number>> = {
  sec: SECOND_MS,
  min: MINUTE_MS,
  hour: HOUR_MS,
  day: DAY_MS,
  week: 7 * DAY_MS,
  month: 30 * DAY_MS,
  year: 365 * DAY_MS,
};

/**
 * The time of the last change comes only in words, such as "2 weeks 6 days ago". Counts are short: a pattern without
 * that limit takes minutes on a long row of digits.
 */
function readAge(text: string): number | null {
  const parts = [...text.matchAll(/(\d{1,4})\s{0,9}(sec|min|hour|day|week|month|year)/g)];
  return parts.length > 0 ? parts.reduce((sum, [, count, unit]) => sum + Number(count) * UNITS_MS[unit!]!, 0) : null;
}

const ENTITIES: Readonly<Record<string, string>> = { amp: '&', quot: '"', apos: "'", lt: '<', gt: '>', nbsp: ' ' };

function withoutEntities(text: string): string {
  return text.replace(/&(?:#(\d{1,5})|(amp|quot|apos|lt|gt|nbsp));/g, (_, code, name) =>
    code ? String.fromCodePoint(Number(code)) : ENTITIES[name]!,
  );
}
