/**
 * Functions for sound samples between −1 and 1. They use plain loops for speed, because the host runs them while it
 * also responds to requests.
 */

const LOUDNESS_DB = -20; // loudness of the loudest 400 ms, which is the same for all sounds
const LOUDNESS_WINDOW_S = 0.4;
const PEAK = 0.89; // maximum amplitude, −1 dB
const FULL_SCALE = 32_767;

/**
 * Returns the loudness and the highest amplitude. The loudness is the root mean square of the loudest 400 ms, or of the
 * whole sound if it is shorter.
 */
export function measureLoudness(samples: Float32Array, rateHz: number): { loudness: number; peak: number } {
  const window = Math.min(Math.round(LOUDNESS_WINDOW_S * rateHz), samples.length);
  let power = 0;
  let maxPower = 0;
  let peak = 0;
  for (let i = 0; i < samples.length; i++) {
    const sampleBeforeWindow = i >= window ? samples[i - window] : 0;
    power += samples[i] * samples[i] - sampleBeforeWindow * sampleBeforeWindow;
    if (power > maxPower) maxPower = power;
    if (Math.abs(samples[i]) > peak) peak = Math.abs(samples[i]);
  }
  return { loudness: Math.sqrt(maxPower / window), peak };
}

/** Scales a sound to the common loudness, or less if its peaks would be clipped. */
export function normaliseLoudness(samples: Float32Array, rateHz: number): Float32Array {
  const { loudness, peak } = measureLoudness(samples, rateHz);
  const gain = Math.min(10 ** (LOUDNESS_DB / 20) / loudness, PEAK / peak);
  const levelled = new Float32Array(samples.length);
  for (let i = 0; i < samples.length; i++) levelled[i] = samples[i] * gain;
  return levelled;
}

export type MixOptions = { at: number; step?: number; gain?: number };

/**
 * Adds a sound to a mix, starting at the mix's sample `at`, which may lie before its beginning. `step` is the sound's
 * sample rate divided by that of the mix.
 */
export function mixIn(mix: Float32Array, sound: Float32Array, { at, step = 1, gain = 1 }: MixOptions): void {
  const end = Math.min(mix.length, at + Math.floor((sound.length - 1) / step));
  for (let i = Math.max(0, at); i < end; i++) {
    const position = (i - at) * step;
    const before = Math.floor(position);
    mix[i] += gain * (sound[before] + (sound[before + 1] - sound[before]) * (position - before));
  }
}

export function resample(samples: Float32Array, fromHz: number, toHz: number): Float32Array {
  const resampled = new Float32Array(Math.floor((samples.length * toHz) / fromHz));
  mixIn(resampled, samples, { at: 0, step: fromHz / toHz });
  return resampled;
}

export function toPcm(samples: Float32Array): Int16Array<ArrayBuffer> {
  const pcm = new Int16Array(samples.length);
  for (let i = 0; i < samples.length; i++) pcm[i] = Math.round(Math.max(-1, Math.min(1, samples[i])) * FULL_SCALE);
  return pcm;
}

/** Converts 16-bit little-endian samples to numbers between −1 and 1. */
export function fromPcm(bytes: Uint8Array): Float32Array {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  const samples = new Float32Array(bytes.length >> 1);
  for (let i = 0; i < samples.length; i++) samples[i] = view.getInt16(2 * i, true) / FULL_SCALE;
  return samples;
}
