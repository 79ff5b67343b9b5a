import { buildModuleUrl, TaskProcessor } from '@cesium/engine';

const RETRY_MS = 2_000;

interface UntypedProcessor {
  readonly _workerPath: string;
  _worker?: RetryingWorker;
}

const { scheduleTask } = TaskProcessor.prototype;

/** Started before their first task, each by its file's name. */
const waiting = new Map<string, RetryingWorker>();

/**
 * The engine loads each worker at its first task. If the file doesn't come just then, it waits for ever: the map stays
 * blurred and every frame is drawn. Harmless when called again.
 */
export function mendWorkerLoading(): void {
  TaskProcessor.prototype.scheduleTask = function (...task) {
    const processor = this as unknown as UntypedProcessor;
    processor._worker ??= takeWorker(processor._workerPath);
    return scheduleTask.apply(this, task);
  };
}

/** The first view waits for the worker that shapes the ground: this loads it while the page is still being built. */
export function startGroundWorker(): void {
  const name = 'createVerticesFromQuantizedTerrainMesh';
  waiting.set(name, takeWorker(name));
}

function takeWorker(name: string): RetryingWorker {
  const worker = waiting.get(name) ?? new RetryingWorker(buildModuleUrl(`Workers/${name}.js`));
  waiting.delete(name);
  return worker;
}

/** As much of a `Worker` as the engine uses. Until its first answer it keeps its tasks, to hand them to another try. */
class RetryingWorker extends EventTarget {
  readonly #url: string;
  #worker: Worker;
  #unanswered: unknown[] | null = [];
  #retryTimer: ReturnType<typeof setTimeout> | undefined;

  constructor(url: string) {
    super();
    this.#url = url;
    this.#worker = this.#start();
  }

  postMessage(message: unknown, transfer: Transferable[] = []): void {
    this.#unanswered?.push(structuredClone(message));
    this.#worker.postMessage(message, transfer);
  }

  terminate(): void {
    clearTimeout(this.#retryTimer);
    this.#worker.terminate();
  }

  #start(): Worker {
    const worker = new Worker(this.#url, { type: 'module' });
    worker.addEventListener('message', ({ data }) => {
      this.#unanswered = null;
      this.dispatchEvent(new MessageEvent('message', { data }));
    });
    worker.addEventListener('error', (event) => {
      if (event instanceof ErrorEvent) return; // it was loaded, and its code threw
      this.terminate();
      this.#retryTimer = setTimeout(() => {
        this.#worker = this.#start();
      }, RETRY_MS);
    });
    for (const message of this.#unanswered ?? []) worker.postMessage(message);
    return worker;
  }
}
