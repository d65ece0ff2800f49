/** All speech clips are uncompressed, little-endian PCM. With one channel, a frame is one sample. */
export const SPEECH_FORMAT = { sampleRate: 24_000, channels: 1, bits: 16 } as const;
/**
 * One channel of 16 bits: 1 × 16 / 8 = 2 bytes. It must change together with SPEECH_FORMAT.
 */
export const FRAME_BYTES = 2;

/**
 * The 12 bytes before the first chunk, a format chunk of 8 + 16 bytes, and the 8-byte header of
 * the data chunk.
 */
const HEADER_BYTES = 44;
const FIRST_CHUNK_OFFSET = 12;
const CHUNK_HEADER_BYTES = 8;
const FORMAT_BYTES = 16;
const PCM = 1;

type Bytes = Uint8Array<ArrayBuffer>;

/**
 * The offset and length matter because chunk bodies are views into the file's buffer. Without
 * them, reading would start at the beginning of the file.
 */
const viewOf = (bytes: Bytes) => new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
const readTag = (bytes: Bytes, offset: number) => String.fromCharCode(...bytes.subarray(offset, offset + 4));

/** Returns the samples of a WAV file. Throws if they are not in SPEECH_FORMAT. */
export function readSpeechPcm(bytes: Bytes): Bytes {
  const isWave = bytes.length >= HEADER_BYTES && readTag(bytes, 0) === 'RIFF' && readTag(bytes, 8) === 'WAVE';
  // The RIFF size leaves out the first 8 bytes of the file. Bytes beyond the stated size are
  // accepted, but a shorter file is not.
  if (!isWave || viewOf(bytes).getUint32(4, true) + CHUNK_HEADER_BYTES > bytes.length)
    throw new Error('Invalid speech WAV');

  let hasFormat = false;
  let samples: Bytes | undefined;
  for (const { tag, body } of readChunks(bytes)) {
    if (tag === 'fmt ') {
      if (!isSpeechFormat(body)) throw new Error('Unsupported speech PCM');
      hasFormat = true;
    } else if (tag === 'data') {
      // Rejects a second data chunk, and a length that would end in the middle of a frame.
      if (samples || body.length % FRAME_BYTES) throw new Error('Invalid speech PCM');
      samples = body;
    }
  }
  if (!hasFormat || !samples) throw new Error('Missing speech PCM');
  // A view into the given file, not a copy, so it keeps the whole file's buffer in memory.
  return samples;
}

function* readChunks(bytes: Bytes): Generator<{ tag: string; body: Bytes }> {
  const view = viewOf(bytes);
  let offset = FIRST_CHUNK_OFFSET;
  // A rest of fewer than 8 bytes cannot hold a chunk header and is ignored.
  while (offset + CHUNK_HEADER_BYTES <= bytes.length) {
    const size = view.getUint32(offset + 4, true);
    const bodyOffset = offset + CHUNK_HEADER_BYTES;
    if (bodyOffset + size > bytes.length) throw new Error('Truncated speech WAV');
    yield { tag: readTag(bytes, offset), body: bytes.subarray(bodyOffset, bodyOffset + size) };
    offset = bodyOffset + size + (size % 2); // chunks of odd size are followed by a padding byte
  }
}

function isSpeechFormat(formatChunk: Bytes): boolean {
  const view = viewOf(formatChunk);
  return (
    formatChunk.length >= FORMAT_BYTES &&
    view.getUint16(0, true) === PCM &&
    view.getUint16(2, true) === SPEECH_FORMAT.channels &&
    view.getUint32(4, true) === SPEECH_FORMAT.sampleRate &&
    view.getUint16(12, true) === FRAME_BYTES &&
    view.getUint16(14, true) === SPEECH_FORMAT.bits
  );
}

export function writeSpeechWav(pcm: Uint8Array): Uint8Array<ArrayBuffer> {
  const bytes = new Uint8Array(HEADER_BYTES + pcm.length);
  bytes.set(createWavHeader(pcm.length));
  bytes.set(pcm, HEADER_BYTES);
  return bytes;
}

export function createWavHeader(pcmBytes: number): Uint8Array<ArrayBuffer> {
  const bytes = new Uint8Array(HEADER_BYTES);
  const view = new DataView(bytes.buffer);
  const writeTags = (offset: number, tags: string) => bytes.set(new TextEncoder().encode(tags), offset);
  writeTags(0, 'RIFF');
  // For 4 bytes of samples this is 44 + 4 - 8 = 40.
  view.setUint32(4, HEADER_BYTES + pcmBytes - CHUNK_HEADER_BYTES, true);
  // Writes two tags at once: the end of the RIFF header and the start of the format chunk, whose
  // size follows at 16.
  writeTags(8, 'WAVEfmt ');
  view.setUint32(16, FORMAT_BYTES, true);
  view.setUint16(20, PCM, true);
  view.setUint16(22, SPEECH_FORMAT.channels, true);
  view.setUint32(24, SPEECH_FORMAT.sampleRate, true);
  // Bytes per second: 24,000 × 2 = 48,000.
  view.setUint32(28, SPEECH_FORMAT.sampleRate * FRAME_BYTES, true);
  view.setUint16(32, FRAME_BYTES, true);
  view.setUint16(34, SPEECH_FORMAT.bits, true);
  writeTags(36, 'data');
  view.setUint32(40, pcmBytes, true);
  return bytes;
}
