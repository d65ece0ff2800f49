import type { ApmClip } from '../../../app/src/transit/people-mover/announcement-clips';
import { CHINESE, ENGLISH, speak } from '../../../host/speech/synthesiser';
import { mixIn } from './samples';
import { decodeAndTrimSpeech } from './spoken-samples';
import { RATE_HZ, synthesise } from './synthesiser';

const CHIME = {
  lengthS: 1.5,
  notes: [
    { atS: 0.02, hz: 880, decayS: 0.7, gain: 0.22 },
    { atS: 0.34, hz: 698.46, decayS: 0.9, gain: 0.22 },
  ],
};
const SPEECH_BEGINS_S = 1.1;
const PAUSE_S = 0.5; // between the two languages, and after the second one
const SPEED_LIMITS = { min: 0.8, max: 1.5 };
const MAX_TRIES = 6;

/**
 * Makes an announcement of the people mover: a chime, then the text in Chinese and in English. The speech is
 * synthesised again at other speeds until its length fits the clip.
 */
export async function makeAnnouncement(clip: ApmClip, log: (line: string) => void): Promise<Float32Array> {
  const availableS = clip.lengthS - SPEECH_BEGINS_S - 2 * PAUSE_S;
  let speed = 1;
  for (let attempt = 0; attempt < MAX_TRIES; attempt++) {
    const chinese = await speak(clip.chinese, {
      ...CHINESE,
      wordsPerMinute: Math.round(CHINESE.wordsPerMinute * speed),
    });
    const english = await speak(clip.english, {
      ...ENGLISH,
      wordsPerMinute: Math.round(ENGLISH.wordsPerMinute * speed),
    });
    // The synthesiser puts parentheses around words that it pronounces in another language.
    if (chinese.phonemes.includes('('))
      throw new Error(`"${clip.chinese}" is not spoken as Chinese: ${chinese.phonemes}`);
    const chineseSamples = decodeAndTrimSpeech(chinese.wave, RATE_HZ);
    const englishSamples = decodeAndTrimSpeech(english.wave, RATE_HZ);
    const filledShare = (chineseSamples.length + englishSamples.length) / RATE_HZ / availableS;
    if (filledShare <= 1 && (filledShare > 0.9 || speed === SPEED_LIMITS.min)) {
      log(`${clip.id}: ${chinese.phonemes.replace(/\s+/g, ' ')}`);
      const samples = new Float32Array(Math.round(clip.lengthS * RATE_HZ));
      mixIn(samples, synthesise(CHIME), { at: 0 });
      mixIn(samples, chineseSamples, { at: Math.round(SPEECH_BEGINS_S * RATE_HZ) });
      mixIn(samples, englishSamples, { at: samples.length - PAUSE_S * RATE_HZ - englishSamples.length });
      return samples;
    }
    speed = Math.min(Math.max(speed * filledShare * 1.03, SPEED_LIMITS.min), SPEED_LIMITS.max);
  }
  throw new Error(`The announcement ${clip.id} cannot be fitted into ${clip.lengthS} s`);
}
