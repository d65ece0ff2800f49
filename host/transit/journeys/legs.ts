import type { JourneyLeg } from '../../../app/src/journeys/routes/journey-responses';
import { headwayMinutesOf } from '../../../data/bus/headways';
import { shortNameOf } from '../../../data/rail/network';
import { destinationOf } from '../../../data/rail/timetable/timetable';
import { isoSecond, MINUTE } from '../../world/taipei';
import { describeService, toPublicId } from '../metro/catalog';
import { type Place, placeOf } from '../planner/places';
import { callsOf, patternRangeOf } from '../planner/routes';
import type { Ride, Route } from '../planner/search';
import { SHORT_WALK_M, type Walk } from './walks';

const OPERATORS: Record<string, string> = {
  TYMC: '桃園捷運',
  TRTC: '臺北捷運',
  KRTC: '高雄捷運',
  TMRT: '臺中捷運',
  THSR: '台灣高鐵',
  TRA: '臺灣鐵路',
};
// If the first vehicle departs more than `maxDurationS` after the passenger could reach the stop, the passenger leaves
// home later, and waits only `spareS`.
const FIRST_WAIT = { maxDurationS: 15 * MINUTE, spareS: 5 * MINUTE };

function createLeg(mode: JourneyLeg['mode'], from: Place, to: Place, departure: number, arrival: number): JourneyLeg {
  return {
    mode,
    from,
    to,
    scheduled_departure_at: isoSecond(departure),
    scheduled_arrival_at: isoSecond(arrival),
    duration_seconds: arrival - departure,
    geometry: null,
    gps_progress_enabled: false,
    identity_status: 'provider_only',
    timing_basis: 'schedule_reference',
  };
}

export const createWalkLeg = (from: Place, to: Place, start: number, { metres, seconds }: Walk): JourneyLeg => ({
  ...createLeg('walk', from, to, start, start + seconds),
  // short walks lead through halls and stairs, whose length is not known
  ...(metres >= SHORT_WALK_M && { distance_m: metres }),
});

/** Converts a route to the legs that the app shows, from the door to the terminal. Waiting times are legs, too. */
export function createLegs(
  route: Route,
  ends: { origin: Place; access: Walk; terminal: Place; egress: Walk },
  start: number,
): JourneyLeg[] {
  const { origin, access, terminal, egress } = ends;
  const latestStart = route.steps[0].departure - access.seconds;
  const departsAt = latestStart - start > FIRST_WAIT.maxDurationS ? latestStart - FIRST_WAIT.spareS : start;
  const legs = [createWalkLeg(origin, placeOf(route.firstStop), departsAt, access)];
  let time = departsAt + access.seconds;
  for (const { ride, change, departure, arrival } of route.steps) {
    if (ride) {
      const calls = callsOf(ride);
      const [from, to] = [placeOf(calls[0].station), placeOf(calls[calls.length - 1].station)];
      if (departure - time >= MINUTE) legs.push(createLeg('wait', from, from, time, departure));
      const intermediate_stops = calls.slice(1, -1).map((call) => ({
        name: placeOf(call.station).name,
        scheduled_departure_at: isoSecond(ride.midnight + call.departure),
      }));
      legs.push({
        ...createLeg(ride.service.mode, from, to, departure, arrival),
        ...describeVehicle(ride),
        intermediate_stops,
      });
    } else {
      const leg = createLeg('transfer', placeOf(change.from), placeOf(change.to), departure, arrival);
      legs.push({ ...leg, ...(change.metres && { distance_m: change.metres }) });
    }
    time = arrival;
  }
  return [...legs, createWalkLeg(placeOf(route.lastStop), terminal, time, egress)];
}

function describeVehicle(ride: Ride) {
  const { train, bus } = ride.vehicle;
  if (bus) {
    const { name, routeId, operator, destination } = bus.line;
    return {
      route_id: routeId,
      route_number: name,
      route_label: `${name}（時刻為估計）`,
      headsign: destination,
      destination,
      headway_minutes: headwayMinutesOf(bus.line),
      ...(operator && { operator: { name: operator } }),
    };
  }
  const system = toPublicId(train.system);
  const destination = shortNameOf(destinationOf(train));
  const common = { system, operator: { id: system, name: OPERATORS[system] }, headsign: destination, destination };
  if (!train.pattern) {
    return { ...common, route_number: train.number, route_label: `${train.serviceClass ?? '高鐵'} ${train.number} 次` };
  }
  const service = describeService(train.pattern);
  const [first, last] = patternRangeOf(train.pattern, ride);
  return {
    ...service,
    ...common,
    route_label: service.line_name,
    stations: train.pattern.stations.slice(first, last + 1).map(toPublicId),
  };
}
