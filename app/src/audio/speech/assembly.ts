import { asRecord, isArrayWithLength } from '../../core/readers';
import { yieldToMain } from '../../runtime/page/yield-to-main';
import { FRAME_BYTES, readSpeechPcm, SPEECH_FORMAT, speechWavHeader } from './wav';

export const PLAN_CONTRACT = 'airport-announcement-plan-v1';

/** `resource` is the path below /static/audio/ that the file stands for. */
export type AudioFile = { id: string; resource?: string; bytes: number; sha256: string; mime: string };
export type PackageAudioCatalog = { airport: string; version: string; files: readonly AudioFile[] };

/** Which clips of a package make one call, in their order. */
export type AnnouncementPlan = typeof SPEECH_FORMAT & {
  contract: typeof PLAN_CONTRACT;
  airport: string;
  version: string;
  parts: { id: string; sha256: string; trimStartFrames?: number; silenceAfterFrames?: number }[];
};

const MAX_PARTS = 256;
const LONGEST_SILENCE_FRAMES = 10 * SPEECH_FORMAT.sampleRate;
const LONGEST_CALL_FRAMES = 300 * SPEECH_FORMAT.sampleRate;
const WAV_TYPES = ['audio/wav', 'audio/x-wav'];

/** Joins the clips that the server's plan names into one WAV file. */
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
  await yieldToMain(); // a call is about 1 MB long, and each copy takes a moment
  const header = speechWavHeader(bytes);
  const wav = new Uint8Array(header.length + bytes);
  wav.set(header);
  for (const { samples, at } of clips) wav.set(samples, header.length + at);
  await yieldToMain();
  return new Blob([wav]); // of many small pieces it would take four times as long
}

function partsOf(answer: unknown, { airport, version }: PackageAudioCatalog): unknown[] {
  const plan = asRecord(answer);
  const expected = { contract: PLAN_CONTRACT, airport, version, ...SPEECH_FORMAT };
  const fits = Object.entries(expected).every(([name, value]) => plan[name] === value);
  if (!fits || !isArrayWithLength(plan['parts'], 1, MAX_PARTS)) throw new Error('Incompatible speech plan');
  return plan['parts'];
}

const isFrameCount = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) >= 0;

function readPart(part: unknown, { files }: PackageAudioCatalog) {
  const { id, sha256, trimStartFrames: trim = 0, silenceAfterFrames: silence = 0 } = asRecord(part);
  const file = files.find((one) => one.id === id);
  const isClip = file && file.sha256 === sha256 && WAV_TYPES.includes(file.mime);
  if (!isClip || !isFrameCount(trim) || !isFrameCount(silence) || silence > LONGEST_SILENCE_FRAMES)
    throw new Error('Missing or invalid speech part');
  return { file, trim, silence };
}
