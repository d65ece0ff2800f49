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
import { rememberTowPointOffset, towPointDistanceOf } from './guide-steering';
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
const MAX_UNREPORTED_M = 250; // longest way between two reports: what an aircraft taxis in half a minute

type Detour = Pick<GroundGuideState, 'route' | 'leadIn' | 'betweenReportsM' | 'distance'> &
  Partial<Pick<GroundGuideState, 'timeSpan' | 'endSpeeds'>>;
/**
 * A route between two reports that the aircraft must first reach, because it is drawn elsewhere. `ends.first` is where
 * the route begins, `ends.next` the report where it ends, and `ends.latest` the aircraft's newest report.
 */
type Rejoin = Pick<Detour, 'route' | 'betweenReportsM'> & {
  ends: { first: LineMatch; next: ObservationSample; latest: ObservationSample };
  radius: number;
  /** Whether the aircraft is rolling, so that it cannot turn on the spot. */
  isRolling: boolean;
};
/** `ignoresDrawnPosition` lets the route begin at the reports, because the aircraft is drawn at a wrong position. */
type GuideRequest = ReportPair & { stamp: string; time: number; dt: number; ignoresDrawnPosition: boolean };
/** `start` is the place on a line where the route begins. */
type PlannedRoute = Pick<GroundGuideState, 'route' | 'betweenReportsM' | 'mayContinueM'> & {
  start: LineMatch;
  isDirectionUnknown: boolean;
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
    request: GuideRequest,
  ): GroundGuideState | null {
    const { from, to, stamp, time, dt } = request;
    const plan = planRoute(aircraft, pose, request);
    if (!plan) return null;
    const { route, betweenReportsM, mayContinueM, isDirectionUnknown } = plan;
    // an aircraft that was just reported for the first time has not moved yet
    const isStanding = isDirectionUnknown || time < from.observed_at;
    const start = findStart(aircraft, pose, route, request, isStanding);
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
      betweenReportsM,
      timeSpan,
      endSpeeds,
      mayContinueM,
      time: start?.time ?? time - dt,
      distance: coveredMetresAt({ timeSpan, betweenReportsM, endSpeeds }, time),
      speed: start?.speed ?? (isStanding ? 0 : pose.speed / KMH_PER_MPS),
      point: [0, 0],
      yaw: start?.yaw ?? Number.NaN,
      towPointAheadM: towPointDistanceOf(aircraft),
      towPointOffset: [0, 0],
      isDirectionUnknown,
      wasPushed: isDrawnAsPushed(aircraft),
    };
    const mustJoinRoute = start !== null && !isDirectionUnknown;
    return !mustJoinRoute || joinRouteFrom(start, state, aircraft, pose, plan.start) ? state : null;
  }

  /** Finds the route between two reports, and how it continues past the newer one. */
  function planRoute(aircraft: ObservedAircraft, pose: AircraftPose, { from, to }: ReportPair): PlannedRoute | null {
    const radius = taxiTurnRadius(lengthOf(aircraft));
    const found = lines.findRoute(findLinesAt(from), findLinesAt(to), radius);
    if (!found) return null;
    const { route, start, end } = found;
    const isAtSamePlace = route.length < SAME_PLACE_M;
    if (isAtSamePlace) return { start, ...predictRoute(aircraft, pose, to, end) };
    const longRoute = continuePastReport(aircraft, to, route, end);
    return { start, route: longRoute, betweenReportsM: route.length, mayContinueM: 0, isDirectionUnknown: false };
  }

  /** Lets a route continue to the report after its last one, so that the aircraft turns in time. */
  function continuePastReport(
    aircraft: ObservedAircraft,
    lastReport: ObservationSample,
    route: GuideRoute,
    end: LineMatch,
  ): GuideRoute {
    const { samples } = filteredTrack(aircraft, bearing);
    const next = samples[samples.indexOf(lastReport) + 1] as ObservationSample | undefined;
    const arrivalYaw = yawAt(route, route.length, 0);
    const radius = taxiTurnRadius(lengthOf(aircraft));
    const onward = next?.on_ground ? lines.findRoute([end], findLinesAt(next), radius, arrivalYaw) : null;
    const knownRoute = onward ? joinRoutes(route, onward.route) : route;
    // On the metres that are added at the end, an aircraft that is too fast to stop can brake.
    const lastYaw = yawAt(knownRoute, knownRoute.length, 0);
    return joinRoutes(knownRoute, lines.continueAhead(onward?.end ?? end, lastYaw, OVERRUN_M));
  }

  /** Returns the route on which an aircraft may continue past its newest report. */
  function predictRoute(
    aircraft: ObservedAircraft,
    pose: AircraftPose,
    report: ObservationSample,
    line: LineMatch,
  ): Omit<PlannedRoute, 'start'> {
    const reportedYaw = isNumber(report.track) ? yawOfHeading(report.track, bearing) : pose.yaw;
    // An aircraft without a known direction is assumed to taxi towards the runway. If it had just landed, there would
    // be earlier reports from the air.
    const yaw = reportedYaw ?? lines.yawTowardsRunway(line);
    const route = lines.continueAhead(line, yaw, MAX_PREDICTION_S * MAX_SPEED_MPS.taxi);
    const mayContinueM = isAtFork(report, route, yaw) ? 0 : lengthWithoutForks(route, lengthOf(aircraft) ?? 0);
    return { route, betweenReportsM: 0, mayContinueM, isDirectionUnknown: reportedYaw === null };
  }

  /**
   * Returns where the aircraft is drawn, if its movement can start there. Returns null if it is drawn at a wrong place.
   * It is then put onto its route at once.
   */
  function findStart(
    aircraft: ObservedAircraft,
    pose: AircraftPose,
    route: GuideRoute,
    { time, dt, ignoresDrawnPosition }: GuideRequest,
    isStanding: boolean,
  ): GuideStart | null {
    const { groundGuide, renderState: drawn } = aircraft;
    const isDrawnWrongly = ignoresDrawnPosition || groundGuide?.isDirectionUnknown || isDrawnFarOff(aircraft, pose);
    if (isDrawnWrongly) return null;
    if (groundGuide) return groundGuide;
    const canStartWhereDrawn = drawn && canJoinRoute(drawn, route);
    if (!canStartWhereDrawn) return null;
    const hasNotMovedYet = isStanding && !wasMovedOffTrack(drawn);
    return createStart(drawn, time - dt, hasNotMovedYet);
  }

  /**
   * Lets the aircraft continue from where it is drawn, and adds a detour if that is beside its route. Returns false if
   * no way leads to the route, or only one that a rolling aircraft cannot follow.
   */
  function joinRouteFrom(
    start: GuideStart,
    state: GroundGuideState,
    aircraft: ObservedAircraft,
    pose: AircraftPose,
    first: LineMatch,
  ): boolean {
    const { route, betweenReportsM, to } = state;
    const nearest = findNearestOnRoute(route, start.point);
    state.distance = nearest.distance;
    const isRolling = isRollingAhead(aircraft, start, pose, state);
    const isBesideRoute = nearest.away > OFF_ROUTE_M;
    if (isBesideRoute) {
      const ends = { first, next: to, latest: newestOf(aircraft) };
      const radius = taxiTurnRadius(lengthOf(aircraft));
      const detour = findDetour(start, { route, betweenReportsM, ends, radius, isRolling });
      if (detour) Object.assign(state, detour);
      else if (nearest.away > MAX_SIDESTEP_M) return false;
    }
    if (isRolling && wouldSwerve(start, state)) return false;
    state.point = [...start.point];
    rememberTowPointOffset(state);
    return true;
  }

  /**
   * Whether the aircraft is drawn far from its true position, because an earlier report was wrong. It must not taxi
   * from there, because the way may lead across the whole airport.
   */
  function isDrawnFarOff(aircraft: ObservedAircraft, { position: [x, , z] }: AircraftPose): boolean {
    const drawn = aircraft.renderState?.position ?? [x, 0, z];
    return filteredTrack(aircraft, bearing).isRevised && distance([drawn[0], drawn[2]], [x, z]) > MAX_UNREPORTED_M;
  }

  /**
   * Finds a way from where the aircraft is drawn to the route between its reports. Returns null if no lines lead there.
   */
  function findDetour(start: GuideStart, rejoin: Rejoin): Detour | null {
    const { point, yaw, time } = start;
    const { route, betweenReportsM, ends, isRolling } = rejoin;
    const linesHere = lines.findNearLines(point[0], point[1], yaw);
    const findRouteTo = (report: ObservationSample) =>
      findRouteFrom(linesHere, findLinesAt(report), yawOf(report), yaw, rejoin);

    const routeToOlderReport = findRouteFrom(linesHere, [ends.first], yawAt(route, 0, yaw), yaw, rejoin);
    // If no route leads to the older report, the newer one may still be reachable.
    const routeToNewerReport = routeToOlderReport ? undefined : findRouteTo(ends.next);
    const lengthByOlderReports = ((routeToOlderReport ?? routeToNewerReport)?.length ?? Infinity) + betweenReportsM;
    const routeToLatestReport = isRolling && ends.latest !== ends.next ? findRouteTo(ends.latest) : undefined;
    // If the way to the latest report is shorter than the way by the older ones, the aircraft is drawn ahead of these.
    // It then goes to the latest report directly.
    if (routeToLatestReport && routeToLatestReport.length < lengthByOlderReports)
      return detourStartingNow(routeToLatestReport, ends.latest, time);
    if (routeToOlderReport) return detourToOlderReport(routeToOlderReport, rejoin);
    if (routeToNewerReport) return detourToNewerReport(routeToNewerReport, rejoin, time);
    return isRolling ? findMissedTurnOff(start, rejoin) : null;
  }

  /**
   * Returns a route from one of the places in `from` to one of those in `to`. An aircraft that rolls cannot turn on the
   * spot, so its route begins in its direction, and must not arrive against `arrivalYaw`.
   */
  function findRouteFrom(
    from: readonly LineMatch[],
    to: readonly LineMatch[],
    arrivalYaw: number | null,
    currentYaw: number,
    { radius, isRolling }: Rejoin,
  ): GuideRoute | undefined {
    const route = lines.findRoute(from, to, radius, isRolling ? currentYaw : null)?.route;
    if (!route || !isRolling || arrivalYaw === null) return route;
    const arrivesBackwards = Math.cos(yawAt(route, route.length, currentYaw) - arrivalYaw) < 0;
    return arrivesBackwards ? undefined : route;
  }

  /**
   * The aircraft may be drawn slightly past the junction where it really turned off. So the route is searched again,
   * from a point behind the aircraft.
   */
  function findMissedTurnOff({ point, yaw }: GuideStart, rejoin: Rejoin): Detour | null {
    const [x, z] = point;
    const linesBehind = lines.findNearLines(x - Math.cos(yaw) * MISSED_M, z + Math.sin(yaw) * MISSED_M, yaw);
    const routeToReport = findRouteFrom(linesBehind, [rejoin.ends.first], yawAt(rejoin.route, 0, yaw), yaw, rejoin);
    if (!routeToReport) return null;
    const nearest = findNearestOnRoute(routeToReport, point);
    return nearest.away < MAX_SIDESTEP_M ? detourToOlderReport(routeToReport, rejoin, nearest.distance) : null;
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
    return findNearestOnRoute(lines.continueAhead(nearestLine, yaw, MAX_UNREPORTED_M), [x, z]).away < OFF_ROUTE_M;
  }

  /**
   * Whether the aircraft taxis where the map has no lines. A single report beside the lines may be the receiver's
   * error. But if the aircraft has turned, or its next report is beside the lines, too, the map lacks a taxiway.
   */
  function isTaxiingOffLines(aircraft: ObservedAircraft, { from, to }: ReportPair): boolean {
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

  return { createGuideState, isAheadOfReports, isTaxiingOffLines };
}

