import { setImmediate as yieldToEventLoop } from 'node:timers/promises';
import { fromPcm } from '../../data/art/sounds/samples';

const CHUNK_BYTES = 200_000;

/** Converts the bytes of a long recording to samples. The host can handle other requests after each chunk. */
export async function readPcm(bytes: Uint8Array): Promise<Float32Array> {
  const samples = new Float32Array(bytes.length >> 1);
  for (let at = 0; at < bytes.length; at += CHUNK_BYTES) {
    samples.set(fromPcm(bytes.subarray(at, at + CHUNK_BYTES)), at / 2);
    await yieldToEventLoop();
  }
  return samples;
}
