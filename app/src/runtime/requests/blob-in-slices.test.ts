import { expect, test } from 'vitest';
import { base64Slices, blobInSlices } from './blob-in-slices';

test('sound that comes in lines is the same, however it is cut', async () => {
  const sound = Buffer.from(Uint8Array.from({ length: 1_000_000 }, (_, at) => at % 251));
  for (const lineLetters of [76, 1_000_001]) {
    const lines = sound.toString('base64').match(new RegExp(`.{1,${lineLetters}}`, 'g'))!;
    const blob = await blobInSlices(base64Slices(lines.join('\r\n')));
    expect(sound.equals(await blob.bytes())).toBe(true);
  }
});
