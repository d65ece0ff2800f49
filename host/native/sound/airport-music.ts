import type { Device } from '../device';
import { toLocalPath } from '../http-bridge';
import { createPluginEvents, type NativePlugin, nativeError, type Options } from '../plugin';

/** During announcements, the music is played at this share of its volume. */
const DUCKED_VOLUME_SHARE = 0.2;

export type SoundPluginOptions = { page: Window; device: Device; apiBaseUrl: () => Promise<string> };
type State = 'playing' | 'loading' | 'paused' | 'error' | 'stopped';
type Playlist = { owner: unknown; paths: string[]; index: number; state: State };

/** Simulates the native music player, which repeats a playlist. */
export function createAirportMusic({ page, device, apiBaseUrl }: SoundPluginOptions): NativePlugin {
  const events = createPluginEvents();
  let audio: HTMLAudioElement | undefined;
  let currentPlaylist: Playlist | undefined;
  let volume = 1;
  let isDucked = false;

  /** Returns the current playlist if the caller is its owner. */
  const playlistOf = ({ owner }: Options): Playlist | undefined =>
    currentPlaylist?.owner === owner ? currentPlaylist : undefined;

  /**
   * Returns the player's state. `volume` is the volume that the user has chosen, because the page shows it in its
   * control. During announcements, the music is quieter than that.
   */
  function status(options: Options) {
    const { owner } = options;
    const playlist = playlistOf(options);
    if (!playlist || !audio) return { owner, state: 'stopped' };
    const { state, index } = playlist;
    const duration = Number.isFinite(audio.duration) ? audio.duration : 0;
    return { owner, state, index, position: audio.currentTime, duration, volume };
  }

  function reportState(state: State): void {
    if (!currentPlaylist) return;
    currentPlaylist.state = state;
    events.emit('playback', status(currentPlaylist));
  }

  function createAudioElement(): HTMLAudioElement {
    const element = Object.assign(page.document.createElement('audio'), { id: 'host-airport-music', hidden: true });
    // Browsers send these events late. The element may be in another state by then, so its state is checked again.
    const onProgress = () => {
      const isPlaying = !element.paused && element.readyState > element.HAVE_CURRENT_DATA;
      if (isPlaying) reportState('playing');
    };
    element.addEventListener('playing', onProgress);
    element.addEventListener('timeupdate', onProgress);
    element.addEventListener('waiting', () => {
      if (!element.paused) reportState('loading');
    });
    element.addEventListener('pause', () => {
      const isPausedByUser = element.paused && !element.ended && !element.error;
      if (isPausedByUser) reportState('paused');
    });
    element.addEventListener('ended', () => {
      if (currentPlaylist) openTrack(currentPlaylist, currentPlaylist.index + 1);
    });
    element.addEventListener('error', () => reportState('error'));
    return page.document.body.appendChild(element);
  }

  function applyVolume(): void {
    if (audio) audio.volume = volume * (isDucked ? DUCKED_VOLUME_SHARE : 1);
  }

  function resume(): void {
    audio?.play().catch(({ name }: Error) => {
      const isSoundBlocked = name === 'NotAllowedError';
      if (isSoundBlocked) reportState('paused'); // the audio element reports all other errors by an event
    });
  }

  /** Plays a track of the playlist. After the last track comes the first one, and before the first the last. */
  function openTrack(playlist: Playlist, index: number): void {
    const { paths } = playlist;
    playlist.index = (index + paths.length) % paths.length;
    audio ??= createAudioElement();
    if (device.state.network === 'offline') {
      unload();
      reportState('error');
      return;
    }
    audio.src = paths[playlist.index]!;
    applyVolume();
    reportState('loading');
    resume();
  }

  function unload(): void {
    audio?.removeAttribute('src');
    audio?.load();
  }

  function configure({ volume: newVolume, duck }: Options): void {
    if (typeof newVolume === 'number') volume = Math.min(1, Math.max(0, newVolume));
    if (typeof duck === 'boolean') isDucked = duck;
    applyVolume();
  }

  return {
    name: 'AirportMusic',
    events,
    methods: {
      /** Plays a new list of `tracks`. Without them, continues the caller's current playlist. */
      async play(options) {
        const { owner, tracks } = options;
        if (!tracks && playlistOf(options)) {
          resume();
          return;
        }
        if (!Array.isArray(tracks) || tracks.length === 0) throw nativeError('沒有可播放的曲目。', 'INVALID_ARGUMENT');
        const apiOrigin = await apiBaseUrl();
        const paths = tracks.map((track) => toLocalPath(track?.audio_url, apiOrigin));
        currentPlaylist = { owner, paths, index: 0, state: 'loading' };
        configure(options);
        openTrack(currentPlaylist, 0);
      },
      pause(options) {
        if (playlistOf(options)) audio?.pause();
      },
      stop(options) {
        if (!playlistOf(options)) return;
        reportState('stopped');
        currentPlaylist = undefined;
        unload();
      },
      next(options) {
        const playlist = playlistOf(options);
        if (playlist) openTrack(playlist, playlist.index + 1);
      },
      previous(options) {
        const playlist = playlistOf(options);
        if (playlist) openTrack(playlist, playlist.index - 1);
      },
      // Other callers than the playlist's owner may use this, because announcements lower the volume. They may do so
      // even before there is a playlist.
      configure,
      status,
    },
  };
}
