import { createWorkerCalls } from '../server/worker-calls';

/** The npm package that speaks. It is under the GPL, so it stays on the host and never enters a page. */
export const VOICE_ENGINE = 'espeak-ng';
const MAX_TEXT_LENGTH = 400;

type Voice = { name: string; wordsPerMinute: number };
export const CHINESE: Voice = { name: 'cmn', wordsPerMinute: 150 };
export const ENGLISH: Voice = { name: 'en-us', wordsPerMinute: 145 };

/** The files that it writes have one channel of 16 bits. */
export const WAVE = { headerBytes: 44, rateHz: 22_050 };
type Speech = { wave: Buffer; phonemes: string };

const ask = createWorkerCalls<Voice & { text: string }, { wave: Uint8Array; phonemes: string }>(
  new URL('./synthesiser-worker.mjs', import.meta.url),
  VOICE_ENGINE,
);

/** A sentence takes a third of a second, which the host's other answers must not wait for: a worker speaks it. */
export async function speak(text: string, voice: Voice): Promise<Speech> {
  const { wave, phonemes } = await ask({ text: text.slice(0, MAX_TEXT_LENGTH), ...voice });
  return { wave: Buffer.from(wave), phonemes };
}
