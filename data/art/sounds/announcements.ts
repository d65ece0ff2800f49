import type { ApmClip } from '../../../app/src/transit/people-mover/announcement-clips';
import { CHINESE, ENGLISH, speak } from '../../../host/speech/synthesiser';
import { mixIn } from './samples';
import { spokenSamples } from './spoken-samples';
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
    const [first, second] = [spokenSamples(chinese.wave, RATE_HZ), spokenSamples(english.wave, RATE_HZ)];
    const share = (first.length + second.length) / RATE_HZ / roomS;
    if (share <= 1 && (share > 0.9 || pace === PACES.slowest)) {
      log(`${clip.id}: ${chinese.phonemes.replace(/\s+/g, ' ')}`);
      const samples = new Float32Array(Math.round(clip.lengthS * RATE_HZ));
      mixIn(samples, synthesise(CHIME), { at: 0 });
      mixIn(samples, first, { at: Math.round(SPEECH_BEGINS_S * RATE_HZ) });
      mixIn(samples, second, { at: samples.length - PAUSE_S * RATE_HZ - second.length });
      return samples;
    }
    pace = Math.min(Math.max(pace * share * 1.03, PACES.slowest), PACES.fastest);
  }
  throw new Error(`The announcement ${clip.id} cannot be fitted into ${clip.lengthS} s`);
}
