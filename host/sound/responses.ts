import type { HostClock } from '../server/clock';
import type { HostResponse } from '../server/router';
import { type ApiRequest, Refusal, readSceneAirport } from '../world/responses/api-request';
import { musicCatalog, musicFile } from './music';
import { createAnnouncementPlan } from './plan';
import { createLiveStream, readStreamChoice } from './stream';

const MUSIC_FILE = /^GET \/api\/airport-music\/(\w+)\/media\/(\w+)$/;
const SEGMENT = /^GET \/api\/pov\/segments\/(\d+)\.mp3$/;

const json = (body: unknown): HostResponse => ({ status: 200, json: body });
const mp3 = (bytes: Uint8Array): HostResponse => ({ status: 200, bytes, contentType: 'audio/mpeg' });

/**
 * Creates the handler for requests about sound: the music, the boarding calls and the live stream. It returns undefined
 * for all other requests.
 */
export function createSoundHandler(clock: HostClock) {
  const stream = createLiveStream();
  /**
   * Whether the host offers its live stream. The stream plays at normal speed, so it is off if the host's clock runs
   * faster or slower.
   */
  const isOffered = () => clock.sound !== 'scene' && clock.start.speed === 1;

  function readChoice(query: URLSearchParams) {
    if (!isOffered()) throw new Refusal('the live sound is not offered', 503);
    return readStreamChoice(query);
  }

  return async ({ method, path, query, body }: Pick<ApiRequest, 'method' | 'path' | 'query' | 'body'>) => {
    const endpoint = `${method} ${path}`;
    const now = clock.now() / 1000;
    switch (endpoint) {
      case 'GET /api/airport-music':
        return json(musicCatalog(readSceneAirport(query)));
      case 'POST /api/app-audio/announcement-plan': {
        const plan = createAnnouncementPlan(body);
        // a missing clip is not an error: the app then requests the call from the speech synthesiser
        return plan ? json(plan) : { status: 204 };
      }
      case 'GET /api/pov/status':
        return json({ enabled: isOffered() });
      case 'GET /api/pov/captions':
        return json({ generation: clock.start.real, captions: await stream.captions(readChoice(query), now) });
      case 'GET /api/pov/live.m3u8': {
        const bytes = Buffer.from(stream.playlist(readChoice(query), now));
        return { status: 200, bytes, contentType: 'application/vnd.apple.mpegurl' };
      }
    }
    const [, airport, digest] = MUSIC_FILE.exec(endpoint) ?? [];
    if (digest) return mp3(await musicFile(airport, digest));
    const [, index] = SEGMENT.exec(endpoint) ?? [];
    return index ? mp3(await stream.segment(readChoice(query), Number(index), now)) : undefined;
  };
}
