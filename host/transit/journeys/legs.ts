/*
 * Turns a planned route into the legs of a journey: a walk to the first stop, the rides and
 * transfers with waits before rides, and a walk to the terminal. The arrival time of one step is
 * handed on to the next, which is how waits are found. Times are numbers of seconds until they are
 * written into a leg as ISO text. The functions keep no state between calls.
 */
import type { JourneyLeg } from '../../../app/src/journeys/routes/journey-responses';
import { headwayMinutesOf } from '../../../data/bus/headways';
import type { BusLine } from '../../../data/bus/lines';
import { shortNameOf } from '../../../data/rail/network';
import { destinationOf } from '../../../data/rail/timetable/timetable';
import type { Trip } from '../../../data/rail/timetable/trip';
import { isoTimeAt, MINUTE } from '../../world/taipei';
import { patternFieldsOf, toIdInApp } from '../metro/catalog';
import { type Place, placeOf } from '../planner/places';
import { stationIndexesOf, stopsOf } from '../planner/routes';
import type { Ride, Route, Step } from '../planner/search';
import type { Transfer } from '../planner/transfers';
import { MIN_MAPPED_WALK_M, type Walk } from './walks';

/**
 * The keys are ids as `toIdInApp` returns them. A system without an entry here would get an
 * operator whose name is undefined.
 */
const OPERATORS: Record<string, string> = {
  TYMC: '桃園捷運',
  TRTC: '臺北捷運',
  KRTC: '高雄捷運',
  TMRT: '臺中捷運',
  THSR: '台灣高鐵',
  TRA: '臺灣鐵路',
};
// If passengers would wait longer than `maxDurationS` at the first stop, they leave home later, and wait only `spareS`
// there.
const FIRST_WAIT = { maxDurationS: 15 * MINUTE, spareS: 5 * MINUTE };

/**
 * Creates the fields that all legs share; callers spread further fields on top. Both times must be
 * in seconds on the same scale, because their difference becomes the duration.
 */
function createLeg(mode: JourneyLeg['mode'], from: Place, to: Place, departure: number, arrival: number): JourneyLeg {
  return {
    mode,
    from,
    to,
    scheduled_departure_at: isoTimeAt(departure),
    scheduled_arrival_at: isoTimeAt(arrival),
    duration_seconds: arrival - departure,
    geometry: null,
    gps_progress_enabled: false,
    identity_status: 'provider_only',
    timing_basis: 'schedule_reference',
  };
}

export function createWalkLeg(from: Place, to: Place, start: number, { metres, seconds }: Walk): JourneyLeg {
  const leg = createLeg('walk', from, to, start, start + seconds);
  // A shorter walk keeps its duration, but its leg gets no distance.
  const isDistanceKnown = metres >= MIN_MAPPED_WALK_M;
  return isDistanceKnown ? { ...leg, distance_m: metres } : leg;
}

/** Where a journey begins and ends, with the walks to the first stop of the route and from its last stop. */
type JourneyEnds = { origin: Place; walkToFirstStop: Walk; terminal: Place; walkToTerminal: Walk };

/** Converts a route to the legs that the app shows, from the door to the terminal. Waiting times are legs, too. */
export function createLegs(route: Route, ends: JourneyEnds, start: number): JourneyLeg[] {
  const { origin, walkToFirstStop, terminal, walkToTerminal } = ends;
  // The route must have at least one step. If the first vehicle departs at 10:40 and the walk
  // takes 5 minutes, this is 10:35.
  const latestTimeToLeave = route.steps[0].departure - walkToFirstStop.seconds;
  const leavesHomeAt = chooseTimeToLeave(start, latestTimeToLeave);
  const legs = [createWalkLeg(origin, placeOf(route.firstStop), leavesHomeAt, walkToFirstStop)];
  // Counted from the time of leaving that was chosen, not from `start`, so that a later departure
  // from home also shortens the first wait.
  let previousArrival = leavesHomeAt + walkToFirstStop.seconds;
  for (const step of route.steps) {
    legs.push(...createStepLegs(step, previousArrival));
    previousArrival = step.arrival;
  }
  return [...legs, createWalkLeg(placeOf(route.lastStop), terminal, previousArrival, walkToTerminal)];
}

