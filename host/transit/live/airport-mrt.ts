import { codeOf, patternOf, shortNameOf } from '../../../data/rail/network';
import { OPERATOR_PAGES } from '../../../data/rail/operator-pages';
import { TAIPEI_AIRPORT_LINE_STATIONS } from '../../../data/rail/scene/taipei-lines';
import { AIRPORT_MRT_LINE, TAOYUAN_SCENE_STATIONS } from '../../../data/rail/scene/taoyuan';
import { departuresAt, destinationOf, type Run, runsBetween } from '../../../data/rail/timetable/timetable';
import type { Trip } from '../../../data/rail/timetable/trip';
import { DEMONSTRATION } from '../../world/responses/labels';
import { HOUR } from '../../world/taipei';
import { timetableNote } from './notes';

const NEXT_POLL_S = 45; // the page's next request comes within this time, so trains that depart until then are included
const VALID_S = 180;
const JUST_LEFT_S = 15;
const LOOK_AHEAD_S = 8 * HOUR; // long enough to find the first train of the morning, if the request comes at night
const ROWS_PER_DIRECTION = 6;

/** Returns the direction as the response names it: "S" from Taipei to the airport and 中壢, "N" back to Taipei. */
export const directionLetter = ({ direction }: Trip): 'S' | 'N' => (direction === 1 ? 'N' : 'S');

/**
 * Returns the response to /api/metro for Taoyuan: all trains of the Airport MRT according to the timetable, and the
 * next trains at each station that the 3D pages of Songshan and Taoyuan show.
 */
export function createAirportMrtResponse(now: number) {
  const allStations = patternOf(AIRPORT_MRT_LINE).stations;
  const stationsOn3dPages = [...TAIPEI_AIRPORT_LINE_STATIONS, ...TAOYUAN_SCENE_STATIONS];
  return {
    status: 'timetable_estimated',
    message: `${DEMONSTRATION.trains}：${timetableNote()}`,
    server_time: now,
    observed_at: now,
    fetched_at: now,
    source: OPERATOR_PAGES.TYMC,
    station_names: Object.fromEntries(allStations.map((id) => [codeOf(id), shortNameOf(id)])),
    trains: runsBetween('TYMC', now, now + NEXT_POLL_S).map((run) => describeTrain(run, now)),
    arrivals: Object.fromEntries(stationsOn3dPages.map((code) => [code, findNextTrains(code, now)])),
  };
}

function describeTrain({ id, midnight, trip }: Run, now: number) {
  const timeline = trip.stops.map(({ station, arrival, departure }) => ({
    station: codeOf(station),
    arrival: midnight + arrival,
    departure: midnight + departure,
  }));
  // while the train stands at a stop, both are that stop
  const reachedStop = timeline.findLast(({ arrival }) => arrival <= now) ?? timeline[0];
  const nextDepartureStop = timeline.find(({ departure }) => departure > now) ?? reachedStop;
  return {
    id,
    trip_id: id,
    vehicle_type: trip.service,
    service_type: trip.service,
    direction: directionLetter(trip),
    sequence: trip.number,
    destination_name: shortNameOf(destinationOf(trip)),
    origin: timeline[0].station,
    origin_departure: timeline[0].departure,
    observed_at: now,
    segment: [reachedStop.station, nextDepartureStop.station],
    timeline,
    position_basis: 'timetable',
    valid_until: now + VALID_S,
    timetable_fetched_at: now,
  };
}

function findNextTrains(code: string, now: number) {
  const departures = departuresAt(`TYMC:${code}`, now - JUST_LEFT_S, now + LOOK_AHEAD_S);
  const nextTrainsIn = (direction: 0 | 1) =>
    departures.filter(({ trip }) => trip.direction === direction).slice(0, ROWS_PER_DIRECTION);
  return [...nextTrainsIn(0), ...nextTrainsIn(1)].map(({ id, trip, arrival, departure }) => ({
    trip_id: id,
    direction: directionLetter(trip),
    arrival,
    departure,
    service_type: trip.service,
    destination: codeOf(destinationOf(trip)),
    platform: platformName(code, trip),
    time_basis: 'scheduled',
  }));
}

/** Returns the name of the platform at which a train stops. The airport scene uses the same names. */
function platformName(code: string, trip: Trip): string {
  if (code === 'A1') return trip.service === 'express' ? '直達車月台' : '普通車月台';
  return `${(code === 'A11' ? 2 : 1) + Number(trip.direction)} 號月台`;
}
