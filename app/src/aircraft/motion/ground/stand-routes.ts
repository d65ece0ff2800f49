import { distance, distancesAlong, type PlanPoint, type Polyline } from '../../../core/plan';
import type { AirportSceneData } from '../../../scene/contracts/scene-data';
import type { StandFit } from '../../placement/stand-placement';
import { aircraftProfileFor } from '../../types/profiles';
import { type AircraftPose, POSE_GROUND_Y } from '../aircraft-pose';
import { KMH_PER_MPS, MPS_PER_FPM } from '../motion-units';
import { matchApproachRunway, type RunwayApproachMatch } from '../runway/approach-alignment';
import type { Runway } from '../runway/runways';
import { findTurnOffs } from '../runway/turn-offs';
import type { ObservedAircraft } from '../track/observed-aircraft';
import { filletPolyline, taxiTurnRadius } from './path-fillets';
import type { RouteStation, StandRoute } from './planner';
import { type NetworkLink, runToEnd, searchRoute } from './route-search';
import {
  curvatureAt,
  directionAt,
  hasGentleBends,
  limitSpeedsForBraking,
  maxBendSpeed,
  roundCorners,
  yawOfDirection,
} from './route-stations';
import type { TaxiGround } from './taxi-ground';

type ArrivingAircraft = Pick<ObservedAircraft, 'vertical_rate' | 'goAround' | 'matchedService'>;

/** A flying aircraft gets a route only in the last seconds of a steady approach. */
const FLYING = {
  maxHeightM: 120,
  minSpeedMps: 35,
  maxVerticalFpm: -100,
  usualSinkFpm: -400,
  minSlope: 0.035,
  minM: 80,
};
const MIN_RUNWAY_AFTER_TOUCHDOWN_M = 200;
// Distances before the stand at which the aircraft may join the stand's axis.
const LEAD_IN_M = [100, 85, 60, 40, 25, 12];
/**
 * An aircraft on a runway is already turning off if the cosine of its angle to the runway is below `minRunwayCosine`.
 * It then taxis to a node within `reachM`, in a direction whose cosine to its nose is at least `minAheadCosine`.
 */
const TURNING_OFF = { minRunwayCosine: 0.85, reachM: 100, minAheadCosine: 0.75 };
const SWING_BACK_PENALTY_M = 3000; // added to turn-offs that lead back, so that they are the last choice
const EXIT = { maxFromEdgeM: 15, minAlignment: -0.65, minM: 35, exitMps: 10, beforeEndM: 20 };
const TAXIWAY = { reachM: 60, behind: -0.2, besideM: 12, underneathM: 0.5 };

const LIMIT_MPS = { air: 40, runway: 12, taxi: 8.3, stand: 3.5 };
const BEFORE_EXIT_M = 40;
const BEFORE_STAND_M = 70;
const RUNWAY_LEFT_AFTER_M = 120;
const BRAKE_MPS2 = 1.25;
const MAX_EXCESS_MPS = 3; // an aircraft may enter a route this much faster than its first speed limit
const MIN_BEND_M = 1;
const START_ALIGNMENT = 0.75;

type Start = {
  point: PlanPoint;
  /** Unit vector of the aircraft's direction. */
  forward: PlanPoint;
  speed: number;
  flying: boolean;
  height: number;
  touchdown: PlanPoint;
  airLength: number;
  runway: Runway | null;
};

