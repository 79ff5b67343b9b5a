import { expect, test, vi } from 'vitest';
import { readBoundedBody, readBoundedJson, readBoundedText } from './boundedReaders.ts';

const TOO_LARGE = { message: 'Upstream response too large', code: 'RESPONSE_TOO_LARGE' };

/** A body that arrives in pieces and tells whether it was given up. */
function stream(pieces: readonly Uint8Array<ArrayBuffer>[], headers: Record<string, string> = {}) {
  const cancel = vi.fn();
  const pull = vi.fn((controller: ReadableStreamDefaultController) => {
    const piece = pieces[pull.mock.calls.length - 1];
    if (piece) controller.enqueue(piece);
    else controller.close();
  });
  const body = new ReadableStream({ pull, cancel }, { highWaterMark: 0 });
  return { cancel, pull, response: new Response(body, { headers }) };
}

test('reads bodies up to the last byte allowed, however they are cut', async () => {
  const bytes = new TextEncoder().encode('{"city":"Łódź €"}');
  const pieces = [...bytes].map((byte) => Uint8Array.of(byte));

  expect(await readBoundedJson(stream(pieces).response, bytes.length)).toEqual({ city: 'Łódź €' });
  expect(await readBoundedBody(stream(pieces).response, bytes.length)).toEqual(bytes);
  await expect(readBoundedText(stream(pieces).response, bytes.length - 1)).rejects.toMatchObject(TOO_LARGE);
  expect(await readBoundedText(new Response(null), 0)).toBe('');
  await expect(readBoundedJson(new Response('<html>'), 100)).rejects.toThrow(SyntaxError);
});

test('refuses what is announced as too large without reading it', async () => {
  const { cancel, pull, response } = stream([], { 'content-length': '5000000' });
  await expect(readBoundedBody(response, 4_194_304)).rejects.toMatchObject(TOO_LARGE);
  expect(cancel).toHaveBeenCalled();
  expect(pull).not.toHaveBeenCalled();
});

test('gives up an endless body at the limit, and a slow one when the caller leaves', async () => {
  const endless = stream(Array(100).fill(new Uint8Array(10)));
  await expect(readBoundedBody(endless.response, 25)).rejects.toMatchObject(TOO_LARGE);
  expect(endless.pull).toHaveBeenCalledTimes(3);
  expect(endless.cancel).toHaveBeenCalled();

  const cancel = vi.fn();
  const slow = new Response(new ReadableStream({ pull: () => new Promise(() => {}), cancel }));
  const caller = new AbortController();
  const read = readBoundedText(slow, 100, caller.signal);
  setTimeout(() => caller.abort(new Error('left')));
  await expect(read).rejects.toThrow('left');
  expect(cancel).toHaveBeenCalledOnce();
});
