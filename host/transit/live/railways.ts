import type { AirportCode } from '../../../app/src/core/capabilities';
import { stationOf } from '../../../data/rail/network';
import { railwaySceneId, railwayStationsAround } from '../../../data/rail/scene/railways';
import { type Departure, departuresAt, destinationOf } from '../../../data/rail/timetable/timetable';
import type { Trip } from '../../../data/rail/timetable/trip';
import { Refusal } from '../../world/responses/api-request';
import { DEMONSTRATION } from '../../world/responses/labels';
import { HOUR, MINUTE } from '../../world/taipei';
import { timetableNote } from './notes';

const RECENT_S = 20 * MINUTE; // trains are listed for this long after their departure; by then they have left the scene
const LOOK_AHEAD_S = 8 * HOUR;
const ROWS_PER_DIRECTION = 8;
/**
 * Taiwan Railway's directions, as numbers in the response. High Speed Rail uses the same numbers the other way round.
 */
const TRA_DIRECTIONS = { north: 0, south: 1 } as const;

/**
 * Returns the response to /api/transit/national-rail: the departures of one railway station. All trains are on time.
 */
export function createRailwayResponse(icao: AirportCode, stationIdInScene: string, now: number) {
  const station = railwayStationsAround(icao).find(({ id }) => railwaySceneId(id) === stationIdInScene);
  if (!station) throw new Refusal('unknown station');
  const rows = departuresAt(station.id, now - RECENT_S, now + LOOK_AHEAD_S).map(createRow);
  const comingRows = rows.filter(({ expected }) => expected >= now);
  const nextRowsIn = (direction: 0 | 1) =>
    comingRows.filter((row) => row.direction === direction).slice(0, ROWS_PER_DIRECTION);
  return {
    status: 'available',
    message: `${DEMONSTRATION.trains}：${timetableNote()}`,
    fetched_at: now,
    departures: [...nextRowsIn(0), ...nextRowsIn(1)].sort((left, right) => left.expected - right.expected),
    recent_departures: rows.filter(({ expected }) => expected < now),
  };
}

function createRow({ trip, stopIndex, midnight, arrival, departure }: Departure) {
  const previous = trip.stops[stopIndex - 1];
  const next = trip.stops[stopIndex + 1];
  return {
    train: trip.number,
    origin: stationOf(trip.stops[0].station).name,
    destination: stationOf(destinationOf(trip)).name,
    direction: trip.direction ?? directionAt(trip, stopIndex),
    service_class: trip.serviceClass,
    scheduled: departure,
    expected: departure,
    arrival,
    previous_stop: previous && { name: stationOf(previous.station).name, at: midnight + previous.departure },
    next_stop: { name: stationOf(next.station).name, at: midnight + next.arrival },
  };
}

/**
 * Returns the direction of a Taiwan Railway train at a stop. On the west coast, the positions of the stations decide.
 * They are unknown elsewhere, so there the train's number decides: northbound trains have even ones.
 */
function directionAt({ stops, number }: Trip, stopIndex: number): 0 | 1 {
  /** Returns how far south a stop lies on the west coast's line. */
  const positionOf = (index: number) => stops[index] && stationOf(stops[index].station).southing;
  const previous = positionOf(stopIndex - 1);
  const here = positionOf(stopIndex);
  const next = positionOf(stopIndex + 1);
  const hasSouthboundNumber = Number.parseInt(String(number), 10) % 2 === 1;

  let isSouthbound = hasSouthboundNumber;
  if (here !== undefined && next !== undefined) isSouthbound = next > here;
  else if (here !== undefined && previous !== undefined) isSouthbound = here > previous;
  return isSouthbound ? TRA_DIRECTIONS.south : TRA_DIRECTIONS.north;
}
