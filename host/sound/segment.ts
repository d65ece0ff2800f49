import { setImmediate as yieldToEventLoop } from 'node:timers/promises';
import { toPcm } from '../../data/art/sounds/samples';
import { STREAM_RATE_HZ } from '../../data/sounds/stream-parts';
import { createWorkerCalls } from '../server/worker-calls';

const KBPS = 96; // at lower rates, the encoder reduces the sample rate
const FRAME = { samples: 1152, bytes: (144_000 * KBPS) / STREAM_RATE_HZ };
const SEGMENT_FRAMES = 125;
export const SEGMENT_S = (SEGMENT_FRAMES * FRAME.samples) / STREAM_RATE_HZ;
/**
 * MP3 frames overlap with their neighbours. So these additional frames are encoded before and after each segment and
 * then dropped. Otherwise there would be a click between segments.
 */
const OVERLAP_FRAMES = 4;
const TIME_STAMP = { owner: 'com.apple.streaming.transportStreamTimestamp', ticksPerS: 90_000n, bits: 33 };

const encode = createWorkerCalls<{ pcm: Int16Array; rateHz: number; kbps: number }, { mp3: Uint8Array }>(
  new URL('./encoder-worker.mjs', import.meta.url),
  'the MP3 encoder',
);

/**
 * Returns segment `index` of a stream, counted from 1970, as MP3. Its frames do not depend on each other, because the
 * encoder uses no bit reservoir.
 */
export async function encodeSegment(
  index: number,
  mix: (stretch: { first: number; length: number }) => Promise<Float32Array>,
): Promise<Buffer> {
  const samples = await mix({
    first: (index * SEGMENT_FRAMES - OVERLAP_FRAMES) * FRAME.samples,
    length: (SEGMENT_FRAMES + 2 * OVERLAP_FRAMES) * FRAME.samples,
  });
  const pcm = toPcm(samples);
  await yieldToEventLoop();
  const { mp3 } = await encode({ pcm, rateHz: STREAM_RATE_HZ, kbps: KBPS });
  const frames = mp3.subarray(OVERLAP_FRAMES * FRAME.bytes, (OVERLAP_FRAMES + SEGMENT_FRAMES) * FRAME.bytes);
  return Buffer.concat([createTimeStampTag(index * SEGMENT_S), frames]);
}

/**
 * Returns the ID3 tag that tells players the time of a segment (RFC 8216, 3.4). Both sizes fit into their last byte.
 */
function createTimeStampTag(seconds: number): Buffer {
  const ticks = Buffer.alloc(8);
  ticks.writeBigUInt64BE(BigInt.asUintN(TIME_STAMP.bits, BigInt(seconds) * TIME_STAMP.ticksPerS));
  const content = Buffer.concat([Buffer.from(`${TIME_STAMP.owner}\0`), ticks]);
  const frame = Buffer.concat([Buffer.from('PRIV'), Buffer.of(0, 0, 0, content.length, 0, 0), content]);
  return Buffer.concat([Buffer.from('ID3'), Buffer.of(4, 0, 0, 0, 0, 0, frame.length), frame]);
}
