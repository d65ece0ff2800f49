import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setImmediate as yieldToEventLoop } from 'node:timers/promises';
import type { StreamChoice } from '../../app/src/audio/pov/stream';
import { mixIn } from '../../data/art/sounds/samples';
import { memoize } from '../../data/lib/once';
import { REPOSITORY } from '../../data/lib/sources';
import { HOST_FILES } from '../../data/lib/steps';
import { ARRIVAL_TUNES, STREAM_RATE_HZ, type StreamPart, streamPartPath } from '../../data/sounds/stream-parts';
import { readPcm } from '../speech/pcm';
import { WAVE } from '../speech/synthesiser';
import { seededRandom, seedOf } from '../world/random';
import { type Call, SLOT_S, slotAt, VOICE_AFTER_S } from './calls';

/**
 * Volumes of the sounds, which were all made equally loud. Boarding calls are not listed: they are played at full
 * volume, to be clearly heard above the others.
 */
const GAINS = { hall: 0.06, murmur: 0.05, murmurPerLevel: 0.04, tune: 0.8 };
/** Time between two trains at a station, by the kind of railway. */
const ARRIVAL_INTERVAL_S = { metro: 120, apm: 90 };

const readPart = memoize((name: StreamPart) =>
  readFile(join(REPOSITORY, HOST_FILES, streamPartPath(name))).then(readPcm),
);

/**
 * Returns a part of the live sound at a place. `first` is the number of its first sample, counted from 1970. Every
 * sound has a fixed time, so that parts which are mixed separately fit together.
 */
export async function mixStream(
  { airport, listeningPlace, musicLevel, boarding, metro, ambience }: StreamChoice,
  { first, length }: { first: number; length: number },
  getCall: (slot: number) => Promise<Call | undefined>,
): Promise<Float32Array> {
  const mix = new Float32Array(length);
  const [fromS, toS] = [first / STREAM_RATE_HZ, (first + length) / STREAM_RATE_HZ];
  const sampleAt = (seconds: number) => Math.round(seconds * STREAM_RATE_HZ) - first;

  async function addLoop(name: StreamPart, gain: number): Promise<void> {
    const loop = await readPart(name);
    for (let i = 0, at = (first % loop.length) | 0; i < length; i++, at++) {
      if (at === loop.length) at = 0;
      mix[i] += gain * loop[at];
    }
    await yieldToEventLoop();
  }
  await addLoop('hall', GAINS.hall);
  if (ambience) await addLoop('murmur', GAINS.murmur + musicLevel * GAINS.murmurPerLevel);

  for (let slot = slotAt(fromS); boarding && slot <= slotAt(toS); slot++) {
    const call = await getCall(slot);
    if (!call) continue;
    await yieldToEventLoop();
    const at = sampleAt(slot * SLOT_S + VOICE_AFTER_S);
    mixIn(mix, await readPart('boarding-chime'), { at: sampleAt(slot * SLOT_S) });
    if (at < length) mixIn(mix, await call.voice(), { at, step: WAVE.rateHz / STREAM_RATE_HZ });
  }

  if (metro && listeningPlace !== 'airport') {
    const tune = await readPart(ARRIVAL_TUNES[airport]);
    await yieldToEventLoop();
    const everyS = ARRIVAL_INTERVAL_S[listeningPlace.startsWith('apm:') ? 'apm' : 'metro'];
    const offsetS = Math.floor(seededRandom(seedOf(listeningPlace), 0) * everyS);
    const latestS = Math.floor((toS - offsetS) / everyS) * everyS + offsetS;
    for (const atS of [latestS - everyS, latestS]) mixIn(mix, tune, { at: sampleAt(atS), gain: GAINS.tune });
  }
  await yieldToEventLoop();
  return mix;
}
