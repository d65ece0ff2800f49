/*
 * Checks that decoding in slices gives back the same bytes, whether the line breaks come every 76
 * letters or a line is longer than a slice.
 */
import { expect, test } from 'vitest';
import { soundOfBase64 } from './sound-of-base64';

test.each([76, 1_000_001])('sound in lines of %i letters is the same, however it is cut', async (letters) => {
  const sound = Buffer.from(Uint8Array.from({ length: 1_000_000 }, (_, at) => at % 251));
  const lines = sound.toString('base64').match(new RegExp(`.{1,${letters}}`, 'g'))!;
  const blob = await soundOfBase64(lines.join('\r\n'));
  expect(sound.equals(await blob.bytes())).toBe(true);
});
