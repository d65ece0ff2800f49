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
import { type BoardingCall, TIME_SLOT_S, timeSlotAt, VOICE_DELAY_S } from './calls';

/**
 * How loud each sound is in the mix. The recordings themselves all have the same loudness. Boarding calls are not
 * listed, because they are played at full volume.
 */
const GAINS = { hall: 0.06, murmur: 0.05, murmurPerLevel: 0.04, tune: 0.8 };
/** Time between two trains at a station, by the kind of railway. */
const ARRIVAL_INTERVAL_S = { metro: 120, peopleMover: 90 };

/** A part of the live sound. `firstSample` is the number of its first sample, counted from 1970. */
export type SampleRange = { firstSample: number; length: number };

const readPart = memoize((name: StreamPart) =>
  readFile(join(REPOSITORY, HOST_FILES, streamPartPath(name))).then(readPcm),
);

/**
 * Returns a part of the live sound at a place. Every sound has a fixed time, so that parts which are mixed separately
 * fit together.
 */
export async function mixStream(
  { airport, listeningPlace, musicLevel, boarding, metro, ambience }: StreamChoice,
  { firstSample, length }: SampleRange,
  getBoardingCall: (timeSlot: number) => Promise<BoardingCall | undefined>,
): Promise<Float32Array> {
  const mix = new Float32Array(length);
  const startS = firstSample / STREAM_RATE_HZ;
  const endS = (firstSample + length) / STREAM_RATE_HZ;
  const sampleIndexAt = (seconds: number) => Math.round(seconds * STREAM_RATE_HZ) - firstSample;

  async function addLoop(name: StreamPart, gain: number): Promise<void> {
    const loop = await readPart(name);
    let loopIndex = firstSample % loop.length;
    for (let i = 0; i < length; i++) {
      mix[i] += gain * loop[loopIndex];
      loopIndex++;
      if (loopIndex === loop.length) loopIndex = 0;
    }
    await yieldToEventLoop();
  }

  async function addBoardingCalls(): Promise<void> {
    for (let timeSlot = timeSlotAt(startS); timeSlot <= timeSlotAt(endS); timeSlot++) {
      const call = await getBoardingCall(timeSlot);
      if (!call) continue;
      await yieldToEventLoop();
      const chimeStart = sampleIndexAt(timeSlot * TIME_SLOT_S);
      const voiceStart = sampleIndexAt(timeSlot * TIME_SLOT_S + VOICE_DELAY_S);
      mixIn(mix, await readPart('boarding-chime'), { at: chimeStart });
      if (voiceStart >= length) continue; // do not create the voice before it is needed
      mixIn(mix, await call.voiceSamples(), { at: voiceStart, step: WAVE.rateHz / STREAM_RATE_HZ });
    }
  }

  async function addArrivalTunes(): Promise<void> {
    const tune = await readPart(ARRIVAL_TUNES[airport]);
    await yieldToEventLoop();
    const isPeopleMover = listeningPlace.startsWith('apm:');
    const intervalS = isPeopleMover ? ARRIVAL_INTERVAL_S.peopleMover : ARRIVAL_INTERVAL_S.metro;
    // each station has an offset of its own, because trains do not arrive at all stations at the same time
    const offsetS = Math.floor(seededRandom(seedOf(listeningPlace), 0) * intervalS);
    const latestArrivalS = offsetS + Math.floor((endS - offsetS) / intervalS) * intervalS;
    const previousArrivalS = latestArrivalS - intervalS; // the tune of the previous train may still be playing
    for (const arrivalS of [previousArrivalS, latestArrivalS]) {
      mixIn(mix, tune, { at: sampleIndexAt(arrivalS), gain: GAINS.tune });
    }
  }

  await addLoop('hall', GAINS.hall);
  if (ambience) await addLoop('murmur', GAINS.murmur + musicLevel * GAINS.murmurPerLevel);
  if (boarding) await addBoardingCalls();
  if (metro && listeningPlace !== 'airport') await addArrivalTunes();
  await yieldToEventLoop();
  return mix;
}
