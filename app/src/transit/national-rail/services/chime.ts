import { isPovLivePlaying, onPovLivePlaying } from '../../../audio/pov/state';
import { isPageVisible, onVisibilityChange } from '../../../runtime/page/page-visibility';
import type { SoundSettings } from '../../../runtime/settings/sound-settings-store';
import { type AudioSurroundings, createAudioLoader, createClipPlayer } from '../../kit/sound/clip-player';
import type { NationalDepartureRow } from './departures';

const CHIME = { url: '/static/audio/hsr-departure.mp3' };
/** Passed instead of a station's id, so that the live stream is not limited to the sounds of one station. */
const WHOLE_AIRPORT = null;
const GAIN = 0.35;
const CHIME_BLOCKED_S = 180;

type DepartureAudio = ReturnType<typeof createDepartureAudio>;

/**
 * Creates the departure chime of high-speed stations. It is disposed of when `signal` aborts, and silent while
 * `isAllowed()` is false.
 */
export function createDepartureAudio(
  settings: SoundSettings,
  signal: AbortSignal,
  isAllowed: () => boolean = () => true,
  surroundings: AudioSurroundings = {},
) {
  const player = createClipPlayer({
    gain: GAIN,
    maxRememberedKeys: 1,
    settings,
    readAudio: createAudioLoader('音樂讀取失敗'),
    ...surroundings,
  });
  const canPlay = () =>
    !signal.aborted && isAllowed() && settings.state.metro && isPageVisible() && !isPovLivePlaying();

  function prepare(): void {
    if (canPlay() && !['loading', 'ready', 'playing'].includes(player.state)) player.loadClips(WHOLE_AIRPORT, [CHIME]);
  }

  function stop(): void {
    if (player.state === 'blocked') settings.reportMetroBlocked(false);
    player.clearSelection();
  }

  function prepareOrStop(): void {
    if (canPlay()) prepare();
    else stop();
  }
  const listeners = new AbortController();
  const subscriptions = [settings.subscribe(prepareOrStop), onPovLivePlaying(prepareOrStop)];
  // Browsers allow sound only after a user gesture.
  document.addEventListener('click', prepare, { signal: listeners.signal });
  onVisibilityChange(prepareOrStop, listeners.signal);

  function close(): void {
    if (listeners.signal.aborted) return;
    listeners.abort();
    for (const unsubscribe of subscriptions) unsubscribe();
    stop();
    player.dispose();
  }
  signal.addEventListener('abort', close, { once: true });

  return {
    prepare,
    stop,
    close,
    /** Returns whether the chime has started. */
    play(): boolean {
      if (!canPlay() || player.state !== 'ready') return false;
      return player.play(CHIME, '');
    },
  };
}

/**
 * Until when each departure's chime must not be played again, in Unix seconds. Shared by the scene and all boards, so
 * that each departure chimes once.
 */
const chimeBlockedUntil = new Map<string, number>();
const keyOf = (stationId: string, { train, scheduled }: NationalDepartureRow) => `${stationId}/${train}/${scheduled}`;

export const hasChimed = (stationId: string, row: NationalDepartureRow, now: number): boolean =>
  now <= (chimeBlockedUntil.get(keyOf(stationId, row)) ?? 0);

export function chime(audio: DepartureAudio, stationId: string, row: NationalDepartureRow, now: number): void {
  if (!audio.play()) return;
  for (const [key, until] of chimeBlockedUntil) if (until < now) chimeBlockedUntil.delete(key);
  chimeBlockedUntil.set(keyOf(stationId, row), now + CHIME_BLOCKED_S);
}
