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
  MAX_SIDEWAYS_MOVE_M,
  MAX_SPEED_MPS,
  OFF_ROUTE_M,
  type ReportPair,
  reportedSpeedOf,
  STANDING_KMH,
  wasMovedByGuideOrSimulation,
} from './guide-state';
import { metresFromCentreToSteeringPoint, rememberSteeringPointOffset } from './guide-steering';
import { taxiTurnRadius } from './path-fillets';
import { stationIndexAfter } from './route-stations';

const SAME_PLACE_M = 0.01;
// the junction where an aircraft really turned off may lie up to this far behind its drawn position
const MISSED_M = 60;
const OVERRUN_M = 100;
const FORK = { fitsWithinM: 2, partedAfterM: 60 };
const UNMAPPED = { minMovementM: 15, turnedCosine: 0.95, minKmh: 15 };
const CURVE_PARTS = 8;
const MIN_ROLLING_MPS = 2;
const SWERVE_MPS = 8; // a rolling aircraft never changes its velocity by more than this at once
const AT_START_M = 1; // an aircraft this close to the start of a route can still turn there
const MAX_BETWEEN_REPORTS_M = 250; // longest way between two reports: what an aircraft taxis in half a minute

type Detour = Pick<GroundGuideState, 'route' | 'leadIn' | 'betweenReportsM' | 'distance'> &
  Partial<Pick<GroundGuideState, 'timeSpan' | 'endSpeeds'>>;
/** A route between two reports that the aircraft must first reach, because it is drawn beside it. */
type RouteToJoin = Pick<Detour, 'route' | 'betweenReportsM'> & {
  /** Where the route begins: at the older report. */
  routeStart: LineMatch;
  newerReport: ObservationSample;
  /** The aircraft's last report. It may be later than `newerReport`, because aircraft are drawn 30 s late. */
  latestReport: ObservationSample;
  /** Radius of the curves with which routes round their corners, metres. */
  radius: number;
  /** Whether the aircraft is rolling, so that it cannot turn on the spot. */
  isRolling: boolean;
  /** Yaw in which the aircraft is drawn. */
  drawnYaw: number;
};
/** `ignoresDrawnPosition` lets the route begin at the reports, because the aircraft is drawn at a wrong position. */
type GuideRequest = ReportPair & { stamp: string; time: number; dt: number; ignoresDrawnPosition: boolean };
type PlannedRoute = Pick<GroundGuideState, 'route' | 'betweenReportsM' | 'maxPredictionM'> & {
  routeStart: LineMatch;
  isDirectionUnknown: boolean;
};
/** Position, direction and speed with which an aircraft is drawn when it sets out onto its route. */
type DrawnMotion = Pick<GroundGuideState, 'time' | 'speed' | 'yaw'> & { point: PlanPoint };

/**
 * Finds the route of a taxiing aircraft: from where it is drawn, past its reports, and as far beyond them as is
 * certain.
 */
