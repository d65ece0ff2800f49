import { escapeHtml } from '../../core/text';
import type { MetroStation } from './network-data';
import type { ArrivalRow } from './sound/station-audio';

// All times are Unix seconds on the server's clock.

/** One observed arrival of a train at a station, and what follows from it. */
export type TaipeiArrivalEstimate = {
  id: string;
  /** The Wenhu line, BR, when missing. */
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

/** The body of /api/metro?airport=TSA. */
export type TaipeiMetroArrivals = {
  server_time: number;
  /** "delayed" when updates have stopped. */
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

const FRESH_S = 90;
const AHEAD_OF_CLOCK_S = 15;
const MAX_DWELL_S = 120;
const WENHU = 'BR';
const SOUNDING_LINES = [WENHU, 'R', 'G', 'O', 'BL'];

/** The next train of each line and destination at a station. */
export function listNextTrains(
  arrivals: Pick<TaipeiMetroArrivals, 'observed_at' | 'estimates' | 'regional_estimates'> | null | undefined,
  station: Pick<MetroStation, 'id' | 'transfer_codes'>,
  now: number,
): NextTrainRow[] {
  if (!arrivals || !(now - arrivals.observed_at <= FRESH_S && now >= arrivals.observed_at - AHEAD_OF_CLOCK_S))
    return [];
  const codes = [station.id, ...(station.transfer_codes ?? [])];
  const earliest = new Map<string, NextTrainRow>();
  for (const estimate of [...arrivals.estimates, ...arrivals.regional_estimates]) {
    const times = timesAt(estimate, codes, now);
    if (!times) continue;
    const row = { line: estimate.line || WENHU, destination: estimate.destination, ...times, estimated: true };
    const key = `${row.line}/${row.destination}`;
    if (row.arrival < (earliest.get(key)?.arrival ?? Infinity)) earliest.set(key, row);
  }
  return [...earliest.values()].sort((a, b) => a.line.localeCompare(b.line) || a.arrival - b.arrival);
}

function timesAt(estimate: TaipeiArrivalEstimate, codes: readonly string[], now: number) {
  const { observed_at: seen, estimated_arrival_at: due } = estimate;
  // However long ago: a train is observed at the station before, and many runs take longer than an answer is fresh.
  if (!(seen <= now && now < estimate.expires_at)) return undefined;
  const departure = seen + estimate.stop_seconds;
  if (codes.includes(estimate.station) && now < departure) return { arrival: seen, departure };
  // Once due it stands there, as in the scene, until the next answer tells.
  const isComing = codes.includes(estimate.next_station) && Number.isFinite(due);
  return isComing ? { arrival: due, departure: due } : undefined;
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

/** What a Taipei station's sounds go by. The Wenhu line plays no music when a train comes in. */
export function buildStationSoundRows(
  estimates: readonly TaipeiArrivalEstimate[],
  station: string | null | undefined,
  now: number,
): ArrivalRow[] {
  if (!station) return [];
  const rows = new Map<string, ArrivalRow>();
  for (const estimate of estimates) {
    const { observed_at: seen, stop_seconds: dwell, run_seconds: run, expires_at: expiry, direction } = estimate;
    const line = estimate.line || WENHU;
    const leaves = seen + dwell;
    const isCurrent = Number.isFinite(expiry) && leaves < expiry && seen <= now && now < expiry;
    if (!SOUNDING_LINES.includes(line) || !(dwell > 0 && dwell <= MAX_DWELL_S) || !isCurrent) continue;
    const trip_id = [line, estimate.station, direction, seen].join('/');
    const row = { station, line, direction, trip_id, time_basis: 'source-update-and-estimated-segment' };
    if (estimate.station === station)
      rows.set(trip_id, { ...row, arrival: seen, departure: leaves, events: ['doors'] });
    if (line !== WENHU && estimate.next_station === station && run > 0 && leaves + run <= expiry) {
      rows.set(trip_id, { ...row, arrival: leaves + run, departure: leaves + run, events: ['arrival'] });
    }
  }
  return [...rows.values()].sort((a, b) => a.arrival - b.arrival);
}
