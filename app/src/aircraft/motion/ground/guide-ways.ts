import { MathUtils, QuadraticBezierCurve, Vector2 } from 'three';
import { distance, type PlanPoint } from '../../../core/plan';
import { type AircraftPose, planDistance } from '../aircraft-pose';
import { isNumber, KMH_PER_MPS, yawOfHeading } from '../motion-units';
import { filteredTrack } from '../track/filter';
import type { ObservationSample, ObservedAircraft } from '../track/observed-aircraft';
import { courseOf, speedOf } from '../track/reports';
import { type GuideLines, type GuideRoute, type LineMatch, measureRoute, type RouteAhead } from './guide-lines';
import { findNearestOnRoute, joinRoutes, yawAt } from './guide-routes';
import {
  coveredMetresAt,
  type GroundGuideState,
  groundPositionSource,
  MAX_PREDICTION_S,
  MAX_SIDESTEP_M,
  MAX_SPEED_MPS,
  OFF_ROUTE_M,
  type ReportPair,
  reportedSpeedOf,
  STANDING_KMH,
  wasMovedOffTrack,
} from './guide-state';
import { lookAheadDistanceOf, rememberLookAheadOffset } from './guide-steering';
import { taxiTurnRadius } from './path-fillets';
import { stationAfter } from './route-stations';

const SAME_PLACE_M = 0.01;
// the junction where an aircraft really turned off may lie up to this far behind its drawn position
const MISSED_M = 60;
const OVERRUN_M = 100;
const FORK = { fitsWithinM: 2, partedAfterM: 60 };
const OFF_LINES = { apartM: 15, turnedCosine: 0.95, kmh: 15 };
const CURVE_PARTS = 8;
const MIN_ROLLING_MPS = 2;
const SWERVE_MPS = 8; // a rolling aircraft never changes its velocity by more than this at once
const AT_START_M = 1; // an aircraft this close to the start of a route can still turn there
const UNREPORTED_M = 250; // what a taxiing aircraft covers in half a minute without reports

type Detour = Pick<GroundGuideState, 'route' | 'leadIn' | 'coveredM' | 'distance'> &
  Partial<Pick<GroundGuideState, 'timeSpan' | 'endSpeeds'>>;
/**
 * A route between two reports that the aircraft must first reach, because it is drawn elsewhere. `ends.first` is where
 * the route begins, `ends.next` the report where it ends, and `ends.latest` the aircraft's newest report.
 */
type Rejoin = Pick<Detour, 'route' | 'coveredM'> & {
  ends: { first: LineMatch; next: ObservationSample; latest: ObservationSample };
  radius: number;
  /** Whether the aircraft is rolling, so that it cannot turn on the spot. */
  isRolling: boolean;
};
type GuideStart = Pick<GroundGuideState, 'time' | 'speed' | 'yaw'> & { point: PlanPoint };

/**
 * Finds the route of a taxiing aircraft: from where it is drawn, past its reports, and as far beyond them as is
 * certain.
 */
