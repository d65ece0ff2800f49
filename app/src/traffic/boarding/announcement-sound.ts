import { createMediaSessionClient, hasMediaSessionOwner, type MediaSessionClient } from '../../audio/media-session';

/** Not every system has it: it says how a page's sound mixes with that of others. */
type AudioSession = { type: string };
type SoundNavigator = { mediaSession?: MediaSession; audioSession?: AudioSession };

const PRIORITY = 3; // below live sound, above stations and surroundings
const SHORT_SOUND_TYPES = ['transient', 'ambient'];
const ACTIONS = ['play', 'pause', 'stop'] as const;

type CallControls = { code: string; playing: boolean; onPlay(): void; onPause(): void };

/**
 * How the system treats a call. With sound in the background it is media with controls on the locked screen, without it
 * a short sound that other apps go on beside.
 */
export function createAnnouncementSound(platform: SoundNavigator = navigator as SoundNavigator) {
  const { mediaSession, audioSession } = platform;
  let client: MediaSessionClient | undefined;
  let former: string | undefined;
  let applied: string | undefined;

  function trySetType(type: string): boolean {
    if (!audioSession) return false;
    try {
      audioSession.type = type;
      return audioSession.type === type; // an unknown type is ignored, not refused
    } catch {
      return false;
    }
  }

  function clearControls(): void {
    if (!mediaSession || hasMediaSessionOwner()) return;
    mediaSession.metadata = null;
    mediaSession.playbackState = 'none';
    for (const action of ACTIONS) {
      try {
        mediaSession.setActionHandler(action, null);
      } catch {
        // a system without this control has none to take away
      }
    }
  }

  function release(): void {
    client?.release();
    client = undefined;
  }

  return {
    /** Media with the system's controls. */
    control({ code, playing, onPlay, onPause }: CallControls): void {
      client ??= createMediaSessionClient({
        title: `登機廣播 · ${code}`,
        album: `${document.title.split('·')[0]?.trim() || '機場'} · POV`,
        priority: PRIORITY,
        onPlay,
        onPause,
      });
      client.update(playing);
    },
    report(playing: boolean): void {
      client?.update(playing);
    },
    /** A short sound without controls. */
    mix(): void {
      clearControls();
      if (!audioSession || former !== undefined || hasMediaSessionOwner()) return;
      former = audioSession.type || 'auto';
      applied = SHORT_SOUND_TYPES.find(trySetType);
      if (!applied) trySetType(former);
    },
    release,
    restore(): void {
      const type = former === 'auto' ? applied : former;
      const remembered = former !== undefined;
      former = undefined;
      if (hasMediaSessionOwner()) return;
      if (remembered && !trySetType(type ?? 'auto')) trySetType('auto');
      clearControls();
    },
  };
}
