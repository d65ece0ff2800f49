import { setImmediate as letOthersIn } from 'node:timers/promises';
import { type AnnouncementSpec, announcementChineseText } from '../../../app/src/traffic/boarding/announcement-text';
import { normaliseLoudness, toPcm } from '../../../data/art/sounds/samples';
import { readPcm } from '../../speech/pcm';
import { CHINESE, ENGLISH, speak, VOICE_ENGINE, WAVE } from '../../speech/synthesiser';

const HEADER_BYTES = WAVE.headerBytes;
const PAUSE_S = 0.5;

/** GET /api/voice */
export function voiceAnswer() {
  return {
    available: true,
    languages: ['zh', 'en'],
    engine: VOICE_ENGINE,
    // no recorded or trained voice: what it has is the plain synthesiser
    ready: false,
    trained: false,
    english: { ready: false },
  };
}

/** Both sentences of a boarding call as one WAV file; nothing when the call is incomplete. */
export async function announcementAudio(spec: AnnouncementSpec): Promise<Uint8Array | undefined> {
  const chinese = announcementChineseText(spec);
  if (!chinese) return undefined;
  const parts = [await speak(chinese, CHINESE), await speak(englishText(spec), ENGLISH)];
  return joinWaves(parts.map(({ wave }) => wave));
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

/** As loud as the chimes, and as a call that a device joins. Ten seconds of speech are done in short steps. */
async function levelled(file: Buffer): Promise<Buffer> {
  const samples = await readPcm(file.subarray(HEADER_BYTES));
  const even = normaliseLoudness(samples, WAVE.rateHz);
  await letOthersIn();
  return Buffer.from(toPcm(even).buffer);
}

/** The header of the first file fits all: they have the same rate, one channel and two bytes a sample. */
async function joinWaves(files: readonly Buffer[]): Promise<Buffer> {
  const header = Buffer.from(files[0].subarray(0, HEADER_BYTES));
  const pause = Buffer.alloc(Math.round(header.readUInt32LE(24) * PAUSE_S) * 2);
  const sounds: Buffer[] = [];
  for (const file of files) sounds.push(await levelled(file), pause);
  const sound = Buffer.concat(sounds);
  header.writeUInt32LE(HEADER_BYTES - 8 + sound.length, 4);
  header.writeUInt32LE(sound.length, 40);
  return Buffer.concat([header, sound]);
}
