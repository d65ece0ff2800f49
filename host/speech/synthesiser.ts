import { createWorkerCalls } from '../server/worker-calls';

/**
 * Name of the npm package that synthesises speech. It has the GPL licence. So it is only used on the host, and never
 * sent to a page.
 */
export const VOICE_ENGINE = 'espeak-ng';
const MAX_TEXT_LENGTH = 400;

type Voice = { name: string; wordsPerMinute: number };
export const CHINESE: Voice = { name: 'cmn', wordsPerMinute: 150 };
export const ENGLISH: Voice = { name: 'en-us', wordsPerMinute: 145 };

/** Format of the synthesiser's WAV files, which have one channel and 16 bits per sample. */
export const WAVE = { headerBytes: 44, rateHz: 22_050 };
type Speech = { wave: Buffer; phonemes: string };

const synthesise = createWorkerCalls<Voice & { text: string }, { wave: Uint8Array; phonemes: string }>(
  new URL('./synthesiser-worker.mjs', import.meta.url),
  VOICE_ENGINE,
);

/**
 * Converts a text to speech in a worker thread. Otherwise a single sentence would block the host for a third of a
 * second.
 */
export async function speak(text: string, voice: Voice): Promise<Speech> {
  const { wave, phonemes } = await synthesise({ text: text.slice(0, MAX_TEXT_LENGTH), ...voice });
  return { wave: Buffer.from(wave), phonemes };
}
