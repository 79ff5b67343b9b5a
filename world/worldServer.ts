import { createServer, type IncomingMessage } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { Duplex } from 'node:stream';
import { fileURLToPath } from 'node:url';
import { getRequestListener } from '@hono/node-server';
import { WebSocketServer } from 'ws';
import { PAGE_ADDRESSES } from '../contract/pageAddresses.ts';
import { OUTSIDE_ADDRESSES } from '../server/outsideAddresses.ts';
import { createWorldClock, type WorldClock } from './clock.ts';
import { answerWithFault, worldUnder } from './faults.ts';
import type { Fault, World, WorldService } from './service.ts';
import { WORLD_SERVICES } from './services/index.ts';

export interface WorldOptions {
  /** 0 takes any free port. */
  port?: number;
  seed?: number;
  clock?: WorldClock;
  services?: readonly WorldService[];
}

export interface RunningWorld {
  readonly url: string;
  /** Settings for the companion server under which nobody calls the real outside: stand-ins where there are any, else nothing. */
  readonly settings: Readonly<Record<string, string>>;
  readonly clock: WorldClock;
  /** `null` lets the service behave again. */
  setFault(service: string, fault: Fault | null): void;
  /** How often each service was asked. */
  getRequests(): Readonly<Record<string, number>>;
  close(): Promise<void>;
}

/** Opens the stand-ins of all outside services on one port, each under its name. */
export async function startWorld({
  port = 0,
  seed = 1,
  clock = createWorldClock(),
  services = WORLD_SERVICES,
}: WorldOptions = {}): Promise<RunningWorld> {
  const world: World = { clock, seed };
  const byName = new Map(services.map((service) => [service.name, service]));
  const faults = new Map<string, Fault>();
  const requests: Record<string, number> = Object.fromEntries([...byName.keys()].map((name) => [name, 0]));

  function setFault(service: string, fault: Fault | null): void {
    if (!byName.has(service))
      throw new Error(`There is no service "${service}", only ${[...byName.keys()].join(', ')}.`);
    if (fault) faults.set(service, fault);
    else faults.delete(service);
  }

  /** Counts the call and says who answers it, under which fault. */
  function receive(pathname: string) {
    const [, name = '', path = ''] = /^\/([^/]+)(.*)$/.exec(pathname) ?? [];
    const service = byName.get(name);
    if (!service) return undefined;
    requests[name]!++;
    return { service, path, fault: faults.get(name) };
  }

  async function handle(request: Request): Promise<Response> {
    if (request.method === 'OPTIONS') return new Response(null, { status: 204 });
    const { pathname } = new URL(request.url);
    if (pathname.startsWith('/world/')) return handleControl(request, pathname, { setFault, requests, faults });
    const call = receive(pathname);
    if (!call) return Response.json({ error: `No stand-in answers at ${pathname}.` }, { status: 404 });
    const answer = async (world: World) => call.service.handle(request, call.path, world);
    return call.fault ? answerWithFault(call.fault, request, world, answer) : answer(world);
  }

  const listener = getRequestListener(async (request) => openToAll(await handle(request)), {
    overrideGlobalObjects: false,
    errorHandler: (error) => {
      console.error(error);
      return openToAll(new Response('The stand-in failed.', { status: 500 }));
    },
  });
  // A stand-in can hold the thread for seconds; a connection that timed out meanwhile would cut the next request.
  const server = createServer({ keepAliveTimeout: 120_000 }, listener);

  const sockets = new WebSocketServer({ noServer: true });
  server.on('upgrade', (request: IncomingMessage, stream: Duplex, head: Buffer) => {
    const call = receive(new URL(request.url ?? '/', 'http://world').pathname);
    if (!call?.service.connect || call.fault?.kind === 'refuse') {
      const status = call?.fault?.kind === 'refuse' ? call.fault.status : 404;
      stream.end(`HTTP/1.1 ${status} Refused\r\nconnection: close\r\n\r\n`);
      return;
    }
    sockets.handleUpgrade(request, stream, head, (socket) => {
      if (call.fault?.kind === 'hang') return;
      call.service.connect!(socket, call.path, worldUnder(call.fault, world), () => faults.get(call.service.name));
    });
  });

  await new Promise<void>((resolve, reject) => {
    server.once('error', reject);
    server.listen(port, '127.0.0.1', resolve);
  });
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  return {
    url,
    settings: settingsFor(url, services),
    clock,
    setFault,
    getRequests: () => ({ ...requests }),
    async close() {
      for (const socket of sockets.clients) socket.terminate();
      await Promise.all(services.map((service) => service.close?.(world)));
      server.closeAllConnections();
      await new Promise((resolve) => server.close(resolve));
    },
  };
}

function settingsFor(url: string, services: readonly WorldService[]): Record<string, string> {
  const settings: Record<string, string> = {
    ZLM_CODEX: `"${process.execPath}" "${fileURLToPath(new URL('codex.mjs', import.meta.url))}"`,
  };
  // The companion server takes an empty address as "switched off"; for the page it would mean the real one.
  for (const { setting } of Object.values(OUTSIDE_ADDRESSES)) settings[setting] = '';
  for (const { setting } of Object.values(PAGE_ADDRESSES)) settings[setting] = `${url}/absent`;
  for (const { name, settings: paths, keys } of services) {
    for (const [setting, path] of Object.entries(paths)) settings[setting] = `${url}/${name}${path}`;
    Object.assign(settings, keys);
  }
  return settings;
}

/** `POST /world/faults` with `{ service, fault }`, and `GET /world/requests`. */
async function handleControl(
  request: Request,
  pathname: string,
  {
    setFault,
    requests,
    faults,
  }: {
    setFault: RunningWorld['setFault'];
    requests: Readonly<Record<string, number>>;
    faults: ReadonlyMap<string, Fault>;
  },
): Promise<Response> {
  if (pathname === '/world/requests') return Response.json(requests);
  if (pathname !== '/world/faults') return Response.json({ error: `Nothing at ${pathname}.` }, { status: 404 });
  if (request.method === 'POST') {
    try {
      const { service, fault } = (await request.json()) as { service: string; fault: Fault | null };
      setFault(service, fault);
    } catch (error) {
      return Response.json({ error: String(error) }, { status: 400 });
    }
  }
  return Response.json(Object.fromEntries(faults));
}

/** Outside services let every page read their answers. */
function openToAll(response: Response): Response {
  const headers = new Headers(response.headers);
  headers.set('access-control-allow-origin', '*');
  headers.set('access-control-allow-headers', '*, authorization'); // the star leaves this one out
  headers.set('access-control-expose-headers', '*');
  return new Response(response.body, { status: response.status, headers });
}