export function createStandRoutes(ground: TaxiGround, data: AirportSceneData, isLegacyMap: boolean) {
  /**
   * Finds the route to a stand for an aircraft that taxis, rolls out or is about to touch down. Pauses three times,
   * after a few milliseconds of work each.
   */
  return function* routeToStand(
    aircraft: ArrivingAircraft,
    pose: AircraftPose,
    layout: StandFit,
    model: string,
  ): Generator<void, StandRoute | null> {
    const start = findTaxiInStart(aircraft, pose);
    if (!start) return null;
    const starts = findStartLinks(start, model);
    if (!starts.length) return null;
    yield;
    const targets = findLinksToStand(layout, model);
    if (!targets.length) return null;
    yield;
    const isClear = ground.clearanceTestFor(model);
    const found = runToEnd(searchRoute({ graph: ground, starts, targets, isClear, towards: [...layout.center] }));
    if (!found) return null;
    yield;

    const line = [...found.start.path, ...found.points, ...found.target.path];
    const { runway, exit } = found.start;
    const radius = taxiTurnRadius(aircraftProfileFor(model).length);
    const points =
      runway === undefined ? roundCorners(line, { keepRepeats: isLegacyMap }) : filletPolyline(line, { radius });
    if (!points || points.length < 3) return null;
    if (!startsAhead(points, start.forward)) return null;

    const exitDistance = exit ? distance(start.point, exit) : 0;
    const stations = buildStations(points, start, { exitDistance, runway, model, layout });
    if (!stations || stations[0].limit + MAX_EXCESS_MPS < start.speed) return null;
    return {
      stations,
      length: stations[stations.length - 1].distance,
      exitDistance,
      airLength: start.airLength,
      height: start.height,
      initialSpeed: start.speed,
      runway,
      layout,
    };
  };

  function findTaxiInStart(aircraft: ArrivingAircraft, pose: AircraftPose): Start | null {
    const [x, y, z] = pose.position;
    const yaw = pose.yaw ?? 0;
    const point: PlanPoint = [x, z];
    const forward: PlanPoint = [Math.cos(yaw), -Math.sin(yaw)];
    const speed = Math.max(0, pose.speed / KMH_PER_MPS);
    const height = Math.max(0, y - POSE_GROUND_Y);
    if (pose.ground) {
      const runway = ground.runwayAt(x, z);
      return { point, forward, speed, flying: false, height, touchdown: point, airLength: 0, runway };
    }

    const verticalFpm = aircraft.vertical_rate ?? FLYING.usualSinkFpm;
    const isAboutToLand =
      height <= FLYING.maxHeightM && verticalFpm < FLYING.maxVerticalFpm && speed >= FLYING.minSpeedMps;
    const approach = isAboutToLand ? matchApproachRunway(data, pose, aircraft) : null;
    if (!approach) return null;
    const touchdown = predictTouchdown(approach, { x, z, forward, speed, height, verticalFpm });
    if (!touchdown) return null;
    const airLength = distance(point, touchdown);
    return { point, forward, speed, flying: true, height, touchdown, airLength, runway: approach.runway };
  }

  /** Returns the ways from taxiways to the stand. Each ends with a straight section along the stand's axis. */
  function findLinksToStand({ center, u: standDirection }: StandFit, model: string): NetworkLink[] {
    const stand: PlanPoint = [...center];
    const links: NetworkLink[] = [];
    for (const metresBeforeStand of LEAD_IN_M) {
      const entry: PlanPoint = [
        stand[0] - standDirection[0] * metresBeforeStand,
        stand[1] - standDirection[1] * metresBeforeStand,
      ];
      if (!runToEnd(ground.checkLineClear(model, entry, stand))) continue;
      const reachableSegments = runToEnd(ground.findReachableSegments(model, entry));
      for (const { segment, point: turnOff, distance: turnOffToEntryM } of reachableSegments) {
        for (const node of [segment.a, segment.b]) {
          const path = [turnOff, entry, stand];
          const cost = distance(node.point, turnOff) + turnOffToEntryM + metresBeforeStand;
          links.push({ node, cost, path, isUsable: () => areBendsUsable([node.point, ...path], model) });
        }
      }
    }
    return links;
  }

  /**
   * Whether an aircraft can follow the bends of a line without touching anything. Its straight sections may be clear,
   * but in a bend between them the aircraft could still touch a boarding bridge.
   */
  function areBendsUsable(line: Polyline, model: string): boolean {
    if (!hasGentleBends(line)) return false;
    const points = roundCorners(line);
    return points.every(([x, z], index) => ground.isClear(model, x, z, ...directionAt(points, index)));
  }

  function findStartLinks(start: Start, model: string): NetworkLink[] {
    const { runway, flying, forward } = start;
    if (!runway) return findLinksToTaxiways(start, model);
    const [from, to] = runway.points;
    const length = distance(from, to);
    const axis: PlanPoint = [(to[0] - from[0]) / length, (to[1] - from[1]) / length];
    const alignment = forward[0] * axis[0] + forward[1] * axis[1];
    if (!flying && Math.abs(alignment) < TURNING_OFF.minRunwayCosine)
      return findLinksWhileTurningOff(start, runway, model);
    return alignment < 0
      ? findLinksOffRunway(start, runway, [-axis[0], -axis[1]], from, model)
      : findLinksOffRunway(start, runway, axis, to, model);
  }

  function findLinksWhileTurningOff({ point, forward }: Start, { name }: Runway, model: string): NetworkLink[] {
    return ground.nodes.flatMap((node) => {
      const awayM = distance(point, node.point);
      if (node.runway || awayM > TURNING_OFF.reachM) return [];
      const aheadM = forward[0] * (node.point[0] - point[0]) + forward[1] * (node.point[1] - point[1]);
      if (aheadM < TURNING_OFF.minAheadCosine * awayM) return [];
      if (!runToEnd(ground.checkLineClear(model, point, node.point, { overRunways: true }))) return [];
      return [{ node, cost: awayM, path: [point, node.point], exit: point, runway: name ?? '' }];
    });
  }

  /**
   * Returns the turn-offs that an aircraft reaches at taxi speed. `direction` is the direction of travel, and `end` the
   * runway's end in that direction.
   */
  function findLinksOffRunway(
    start: Start,
    runway: Runway,
    direction: PlanPoint,
    end: PlanPoint,
    model: string,
  ): NetworkLink[] {
    const { touchdown, point, flying } = start;
    const metresPastTouchdown = ([x, z]: PlanPoint) =>
      (x - touchdown[0]) * direction[0] + (z - touchdown[1]) * direction[1];
    const minM = brakingDistance(start.speed, model);
    const maxM = metresPastTouchdown(end) - EXIT.beforeEndM;
    const links: NetworkLink[] = [];
    const turnOffs = findTurnOffs(ground, runway, direction, EXIT);
    for (const { node: turnOffNode, edge, exit, isForOppositeLanding } of turnOffs) {
      const metresToExit = metresPastTouchdown(exit);
      if (metresToExit < minM || metresToExit > maxM) continue;
      const { point: turnOff } = turnOffNode;
      const { to: taxiwayNode, segment } = edge;
      if (!runToEnd(ground.checkLineClear(model, turnOff, taxiwayNode.point, { overRunways: true }))) continue;
      const penaltyM = isForOppositeLanding ? SWING_BACK_PENALTY_M : 0;
      const cost = metresToExit + distance(exit, turnOff) + segment.length + penaltyM;
      const path = [point, ...(flying ? [touchdown] : []), exit, turnOff, taxiwayNode.point];
      links.push({ node: taxiwayNode, cost, path, exit, runway: runway.name ?? '' });
    }
    return links;
  }

  function findLinksToTaxiways({ point, forward }: Start, model: string): NetworkLink[] {
    const links: NetworkLink[] = [];
    for (const { segment, point: joinPoint, distance: awayM } of runToEnd(ground.findReachableSegments(model, point))) {
      if (awayM > TAXIWAY.reachM) continue;
      for (const node of [segment.a, segment.b]) {
        const distanceToNode = distance(point, node.point);
        const aheadM = forward[0] * (node.point[0] - point[0]) + forward[1] * (node.point[1] - point[1]);
        // From a node below the aircraft, the search would also go backwards.
        const isUnderAircraft = distanceToNode <= TAXIWAY.underneathM;
        const isFarBehind = distanceToNode > TAXIWAY.besideM && aheadM < TAXIWAY.behind * distanceToNode;
        if (isUnderAircraft || isFarBehind) continue;
        const path = [point, joinPoint, node.point];
        // Skips starts that lead sideways. If the search chose such a start, its route would be rejected afterwards,
        // and a usable route from another start would be missed.
        if (!startsAhead(roundCorners(path), forward)) continue;
        links.push({ node, cost: awayM + distance(joinPoint, node.point), path });
      }
    }
    return links;
  }

  function buildStations(
    points: Polyline,
    { airLength, flying, speed }: Start,
    route: { exitDistance: number; runway?: string; model: string; layout: StandFit },
  ): RouteStation[] | null {
    const { exitDistance, runway, model, layout } = route;
    const stand: PlanPoint = [...layout.center];
    const stations: RouteStation[] = [];
    const distances = distancesAlong(points);
    for (let index = 0; index < points.length; index++) {
      const point = points[index];
      const along = distances[index];
      const direction = directionAt(points, index);
      let limit = Math.max(speed, LIMIT_MPS.air);
      if (!flying || along >= airLength) {
        const x = point[0];
        const z = point[1];
        const mayBeOnRunway = runway !== undefined && along <= exitDistance + RUNWAY_LEFT_AFTER_M;
        if (!ground.isPaved(x, z) || (!mayBeOnRunway && ground.runwayAt(x, z))) return null;
        if (!ground.isClear(model, x, z, direction[0], direction[1])) return null;
        const rolling = along < exitDistance - BEFORE_EXIT_M;
        limit = rolling ? Math.max(speed, LIMIT_MPS.runway) : LIMIT_MPS.taxi;
        if (!rolling && index && index < points.length - 1) {
          limit = Math.min(limit, maxBendSpeed(curvatureAt(points, index, MIN_BEND_M)));
        }
        if (distance(point, stand) <= BEFORE_STAND_M) limit = Math.min(limit, LIMIT_MPS.stand);
      }
      stations.push({ point, distance: along, yaw: yawOfDirection(direction), limit });
    }
    stations[stations.length - 1].yaw = layout.yaw;
    limitSpeedsForBraking(stations, BRAKE_MPS2);
    return stations;
  }
}

