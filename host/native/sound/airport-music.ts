import type { Device } from '../device';
import { localPath } from '../http-bridge';
import { createPluginEvents, nativeError, type Options, type StandIn } from '../stand-in';

const DUCKED_SHARE = 0.2;

export type SoundPluginOptions = { page: Window; device: Device; apiBaseUrl: () => Promise<string> };
type State = 'playing' | 'loading' | 'paused' | 'error' | 'stopped';
type Playlist = { owner: unknown; paths: string[]; index: number; state: State };

/** The native music player. It repeats one playlist. */
export function createAirportMusic({ page, device, apiBaseUrl }: SoundPluginOptions): StandIn {
  const events = createPluginEvents();
  let audio: HTMLAudioElement | undefined;
  let list: Playlist | undefined;
  let volume = 1;
  let ducked = false;

  /**
   * Returns the state. `volume` is the chosen one even while the music is quieter, because the page shows it in its
   * control.
   */
  function status({ owner }: Options) {
    if (!list || !audio || list.owner !== owner) return { owner, state: 'stopped' };
    const duration = Number.isFinite(audio.duration) ? audio.duration : 0;
    return { owner, state: list.state, index: list.index, position: audio.currentTime, duration, volume };
  }

  function report(state: State): void {
    if (!list) return;
    list.state = state;
    events.emit('playback', status(list));
  }

  function createElement(): HTMLAudioElement {
    const made = Object.assign(page.document.createElement('audio'), { id: 'host-airport-music', hidden: true });
    const onProgress = () => !made.paused && made.readyState > made.HAVE_CURRENT_DATA && report('playing');
    made.addEventListener('playing', onProgress);
    made.addEventListener('timeupdate', onProgress);
    made.addEventListener('waiting', () => !made.paused && report('loading'));
    made.addEventListener('pause', () => made.paused && !made.ended && !made.error && report('paused'));
    made.addEventListener('ended', () => list && open(list, list.index + 1));
    made.addEventListener('error', () => report('error'));
    return page.document.body.appendChild(made);
  }

  function applyVolume(): void {
    if (audio) audio.volume = volume * (ducked ? DUCKED_SHARE : 1);
  }

  function resume(): void {
    // All other errors are reported by an event of the element.
    audio?.play().catch(({ name }: Error) => name === 'NotAllowedError' && report('paused'));
  }

  function open(playlist: Playlist, index: number): void {
    audio ??= createElement();
    playlist.index = (index + playlist.paths.length) % playlist.paths.length;
    if (device.state.network === 'offline') {
      unload();
      report('error');
      return;
    }
    audio.src = playlist.paths[playlist.index];
    applyVolume();
    report('loading');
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

  /** Creates a handler that ignores calls of other owners. */
  const owned = (act: (playlist: Playlist) => void) => (options: Options) => {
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
        const paths = await Promise.all(tracks.map((track) => localPath(track?.audio_url, undefined, origin)));
        list = { owner, paths, index: 0, state: 'loading' };
        configure(options);
        return open(list, 0);
      },
      pause: owned(() => audio?.pause()),
      stop: owned(() => {
        report('stopped');
        list = undefined;
        unload();
      }),
      next: owned((playlist) => open(playlist, playlist.index + 1)),
      previous: owned((playlist) => open(playlist, playlist.index - 1)),
      configure, // also allowed before a playlist starts, because an announcement may already be playing
      status,
    },
  };
}