export function createGuideRouting(lines: GuideLines, bearing: number) {
  /** Returns the yaw in which the aircraft moves according to its report. */
  function yawOf(report: ObservationSample): number | null {
    const course = courseOf(report);
    return course === null ? null : yawOfHeading(course, bearing);
  }

  const newestOf = (aircraft: ObservedAircraft): ObservationSample => filteredTrack(aircraft, bearing).samples.at(-1)!;

  const findLinesAt = (report: ObservationSample): LineMatch[] =>
    lines.findNearLines(report.position[0], report.position[2], yawOf(report), report);

  /** Whether a report lies just behind a fork, where it fits both branches. The nearer branch may be the wrong one. */
  function isAtFork(report: ObservationSample, { stations }: GuideRoute, yaw: number): boolean {
    const [best, ...others] = findLinesAt(report);
    const { point: pointAhead } = stations[stationAfter(stations, FORK.partedAfterM)];
    const leadsElsewhere = (line: LineMatch) =>
      findNearestOnRoute(lines.continueAhead(line, yaw, FORK.partedAfterM), pointAhead).away > OFF_ROUTE_M;
    const fitsAsWell = (line: LineMatch) => line.score < best.score + FORK.fitsWithinM;
    return others.some((line) => fitsAsWell(line) && leadsElsewhere(line));
  }

  /**
   * Finds the route between the two current reports, and a way onto it from where the aircraft is drawn. Returns null
   * if there is none.
   */
  function createGuideState(
    aircraft: ObservedAircraft,
    pose: AircraftPose,
    {
      from,
      to,
      stamp,
      time,
      dt,
      ignoresDrawnPosition,
    }: ReportPair & { stamp: string; time: number; dt: number; ignoresDrawnPosition: boolean },
  ): GroundGuideState | null {
    const { object, groundGuide, renderState } = aircraft;
    const length = object?.userData.profile.length;
    const radius = taxiTurnRadius(length);
    const found = lines.findRoute(findLinesAt(from), findLinesAt(to), radius);
    if (!found) return null;
    let { route } = found;
    let coveredM = route.length;
    let beyondM = 0;
    let isDirectionUnknown = false;
    if (coveredM < SAME_PLACE_M) {
      coveredM = 0;
      const reportedYaw = isNumber(to.track) ? yawOfHeading(to.track, bearing) : pose.yaw;
      // An aircraft without a known direction is assumed to taxi towards the runway. If it had just landed, there would
      // be earlier reports from the air.
      const yaw = reportedYaw ?? lines.yawTowardsRunway(found.end);
      const routeAhead = lines.continueAhead(found.end, yaw, MAX_PREDICTION_S * MAX_SPEED_MPS.taxi);
      route = routeAhead;
      beyondM = isAtFork(to, routeAhead, yaw) ? 0 : certainLength(routeAhead, length ?? 0);
      isDirectionUnknown = reportedYaw === null;
    } else {
      // If the next report is known, the route continues to it, so that the aircraft turns in time. Some metres are
      // added at the end, on which an aircraft that is too fast to stop can brake.
      const { samples } = filteredTrack(aircraft, bearing);
      const next = samples[samples.indexOf(to) + 1];
      const onwardRoute =
        next?.on_ground && lines.findRoute([found.end], findLinesAt(next), radius, yawAt(route, coveredM, 0));
      if (onwardRoute) route = joinRoutes(route, onwardRoute.route);
      route = joinRoutes(
        route,
        lines.continueAhead((onwardRoute || found).end, yawAt(route, route.length, 0), OVERRUN_M),
      );
    }

    // an aircraft that was just reported for the first time has not moved yet
    const isStanding = isDirectionUnknown || time < from.observed_at;
    const drawn = renderState && canJoinRoute(renderState, route) ? renderState : null;
    const start =
      ignoresDrawnPosition || groundGuide?.isDirectionUnknown || isDrawnFarOff(aircraft, pose)
        ? null
        : (groundGuide ?? (drawn && createStart(drawn, time - dt, isStanding && !wasMovedOffTrack(drawn))));
    const isSettingOut = from !== to && time < from.observed_at;
    const timeSpan = [isSettingOut ? time : from.observed_at, to.observed_at] as const;
    const startMps = isSettingOut ? 0 : speedOf(from);
    const endSpeeds = isNumber(from.speed_kmh) && isNumber(to.speed_kmh) ? ([startMps, speedOf(to)] as const) : null;
    const state: GroundGuideState = {
      stamp,
      from,
      to,
      route,
      leadIn: 0,
      coveredM,
      timeSpan,
      endSpeeds,
      beyondM,
      time: start?.time ?? time - dt,
      distance: coveredMetresAt({ timeSpan, coveredM, endSpeeds }, time),
      speed: start?.speed ?? (isStanding ? 0 : pose.speed / KMH_PER_MPS),
      point: [0, 0],
      yaw: start?.yaw ?? Number.NaN,
      lookAheadM: lookAheadDistanceOf(aircraft),
      lookAheadOffset: [0, 0],
      isDirectionUnknown,
      wasPushed: isDrawnAsPushed(aircraft),
    };
    if (!start || isDirectionUnknown) return state;
    const nearest = findNearestOnRoute(route, start.point);
    state.distance = nearest.distance;
    const isRolling = isRollingAhead(aircraft, start, pose, { from, to });
    if (nearest.away > OFF_ROUTE_M) {
      const latest = newestOf(aircraft);
      const ends = { first: found.start, next: to, latest };
      const detour = findDetour(start, { route, coveredM, ends, radius, isRolling });
      if (detour) Object.assign(state, detour);
      else if (nearest.away > MAX_SIDESTEP_M) return null;
    }
    const isBefore = state.distance < AT_START_M && isAhead(start, state.route.stations[0].point);
    const turn = yawAt(state.route, state.distance, start.yaw) - start.yaw;
    if (isRolling && !isBefore && 2 * start.speed * Math.abs(Math.sin(turn / 2)) > SWERVE_MPS) return null;
    state.point = [...start.point];
    rememberLookAheadOffset(state);
    return state;
  }

  /**
   * Whether the aircraft is drawn far from its true position, because an earlier report was wrong. It must not taxi
   * from there, because the way may lead across the whole airport.
   */
  function isDrawnFarOff(aircraft: ObservedAircraft, { position: [x, , z] }: AircraftPose): boolean {
    const drawn = aircraft.renderState?.position ?? [x, 0, z];
    return filteredTrack(aircraft, bearing).isRevised && distance([drawn[0], drawn[2]], [x, z]) > UNREPORTED_M;
  }

  /**
   * Finds a way from where the aircraft is drawn to the route between its reports. Returns null if no lines lead there.
   */
  function findDetour(
    { point, yaw, time }: GuideStart,
    { route, coveredM, ends, radius, isRolling }: Rejoin,
  ): Detour | null {
    const [x, z] = point;
    const linesHere = lines.findNearLines(x, z, yaw);
    /**
     * Returns a route from one of the places in `from` to one of those in `to`. Returns none if a rolling aircraft
     * would arrive there against the direction `course`.
     */
    function findRouteFrom(
      from: readonly LineMatch[],
      to: readonly LineMatch[],
      course: number | null,
    ): GuideRoute | undefined {
      const found = lines.findRoute(from, to, radius, isRolling ? yaw : null)?.route;
      const hasWrongEnd =
        found && isRolling && course !== null && Math.cos(yawAt(found, found.length, yaw) - course) < 0;
      return hasWrongEnd ? undefined : found;
    }
    const findRouteTo = (report: ObservationSample) => findRouteFrom(linesHere, findLinesAt(report), yawOf(report));
    const onwardYaw = yawAt(route, 0, yaw);
    const withLeadIn = (leadIn: GuideRoute, distance = 0): Detour => ({
      route: joinRoutes(leadIn, route),
      leadIn: leadIn.length,
      coveredM,
      distance,
    });

    const leadIn = findRouteFrom(linesHere, [ends.first], onwardYaw);
    // If no route leads to the older report, the newer one may still be reachable.
    const directRoute = leadIn ? undefined : findRouteTo(ends.next);
    const shortcut = isRolling && ends.latest !== ends.next ? findRouteTo(ends.latest) : undefined;
    if (shortcut && shortcut.length < ((leadIn ?? directRoute)?.length ?? Infinity) + coveredM) {
      // The aircraft is ahead of its reports, and they will soon pass its position. So it goes straight to the latest
      // one.
      return {
        route: shortcut,
        leadIn: 0,
        coveredM: shortcut.length,
        distance: 0,
        timeSpan: [time, ends.latest.observed_at],
        endSpeeds: null,
      };
    }
    if (leadIn) return withLeadIn(leadIn);
    if (directRoute) {
      const passedM = findNearestOnRoute(directRoute, route.stations[0].point).distance;
      const rest = {
        route: directRoute,
        leadIn: passedM,
        coveredM: coveredM && directRoute.length - passedM,
        distance: 0,
      };
      // If the aircraft is already past the older report, its time for the rest of the route begins now.
      return passedM > 0 || !coveredM ? rest : { ...rest, timeSpan: [time, ends.next.observed_at], endSpeeds: null };
    }
    if (!isRolling) return null;

    // The aircraft may be drawn slightly past the junction where it really turned off. So the search is repeated from a
    // point behind it.
    const linesBehind = lines.findNearLines(x - Math.cos(yaw) * MISSED_M, z + Math.sin(yaw) * MISSED_M, yaw);
    const missedRoute = findRouteFrom(linesBehind, [ends.first], onwardYaw);
    const along = missedRoute && findNearestOnRoute(missedRoute, point);
    return missedRoute && along && along.away < MAX_SIDESTEP_M ? withLeadIn(missedRoute, along.distance) : null;
  }

  /**
   * Whether the aircraft is drawn on the line ahead of its newest report. Its next reports will then reach it if they
   * continue straight on.
   */
  function isAheadOfReports(aircraft: ObservedAircraft): boolean {
    const { renderState } = aircraft;
    const latest = newestOf(aircraft);
    const [nearestLine] = findLinesAt(latest);
    const yaw = yawOf(latest);
    if (!renderState || !nearestLine || yaw === null) return false;
    const [x, , z] = renderState.position;
    return findNearestOnRoute(lines.continueAhead(nearestLine, yaw, UNREPORTED_M), [x, z]).away < OFF_ROUTE_M;
  }

  /**
   * Whether the aircraft taxis where the map has no lines. A single report beside the lines may be the receiver's
   * error. But if the aircraft has turned, or its next report is beside the lines, too, the map lacks a taxiway.
   */
  function hasLeftLines(aircraft: ObservedAircraft, { from, to }: ReportPair): boolean {
    if (aircraft.groundGuide?.isOffLines) return true;
    const { samples } = filteredTrack(aircraft, bearing);
    const next = samples[samples.indexOf(to) + 1] as ObservationSample | undefined;
    if (hasTurnedOffLines(from, to) || hasMovedOffLines(from, to)) return true;
    return next !== undefined && hasMovedOffLines(to, next);
  }

  const isBesideLines = (report: ObservationSample): boolean => findLinesAt(report).length === 0;

  /** Whether the aircraft has moved, and is beside the lines at both reports. */
  const hasMovedOffLines = (first: ObservationSample, next: ObservationSample): boolean =>
    next.on_ground === true &&
    isBesideLines(first) &&
    isBesideLines(next) &&
    planDistance(first.position, next.position) > OFF_LINES.apartM;

  /** Whether the aircraft has turned, and rolls beside the lines. */
  function hasTurnedOffLines(from: ObservationSample, to: ObservationSample): boolean {
    const fromYaw = yawOf(from);
    const toYaw = yawOf(to);
    if (fromYaw === null || toYaw === null) return false;
    const hasTurned = Math.cos(toYaw - fromYaw) < OFF_LINES.turnedCosine;
    return hasTurned && (to.speed_kmh ?? 0) > OFF_LINES.kmh && isBesideLines(to);
  }

  return { createGuideState, isAheadOfReports, hasLeftLines };
}

