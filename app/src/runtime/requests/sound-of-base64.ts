import { decodeBase64 } from '../../core/base64';
import { yieldToMain } from '../page/yield-to-main';

/** Some 260 KB. The browser copies a blob that begins with less than 250 KB three times, which takes as long as 1 MB. */
const SLICE_LETTERS = 360_000;

/** The sound in a base64 text, which may be broken into lines. It is some MB long, and so read in slices. */
export async function soundOfBase64(text: string): Promise<Blob> {
  const parts: BlobPart[] = [];
  let rest = '';
  for (let at = 0; at < text.length; at += SLICE_LETTERS) {
    rest += text.slice(at, at + SLICE_LETTERS).replace(/\s+/g, '');
    const whole = rest.length - (rest.length % 4); // four letters are three bytes
    parts.push(decodeBase64(rest.slice(0, whole)));
    rest = rest.slice(whole);
    await yieldToMain();
  }
  if (rest) parts.push(decodeBase64(rest)); // without its fill letters
  return new Blob(parts);
}
