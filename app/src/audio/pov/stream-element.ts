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
const CATCH_UP = { behindEdgeS: 6, fromS: 3 };

export type StreamPlayer = Pick<Hls, 'destroy' | 'startLoad' | 'stopLoad' | 'playingDate'>;
/** Feeds a live stream into an element. */
export type OpenStream = (url: string, audio: HTMLAudioElement, onFatal: () => void) => StreamPlayer;

/** The player is large, and comes with the first stream. None where the browser cannot run it. */
export async function loadStreamPlayer(): Promise<OpenStream | undefined> {
  const [{ default: Player }, { default: workerPath }] = await Promise.all([
    import('hls.js'),
    import('hls.js/dist/hls.worker.js?url'),
  ]);
  if (!Player.isSupported()) return undefined;
  return (url, audio, onFatal) => {
    const player = new Player({ ...PLAYER_SETTINGS, workerPath });
    player.on(Player.Events.ERROR, (_, { fatal }) => fatal && onFatal());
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

/** A live stream in an audio element: by the platform's own means, or through a stream player. */
export function createStreamElement({ audio, vendor, loadPlayer, onFatal }: StreamElementOptions) {
  const playsItself = () => audio.canPlayType(HLS_TYPE) !== '';
  const needsPlayer = !(vendor.includes('Apple') && playsItself());
  let isPrepared = !needsPlayer;
  let open: OpenStream | undefined;
  let player: StreamPlayer | undefined;
  let loadedUrl = '';

  function dropPlayer(): void {
    player?.destroy();
    player = undefined;
  }

  return {
    /** The address last attached, or empty. */
    get url() {
      return loadedUrl;
    },
    /** From then on a stream can be attached within a gesture. */
    get isPrepared() {
      return isPrepared;
    },
    async prepare(): Promise<void> {
      try {
        open = await loadPlayer();
        isPrepared = true;
      } catch (cause) {
        console.warn('No stream player', cause); // the platform may do without; the next start asks again
      }
    },
    attach(url: string): void {
      dropPlayer();
      loadedUrl = url;
      if (open) player = open(url, audio, onFatal);
      else if (playsItself()) audio.src = url;
      else throw new Error('Live audio unsupported');
    },
    /** The next start attaches its stream afresh. */
    forget(): void {
      loadedUrl = '';
    },
    detach(): void {
      audio.pause();
      dropPlayer();
      audio.removeAttribute('src');
      audio.load();
      loadedUrl = '';
    },
    hold(): void {
      audio.pause();
      player?.stopLoad();
    },
    /** After a hold: back to the present. */
    catchUp(): void {
      player?.startLoad(-1);
      const { seekable } = audio;
      if (!seekable.length) return;
      const last = seekable.length - 1;
      const target = Math.max(seekable.start(last), seekable.end(last) - CATCH_UP.behindEdgeS);
      if (target - audio.currentTime > CATCH_UP.fromS) audio.currentTime = target;
    },
    /** Of what sounds now, in Unix seconds. */
    time(): number | undefined {
      if (player?.playingDate) return player.playingDate.getTime() / 1000;
      const start = (audio as { getStartDate?(): Date }).getStartDate?.().getTime() ?? Number.NaN;
      return Number.isFinite(start) ? start / 1000 + audio.currentTime : undefined;
    },
  };
}
