/** Reads a body as text, but never more than `maxBytes` of it. */
export async function readBoundedText(
  response: Response,
  maxBytes: number,
  signal?: AbortSignal | null,
): Promise<string> {
  const decoder = new TextDecoder();
  let text = '';
  for await (const chunk of boundedChunks(response, maxBytes, signal)) text += decoder.decode(chunk, { stream: true });
  return text + decoder.decode();
}

export async function readBoundedJson(
  response: Response,
  maxBytes: number,
  signal?: AbortSignal | null,
): Promise<unknown> {
  return JSON.parse(await readBoundedText(response, maxBytes, signal));
}

export async function readBoundedBody(
  response: Response,
  maxBytes: number,
  signal?: AbortSignal | null,
): Promise<Uint8Array<ArrayBuffer>> {
  const chunks: Uint8Array[] = [];
  let size = 0;
  for await (const chunk of boundedChunks(response, maxBytes, signal)) {
    chunks.push(chunk);
    size += chunk.byteLength;
  }
  const body = new Uint8Array(size);
  let offset = 0;
  for (const chunk of chunks) {
    body.set(chunk, offset);
    offset += chunk.byteLength;
  }
  return body;
}

async function* boundedChunks(
  response: Response,
  maxBytes: number,
  signal: AbortSignal | null | undefined,
): AsyncGenerator<Uint8Array> {
  if (Number(response.headers.get('content-length')) > maxBytes) {
    void response.body?.cancel().catch(() => {});
    throw tooLarge();
  }
  signal?.throwIfAborted();
  const reader = response.body?.getReader();
  if (!reader) return;

  const stop = () => void reader.cancel(signal?.reason).catch(() => {});
  signal?.addEventListener('abort', stop, { once: true });
  try {
    let size = 0;
    for (;;) {
      const { done, value } = await reader.read();
      signal?.throwIfAborted();
      if (done) return;
      size += value.byteLength;
      if (size > maxBytes) throw tooLarge();
      yield value;
    }
  } finally {
    signal?.removeEventListener('abort', stop);
    stop(); // without effect on a body that was read to its end
  }
}

function tooLarge(): Error {
  return Object.assign(new Error('Upstream response too large'), { code: 'RESPONSE_TOO_LARGE' });
}
