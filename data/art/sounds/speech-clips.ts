import { SPEECH_FORMAT, writeSpeechWav } from '../../../app/src/audio/speech/wav';
import { buildAnnouncement, isAnnouncementEligible } from '../../../app/src/traffic/boarding/announcement-text';
import { CALLING_AIRPORTS, COMMON_WORDS, callNames, type Word } from '../../../host/sound/call-words';
import { CHINESE, ENGLISH, speak } from '../../../host/speech/synthesiser';
import { boardRowsAt } from '../../../host/world/responses/board';
import { midnightOf, nextDate } from '../../../host/world/taipei';
import { SPEECH_FOLDER } from '../../sounds/made-sounds';
import { level, toPcm } from './samples';
import { sha256, writeSoundFolder } from './sound-folder';
import { spokenSamples } from './spoken-samples';

const MAX_BYTES = 4_900_000;
const COUNTED_DATE = '2026-12-30'; // an ordinary Wednesday
/** A word alone is drawn out: at this pace it sounds as it does within a sentence. */
const PACE = 1.25;
const VOICES = { zh: CHINESE, en: ENGLISH };

/** The words from which a device joins boarding calls: those of every call, then names for as long as there is room. */
export async function makeSpeechClips(log: (line: string) => void): Promise<void> {
  const clips = new Map<string, Awaited<ReturnType<typeof record>>>();
  let bytes = 0;
  for (const words of [COMMON_WORDS, ...namesByFrequency()]) {
    const made = await Promise.all(words.filter((word) => !clips.has(idOf(word))).map(record));
    const more = made.reduce((sum, clip) => sum + clip.bytes.length, 0);
    if (bytes + more > MAX_BYTES) break;
    bytes += more;
    for (const clip of made) clips.set(clip.id, clip);
  }
  writeSoundFolder(SPEECH_FOLDER, 'wav', [...clips.values()]);
  log(`speech: ${clips.size} clips, ${(bytes / 1e6).toFixed(2)} MB`);
}

const idOf = ({ language, text }: Word) => `${language}-${sha256(text).slice(0, 8)}`;

async function record(word: Word) {
  const voice = VOICES[word.language];
  const { wave } = await speak(word.text, { ...voice, wordsPerMinute: Math.round(voice.wordsPerMinute * PACE) });
  const pcm = toPcm(level(spokenSamples(wave, SPEECH_FORMAT.sampleRate), SPEECH_FORMAT.sampleRate));
  return { id: idOf(word), ...word, frames: pcm.length, bytes: writeSpeechWav(new Uint8Array(pcm.buffer)) };
}

/** Airlines and destinations, each in both languages, the one with the most calls of a day first. */
function namesByFrequency(): Word[][] {
  const counted = new Map<string, { words: Word[]; calls: number }>();
  const rows = CALLING_AIRPORTS.flatMap((icao) => boardRowsAt(icao, COUNTED_DATE, midnightOf(nextDate(COUNTED_DATE))));
  for (const row of rows) {
    if (row.kind !== 'departure' || !isAnnouncementEligible(row)) continue;
    for (const words of callNames(buildAnnouncement(row).spec)) {
      const key = words.map(idOf).join();
      counted.set(key, { words, calls: (counted.get(key)?.calls ?? 0) + 1 });
    }
  }
  return [...counted.values()].sort((left, right) => right.calls - left.calls).map(({ words }) => words);
}
