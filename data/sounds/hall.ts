import { STREAM_RATE_HZ } from './stream-parts';

/** Noise between two pitches that swells and sinks `swells` times, as a loop without a seam. */
function noiseLoop({ lengthS, lowHz, highHz, swells }: Record<'lengthS' | 'lowHz' | 'highHz' | 'swells', number>) {
  const samples = new Float32Array(lengthS * STREAM_RATE_HZ);
  const [slow, fast] = [lowHz, highHz].map((hz) => 1 - Math.exp((-2 * Math.PI * hz) / STREAM_RATE_HZ));
  let [once, twice, below] = [0, 0, 0];
  // The second round begins with the filters as the end of the loop leaves them.
  for (let round = 0; round < 2; round++) {
    for (let i = 0, seed = lengthS; i < samples.length; i++) {
      seed = (Math.imul(seed, 1_664_525) + 1_013_904_223) | 0;
      once += fast * (seed / 2 ** 31 - once);
      twice += fast * (once - twice);
      below += slow * (twice - below);
      samples[i] = (twice - below) * (1 + 0.2 * Math.sin((2 * Math.PI * swells * i) / samples.length));
    }
  }
  return samples;
}

/** The air of a large hall. */
export const hallTone = () => noiseLoop({ lengthS: 11, lowHz: 60, highHz: 420, swells: 1 });
/** People far away. */
export const hallMurmur = () => noiseLoop({ lengthS: 13, lowHz: 300, highHz: 900, swells: 7 });
