import type { AirportCode } from '../../../app/src/core/capabilities';
import type { PlanPoint } from '../../../app/src/core/plan';
import type { BusLine } from '../../../data/bus/lines';
import type { BusNetworkResponse } from '../../../data/bus/packaged-network';
import { sceneStopAt } from '../../../data/bus/stops';
import { FRAMES, unprojectorOf } from '../../../data/frames';
import { readGeneratedFile } from '../../../data/lib/made-files';
import { memoize } from '../../../data/lib/once';
import { roundLonLat } from '../../../data/rail/lon-lat';
import { normalRandom, seededRandom, seedOf } from '../../world/random';
import { DEMONSTRATION } from '../../world/responses/labels';
import { isoTimeAt, MINUTE } from '../../world/taipei';
import {
  type CoachLine,
  type CoachRun,
  coachLinesOf,
  coachPositionAt,
  coachRunsInScene,
  coachRunsReaching,
  type Waypoint,
} from './coach-runs';

const MAX_COACHES = 40;
const REPORT_INTERVAL_S = { min: 20, max: 30 };
const NOISE_M = 2;
const ANNOUNCED_S = 30 * MINUTE; // arrivals are listed for this long ahead

const readPackagedNetwork = memoize(
  (icao: AirportCode) =>
    JSON.parse(readGeneratedFile(`build/packages/${icao}/bus.json`).toString()) as BusNetworkResponse,
);

/**
 * Returns the response to /api/bus: the bus stops around an airport, with simulated coaches and their next arrivals.
 */
export function createBusResponse(icao: AirportCode, now: number) {
  const { route_paths: paths, station_anchors: anchors, ...network } = readPackagedNetwork(icao);
  const coachLines = coachLinesOf(icao);
  const nextArrivals = coachLines
    .flatMap((coachLine) => coachLine.waypoints.map((waypoint) => describeNextArrival(coachLine, waypoint, now)))
    .filter((arrival) => arrival !== null);
  const positionReports = coachLines
    .flatMap((coachLine) => coachRunsInScene(coachLine, now))
    .map((coachRun) => createPositionReport(coachRun, now))
    .filter((report) => report !== null);
  return {
    ...network,
    notice: `${DEMONSTRATION.buses}：車輛與到站時間依規則產生。${network.notice}`,
    realtime: {
      status: 'simulated',
      message: `${DEMONSTRATION.buses}：班距為估計，不是實際車輛或到站時間。`,
      fetched_at: isoTimeAt(now),
      calculated_at: now,
      services: nextArrivals.sort((left, right) => left.estimated_seconds - right.estimated_seconds),
      vehicles: positionReports.slice(0, MAX_COACHES),
      paths,
      anchors, // positions of all stops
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
function latestReportTime({ id, airportArrival }: CoachRun, now: number): number {
  const { min, max } = REPORT_INTERVAL_S;
  const intervalS = min + Math.floor(seededRandom(seedOf(id)) * (max - min + 1));
  // the arrival at the airport counts as one of the reports, and may still be in the future
  const reportsSinceArrival = Math.floor((now - airportArrival) / intervalS);
  return airportArrival + reportsSinceArrival * intervalS;
}

/** Returns the latest report of a coach, or null if the coach was not in the scene at that time. */
function createPositionReport(run: CoachRun, now: number) {
  const observedAt = latestReportTime(run, now);
  const coach = coachPositionAt(run, observedAt);
  if (!coach) return null;
  const { busLine } = run.coachLine;
  const reportedPoint = addNoise(coach.point, seedOf(run.id, observedAt));
  const toLonLat = unprojectorOf(busLine.airport);
  const [longitude, latitude] = roundLonLat(toLonLat(reportedPoint));
  return {
    id: run.id,
    ...lineFieldsOf(busLine),
    latitude,
    longitude,
    heading: compassHeading(busLine.airport, coach.behind, coach.ahead),
    speed_kmh: Math.round(coach.speedMps * 3.6),
    observed_at: observedAt,
  };
}

/** Moves a point at random by a few metres, like the positions that real coaches report. */
const addNoise = ([x, z]: PlanPoint, seed: number): PlanPoint => [
  x + NOISE_M * normalRandom(seed, 0),
  z + NOISE_M * normalRandom(seed, 1),
];

/** Returns the compass direction from one point of an airport's scene to another, in whole degrees. */
function compassHeading(icao: AirportCode, from: PlanPoint, to: PlanPoint): number {
  const sceneAngleDeg = (Math.atan2(to[1] - from[1], to[0] - from[0]) * 180) / Math.PI; // clockwise from the +x axis
  return Math.round(FRAMES[icao].bearing + sceneAngleDeg + 360) % 360;
}

/**
 * Returns the next arrival of a coach at a waypoint. Returns null if the waypoint is not a stop at the airport, or if
 * no coach arrives there soon.
 */
function describeNextArrival(coachLine: CoachLine, waypoint: Waypoint, now: number) {
  const { stop } = waypoint;
  if (!stop?.atAirport || !stop.position) return null;
  const [nextRun] = coachRunsReaching(coachLine, waypoint, now + 1, now + ANNOUNCED_S);
  if (!nextRun) return null;
  const arrival = nextRun.airportArrival + waypoint.arrivalOffsetS;
  return {
    ...lineFieldsOf(coachLine.busLine),
    stop_name: sceneStopAt(coachLine.busLine.airport, stop.position).name,
    observed_at: isoTimeAt(latestReportTime(nextRun, now)),
    estimated_seconds: Math.round(arrival - now),
    message: '模擬到站時間',
  };
}
