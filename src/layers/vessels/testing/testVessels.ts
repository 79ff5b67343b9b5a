import { createVesselsSource } from '../vesselsSource.ts';

export const HEARD_AT_MS = Date.UTC(2026, 0, 31, 12, 30, 5);

/** A row as the server sends it. */
export function vesselRow(index: number, fields: object = {}) {
  return {
    mmsi: String(211_000_000 + index),
    lat: 54,
    lon: 7 + index / 20,
    name: `TRADER ${index}`,
    type: '84',
    destination: 'HAMBURG',
    speed: 18,
    course: 91.4,
    heading: null,
    last_position_epoch: HEARD_AT_MS / 1000,
    ...fields,
  };
}

/** The real source over a server whose answer a test sets. */
export function createTestServer() {
  const server = { status: 200, body: {}, samples: [] as object[], gate: Promise.resolve(), asked: [] as string[] };
  const source = createVesselsSource({
    async fetchImpl(url) {
      if (String(url).includes('/track')) return Response.json({ samples: server.samples });
      server.asked.push(new URL(String(url)).search);
      const live = { rows: [], status: 'live', newestPositionAt: HEARD_AT_MS, lastMessageAt: HEARD_AT_MS };
      const response = Response.json({ ...live, ...server.body }, { status: server.status });
      await server.gate;
      return response;
    },
  });
  return { server, source };
}