/** Leads to the older report, and from there along the route between the reports. */
const detourToOlderReport = (routeToReport: GuideRoute, { route, betweenReportsM }: Rejoin, distance = 0): Detour => ({
  route: joinRoutes(routeToReport, route),
  leadIn: routeToReport.length,
  betweenReportsM,
  distance,
});

/**
 * Leads straight to the newer report. If this way happens to pass the older report, the aircraft is there at that
 * report's time.
 */
function detourToNewerReport(routeToReport: GuideRoute, usual: Rejoin, time: number): Detour {
  const metresToOlderReport = findNearestOnRoute(routeToReport, usual.route.stations[0].point).distance;
  const passesOlderReport = metresToOlderReport > 0;
  const areReportsApart = usual.betweenReportsM > 0;
  if (areReportsApart && !passesOlderReport) return detourStartingNow(routeToReport, usual.ends.next, time);
  const betweenReportsM = areReportsApart ? routeToReport.length - metresToOlderReport : 0;
  return { route: routeToReport, leadIn: metresToOlderReport, betweenReportsM, distance: 0 };
}

/** Leads to a report. The aircraft sets out at `time`, and arrives when the report was sent. */
const detourStartingNow = (route: GuideRoute, report: ObservationSample, time: number): Detour => ({
  route,
  leadIn: 0,
  betweenReportsM: route.length,
  distance: 0,
  timeSpan: [time, report.observed_at],
  endSpeeds: null,
});

