import type { ApmClip } from '../../../app/src/transit/people-mover/announcement-clips';
import { CHINESE, ENGLISH, speak } from '../../../host/speech/synthesiser';
import { RATE_HZ, synthesise } from './synthesiser';

const CHIME = {
  lengthS: 1.5,
  notes: [
    { atS: 0.02, hz: 880, decayS: 0.7, gain: 0.22 },
    { atS: 0.34, hz: 698.46, decayS: 0.9, gain: 0.22 },
  ],
};
const SPEECH_BEGINS_S = 1.1;
const PAUSE_S = 0.5; // between the languages, and as much again at the end
const PACES = { slowest: 0.8, fastest: 1.5 };
const TRIES = 6;
const WAVE = { headerBytes: 44, rateHz: 22_050 };
const SILENCE = 0.004;

/** A chime, then Chinese, then English, spoken as fast as it takes to fill the clip's length. */
export async function announce(clip: ApmClip, log: (line: string) => void): Promise<Float32Array> {
  const roomS = clip.lengthS - SPEECH_BEGINS_S - 2 * PAUSE_S;
  let pace = 1;
  for (let tried = 0; tried < TRIES; tried++) {
    const [chinese, english] = [
      await speak(clip.chinese, { ...CHINESE, wordsPerMinute: Math.round(CHINESE.wordsPerMinute * pace) }),
      await speak(clip.english, { ...ENGLISH, wordsPerMinute: Math.round(ENGLISH.wordsPerMinute * pace) }),
    ];
    // The synthesiser marks where it falls back on another language.
    if (chinese.phonemes.includes('('))
      throw new Error(`"${clip.chinese}" is not spoken as Chinese: ${chinese.phonemes}`);
    const [first, second] = [samplesOf(chinese.wave), samplesOf(english.wave)];
    const share = (first.length + second.length) / RATE_HZ / roomS;
    if (share <= 1 && (share > 0.9 || pace === PACES.slowest)) {
      log(`${clip.id}: ${chinese.phonemes.replace(/\s+/g, ' ')}`);
      const samples = new Float32Array(Math.round(clip.lengthS * RATE_HZ));
      mixIn(samples, synthesise(CHIME), 0);
      mixIn(samples, first, SPEECH_BEGINS_S);
      mixIn(samples, second, clip.lengthS - PAUSE_S - second.length / RATE_HZ);
      return samples;
    }
    pace = Math.min(Math.max(pace * share * 1.03, PACES.slowest), PACES.fastest);
  }
  throw new Error(`The announcement ${clip.id} cannot be fitted into ${clip.lengthS} s`);
}

function mixIn(samples: Float32Array, part: Float32Array, atS: number): void {
  const start = Math.round(atS * RATE_HZ);
  for (let index = 0; index < part.length; index++) samples[start + index] += part[index];
}

/** At our rate, and without the silence at both ends. */
function samplesOf(wave: Buffer): Float32Array {
  const count = (wave.length - WAVE.headerBytes) >> 1;
  const spokenAt = (index: number) => wave.readInt16LE(WAVE.headerBytes + 2 * Math.min(index, count - 1)) / 32_768;
  const samples = Float32Array.from({ length: (count * RATE_HZ) / WAVE.rateHz }, (_, index) => {
    const place = (index * WAVE.rateHz) / RATE_HZ;
    return spokenAt(Math.floor(place)) * (1 - (place % 1)) + spokenAt(Math.ceil(place)) * (place % 1);
  });
  const isHeard = (sample: number) => Math.abs(sample) > SILENCE;
  return samples.subarray(samples.findIndex(isHeard), samples.findLastIndex(isHeard) + 1);
}
