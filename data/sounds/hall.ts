import { STREAM_RATE_HZ } from './stream-parts';

/**
 * Creates noise between two frequencies that can be played in a loop. In each loop, its volume rises and falls
 * `swellCount` times.
 */
function createNoiseLoop({
  lengthS,
  lowHz,
  highHz,
  swellCount,
}: Record<'lengthS' | 'lowHz' | 'highHz' | 'swellCount', number>) {
  const samples = new Float32Array(lengthS * STREAM_RATE_HZ);
  const [lowerCutoffFactor, upperCutoffFactor] = [lowHz, highHz].map(
    (hz) => 1 - Math.exp((-2 * Math.PI * hz) / STREAM_RATE_HZ),
  );
  let [filteredOnce, filteredTwice, lowFrequencies] = [0, 0, 0];
  const seed = lengthS; // any number will do
  function fillWithFilteredNoise(): void {
    const nextNoise = createWhiteNoise(seed);
    for (let i = 0; i < samples.length; i++) {
      filteredOnce += upperCutoffFactor * (nextNoise() - filteredOnce);
      filteredTwice += upperCutoffFactor * (filteredOnce - filteredTwice);
      lowFrequencies += lowerCutoffFactor * (filteredTwice - lowFrequencies);
      const volume = 1 + 0.2 * Math.sin((2 * Math.PI * swellCount * i) / samples.length);
      samples[i] = (filteredTwice - lowFrequencies) * volume;
    }
  }
  // The filters remember earlier samples. In the second run, they start as the first run left them at the loop's end,
  // so the loop's start continues its end without a click.
  fillWithFilteredNoise();
  fillWithFilteredNoise();
  return samples;
}

/** Returns a function for random numbers from -1 to 1. The same seed always gives the same numbers. */
function createWhiteNoise(seed: number): () => number {
  let randomInteger = seed;
  return () => {
    randomInteger = (Math.imul(randomInteger, 1_664_525) + 1_013_904_223) | 0;
    return randomInteger / 2 ** 31;
  };
}

/** Creates the background tone of a large hall. */
export const createHallTone = () => createNoiseLoop({ lengthS: 11, lowHz: 60, highHz: 420, swellCount: 1 });
/** Creates the sound of distant voices. */
export const createHallMurmur = () => createNoiseLoop({ lengthS: 13, lowHz: 300, highHz: 900, swellCount: 7 });
