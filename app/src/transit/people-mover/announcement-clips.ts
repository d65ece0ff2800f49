/**
 * An announcement of the people mover. `npm run art -- sounds` generates its audio file /static/audio/apm/ID.mp3, which
 * is `lengthS` long.
 */
export type ApmClip = {
  id: string;
  /** The terminal that the announcement names: the train's destination. */
  terminal: 1 | 2;
  event: 'departure' | 'approach' | 'arrived';
  chinese: string;
  english: string;
  lengthS: number;
};

// biome-ignore format: a table
const ROWS = [
  [1, 'departure', '本列車開往第一航廈，請抓緊扶手。', 'This train is departing for Terminal 1. Please hold the handrail firmly.', 11.4],
  [1, 'approach', '第一航廈就要到了，請準備下車。', 'This train is approaching Terminal 1.', 8.1],
  [1, 'arrived', '列車已到第一航廈，請下車。', 'Terminal 1. All passengers please alight here.', 9],
  [2, 'departure', '本列車開往第二航廈，請抓緊扶手。', 'This train is departing for Terminal 2. Please hold the handrail firmly.', 11.05],
  [2, 'approach', '第二航廈就要到了，請準備下車。', 'This train is approaching Terminal 2.', 8.5],
  [2, 'arrived', '列車已到達第二航廈，請下車。', 'Terminal 2. All passengers please alight here.', 8.9],
] as const;

export const apmClips: readonly ApmClip[] = ROWS.map(([terminal, event, chinese, english, lengthS]) => ({
  id: `${event}-t${terminal}`,
  terminal,
  event,
  chinese,
  english,
  lengthS,
}));
