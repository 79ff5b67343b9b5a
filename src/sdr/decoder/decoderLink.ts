import type { DecoderReport, DecoderRequest } from './protocol.ts';

export type DecoderWorker = Pick<Worker, 'onmessage' | 'onerror' | 'terminate'> & {
  postMessage(request: DecoderRequest, moved: Transferable[]): void;
};

export const startSdrWorker = (): DecoderWorker =>
  new Worker(new URL('./sdrWorker.ts', import.meta.url), { type: 'module' });

export interface DecoderLinkOptions {
  startWorker: () => DecoderWorker;
  onReport: (report: DecoderReport) => void;
  /** The worker is gone by then; the next request starts another. */
  onFailure: () => void;
}

export type DecoderLink = ReturnType<typeof createDecoderLink>;

/** The page's end of the decoder worker, which starts with the first request. */
export function createDecoderLink({ startWorker, onReport, onFailure }: DecoderLinkOptions) {
  let worker: DecoderWorker | null = null;

  function start(): DecoderWorker {
    const started = startWorker();
    started.onmessage = ({ data }) => onReport(data);
    started.onerror = ({ message }) => {
      console.warn('[SDR] Decoder worker error:', message);
      discard();
      onFailure();
    };
    return started;
  }

  function discard(): void {
    if (!worker) return;
    worker.onmessage = null;
    worker.onerror = null;
    worker.terminate();
    worker = null;
  }

  return {
    post(request: DecoderRequest): void {
      worker ??= start();
      worker.postMessage(request, request.type === 'samples' ? [request.buffer] : []);
    },
    isRunning: () => worker !== null,
    discard,
  };
}
