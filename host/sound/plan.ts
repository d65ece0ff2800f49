import { type AnnouncementPlan, PLAN_CONTRACT } from '../../app/src/audio/speech/assembly';
import { SPEECH_FORMAT } from '../../app/src/audio/speech/wav';
import { asRecord } from '../../app/src/core/readers';
import type { AnnouncementSpec } from '../../app/src/traffic/boarding/announcement-text';
import { once } from '../../data/lib/once';
import { readSpeechClips } from '../../data/sounds/made-sounds';
import { isSceneAirport, Refusal } from '../world/responses/api-request';
import { splitIntoWords } from './call-words';

const speechClips = once(readSpeechClips);

/**
 * Returns the response to POST /api/app-audio/announcement-plan: the sound clips of a boarding call, in their order.
 * The app plays its own copies, and compares their digests with these. Returns undefined if a word has no clip.
 */
export function createAnnouncementPlan(body: unknown): AnnouncementPlan | undefined {
  const texts = Object.entries(asRecord(body)).filter(([, value]) => typeof value === 'string');
  const spec = Object.fromEntries(texts) as AnnouncementSpec & { version?: string };
  const { airport, version } = spec;
  if (!isSceneAirport(airport) || !version) throw new Refusal('no airport or no version');
  const words = splitIntoWords(spec, speechClips());
  if (!words) return undefined;
  const parts = words.map(({ word: { id, sha256 }, pauseS }) => ({
    id,
    sha256,
    silenceAfterFrames: Math.round(pauseS * SPEECH_FORMAT.sampleRate),
  }));
  return { contract: PLAN_CONTRACT, airport, version, ...SPEECH_FORMAT, parts };
}
