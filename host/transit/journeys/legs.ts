import type { JourneyLeg } from '../../../app/src/journeys/routes/journey-responses';
import { headwayMinutesOf } from '../../../data/bus/headways';
import { shortNameOf } from '../../../data/rail/network';
import { destinationOf } from '../../../data/rail/timetable/timetable';
import { isoSecond, MINUTE } from '../../world/taipei';
import { publicId, serviceOf } from '../metro/catalog';
import { type Place, placeOf } from '../planner/places';
import type { Ride, Way } from '../planner/search';
import { callsOf, patternRangeOf } from '../planner/ways';
import { AT_THE_DOOR_M, type Walk } from './walks';

const OPERATORS: Record<string, string> = {
  TYMC: '桃園捷運',
  TRTC: '臺北捷運',
  KRTC: '高雄捷運',
  TMRT: '臺中捷運',
  THSR: '台灣高鐵',
  TRA: '臺灣鐵路',
};
// A passenger who would wait longer than this for the first vehicle sets out later.
const FIRST_WAIT = { maxDurationS: 15 * MINUTE, spareS: 5 * MINUTE };

function legOf(mode: JourneyLeg['mode'], from: Place, to: Place, departure: number, arrival: number): JourneyLeg {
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

export const walkLeg = (from: Place, to: Place, start: number, { metres, seconds }: Walk): JourneyLeg => ({
  ...legOf('walk', from, to, start, start + seconds),
  // the length of shorter walks, mostly through halls and stairs, is not known
  ...(metres >= AT_THE_DOOR_M && { distance_m: metres }),
});

/** Returns the legs from door to terminal. Each wait is a leg of its own. */
export function legsOf(
  way: Way,
  ends: { origin: Place; access: Walk; terminal: Place; egress: Walk },
  start: number,
): JourneyLeg[] {
  const { origin, access, terminal, egress } = ends;
  const latestStart = way.steps[0].departure - access.seconds;
  const leaves = latestStart - start > FIRST_WAIT.maxDurationS ? latestStart - FIRST_WAIT.spareS : start;
  const legs = [walkLeg(origin, placeOf(way.firstStop), leaves, access)];
  let time = leaves + access.seconds;
  for (const { ride, change, departure, arrival } of way.steps) {
    if (ride) {
      const calls = callsOf(ride);
      const [from, to] = [placeOf(calls[0].station), placeOf(calls[calls.length - 1].station)];
      if (departure - time >= MINUTE) legs.push(legOf('wait', from, from, time, departure));
      const intermediate_stops = calls.slice(1, -1).map((call) => ({
        name: placeOf(call.station).name,
        scheduled_departure_at: isoSecond(ride.midnight + call.departure),
      }));
      legs.push({ ...legOf(ride.service.mode, from, to, departure, arrival), ...identityOf(ride), intermediate_stops });
    } else {
      const leg = legOf('transfer', placeOf(change.from), placeOf(change.to), departure, arrival);
      legs.push({ ...leg, ...(change.metres && { distance_m: change.metres }) });
    }
    time = arrival;
  }
  return [...legs, walkLeg(placeOf(way.lastStop), terminal, time, egress)];
}

function identityOf(ride: Ride) {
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
  const system = publicId(train.system);
  const destination = shortNameOf(destinationOf(train));
  const common = { system, operator: { id: system, name: OPERATORS[system] }, headsign: destination, destination };
  if (!train.pattern) {
    return { ...common, route_number: train.number, route_label: `${train.serviceClass ?? '高鐵'} ${train.number} 次` };
  }
  const service = serviceOf(train.pattern);
  const [first, last] = patternRangeOf(train.pattern, ride);
  return {
    ...service,
    ...common,
    route_label: service.line_name,
    stations: train.pattern.stations.slice(first, last + 1).map(publicId),
  };
}
