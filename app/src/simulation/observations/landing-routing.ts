/*
 * Plans a taxi route for a landed aircraft from its current position to the apron, or refuses with
 * null. `landingExitRoute` picks the runway direction, draws and rounds the line, and hands it to
 * `planSpeedLimits`, which turns it into stations with speed limits. `locate` reads such a route
 * at a given distance, and `clearLanding` tells whether a spot is paved and free of other
 * aircraft. Distances are in metres and speeds in m/s, except for the pose's speed, which arrives
 * in km/h.
 */
import { filletPolyline, taxiTurnRadius } from '../../aircraft/motion/ground/path-fillets';
import type { RouteStation } from '../../aircraft/motion/ground/planner';
import {
  curvatureAt,
  directionAt,
  limitSpeedsForBraking,
  locateOnRoute,
  maxBendSpeed,
  stationIndexAfter,
  yawOfDirection,
} from '../../aircraft/motion/ground/route-stations';
import { KMH_PER_MPS } from '../../aircraft/motion/motion-units';
import { MIN_LANDING_MPS } from '../../aircraft/motion/runway/exit-routes';
import type { LandingRouting } from '../../aircraft/motion/runway/phases';
import { distance, distancesAlong, type PlanPoint, type Polyline } from '../../core/plan';
import { distanceAlong, RUNWAY_REFS, type RunwayPaths } from '../timetable/runway-paths';
import type { SurfaceAt } from './surfaces';

type TaichungLandingRoutingOptions = {
  routes: RunwayPaths;
  surface: SurfaceAt;
  profileFor(model: string): { length: number; span: number };
};

const BRAKE_MPS2 = 1.25;
const EXIT = { speedMps: 6, minDistanceM: 80, slowBeforeM: 30 };
const YAW_RATE = 0.2; // rad/s
/**
 * 0.99 allows a difference of about 8 degrees, which rules out the opposite runway direction.
 */
const SAME_DIRECTION = 0.99; // minimum cosine of the angle between two directions
const CLEARANCE_M = 3;
const MIN_BEND_M = 0.01;
const MIN_STATION_GAP_M = 0.001;
const MIN_STATIONS = 3;
const SPEED_TOLERANCE_MPS = 0.01;

/**
 * Plans how landed aircraft taxi on when their reports have ended: off the runway, and on the taxiways of `RunwayPaths`
 * to the apron.
 */
export function createTaichungLandingRouting({
  routes,
  surface: surfaceAt,
  profileFor,
}: TaichungLandingRoutingOptions): LandingRouting {
  const isPaved = (point: PlanPoint) => surfaceAt(point) !== null;

  // Radius of the circle around the aircraft's length and span, valid for any yaw. A length of 40
  // m and a span of 30 m give 25 m.
  function radiusOf(model: string): number {
    const { length, span } = profileFor(model);
    return Math.hypot(length, span) / 2;
  }

  function maxBendSpeedAt(route: Polyline, index: number): number {
    const isEnd = index === 0 || index === route.length - 1;
    return maxBendSpeed(isEnd ? 0 : curvatureAt(route, index, MIN_BEND_M), YAW_RATE);
  }

  /** Returns the points of a route with their speed limits (`limit`), m/s. */
  function planSpeedLimits(route: Polyline, landingMps: number, exitDistance: number): RouteStation[] {
    const stations: RouteStation[] = [];
    const distances = distancesAlong(route);
    for (const [index, point] of route.entries()) {
      const distance = distances[index];
      const previous = stations.at(-1);
      const isDuplicate = previous !== undefined && distance - previous.distance < MIN_STATION_GAP_M;
      // Skips a point less than 1 mm after the last station, so that distances keep increasing
      // from station to station.
      if (isDuplicate) continue;
      // With the exit 500 m ahead, points before 470 m may keep the landing speed, and later ones
      // are held to 6 m/s.
      const isBeforeExit = distance < exitDistance - EXIT.slowBeforeM;
      const maxSpeedMps = Math.min(isBeforeExit ? landingMps : EXIT.speedMps, maxBendSpeedAt(route, index));
      stations.push({ point, distance, yaw: yawOfDirection(directionAt(route, index)), limit: maxSpeedMps });
    }
    limitSpeedsForBraking(stations, BRAKE_MPS2);
    return stations;
  }

  return {
    locate(route, distance) {
      const { stations } = route;
      const place = locateOnRoute(route, distance);
      const index = stationIndexAfter(stations, distance);
      // Between two stations the lower limit applies. At 0 there is no station before, so the
      // limit from `locateOnRoute` stays.
      if (distance > 0) place.limit = Math.min(stations[index - 1].limit, stations[index].limit);
      return place;
    },

    clearLanding(model, point, _yaw, occupied = []) {
      if (!isPaved(point)) return false;
      const reach = radiusOf(model) + CLEARANCE_M;
      // Two aircraft with a radius of 25 m need 53 m between their centres.
      for (const other of occupied) if (distance(other.center, point) < reach + radiusOf(other.model)) return false;
      return true;
    },

    landingExitRoute({ position: [x, , z], speed: kmh, ground }, { u, runway }, model) {
      const speed = kmh / KMH_PER_MPS;
      const path = RUNWAY_REFS.map((ref) => routes[ref]).find(
        (candidate) => candidate.u[0] * u[0] + candidate.u[1] * u[1] > SAME_DIRECTION,
      );
      if (!path || !ground || speed < MIN_LANDING_MPS) return null;
      const exitDistance = path.exitAt - distanceAlong(path, x, z);
      // Braking distance at constant deceleration. From 50 m/s down to 6 m/s, it is (2500 − 36) /
      // 2.5, or about 986 m.
      const brakingDistance = (speed ** 2 - EXIT.speedMps ** 2) / (2 * BRAKE_MPS2);
      if (exitDistance < Math.max(EXIT.minDistanceM, brakingDistance)) return null;

      const line: PlanPoint[] = [[x, z], path.at(path.exitAt), ...path.arrival.points.slice(1)];
      const points = filletPolyline(line, { radius: taxiTurnRadius(profileFor(model).length) });
      if (!points?.every(isPaved)) return null;
      const stations = planSpeedLimits(points, speed, exitDistance);
      // If the first station's limit is below the present speed, a bend or the exit comes too soon
      // to brake for it.
      const canBrakeInTime = speed <= stations[0].limit + SPEED_TOLERANCE_MPS;
      if (stations.length < MIN_STATIONS || !canBrakeInTime) return null;
      const { point: center, yaw, distance: length } = stations[stations.length - 1];
      const layout = { center, yaw };
      return { stations, length, initialSpeed: speed, airLength: 0, exitDistance, model, layout, runway: runway.name };
    },
  };
}
