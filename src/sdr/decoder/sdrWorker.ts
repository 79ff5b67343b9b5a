import type { DecoderRequest } from './protocol.ts';
import { createSdrDecoder } from './sdrDecoder.ts';

const decode = createSdrDecoder({ post: (report, transfer) => postMessage(report, { transfer }) });

addEventListener('message', ({ data }: MessageEvent<DecoderRequest>) => decode(data));
