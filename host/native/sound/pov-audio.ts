import type Hls from 'hls.js';
import { toLocalPath } from '../http-bridge';
import { createPluginEvents, type NativePlugin, nativeError, type Options } from '../plugin';
import type { SoundPluginOptions } from './airport-music';

const PLAYER_SCRIPT = '/__host/stream-player.js';
const WATCH_MS = 500;
/** If the stream should play but does not advance for this time, it has failed. */
const STALLED_MS = 20_000;
const GESTURES = ['pointerup', 'keydown'];

type State = 'starting' | 'playing' | 'paused' | 'error' | 'stopped';
/** The current live stream. `end` stops it and removes its audio element. */
type Stream = { owner: unknown; url: unknown; state?: State; end?: (() => void) | undefined };

/**
 * Simulates the native player for an airport's live stream. It reports "playing" only while the stream really advances.
 */
export function createPovAudio({ page, device, apiBaseUrl }: SoundPluginOptions): NativePlugin {
  const events = createPluginEvents();
  let current: Stream | undefined;
  let library: Promise<typeof Hls> | undefined;

  function loadPlayer(): Promise<typeof Hls> {
    library ??= new Promise((resolve, reject) => {
      const script = Object.assign(page.document.createElement('script'), { src: PLAYER_SCRIPT });
      script.onload = () => resolve((page as Window & { Hls?: typeof Hls }).Hls!);
      script.onerror = () => {
        library = undefined;
        reject(nativeError('桌面主機沒有回應，請確認它仍在執行。', 'HOST_UNREACHABLE'));
      };
      page.document.head.append(script);
    });
    return library;
  }

  function reportState(stream: Stream, state: State, reason?: string): void {
    if (stream.state === state) return;
    stream.state = state;
    events.emit('playback', { owner: stream.owner, url: stream.url, state, reason });
  }

  function endStream(state: State, reason?: string): void {
    const stream = current;
    current = undefined;
    stream?.end?.();
    if (stream) reportState(stream, state, reason);
  }

  function startStream(stream: Stream, Player: typeof Hls, path: string): void {
    const audio = Object.assign(page.document.createElement('audio'), { id: 'host-pov-audio', hidden: true });
    const player = new Player({ backBufferLength: 0, liveSyncDurationCount: 3, liveMaxLatencyDurationCount: 6 });
    let lastTime: number | undefined;
    let stalledMs = 0;

    // Fails before the first click or key press, because browsers block sound until then. The next gesture tries again.
    const play = () => void (audio.paused && audio.play().catch(() => undefined));
    const watch = setInterval(() => {
      const time =
        audio.paused || audio.seeking || audio.readyState <= audio.HAVE_CURRENT_DATA ? undefined : audio.currentTime;
      const advances = time !== undefined && lastTime !== undefined && time > lastTime;
      lastTime = time;
      stalledMs = advances || audio.paused ? 0 : stalledMs + WATCH_MS;
      if (stalledMs > STALLED_MS) endStream('error');
      else reportState(stream, advances ? 'playing' : 'starting');
    }, WATCH_MS);
    stream.end = () => {
      clearInterval(watch);
      for (const type of GESTURES) page.removeEventListener(type, play, true);
      player.destroy();
      audio.remove();
    };

    for (const type of GESTURES) page.addEventListener(type, play, true);
    audio.addEventListener('pause', () => current === stream && endStream('paused')); // paused by the system's media keys
    player.on(Player.Events.ERROR, (_, { fatal }) => fatal && endStream('error'));
    page.document.body.append(audio);
    player.loadSource(path);
    player.attachMedia(audio);
    play();
  }

  device.subscribe(({ network }) => network === 'offline' && endStream('error'));
  const isOwner = ({ owner }: Options) => current?.owner === owner;

  return {
    name: 'POVAudio',
    events,
    methods: {
      async play({ owner, url }) {
        if (device.state.network === 'offline') throw nativeError('目前沒有可用網路。', 'OFFLINE');
        const stream: Stream = { owner, url };
        current?.end?.();
        current = stream;
        const path = await toLocalPath(url, undefined, await apiBaseUrl());
        const Player = await loadPlayer();
        if (current !== stream) return;
        reportState(stream, 'starting');
        startStream(stream, Player, path);
      },
      pause: (options) => void (isOwner(options) && endStream('paused', options['preview'] ? 'preview' : undefined)),
      stop: (options) => void (isOwner(options) && endStream('stopped')),
    },
  };
}
