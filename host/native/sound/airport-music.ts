import type { Device } from '../device';
import { toLocalPath } from '../http-bridge';
import { createPluginEvents, type NativePlugin, nativeError, type Options } from '../plugin';

const DUCKED_VOLUME_SHARE = 0.2;

export type SoundPluginOptions = { page: Window; device: Device; apiBaseUrl: () => Promise<string> };
type State = 'playing' | 'loading' | 'paused' | 'error' | 'stopped';
type Playlist = { owner: unknown; paths: string[]; index: number; state: State };

/** Simulates the native music player, which repeats a playlist. */
export function createAirportMusic({ page, device, apiBaseUrl }: SoundPluginOptions): NativePlugin {
  const events = createPluginEvents();
  let audio: HTMLAudioElement | undefined;
  let list: Playlist | undefined;
  let volume = 1;
  let ducked = false;

  /**
   * Returns the player's state. `volume` is the volume that the user has chosen, because the page shows it in its
   * control. During announcements, the music is quieter than that.
   */
  function status({ owner }: Options) {
    if (!list || !audio || list.owner !== owner) return { owner, state: 'stopped' };
    const duration = Number.isFinite(audio.duration) ? audio.duration : 0;
    return { owner, state: list.state, index: list.index, position: audio.currentTime, duration, volume };
  }

  function reportState(state: State): void {
    if (!list) return;
    list.state = state;
    events.emit('playback', status(list));
  }

  function createElement(): HTMLAudioElement {
    const created = Object.assign(page.document.createElement('audio'), { id: 'host-airport-music', hidden: true });
    const onProgress = () =>
      !created.paused && created.readyState > created.HAVE_CURRENT_DATA && reportState('playing');
    created.addEventListener('playing', onProgress);
    created.addEventListener('timeupdate', onProgress);
    created.addEventListener('waiting', () => !created.paused && reportState('loading'));
    created.addEventListener(
      'pause',
      () => created.paused && !created.ended && !created.error && reportState('paused'),
    );
    created.addEventListener('ended', () => list && openTrack(list, list.index + 1));
    created.addEventListener('error', () => reportState('error'));
    return page.document.body.appendChild(created);
  }

  function applyVolume(): void {
    if (audio) audio.volume = volume * (ducked ? DUCKED_VOLUME_SHARE : 1);
  }

  function resume(): void {
    // only handle blocked sound here: the audio element reports all other errors by an event
    audio?.play().catch(({ name }: Error) => name === 'NotAllowedError' && reportState('paused'));
  }

  function openTrack(playlist: Playlist, index: number): void {
    audio ??= createElement();
    playlist.index = (index + playlist.paths.length) % playlist.paths.length;
    if (device.state.network === 'offline') {
      unload();
      reportState('error');
      return;
    }
    audio.src = playlist.paths[playlist.index];
    applyVolume();
    reportState('loading');
    resume();
  }

  function unload(): void {
    audio?.removeAttribute('src');
    audio?.load();
  }

  function configure(options: Options): void {
    if (typeof options['volume'] === 'number') volume = Math.min(1, Math.max(0, options['volume']));
    if (typeof options['duck'] === 'boolean') ducked = options['duck'];
    applyVolume();
  }

  /** Creates a handler that does nothing if the caller is not the owner of the current playlist. */
  const forOwner = (act: (playlist: Playlist) => void) => (options: Options) => {
    if (list && list.owner === options['owner']) act(list);
  };

  return {
    name: 'AirportMusic',
    events,
    methods: {
      async play(options) {
        const { owner, tracks } = options;
        if (!tracks && list && list.owner === owner) return resume();
        if (!Array.isArray(tracks) || !tracks.length) throw nativeError('沒有可播放的曲目。', 'INVALID_ARGUMENT');
        const origin = await apiBaseUrl();
        const paths = await Promise.all(tracks.map((track) => toLocalPath(track?.audio_url, undefined, origin)));
        list = { owner, paths, index: 0, state: 'loading' };
        configure(options);
        return openTrack(list, 0);
      },
      pause: forOwner(() => audio?.pause()),
      stop: forOwner(() => {
        reportState('stopped');
        list = undefined;
        unload();
      }),
      next: forOwner((playlist) => openTrack(playlist, playlist.index + 1)),
      previous: forOwner((playlist) => openTrack(playlist, playlist.index - 1)),
      configure, // has no owner check, because an announcement may lower the volume before any playlist starts
      status,
    },
  };
}
