import { setImmediate as yieldToEventLoop } from 'node:timers/promises';
import { toPcm } from '../../data/art/sounds/samples';
import { STREAM_RATE_HZ } from '../../data/sounds/stream-parts';
import { createWorkerCalls } from '../server/worker-calls';
import type { SampleRange } from './mix';

const KBPS = 96; // below this bit rate, the encoder would reduce the sample rate
/** An MP3 file is a series of frames, which all have the same length. */
const FRAME = { samples: 1152, bytes: (144_000 * KBPS) / STREAM_RATE_HZ };
const SEGMENT_FRAMES = 125;
export const SEGMENT_S = (SEGMENT_FRAMES * FRAME.samples) / STREAM_RATE_HZ;
/**
 * Number of additional frames that are encoded before and after each segment, and then dropped. MP3 frames depend on
 * their neighbours, so without them there would be a click between two segments.
 */
const MARGIN_FRAMES = 4;
const TIME_STAMP = { owner: 'com.apple.streaming.transportStreamTimestamp', ticksPerS: 90_000n, bits: 33 };

const encode = createWorkerCalls<{ pcm: Int16Array; rateHz: number; kbps: number }, { mp3: Uint8Array }>(
  new URL('./encoder-worker.mjs', import.meta.url),
  'the MP3 encoder',
);

/**
 * Returns a segment of the stream as MP3. `index` is its number, counted from 1970. The encoder uses no bit reservoir,
 * so the segment can be played without the previous one.
 */
export async function encodeSegment(
  index: number,
  mix: (range: SampleRange) => Promise<Float32Array>,
): Promise<Buffer> {
  const firstFrame = index * SEGMENT_FRAMES - MARGIN_FRAMES;
  const frameCount = MARGIN_FRAMES + SEGMENT_FRAMES + MARGIN_FRAMES;
  const pcm = toPcm(await mix({ firstSample: firstFrame * FRAME.samples, length: frameCount * FRAME.samples }));
  await yieldToEventLoop();
  const { mp3 } = await encode({ pcm, rateHz: STREAM_RATE_HZ, kbps: KBPS });
  const segment = cutFrames(mp3, MARGIN_FRAMES, SEGMENT_FRAMES);
  return Buffer.concat([createTimeStampTag(index * SEGMENT_S), segment]);
}

/** Returns some frames of an MP3 file, beginning with the frame that has the index `first`. */
const cutFrames = (mp3: Uint8Array, first: number, count: number): Uint8Array =>
  mp3.subarray(first * FRAME.bytes, (first + count) * FRAME.bytes);

/** Returns the ID3 tag that tells players when a segment begins (RFC 8216, section 3.4). */
function createTimeStampTag(seconds: number): Buffer {
  const ticks = Buffer.alloc(8);
  ticks.writeBigUInt64BE(BigInt.asUintN(TIME_STAMP.bits, BigInt(seconds) * TIME_STAMP.ticksPerS));
  const content = Buffer.concat([Buffer.from(`${TIME_STAMP.owner}\0`), ticks]);

  const version = Buffer.of(4, 0); // ID3v2.4.0
  const tagFlags = Buffer.of(0);
  const frameFlags = Buffer.of(0, 0);
  // sizes have four bytes, but tags as short as this one need only the last
  const encodeSize = ({ length }: Buffer) => Buffer.of(0, 0, 0, length);
  const privateFrame = Buffer.concat([Buffer.from('PRIV'), encodeSize(content), frameFlags, content]);
  return Buffer.concat([Buffer.from('ID3'), version, tagFlags, encodeSize(privateFrame), privateFrame]);
}
