import { Mp3Encoder } from '@breezystack/lamejs';
import { apmClips } from '../../../app/src/transit/people-mover/announcement-clips';
import { writeStatic } from '../files';
import { announce } from './announcements';
import { cabinSounds } from './cabin-sounds';
import { railSounds } from './rail-sounds';
import { RATE_HZ, synthesise } from './synthesiser';

const BITRATE_KBPS = 96;
const LOUDNESS_DB = -20; // of the loudest 400 ms, the same for every sound
const PEAK = 0.89; // −1 dB

export async function makeSounds(log: (line: string) => void): Promise<void> {
  function write(path: string, samples: Float32Array): void {
    const bytes = encode(level(samples));
    writeStatic(path, bytes);
    log(`${path}: ${Math.round(bytes.length / 1000)} kB`);
  }
  for (const sound of [...cabinSounds, ...railSounds]) write(sound.path, synthesise(sound));
  for (const clip of apmClips) write(`audio/apm/${clip.id}.mp3`, await announce(clip, log));
}

/** Brings the loudest moment to the common loudness, as long as no peak is cut. */
function level(samples: Float32Array): Float32Array {
  const window = Math.round(0.4 * RATE_HZ);
  let loudest = 0;
  for (let start = 0; start + window <= samples.length; start += window / 4) {
    let power = 0;
    for (let i = Math.round(start); i < start + window; i++) power += samples[i]! ** 2;
    loudest = Math.max(loudest, Math.sqrt(power / window));
  }
  const peak = samples.reduce((most, sample) => Math.max(most, Math.abs(sample)), 0);
  const gain = Math.min(10 ** (LOUDNESS_DB / 20) / loudest, PEAK / peak);
  return samples.map((sample) => sample * gain);
}

function encode(samples: Float32Array): Buffer {
  const encoder = new Mp3Encoder(1, RATE_HZ, BITRATE_KBPS);
  const whole = Int16Array.from(samples, (sample) => Math.round(sample * 32_767));
  return Buffer.concat([encoder.encodeBuffer(whole), encoder.flush()].map((part) => Buffer.from(part)));
}
