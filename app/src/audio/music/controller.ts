/*
 * Keeps the playback state of one airport's playlist and drives the native player with it. User
 * actions change the state and call the plugin; playback events that carry this controller's owner
 * id then correct the state. A first start fetches the catalogue and hands the ordered track list
 * to the player, while later starts only resume it. A start runs across several awaits, so it
 * remembers a generation number, and a newer start, a pause or disposal makes it stale. Views
 * receive copies of the state through onState.
 */
import { asRecord, isFiniteNumber } from '../../core/readers';
import { isPageVisible } from '../../runtime/page/page-visibility';
import { isAbortError } from '../../runtime/requests/app-fetch';
import { readStoredJson, writeStored } from '../../runtime/settings/storage';
import type { AirportMusicCatalog, MusicTrack } from './catalog';
import { AirportMusic, type AirportMusicPlayback, type AirportMusicPlugin } from './plugin';

const DEFAULT_VOLUME = 0.35;
const CATALOG_TIMEOUT_MS = 15_000;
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
  /** Position in the track, seconds. `duration` is in seconds, too. */
  position: number;
  duration: number;
  muted: boolean;
  wantsPlayback: boolean;
  playing: boolean;
  /** From 0 to 1. While the music is muted, the volume is 0. */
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

const logFailure = (call: Promise<unknown>): Promise<unknown> =>
  call.catch((cause) => console.warn('A call of the native music player failed', cause));

