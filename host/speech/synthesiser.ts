import { Worker } from 'node:worker_threads';

/** The npm package that speaks. It is under the GPL, so it stays on the host and never enters a page. */
export const VOICE_ENGINE = 'espeak-ng';
const LONGEST_TEXT = 400;

export type Voice = { name: string; wordsPerMinute: number };
export const CHINESE: Voice = { name: 'cmn', wordsPerMinute: 150 };
export const ENGLISH: Voice = { name: 'en-us', wordsPerMinute: 145 };

/** `wave` is a WAV file with a header of 44 bytes: one channel, 16 bits, 22,050 Hz. */
export type Speech = { wave: Buffer; phonemes: string };
type Reply = { wave: Uint8Array; phonemes: string } | { error: string };

let worker: Worker | undefined;
/** The worker answers in the order in which it was asked. */
const waiting: { resolve(speech: Speech): void; reject(error: Error): void }[] = [];

/** A sentence takes a third of a second, which the host's other answers must not wait for: a worker speaks it. */
export function speak(text: string, voice: Voice): Promise<Speech> {
  return new Promise((resolve, reject) => {
    worker ??= startWorker();
    worker.ref();
    waiting.push({ resolve, reject });
    worker.postMessage({ text: text.slice(0, LONGEST_TEXT), ...voice });
  });
}

function startWorker(): Worker {
  const started = new Worker(new URL('./synthesiser-worker.mjs', import.meta.url), { execArgv: [] });
  started.on('message', (reply: Reply) => {
    const { resolve, reject } = waiting.shift()!;
    if (!waiting.length) started.unref(); // an idle voice keeps no program alive
    if ('error' in reply) reject(new Error(`${VOICE_ENGINE} could not speak: ${reply.error}`));
    else resolve({ wave: Buffer.from(reply.wave), phonemes: reply.phonemes });
  });
  started.on('error', (cause) => {
    worker = undefined;
    for (const { reject } of waiting.splice(0)) reject(new Error(`${VOICE_ENGINE} broke down`, { cause }));
  });
  return started;
}
