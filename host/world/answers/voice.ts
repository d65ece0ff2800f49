import { spawn } from 'node:child_process';
import { type AnnouncementSpec, announcementChineseText } from '../../../app/src/traffic/boarding/announcement-text';

// The synthesiser that Debian ships. Without it the pages play their chime and show the text.
const PROGRAM = 'espeak-ng';
export const VOICE_ENGINE = PROGRAM;
const LONGEST_TEXT = 400;
const HEADER_BYTES = 44; // of the WAV files that it writes
const PAUSE_S = 0.5;

type Voice = { name: string; wordsPerMinute: number };
const CHINESE: Voice = { name: 'cmn', wordsPerMinute: 150 };
const ENGLISH: Voice = { name: 'en-us', wordsPerMinute: 145 };

let installed: Promise<boolean> | undefined;
export const isVoiceInstalled = (): Promise<boolean> =>
  (installed ??= speak('.', ENGLISH).then(
    () => true,
    () => false,
  ));

/** GET /api/voice */
export async function voiceAnswer() {
  const available = await isVoiceInstalled();
  return {
    available,
    languages: available ? ['zh', 'en'] : [],
    engine: PROGRAM,
    // no recorded or trained voice: what it has is the plain synthesiser
    ready: false,
    trained: false,
    english: { ready: false },
  };
}

/** Both sentences of a boarding call as one WAV file; nothing when the call is incomplete or nobody can speak it. */
export async function announcementAudio(spec: AnnouncementSpec): Promise<Uint8Array | undefined> {
  const chinese = announcementChineseText(spec);
  if (!chinese || !(await isVoiceInstalled())) return undefined;
  const parts = [await speak(chinese, CHINESE), await speak(englishText(spec), ENGLISH)];
  return joinWaves(parts);
}

function englishText(spec: AnnouncementSpec): string {
  const { code, airline_en, destination_en, stage, gate, lounge_en } = spec;
  const flight = `${airline_en ?? ''} flight ${[...code.replace(/^[A-Z0-9]{2}/, '')].join(' ')}`;
  const place = gate ? `gate ${gate}` : `the ${lounge_en || 'waiting area'}`;
  const call = stage === 'final' ? 'This is the final boarding call for' : 'Now boarding,';
  return `${call} ${flight} to ${destination_en ?? ''}. Please proceed to ${place}.`;
}

/** The text goes in by the standard input, so nothing in it can become an option or a command. */
function speak(text: string, { name, wordsPerMinute }: Voice): Promise<Buffer> {
  return new Promise((resolve, reject) => {
    const program = spawn(PROGRAM, ['-v', name, '-s', String(wordsPerMinute), '--stdin', '--stdout'], {
      stdio: ['pipe', 'pipe', 'ignore'],
      timeout: 20_000,
    });
    const chunks: Buffer[] = [];
    program.stdout.on('data', (chunk: Buffer) => chunks.push(chunk));
    program.on('error', reject);
    program.stdin.on('error', reject);
    program.on('close', (code) =>
      code === 0 && chunks.length ? resolve(Buffer.concat(chunks)) : reject(new Error(`${PROGRAM} ended with ${code}`)),
    );
    program.stdin.end(text.slice(0, LONGEST_TEXT));
  });
}

/** The header of the first file fits all: they have the same rate, one channel and two bytes a sample. */
function joinWaves(files: readonly Buffer[]): Buffer {
  const header = Buffer.from(files[0].subarray(0, HEADER_BYTES));
  const pause = Buffer.alloc(Math.round(header.readUInt32LE(24) * PAUSE_S) * 2);
  const sound = Buffer.concat(files.flatMap((file) => [file.subarray(HEADER_BYTES), pause]));
  header.writeUInt32LE(HEADER_BYTES - 8 + sound.length, 4);
  header.writeUInt32LE(sound.length, 40);
  return Buffer.concat([header, sound]);
}