/**
 * Leads an aircraft from where it is drawn to its next report, without using the mapped lines. The curve begins in the
 * direction of the nose, because aircraft do not move sideways.
 */
export function createOffLinesState(
  aircraft: ObservedAircraft,
  pose: AircraftPose,
  { from, to, stamp, time, dt }: ReportPair & { stamp: string; time: number; dt: number },
): GroundGuideState {
  const { groundGuide, renderState } = aircraft;
  const start =
    groundGuide ?? createStart(renderState && wasMovedOffTrack(renderState) ? renderState : pose, time - dt);
  const [x, z] = start.point;
  const [toX, , toZ] = to.position;
  const [noseX, noseZ] = [Math.cos(start.yaw), -Math.sin(start.yaw)];
  const min = isRollingAhead({ renderState }, start, pose, { from, to })
    ? distance(start.point, [toX, toZ]) / 2
    : -Infinity;
  const half = Math.max(min, (toX - x) * noseX + (toZ - z) * noseZ) / 2;
  const curve = new QuadraticBezierCurve(
    new Vector2(x, z),
    new Vector2(x + half * noseX, z + half * noseZ),
    new Vector2(toX, toZ),
  );
  const route = measureRoute(curve.getPoints(CURVE_PARTS).map((point): PlanPoint => [point.x, point.y]));
  const { length } = route;
  const isNewest = from === to;
  const state: GroundGuideState = {
    stamp,
    from,
    to,
    route,
    leadIn: isNewest ? length : 0,
    coveredM: isNewest ? 0 : length,
    timeSpan: [isNewest ? to.observed_at : time, to.observed_at],
    endSpeeds: null,
    beyondM: 0,
    time: start.time,
    distance: 0,
    speed: start.speed,
    point: [x, z],
    yaw: start.yaw,
    lookAheadM: lookAheadDistanceOf(aircraft),
    lookAheadOffset: [0, 0],
    isOffLines: true,
    wasPushed: isDrawnAsPushed(aircraft),
  };
  rememberLookAheadOffset(state);
  return state;
}