export function createGuideRouting(lines: GuideLines, sceneBearing: number) {
  /** Returns the yaw in which the aircraft moves according to its report. */
  function yawOf(report: ObservationSample): number | null {
    const course = courseOf(report);
    return course === null ? null : yawOfHeading(course, sceneBearing);
  }

  const latestReportOf = (aircraft: ObservedAircraft): ObservationSample =>
    filteredTrack(aircraft, sceneBearing).samples.at(-1)!;

  const findLinesOf = (report: ObservationSample): LineMatch[] => lines.findLinesOf(report, yawOf(report));

  /** Whether a report lies just behind a fork, where it fits both branches. The nearer branch may be the wrong one. */
  function isAtFork(report: ObservationSample, { stations }: GuideRoute, yaw: number): boolean {
    const [best, ...others] = findLinesOf(report);
    const { point: pointAhead } = stations[stationIndexAfter(stations, FORK.partedAfterM)];
    const leadsElsewhere = (line: LineMatch) =>
      findNearestOnRoute(lines.continueAhead(line, yaw, FORK.partedAfterM), pointAhead).offRouteM > OFF_ROUTE_M;
    const fitsAsWell = (line: LineMatch) => line.cost < best.cost + FORK.fitsWithinM;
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
    const { route, betweenReportsM, maxPredictionM, isDirectionUnknown } = plan;
    const isBeforeFirstReport = time < from.observed_at; // when an aircraft is assumed to stand still
    const isStanding = isDirectionUnknown || isBeforeFirstReport;
    const drawnMotion = findUsableDrawnMotion(aircraft, pose, route, request, isStanding);
    const isSettingOut = from !== to && isBeforeFirstReport;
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
      maxPredictionM,
      time: drawnMotion?.time ?? time - dt,
      distance: coveredMetresAt({ timeSpan, betweenReportsM, endSpeeds }, time),
      speed: drawnMotion?.speed ?? (isStanding ? 0 : pose.speed / KMH_PER_MPS),
      point: [0, 0],
      yaw: drawnMotion?.yaw ?? Number.NaN,
      steeringPointAheadM: metresFromCentreToSteeringPoint(aircraft),
      steeringPointOffset: [0, 0],
      isDirectionUnknown,
      isPushedBack: isDrawnAsPushed(aircraft),
    };
    const mustJoinRoute = drawnMotion !== null && !isDirectionUnknown;
    if (!mustJoinRoute) return state;
    const wayOntoRoute = findWayOntoRoute(drawnMotion, state, aircraft, pose, plan.routeStart);
    if (!wayOntoRoute) return null;
    Object.assign(state, wayOntoRoute);
    state.point = [...drawnMotion.point];
    rememberSteeringPointOffset(state);
    return state;
  }

  /** Finds the route between two reports, and how it continues past the newer one. */
  function planRoute(aircraft: ObservedAircraft, pose: AircraftPose, { from, to }: ReportPair): PlannedRoute | null {
    const radius = taxiTurnRadius(lengthOf(aircraft));
    const found = lines.findRoute(findLinesOf(from), findLinesOf(to), radius);
    if (!found) return null;
    const { route, start: routeStart, end } = found;
    const isAtSamePlace = route.length < SAME_PLACE_M;
    if (isAtSamePlace) return { routeStart, ...predictRoute(aircraft, pose, to, end) };
    return {
      routeStart,
      route: extendRoutePastReport(aircraft, to, route, end),
      betweenReportsM: route.length,
      maxPredictionM: 0, // the aircraft is still between its reports
      isDirectionUnknown: false,
    };
  }

  /** Extends a route to the report that follows `reportAtEnd`, so that the aircraft begins its next turn in time. */
  function extendRoutePastReport(
    aircraft: ObservedAircraft,
    reportAtEnd: ObservationSample,
    route: GuideRoute,
    end: LineMatch,
  ): GuideRoute {
    const { samples } = filteredTrack(aircraft, sceneBearing);
    const next = samples[samples.indexOf(reportAtEnd) + 1] as ObservationSample | undefined;
    const arrivalYaw = yawAt(route, route.length, 0);
    const radius = taxiTurnRadius(lengthOf(aircraft));
    const onward = next?.on_ground ? lines.findRoute([end], findLinesOf(next), radius, arrivalYaw) : null;
    const knownRoute = onward ? joinRoutes(route, onward.route) : route;
    // The route also continues beyond its last report, so that an aircraft that arrives too fast has room to brake.
    const lastYaw = yawAt(knownRoute, knownRoute.length, 0);
    return joinRoutes(knownRoute, lines.continueAhead(onward?.end ?? end, lastYaw, OVERRUN_M));
  }

  /** Returns the route on which an aircraft may continue past its newest report. */
  function predictRoute(
    aircraft: ObservedAircraft,
    pose: AircraftPose,
    report: ObservationSample,
    line: LineMatch,
  ): Omit<PlannedRoute, 'routeStart'> {
    const reportedYaw = isNumber(report.track) ? yawOfHeading(report.track, sceneBearing) : pose.yaw;
    // An aircraft without a known direction is assumed to taxi towards the runway. If it had just landed, there would
    // be earlier reports from the air.
    const yaw = reportedYaw ?? lines.yawTowardsRunway(line);
    const route = lines.continueAhead(line, yaw, MAX_PREDICTION_S * MAX_SPEED_MPS.taxi);
    const maxPredictionM = isAtFork(report, route, yaw) ? 0 : distanceToForkOrEnd(route, lengthOf(aircraft) ?? 0);
    return { route, betweenReportsM: 0, maxPredictionM, isDirectionUnknown: reportedYaw === null };
  }

  /**
   * Returns where and how fast the aircraft is drawn, so that it can continue from there. Returns null if it is drawn
   * at a wrong place. It is then put onto its route at once.
   */
  function findUsableDrawnMotion(
    aircraft: ObservedAircraft,
    pose: AircraftPose,
    route: GuideRoute,
    { time, dt, ignoresDrawnPosition }: GuideRequest,
    isStanding: boolean,
  ): DrawnMotion | null {
    const { groundGuide, renderState: lastDrawn } = aircraft;
    const mustIgnoreDrawnPosition =
      ignoresDrawnPosition || groundGuide?.isDirectionUnknown || isDrawnFarOffAfterWrongReport(aircraft, pose);
    if (mustIgnoreDrawnPosition) return null;
    if (groundGuide) return groundGuide;
    const canStartWhereDrawn = lastDrawn && canJoinRoute(lastDrawn, route);
    if (!canStartWhereDrawn) return null;
    const isStandingAtReport = isStanding && !wasMovedByGuideOrSimulation(lastDrawn);
    return motionOf(lastDrawn, time - dt, isStandingAtReport);
  }

  /**
   * Returns how the aircraft gets from where it is drawn onto its route: by a detour, or directly if it is close to the
   * route. Returns null if no way leads there, or only one that a rolling aircraft cannot follow.
   */
  function findWayOntoRoute(
    drawnMotion: DrawnMotion,
    { route, betweenReportsM, from, to }: GroundGuideState,
    aircraft: ObservedAircraft,
    pose: AircraftPose,
    routeStart: LineMatch,
  ): Detour | Pick<Detour, 'route' | 'distance'> | null {
    const { alongM, offRouteM } = findNearestOnRoute(route, drawnMotion.point);
    const isRolling = isRollingAhead(aircraft, drawnMotion, pose, { from, to });
    const routeToJoin: RouteToJoin = {
      route,
      betweenReportsM,
      routeStart,
      newerReport: to,
      latestReport: latestReportOf(aircraft),
      radius: taxiTurnRadius(lengthOf(aircraft)),
      isRolling,
      drawnYaw: drawnMotion.yaw,
    };
    const detour = offRouteM > OFF_ROUTE_M ? findDetour(drawnMotion, routeToJoin) : null;
    if (!detour && offRouteM > MAX_SIDEWAYS_MOVE_M) return null;
    const way = detour ?? { route, distance: alongM };
    return isRolling && wouldSwerve(drawnMotion, way) ? null : way;
  }

  /**
   * Whether the aircraft is drawn far from its true position, because an earlier report was wrong. It must not taxi
   * from there, because the way may lead across the whole airport.
   */
  function isDrawnFarOffAfterWrongReport(aircraft: ObservedAircraft, { position: [x, , z] }: AircraftPose): boolean {
    const { isRevised: wasReportWrong } = filteredTrack(aircraft, sceneBearing);
    const [drawnX, , drawnZ] = aircraft.renderState?.position ?? [x, 0, z];
    return wasReportWrong && distance([drawnX, drawnZ], [x, z]) > MAX_BETWEEN_REPORTS_M;
  }

  /**
   * Finds a way from where the aircraft is drawn to the route between its reports. Returns null if no lines lead there.
   */
  function findDetour({ point, yaw, time }: DrawnMotion, routeToJoin: RouteToJoin): Detour | null {
    const { betweenReportsM, newerReport, latestReport, isRolling } = routeToJoin;
    const linesHere = lines.findLinesAt(point[0], point[1], yaw);
    const findRouteTo = (report: ObservationSample) =>
      findRouteFrom(linesHere, findLinesOf(report), yawOf(report), routeToJoin);

    const routeToOlderReport = findRouteToOlderReport(linesHere, routeToJoin);
    // If no route leads to the older report, the newer one may still be reachable.
    const routeToNewerReport = routeToOlderReport ? undefined : findRouteTo(newerReport);
    const lengthThroughReports = ((routeToOlderReport ?? routeToNewerReport)?.length ?? Infinity) + betweenReportsM;
    const directRoute = isRolling && latestReport !== newerReport ? findRouteTo(latestReport) : undefined;
    const isAlreadyPastReports = directRoute !== undefined && directRoute.length < lengthThroughReports;
    if (isAlreadyPastReports) return detourStartingNow(directRoute, latestReport, time);
    if (routeToOlderReport) return detourThroughOlderReport(routeToOlderReport, routeToJoin);
    if (routeToNewerReport) return detourToNewerReport(routeToNewerReport, routeToJoin, time);
    return isRolling ? findDetourFromMissedTurnOff(point, routeToJoin) : null;
  }

  /** Returns a route that ends at the older report, in the direction in which the route between the reports begins. */
  const findRouteToOlderReport = (from: readonly LineMatch[], routeToJoin: RouteToJoin): GuideRoute | undefined => {
    const { route, routeStart, drawnYaw } = routeToJoin;
    return findRouteFrom(from, [routeStart], yawAt(route, 0, drawnYaw), routeToJoin);
  };

  /**
   * Returns a route from one of the places in `from` to one of those in `to`. An aircraft that rolls cannot turn on the
   * spot, so its route begins in its direction, and must not arrive against `arrivalYaw`.
   */
  function findRouteFrom(
    from: readonly LineMatch[],
    to: readonly LineMatch[],
    arrivalYaw: number | null,
    { radius, isRolling, drawnYaw }: RouteToJoin,
  ): GuideRoute | undefined {
    const route = lines.findRoute(from, to, radius, isRolling ? drawnYaw : null)?.route;
    if (!route || !isRolling || arrivalYaw === null) return route;
    const arrivesBackwards = Math.cos(yawAt(route, route.length, drawnYaw) - arrivalYaw) < 0;
    return arrivesBackwards ? undefined : route;
  }

  /**
   * The aircraft may be drawn slightly past the junction where it really turned off. So the route is searched again,
   * from a point behind the aircraft.
   */
  function findDetourFromMissedTurnOff(drawnPoint: PlanPoint, routeToJoin: RouteToJoin): Detour | null {
    const { drawnYaw: yaw } = routeToJoin;
    const xBeforeTurnOff = drawnPoint[0] - Math.cos(yaw) * MISSED_M;
    const zBeforeTurnOff = drawnPoint[1] + Math.sin(yaw) * MISSED_M;
    const linesBeforeTurnOff = lines.findLinesAt(xBeforeTurnOff, zBeforeTurnOff, yaw);
    const routeFromBeforeTurnOff = findRouteToOlderReport(linesBeforeTurnOff, routeToJoin);
    if (!routeFromBeforeTurnOff) return null;
    const { alongM: coveredM, offRouteM } = findNearestOnRoute(routeFromBeforeTurnOff, drawnPoint);
    if (offRouteM >= MAX_SIDEWAYS_MOVE_M) return null;
    return detourThroughOlderReport(routeFromBeforeTurnOff, routeToJoin, coveredM);
  }

  /**
   * Whether the aircraft is drawn further along its line than its newest report. If it taxis straight on, its reported
   * positions will catch up with it.
   */
  function isAheadOfReports(aircraft: ObservedAircraft): boolean {
    const { renderState } = aircraft;
    const latest = latestReportOf(aircraft);
    const [nearestLine] = findLinesOf(latest);
    const yaw = yawOf(latest);
    if (!renderState || !nearestLine || yaw === null) return false;
    const [x, , z] = renderState.position;
    const lineAhead = lines.continueAhead(nearestLine, yaw, MAX_BETWEEN_REPORTS_M);
    return findNearestOnRoute(lineAhead, [x, z]).offRouteM < OFF_ROUTE_M;
  }

  /**
   * Whether the aircraft taxis where the map has no lines. A single report beside the lines may be the receiver's
   * error. But if the aircraft has turned, or its next report is beside the lines, too, the map lacks a taxiway.
   */
  function isTaxiingInUnmappedArea(aircraft: ObservedAircraft, { from, to }: ReportPair): boolean {
    if (aircraft.groundGuide?.isInUnmappedArea) return true;
    const { samples } = filteredTrack(aircraft, sceneBearing);
    const next = samples[samples.indexOf(to) + 1] as ObservationSample | undefined;
    if (hasTurnedInUnmappedArea(from, to) || hasMovedInUnmappedArea(from, to)) return true;
    return next !== undefined && hasMovedInUnmappedArea(to, next);
  }

  const isUnmapped = (report: ObservationSample): boolean => findLinesOf(report).length === 0;

  /** Whether the aircraft has moved between two reports, and was far from all mapped centre lines at both. */
  const hasMovedInUnmappedArea = (first: ObservationSample, next: ObservationSample): boolean =>
    next.on_ground === true &&
    isUnmapped(first) &&
    isUnmapped(next) &&
    planDistance(first.position, next.position) > UNMAPPED.minMovementM;

  /**
   * Whether the aircraft has turned between two reports, and rolls far from all mapped centre lines at the newer one.
   */
  function hasTurnedInUnmappedArea(from: ObservationSample, to: ObservationSample): boolean {
    const fromYaw = yawOf(from);
    const toYaw = yawOf(to);
    if (fromYaw === null || toYaw === null) return false;
    const hasTurned = Math.cos(toYaw - fromYaw) < UNMAPPED.turnedCosine;
    return hasTurned && (to.speed_kmh ?? 0) > UNMAPPED.minKmh && isUnmapped(to);
  }

  return { createGuideState, isAheadOfReports, isTaxiingInUnmappedArea };
}

