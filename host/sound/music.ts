import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { AirportMusicCatalog } from '../../app/src/audio/music/catalog';
import { once } from '../../data/lib/once';
import { REPOSITORY } from '../../data/lib/sources';
import { MUSIC_FOLDER, readMusicPieces } from '../../data/sounds/made-sounds';
import { isSceneAirport, Refusal } from '../world/responses/api-request';

const ARTIST = 'Quillbay 示範音樂';
const readTracks = once(readMusicPieces);

/** Returns the response to GET /api/airport-music. All airports have the same three tracks. */
export function musicCatalog(airport: string): AirportMusicCatalog {
  const tracks = readTracks().map(({ id, title, sha256 }) => ({
    id,
    title,
    artist: ARTIST,
    audio_url: `/api/airport-music/${airport}/media/${sha256}`,
    cover_url: null,
  }));
  const playlist = { id: 'demonstration', name: '示範歌單', track_ids: tracks.map(({ id }) => id) };
  return { schema_version: 1, airport, playlists: [playlist], tracks };
}

/** Returns the MP3 file of a track, which is requested by its digest. */
export function readTrackFile(airport: string, digest: string): Promise<Buffer> {
  const track = readTracks().find(({ sha256 }) => sha256 === digest);
  if (!track || !isSceneAirport(airport)) throw new Refusal('no such music', 404);
  return readFile(join(REPOSITORY, MUSIC_FOLDER, `${track.id}.mp3`));
}
