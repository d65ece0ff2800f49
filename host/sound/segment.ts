import { setImmediate as yieldToEventLoop } from 'node:timers/promises';
import { toPcm } from '../../data/art/sounds/samples';
import { STREAM_RATE_HZ } from '../../data/sounds/stream-parts';
import { createWorkerCalls } from '../server/worker-calls';

const KBPS = 96; // below this bit rate, the encoder would reduce the sample rate
const FRAME = { samples: 1152, bytes: (144_000 * KBPS) / STREAM_RATE_HZ };
const SEGMENT_FRAMES = 125;
export const SEGMENT_S = (SEGMENT_FRAMES * FRAME.samples) / STREAM_RATE_HZ;
/**
 * Number of additional MP3 frames that are encoded before and after each segment, and then dropped. MP3 frames depend
 * on their neighbours, so without them there would be a click between two segments.
 */
const OVERLAP_FRAMES = 4;
const TIME_STAMP = { owner: 'com.apple.streaming.transportStreamTimestamp', ticksPerS: 90_000n, bits: 33 };

const encode = createWorkerCalls<{ pcm: Int16Array; rateHz: number; kbps: number }, { mp3: Uint8Array }>(
  new URL('./encoder-worker.mjs', import.meta.url),
  'the MP3 encoder',
);

/**
 * Returns a segment of the stream as MP3. `index` is its number, counted from 1970. The encoder's bit reservoir is
 * switched off, so that the segment can be played without the previous one.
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
 * Returns the ID3 tag that tells players when a segment begins (RFC 8216, section 3.4). The tag is so short that only
 * the last byte of each size field is used.
 */
function createTimeStampTag(seconds: number): Buffer {
  const ticks = Buffer.alloc(8);
  ticks.writeBigUInt64BE(BigInt.asUintN(TIME_STAMP.bits, BigInt(seconds) * TIME_STAMP.ticksPerS));
  const content = Buffer.concat([Buffer.from(`${TIME_STAMP.owner}\0`), ticks]);
  const frame = Buffer.concat([Buffer.from('PRIV'), Buffer.of(0, 0, 0, content.length, 0, 0), content]);
  return Buffer.concat([Buffer.from('ID3'), Buffer.of(4, 0, 0, 0, 0, 0, frame.length), frame]);
}
