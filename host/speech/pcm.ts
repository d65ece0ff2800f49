import { setImmediate as yieldToEventLoop } from 'node:timers/promises';
import { fromPcm } from '../../data/art/sounds/samples';

const BYTES_AT_ONCE = 200_000;

/** Converts a long sound to samples. Pauses regularly, so that the host can handle other requests. */
export async function readPcm(bytes: Uint8Array): Promise<Float32Array> {
  const samples = new Float32Array(bytes.length >> 1);
  for (let at = 0; at < bytes.length; at += BYTES_AT_ONCE) {
    samples.set(fromPcm(bytes.subarray(at, at + BYTES_AT_ONCE)), at / 2);
    await yieldToEventLoop();
  }
  return samples;
}
