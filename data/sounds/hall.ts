import { STREAM_RATE_HZ } from './stream-parts';

/**
 * Creates noise between two frequencies that can be played in a loop. In each loop, its volume rises and falls `swells`
 * times.
 */
function createNoiseLoop({
  lengthS,
  lowHz,
  highHz,
  swells,
}: Record<'lengthS' | 'lowHz' | 'highHz' | 'swells', number>) {
  const samples = new Float32Array(lengthS * STREAM_RATE_HZ);
  const [lowFactor, highFactor] = [lowHz, highHz].map((hz) => 1 - Math.exp((-2 * Math.PI * hz) / STREAM_RATE_HZ));
  let [filteredOnce, filteredTwice, lowFrequencies] = [0, 0, 0];
  // Runs twice, because the filters must start the loop in the state in which they end it.
  for (let pass = 0; pass < 2; pass++) {
    let randomInteger = lengthS;
    for (let i = 0; i < samples.length; i++) {
      randomInteger = (Math.imul(randomInteger, 1_664_525) + 1_013_904_223) | 0;
      const noise = randomInteger / 2 ** 31;
      filteredOnce += highFactor * (noise - filteredOnce);
      filteredTwice += highFactor * (filteredOnce - filteredTwice);
      lowFrequencies += lowFactor * (filteredTwice - lowFrequencies);
      const volume = 1 + 0.2 * Math.sin((2 * Math.PI * swells * i) / samples.length);
      samples[i] = (filteredTwice - lowFrequencies) * volume;
    }
  }
  return samples;
}

/** Creates the background tone of a large hall. */
export const createHallTone = () => createNoiseLoop({ lengthS: 11, lowHz: 60, highHz: 420, swells: 1 });
/** Creates the sound of distant voices. */
export const createHallMurmur = () => createNoiseLoop({ lengthS: 13, lowHz: 300, highHz: 900, swells: 7 });
