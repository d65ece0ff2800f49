import type Hls from 'hls.js';
import { toLocalPath } from '../http-bridge';
import { createPluginEvents, type NativePlugin, nativeError, type Options } from '../plugin';
import type { SoundPluginOptions } from './airport-music';

const PLAYER_SCRIPT = '/__host/stream-player.js';
const PROGRESS_CHECK_MS = 500;
/** If the stream should play but does not advance for this time, it has failed. */
const MAX_STALLED_MS = 20_000;
const GESTURES = ['pointerup', 'keydown'];

type State = 'starting' | 'playing' | 'paused' | 'error' | 'stopped';
/** Why a stream was paused, if the user has not paused it: "preview" while the user tries out another sound. */
type PauseReason = 'preview';
/** A live stream. `removePlayer` is undefined until its player has been created. */
type Stream = { owner: unknown; url: unknown; state?: State; removePlayer?: () => void };

/**
 * Simulates the native player for an airport's live stream. It reports "playing" only while the stream really advances.
 */
export function createPovAudio({ page, device, apiBaseUrl }: SoundPluginOptions): NativePlugin {
  const events = createPluginEvents();
  let currentStream: Stream | undefined;
  let playerClass: Promise<typeof Hls> | undefined;

  /** Loads the script with the stream player, once. After a failure, the next call tries again. */
  function loadPlayerClass(): Promise<typeof Hls> {
    playerClass ??= new Promise((resolve, reject) => {
      const script = Object.assign(page.document.createElement('script'), { src: PLAYER_SCRIPT });
      script.onload = () => resolve((page as Window & { Hls?: typeof Hls }).Hls!);
      script.onerror = () => {
        playerClass = undefined;
        reject(nativeError('桌面主機沒有回應，請確認它仍在執行。', 'HOST_UNREACHABLE'));
      };
      page.document.head.append(script);
    });
    return playerClass;
  }

  function reportState(stream: Stream, state: State, reason?: PauseReason): void {
    if (stream.state === state) return;
    stream.state = state;
    events.emit('playback', { owner: stream.owner, url: stream.url, state, reason });
  }

  /**
   * Disconnects from the current stream, and reports the new state to the page. Pausing disconnects, too, because a
   * live stream cannot continue where it was paused. To resume, the page starts a new stream.
   */
  function disconnectStream(newState: 'paused' | 'error' | 'stopped', pauseReason?: PauseReason): void {
    const stream = currentStream;
    if (!stream) return;
    currentStream = undefined;
    stream.removePlayer?.();
    reportState(stream, newState, pauseReason);
  }

  /** Reports regularly whether the stream advances, and ends it after a long interruption. Returns the timer. */
  function watchProgress(stream: Stream, audio: HTMLAudioElement) {
    let couldAdvance = false;
    let previousTimeS = 0;
    let stalledMs = 0;
    return setInterval(() => {
      const canAdvance = !audio.paused && !audio.seeking && audio.readyState > audio.HAVE_CURRENT_DATA;
      const hasAdvanced = canAdvance && couldAdvance && audio.currentTime > previousTimeS;
      couldAdvance = canAdvance;
      previousTimeS = audio.currentTime;

      const isWaitingForGesture = audio.paused;
      if (hasAdvanced || isWaitingForGesture) stalledMs = 0;
      else stalledMs += PROGRESS_CHECK_MS;
      if (stalledMs > MAX_STALLED_MS) disconnectStream('error');
      else reportState(stream, hasAdvanced ? 'playing' : 'starting');
    }, PROGRESS_CHECK_MS);
  }

  function startPlayer(stream: Stream, Player: typeof Hls, path: string): void {
    const audio = Object.assign(page.document.createElement('audio'), { id: 'host-pov-audio', hidden: true });
    const player = new Player({ backBufferLength: 0, liveSyncDurationCount: 3, liveMaxLatencyDurationCount: 6 });
    const progressTimer = watchProgress(stream, audio);

    // Browsers block sound until the first click or key press. `play` then fails, and the next gesture tries again.
    const playIfPaused = () => {
      if (audio.paused) audio.play().catch(() => undefined);
    };
    for (const type of GESTURES) page.addEventListener(type, playIfPaused, true);

    stream.removePlayer = () => {
      clearInterval(progressTimer);
      for (const type of GESTURES) page.removeEventListener(type, playIfPaused, true);
      player.destroy();
      audio.remove();
    };
    audio.addEventListener('pause', () => {
      const isPausedByMediaKeys = currentStream === stream;
      if (isPausedByMediaKeys) disconnectStream('paused');
    });
    player.on(Player.Events.ERROR, (_, { fatal }) => {
      if (fatal) disconnectStream('error');
    });
    page.document.body.append(audio);
    player.loadSource(path);
    player.attachMedia(audio);
    playIfPaused();
  }

  device.subscribe(({ network }) => {
    if (network === 'offline') disconnectStream('error');
  });
  const isOwner = ({ owner }: Options) => currentStream?.owner === owner;

  return {
    name: 'POVAudio',
    events,
    methods: {
      async play({ owner, url }) {
        if (device.state.network === 'offline') throw nativeError('目前沒有可用網路。', 'OFFLINE');
        const stream: Stream = { owner, url };
        currentStream?.removePlayer?.();
        currentStream = stream;
        const path = toLocalPath(url, await apiBaseUrl());
        const Player = await loadPlayerClass();
        const wasReplacedOrDisconnected = currentStream !== stream;
        if (wasReplacedOrDisconnected) return;
        reportState(stream, 'starting');
        startPlayer(stream, Player, path);
      },
      pause(options) {
        const pauseReason = options['preview'] ? 'preview' : undefined;
        if (isOwner(options)) disconnectStream('paused', pauseReason);
      },
      stop(options) {
        if (isOwner(options)) disconnectStream('stopped');
      },
    },
  };
}
