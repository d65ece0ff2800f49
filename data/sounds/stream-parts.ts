export const STREAM_RATE_HZ = 48_000;

export const ARRIVAL_TUNES: Readonly<Record<string, StreamPart>> = {
  RCTP: 'metro/taoyuan-arrival',
  RCSS: 'metro/taipei-bl-arrival',
  RCKH: 'metro/kaohsiung-arrival',
};

/**
 * The sounds from which the server mixes its live audio stream (host/sound/mix.ts), as 16-bit samples of equal
 * loudness. `hall` and `murmur` are loops.
 */
export type StreamPart = 'hall' | 'murmur' | 'boarding-chime' | `metro/${string}`;
export const streamPartPath = (name: StreamPart): string => `sound/${name}.pcm`;
