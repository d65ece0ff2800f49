import { fields, isListOf } from '../../core/shape';
import { yieldToMain } from '../../runtime/page/yield-to-main';
import { FRAME_BYTES, readSpeechPcm, SPEECH_FORMAT, speechWavHeader } from './wav';

export const PLAN_CONTRACT = 'airport-announcement-plan-v1';

/** `resource` is the URL path, under /static/audio/, that this installed file replaces. */
export type AudioFile = { id: string; resource?: string; bytes: number; sha256: string; mime: string };
export type PackageAudioCatalog = { airport: string; version: string; files: readonly AudioFile[] };

/** The clips of an airport package that make up one announcement, in playing order. */
export type AnnouncementPlan = typeof SPEECH_FORMAT & {
  contract: typeof PLAN_CONTRACT;
  airport: string;
  version: string;
  parts: { id: string; sha256: string; trimStartFrames?: number; silenceAfterFrames?: number }[];
};

const MOST_PARTS = 256;
const LONGEST_SILENCE_FRAMES = 10 * SPEECH_FORMAT.sampleRate;
const LONGEST_CALL_FRAMES = 300 * SPEECH_FORMAT.sampleRate;
const WAV_TYPES = ['audio/wav', 'audio/x-wav'];

/** Joins the clips of the server's plan into one WAV file. Rejects if the plan does not fit the package. */
export async function assembleAnnouncementWav(
  plan: unknown,
  catalog: PackageAudioCatalog,
  readFile: (file: AudioFile) => Promise<Uint8Array<ArrayBuffer>>,
): Promise<Blob> {
  const clips: { samples: Uint8Array; at: number }[] = [];
  let bytes = 0;
  for (const part of partsOf(plan, catalog)) {
    const { file, trim, silence } = readPart(part, catalog);
    const clip = readSpeechPcm(await readFile(file));
    if (trim * FRAME_BYTES > clip.length) throw new Error('Invalid speech trim');
    const samples = clip.subarray(trim * FRAME_BYTES);
    clips.push({ samples, at: bytes });
    bytes += samples.length + silence * FRAME_BYTES;
    if (bytes > LONGEST_CALL_FRAMES * FRAME_BYTES) throw new Error('Speech too long');
  }
  await yieldToMain(); // joining 1 to 2 MB in a single task can block the page for 17 ms
  const header = speechWavHeader(bytes);
  const wav = new Uint8Array(header.length + bytes);
  wav.set(header);
  for (const { samples, at } of clips) wav.set(samples, header.length + at);
  await yieldToMain();
  return new Blob([wav]); // a Blob of one piece takes a quarter of the time of one of many clips
}

function partsOf(answer: unknown, { airport, version }: PackageAudioCatalog): unknown[] {
  const plan = fields(answer);
  const expected = { contract: PLAN_CONTRACT, airport, version, ...SPEECH_FORMAT };
  const fits = Object.entries(expected).every(([name, value]) => plan[name] === value);
  if (!fits || !isListOf(plan['parts'], 1, MOST_PARTS)) throw new Error('Incompatible speech plan');
  return plan['parts'];
}

const isFrameCount = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) >= 0;

function readPart(part: unknown, { files }: PackageAudioCatalog) {
  const { id, sha256, trimStartFrames: trim = 0, silenceAfterFrames: silence = 0 } = fields(part);
  const file = files.find((one) => one.id === id);
  const isClip = file && file.sha256 === sha256 && WAV_TYPES.includes(file.mime);
  if (!isClip || !isFrameCount(trim) || !isFrameCount(silence) || silence > LONGEST_SILENCE_FRAMES)
    throw new Error('Missing or invalid speech part');
  return { file, trim, silence };
}
