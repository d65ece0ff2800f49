import { decodeBase64 } from '../../core/base64';
import { yieldToMain } from '../page/yield-to-main';

const SLICE_BYTES = 192 * 1024; // takes about 1 ms; each blob more costs half of that

/** One blob of many bytes, which the browser copies: a spoken announcement of some MB would halt the page. */
export async function blobInSlices(parts: Iterable<Uint8Array<ArrayBuffer>>): Promise<Blob> {
  const copied: Blob[] = [];
  let slice: Uint8Array<ArrayBuffer>[] = [];
  let bytes = 0;
  for (const part of parts) {
    slice.push(part);
    bytes += part.length;
    if (bytes < SLICE_BYTES) continue;
    copied.push(new Blob(slice));
    slice = [];
    bytes = 0;
    await yieldToMain();
  }
  return new Blob([...copied, ...slice]);
}

/** The bytes of a base64 text, which may be broken into lines. */
export function* base64Slices(text: string): Generator<Uint8Array<ArrayBuffer>> {
  const step = (SLICE_BYTES / 3) * 4;
  let rest = '';
  for (let at = 0; at < text.length; at += step) {
    rest += text.slice(at, at + step).replace(/\s+/g, '');
    const whole = rest.length - (rest.length % 4); // four letters are three bytes
    yield decodeBase64(rest.slice(0, whole));
    rest = rest.slice(whole);
  }
  if (rest) yield decodeBase64(rest); // without its fill letters
}
