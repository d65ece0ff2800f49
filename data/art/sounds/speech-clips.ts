import { SPEECH_FORMAT, writeSpeechWav } from '../../../app/src/audio/speech/wav';
import { buildAnnouncement, isAnnouncementEligible } from '../../../app/src/traffic/boarding/announcement-text';
import {
  airlineAndDestinationWords,
  BOARDING_CALL_AIRPORTS,
  COMMON_WORDS,
  type Word,
} from '../../../host/sound/call-words';
import { CHINESE, ENGLISH, speak } from '../../../host/speech/synthesiser';
import { boardRowsAt } from '../../../host/world/responses/board';
import { midnightOf, nextDate } from '../../../host/world/taipei';
import { SPEECH_FOLDER } from '../../sounds/made-sounds';
import { normaliseLoudness, toPcm } from './samples';
import { sha256, writeSoundFolder } from './sound-folder';
import { decodeAndTrimSpeech } from './spoken-samples';

const MAX_BYTES = 4_900_000;
const SAMPLE_DATE = '2026-12-30'; // an ordinary Wednesday, whose flights show which names are the most frequent
/** Makes the speech faster, because the synthesiser speaks single words more slowly than sentences. */
const SPEED_FACTOR = 1.25;
const VOICES = { zh: CHINESE, en: ENGLISH };

/**
 * Makes the words from which devices assemble boarding announcements: first the words that every announcement needs,
 * then names of airlines and destinations, until the total reaches `MAX_BYTES`.
 */
export async function makeSpeechClips(log: (line: string) => void): Promise<void> {
  const clips = new Map<string, Awaited<ReturnType<typeof recordWord>>>();
  let bytes = 0;
  for (const words of [COMMON_WORDS, ...listNamesByFrequency()]) {
    const recorded = await Promise.all(words.filter((word) => !clips.has(idOf(word))).map(recordWord));
    const addedBytes = recorded.reduce((sum, clip) => sum + clip.bytes.length, 0);
    if (bytes + addedBytes > MAX_BYTES) break;
    bytes += addedBytes;
    for (const clip of recorded) clips.set(clip.id, clip);
  }
  writeSoundFolder(SPEECH_FOLDER, 'wav', [...clips.values()]);
  log(`speech: ${clips.size} clips, ${(bytes / 1e6).toFixed(2)} MB`);
}

const idOf = ({ language, text }: Word) => `${language}-${sha256(text).slice(0, 8)}`;

async function recordWord(word: Word) {
  const voice = VOICES[word.language];
  const { wave } = await speak(word.text, {
    ...voice,
    wordsPerMinute: Math.round(voice.wordsPerMinute * SPEED_FACTOR),
  });
  const pcm = toPcm(normaliseLoudness(decodeAndTrimSpeech(wave, SPEECH_FORMAT.sampleRate), SPEECH_FORMAT.sampleRate));
  return { id: idOf(word), ...word, frames: pcm.length, bytes: writeSpeechWav(new Uint8Array(pcm.buffer)) };
}

/** The name of an airline or a destination, in each language. */
type SpokenName = Word[];

/** Returns the names of airlines and destinations in both languages, the most frequent first. */
function listNamesByFrequency(): SpokenName[] {
  const namesByKey = new Map<string, { words: SpokenName; count: number }>();
  const rows = BOARDING_CALL_AIRPORTS.flatMap((icao) =>
    boardRowsAt(icao, SAMPLE_DATE, midnightOf(nextDate(SAMPLE_DATE))),
  );
  for (const row of rows) {
    if (row.kind !== 'departure' || !isAnnouncementEligible(row)) continue;
    for (const words of airlineAndDestinationWords(buildAnnouncement(row).spec)) {
      const key = words.map(idOf).join();
      namesByKey.set(key, { words, count: (namesByKey.get(key)?.count ?? 0) + 1 });
    }
  }
  return [...namesByKey.values()].sort((left, right) => right.count - left.count).map(({ words }) => words);
}
