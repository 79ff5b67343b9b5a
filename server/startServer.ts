import { realpath } from 'node:fs/promises';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { dirname, join } from 'node:path';
import { getRequestListener, type HttpBindings } from '@hono/node-server';
import { createFeedServices } from './feedServices.ts';
import type { Feed } from './feeds/feed.ts';
import { FEEDS } from './feeds/index.ts';
import { removeOldDrafts } from './files/writeFileAtomically.ts';
import { createApplication, type Pages } from './http/application.ts';
import { isFromThisMachine } from './http/callers.ts';
import { answerError, HttpError } from './http/httpError.ts';
import { createStaticPages } from './http/staticFiles.ts';
import { createLog, type Log } from './log.ts';
import { fetchMissingPacks, type OutsidePack } from './packs/fetchPacks.ts';
import { withPacks } from './packs/packFiles.ts';
import type { Settings } from './settings.ts';
import type { UpstreamDiagnostics } from './upstream/upstream.ts';

export interface RunningServer {
  /** Where a browser on this machine finds the page. */
  readonly url: string;
  /** Ends every connection, also those to outside services. */
  close(): Promise<void>;
  getDiagnostics(): UpstreamDiagnostics;
}

export interface StartOptions {
  /** Serves the page from its sources, with live reload, rather than from `dist/`. */
  dev?: boolean;
  /** Overrides the setting; 0 takes any free port. */
  port?: number;
  feeds?: readonly Feed[];
  /** Data packs to fetch in the background where they are missing. None by default. */
  packs?: readonly OutsidePack[];
  fetchImpl?: typeof fetch;
  now?: () => number;
  log?: Log;
}

const ROOT = join(import.meta.dirname, '..');

export async function startServer(
  settings: Settings,
  {
    dev = false,
    port = settings.port,
    feeds = FEEDS,
    packs = [],
    fetchImpl,
    now = () => Date.now(),
    log = createLog(),
  }: StartOptions = {},
): Promise<RunningServer> {
  const ending = new AbortController();
  const services = createFeedServices(settings, { fetchImpl, now, log, signal: ending.signal });
  const server = createServer();
  const connections = new WeakMap<Request, HttpBindings>();
  const pages: { pages: Pages; close?(): Promise<void> } = dev
    ? await openBundler(server, settings, connections)
    : { pages: createStaticPages(join(ROOT, 'dist')) };
  const application = createApplication({
    settings,
    feeds,
    services,
    pages: withPacks(pages.pages, settings, packs),
    log,
  });

  const listener = getRequestListener(
    async (request, bindings) => {
      const { incoming, outgoing } = bindings as HttpBindings;
      connections.set(request, { incoming, outgoing });
      const fromThisMachine = isFromThisMachine(request, incoming.socket, settings.host);
      const response = await application.handle(request, { fromThisMachine });
      // The client has disconnected: close the file or the camera's stream here, as nothing will read it.
      if (outgoing.destroyed) await response.body?.cancel().catch(() => {});
      return response;
    },
    {
      overrideGlobalObjects: false,
      errorHandler: () => answerError(new HttpError(400, 'This request can not be understood.')),
    },
  );
  server.on('request', (incoming, outgoing) => {
    if (isExactPath(incoming.url)) return listener(incoming, outgoing);
    outgoing.writeHead(404, { 'content-type': 'application/json', 'x-content-type-options': 'nosniff' });
    outgoing.end('{"error":"There is nothing at this address."}');
  });

  async function close(): Promise<void> {
    application.close();
    ending.abort(new Error('The server stops.'));
    await pages.close?.();
    server.closeAllConnections();
    await new Promise((resolve) => server.close(resolve));
  }

  try {
    await listen(server, settings.host, port);
  } catch (error) {
    await close();
    throw error;
  }
  void removeOldDrafts(dirname(await realpath(settings.envFile).catch(() => settings.envFile)));
  void removeOldDrafts(settings.cacheFolder, { recursive: true });
  void fetchMissingPacks(packs, { ...services, settings, signal: ending.signal });
  const { port: openPort } = server.address() as AddressInfo;
  return {
    url: `http://${displayHost(settings.host)}:${openPort}`,
    close,
    getDiagnostics: services.upstream.getDiagnostics,
  };
}

/** The bundler is loaded only when it is needed. */
async function openBundler(server: Server, { allowedHosts }: Settings, connections: WeakMap<Request, HttpBindings>) {
  const { createDevelopmentPages } = await import('./http/developmentPages.ts');
  const connectionOf = (request: Request) => connections.get(request)!;
  return createDevelopmentPages({ folder: ROOT, server, allowedHosts, connectionOf });
}

function listen(server: Server, host: string, port: number): Promise<void> {
  return new Promise((resolve, reject) => {
    server.once('error', (cause: NodeJS.ErrnoException) => {
      const reason: Record<string, string> = {
        EADDRINUSE: `Port ${port} is in use. End the other program, or choose another port with PORT=${port + 1}.`,
        EACCES: `Port ${port} is reserved. Choose one from 1024 with PORT.`,
        EADDRNOTAVAIL: `This machine has no address ${host}. Change ZLM_HOST.`,
      };
      reject(new Error(reason[cause.code ?? ''] ?? `Port ${port} can't be opened: ${cause.message}`, { cause }));
    });
    server.listen(port, host, resolve);
  });
}

/** URL parsing resolves `..`, `\` and the like. A path that changes that way could bypass a proxy's path filter. */
function isExactPath(target = ''): boolean {
  const path = target.split('?', 1)[0]!;
  return path.startsWith('/') && new URL(`http://localhost${path}`).pathname === path;
}

function displayHost(host: string): string {
  if (/^(0\.0\.0\.0|::|::1|127\..*)$/.test(host)) return 'localhost';
  return host.includes(':') ? `[${host}]` : host;
}
