import { escapeHtml } from '../../../core/text';
import { getSoundSettings } from '../../../runtime/settings/sound-settings-store';
import { type AudioSurroundings, type ClipPlayerState, createClipPlayer } from './clip-player';
import { type StationClip, type StationClips, type StationEvent, taoyuanStationClips } from './station-clips';

/** A train's stop at a station. Times are Unix seconds. */
export type ArrivalRow = {
  arrival: number;
  departure: number;
  direction: string | number;
  trip_id?: string;
  vehicle_no?: string;
  /** If set, the row counts only at this station. */
  station?: string;
  line?: string;
  /** The sounds that the row can trigger. By default all. */
  events?: readonly StationEvent[];
  time_basis?: string;
};

type StationAudioUpdate = {
  station: string | null | undefined;
  rows?: readonly ArrivalRow[] | undefined;
  time: number;
  visible?: boolean;
};

type NamedClip = StationClip & { key: string; event: StationEvent };
type Selection = { id: string; lines: readonly string[] | undefined; clips: NamedClip[] };

const GAIN = 0.35;
const MAX_REMEMBERED_KEYS = 512;
const DAY_S = 86_400;
/** The time window in which each sound is due, the most urgent sound first. */
const DUE_WINDOWS: readonly [StationEvent, (row: ArrivalRow, time: number) => boolean][] = [
  ['doors', ({ arrival, departure }, time) => arrival <= time + 1 && departure - time >= 1 && departure - time <= 12],
  ['departure', ({ departure }, time) => time >= departure && time - departure <= 4],
  ['arrival', ({ arrival, departure }, time) => arrival - time >= -2 && arrival - time <= 25 && departure >= time],
];
const STATE_TEXTS: Partial<Record<ClipPlayerState, string>> = {
  muted: '車站音效已關閉',
  loading: '載入車站音效',
  ready: '僅在此站進站／發車時播放',
  blocked: '請至設定允許車站音效播放',
  error: '音效暫時無法載入',
};

const titleOf = ({ title }: StationClip) => title || '車站音效';

/** Identifies a sound of a train at a station, so that it is played only once. */
function playedKey(clip: NamedClip, stationId: string, { direction, trip_id, vehicle_no, departure }: ArrivalRow) {
  const train = trip_id || vehicle_no || departure;
  const day = Math.floor(departure / DAY_S);
  return [clip.key, stationId, direction, train, day].join('/');
}

/** Plays the selected station's sounds at the estimated times of arrivals and departures, each sound once per train. */
export function createStationAudio({
  config = taoyuanStationClips,
  settings = getSoundSettings(),
  ...surroundings
}: AudioSurroundings & { config?: StationClips } = {}) {
  const allClips = Object.entries(config).map(
    ([key, clip]): NamedClip => ({ event: key as StationEvent, ...clip, key }),
  );
  let selected: Selection | undefined;
  let lastUpdate: StationAudioUpdate | undefined;
  const player = createClipPlayer<NamedClip>({
    ...surroundings,
    settings,
    gain: GAIN,
    maxRememberedKeys: MAX_REMEMBERED_KEYS,
    onRetried() {
      if (lastUpdate) update(lastUpdate);
    },
  });

  function cancel(): void {
    selected = undefined;
    player.clearSelection();
  }

  function selectStation(
    id: string | null | undefined,
    { lines }: { lines?: readonly string[] | undefined } = {},
  ): void {
    if (!id) {
      cancel();
      return;
    }
    const clips = allClips.filter((clip) => !lines || !clip.lines || clip.lines.some((line) => lines.includes(line)));
    selected = { id, lines: lines && [...lines], clips };
    player.loadClips(`metro:${id}`, clips);
  }

  function appliesTo(row: ArrivalRow, clip: NamedClip, { id, lines }: Selection): boolean {
    return (
      (!row.events || row.events.includes(clip.event)) &&
      (!row.station || row.station === id) &&
      (!lines || !row.line || lines.includes(row.line)) &&
      (!clip.lines || clip.lines.includes(row.line ?? ''))
    );
  }

  /** Starts the sound that is due. Returns whether one was started. Call it about once a second. */
  function update(request: StationAudioUpdate): boolean {
    const { station, rows = [], time, visible = true } = request;
    lastUpdate = request;
    const selection = selected;
    const isInView = selection !== undefined && selection.id === station && visible;
    player.updateForView(isInView);
    if (!isInView || !player.canPlay()) return false;
    for (const [event, isDue] of DUE_WINDOWS) {
      if (!canStart(event)) continue;
      const dueRows = rows.filter((row) => isDue(row, time));
      for (const clip of selection.clips.filter((candidate) => candidate.event === event)) {
        const isNew = (row: ArrivalRow) => !player.hasPlayed(playedKey(clip, selection.id, row));
        const row = dueRows.find((candidate) => appliesTo(candidate, clip, selection) && isNew(candidate));
        if (row) return player.play(clip, playedKey(clip, selection.id, row), `${titleOf(clip)} · ${selection.id}`);
      }
    }
    return false;
  }

  /** Whether a sound may start now. Announcements of arrivals do not interrupt other sounds. */
  function canStart(event: StationEvent): boolean {
    const { current } = player;
    return !current || (event !== 'arrival' && event !== current.event);
  }

  function markup(): string {
    if (!selected) return '';
    const { state, current } = player;
    const text = state === 'playing' && current ? `${titleOf(current)} · 播放中` : STATE_TEXTS[state];
    return `<div class="metro-arrival-audio"><p>${escapeHtml(text)}</p>
    <small>音效可於設定調整。依到站及發車時刻推估觸發，非即時車門或離站訊號。</small></div>`;
  }

  function toggle(): void {
    if (player.state === 'blocked') player.retry();
    else settings.set('metro', !settings.state.metro);
  }

  return {
    selectStation,
    update,
    markup,
    toggle,
    cancel,
    pause: player.stop,
    /** Adapts to the page's visibility. The player also does this by itself when the visibility changes. */
    visibility: player.updateForPageVisibility,
    dispose: player.dispose,
    get state() {
      return player.state;
    },
    get ready() {
      return player.ready;
    },
  };
}

export type StationAudio = ReturnType<typeof createStationAudio>;
