import { createMediaSessionClient, hasMediaSessionOwner, type MediaSessionClient } from '../../audio/media-session';

/**
 * Part of the Audio Session API, which not all browsers have. `type` decides how the page's sound mixes with other
 * apps.
 */
type AudioSession = { type: string };
type SoundNavigator = { mediaSession?: MediaSession; audioSession?: AudioSession };

const PRIORITY = 3; // lower than live sound, higher than stations and ambient sound
const SHORT_SOUND_TYPES = ['transient', 'ambient'];
const ACTIONS = ['play', 'pause', 'stop'] as const;

type CallControls = { code: string; playing: boolean; onPlay(): void; onPause(): void };

/**
 * Tells the system what kind of sound a boarding call is. If calls may play in the background, it is media with
 * controls on the lock screen. Otherwise it is a short sound that does not stop the sound of other apps.
 */
export function createAnnouncementSound(platform: SoundNavigator = navigator as SoundNavigator) {
  const { mediaSession, audioSession } = platform;
  let client: MediaSessionClient | undefined;
  let previousType: string | undefined;
  let shortSoundType: string | undefined;

  function trySetType(type: string): boolean {
    if (!audioSession) return false;
    try {
      audioSession.type = type;
      return audioSession.type === type; // browsers ignore unknown types without an error
    } catch {
      return false;
    }
  }

  function clearMediaControls(): void {
    if (!mediaSession || hasMediaSessionOwner()) return;
    mediaSession.metadata = null;
    mediaSession.playbackState = 'none';
    for (const action of ACTIONS) {
      try {
        mediaSession.setActionHandler(action, null);
      } catch {
        // the browser doesn't support this action
      }
    }
  }

  function releaseMediaControls(): void {
    client?.release();
    client = undefined;
  }

  return {
    /** Lets the system's media controls, for example on the lock screen, pause and resume the boarding call. */
    useMediaControls({ code, playing, onPlay, onPause }: CallControls): void {
      client ??= createMediaSessionClient({
        title: `登機廣播 · ${code}`,
        album: `${document.title.split('·')[0]?.trim() || '機場'} · POV`,
        priority: PRIORITY,
        onPlay,
        onPause,
      });
      client.update(playing);
    },
    reportPlaying(playing: boolean): void {
      client?.update(playing);
    },
    /** Marks the boarding call as a short sound, which has no media controls. */
    useShortSound(): void {
      clearMediaControls();
      if (!audioSession || previousType !== undefined || hasMediaSessionOwner()) return;
      previousType = audioSession.type || 'auto';
      shortSoundType = SHORT_SOUND_TYPES.find(trySetType);
      if (!shortSoundType) trySetType(previousType);
    },
    releaseMediaControls,
    /** Restores the type of the page's audio session. If it was "auto", the type of the short sound stays. */
    restoreSoundType(): void {
      const restoredType = previousType === 'auto' ? shortSoundType : previousType;
      const wasChanged = previousType !== undefined;
      previousType = undefined;
      if (hasMediaSessionOwner()) return;
      if (wasChanged && !trySetType(restoredType ?? 'auto')) trySetType('auto');
      clearMediaControls();
    },
  };
}
