// Not built yet: notices at which airport the user is. It knows of none and reports nothing.
import type { AirportAppRuntime } from '../../runtime/runtime-object';

export type AirportPresence = {
  airport: string;
  /** Empty when not known. */
  terminal: string;
  confidence: 'terminal' | 'airport' | 'nearby';
  /** Epoch ms of the position. */
  observedAt: number;
};

export type AirportAreaWatcherOptions = {
  runtime: AirportAppRuntime | undefined;
  /** The position is only read while what depends on it can be seen. */
  isVisible(): boolean;
  onChange(presence: AirportPresence | null): void;
};

export type AirportAreaWatcher = {
  readonly current: AirportPresence | null;
  /** Looks again whether to watch, for example after another page was opened. */
  sync(): void;
  dispose(): void;
};

export const createAirportAreaWatcher = (_options: AirportAreaWatcherOptions): AirportAreaWatcher => ({
  current: null,
  sync() {},
  dispose() {},
});
