import { asRecord, isArrayWithLength } from '../../core/readers';
import { yieldToMain } from '../../runtime/page/yield-to-main';
import { createWavHeader, FRAME_BYTES, readSpeechPcm, SPEECH_FORMAT } from './wav';

export const PLAN_CONTRACT = 'airport-announcement-plan-v1';

/** A sound file of an installed airport package. `resource` is the server path of the file that it replaces, if any. */
export type AudioFile = { id: string; resource?: string; bytes: number; sha256: string; mime: string };
export type PackageAudioCatalog = { airport: string; version: string; files: readonly AudioFile[] };

/** The server's list of the clips that make up one announcement. */
export type AnnouncementPlan = typeof SPEECH_FORMAT & {
  contract: typeof PLAN_CONTRACT;
  airport: string;
  version: string;
  parts: { id: string; sha256: string; trimStartFrames?: number; silenceAfterFrames?: number }[];
};

const MAX_PARTS = 256;
const MAX_SILENCE_FRAMES = 10 * SPEECH_FORMAT.sampleRate;
const MAX_ANNOUNCEMENT_FRAMES = 300 * SPEECH_FORMAT.sampleRate;
const WAV_MIME_TYPES = ['audio/wav', 'audio/x-wav'];

/**
 * Joins the clips that an announcement's plan lists into one WAV file. Rejects if a clip is not among the sound files
 * of the installed airport package.
 */
export async function assembleAnnouncementWav(
  plan: unknown,
  catalog: PackageAudioCatalog,
  readFile: (file: AudioFile) => Promise<Uint8Array<ArrayBuffer>>,
): Promise<Uint8Array<ArrayBuffer>> {
  const clips: { samples: Uint8Array; offset: number }[] = [];
  let totalBytes = 0;
  for (const part of readPlanParts(plan, catalog)) {
    const { file, trimFrames, silenceFrames } = findClip(part, catalog);
    const clip = readSpeechPcm(await readFile(file));
    if (trimFrames * FRAME_BYTES > clip.length) throw new Error('Invalid speech trim');
    const samples = clip.subarray(trimFrames * FRAME_BYTES);
    clips.push({ samples, offset: totalBytes });
    totalBytes += samples.length + silenceFrames * FRAME_BYTES;
    if (totalBytes > MAX_ANNOUNCEMENT_FRAMES * FRAME_BYTES) throw new Error('Speech too long');
  }
  await yieldToMain(); // joining 1 to 2 MB in a single task can block the page for 17 ms
  const header = createWavHeader(totalBytes);
  const wav = new Uint8Array(header.length + totalBytes);
  wav.set(header);
  for (const { samples, offset } of clips) wav.set(samples, header.length + offset);
  return wav;
}

function readPlanParts(response: unknown, { airport, version }: PackageAudioCatalog): unknown[] {
  const plan = asRecord(response);
  const expected = { contract: PLAN_CONTRACT, airport, version, ...SPEECH_FORMAT };
  const isCompatible = Object.entries(expected).every(([name, value]) => plan[name] === value);
  if (!isCompatible || !isArrayWithLength(plan['parts'], 1, MAX_PARTS)) throw new Error('Incompatible speech plan');
  return plan['parts'];
}

const isFrameCount = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) >= 0;

function findClip(part: unknown, { files }: PackageAudioCatalog) {
  const { id, sha256, trimStartFrames: trimFrames = 0, silenceAfterFrames: silenceFrames = 0 } = asRecord(part);
  const file = files.find((one) => one.id === id);
  const isClip = file && file.sha256 === sha256 && WAV_MIME_TYPES.includes(file.mime);
  if (!isClip || !isFrameCount(trimFrames) || !isFrameCount(silenceFrames) || silenceFrames > MAX_SILENCE_FRAMES)
    throw new Error('Missing or invalid speech part');
  return { file, trimFrames, silenceFrames };
}