/** Returns a detour that leads to the older report, and from there along the route between the reports. */
const detourThroughOlderReport = (
  routeToOlderReport: GuideRoute,
  { route, betweenReportsM }: RouteToJoin,
  coveredM = 0,
): Detour => ({
  route: joinRoutes(routeToOlderReport, route),
  leadIn: routeToOlderReport.length,
  betweenReportsM,
  distance: coveredM,
});

/**
 * Returns a detour that leads to the newer report. If it passes the position of the older one, the aircraft is there at
 * the time of that report.
 */
function detourToNewerReport(routeToNewerReport: GuideRoute, routeToJoin: RouteToJoin, time: number): Detour {
  const { route: originalRoute, betweenReportsM: originalBetweenReportsM, newerReport } = routeToJoin;
  const [{ point: olderReportPoint }] = originalRoute.stations;
  const { alongM: metresToOlderReport } = findNearestOnRoute(routeToNewerReport, olderReportPoint);
  const areReportsApart = originalBetweenReportsM > 0;
  const passesOlderReport = metresToOlderReport > 0;
  if (areReportsApart && !passesOlderReport) return detourStartingNow(routeToNewerReport, newerReport, time);
  const betweenReportsM = areReportsApart ? routeToNewerReport.length - metresToOlderReport : 0;
  return { route: routeToNewerReport, leadIn: metresToOlderReport, betweenReportsM, distance: 0 };
}

