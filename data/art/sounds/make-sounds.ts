/*
 * Renders the cabin, rail and people mover sounds and writes them as MP3 files. All pass through
 * `encodeMp3`, which gives them a common loudness.
 */
import { Mp3Encoder } from '@breezystack/lamejs';
import { apmClips } from '../../../app/src/transit/people-mover/announcement-clips';
import { writeStatic } from '../files';
import { makeAnnouncement } from './announcements';
import { cabinSounds } from './cabin-sounds';
import { railSounds } from './rail-sounds';
import { normaliseLoudness, toPcm } from './samples';
import { RATE_HZ, synthesise } from './synthesiser';

const BITRATE_KBPS = 96;

export async function makeSounds(log: (line: string) => void): Promise<void> {
  function write(path: string, samples: Float32Array): void {
    const bytes = encodeMp3(samples);
    writeStatic(path, bytes);
    log(`${path}: ${Math.round(bytes.length / 1000)} kB`);
  }
  for (const sound of [...cabinSounds, ...railSounds]) write(sound.path, synthesise(sound));
  // Clips are made one after another, and one that cannot be fitted throws and ends the run.
  for (const clip of apmClips) write(`audio/apm/${clip.id}.mp3`, await makeAnnouncement(clip, log));
}

export function encodeMp3(samples: Float32Array): Buffer {
  const encoder = new Mp3Encoder(1, RATE_HZ, BITRATE_KBPS);
  // Loudness is set before `toPcm`, which clamps at ±1, so high peaks are scaled down instead of
  // clipped.
  const pcm = toPcm(normaliseLoudness(samples, RATE_HZ));
  return Buffer.concat([encoder.encodeBuffer(pcm), encoder.flush()].map((part) => Buffer.from(part)));
}