/** Returns when a passenger leaves home: at `start`, or later if the first vehicle departs only much later. */
function chooseTimeToLeave(start: number, latestTimeToLeave: number): number {
  // With a start at 10:00 and a latest time of 10:35, the wait would be 35 minutes, so the
  // passenger leaves at 10:30. With 10:15 the wait is exactly 15 minutes, and the start stays at
  // 10:00.
  const firstWaitS = latestTimeToLeave - start;
  return firstWaitS > FIRST_WAIT.maxDurationS ? latestTimeToLeave - FIRST_WAIT.spareS : start;
}

/** Returns the leg for a ride or transfer. If passengers must wait for a ride, a leg for the wait comes first. */
function createStepLegs({ ride, transfer, departure, arrival }: Step, previousArrival: number): JourneyLeg[] {
  // A transfer gets no wait leg. Time left over after it appears as the wait before the next ride.
  if (transfer) return [createTransferLeg(transfer, departure, arrival)];
  const leg = createRideLeg(ride, departure, arrival);
  // A gap of 59 seconds gets no leg of its own and remains between the times of the two legs. From
  // 60 seconds on, a wait leg fills it.
  const mustWait = departure - previousArrival >= MINUTE;
  return mustWait ? [createLeg('wait', leg.from, leg.from, previousArrival, departure), leg] : [leg];
}

function createRideLeg(ride: Ride, departure: number, arrival: number): JourneyLeg {
  const { bus, train } = ride.vehicle;
  // Includes the stops where the passenger boards and alights. Both are cut off for
  // `intermediate_stops`, so a ride to the very next stop has an empty list there.
  const stops = stopsOf(ride);
  const from = placeOf(stops[0].station);
  const to = placeOf(stops[stops.length - 1].station);
  // Stop times count from the midnight of the ride, so that is added before they are converted.
  // `departure` and `arrival` are used as they come from the step.
  return {
    ...createLeg(ride.vehicle.mode, from, to, departure, arrival),
    ...(bus ? describeBus(bus.line) : describeTrain(train, ride)),
    intermediate_stops: stops.slice(1, -1).map((stop) => ({
      name: placeOf(stop.station).name,
      scheduled_departure_at: isoTimeAt(ride.midnight + stop.departure),
    })),
  };
}

function createTransferLeg({ from, to, metres }: Transfer, departure: number, arrival: number): JourneyLeg {
  const leg = createLeg('transfer', placeOf(from), placeOf(to), departure, arrival);
  return metres >= MIN_MAPPED_WALK_M ? { ...leg, distance_m: metres } : leg;
}

/**
 * The route label tells passengers that the times of buses are estimates.
 */
function describeBus(line: BusLine) {
  const { name, routeId, operator, destination } = line;
  return {
    route_id: routeId,
    route_number: name,
    route_label: `${name}（時刻為估計）`,
    headsign: destination,
    destination,
    headway_minutes: headwayMinutesOf(line),
    operator: operator ? { name: operator } : undefined,
  };
}

/**
 * A train with a pattern is treated as a metro, and any other is labelled by its number. Without a
 * service class, number 123 becomes "高鐵 123 次".
 */
function describeTrain(train: Trip, ride: Ride) {
  const system = toIdInApp(train.system);
  const destination = shortNameOf(destinationOf(train));
  const common = { system, operator: { id: system, name: OPERATORS[system] }, headsign: destination, destination };
  const { pattern, number, serviceClass } = train;
  const isMetro = pattern !== undefined;
  if (!isMetro) return { ...common, route_number: number, route_label: `${serviceClass ?? '高鐵'} ${number} 次` };

  // Fields in `common` replace those of the same name from the pattern, because they are spread
  // later.
  const patternFields = patternFieldsOf(pattern);
  // Both indexes refer to `pattern.stations`, and the station of alighting belongs to the list.
  // With indexes 3 and 6, the slice ends before 7 and gives four stations.
  const { boardingIndex, alightingIndex } = stationIndexesOf(pattern, ride);
  return {
    ...patternFields,
    ...common,
    route_label: patternFields.line_name,
    stations: pattern.stations.slice(boardingIndex, alightingIndex + 1).map(toIdInApp),
  };
}
