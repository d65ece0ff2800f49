import { setImmediate as yieldToEventLoop } from 'node:timers/promises';
import { Worker } from 'node:worker_threads';

/**
 * Work that the host's other answers must not wait for. The worker starts with the first call, and answers in the
 * order in which it was asked: with its result, or with `{ error }`.
 */
export function createWorkerCalls<Request, Result extends object>(script: URL, name: string) {
  let worker: Worker | undefined;
  const waiting: { resolve(result: Result): void; reject(error: Error): void }[] = [];

  function start(): Worker {
    const started = new Worker(script, { execArgv: [] });
    started.on('message', (reply: Result | { error: string }) => {
      const { resolve, reject } = waiting.shift()!;
      if (!waiting.length) started.unref(); // an idle worker keeps no program alive
      if ('error' in reply) reject(new Error(`${name} failed: ${reply.error}`));
      else resolve(reply);
    });
    started.on('error', (cause) => {
      worker = undefined;
      for (const { reject } of waiting.splice(0)) reject(new Error(`${name} broke down`, { cause }));
    });
    return started;
  }

  return async (request: Request): Promise<Result> => {
    if (!worker) {
      worker = start();
      await yieldToEventLoop(); // a start alone takes as long as they should wait
    }
    return new Promise((resolve, reject) => {
      worker ??= start();
      worker.ref();
      waiting.push({ resolve, reject });
      worker.postMessage(request);
    });
  };
}
