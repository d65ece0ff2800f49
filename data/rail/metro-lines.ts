import type { AirportCode } from '../../app/src/core/capabilities';

/** The stretch of a metro line that an airport's scene shows, between two stations. */
export type ShownLine = {
  operator: string;
  line: string;
  from: string;
  to: string;
  /** Names of its two tracks, one for each direction. */
  tracks: readonly [string, string];
};

export const METRO_LINES: Partial<Record<AirportCode, readonly ShownLine[]>> = {
  RCTP: [{ operator: 'TYMC', line: 'A', from: 'A10', to: 'A19', tracks: ['S', 'N'] }],
  RCSS: [{ operator: 'TRTC', line: 'BR', from: 'BR09', to: 'BR19', tracks: ['S', 'N'] }],
  RCKH: [{ operator: 'KRTC', line: 'R', from: 'R3', to: 'R9', tracks: ['S', 'N'] }],
};
