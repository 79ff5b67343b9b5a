import { raceWithAbort } from '../../lib/abort.ts';

interface Job<Value> {
  readonly controller: AbortController;
  readonly result: Promise<Value>;
  waiting: number;
}

/**
 * Lets callers that want the same thing at the same time share the work for it. Each may leave by its own signal;
 * when the last one has left, the work is cancelled.
 */
export class SharedWork<Value> {
  readonly #jobs = new Map<string, Job<Value>>();

  async join(
    key: string,
    signal: AbortSignal | null | undefined,
    start: (signal: AbortSignal) => Promise<Value>,
  ): Promise<Value> {
    const job = this.#jobs.get(key) ?? this.#begin(key, start);
    job.waiting += 1;
    try {
      return await raceWithAbort(job.result, signal);
    } finally {
      job.waiting -= 1;
      if (job.waiting === 0) {
        if (this.#jobs.get(key) === job) this.#jobs.delete(key);
        job.controller.abort();
      }
    }
  }

  cancelAll(reason: unknown): void {
    const jobs = [...this.#jobs.values()];
    this.#jobs.clear();
    for (const { controller } of jobs) controller.abort(reason);
  }

  #begin(key: string, start: (signal: AbortSignal) => Promise<Value>): Job<Value> {
    const controller = new AbortController();
    const job = { controller, result: start(controller.signal), waiting: 0 };
    this.#jobs.set(key, job);
    return job;
  }
}