/** Returns a detour to a reported position. The aircraft sets out at `time`, and arrives at the time of the report. */
const detourStartingNow = (route: GuideRoute, report: ObservationSample, time: number): Detour => ({
  route,
  leadIn: 0,
  betweenReportsM: route.length, // the route begins at the drawn position, not at an older report
  distance: 0,
  timeSpan: [time, report.observed_at],
  endSpeeds: null,
});

const lengthOf = ({ object }: ObservedAircraft): number | undefined => object?.userData.profile.length;

/**
 * Leads an aircraft from where it is drawn to its next report, without using the mapped lines. The curve begins in the
 * direction of the nose, because aircraft do not move sideways.
 */
export function createUnmappedGuideState(
  aircraft: ObservedAircraft,
  pose: AircraftPose,
  { from, to, stamp, time, dt }: ReportPair & { stamp: string; time: number; dt: number },
): GroundGuideState {
  const { groundGuide, renderState } = aircraft;
  const drawnMotion =
    groundGuide ?? motionOf(renderState && wasMovedByGuideOrSimulation(renderState) ? renderState : pose, time - dt);
  const { point, yaw, speed } = drawnMotion;
  const [x, z] = point;
  const [toX, , toZ] = to.position;
  const [noseX, noseZ] = [Math.cos(yaw), -Math.sin(yaw)];
  const aheadM = (toX - x) * noseX + (toZ - z) * noseZ;
  // A rolling aircraft first moves ahead, even if the report lies behind it.
  const isRolling = isRollingAhead({ renderState }, drawnMotion, pose, { from, to });
  const minAheadM = isRolling ? distance(point, [toX, toZ]) / 2 : -Infinity;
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
    maxPredictionM: 0,
    time: drawnMotion.time,
    distance: 0,
    speed,
    point: [x, z],
    yaw,
    steeringPointAheadM: metresFromCentreToSteeringPoint(aircraft),
    steeringPointOffset: [0, 0],
    isInUnmappedArea: true,
    isPushedBack: isDrawnAsPushed(aircraft),
  };
  rememberSteeringPointOffset(state);
  return state;
}

