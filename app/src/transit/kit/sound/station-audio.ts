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
  /** If set, the row triggers sounds only at this station. */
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
type SelectedStation = { id: string; lines: readonly string[] | undefined; clips: NamedClip[] };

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
  let selectedStation: SelectedStation | undefined;
  let lastUpdate: StationAudioUpdate | undefined;
  const player = createClipPlayer<NamedClip>({
    ...surroundings,
    settings,
    gain: GAIN,
    maxRememberedKeys: MAX_REMEMBERED_KEYS,
    onReloaded() {
      if (lastUpdate) startDueSound(lastUpdate);
    },
  });

  function cancel(): void {
    selectedStation = undefined;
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
    selectedStation = { id, lines: lines && [...lines], clips };
    player.loadClips(`metro:${id}`, clips);
  }

  function isClipForArrival(clip: NamedClip, arrivalRow: ArrivalRow, { id, lines }: SelectedStation): boolean {
    const { events, station, line } = arrivalRow;
    return (
      (!events || events.includes(clip.event)) &&
      (!station || station === id) &&
      (!lines || !line || lines.includes(line)) &&
      (!clip.lines || clip.lines.includes(line ?? ''))
    );
  }

  /** Starts the sound that is due. Returns whether one was started. Call it about once a second. */
  function startDueSound(request: StationAudioUpdate): boolean {
    const { station: stationId, rows: arrivalRows = [], time, visible = true } = request;
    lastUpdate = request;
    const station = selectedStation;
    const isInView = station !== undefined && station.id === stationId && visible;
    player.updateForView(isInView);
    if (!isInView || !player.canPlay()) return false;
    for (const [event, isDue] of DUE_WINDOWS) {
      if (!canStart(event)) continue;
      const dueRows = arrivalRows.filter((row) => isDue(row, time));
      for (const clip of station.clips.filter((candidate) => candidate.event === event)) {
        const isNew = (row: ArrivalRow) => !player.hasPlayed(playedKey(clip, station.id, row));
        const row = dueRows.find((candidate) => isClipForArrival(clip, candidate, station) && isNew(candidate));
        if (row) return player.play(clip, playedKey(clip, station.id, row), `${titleOf(clip)} · ${station.id}`);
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
    if (!selectedStation) return '';
    const { state, current } = player;
    const text = state === 'playing' && current ? `${titleOf(current)} · 播放中` : STATE_TEXTS[state];
    return `<div class="metro-arrival-audio"><p>${escapeHtml(text)}</p>
    <small>音效可於設定調整。依到站及發車時刻推估觸發，非即時車門或離站訊號。</small></div>`;
  }

  function toggle(): void {
    if (player.state === 'blocked') player.reloadClips();
    else settings.set('metro', !settings.state.metro);
  }

  return {
    selectStation,
    update: startDueSound,
    markup,
    toggle,
    cancel,
    pause: player.stop,
    /**
     * Resumes the sound if the page is visible. If it is hidden, stops the sound, unless it may play in the background.
     * The player also does this by itself whenever the visibility changes.
     */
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
