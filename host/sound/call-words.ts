import {
  type AnnouncementSpec,
  airlineName,
  announcementChineseText,
} from '../../app/src/traffic/boarding/announcement-text';
import type { Language } from '../../data/sounds/made-sounds';
import { englishText } from '../world/responses/voice';

export const CALLING_AIRPORTS = ['RCTP', 'RCSS', 'RCKH'] as const;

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

/**
 * Replaces the digits of a Chinese sentence by Chinese numerals: 23 becomes 二十三 in gates and times, and 二三 in flight
 * numbers.
 */
const withNumerals = (sentence: string): string =>
  sentence
    .replace(
      /(?<!\d)([1-9])(\d)(?=[A-Z]? ?[號點分])/g,
      (_, tens, ones) => `${tens > 1 ? tens : ''}十${ones > 0 ? ones : ''}`,
    )
    .replace(/\d/g, (digit) => NUMERALS[Number(digit)]);

function pauseFor(punctuation: string): number {
  if (/[。.]/.test(punctuation)) return PAUSES_S.stop;
  if (/[，,]/.test(punctuation)) return PAUSES_S.comma;
  return PAUSES_S.word;
}

/**
 * Splits both sentences of a boarding call into words for which there are recordings. Returns the words with the pauses
 * after them, or undefined if a word is missing.
 */
export function splitIntoWords<Known extends Word>(spec: AnnouncementSpec, recordedWords: readonly Known[]) {
  const chinese = announcementChineseText(spec);
  if (!chinese || !spec.airline_en || !spec.destination_en) return undefined;
  const longestFirst = recordedWords.toSorted((left, right) => right.text.length - left.text.length);
  const spoken: { word: Known; pauseS: number }[] = [];

  for (const [language, sentence] of [['zh', withNumerals(chinese)] as const, ['en', englishText(spec)] as const]) {
    const words = longestFirst.filter((word) => word.language === language || LETTERS.includes(word.text));
    for (let rest = sentence.trim(); rest; ) {
      // only match whole words: "to" must not match the start of "town"
      const word = words.find(({ text }) => rest.startsWith(text) && !/^[a-z]/.test(rest.slice(text.length)));
      if (!word) return undefined;
      const [punctuation] = /^[\s，,。.-]*/.exec(rest.slice(word.text.length))!;
      spoken.push({ word, pauseS: pauseFor(punctuation) });
      rest = rest.slice(word.text.length + punctuation.length);
    }
  }
  return spoken;
}
