export const RATE_HZ = 44_100;

/**
 * A tone like that of a struck metal bar, whose overtones fade before the tone itself. With `holdS` it is a buzzer that
 * sounds for that time.
 */
export type Note = { atS: number; hz: number; decayS: number; gain: number; holdS?: number };
export type Sound = { path: string; lengthS: number; notes: readonly Note[] };

// Overtones of a soft metal bar: frequency, loudness and decay time, each relative to the tone's own.
const OVERTONES = [
  [1, 1, 1],
  [2, 0.22, 0.6],
  [3.01, 0.1, 0.35],
  [4.1, 0.05, 0.2],
] as const;
// Overtones of an electronic buzzer, in the same columns: odd multiples of the tone's frequency, which fade as slowly
// as the tone itself.
const BUZZER_OVERTONES = [
  [1, 1, 1],
  [3, 0.3, 1],
  [5, 0.12, 1],
] as const;
const SILENT_AFTER_DECAYS = 5;
const ATTACK_S = 0.006;
const FADE_OUT_S = 0.25;

// Delay in seconds and share of the loudness of each echo, as in a small cabin.
const ECHOES = [
  [0.043, 0.16],
  [0.071, 0.12],
  [0.113, 0.08],
  [0.167, 0.05],
] as const;

export function synthesise({ lengthS, notes }: Pick<Sound, 'lengthS' | 'notes'>): Float32Array {
  const dry = new Float32Array(Math.ceil(lengthS * RATE_HZ));
  for (const note of notes) addNote(dry, note);
  const samples = addEchoes(dry);
  fadeOutEnd(samples);
  return samples;
}

function addNote(samples: Float32Array, { atS, hz, decayS, gain, holdS = 0 }: Note): void {
  const isBuzzer = holdS > 0;
  const overtones = isBuzzer ? BUZZER_OVERTONES : OVERTONES;
  const end = Math.min(samples.length, (atS + holdS + SILENT_AFTER_DECAYS * decayS) * RATE_HZ);
  for (let i = Math.round(atS * RATE_HZ); i < end; i++) {
    const t = i / RATE_HZ - atS;
    const attack = Math.min(1, t / ATTACK_S);
    for (const [ratio, share, decay] of overtones) {
      const fade = Math.exp((-4 * Math.max(t - holdS, 0)) / (decayS * decay));
      samples[i]! += gain * share * attack * fade * Math.sin(2 * Math.PI * hz * ratio * t);
    }
  }
}

function addEchoes(dry: Float32Array): Float32Array {
  const samples = dry.slice();
  for (const [delayS, share] of ECHOES) {
    const delay = Math.round(delayS * RATE_HZ);
    for (let i = delay; i < samples.length; i++) samples[i]! += share * dry[i - delay]!;
  }
  return samples;
}

function fadeOutEnd(samples: Float32Array): void {
  const fadeFrom = samples.length - FADE_OUT_S * RATE_HZ;
  for (let i = Math.ceil(fadeFrom); i < samples.length; i++)
    samples[i]! *= (samples.length - i) / (samples.length - fadeFrom);
}
