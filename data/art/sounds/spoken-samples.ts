import { WAVE } from '../../../host/speech/synthesiser';
import { fromPcm, resample } from './samples';

const SILENCE = 0.004;

/** What the synthesiser has spoken, at another rate and without the silence at both ends. */
export function spokenSamples(wave: Buffer, rateHz: number): Float32Array {
  const samples = resample(fromPcm(wave.subarray(WAVE.headerBytes)), WAVE.rateHz, rateHz);
  const isHeard = (sample: number) => Math.abs(sample) > SILENCE;
  return samples.subarray(samples.findIndex(isHeard), samples.findLastIndex(isHeard) + 1);
}