const lengthOf = ({ object }: ObservedAircraft): number | undefined => object?.userData.profile.length;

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
  const aheadM = (toX - x) * noseX + (toZ - z) * noseZ;
  // A rolling aircraft first moves ahead, even if the report lies behind it.
  const isRolling = isRollingAhead({ renderState }, start, pose, { from, to });
  const minAheadM = isRolling ? distance(start.point, [toX, toZ]) / 2 : -Infinity;
  const controlPointAheadM = Math.max(minAheadM, aheadM) / 2;
  const curve = new QuadraticBezierCurve(
    new Vector2(x, z),
    new Vector2(x + controlPointAheadM * noseX, z + controlPointAheadM * noseZ),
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
    betweenReportsM: isNewest ? 0 : length,
    timeSpan: [isNewest ? to.observed_at : time, to.observed_at],
    endSpeeds: null,
    mayContinueM: 0,
    time: start.time,
    distance: 0,
    speed: start.speed,
    point: [x, z],
    yaw: start.yaw,
    towPointAheadM: towPointDistanceOf(aircraft),
    towPointOffset: [0, 0],
    isOffLines: true,
    wasPushed: isDrawnAsPushed(aircraft),
  };
  rememberTowPointOffset(state);
  return state;
}

/**
 * Returns how far an aircraft can continue before it reaches a fork or has its nose at the end of a stand. It waits
 * there for its next report, because a wrong guess could not be corrected: aircraft do not turn round on taxiways.
 */
