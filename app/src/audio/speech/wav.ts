/** All speech clips are uncompressed, little-endian PCM. With one channel, a frame is one sample. */
export const SPEECH_FORMAT = { sampleRate: 24_000, channels: 1, bits: 16 } as const;
export const FRAME_BYTES = 2;

const HEADER_BYTES = 44;
const CHUNK_HEADER_BYTES = 8;
const FORMAT_BYTES = 16;
const PCM = 1;

/** Returns the samples of a WAV file. Throws if they are not in SPEECH_FORMAT. */
export function readSpeechPcm(bytes: Uint8Array<ArrayBuffer>): Uint8Array<ArrayBuffer> {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  const readTag = (offset: number) => String.fromCharCode(...bytes.subarray(offset, offset + 4));
  const isWave = bytes.length >= HEADER_BYTES && readTag(0) === 'RIFF' && readTag(8) === 'WAVE';
  if (!isWave || view.getUint32(4, true) + CHUNK_HEADER_BYTES > bytes.length) throw new Error('Invalid speech WAV');

  let hasFormat = false;
  let samples: Uint8Array<ArrayBuffer> | undefined;
  for (let offset = 12; offset + CHUNK_HEADER_BYTES <= bytes.length; ) {
    const size = view.getUint32(offset + 4, true);
    const bodyOffset = offset + CHUNK_HEADER_BYTES;
    if (bodyOffset + size > bytes.length) throw new Error('Truncated speech WAV');
    if (readTag(offset) === 'fmt ') {
      if (size < FORMAT_BYTES || !isSpeechFormat(view, bodyOffset)) throw new Error('Unsupported speech PCM');
      hasFormat = true;
    } else if (readTag(offset) === 'data') {
      if (samples || size % FRAME_BYTES) throw new Error('Invalid speech PCM');
      samples = bytes.subarray(bodyOffset, bodyOffset + size);
    }
    offset = bodyOffset + size + (size % 2); // chunks of odd size are followed by a padding byte
  }
  if (!hasFormat || !samples) throw new Error('Missing speech PCM');
  return samples;
}

const isSpeechFormat = (view: DataView, offset: number): boolean =>
  view.getUint16(offset, true) === PCM &&
  view.getUint16(offset + 2, true) === SPEECH_FORMAT.channels &&
  view.getUint32(offset + 4, true) === SPEECH_FORMAT.sampleRate &&
  view.getUint16(offset + 12, true) === FRAME_BYTES &&
  view.getUint16(offset + 14, true) === SPEECH_FORMAT.bits;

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
  view.setUint32(4, HEADER_BYTES + pcmBytes - CHUNK_HEADER_BYTES, true);
  writeTags(8, 'WAVEfmt ');
  view.setUint32(16, FORMAT_BYTES, true);
  view.setUint16(20, PCM, true);
  view.setUint16(22, SPEECH_FORMAT.channels, true);
  view.setUint32(24, SPEECH_FORMAT.sampleRate, true);
  view.setUint32(28, SPEECH_FORMAT.sampleRate * FRAME_BYTES, true);
  view.setUint16(32, FRAME_BYTES, true);
  view.setUint16(34, SPEECH_FORMAT.bits, true);
  writeTags(36, 'data');
  view.setUint32(40, pcmBytes, true);
  return bytes;
}
