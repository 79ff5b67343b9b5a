/** A globe panel inside an outside host cannot reach the app's server, so it loads all its files through this tool. */
import { readBoundedBody } from '../../../app/sources/boundedReaders.ts';
import { joinSignals } from '../../../lib/abort.ts';
import { base64ToBytes, bytesToBase64 } from '../../../lib/base64.ts';
import { ToolError } from '../../runtime/toolError.ts';
import { nowMs, type QueryArgs, type QueryContext, queryTool } from '../shared/queryTool.ts';
import { checkPanelPath } from './panelPaths.ts';
import { type HeldResponse, PanelState } from './panelState.ts';

export const PANEL_PART_BYTES = 512 * 1024;
const PANEL_MAX_RESPONSE_BYTES = 64 * 1024 ** 2;
const PANEL_FETCH_TIMEOUT_MS = 60_000;
const PANEL_GZIP_MIN_BYTES = 1024;
const PANEL_REQUEST_HEADERS = ['accept', 'content-type'];
const PANEL_DROPPED_RESPONSE_HEADERS = [
  'connection',
  'content-encoding',
  'content-length',
  'keep-alive',
  'set-cookie',
  'transfer-encoding',
];
const PANEL_UNCOMPRESSED_TYPES = /^(image\/(?!svg)|video\/|audio\/|font\/woff2)|zip|compressed/i;

/** By the `app` service, and gone with it. */
const states = new WeakMap<object, PanelState>();

export const panelRequest = queryTool('panel_request', ['app'], runPanelRequest, { ui: { visibility: ['app'] } });

async function runPanelRequest(args: QueryArgs<'panel_request'>, context: QueryContext<'app'>) {
  const { app } = context.services;
  if (!panelKeyMatches(args.key, app.panelKey))
    throw new ToolError('invalid_arguments', 'Only the Zelmora panel may make this request');
  const state = states.get(app) ?? new PanelState();
  states.set(app, state);
  state.dropExpired(nowMs(context));

  if (args.id !== undefined) {
    const held = state.held(args.id);
    if (!held) throw new ToolError('invalid_arguments', 'That response is no longer held; request the path again');
    state.hold(args.id, held, nowMs(context));
    return { summary: `Part of ${held.path}`, data: panelResponsePart(held, args.offset ?? 0) };
  }

  const path = checkPanelPath(args.path, app.baseUrl);
  const { response, body } = await state.inTurn(context.signal, () => load(path, args, context));
  const { status, statusText, headers } = response;
  const isCompressed =
    body.length >= PANEL_GZIP_MIN_BYTES && !PANEL_UNCOMPRESSED_TYPES.test(headers.get('content-type') ?? '');
  const bytes = isCompressed ? await gzip(body) : body;
  const id = bytes.length > PANEL_PART_BYTES ? crypto.randomUUID() : undefined;
  const record = {
    status,
    statusText,
    headers: Object.fromEntries([...headers].filter(([name]) => !PANEL_DROPPED_RESPONSE_HEADERS.includes(name))),
    encoding: isCompressed ? 'gzip' : 'identity',
    totalBytes: bytes.length,
    ...(id && { id }),
  };
  if (id) state.hold(id, { path, record, bytes }, nowMs(context));
  return { summary: `${status} ${args.method ?? 'GET'} ${path}`, data: panelResponsePart({ path, record, bytes }, 0) };
}

async function load(
  path: string,
  { method = 'GET', headers = {}, body }: QueryArgs<'panel_request'>,
  context: QueryContext<'app'>,
) {
  // Not called as a method: a browser's fetch refuses a foreign `this`.
  const { fetch: send } = context.services.app;
  const signal = joinSignals(context.signal, AbortSignal.timeout(PANEL_FETCH_TIMEOUT_MS));
  const kept = Object.entries(headers).filter(([name]) => PANEL_REQUEST_HEADERS.includes(name.toLowerCase()));
  try {
    const response = await send(path, {
      method,
      headers: Object.fromEntries(kept.map(([name, value]) => [name, String(value)])),
      body: method === 'POST' && body !== undefined ? base64ToBytes(body) : undefined,
      redirect: 'manual',
      signal,
    });
    return {
      response,
      body: response.body ? await readBoundedBody(response, PANEL_MAX_RESPONSE_BYTES, signal) : new Uint8Array(),
    };
  } catch (cause) {
    context.signal?.throwIfAborted();
    const isTooLarge = (cause as { code?: unknown } | null)?.code === 'RESPONSE_TOO_LARGE';
    throw new ToolError(
      'unavailable',
      isTooLarge ? 'The response is too large to load' : "The app's server did not answer",
    );
  }
}

function panelResponsePart({ record, bytes }: HeldResponse, offset: number) {
  const end = offset + PANEL_PART_BYTES;
  return {
    ...record,
    offset,
    body: bytesToBase64(bytes.subarray(offset, end)),
    ...(end < bytes.length && { nextOffset: end }),
  };
}

/** Looks at every character, so that the time taken doesn't tell where two keys differ. */
function panelKeyMatches(given: string | undefined, expected: string | undefined): boolean {
  if (!expected || given?.length !== expected.length) return false;
  let difference = 0;
  for (let i = 0; i < expected.length; i++) difference |= given.charCodeAt(i) ^ expected.charCodeAt(i);
  return difference === 0;
}

async function gzip(bytes: Uint8Array<ArrayBuffer>): Promise<Uint8Array> {
  const stream = new Blob([bytes]).stream().pipeThrough(new CompressionStream('gzip'));
  return new Uint8Array(await new Response(stream).arrayBuffer());
}
