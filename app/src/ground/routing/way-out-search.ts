import type { Object3D } from 'three';
import type { GroundPose } from '../../aircraft/motion/ground/pushback-crew';
import { distance, type PlanPoint } from '../../core/plan';
import type { ServiceVehicleKind } from '../vehicles/kinds';
import { groundPoseOf } from '../vehicles/motion';
import type { AircraftReference } from './aircraft-clearance';
import type { AircraftPaths } from './known-ways';
import type { Clock, MoveTest, PathSearch } from './search';
import { createSteeringSearch, EXIT_DISTANCE_M } from './steering-search';

type WayOutSearchOptions = {
  aircraftPaths: AircraftPaths;
  object: Object3D;
  kind: ServiceVehicleKind;
  /** The aircraft that the vehicle serves or leaves. Its path is ignored. */
  ownAircraft: AircraftReference;
  speedMps: number;
  direction?: number;
  /**
   * Replaces `canMove` on the first metres, where a baggage train may still be bent. Returns undefined where `canMove`
   * must decide.
   */
  canMoveWhileTrainIsBent?(point: PlanPoint, yaw: number): boolean | undefined;
  canMove: MoveTest;
  /**
   * Whether the vehicle may also take a path that it cannot finish before the aircraft arrives. That is better than
   * standing still in the middle of the aircraft's path.
   */
  mayStillBeInPathWhenAircraftArrives?: boolean;
  clock: Clock | undefined;
};

const STARTS_S = 1; // time that a vehicle needs to get up to speed
const MAX_EXPANSIONS = { inTime: 800, late: 2000 };

export const drivingSeconds = (metres: number, speedMps: number): number => metres / speedMps + STARTS_S;

/** Searches for the shortest way out of the path of an aircraft. */
export function createWayOutSearch({
  aircraftPaths,
  object,
  kind,
  ownAircraft,
  speedMps,
  direction = 1,
  canMoveWhileTrainIsBent,
  canMove,
  mayStillBeInPathWhenAircraftArrives = false,
  clock,
}: WayOutSearchOptions): PathSearch {
  const start = groundPoseOf(object);
  function isOutInTime(pose: GroundPose): boolean {
    const arrivesAfterS = drivingSeconds(distance(start.point, pose.point), speedMps);
    return !aircraftPaths.isInPath(pose, kind, ownAircraft, arrivesAfterS);
  }
  function startSearch(mustBeOutInTime: boolean): PathSearch {
    const canDrive: MoveTest = (point, yaw) => {
      const canBentTrainMove = canMoveWhileTrainIsBent?.(point, yaw);
      if (canBentTrainMove !== undefined) return canBentTrainMove;
      return canMove(point, yaw) && (!mustBeOutInTime || isOutInTime({ point, yaw }));
    };
    return createSteeringSearch({
      ...start,
      direction,
      reverseTurns: kind !== 'baggage',
      limit: mustBeOutInTime ? MAX_EXPANSIONS.inTime : MAX_EXPANSIONS.late,
      canMove: canDrive,
      clearance: (point) => EXIT_DISTANCE_M - aircraftPaths.distanceOutOfPath(point, kind, ownAircraft),
      clock,
    });
  }

  const searchInTime = startSearch(true);
  let current = searchInTime;
  const search: PathSearch = {
    status: 'pending',
    path: null,
    expanded: 0,
    step(maxIterations, maxMillis) {
      const status = current.step(maxIterations, maxMillis);
      search.expanded = current.expanded;
      const isTooLateToBeOutInTime = status === 'blocked' && current === searchInTime;
      if (isTooLateToBeOutInTime && mayStillBeInPathWhenAircraftArrives) {
        current = startSearch(false);
        return 'pending';
      }
      search.path = current.path;
      search.status = status;
      return status;
    },
  };
  return search;
}
