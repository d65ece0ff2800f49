import { expect, test } from 'vitest';
import { textOf } from './feed-fields';

test.each<[unknown, string]>([
  ['自強 112', '自強 112'],
  [112, '112'],
  [1e308, ''],
  ['很長'.repeat(3000), ''],
  [{ a: null }, ''],
])('textOf(%j) returns %j', (value, shown) => {
  expect(textOf(value)).toBe(shown);
});
