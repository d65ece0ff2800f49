import { setImmediate as yieldToEventLoop } from 'node:timers/promises';
import { type AnnouncementSpec, announcementChineseText } from '../../../app/src/traffic/boarding/announcement-text';
import { normaliseLoudness, toPcm } from '../../../data/art/sounds/samples';
import { readPcm } from '../../speech/pcm';
import { CHINESE, ENGLISH, speak, VOICE_ENGINE, WAVE } from '../../speech/synthesiser';

const HEADER_BYTES = WAVE.headerBytes;
const PAUSE_S = 0.5;
/** Positions of some fields in the header of a WAV file, in bytes from its start. */
const HEADER_FIELDS = { fileLength: 4, sampleRate: 24, dataLength: 40 };

/** Returns the response to GET /api/voice: which voices can speak announcements. */
export function createVoiceResponse() {
  return {
    available: true,
    languages: ['zh', 'en'],
    engine: VOICE_ENGINE,
    // the host has only a simple speech synthesiser, and no recorded or trained voices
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
  const digits = (text: string) => text.replace(/\D/g, '').split('').join(' ');
  const flight = `${airline_en ?? ''} flight ${[...code.replace(/^[A-Z0-9]{2}/, '')].join(' ')}`;
  const delay = expected_time ? `, delayed from ${digits(scheduled_time)} to ${digits(expected_time)}` : '';
  const place = gate ? `gate ${gate}` : `the ${lounge_en || 'waiting area'}`;
  const call = stage === 'final' ? 'This is the final boarding call for' : 'Now boarding,';
  return `${call} ${flight} to ${destination_en ?? ''}${delay}. Please proceed to ${place}.`;
}

/**
 * Makes speech as loud as the chimes. This takes some time for a long file, so the host can handle other requests
 * between the steps.
 */
async function adjustVolume(file: Buffer): Promise<Buffer> {
  const samples = await readPcm(file.subarray(HEADER_BYTES));
  const even = normaliseLoudness(samples, WAVE.rateHz);
  await yieldToEventLoop();
  return Buffer.from(toPcm(even).buffer);
}

/**
 * Joins several WAV files to a single one. They all have the same format, so the header of the first file can be
 * reused.
 */
async function joinWavFiles(files: readonly Buffer[]): Promise<Buffer> {
  const header = Buffer.from(files[0].subarray(0, HEADER_BYTES));
  const sampleRate = header.readUInt32LE(HEADER_FIELDS.sampleRate);
  const pause = Buffer.alloc(Math.round(sampleRate * PAUSE_S) * 2);
  const sounds: Buffer[] = [];
  for (const file of files) sounds.push(await adjustVolume(file), pause);
  const sound = Buffer.concat(sounds);
  header.writeUInt32LE(HEADER_BYTES - 8 + sound.length, HEADER_FIELDS.fileLength);
  header.writeUInt32LE(sound.length, HEADER_FIELDS.dataLength);
  return Buffer.concat([header, sound]);
}
