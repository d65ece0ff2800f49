import { WAVE } from '../../../host/speech/synthesiser';
import { fromPcm, resample } from './samples';

const SILENCE = 0.004;

/** Converts the synthesiser's output to another sample rate, and removes the silence at both ends. */
export function trimSpeech(wave: Buffer, rateHz: number): Float32Array {
  const samples = resample(fromPcm(wave.subarray(WAVE.headerBytes)), WAVE.rateHz, rateHz);
  const isAudible = (sample: number) => Math.abs(sample) > SILENCE;
  return samples.subarray(samples.findIndex(isAudible), samples.findLastIndex(isAudible) + 1);
}
