import { expect, test } from 'vitest';
import { parseTaipeiTime, taipeiDateFormat, taipeiTimeFormat } from './taipei-time';
import { escapeHtml, safeExternalOrAppLink, safeLink } from './text';

test('escapes characters that have a meaning in markup', () => {
  expect(escapeHtml(`<b a="1" b='2'>&amp;`)).toBe('&lt;b a=&quot;1&quot; b=&#39;2&#39;&gt;&amp;amp;');
  expect([escapeHtml(null), escapeHtml(undefined), escapeHtml(0), escapeHtml(false)]).toEqual(['', '', '0', 'false']);
});

test('only absolute http and https addresses become links', () => {
  const refused = [
    'javascript:alert(1)',
    ' JavaScript:alert(1)',
    'data:text/html,x',
    '/relative',
    '//host/x',
    '',
    null,
    5,
  ];
  expect(refused.map(safeLink)).toEqual(refused.map(() => ''));
  expect(safeLink('https://example.org/a?b=1')).toBe('https://example.org/a?b=1');
  expect(
    ['/#more/sources', 'https://example.org/', '//host/x', '/\\host/x', 'javascript:alert(1)'].map(
      safeExternalOrAppLink,
    ),
  ).toEqual(['/#more/sources', 'https://example.org/', '', '', '']);
});

test("reads times without a zone as Taipei time, and formats them whatever the device's time zone", () => {
  const taipei = Date.parse('2026-03-08T16:05:00Z') / 1000;
  expect(parseTaipeiTime('2026-03-09T00:05:00')).toBe(taipei);
  expect(parseTaipeiTime('2026-03-09T00:05:00+08:00')).toBe(taipei);
  expect(parseTaipeiTime('2026-03-09T00:05:00z')).toBe(taipei + 8 * 3600);
  expect([parseTaipeiTime(''), parseTaipeiTime(null), parseTaipeiTime('soon')]).toEqual([
    Number.NaN,
    Number.NaN,
    Number.NaN,
  ]);
  expect(taipeiDateFormat.format(taipei * 1000)).toBe('2026-03-09');
  expect(taipeiTimeFormat.format(new Date(taipei * 1000))).toBe('00:05');
});
