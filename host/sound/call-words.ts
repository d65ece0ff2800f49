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
export function airlineAndDestinationWords(spec: AnnouncementSpec): Word[][] {
  const inBothLanguages = (chinese: string, english = '') => [
    ...inLanguage('zh', [chinese]),
    ...inLanguage('en', [english]),
  ];
  return [
    inBothLanguages(airlineName(spec).replace(/航空(?:公司)?$/, ''), spec.airline_en),
    inBothLanguages(spec.destination, spec.destination_en),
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

/** Splits a sentence into recorded words. Returns undefined if a word has no recording. */
function splitSentence<Clip extends Word>(sentence: string, clips: readonly Clip[]): SpokenClip<Clip>[] | undefined {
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
 * Splits the Chinese and the English sentence of a boarding call into recorded words. Returns undefined if a word has
 * no recording.
 */
export function splitIntoClips<Clip extends Word>(
  spec: AnnouncementSpec,
  clips: readonly Clip[],
): SpokenClip<Clip>[] | undefined {
  const chinese = announcementChineseText(spec);
  if (!chinese || !spec.airline_en || !spec.destination_en) return undefined;
  const isLetter = ({ text }: Clip) => LETTERS.includes(text);
  const clipsFor = (language: Language) => clips.filter((clip) => clip.language === language || isLetter(clip));
  const chineseClips = splitSentence(withChineseNumerals(chinese), clipsFor('zh'));
  const englishClips = splitSentence(englishText(spec), clipsFor('en'));
  return chineseClips && englishClips ? [...chineseClips, ...englishClips] : undefined;
}
