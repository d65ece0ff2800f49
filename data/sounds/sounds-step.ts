import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { AIRPORT_CODES, type AirportCode } from '../../app/src/core/capabilities';
import { cabinSounds } from '../art/sounds/cabin-sounds';
import { railSounds } from '../art/sounds/rail-sounds';
import { normaliseLoudness, resample, toPcm } from '../art/sounds/samples';
import { RATE_HZ, synthesise } from '../art/sounds/synthesiser';
import { REPOSITORY } from '../lib/sources';
import type { DataStep, StepOutput } from '../lib/steps';
import { createHallMurmur, createHallTone } from './hall';
import { readSpeechClips, SPEECH_FOLDER } from './made-sounds';
import { ARRIVAL_TUNES, STREAM_RATE_HZ, type StreamPart, streamPartPath } from './stream-parts';

const STATIC_SOUNDS = 'public/static/audio';
const CALL_CHIME = 'boarding-chime';

/**
 * Names, or beginnings of names, of the sounds in each airport's package. The high-speed trains' sound is part of the
 * app itself.
 */
const PACKAGED_PREFIXES = {
  RCTP: ['airplane-beep', CALL_CHIME, 'metro/taoyuan-', 'apm/'],
  RCSS: ['airplane-beep', CALL_CHIME, 'metro/taoyuan-', 'metro/taipei-'],
  RCKH: ['airplane-beep', CALL_CHIME, 'metro/kaohsiung-'],
  RCMQ: ['airplane-beep'],
} satisfies Record<AirportCode, string[]>;

/**
 * Adds chimes and announcements to the packages. Also writes the sounds from which the server mixes its live audio
 * stream (host/sound/mix.ts).
 */
export const soundsStep: DataStep = {
  name: 'sounds',
  inputs: ['data/sounds', 'data/art/sounds', SPEECH_FOLDER, STATIC_SOUNDS],
  run(output) {
    for (const icao of AIRPORT_CODES) packageSounds(output, icao);
    const writeLiveStreamSound = (name: StreamPart, samples: Float32Array) =>
      output.writeHostFile(streamPartPath(name), Buffer.from(toPcm(normaliseLoudness(samples, STREAM_RATE_HZ)).buffer));
    writeLiveStreamSound('hall', createHallTone());
    writeLiveStreamSound('murmur', createHallMurmur());
    for (const name of [CALL_CHIME, ...Object.values(ARRIVAL_TUNES)] as const) {
      const sound = [...cabinSounds, ...railSounds].find(({ path }) => path === `audio/${name}.mp3`)!;
      writeLiveStreamSound(name, resample(synthesise(sound), RATE_HZ, STREAM_RATE_HZ));
    }
  },
};

function packageSounds(output: StepOutput, icao: AirportCode): void {
  const readSound = (folder: string, name: string) => readFileSync(join(REPOSITORY, folder, name));
  const prefixes: string[] = PACKAGED_PREFIXES[icao];
  const apiPath = null; // the app finds these files by their `audio` entry, not by a request path
  const paths = readdirSync(join(REPOSITORY, STATIC_SOUNDS), { recursive: true, encoding: 'utf8' });
  const names = paths.map((path) => path.replaceAll('\\', '/')).sort();
  for (const name of names) {
    if (!name.endsWith('.mp3') || !prefixes.some((prefix) => name.startsWith(prefix))) continue;
    const audio = { id: name, resource: `/static/audio/${name}`, mime: 'audio/mpeg' };
    output.writePackageFile(icao, `audio/${name}`, apiPath, readSound(STATIC_SOUNDS, name), { audio });
  }
  const hasBoardingCalls = prefixes.includes(CALL_CHIME);
  if (!hasBoardingCalls) return;
  for (const { id } of readSpeechClips()) {
    const audio = { id, mime: 'audio/wav' };
    output.writePackageFile(icao, `speech/${id}.wav`, apiPath, readSound(SPEECH_FOLDER, `${id}.wav`), { audio });
  }
}
