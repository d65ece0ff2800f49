import { type PluginEvents, registerPlugin } from '../../runtime/native/native-bridge';
import type { MusicTrack } from './catalog';

export type AirportMusicPlayback = {
  owner: string;
  state: 'playing' | 'loading' | 'paused' | 'error' | 'stopped';
  /** Of the current track in the playlist. */
  index?: number;
  /** Seconds. */
  position?: number;
  duration?: number;
  volume?: number;
  /** "interruption": the system paused, and will go on by itself. */
  reason?: string;
};

type Owned = { owner: string };

/** Plays a playlist outside the page, so that it goes on in the background. */
export type AirportMusicPlugin = PluginEvents<{ playback: AirportMusicPlayback }> &
  Record<'pause' | 'stop' | 'next' | 'previous', (options: Owned) => Promise<unknown>> & {
    /** Without tracks it resumes the playlist that it holds. */
    play(options: Owned & { airport?: string; tracks?: readonly MusicTrack[]; volume?: number }): Promise<unknown>;
    configure(options: Owned & ({ volume: number } | { duck: boolean })): Promise<unknown>;
    status(options: Owned): Promise<AirportMusicPlayback>;
  };

export const AirportMusic = registerPlugin<AirportMusicPlugin>('AirportMusic');
