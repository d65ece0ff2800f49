/*
 * Checks that only a text which is a placeholder as a whole becomes empty, after full-width
 * characters are normalized.
 */
import { expect, test } from 'vitest';
import { cleanPlaceholder } from './clean-placeholder';

test.each([
  ['', ''],
  [undefined, ''],
  [' —— ', ''],
  ['Not  Provided', ''],
  ['Ｎ／Ａ', ''],
  ['航空公司未辨識', ''],
  ['尚未公告', ''],
  ['等待最新公告', ''],
  ['航班未公告變更', '航班未公告變更'],
  [' ＣＩ１００ ', 'CI100'],
  ['A-1', 'A-1'],
])('cleans %j to %j', (text, clean) => {
  expect(cleanPlaceholder(text)).toBe(clean);
});
