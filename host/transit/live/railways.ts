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
 * Returns the response to /api/transit/national-rail: the departures of one railway station. All trains are on time.
 */
export function createRailwayResponse(icao: AirportCode, sceneId: string, seconds: number) {
  const station = railwayStationsAround(icao).find(({ id }) => railwaySceneId(id) === sceneId);
  if (!station) throw new Refusal('unknown station');
  const rows = departuresAt(station.id, seconds - RECENT_S, seconds + LOOK_AHEAD_S).map(createRow);
  const coming = rows.filter(({ expected }) => expected >= seconds);
  return {
    status: 'available',
    message: `${DEMONSTRATION.trains}：${timetableNote()}`,
    fetched_at: seconds,
    departures: [0, 1]
      .flatMap((direction) => coming.filter((row) => row.direction === direction).slice(0, ROWS_PER_DIRECTION))
      .sort((left, right) => left.expected - right.expected),
    recent_departures: rows.filter(({ expected }) => expected < seconds),
  };
}

function createRow({ trip, stopIndex, midnight, arrival, departure }: Departure) {
  const [before, next] = [trip.stops[stopIndex - 1], trip.stops[stopIndex + 1]];
  return {
    train: trip.number,
    origin: stationOf(trip.stops[0].station).name,
    destination: stationOf(destinationOf(trip)).name,
    direction: trip.direction ?? conventionalDirection(trip, stopIndex),
    service_class: trip.serviceClass,
    scheduled: departure,
    expected: departure,
    arrival,
    previous_stop: before && { name: stationOf(before.station).name, at: midnight + before.departure },
    next_stop: { name: stationOf(next.station).name, at: midnight + next.arrival },
  };
}

/**
 * Returns the direction of a train at a stop: 0 if it runs north or around the north of the island, otherwise 1. If the
 * positions of the stations are unknown, the train's number decides: northbound trains have even ones.
 */
function conventionalDirection({ stops, number }: Trip, at: number): 0 | 1 {
  const [before, here, next] = [at - 1, at, at + 1].map(
    (index) => stops[index] && stationOf(stops[index].station).southing,
  );
  if (here !== undefined && next !== undefined) return next > here ? 1 : 0;
  if (here !== undefined && before !== undefined) return here > before ? 1 : 0;
  return Number.parseInt(String(number), 10) % 2 ? 1 : 0;
}
