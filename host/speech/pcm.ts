import { setImmediate as yieldToEventLoop } from 'node:timers/promises';
import { fromPcm } from '../../data/art/sounds/samples';

const BYTES_PER_SAMPLE = 2;
const CHUNK_BYTES = 200_000;

/** Converts the bytes of a long recording to samples. The host can handle other requests after each chunk. */
export async function readPcm(bytes: Uint8Array): Promise<Float32Array> {
  const samples = new Float32Array(Math.floor(bytes.length / BYTES_PER_SAMPLE));
  for (let start = 0; start < bytes.length; start += CHUNK_BYTES) {
    const chunk = bytes.subarray(start, start + CHUNK_BYTES);
    samples.set(fromPcm(chunk), start / BYTES_PER_SAMPLE);
    await yieldToEventLoop();
  }
  return samples;
}
