/** Not every supported browser has `Uint8Array.fromBase64`. Where it exists, it is much faster than the loop below. */
type Base64Bytes = { fromBase64?(text: string): Uint8Array<ArrayBuffer> };

export function decodeBase64(text: string): Uint8Array<ArrayBuffer> {
  const { fromBase64 } = Uint8Array as Base64Bytes;
  if (fromBase64) return fromBase64(text);
  const binary = atob(text);
  const bytes = new Uint8Array(binary.length); // `Uint8Array.from` takes fifteen times as long as this loop.
  for (let i = 0; i < bytes.length; i++) bytes[i] = binary.charCodeAt(i);
  return bytes;
}
