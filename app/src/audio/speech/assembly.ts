import { fields, isListOf } from '../../core/shape';
import { blobInSlices } from '../../runtime/requests/blob-in-slices';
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

const MOST_PARTS = 256;
const LONGEST_SILENCE_FRAMES = 10 * SPEECH_FORMAT.sampleRate;
const LONGEST_CALL_FRAMES = 300 * SPEECH_FORMAT.sampleRate;
const WAV_TYPES = ['audio/wav', 'audio/x-wav'];

/** Joins the clips that the server's plan names into one WAV file. */
export async function assembleAnnouncementWav(
  plan: unknown,
  catalog: PackageAudioCatalog,
  readFile: (file: AudioFile) => Promise<Uint8Array<ArrayBuffer>>,
): Promise<Blob> {
  const sound: Uint8Array<ArrayBuffer>[] = [];
  let frames = 0;
  for (const part of partsOf(plan, catalog)) {
    const { file, trim, silence } = readPart(part, catalog);
    const clip = readSpeechPcm(await readFile(file));
    if (trim * FRAME_BYTES > clip.length) throw new Error('Invalid speech trim');
    const samples = clip.subarray(trim * FRAME_BYTES);
    sound.push(samples, new Uint8Array(silence * FRAME_BYTES));
    frames += samples.length / FRAME_BYTES + silence;
    if (frames > LONGEST_CALL_FRAMES) throw new Error('Speech too long');
  }
  return blobInSlices([speechWavHeader(frames * FRAME_BYTES), ...sound]);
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
