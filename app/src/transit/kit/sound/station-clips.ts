/**
 * Lists the sound clips of three metro systems as plain data, one table per system. A clip's event
 * comes from its `event` field or else from its key, and `lines` narrows it to certain lines.
 */
export type StationEvent = 'arrival' | 'departure' | 'doors';

export type StationClip = {
  url: string;
  title: string;
  /** The event that triggers the clip. Defaults to the clip's key in `StationClips`. */
  event?: StationEvent;
  /** The lines that have this clip. By default all. */
  lines?: readonly string[];
};
/**
 * Keys are plain strings, so the compiler does not notice a key that is no `StationEvent` and
 * lacks `event`.
 */
export type StationClips = Readonly<Record<string, StationClip>>;

export const taoyuanStationClips: StationClips = {
  arrival: { url: '/static/audio/metro/taoyuan-arrival.mp3?v=2.11.27', title: '機捷進站音樂' },
  doors: { url: '/static/audio/metro/taoyuan-door-closing.mp3?v=2.11.27', title: '機捷車門即將關閉音效' },
};

/**
 * Two clips share the departure event, so their keys differ and each names its event.
 */
export const kaohsiungStationClips: StationClips = {
  arrival: { url: '/static/audio/metro/kaohsiung-arrival.mp3?v=2.11.32', title: '高雄捷運進站音樂', lines: ['R', 'O'] },
  departureR: {
    url: '/static/audio/metro/kaohsiung-red-departure.mp3?v=2.11.32',
    title: '紅線離站音樂',
    event: 'departure',
    lines: ['R'],
  },
  departureO: {
    url: '/static/audio/metro/kaohsiung-orange-departure.mp3?v=2.11.32',
    title: '橘線離站音樂',
    event: 'departure',
    lines: ['O'],
  },
};

/**
 * Only the URL takes the lower-case code: 'BL' gives `taipei-bl-arrival.mp3`, while `lines` keeps
 * 'BL'.
 */
const taipeiArrival = (line: string, title: string): StationClip => ({
  url: `/static/audio/metro/taipei-${line.toLowerCase()}-arrival.mp3?v=2.11.33`,
  title,
  event: 'arrival',
  lines: [line],
});

/**
 * BR has the door clip but no arrival clip.
 */
export const taipeiStationClips: StationClips = {
  arrivalBL: taipeiArrival('BL', '板南線進站音樂'),
  arrivalR: taipeiArrival('R', '淡水信義線進站音樂'),
  arrivalG: taipeiArrival('G', '松山新店線進站音樂'),
  arrivalO: taipeiArrival('O', '中和新蘆線進站音樂'),
  doors: {
    url: '/static/audio/metro/taipei-departure.mp3?v=2.11.33',
    title: '臺北捷運離站警示音',
    lines: ['BR', 'R', 'G', 'O', 'BL'],
  },
};
