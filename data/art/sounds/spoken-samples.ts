import { WAVE } from '../../../host/speech/synthesiser';
import { fromPcm, resample } from './samples';

const SILENCE = 0.004;

/** Converts the synthesiser's output to another sample rate, and removes the silence at both ends. */
export function decodeAndTrimSpeech(wavFile: Buffer, targetRateHz: number): Float32Array {
  const samples = resample(fromPcm(wavFile.subarray(WAVE.headerBytes)), WAVE.rateHz, targetRateHz);
  const isAudible = (sample: number) => Math.abs(sample) > SILENCE;
  return samples.subarray(samples.findIndex(isAudible), samples.findLastIndex(isAudible) + 1);
}
