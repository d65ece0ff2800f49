/*
 * Checks which values survive as text: strings and ordinary numbers do, unusable ones become
 * empty.
 */
import { expect, test } from 'vitest';
import { textOrEmpty } from './feed-fields';

test.each<[unknown, string]>([
  ['自強 112', '自強 112'],
  [112, '112'],
  [1e308, ''],
  ['很長'.repeat(3000), ''],
  [{ a: null }, ''],
])('textOf(%j) returns %j', (value, shown) => {
  expect(textOrEmpty(value)).toBe(shown);
});
