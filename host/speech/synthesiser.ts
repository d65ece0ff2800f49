import { createWorkerCalls } from '../server/worker-calls';

/**
 * Name of the npm package that synthesises speech. It has the GPL licence, so it stays on the host and is never part of
 * a page.
 */
export const VOICE_ENGINE = 'espeak-ng';
const MAX_TEXT_LENGTH = 400;

type Voice = { name: string; wordsPerMinute: number };
export const CHINESE: Voice = { name: 'cmn', wordsPerMinute: 150 };
export const ENGLISH: Voice = { name: 'en-us', wordsPerMinute: 145 };

/** Format of its files, which have one channel and 16 bits per sample. */
export const WAVE = { headerBytes: 44, rateHz: 22_050 };
type Speech = { wave: Buffer; phonemes: string };

const synthesise = createWorkerCalls<Voice & { text: string }, { wave: Uint8Array; phonemes: string }>(
  new URL('./synthesiser-worker.mjs', import.meta.url),
  VOICE_ENGINE,
);

/** Speaks a text in a worker thread, because a sentence takes a third of a second. */
export async function speak(text: string, voice: Voice): Promise<Speech> {
  const { wave, phonemes } = await synthesise({ text: text.slice(0, MAX_TEXT_LENGTH), ...voice });
  return { wave: Buffer.from(wave), phonemes };
}
