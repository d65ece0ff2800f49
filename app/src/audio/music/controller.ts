import { asRecord, isFiniteNumber } from '../../core/readers';
import { isPageVisible } from '../../runtime/page/page-visibility';
import { isAbortError } from '../../runtime/requests/app-fetch';
import { readStoredJson, writeStored } from '../../runtime/settings/storage';
import type { AirportMusicCatalog, MusicTrack } from './catalog';
import { AirportMusic, type AirportMusicPlayback, type AirportMusicPlugin } from './plugin';

const DEFAULT_VOLUME = 0.35;
const CATALOG_MS = 15_000;
const MESSAGES = {
  reading: '正在讀取機場歌單…',
  loading: '正在載入音樂…',
  empty: '此機場尚未設定有曲目的音樂歌單',
  timedOut: '讀取歌單逾時，請重試播放。',
  failed: '機場音樂暫時無法播放，請重試。',
  broken: '機場音樂播放中斷，請重新播放。',
};

export type AirportMusicState = {
  track: MusicTrack | null;
  playlistName: string;
  /** Seconds. */
  position: number;
  duration: number;
  muted: boolean;
  wantsPlayback: boolean;
  playing: boolean;
  /** 0 while muted. */
  volume: number;
  message: string;
};

export type AirportMusicOptions = {
  airport: string;
  fetchCatalog(airport: string, options: { signal: AbortSignal }): Promise<AirportMusicCatalog>;
  storage?: Storage;
  context?: string;
  onState?(state: AirportMusicState): void;
  canStart?(): boolean;
  plugin?: AirportMusicPlugin;
};

export type AirportMusicController = ReturnType<typeof createAirportMusicController>;

const passOver = (call: Promise<unknown>): Promise<unknown> =>
  call.catch((cause) => console.warn('The music player did not follow', cause));

