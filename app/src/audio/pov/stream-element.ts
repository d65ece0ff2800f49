import type Hls from 'hls.js';

const HLS_TYPE = 'application/vnd.apple.mpegurl';
const PLAYER_SETTINGS = {
  enableWorker: true,
  maxBufferLength: 12,
  maxMaxBufferLength: 18,
  backBufferLength: 0,
  liveSyncDurationCount: 3,
  liveMaxLatencyDurationCount: 6,
};
const LIVE_EDGE = { marginS: 6, minSkipS: 3 };

export type StreamPlayer = Pick<Hls, 'destroy' | 'startLoad' | 'stopLoad' | 'playingDate'>;
/** Loads a live stream into an audio element. */
export type OpenStream = (url: string, audio: HTMLAudioElement, onFatal: () => void) => StreamPlayer;

/**
 * Loads hls.js. This happens only when the first stream is opened, because hls.js is large. Resolves with undefined if
 * the browser cannot run it.
 */
export async function loadStreamPlayer(): Promise<OpenStream | undefined> {
  const [{ default: Player }, { default: workerPath }] = await Promise.all([
    import('hls.js'),
    import('hls.js/dist/hls.worker.js?url'),
  ]);
  if (!Player.isSupported()) return undefined;
  return (url, audio, onFatal) => {
    const player = new Player({ ...PLAYER_SETTINGS, workerPath });
    player.on(Player.Events.ERROR, (_, { fatal }) => {
      if (fatal) onFatal();
    });
    player.loadSource(url);
    player.attachMedia(audio);
    return player;
  };
}

export type StreamElementOptions = {
  audio: HTMLAudioElement;
  vendor: string;
  loadPlayer(): Promise<OpenStream | undefined>;
  onFatal(): void;
};

/** Plays live streams in an audio element: on Apple devices directly, elsewhere with hls.js. */
export function createStreamElement({ audio, vendor, loadPlayer, onFatal }: StreamElementOptions) {
  const supportsHls = () => audio.canPlayType(HLS_TYPE) !== '';
  const needsHlsPlayer = !(vendor.includes('Apple') && supportsHls());
  let isPrepared = !needsHlsPlayer;
  let openStream: OpenStream | undefined;
  let player: StreamPlayer | undefined;
  let attachedUrl = '';

  function destroyPlayer(): void {
    player?.destroy();
    player = undefined;
  }

  return {
    /** URL of the attached stream. Empty if no stream is attached, and after `reloadAtNextStart`. */
    get url() {
      return attachedUrl;
    },
    /** Whether a stream can be attached. If not, wait for `prepare` first. */
    get isPrepared() {
      return isPrepared;
    },
    async prepare(): Promise<void> {
      try {
        openStream = await loadPlayer();
        isPrepared = true;
      } catch (cause) {
        console.warn('hls.js could not be loaded', cause); // the next start tries again
      }
    },
    attach(url: string): void {
      destroyPlayer();
      attachedUrl = url;
      if (openStream) player = openStream(url, audio, onFatal);
      else if (supportsHls()) audio.src = url;
      else throw new Error('Live audio unsupported');
    },
    /** Makes the next start attach its stream again, even with the same URL. */
    reloadAtNextStart(): void {
      attachedUrl = '';
    },
    detach(): void {
      audio.pause();
      destroyPlayer();
      audio.removeAttribute('src');
      audio.load();
      attachedUrl = '';
    },
    pause(): void {
      audio.pause();
      player?.stopLoad();
    },
    /** Resumes loading after `pause`, and skips ahead if the stream has fallen behind. */
    catchUp(): void {
      player?.startLoad(-1);
      const { seekable } = audio;
      if (!seekable.length) return;
      const last = seekable.length - 1;
      const target = Math.max(seekable.start(last), seekable.end(last) - LIVE_EDGE.marginS);
      if (target - audio.currentTime > LIVE_EDGE.minSkipS) audio.currentTime = target;
    },
    /** Returns the broadcast time of the sound that is heard now, in Unix seconds. Undefined if unknown. */
    playingTime(): number | undefined {
      if (player?.playingDate) return player.playingDate.getTime() / 1000;
      const start = (audio as { getStartDate?(): Date }).getStartDate?.().getTime() ?? Number.NaN;
      return Number.isFinite(start) ? start / 1000 + audio.currentTime : undefined;
    },
  };
}
