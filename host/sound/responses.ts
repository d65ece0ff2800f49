import type { HostSimulation } from '../server/clock';
import type { HostResponse } from '../server/router';
import { type ApiRequest, Refusal, readSceneAirport } from '../world/responses/api-request';
import { musicCatalog, readTrackFile } from './music';
import { createAnnouncementPlan } from './plan';
import { createLiveStream, readStreamChoice } from './stream';

const MUSIC_FILE = /^GET \/api\/airport-music\/(\w+)\/media\/(\w+)$/;
const STREAM_SEGMENT = /^GET \/api\/pov\/segments\/(\d+)\.mp3$/;

const json = (body: unknown): HostResponse => ({ status: 200, json: body });
const mp3 = (bytes: Uint8Array): HostResponse => ({ status: 200, bytes, contentType: 'audio/mpeg' });

/**
 * Creates the handler for requests about sound: the music, the boarding calls and the live stream. It returns undefined
 * for all other requests.
 */
export function createSoundHandler(simulation: HostSimulation) {
  const stream = createLiveStream();

  /**
   * Whether the host offers its live sound as a stream. It does not if the pages create the sound themselves, or if the
   * simulated clock does not run at normal speed.
   */
  function isStreamAvailable(): boolean {
    const pagesCreateSound = simulation.sound === 'scene';
    const isClockAtNormalSpeed = simulation.start.speed === 1;
    return !pagesCreateSound && isClockAtNormalSpeed;
  }

  function readStreamRequest(query: URLSearchParams) {
    if (!isStreamAvailable()) throw new Refusal('the live sound is not offered', 503);
    return readStreamChoice(query);
  }

  return async ({ method, path, query, body }: Pick<ApiRequest, 'method' | 'path' | 'query' | 'body'>) => {
    const endpoint = `${method} ${path}`;
    const now = simulation.now() / 1000;
    switch (endpoint) {
      case 'GET /api/airport-music':
        return json(musicCatalog(readSceneAirport(query)));
      case 'POST /api/app-audio/announcement-plan': {
        const plan = createAnnouncementPlan(body);
        // a missing recording is not an error: the app then requests the call from the speech synthesiser
        return plan ? json(plan) : { status: 204 };
      }
      case 'GET /api/pov/status':
        return json({ enabled: isStreamAvailable() });
      case 'GET /api/pov/captions': {
        const captions = await stream.captions(readStreamRequest(query), now);
        return json({ generation: simulation.start.real, captions });
      }
      case 'GET /api/pov/live.m3u8': {
        const playlist = stream.playlist(readStreamRequest(query), now);
        return { status: 200, bytes: Buffer.from(playlist), contentType: 'application/vnd.apple.mpegurl' };
      }
    }
    const musicFile = MUSIC_FILE.exec(endpoint);
    if (musicFile) {
      const [, airport, digest] = musicFile;
      return mp3(await readTrackFile(airport, digest));
    }
    const segment = STREAM_SEGMENT.exec(endpoint);
    if (segment) {
      const [, index] = segment;
      return mp3(await stream.segment(readStreamRequest(query), Number(index), now));
    }
    return undefined;
  };
}
