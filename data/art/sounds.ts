/*
 * Synthesises two short sounds from lists of notes and writes them as MP3 files. Each sound goes
 * through `synthesise`, `level` and `encode` in that order. Levelling has to follow the echoes,
 * since it measures the final peaks, and precede the encoding, which does not clamp samples to the
 * 16-bit range.
 */
import { Mp3Encoder } from '@breezystack/lamejs';
import { writeStatic } from './files';

const RATE_HZ = 44_100;
const BITRATE_KBPS = 96;

/** One struck bar: a tone whose overtones die away first. */
type Note = { atS: number; hz: number; decayS: number; gain: number };
type Sound = { path: string; lengthS: number; notes: readonly Note[] };

const sounds: readonly Sound[] = [
  {
    path: 'audio/airplane-beep.mp3', // the cabin's "fasten seat belts"
    lengthS: 2.6,
    notes: [
      { atS: 0.02, hz: 587.33, decayS: 0.9, gain: 1 },
      { atS: 0.5, hz: 440, decayS: 1.2, gain: 0.9 },
    ],
  },
  {
    path: 'audio/boarding-chime.mp3',
    lengthS: 3.8,
    notes: [
      { atS: 0.02, hz: 523.25, decayS: 1.1, gain: 0.9 },
      { atS: 0.42, hz: 659.26, decayS: 1.1, gain: 0.9 },
      { atS: 0.82, hz: 783.99, decayS: 1.2, gain: 0.9 },
      { atS: 1.22, hz: 1046.5, decayS: 1.8, gain: 1 },
    ],
  },
];

// Ratio to the tone, share of its loudness, share of its decay: a soft metal bar.
const OVERTONES = [
  [1, 1, 1],
  [2, 0.22, 0.6],
  [3.01, 0.1, 0.35],
  [4.1, 0.05, 0.2],
] as const;
const ATTACK_S = 0.006;

const ECHO = [
  [0.043, 0.16],
  [0.071, 0.12],
  [0.113, 0.08],
  [0.167, 0.05],
] as const; // delay in seconds, share: a small cabin

const LOUDNESS_DB = -20; // of the loudest 400 ms, the same for every sound
const PEAK = 0.89; // −1 dB

export async function makeSounds(log: (line: string) => void): Promise<void> {
  for (const sound of sounds) {
    const bytes = encode(level(synthesise(sound)));
    writeStatic(sound.path, bytes);
    log(`${sound.path}: ${Math.round(bytes.length / 1000)} kB`);
  }
}

function synthesise({ lengthS, notes }: Sound): Float32Array {
  const dry = new Float32Array(Math.ceil(lengthS * RATE_HZ));
  for (const { atS, hz, decayS, gain } of notes) {
    for (let i = Math.round(atS * RATE_HZ); i < dry.length; i++) {
      const t = i / RATE_HZ - atS;
      // Ramps up over 6 ms, because a sudden start would click.
      const attack = Math.min(1, t / ATTACK_S);
      for (const [ratio, share, decay] of OVERTONES) {
        // The base tone falls to e^-4, about 2%, after `decayS`. The second row of `OVERTONES`
        // gets there after 0.6 of that time.
        const fade = Math.exp((-4 * t) / (decayS * decay));
        dry[i]! += gain * share * attack * fade * Math.sin(2 * Math.PI * hz * ratio * t);
      }
    }
  }
  // Echoes are read from `dry` and added to a copy, so they produce no echoes of their own.
  const out = dry.slice();
  for (const [delayS, share] of ECHO) {
    const delay = Math.round(delayS * RATE_HZ);
    for (let i = delay; i < out.length; i++) out[i]! += share * dry[i - delay]!;
  }
  // The last 0.25 s fade out linearly, so that a tone still ringing is not cut off with a click.
  const fadeFrom = out.length - 0.25 * RATE_HZ;
  for (let i = Math.ceil(fadeFrom); i < out.length; i++) out[i]! *= (out.length - i) / (out.length - fadeFrom);
  return out;
}

/** Brings the loudest moment to the common loudness, as long as no peak is cut. */
function level(samples: Float32Array): Float32Array {
  const window = Math.round(0.4 * RATE_HZ);
  let loudest = 0;
  // Windows overlap by three quarters. A sound shorter than 0.4 s has none, and its peak alone
  // then sets the gain.
  for (let start = 0; start + window <= samples.length; start += window / 4) {
    let power = 0;
    for (let i = Math.round(start); i < start + window; i++) power += samples[i]! ** 2;
    loudest = Math.max(loudest, Math.sqrt(power / window));
  }
  const peak = samples.reduce((most, sample) => Math.max(most, Math.abs(sample)), 0);
  // −20 dB is an amplitude of 0.1. With a loudness of 0.05 and a peak of 0.6, the gains are 2 and
  // 1.48; the smaller one wins, and the sound stays quieter.
  const gain = Math.min(10 ** (LOUDNESS_DB / 20) / loudest, PEAK / peak);
  return samples.map((sample) => sample * gain);
}

function encode(samples: Float32Array): Buffer {
  const encoder = new Mp3Encoder(1, RATE_HZ, BITRATE_KBPS);
  const whole = Int16Array.from(samples, (sample) => Math.round(sample * 32_767));
  // `flush` returns what the encoder still holds, so it must run last.
  return Buffer.concat([encoder.encodeBuffer(whole), encoder.flush()].map((part) => Buffer.from(part)));
}
