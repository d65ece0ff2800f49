import { type Fields, isRecord } from '../../core/readers';
import { railSystems } from '../kit/cards/identity';
import { numberOf, rowsOf, textOf, timeOf } from '../kit/feed-fields';
import type { TaipeiArrivalEstimate, TaipeiMetroArrivals } from '../kit/next-trains';
import { WENHU } from './rail-data';

/**
 * Reads a response of /api/metro for Taipei. Missing lists become empty, and missing or impossible times NaN. Throws if
 * the response is not an object.
 */
export function readTaipeiArrivals(payload: unknown): TaipeiMetroArrivals {
  if (!isRecord(payload)) throw new Error('The arrivals are no record');
  return {
    status: textOf(payload['status']),
    server_time: timeOf(payload['server_time']),
    observed_at: timeOf(payload['observed_at']),
    fetched_at: timeOf(payload['fetched_at']),
    source_url: textOf(payload['source_url']),
    timing_source: textOf(payload['timing_source']),
    timing_note: textOf(payload['timing_note']),
    estimates: rowsOf(payload['estimates']).flatMap(readEstimate),
    regional_estimates: rowsOf(payload['regional_estimates']).flatMap(readEstimate),
  };
}

/** Returns an empty list for rows without an id or direction, and for unknown lines. */
function readEstimate(row: Fields): TaipeiArrivalEstimate[] {
  const id = textOf(row['id']);
  const line = textOf(row['line']) || WENHU;
  const { direction } = row;
  if (!id || (direction !== 'S' && direction !== 'N') || !Object.hasOwn(railSystems.taipei.lines, line)) return [];
  const estimate = {
    id,
    line,
    direction,
    station: textOf(row['station']),
    station_name: textOf(row['station_name']),
    next_station: textOf(row['next_station']),
    next_station_name: textOf(row['next_station_name']),
    destination: textOf(row['destination']),
    observed_at: timeOf(row['observed_at']),
    expires_at: timeOf(row['expires_at']),
    stop_seconds: numberOf(row['stop_seconds']),
    run_seconds: numberOf(row['run_seconds']),
    estimated_arrival_at: timeOf(row['estimated_arrival_at']),
  };
  return [estimate];
}

export const allEstimates = (arrivals: TaipeiMetroArrivals | undefined): TaipeiArrivalEstimate[] =>
  arrivals ? [...arrivals.estimates, ...arrivals.regional_estimates] : [];
