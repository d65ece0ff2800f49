import type { AirportCode } from '../../../app/src/core/capabilities';
import type { BusLine } from '../../../data/bus/lines';
import type { PackagedBusNetwork } from '../../../data/bus/packaged-network';
import { stopPlanAt } from '../../../data/bus/stops';
import { FRAMES, unprojectorOf } from '../../../data/frames';
import { readGeneratedFile } from '../../../data/lib/made-files';
import { memoize } from '../../../data/lib/once';
import { roundLonLat } from '../../../data/rail/lon-lat';
import { normalRandom, seededRandom, seedOf } from '../../world/random';
import { DEMONSTRATION } from '../../world/responses/labels';
import { isoSecond, MINUTE } from '../../world/taipei';
import { type CoachRun, type CoachService, coachPositionAt, coachRunsBetween, coachServicesOf } from './coach-runs';

const MAX_COACHES = 40;
const REPORT_INTERVAL_S = { min: 20, max: 30 };
const NOISE_M = 2;
const ANNOUNCED_S = 30 * MINUTE;

const readPackagedNetwork = memoize(
  (icao: AirportCode) =>
    JSON.parse(readGeneratedFile(`build/packages/${icao}/bus.json`).toString()) as PackagedBusNetwork,
);

/**
 * Returns the response to /api/bus: the bus stops around an airport, with simulated coaches and their next arrivals.
 */
export function createBusResponse(icao: AirportCode, seconds: number) {
  const { route_paths: paths, station_anchors: anchors, ...network } = readPackagedNetwork(icao);
  const services = coachServicesOf(icao);
  const runs = services.flatMap((service) => {
    const { halts } = service;
    return coachRunsBetween(service, seconds - halts[halts.length - 1].arrival, seconds - halts[0].arrival);
  });
  return {
    ...network,
    notice: `${DEMONSTRATION.buses}：車輛與到站時間依規則產生。${network.notice}`,
    realtime: {
      status: 'simulated',
      message: `${DEMONSTRATION.buses}：班距為估計，不是實際車輛或到站時間。`,
      fetched_at: isoSecond(seconds),
      calculated_at: seconds,
      services: services
        .flatMap((service) => nextArrivalsOf(service, seconds))
        .sort((left, right) => left.estimated_seconds - right.estimated_seconds),
      vehicles: runs.flatMap((run) => createReport(run, seconds) ?? []).slice(0, MAX_COACHES),
      paths,
      anchors,
    },
  };
}

const lineFieldsOf = ({ name, routeId, id, direction, operator, origin, destination }: BusLine) => ({
  route: name,
  route_uid: routeId,
  subroute_uid: id,
  direction,
  operator,
  origin,
  destination,
});

/** Returns when a coach last reported its position. Each coach reports at its own regular interval. */
function lastReportAt({ id, airportTime }: CoachRun, seconds: number): number {
  const { min, max } = REPORT_INTERVAL_S;
  const everyS = min + Math.floor(seededRandom(seedOf(id)) * (max - min + 1));
  return airportTime + Math.floor((seconds - airportTime) / everyS) * everyS;
}

function createReport(run: CoachRun, seconds: number) {
  const observedAt = lastReportAt(run, seconds);
  const coach = coachPositionAt(run, observedAt);
  if (!coach) return null;
  const { line } = run.service;
  const seed = seedOf(run.id, observedAt);
  const reportedPoint = coach.point.map((metres, axis) => metres + NOISE_M * normalRandom(seed, axis));
  const [longitude, latitude] = roundLonLat(unprojectorOf(line.airport)(reportedPoint));
  const courseDeg = (Math.atan2(coach.ahead[1] - coach.behind[1], coach.ahead[0] - coach.behind[0]) * 180) / Math.PI;
  return {
    id: run.id,
    ...lineFieldsOf(line),
    latitude,
    longitude,
    heading: Math.round(FRAMES[line.airport].bearing + courseDeg + 360) % 360,
    speed_kmh: Math.round(coach.speedMps * 3.6),
    observed_at: observedAt,
  };
}

/** Returns the next arrival of a bus line at each of its stops at the airport. */
function nextArrivalsOf(service: CoachService, now: number) {
  return service.halts.flatMap(({ stop, arrival: arrivalOffsetS }) => {
    if (!stop?.atAirport || !stop.position) return [];
    // a bus that reaches this stop now has reached the airport at this time
    const airportTimeIfHereNow = now - arrivalOffsetS;
    const [run] = coachRunsBetween(service, airportTimeIfHereNow + 1, airportTimeIfHereNow + ANNOUNCED_S);
    if (!run) return [];
    return [
      {
        ...lineFieldsOf(service.line),
        stop_name: stopPlanAt(service.line.airport, stop.position).name,
        observed_at: isoSecond(lastReportAt(run, now)),
        estimated_seconds: Math.round(run.airportTime + arrivalOffsetS - now),
        message: '模擬到站時間',
      },
    ];
  });
}
