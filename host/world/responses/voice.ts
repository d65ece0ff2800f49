import { setImmediate as yieldToEventLoop } from 'node:timers/promises';
import { type AnnouncementSpec, announcementChineseText } from '../../../app/src/traffic/boarding/announcement-text';
import { normaliseLoudness, toPcm } from '../../../data/art/sounds/samples';
import { readPcm } from '../../speech/pcm';
import { CHINESE, ENGLISH, speak, VOICE_ENGINE, WAVE } from '../../speech/synthesiser';

const HEADER_BYTES = WAVE.headerBytes;
const BYTES_PER_SAMPLE = 2;
const PAUSE_S = 0.5; // after each language
/** Positions of some fields in the header of a WAV file, in bytes from its start. */
const HEADER_FIELDS = { fileLength: 4, sampleRate: 24, dataLength: 40 };

/** Returns the response to GET /api/voice: which voices can speak announcements. */
export function createVoiceResponse() {
  return {
    available: true,
    languages: ['zh', 'en'],
    engine: VOICE_ENGINE,
    // there are no recorded voices (`ready`) and no trained ones: a simple speech synthesiser speaks instead
    ready: false,
    trained: false,
    english: { ready: false },
  };
}

/**
 * Returns a boarding call as a WAV file, in Chinese and then in English. Returns undefined if the call lacks some data.
 */
export async function announcementAudio(spec: AnnouncementSpec): Promise<Uint8Array | undefined> {
  const chinese = announcementChineseText(spec);
  if (!chinese) return undefined;
  const parts = [await speak(chinese, CHINESE), await speak(englishText(spec), ENGLISH)];
  return joinWavFiles(parts.map(({ wave }) => wave));
}

export function englishText(spec: AnnouncementSpec): string {
  const { code, airline_en, destination_en, stage, gate, lounge_en, scheduled_time = '', expected_time } = spec;
  const separateCharacters = (text: string) => [...text].join(' '); // so that each digit is spoken
  const digitsOf = (time: string) => separateCharacters(time.replace(/\D/g, ''));
  const flightNumber = code.replace(/^[A-Z0-9]{2}/, '');
  const flight = `${airline_en ?? ''} flight ${separateCharacters(flightNumber)}`;
  const delay = expected_time ? `, delayed from ${digitsOf(scheduled_time)} to ${digitsOf(expected_time)}` : '';
  const place = gate ? `gate ${gate}` : `the ${lounge_en || 'waiting area'}`;
  const call = stage === 'final' ? 'This is the final boarding call for' : 'Now boarding,';
  return `${call} ${flight} to ${destination_en ?? ''}${delay}. Please proceed to ${place}.`;
}

/**
 * Returns the sound of a WAV file, without its header, as loud as the chimes. This takes some time for a long file, so
 * it pauses to let the server handle other requests.
 */
async function levelledSoundOf(file: Buffer): Promise<Buffer> {
  const samples = await readPcm(file.subarray(HEADER_BYTES));
  const levelledSamples = normaliseLoudness(samples, WAVE.rateHz);
  await yieldToEventLoop();
  return Buffer.from(toPcm(levelledSamples).buffer);
}

/**
 * Joins several WAV files to a single one. They all have the same format, so the header of the first file can be
 * reused.
 */
async function joinWavFiles(files: readonly Buffer[]): Promise<Buffer> {
  const header = Buffer.from(files[0].subarray(0, HEADER_BYTES));
  const sampleRate = header.readUInt32LE(HEADER_FIELDS.sampleRate);
  const pause = Buffer.alloc(Math.round(sampleRate * PAUSE_S) * BYTES_PER_SAMPLE);
  const sounds: Buffer[] = [];
  for (const file of files) sounds.push(await levelledSoundOf(file), pause);
  const sound = Buffer.concat(sounds);
  const uncountedBytes = 8; // the length does not include the first fields: the letters "RIFF" and the length itself
  header.writeUInt32LE(HEADER_BYTES + sound.length - uncountedBytes, HEADER_FIELDS.fileLength);
  header.writeUInt32LE(sound.length, HEADER_FIELDS.dataLength);
  return Buffer.concat([header, sound]);
}
