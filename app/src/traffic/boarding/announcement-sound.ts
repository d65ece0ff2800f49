import { createMediaSessionClient, hasMediaSessionOwner, type MediaSessionClient } from '../../audio/media-session';

/**
 * Part of the Audio Session API, which not all browsers have. `type` decides how the page's sound mixes with other
 * apps.
 */
type AudioSession = { type: string };
type SoundNavigator = { mediaSession?: MediaSession; audioSession?: AudioSession };

const PRIORITY = 3; // lower than the live stream, higher than the sound of railway stations, trains and terminals
const TRANSIENT_TYPES = ['transient', 'ambient'];
const ACTIONS = ['play', 'pause', 'stop'] as const;

type CallControls = { code: string; playing: boolean; onPlay(): void; onPause(): void };

/**
 * Tells the system what kind of sound a boarding call is. If calls may play in the background, it is media with
 * controls on the lock screen. Otherwise it is transient audio, a short sound that does not stop other apps' sound.
 */
export function createAnnouncementSound(platform: SoundNavigator = navigator as SoundNavigator) {
  const { mediaSession, audioSession } = platform;
  let client: MediaSessionClient | undefined;
  let previousType: string | undefined;
  let transientType: string | undefined;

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
    /** Lets the boarding call play without media controls, and without stopping the sound of other apps. */
    mixWithOtherApps(): void {
      clearMediaControls();
      if (!audioSession || previousType !== undefined || hasMediaSessionOwner()) return;
      previousType = audioSession.type || 'auto';
      transientType = TRANSIENT_TYPES.find(trySetType);
      if (!transientType) trySetType(previousType);
    },
    releaseMediaControls,
    /**
     * Restores the type that the page's audio session had before the boarding call. Only "auto" is not restored,
     * because the browser could then choose a type that stops other apps. The type of transient audio stays instead.
     */
    restoreAudioSession(): void {
      const typeBeforeCall = previousType;
      previousType = undefined;
      if (hasMediaSessionOwner()) return;
      if (typeBeforeCall !== undefined) {
        const restoredType = typeBeforeCall === 'auto' ? transientType : typeBeforeCall;
        if (!restoredType || !trySetType(restoredType)) trySetType('auto');
      }
      clearMediaControls();
    },
  };
}