/**
 * Returns how many metres an aircraft needs until it is slow enough for a turn-off. It takes the bend with its own
 * minimum radius, so a large aircraft may be faster there.
 */
function brakingDistance(speed: number, model: string): number {
  const maxBendMps = maxBendSpeed(1 / taxiTurnRadius(aircraftProfileFor(model).length));
  const turnOffMps = Math.min(EXIT.exitMps, maxBendMps);
  return Math.max(EXIT.minM, (speed ** 2 - turnOffMps ** 2) / (2 * BRAKE_MPS2));
}

/** Returns the predicted touchdown point, or null if too little of the runway would remain beyond it. */
function predictTouchdown(
  { threshold, u: runwayDirection, length, touchdownDistance }: RunwayApproachMatch,
  flight: { x: number; z: number; forward: PlanPoint; speed: number; height: number; verticalFpm: number },
): PlanPoint | null {
  const { x, z, forward, speed, height, verticalFpm } = flight;
  const slope = Math.max(FLYING.minSlope, Math.abs(verticalFpm * MPS_PER_FPM) / speed);
  const flightM = Math.max(FLYING.minM, height / slope);
  const [endX, endZ] = [x + forward[0] * flightM, z + forward[1] * flightM];
  const endDistance = (endX - threshold[0]) * runwayDirection[0] + (endZ - threshold[1]) * runwayDirection[1];
  const distanceAlongRunway = Math.max(touchdownDistance, endDistance);
  if (distanceAlongRunway > length - MIN_RUNWAY_AFTER_TOUCHDOWN_M) return null;
  return [
    threshold[0] + runwayDirection[0] * distanceAlongRunway,
    threshold[1] + runwayDirection[1] * distanceAlongRunway,
  ];
}

/** Whether a route begins in the direction of the aircraft's nose. */
function startsAhead(points: Polyline, forward: PlanPoint): boolean {
  const [from, to] = [points[0], points[Math.min(4, points.length - 1)]];
  return forward[0] * (to[0] - from[0]) + forward[1] * (to[1] - from[1]) >= START_ALIGNMENT * distance(from, to);
}
