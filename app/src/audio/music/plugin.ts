import { type PluginEvents, registerPlugin } from '../../runtime/native/native-bridge';
import type { MusicTrack } from './catalog';

export type AirportMusicPlayback = {
  /** Id of the controller that started the music. */
  owner: string;
  state: 'playing' | 'loading' | 'paused' | 'error' | 'stopped';
  /** The current track, as an index into the playlist. */
  index?: number;
  /** Position in the track, seconds. `duration` is in seconds, too. */
  position?: number;
  duration?: number;
  volume?: number;
  /** "interruption" if the system has paused the music, not the user. */
  reason?: string;
};

type OwnerOption = { owner: string };

/** Native player for one playlist. It continues while the app is in the background. */
export type AirportMusicPlugin = PluginEvents<{ playback: AirportMusicPlayback }> &
  Record<'pause' | 'stop' | 'next' | 'previous', (options: OwnerOption) => Promise<unknown>> & {
    /** Without `tracks`, resumes the current playlist. */
    play(
      options: OwnerOption & { airport?: string; tracks?: readonly MusicTrack[]; volume?: number },
    ): Promise<unknown>;
    configure(options: OwnerOption & ({ volume: number } | { duck: boolean })): Promise<unknown>;
    status(options: OwnerOption): Promise<AirportMusicPlayback>;
  };

export const AirportMusic = registerPlugin<AirportMusicPlugin>('AirportMusic');
