import { type StreamChoice, streamPath } from '../../app/src/audio/pov/stream';
import { memoize } from '../../data/lib/once';
import { WAVE } from '../speech/synthesiser';
import { Refusal } from '../world/responses/api-request';
import { CALLING_AIRPORTS } from './call-words';
import { createCallPlan, SLOT_S, slotAt, VOICE_AFTER_S } from './calls';
import { mixStream } from './mix';
import { encodeSegment, SEGMENT_S } from './segment';

const LISTED_SEGMENTS = 8;
/**
 * Number of segments that can be loaded. This is more than the playlist contains, so that slow players can still load
 * the older ones.
 */
const AVAILABLE_SEGMENTS = 40;
const SCOPE = /^(?:airport|(?:metro|apm):[\w:.-]{1,60})$/;

export function readStreamChoice(query: URLSearchParams): StreamChoice {
  const airport = CALLING_AIRPORTS.find((icao) => icao === query.get('airport'));
  const listeningPlace = query.get('scope') ?? 'airport';
  const level = query.get('level') ?? '0';
  if (!airport || !SCOPE.test(listeningPlace) || !/^[0-4]$/.test(level))
    throw new Refusal('no such place to listen from');
  const isOn = (name: string) => query.get(name) !== '0';
  return {
    airport,
    listeningPlace,
    musicLevel: Number(level),
    boarding: isOn('boarding'),
    metro: isOn('metro'),
    ambience: isOn('ambience'),
  };
}

/** Creates the live sound of the simulated airports as an HLS stream. `now` is the host's time in Unix seconds. */
export function createLiveStream() {
  const callPlanOf = memoize(createCallPlan);
  const newestSegment = (now: number) => Math.floor(now / SEGMENT_S) - 1;

  function createPlaylist(choice: StreamChoice, now: number): string {
    const first = newestSegment(now) - LISTED_SEGMENTS + 1;
    const [, query] = streamPath(choice).split('?');
    const entries = Array.from({ length: LISTED_SEGMENTS }, (_, offset) => [
      `#EXT-X-PROGRAM-DATE-TIME:${new Date((first + offset) * SEGMENT_S * 1000).toISOString()}`,
      `#EXTINF:${SEGMENT_S.toFixed(3)},`,
      `segments/${first + offset}.mp3?${query}`,
    ]);
    const head = [
      '#EXTM3U',
      '#EXT-X-VERSION:3',
      `#EXT-X-TARGETDURATION:${SEGMENT_S}`,
      `#EXT-X-MEDIA-SEQUENCE:${first}`,
    ];
    return `${[...head, ...entries.flat()].join('\n')}\n`;
  }

  function createSegment(choice: StreamChoice, index: number, now: number): Promise<Buffer> {
    const age = newestSegment(now) - index;
    if (age < 0 || age >= AVAILABLE_SEGMENTS) throw new Refusal('the stream has no such segment now', 404);
    return encodeSegment(index, (stretch) => mixStream(choice, stretch, callPlanOf(choice.airport)));
  }

  /**
   * Returns the texts of the current boarding call and of the previous one. Both are needed, because listeners hear the
   * stream some seconds late.
   */
  async function createCaptions({ airport, boarding }: StreamChoice, now: number) {
    const slots = boarding ? [slotAt(now) - 1, slotAt(now)] : [];
    const calls = (await Promise.all(slots.map(callPlanOf(airport)))).filter((call) => call !== undefined);
    return Promise.all(
      calls.map(async ({ slot, notice, spec, voice }) => ({
        id: `${airport}-${slot}`,
        start: slot * SLOT_S,
        end: slot * SLOT_S + VOICE_AFTER_S + (await voice()).length / WAVE.rateHz,
        spec,
        row: { scheduled: notice.scheduled },
        key: notice.key,
      })),
    );
  }

  return { playlist: createPlaylist, segment: createSegment, captions: createCaptions };
}