/**
 * Returns how many metres an aircraft of this length is certain to continue. A wrong guess cannot be taken back,
 * because aircraft do not turn round on taxiways. So the aircraft waits for its next report before a fork, and with its
 * nose at the end of a stand.
 */
const certainLength = ({ forks, endsAtStand, length }: RouteAhead, aircraftLength: number): number =>
  forks[0] ?? Math.max(0, length - (endsAtStand ? aircraftLength / 2 : 0));

/** Whether the aircraft moves nose first, and so cannot turn on the spot. */
const isRollingAhead = (
  { renderState }: Pick<ObservedAircraft, 'renderState'>,
  { speed }: GuideStart,
  pose: AircraftPose,
  { from, to }: ReportPair,
): boolean =>
  !renderState?.reverse &&
  !isReportedAsPushed(from, to) &&
  (speed > MIN_ROLLING_MPS || reportedSpeedOf(pose) >= STANDING_KMH);

/** Whether the aircraft was drawn moving tail first, or did so until it stopped. */
const isDrawnAsPushed = ({ groundGuide, renderState }: ObservedAircraft): boolean =>
  groundGuide?.wasPushed ?? renderState?.reverse === true;

const isAhead = ({ point: [x, z], yaw }: GuideStart, [toX, toZ]: PlanPoint): boolean =>
  (toX - x) * Math.cos(yaw) - (toZ - z) * Math.sin(yaw) > 0;