/**
 * Returns how far an aircraft can continue before it reaches a fork or has its nose at the end of a stand. It waits
 * there for its next report, because a wrong guess could not be corrected: aircraft do not turn round on taxiways.
 */
const distanceToForkOrEnd = ({ forkDistances, endsAtStand, length }: RouteAhead, aircraftLength: number): number =>
  forkDistances[0] ?? Math.max(0, length - (endsAtStand ? aircraftLength / 2 : 0));

/** Whether a rolling aircraft would have to change its direction too suddenly to follow its route. */
function wouldSwerve(
  drawnMotion: DrawnMotion,
  { route, distance }: Pick<GroundGuideState, 'route' | 'distance'>,
): boolean {
  const isBeforeRoute = distance < AT_START_M && isAhead(drawnMotion, route.stations[0].point);
  if (isBeforeRoute) return false;
  const turn = yawAt(route, distance, drawnMotion.yaw) - drawnMotion.yaw;
  const velocityChangeMps = 2 * drawnMotion.speed * Math.abs(Math.sin(turn / 2));
  return velocityChangeMps > SWERVE_MPS;
}

/** Whether the aircraft moves nose first, and so cannot turn on the spot. */
const isRollingAhead = (
  { renderState }: Pick<ObservedAircraft, 'renderState'>,
  { speed }: DrawnMotion,
  pose: AircraftPose,
  { from, to }: ReportPair,
): boolean =>
  !renderState?.reverse &&
  !isReportedAsPushed(from, to) &&
  (speed > MIN_ROLLING_MPS || reportedSpeedOf(pose) >= STANDING_KMH);

