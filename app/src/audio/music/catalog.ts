import { asRecord, type Fields, text } from '../../core/readers';

/** A track of the server's catalogue. Fields that are not listed here are passed on to the native player unchanged. */
export type MusicTrack = { id: string; title?: string; artist?: string; audio_url: string; cover_url: string | null };

export type AirportMusicCatalog = {
  schema_version: 1;
  airport: string;
  playlists: { id: string; name?: string; track_ids: string[] }[];
  tracks: MusicTrack[];
};

/**
 * Reads the server's catalogue. Throws unless all media come from our server, because the native player fetches any
 * URL.
 */
export function parseAirportMusicCatalog(payload: unknown, airport: string, apiBaseUrl: string): AirportMusicCatalog {
  const catalog = asRecord(payload);
  const { playlists, tracks } = catalog;
  const base = URL.canParse(apiBaseUrl) ? new URL(apiBaseUrl) : undefined;
  const isExpected = catalog['schema_version'] === 1 && catalog['airport'] === airport;
  if (
    base?.protocol !== 'https:' ||
    !isExpected ||
    !Array.isArray(playlists) ||
    !Array.isArray(tracks) ||
    playlists.length > 1
  )
    throw new Error('機場歌單資料不正確');

  const ids = new Set<unknown>();
  const checkedTracks = tracks.map(asRecord).map((track): Fields => {
    if (typeof track['id'] !== 'string' || ids.has(track['id'])) throw new Error('機場歌單曲目不正確');
    ids.add(track['id']);
    const cover = track['cover_url'] ?? null;
    return {
      ...track,
      title: text(track['title']),
      artist: text(track['artist']),
      audio_url: resolveMediaUrl(track['audio_url'], airport, base),
      cover_url: cover === null ? null : resolveMediaUrl(cover, airport, base),
    };
  });
  const checkedPlaylists = playlists.map(asRecord).map((playlist): Fields => {
    const { id, name, track_ids: trackIds } = playlist;
    if (typeof id !== 'string' || !Array.isArray(trackIds) || !trackIds.every((one) => ids.has(one)))
      throw new Error('機場歌單曲目不完整');
    return { ...playlist, name: text(name) };
  });
  if (checkedTracks.length > 0 && playlists.length === 0) throw new Error('機場歌單未指定');
  return { ...catalog, playlists: checkedPlaylists, tracks: checkedTracks } as AirportMusicCatalog;
}

function resolveMediaUrl(address: unknown, airport: string, base: URL): string {
  const href = typeof address === 'string' && URL.canParse(address, base) ? new URL(address, base).href : '';
  const folder = `${base.origin}/api/airport-music/${airport}/media/`;
  // Comparing the whole URL also rejects a user name, a query and a fragment.
  if (!href.startsWith(folder) || !/^[0-9a-f]{64}$/.test(href.slice(folder.length)))
    throw new Error('機場音樂來源不正確');
  return href;
}
