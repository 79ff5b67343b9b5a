import { threadId } from 'node:worker_threads';
import { packJson } from '../../http/packedJson.ts';

export const whichThread = () => threadId;

export const packRows = (bytes: Uint8Array) => packJson({ rows: JSON.parse(new TextDecoder().decode(bytes)) });

export function hang(): void {
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0);
}
