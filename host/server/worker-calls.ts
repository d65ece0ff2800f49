import { setImmediate as yieldToEventLoop } from 'node:timers/promises';
import { Worker } from 'node:worker_threads';

/**
 * Returns a function that runs requests in a worker thread, so that other requests do not have to wait. The worker
 * starts with the first call. It handles requests in their order, and replies with the result or with `{ error }`.
 */
export function createWorkerCalls<Request, Result extends object>(script: URL, name: string) {
  let worker: Worker | undefined;
  const pendingCalls: { resolve(result: Result): void; reject(error: Error): void }[] = [];

  function startWorker(): Worker {
    const started = new Worker(script, { execArgv: [] });
    started.on('message', (reply: Result | { error: string }) => {
      const { resolve, reject } = pendingCalls.shift()!;
      if (!pendingCalls.length) started.unref(); // an idle worker must not keep the process running
      if ('error' in reply) reject(new Error(`${name} failed: ${reply.error}`));
      else resolve(reply);
    });
    started.on('error', (cause) => {
      worker = undefined;
      for (const { reject } of pendingCalls.splice(0)) reject(new Error(`${name} broke down`, { cause }));
    });
    return started;
  }

  return async (request: Request): Promise<Result> => {
    if (!worker) {
      worker = startWorker();
      await yieldToEventLoop(); // starting the worker alone blocks for some time
    }
    return new Promise((resolve, reject) => {
      worker ??= startWorker();
      worker.ref();
      pendingCalls.push({ resolve, reject });
      worker.postMessage(request);
    });
  };
}
