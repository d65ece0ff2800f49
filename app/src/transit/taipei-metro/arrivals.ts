/*
 * Turns an untyped server response into typed arrivals. `readTaipeiArrivals` reads the general
 * fields and sends the rows of both lists through `readEstimate`, whose result of no or one
 * element lets `flatMap` drop unusable rows. `allEstimates` joins the two lists again for callers
 * that make no difference between them.
 */
import { type Fields, isRecord } from '../../core/readers';
import { railSystems } from '../kit/cards/identity';
import { numberOrNaN, rowsOrEmpty, textOrEmpty, timeOrNaN } from '../kit/feed-fields';
import type { TaipeiArrivalEstimate, TaipeiMetroArrivals } from '../kit/next-trains';
import { WENHU } from './rail-data';

/**
 * Reads a response of /api/metro for Taipei. Missing lists become empty, and missing or impossible times NaN. Throws if
 * the response is not an object.
 */
export function readTaipeiArrivals(payload: unknown): TaipeiMetroArrivals {
  if (!isRecord(payload)) throw new Error('The arrivals are no record');
  return {
    status: textOrEmpty(payload['status']),
    server_time: timeOrNaN(payload['server_time']),
    observed_at: timeOrNaN(payload['observed_at']),
    fetched_at: timeOrNaN(payload['fetched_at']),
    source_url: textOrEmpty(payload['source_url']),
    timing_source: textOrEmpty(payload['timing_source']),
    timing_note: textOrEmpty(payload['timing_note']),
    estimates: rowsOrEmpty(payload['estimates']).flatMap(readEstimate),
    regional_estimates: rowsOrEmpty(payload['regional_estimates']).flatMap(readEstimate),
  };
}

/** Returns an empty list for rows without an id or direction, and for unknown lines. */
function readEstimate(row: Fields): TaipeiArrivalEstimate[] {
  const id = textOrEmpty(row['id']);
  // A row without a line counts as one of the Wenhu line, so it is not dropped by the check of the
  // line below.
  const line = textOrEmpty(row['line']) || WENHU;
  const { direction } = row;
  // `Object.hasOwn` ignores inherited names, so a line called `toString` is rejected. The
  // comparisons also narrow `direction` to the two accepted values.
  if (!id || (direction !== 'S' && direction !== 'N') || !Object.hasOwn(railSystems.taipei.lines, line)) return [];
  const estimate = {
    id,
    line,
    direction,
    station: textOrEmpty(row['station']),
    station_name: textOrEmpty(row['station_name']),
    next_station: textOrEmpty(row['next_station']),
    next_station_name: textOrEmpty(row['next_station_name']),
    destination: textOrEmpty(row['destination']),
    observed_at: timeOrNaN(row['observed_at']),
    expires_at: timeOrNaN(row['expires_at']),
    stop_seconds: numberOrNaN(row['stop_seconds']),
    run_seconds: numberOrNaN(row['run_seconds']),
    estimated_arrival_at: timeOrNaN(row['estimated_arrival_at']),
  };
  return [estimate];
}

/**
 * Gives an empty list before the first response, and otherwise a new array, so changing its order
 * leaves the arrivals as they were.
 */
export const allEstimates = (arrivals: TaipeiMetroArrivals | undefined): TaipeiArrivalEstimate[] =>
  arrivals ? [...arrivals.estimates, ...arrivals.regional_estimates] : [];
