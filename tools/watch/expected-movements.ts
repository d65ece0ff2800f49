import type { AirportCode } from '../../app/src/core/capabilities';
import { HOUR, MINUTE, midnightOf } from '../../host/world/taipei';
import { flightsOfDaysAround, flightsOfTrafficDay } from '../../host/world/world';
import type { MovementCounts } from './movements';

type Movement = { kind: keyof MovementCounts; at: number };

const DAYTIME_H = { from: 7, to: 22 };
const LOADING_S = 1.5 * MINUTE; // time until a page that was opened shows anything
/**
 * A movement is recognised only if the page is watched for this many seconds before and after it. A pushback is
 * recognised by its first metres, and parking by standing still.
 */
const MIN_WATCHED_S = { before: 20, after: 40 };

function listMovements(icao: AirportCode, flights: ReturnType<typeof flightsOfTrafficDay>): Movement[] {
  const movements: Movement[] = [];
  for (const { cancelled, arrival, departure, landing, takeOff, start: pushbackAt, end: parkedAt } of flights) {
    if (cancelled) continue;
    if (departure?.airport === icao)
      movements.push({ kind: 'pushedBack', at: pushbackAt }, { kind: 'tookOff', at: takeOff });
    if (arrival?.airport === icao) movements.push({ kind: 'landed', at: landing }, { kind: 'parked', at: parkedAt });
  }
  return movements;
}

/** Returns how many movements the scene watch should recognise if it watches the page between these times. */
function countRecognizedMovements(
  movements: readonly Movement[],
  watchStartedAt: number,
  watchEndedAt: number,
): MovementCounts {
  const counts: MovementCounts = { landed: 0, parked: 0, pushedBack: 0, tookOff: 0 };
  for (const { kind, at } of movements) {
    const isWatchedLongEnoughBefore = at - watchStartedAt > MIN_WATCHED_S.before;
    const isWatchedLongEnoughAfter = watchEndedAt - at > MIN_WATCHED_S.after;
    if (isWatchedLongEnoughBefore && isWatchedLongEnoughAfter) counts[kind] += 1;
  }
  return counts;
}

/**
 * Returns how many movements must be seen on an airport's page that is watched between these times. Leaves out those
 * that are too close to the start or the end to be recognised.
 */
export const countExpectedMovements = (
  icao: AirportCode,
  watchStartedAt: number,
  watchEndedAt: number,
): MovementCounts =>
  countRecognizedMovements(listMovements(icao, flightsOfDaysAround(watchStartedAt)), watchStartedAt, watchEndedAt);

/**
 * Returns the hour at which a watch of `minutes` should begin, to see as many kinds of movements as possible. Among
 * equal hours, the one with the most movements wins.
 */
export function findBestHourToWatch(icao: AirportCode, date: string, minutes: number): number {
  const movements = listMovements(icao, flightsOfTrafficDay(date));
  const midnight = midnightOf(date);
  let best = { hour: DAYTIME_H.from, score: -1 };
  for (let hour = DAYTIME_H.from; hour < DAYTIME_H.to; hour += 1 / 60) {
    const from = midnight + hour * HOUR + LOADING_S;
    const counts = Object.values(countRecognizedMovements(movements, from, from + minutes * MINUTE));
    const kindCount = counts.filter((count) => count > 0).length;
    const movementCount = counts.reduce((sum, count) => sum + count, 0);
    const score = 100 * kindCount + movementCount;
    if (score > best.score) best = { hour, score };
  }
  return best.hour;
}
