import {
  type AnnouncementSpec,
  airlineName,
  announcementChineseText,
} from '../../app/src/traffic/boarding/announcement-text';
import type { Language } from '../../data/sounds/made-sounds';
import { englishText } from '../world/responses/voice';

export const BOARDING_CALL_AIRPORTS = ['RCTP', 'RCSS', 'RCKH'] as const;

export type Word = { language: Language; text: string };

const NUMERALS = '零一二三四五六七八九';
const LETTERS = [...'ABCDEFGHIJKLMNOPQRSTUVWXYZ'];
const PHRASES = {
  zh: '最後登機廣播 搭乘 航空 公司 班機 原訂 延至 點 分 往 旅客 請由 請立刻由 請至 第 號門 內 候機室 登機 十'.split(
    ' ',
  ),
  en: 'This is the final boarding call for|Now boarding|flight|to|delayed from|Please proceed to|gate|the waiting area'.split(
    '|',
  ),
};
const PAUSES_S = { word: 0.05, comma: 0.25, stop: 0.5 };

const inLanguage = (language: Language, texts: readonly string[]): Word[] => texts.map((text) => ({ language, text }));

/**
 * All words in boarding calls, except the names of airlines and places. Letters are spoken in English, also in Chinese
 * sentences.
 */
export const COMMON_WORDS: readonly Word[] = [
  ...inLanguage('zh', [...PHRASES.zh, ...NUMERALS]),
  ...inLanguage('en', [...PHRASES.en, ...'0123456789', ...LETTERS]),
];

/** Returns the words of a call that are names: the airline and the destination, each in Chinese and English. */
export function airlineAndDestinationWords(announcement: AnnouncementSpec): Word[][] {
  const inBothLanguages = (chinese: string, english = '') => [
    ...inLanguage('zh', [chinese]),
    ...inLanguage('en', [english]),
  ];
  return [
    inBothLanguages(airlineName(announcement).replace(/航空(?:公司)?$/, ''), announcement.airline_en),
    inBothLanguages(announcement.destination, announcement.destination_en),
  ];
}

// Two digits before 號 (gate), 點 (hour) or 分 (minute). A letter can stand between, as in "10A號".
const TWO_DIGITS_WITH_UNIT = /(?<!\d)[1-9]\d(?=[A-Z]? ?[號點分])/g;

/** Returns a number from 10 to 99 in Chinese numerals, such as 十五 for 15 and 二十三 for 23. */
function twoDigitChineseNumeral(number: number): string {
  const tens = Math.floor(number / 10);
  const ones = number % 10;
  return `${tens > 1 ? NUMERALS[tens] : ''}十${ones > 0 ? NUMERALS[ones] : ''}`;
}

/**
 * Replaces the digits of a Chinese sentence by Chinese numerals: 23 becomes 二十三 in gates and times, and 二三 in flight
 * numbers.
 */
const withChineseNumerals = (sentence: string): string =>
  sentence
    .replace(TWO_DIGITS_WITH_UNIT, (digits) => twoDigitChineseNumeral(Number(digits)))
    .replace(/\d/g, (digit) => NUMERALS[Number(digit)]);

function pauseFor(punctuation: string): number {
  if (/[。.]/.test(punctuation)) return PAUSES_S.stop;
  if (/[，,]/.test(punctuation)) return PAUSES_S.comma;
  return PAUSES_S.word;
}

/** A recorded word of a sentence, and the pause after it. */
type SpokenClip<Clip> = { clip: Clip; pauseS: number };

/** Finds the recorded words that together make a sentence. Returns undefined if a word has no recording. */
function findClipsForSentence<Clip extends Word>(
  sentence: string,
  clips: readonly Clip[],
): SpokenClip<Clip>[] | undefined {
  const longestFirst = clips.toSorted((left, right) => right.text.length - left.text.length);
  const spokenClips: SpokenClip<Clip>[] = [];
  let remainingText = sentence.trim();
  while (remainingText) {
    const clip = longestFirst.find(({ text }) => startsWithWord(remainingText, text));
    if (!clip) return undefined;
    const textAfterClip = remainingText.slice(clip.text.length);
    const [punctuation] = /^[\s，,。.-]*/.exec(textAfterClip)!;
    spokenClips.push({ clip, pauseS: pauseFor(punctuation) });
    remainingText = textAfterClip.slice(punctuation.length);
  }
  return spokenClips;
}

/** Whether a text starts with a whole word: "town" does not start with the word "to". */
const startsWithWord = (text: string, word: string): boolean =>
  text.startsWith(word) && !/^[a-z]/.test(text.slice(word.length));

/**
 * Finds the recorded words that make the Chinese and the English sentence of a boarding call. Returns undefined if a
 * word has no recording.
 */
export function findClipsForCall<Clip extends Word>(
  announcement: AnnouncementSpec,
  clips: readonly Clip[],
): SpokenClip<Clip>[] | undefined {
  const chineseText = announcementChineseText(announcement);
  if (!chineseText || !announcement.airline_en || !announcement.destination_en) return undefined;
  const isLetter = ({ text }: Clip) => LETTERS.includes(text);
  const clipsFor = (language: Language) => clips.filter((clip) => clip.language === language || isLetter(clip));
  const chineseClips = findClipsForSentence(withChineseNumerals(chineseText), clipsFor('zh'));
  const englishClips = findClipsForSentence(englishText(announcement), clipsFor('en'));
  return chineseClips && englishClips ? [...chineseClips, ...englishClips] : undefined;
}
