import { type AnnouncementPlan, PLAN_CONTRACT } from '../../app/src/audio/speech/assembly';
import { SPEECH_FORMAT } from '../../app/src/audio/speech/wav';
import { asRecord } from '../../app/src/core/readers';
import type { AnnouncementSpec } from '../../app/src/traffic/boarding/announcement-text';
import { once } from '../../data/lib/once';
import { readSpeechClips } from '../../data/sounds/made-sounds';
import { isSceneAirport, Refusal } from '../world/responses/api-request';
import { findClipsForCall } from './call-words';

const speechClips = once(readSpeechClips);

/**
 * Returns the response to POST /api/app-audio/announcement-plan: the recorded words of a boarding call in their order.
 * The app plays its own copies, and checks them by the digests in the response. Returns undefined if a word has no
 * recording.
 */
export function createAnnouncementPlan(body: unknown): AnnouncementPlan | undefined {
  const spec = readSpec(body);
  const { airport, version } = spec;
  if (!isSceneAirport(airport) || !version) throw new Refusal('no airport or no version');
  const spokenClips = findClipsForCall(spec, speechClips());
  if (!spokenClips) return undefined;
  const parts = spokenClips.map(({ clip, pauseS }) => ({
    id: clip.id,
    sha256: clip.sha256,
    silenceAfterFrames: Math.round(pauseS * SPEECH_FORMAT.sampleRate),
  }));
  return { contract: PLAN_CONTRACT, airport, version, ...SPEECH_FORMAT, parts };
}

/** Reads the data of a boarding call from a request. Keeps only texts, because the data has no other values. */
function readSpec(body: unknown): AnnouncementSpec & { version?: string } {
  const texts = Object.entries(asRecord(body)).filter(([, value]) => typeof value === 'string');
  return Object.fromEntries(texts) as AnnouncementSpec;
}
