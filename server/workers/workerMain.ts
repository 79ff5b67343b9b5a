// The thread's side of `inWorker`.
import { parentPort, workerData } from 'node:worker_threads';

export interface WorkerJob {
  id: number;
  name: string;
  args: unknown[];
}

/** A copied error loses its class's name, by which the log knows which messages quote a service. */
export type WorkerReply = { id: number; result: unknown } | { id: number; error: Error; errorName: string };

const functions = await import(workerData);
const reply = (message: WorkerReply) => parentPort!.postMessage(message);

parentPort!.on('message', async ({ id, name, args }: WorkerJob) => {
  try {
    reply({ id, result: await functions[name](...args) });
  } catch (cause) {
    const error = cause instanceof Error ? cause : new Error(String(cause));
    reply({ id, error, errorName: error.name });
  }
});