/** What the user wants of the airport's music, and what the native player reports of it. */
export function createAirportMusicController({
  airport,
  fetchCatalog,
  storage,
  context = 'android-map',
  onState,
  canStart = isPageVisible,
  plugin = AirportMusic,
}: AirportMusicOptions) {
  const owner = crypto.randomUUID();
  const volumeKey = `airport-music-v1:${airport}:${context}`;
  const stored = asRecord(readStoredJson(volumeKey, storage))['volume'];
  const current: AirportMusicState = {
    track: null,
    playlistName: '',
    position: 0,
    duration: 0,
    muted: true,
    wantsPlayback: false,
    playing: false,
    volume: isFiniteNumber(stored) && stored > 0 ? Math.min(stored, 1) : DEFAULT_VOLUME,
    message: '',
  };
  let tracks: MusicTrack[] = [];
  /** The native player holds this playlist. */
  let loaded = false;
  let ducked = false;
  let disposed = false;
  let generation = 0;
  let request: AbortController | undefined;

  const state = (): AirportMusicState => ({ ...current, volume: current.muted ? 0 : current.volume });

  function report(changes: Partial<AirportMusicState> = {}): void {
    Object.assign(current, changes);
    onState?.(state());
  }

  function onPlayback(event: AirportMusicPlayback): void {
    if (disposed || event.owner !== owner) return;
    const { index, position, duration, volume, state: reported, reason } = event;
    if (Number.isInteger(index)) current.track = tracks[index!] ?? current.track;
    if (isFiniteNumber(position)) current.position = position;
    if (isFiniteNumber(duration)) current.duration = duration;
    if (isFiniteNumber(volume) && volume > 0) current.volume = volume;
    current.playing = reported === 'playing';
    if (reported === 'error' || reported === 'stopped') loaded = current.wantsPlayback = false;

    if (reported === 'playing' || reported === 'loading')
      report({ muted: false, wantsPlayback: true, message: reported === 'loading' ? MESSAGES.loading : '' });
    else if (reported === 'paused')
      report({ wantsPlayback: current.wantsPlayback && reason === 'interruption', message: '' });
    else report(reported === 'error' ? { message: MESSAGES.broken } : {});
  }

  const registration = plugin.addListener('playback', onPlayback);
  const registered = passOver(registration);

  function cancelStart(): void {
    generation++;
    request?.abort();
    request = undefined;
  }

  async function readCatalog(): Promise<AirportMusicCatalog> {
    const own = new AbortController();
    const timer = setTimeout(() => own.abort(), CATALOG_MS);
    request = own;
    try {
      return await fetchCatalog(airport, { signal: own.signal });
    } finally {
      clearTimeout(timer);
      if (request === own) request = undefined;
    }
  }

  async function start(isCurrent: () => boolean): Promise<void> {
    const isWanted = () => isCurrent() && !current.muted && current.wantsPlayback;
    await registration;
    if (!isCurrent()) return;
    if (loaded) {
      const status = await plugin.status({ owner });
      if (!isWanted() || !canStart()) return;
      if (status.state === 'stopped' || status.state === 'error') loaded = false;
    }
    if (loaded) return void (await plugin.play({ owner }));

    const catalog = await readCatalog();
    if (!isWanted() || !canStart()) return;
    const [playlist] = catalog.playlists;
    tracks = playlist?.track_ids.flatMap((id) => catalog.tracks.find((track) => track.id === id) ?? []) ?? [];
    current.playlistName = playlist?.name ?? '';
    if (tracks.length === 0) return report({ wantsPlayback: false, muted: true, message: MESSAGES.empty });

    Object.assign(current, { track: tracks[0], position: 0, duration: 0 });
    loaded = true;
    await plugin.play({ owner, airport, tracks, volume: current.volume });
    if (isWanted()) return;
    // Where the user has pressed play again meanwhile, the music is that newer start's.
    if (!disposed && current.wantsPlayback && !current.muted) return;
    loaded = false;
    await passOver(plugin.pause({ owner }));
  }

  async function play(): Promise<void> {
    if (disposed || !canStart()) return;
    cancelStart();
    const own = generation;
    const isCurrent = () => !disposed && own === generation;
    report({ muted: false, wantsPlayback: true, message: loaded ? '' : MESSAGES.reading });
    try {
      await start(isCurrent);
    } catch (cause) {
      if (!isCurrent()) return;
      console.warn('The music did not start', cause);
      loaded = false;
      report({ playing: false, wantsPlayback: false, message: MESSAGES[isAbortError(cause) ? 'timedOut' : 'failed'] });
    }
  }

  function pause(): void {
    cancelStart();
    void passOver(plugin.pause({ owner }));
    report({ wantsPlayback: false, playing: false, message: '' });
  }

  async function setMuted(muted: boolean): Promise<void> {
    if (!muted) return play();
    current.muted = true;
    pause();
  }

  async function setVolume(value: number): Promise<void> {
    if (!isFiniteNumber(value)) return;
    if (value <= 0) return setMuted(true);
    const volume = Math.min(value, 1);
    current.volume = volume;
    writeStored(volumeKey, JSON.stringify({ volume }), storage);
    if (current.muted) return play();
    void passOver(plugin.configure({ owner, volume }));
    report();
  }

  async function skip(direction: 'next' | 'previous'): Promise<void> {
    if (current.muted || disposed || !loaded || !canStart()) return;
    current.wantsPlayback = true;
    await passOver(plugin[direction]({ owner }));
  }

  /** `duck`: something else is to be heard over the music. */
  function tick(duck: boolean): void {
    if (disposed || duck === ducked) return;
    ducked = duck;
    void passOver(plugin.configure({ owner, duck }));
  }

  report();
  return {
    state,
    play,
    pause,
    setMuted,
    setVolume,
    toggle: async () => (current.wantsPlayback && !current.muted ? pause() : play()),
    next: () => skip('next'),
    previous: () => skip('previous'),
    tick,
    /** The page is out of sight. What the native player has goes on. */
    suspend(): void {
      tick(false);
      if (!request) return;
      cancelStart();
      report({ wantsPlayback: false, message: '' });
    },
    async resume(): Promise<void> {
      await registered;
      if (disposed) return;
      const asked = generation;
      // What the player says of the time before play was pressed no longer matters.
      await passOver(plugin.status({ owner }).then((status) => asked === generation && onPlayback(status)));
    },
    dispose(): void {
      if (disposed) return;
      cancelStart();
      disposed = true;
      void passOver(registration.then((listener) => listener.remove()));
      void passOver(plugin.stop({ owner }));
    },
  };
}
