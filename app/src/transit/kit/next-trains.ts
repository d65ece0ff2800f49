import { escapeHtml } from '../../core/text';
import type { MetroStation } from './network-data';
import type { ArrivalRow } from './sound/station-audio';

// All times in this file are Unix seconds on the server's clock.

/** A train that was observed at a station, with the estimated times of its stop and of its run to the next station. */
export type TaipeiArrivalEstimate = {
  id: string;
  /** Defaults to BR, the Wenhu line. */
  line?: string;
  station: string;
  station_name: string;
  next_station: string;
  next_station_name: string;
  direction: string;
  destination: string;
  observed_at: number;
  expires_at: number;
  stop_seconds: number;
  run_seconds: number;
  estimated_arrival_at: number;
};

/** The response of /api/metro?airport=TSA. */
export type TaipeiMetroArrivals = {
  server_time: number;
  /** "delayed" after updates have stopped. */
  status: string;
  observed_at: number;
  fetched_at: number;
  source_url?: string;
  timing_source?: string;
  timing_note?: string;
  estimates: TaipeiArrivalEstimate[];
  regional_estimates: TaipeiArrivalEstimate[];
};

export type NextTrainRow = {
  line: string;
  destination: string;
  arrival: number;
  departure: number;
  estimated?: boolean;
};

const MAX_AGE_S = 90;
const MAX_CLOCK_ERROR_S = 15;
const MAX_DWELL_S = 120;
const WENHU = 'BR';
const LINES_WITH_SOUND = [WENHU, 'R', 'G', 'O', 'BL'];

/** Lists the next train of each line and destination at a station. */
export function listNextTrains(
  arrivals: Pick<TaipeiMetroArrivals, 'observed_at' | 'estimates' | 'regional_estimates'> | null | undefined,
  station: Pick<MetroStation, 'id' | 'transfer_codes'>,
  now: number,
): NextTrainRow[] {
  if (!arrivals) return [];
  const isFresh = now - arrivals.observed_at <= MAX_AGE_S && now >= arrivals.observed_at - MAX_CLOCK_ERROR_S;
  if (!isFresh) return [];
  const codes = [station.id, ...(station.transfer_codes ?? [])];
  const earliest = new Map<string, NextTrainRow>();
  for (const estimate of [...arrivals.estimates, ...arrivals.regional_estimates]) {
    const times = estimateStopTimes(estimate, codes, now);
    if (!times) continue;
    const row = { line: estimate.line || WENHU, destination: estimate.destination, ...times, estimated: true };
    const key = `${row.line}/${row.destination}`;
    if (row.arrival < (earliest.get(key)?.arrival ?? Infinity)) earliest.set(key, row);
  }
  return [...earliest.values()].sort((a, b) => a.line.localeCompare(b.line) || a.arrival - b.arrival);
}

function estimateStopTimes(estimate: TaipeiArrivalEstimate, codes: readonly string[], now: number) {
  const { observed_at: observedAt, estimated_arrival_at: dueAt } = estimate;
  // The age of an observation is not limited here, because many trains need several minutes to the next station.
  const isCurrent = observedAt <= now && now < estimate.expires_at;
  if (!isCurrent) return undefined;
  const departure = observedAt + estimate.stop_seconds;
  if (codes.includes(estimate.station) && now < departure) return { arrival: observedAt, departure };
  // The estimate has no departure time for the next station, so the arrival time is used for both. Once it has passed,
  // `formatNextTrains` shows the train as standing at the platform until the estimate expires, as the scene does.
  const isComing = codes.includes(estimate.next_station) && Number.isFinite(dueAt);
  return isComing ? { arrival: dueAt, departure: dueAt } : undefined;
}

export function formatNextTrains(
  rows: readonly NextTrainRow[],
  now: number,
  lineNames: Readonly<Record<string, string>> = {},
): string {
  const rowMarkup = ({ line, destination, arrival, estimated }: NextTrainRow) =>
    `<div class="metro-arrival metro-next-train"><span class="metro-kind">${escapeHtml(lineNames[line] ?? line)}</span>
    <span>往 ${escapeHtml(destination)}${estimated ? '<small>推估</small>' : ''}</span>
    <strong>${arrival <= now ? '停站中' : `${Math.ceil((arrival - now) / 60)} 分鐘後到`}</strong></div>`;
  const list = rows.map(rowMarkup).join('') || '<p class="metro-empty">暫無到站時間</p>';
  return `<h3 class="metro-direction">下一班車</h3>${list}`;
}

/**
 * Lists the trains that trigger sounds at a Taipei station. Those of the Wenhu line only trigger the sound of their
 * doors, because this line has no arrival music.
 */
export function buildStationSoundRows(
  estimates: readonly TaipeiArrivalEstimate[],
  station: string | null | undefined,
  now: number,
): ArrivalRow[] {
  if (!station) return [];
  const rows = new Map<string, ArrivalRow>();
  for (const estimate of estimates) {
    const {
      observed_at: observedAt,
      stop_seconds: dwellS,
      run_seconds: runS,
      expires_at: expiresAt,
      direction,
    } = estimate;
    const line = estimate.line || WENHU;
    const departsAt = observedAt + dwellS;
    const isCurrent = Number.isFinite(expiresAt) && departsAt < expiresAt && observedAt <= now && now < expiresAt;
    const isDwellPlausible = dwellS > 0 && dwellS <= MAX_DWELL_S;
    if (!LINES_WITH_SOUND.includes(line) || !isDwellPlausible || !isCurrent) continue;
    const trip_id = [line, estimate.station, direction, observedAt].join('/');
    const row = { station, line, direction, trip_id, time_basis: 'source-update-and-estimated-segment' };
    if (estimate.station === station)
      rows.set(trip_id, { ...row, arrival: observedAt, departure: departsAt, events: ['doors'] });
    const arrivesAt = departsAt + runS;
    if (line !== WENHU && estimate.next_station === station && runS > 0 && arrivesAt <= expiresAt)
      rows.set(trip_id, { ...row, arrival: arrivesAt, departure: arrivesAt, events: ['arrival'] });
  }
  return [...rows.values()].sort((a, b) => a.arrival - b.arrival);
}
