export const STREAM_RATE_HZ = 48_000;

export const ARRIVAL_TUNES: Readonly<Record<string, StreamPart>> = {
  RCTP: 'metro/taoyuan-arrival',
  RCSS: 'metro/taipei-bl-arrival',
  RCKH: 'metro/kaohsiung-arrival',
};

/** What the host mixes its live stream from, as 16-bit samples at the common loudness. The first two are loops. */
export type StreamPart = 'hall' | 'murmur' | 'boarding-chime' | `metro/${string}`;
export const streamPartPath = (name: StreamPart): string => `sound/${name}.pcm`;
