import { type StreamChoice, streamPath } from '../../app/src/audio/pov/stream';
import { memoize } from '../../data/lib/once';
import { WAVE } from '../speech/synthesiser';
import { Refusal } from '../world/responses/api-request';
import { BOARDING_CALL_AIRPORTS } from './call-words';
import { type BoardingCall, createBoardingCallLookup, TIME_SLOT_S, timeSlotAt, VOICE_DELAY_S } from './calls';
import { mixStream } from './mix';
import { encodeSegment, SEGMENT_S } from './segment';

const LISTED_SEGMENTS = 8;
/**
 * Number of segments that can be loaded. This is more than the playlist contains, so that slow players can still load
 * the older ones.
 */
const AVAILABLE_SEGMENTS = 40;
const MUSIC_LEVEL = /^[0-4]$/;
const LISTENING_PLACE = /^(?:airport|(?:metro|apm):[\w:.-]{1,60})$/;

/** Reads which sounds a listener wants to hear, and where. */
export function readStreamChoice(query: URLSearchParams): StreamChoice {
  const airport = BOARDING_CALL_AIRPORTS.find((icao) => icao === query.get('airport'));
  const listeningPlace = query.get('scope') ?? 'airport';
  const musicLevel = query.get('level') ?? '0';
  if (!airport || !LISTENING_PLACE.test(listeningPlace) || !MUSIC_LEVEL.test(musicLevel))
    throw new Refusal('no such place to listen from');
  const isOn = (name: string) => query.get(name) !== '0';
  return {
    airport,
    listeningPlace,
    musicLevel: Number(musicLevel),
    boarding: isOn('boarding'),
    metro: isOn('metro'),
    ambience: isOn('ambience'),
  };
}

/**
 * Creates the live sound of the simulated airports as an HLS stream. The functions that it returns take the host's time
 * as `now`, in Unix seconds.
 */
export function createLiveStream() {
  const boardingCallLookupOf = memoize(createBoardingCallLookup);
  const newestSegmentIndex = (now: number) => Math.floor(now / SEGMENT_S) - 1;

  function createPlaylist(choice: StreamChoice, now: number): string {
    const firstSegment = newestSegmentIndex(now) - LISTED_SEGMENTS + 1;
    const [, query] = streamPath(choice).split('?'); // segments are requested with the same parameters as the playlist
    const lines = [
      '#EXTM3U',
      '#EXT-X-VERSION:3',
      `#EXT-X-TARGETDURATION:${SEGMENT_S}`,
      `#EXT-X-MEDIA-SEQUENCE:${firstSegment}`,
    ];
    for (let segment = firstSegment; segment < firstSegment + LISTED_SEGMENTS; segment++) {
      lines.push(
        `#EXT-X-PROGRAM-DATE-TIME:${new Date(segment * SEGMENT_S * 1000).toISOString()}`,
        `#EXTINF:${SEGMENT_S.toFixed(3)},`,
        `segments/${segment}.mp3?${query}`,
      );
    }
    return `${lines.join('\n')}\n`;
  }

  function createSegment(choice: StreamChoice, index: number, now: number): Promise<Buffer> {
    const newerSegmentCount = newestSegmentIndex(now) - index;
    if (newerSegmentCount < 0 || newerSegmentCount >= AVAILABLE_SEGMENTS)
      throw new Refusal('the stream has no such segment now', 404);
    const getBoardingCall = boardingCallLookupOf(choice.airport);
    return encodeSegment(index, (range) => mixStream(choice, range, getBoardingCall));
  }

  /**
   * Returns the texts of the current boarding call and of the previous one. Both are needed, because listeners hear the
   * stream some seconds late.
   */
  async function createCaptions({ airport, boarding }: StreamChoice, now: number) {
    if (!boarding) return [];
    const getBoardingCall = boardingCallLookupOf(airport);
    const currentSlot = timeSlotAt(now);
    const calls = await Promise.all([getBoardingCall(currentSlot - 1), getBoardingCall(currentSlot)]);
    return Promise.all(calls.filter((call) => call !== undefined).map((call) => describeBoardingCall(airport, call)));
  }

  return { playlist: createPlaylist, segment: createSegment, captions: createCaptions };
}

/** Returns the data of a boarding call, from which the app creates the text. `start` and `end` are Unix seconds. */
async function describeBoardingCall(
  airport: string,
  { timeSlot, notice, spec: announcement, voiceSamples }: BoardingCall,
) {
  const start = timeSlot * TIME_SLOT_S;
  const voiceS = (await voiceSamples()).length / WAVE.rateHz;
  return {
    id: `${airport}-${timeSlot}`,
    start,
    end: start + VOICE_DELAY_S + voiceS,
    spec: announcement,
    row: { scheduled: notice.scheduled }, // what the app needs of the flight's row on the board
    key: notice.key,
  };
}
