import type { WebSocket } from 'ws';
import { createShips, type Ship, shipAt } from '../earth/sea/ships.ts';
import type { Fault, World, WorldService } from '../service.ts';

const TICK_MS = 500;
/** Every ship reports its position once in so many ticks, and its details in every twelfth round. */
const TICKS_PER_ROUND = 60;
const ROUNDS_PER_DETAILS = 12;
const SUBSCRIBE_WITHIN_MS = 3000;

/** AISStream, for worldwide subscriptions. Unlike the real one it begins with all ships, so that nobody has to wait. */
export const aisStream: WorldService = {
  name: 'aisStream',
  settings: { ZLM_AISSTREAM_URL: '/v0/stream' },
  keys: { AISSTREAM_API_KEY: 'simulated' },
  handle: () => new Response('Bad Request', { status: 400 }),

  connect(socket, _, world, currentFault) {
    const impatience = setTimeout(() => socket.terminate(), SUBSCRIBE_WITHIN_MS);
    socket.on('close', () => clearTimeout(impatience));
    socket.once('message', (subscription) => {
      clearTimeout(impatience);
      // The page takes no key under ten characters, so "simulated-key" is right too.
      const key = /"APIKey":\s*"([^"]*)"/.exec(String(subscription))?.[1] ?? '';
      if (key === 'unreachable') socket.terminate();
      else if (key.startsWith('simulated')) stream(socket, world, currentFault);
      else sendAndClose(socket, '{"error": "Api Key Is Not Valid"}');
    });
  },
};

function stream(socket: WebSocket, { clock, seed }: World, currentFault: () => Fault | undefined): void {
  const ships = createShips(seed);
  let tick = 0;

  function report(): void {
    const fault = currentFault();
    if (fault?.kind === 'refuse') socket.terminate();
    else if (fault?.kind === 'answer') sendAndClose(socket, fault.body);
    else if (fault?.kind === 'nonsense') socket.send('\u0000{<]~ not what you asked for');
    else if (fault?.kind !== 'hang') sendShips();
  }

  function sendShips(): void {
    const nowMs = clock.now();
    const round = Math.floor(tick / TICKS_PER_ROUND);
    for (const [index, ship] of ships.entries()) {
      if (tick > 0 && index % TICKS_PER_ROUND !== tick % TICKS_PER_ROUND) continue;
      const withDetails = tick === 0 || (round + index) % ROUNDS_PER_DETAILS === 0;
      for (const message of messagesOf(ship, nowMs, withDetails)) socket.send(message, { binary: true });
    }
    // A fishing net's beacon: it reports like a ship, and is none.
    const beacon = { ...ships[0]!, mmsi: 994_160_209, name: 'NET-4-68%', isSmall: true };
    socket.send(messagesOf(beacon, nowMs, false)[0]!, { binary: true });
    tick++;
  }

  const timer = setInterval(report, TICK_MS);
  socket.on('close', () => clearInterval(timer));
  report();
}

function messagesOf(ship: Ship, nowMs: number, withDetails: boolean): string[] {
  const { mmsi, name, type, isSmall, knots, destination } = ship;
  const { lat, lon, course } = shipAt(ship, nowMs);
  const MetaData = {
    MMSI: mmsi,
    MMSI_String: mmsi,
    ShipName: name.padEnd(20),
    latitude: lat,
    longitude: lon,
    time_utc: new Date(nowMs).toISOString().replace('T', ' ').replace('Z', '417 +0000 UTC'),
  };
  const message = (MessageType: string, body: object) =>
    JSON.stringify({ Message: { [MessageType]: { ...body, UserID: mmsi, Valid: true } }, MessageType, MetaData });

  const position = message(isSmall ? 'StandardClassBPositionReport' : 'PositionReport', {
    Latitude: lat,
    Longitude: lon,
    Sog: knots,
    Cog: knots > 0 ? Math.floor(course * 10) / 10 : 360,
    TrueHeading: isSmall || mmsi % 4 === 0 ? 511 : Math.floor(course),
  });
  if (!withDetails) return [position];
  const details = isSmall
    ? message('StaticDataReport', { ReportA: { Name: '', Valid: false }, ReportB: { ShipType: type, Valid: true } })
    : message('ShipStaticData', { Name: name, Type: type, Destination: destination, ImoNumber: 9e6 + (mmsi % 1e5) });
  return [position, details];
}

function sendAndClose(socket: WebSocket, text: string): void {
  socket.send(text, () => socket.terminate());
}
