import { readFile } from 'node:fs/promises';
import type { IncomingMessage, Server, ServerResponse } from 'node:http';
import { join } from 'node:path';
import { RESPONSE_ALREADY_SENT } from '@hono/node-server/utils/response';
import { createServer } from 'vite';
import type { Pages } from './application.ts';
import { checkCaller } from './callers.ts';
import { HttpError } from './httpError.ts';
import { decodeSegment } from './router.ts';
import { answerPage, isPagePath } from './staticFiles.ts';

export interface DevelopmentPagesOptions {
  /** The project's folder. */
  folder: string;
  /** Carries the signals for live reload as well. */
  server: Server;
  allowedHosts: readonly string[];
  /** The connection that a request came on: the bundler answers it directly. */
  connectionOf(request: Request): { incoming: IncomingMessage; outgoing: ServerResponse };
}

/** Serves the page from its sources. The bundler runs inside this server, so the rules on who may call stay the same. */
export async function createDevelopmentPages({ folder, server, allowedHosts, connectionOf }: DevelopmentPagesOptions) {
  const bundler = await createServer({
    root: folder,
    appType: 'custom',
    clearScreen: false,
    server: {
      middlewareMode: true,
      ws: { server },
      cors: false,
      allowedHosts: [...allowedHosts],
      // Key files lie beside `.env`.
      fs: {
        allow: ['index.html', 'package.json', 'src', 'contract', 'packs', 'node_modules'].map((name) =>
          join(folder, name),
        ),
      },
    },
  });

  const pages: Pages = async (request, context) => {
    const { pathname } = new URL(request.url);
    if (isPagePath(pathname)) {
      const html = await readFile(join(folder, 'index.html'), 'utf8');
      return answerPage(await bundler.transformIndexHtml(pathname, html), context);
    }
    // The bundler's own commands, such as the one that starts the editor.
    if (pathname.startsWith('/__')) checkCaller(request, new URL(request.url));
    // `.env`, logs and caches lie in the same folder; only the bundler's own cache may be read.
    const isHidden = pathname.split('/').some((raw) => /^\.(?!vite$)/.test(decodeSegment(raw) ?? '.'));
    const { incoming, outgoing } = connectionOf(request);
    outgoing.setHeader('x-content-type-options', 'nosniff');
    const isAnswered =
      !isHidden &&
      (await new Promise<boolean>((resolve, reject) => {
        outgoing.once('close', () => resolve(true));
        bundler.middlewares(incoming, outgoing, (error?: unknown) => (error ? reject(error) : resolve(false)));
      }));
    if (isAnswered) return RESPONSE_ALREADY_SENT;
    throw new HttpError(404, 'There is no such file.');
  };

  return { pages, close: () => bundler.close() };
}
