import { setImmediate as yieldToEventLoop } from 'node:timers/promises';
import { Worker } from 'node:worker_threads';

/**
 * Returns a function that sends a request to a worker thread, so that long calculations do not block the host. The
 * worker starts at the first call. It handles one request after the other, and replies with a result or with `{ error
 * }`.
 */
export function createWorkerCalls<Request, Result extends object>(script: URL, name: string) {
  let worker: Worker | undefined;
  const pendingCalls: { resolve(result: Result): void; reject(error: Error): void }[] = [];

  function startWorker(): Worker {
    const started = new Worker(script, { execArgv: [] });
    started.on('message', (reply: Result | { error: string }) => {
      const { resolve, reject } = pendingCalls.shift()!;
      if (!pendingCalls.length) started.unref(); // lets the process end while the worker has nothing to do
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
      await yieldToEventLoop(); // starting the worker blocks this thread for some time, so let other requests run now
    }
    return new Promise((resolve, reject) => {
      worker ??= startWorker();
      worker.ref();
      pendingCalls.push({ resolve, reject });
      worker.postMessage(request);
    });
  };
}