/** Whether the aircraft moves tail first according to one of the reports. */
const isReportedAsPushed = (...reports: ObservationSample[]): boolean =>
  reports.some(
    ({ heading, track }) => isNumber(heading) && isNumber(track) && Math.cos(MathUtils.degToRad(heading - track)) < 0,
  );

/**
 * Whether the route can begin where the aircraft is drawn. It always can if the ground guide or a simulation has moved
 * the aircraft there. Otherwise, the aircraft must be drawn beside the route, or, if it was not reported for a while,
 * not too far from the route's start.
 */
function canJoinRoute(drawn: AircraftPose, route: GuideRoute): boolean {
  const [x, , z] = drawn.position;
  switch (groundPositionSource(drawn)) {
    case 'ground-guide':
    case 'simulation':
      return true;
    case 'last-report':
      return distance([x, z], route.stations[0].point) < UNREPORTED_M;
    case 'reports':
      return findNearestOnRoute(route, [x, z]).away < OFF_ROUTE_M;
    default: // the aircraft is flying
      return false;
  }
}

/**
 * With `stands`, the speed is 0, because the aircraft has not moved yet. Its pose already has the speed of its first
 * report.
 */
function createStart({ position: [x, , z], speed, yaw }: AircraftPose, time: number, stands = false): GuideStart {
  return { time, speed: stands ? 0 : speed / KMH_PER_MPS, point: [x, z], yaw: yaw ?? 0 };
}