/** Plays the airport's playlist in the native music player. */
export function createAirportMusicController({
  airport,
  fetchCatalog,
  storage,
  context = 'android-map',
  onState,
  canStart = isPageVisible,
  plugin = AirportMusic,
}: AirportMusicOptions) {
  // Sent with each plugin call and compared in onPlayback, so events for another controller's
  // music are ignored.
  const owner = crypto.randomUUID();
  const volumeKey = `airport-music-v1:${airport}:${context}`;
  const stored = asRecord(readStoredJson(volumeKey, storage))['volume'];
  // Starts muted, with an audible volume in reserve: a stored 0.8 stays, 3 becomes 1, and 0 or a
  // missing number gives 0.35.
  const music: AirportMusicState = {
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
  // In the order sent to the player, because playback events name a track by its index in this
  // list.
  let tracks: MusicTrack[] = [];
  /** Whether the native player already has our playlist. Then play() only needs to resume it. */
  let isPlaylistLoaded = false;
  let isDucked = false;
  let isDisposed = false;
  // Raised by cancelStart. A start that remembers an older number must no longer change the state.
  let generation = 0;
  let catalogRequest: AbortController | undefined;

  // Reports 0 while muted, but music.volume keeps the audible level so that unmuting can bring it
  // back.
  const state = (): AirportMusicState => ({ ...music, volume: music.muted ? 0 : music.volume });

  function updateState(changes: Partial<AirportMusicState> = {}): void {
    Object.assign(music, changes);
    onState?.(state());
  }

  function onPlayback(event: AirportMusicPlayback): void {
    if (isDisposed || event.owner !== owner) return;
    const { index, position, duration, volume, state: playerState, reason } = event;
    // An index outside the list keeps the current track.
    if (Number.isInteger(index)) music.track = tracks[index!] ?? music.track;
    if (isFiniteNumber(position)) music.position = position;
    if (isFiniteNumber(duration)) music.duration = duration;
    // A reported 0 is skipped, so unmuting still has an audible level to return to.
    if (isFiniteNumber(volume) && volume > 0) music.volume = volume;
    music.playing = playerState === 'playing';
    switch (playerState) {
      case 'playing':
        updateState({ muted: false, wantsPlayback: true, message: '' });
        break;
      case 'loading':
        updateState({ muted: false, wantsPlayback: true, message: MESSAGES.loading });
        break;
      case 'paused':
        // After an interruption by the system, such as a phone call, the music is still wanted.
        updateState({ wantsPlayback: music.wantsPlayback && reason === 'interruption', message: '' });
        break;
      case 'error':
        // After an error or a stop the next start must send the tracks again, because a bare
        // play() only resumes.
        isPlaylistLoaded = false;
        updateState({ wantsPlayback: false, message: MESSAGES.broken });
        break;
      case 'stopped':
        isPlaylistLoaded = false;
        updateState({ wantsPlayback: false });
        break;
      default:
        updateState();
    }
  }

  const listenerRegistration = plugin.addListener('playback', onPlayback);
  // Settles even if the registration fails, so resume() can wait for it without an error. A start
  // awaits the registration itself and then reports the failure.
  const registrationSettled = logFailure(listenerRegistration);

  // The new generation makes the rejection caused by abort() stale, so unmuteAndPlay shows no
  // message for it.
  function cancelStart(): void {
    generation++;
    catalogRequest?.abort();
    catalogRequest = undefined;
  }

  async function readCatalog(): Promise<AirportMusicCatalog> {
    const ownRequest = new AbortController();
    // The timeout aborts without raising the generation. The start therefore still counts as the
    // latest, and its abort error becomes the timedOut message.
    const timer = setTimeout(() => ownRequest.abort(), CATALOG_TIMEOUT_MS);
    catalogRequest = ownRequest;
    try {
      return await fetchCatalog(airport, { signal: ownRequest.signal });
    } finally {
      clearTimeout(timer);
      // A newer start may have stored its own request here, which must stay cancellable.
      if (catalogRequest === ownRequest) catalogRequest = undefined;
    }
  }

  async function startPlayback(isLatestStart: () => boolean): Promise<void> {
    // Asked again after the awaits before playback, because the user may have paused or the page
    // may have been hidden meanwhile.
    const shouldStillStart = () => isLatestStart() && !music.muted && music.wantsPlayback && canStart();
    await listenerRegistration;
    if (!isLatestStart()) return;
    if (isPlaylistLoaded) {
      // The flag can be out of date, so the player is asked before a bare play() relies on its
      // playlist.
      const status = await plugin.status({ owner });
      if (!shouldStillStart()) return;
      if (status.state === 'stopped' || status.state === 'error') isPlaylistLoaded = false;
    }
    if (isPlaylistLoaded) {
      await plugin.play({ owner });
      return;
    }

    const catalog = await readCatalog();
    if (!shouldStillStart()) return;
    const [playlist] = catalog.playlists;
    // Follows the playlist's order, not the catalogue's: ids b, a give tracks b, a. An id without
    // a track is dropped.
    tracks = playlist?.track_ids.flatMap((id) => catalog.tracks.find((track) => track.id === id) ?? []) ?? [];
    music.playlistName = playlist?.name ?? '';
    if (tracks.length === 0) return updateState({ wantsPlayback: false, muted: true, message: MESSAGES.empty });

    Object.assign(music, { track: tracks[0], position: 0, duration: 0 });
    // Set before the call, so a volume change during the start already reaches the player through
    // configure().
    isPlaylistLoaded = true;
    await plugin.play({ owner, airport, tracks, volume: music.volume });
    // The user may have paused, and pressed play again, while the player was starting. Only the last choice counts.
    const mustContinue = !isDisposed && music.wantsPlayback && !music.muted;
    if (mustContinue) return;
    // The earlier pause may have reached the player before it had started, so it is paused again.
    // The next start sends the whole playlist.
    isPlaylistLoaded = false;
    await logFailure(plugin.pause({ owner }));
  }

  async function unmuteAndPlay(): Promise<void> {
    if (isDisposed || !canStart()) return;
    cancelStart();
    // Must be read after cancelStart, which has just raised it.
    const ownGeneration = generation;
    const isLatestStart = () => !isDisposed && ownGeneration === generation;
    updateState({ muted: false, wantsPlayback: true, message: isPlaylistLoaded ? '' : MESSAGES.reading });
    try {
      await startPlayback(isLatestStart);
    } catch (cause) {
      if (!isLatestStart()) return;
      console.warn('The music did not start', cause);
      isPlaylistLoaded = false;
      updateState({
        playing: false,
        wantsPlayback: false,
        message: MESSAGES[isAbortError(cause) ? 'timedOut' : 'failed'],
      });
    }
  }

  // Tells the player even when no playlist is loaded, because a start may be under way.
  function pause(): void {
    cancelStart();
    void logFailure(plugin.pause({ owner }));
    updateState({ wantsPlayback: false, playing: false, message: '' });
  }

  async function setMuted(muted: boolean): Promise<void> {
    if (!muted) return unmuteAndPlay();
    music.muted = true;
    pause();
  }

  // Values above 1 become 1, and 0 or less mutes. Muting returns before the write, so the last
  // audible volume stays stored.
  async function setVolume(value: number): Promise<void> {
    if (!isFiniteNumber(value)) return;
    if (value <= 0) return setMuted(true);
    const volume = Math.min(value, 1);
    music.volume = volume;
    writeStored(volumeKey, JSON.stringify({ volume }), storage);
    // Resuming sends no volume, so a loaded player must get the new one here, before
    // unmuteAndPlay.
    if (isPlaylistLoaded) void logFailure(plugin.configure({ owner, volume }));
    if (music.muted) return unmuteAndPlay();
    updateState();
  }

  async function skipTrack(direction: 'next' | 'previous'): Promise<void> {
    if (music.muted || isDisposed || !isPlaylistLoaded || !canStart()) return;
    music.wantsPlayback = true;
    await logFailure(plugin[direction]({ owner }));
  }

  /** Lowers the music while `shouldDuck` is true. Only changes are sent to the player. */
  function setDucked(shouldDuck: boolean): void {
    if (isDisposed || shouldDuck === isDucked) return;
    isDucked = shouldDuck;
    void logFailure(plugin.configure({ owner, duck: isDucked }));
  }

  updateState();
  return {
    state,
    play: unmuteAndPlay,
    pause,
    setMuted,
    setVolume,
    // Goes by the wish to play, not by actual sound, so a second press while loading cancels the
    // start.
    toggle: async () => (music.wantsPlayback && !music.muted ? pause() : unmuteAndPlay()),
    next: () => skipTrack('next'),
    previous: () => skipTrack('previous'),
    tick: setDucked,
    /** Call when the page is hidden. Cancels a pending start, but not music that already plays. */
    suspend(): void {
      // Comes before the early return, so music that plays on in the background returns to full
      // volume.
      setDucked(false);
      // Set only while the catalogue is being read; later stages of a start are left alone.
      if (!catalogRequest) return;
      cancelStart();
      updateState({ wantsPlayback: false, message: '' });
    },
    async resume(): Promise<void> {
      await registrationSettled;
      if (isDisposed) return;
      const generationBefore = generation;
      const applyStatus = (status: AirportMusicPlayback) => {
        const isOutdated = generationBefore !== generation; // the user has pressed play or pause in the meantime
        if (!isOutdated) onPlayback(status);
      };
      await logFailure(plugin.status({ owner }).then(applyStatus));
    },
    // Removal waits for the registration, so a listener that is still being added is removed too.
    // Repeated calls do nothing.
    dispose(): void {
      if (isDisposed) return;
      cancelStart();
      isDisposed = true;
      void logFailure(listenerRegistration.then((listener) => listener.remove()));
      void logFailure(plugin.stop({ owner }));
    },
  };
}
