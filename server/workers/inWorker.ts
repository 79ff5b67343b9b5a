import { Worker } from 'node:worker_threads';
import type { WorkerJob, WorkerReply } from './workerMain.ts';

/** Then an idle thread ends, which frees the memory that its work took. */
const IDLE_MS = 30_000;

export interface InWorkerOptions {
  /** A call that takes longer ends the thread, and with it every call that waits for it. */
  timeLimitMs?: number;
}

/** Calls an exported function by name. Arguments and results are copied, so they must be plain data or bytes. */
export type WorkerCall<Module> = <Name extends keyof Module & string>(
  name: Name,
  ...args: Module[Name] extends (...args: infer Args) => unknown ? Args : never
) => Promise<Module[Name] extends (...args: never[]) => infer Result ? Awaited<Result> : never>;

/** Node runs no TypeScript in a worker unless told to, even when the program itself was started with a loader. */
const START = `import('tsx/esm/api').then(({ tsImport }) =>
  tsImport('./workerMain.ts', ${JSON.stringify(import.meta.url)}))`;

/** Runs the functions of a module in a worker thread, which starts with the first call and keeps no process alive. */
export function inWorker<Module>(module: URL, options: InWorkerOptions = {}): WorkerCall<Module> {
  let thread: Thread | undefined;
  const call = (name: string, ...args: unknown[]) => {
    if (!thread || thread.hasEnded) thread = new Thread(module, options);
    return thread.call(name, args);
  };
  return call as WorkerCall<Module>;
}

class Thread {
  hasEnded = false;
  readonly #worker: Worker;
  readonly #waiting = new Map<number, { resolve(result: unknown): void; reject(error: unknown): void }>();
  readonly #timeLimitMs: number;
  #lastId = 0;
  #idleTimer?: NodeJS.Timeout;

  constructor(module: URL, { timeLimitMs = 60_000 }: InWorkerOptions) {
    this.#timeLimitMs = timeLimitMs;
    this.#worker = new Worker(START, { eval: true, execArgv: [], workerData: module.href });
    this.#worker.on('message', (reply: WorkerReply) => {
      const caller = this.#waiting.get(reply.id);
      if ('error' in reply) caller?.reject(Object.assign(reply.error, { name: reply.errorName }));
      else caller?.resolve(reply.result);
    });
    this.#worker.on('error', (error) => this.#end(error));
    this.#worker.on('exit', () => this.#end(new Error('The worker thread ended.')));
    this.#worker.unref();
  }

  async call(name: string, args: unknown[]): Promise<unknown> {
    const id = ++this.#lastId;
    clearTimeout(this.#idleTimer);
    const limit = setTimeout(() => this.#end(new Error(`${name} took too long.`)), this.#timeLimitMs);
    try {
      return await new Promise((resolve, reject) => {
        this.#waiting.set(id, { resolve, reject });
        this.#worker.postMessage({ id, name, args } satisfies WorkerJob);
      });
    } finally {
      clearTimeout(limit);
      this.#waiting.delete(id);
      if (this.#waiting.size === 0) this.#idleTimer = setTimeout(() => this.#end(), IDLE_MS).unref();
    }
  }

  #end(reason?: unknown): void {
    this.hasEnded = true;
    for (const { reject } of this.#waiting.values()) reject(reason);
    void this.#worker.terminate();
  }
}