/** Whether the aircraft moved tail first when it was last drawn in motion. */
const isDrawnAsPushed = ({ groundGuide, renderState }: ObservedAircraft): boolean =>
  groundGuide?.isPushedBack ?? renderState?.reverse === true;

const isAhead = ({ point: [x, z], yaw }: DrawnMotion, [toX, toZ]: PlanPoint): boolean =>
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
function canJoinRoute(lastDrawn: AircraftPose, route: GuideRoute): boolean {
  const [x, , z] = lastDrawn.position;
  switch (groundPositionSource(lastDrawn)) {
    case 'ground-guide':
    case 'simulation':
      return true;
    case 'last-report':
      return distance([x, z], route.stations[0].point) < MAX_BETWEEN_REPORTS_M;
    case 'reports':
      return findNearestOnRoute(route, [x, z]).offRouteM < OFF_ROUTE_M;
    default: // the aircraft is flying
      return false;
  }
}

/**
 * Returns the point, direction and speed with which the aircraft sets out. `isStanding` matters before the first
 * report: the aircraft does not move yet, but its pose already has the speed of that report.
 */
function motionOf({ position: [x, , z], speed, yaw }: AircraftPose, time: number, isStanding = false): DrawnMotion {
  return { time, speed: isStanding ? 0 : speed / KMH_PER_MPS, point: [x, z], yaw: yaw ?? 0 };
}