const lengthWithoutForks = ({ forks, endsAtStand, length }: RouteAhead, aircraftLength: number): number =>
  forks[0] ?? Math.max(0, length - (endsAtStand ? aircraftLength / 2 : 0));

/** Whether a rolling aircraft would have to change its direction too suddenly to follow its route. */
function wouldSwerve(start: GuideStart, { route, distance }: Pick<GroundGuideState, 'route' | 'distance'>): boolean {
  const isBeforeRoute = distance < AT_START_M && isAhead(start, route.stations[0].point);
  if (isBeforeRoute) return false;
  const turn = yawAt(route, distance, start.yaw) - start.yaw;
  const velocityChangeMps = 2 * start.speed * Math.abs(Math.sin(turn / 2));
  return velocityChangeMps > SWERVE_MPS;
}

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
      return distance([x, z], route.stations[0].point) < MAX_UNREPORTED_M;
    case 'reports':
      return findNearestOnRoute(route, [x, z]).away < OFF_ROUTE_M;
    default: // the aircraft is flying
      return false;
  }
}

/** An aircraft that has not moved yet has no speed, although its pose already has that of its first report. */
function createStart(
  { position: [x, , z], speed, yaw }: AircraftPose,
  time: number,
  hasNotMovedYet = false,
): GuideStart {
  return { time, speed: hasNotMovedYet ? 0 : speed / KMH_PER_MPS, point: [x, z], yaw: yaw ?? 0 };
}
