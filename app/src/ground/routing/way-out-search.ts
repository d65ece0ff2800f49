import type { Object3D } from 'three';
import type { GroundPose } from '../../aircraft/motion/ground/pushback-crew';
import { distance, type PlanPoint } from '../../core/plan';
import type { ServiceVehicleKind } from '../vehicles/kinds';
import { groundPoseOf } from '../vehicles/motion';
import type { AircraftReference } from './aircraft-clearance';
import type { AircraftPaths } from './aircraft-paths';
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
   * Used instead of `canMove` at the start of a path, while a baggage train is still bent. Returns whether the train
   * can move to a pose, or undefined for poses at which it is straight again.
   */
  testPoseOfBentTrain?(point: PlanPoint, yaw: number): boolean | undefined;
  canMove: MoveTest;
  /**
   * Whether the vehicle may also take a path that it cannot finish before the aircraft arrives. That is better than
   * standing still in the middle of the aircraft's path.
   */
  mayStillBeInPathWhenAircraftArrives?: boolean;
  clock: Clock | undefined;
};

const STARTS_S = 1; // time that a vehicle needs to get up to speed
/**
 * Maximum number of nodes in a search. The first search only accepts paths on which the vehicle stays ahead of the
 * aircraft. The second one accepts any path out of the way.
 */
const MAX_EXPANSIONS = { 'ahead of the aircraft': 800, 'any path': 2000 };
type AcceptedPaths = keyof typeof MAX_EXPANSIONS;

export const drivingSeconds = (metres: number, speedMps: number): number => metres / speedMps + STARTS_S;

/** Searches for the shortest way out of the path of an aircraft. */
export function createWayOutSearch({
  aircraftPaths,
  object,
  kind,
  ownAircraft,
  speedMps,
  direction = 1,
  testPoseOfBentTrain,
  canMove,
  mayStillBeInPathWhenAircraftArrives = false,
  clock,
}: WayOutSearchOptions): PathSearch {
  const start = groundPoseOf(object);

  /** Whether the vehicle reaches a pose before an aircraft gets there. */
  function isReachedBeforeAircraft(pose: GroundPose): boolean {
    const arrivesAfterS = drivingSeconds(distance(start.point, pose.point), speedMps);
    return !aircraftPaths.isInPath(pose, kind, ownAircraft, arrivesAfterS);
  }

  function canDriveTo(point: PlanPoint, yaw: number, acceptedPaths: AcceptedPaths): boolean {
    const resultForBentTrain = testPoseOfBentTrain?.(point, yaw);
    const isTrainBent = resultForBentTrain !== undefined;
    // A train is only bent on the first metres of its path. There, it does not matter yet when the aircraft comes.
    if (isTrainBent) return resultForBentTrain;
    if (!canMove(point, yaw)) return false;
    return acceptedPaths === 'any path' || isReachedBeforeAircraft({ point, yaw });
  }

  const metresToLeavePaths = (point: PlanPoint) => aircraftPaths.distanceOutOfPath(point, kind, ownAircraft);

  const startSearch = (acceptedPaths: AcceptedPaths): PathSearch =>
    createSteeringSearch({
      ...start,
      direction,
      reverseTurns: kind !== 'baggage',
      limit: MAX_EXPANSIONS[acceptedPaths],
      canMove: (point, yaw) => canDriveTo(point, yaw, acceptedPaths),
      // The search ends where this reaches EXIT_DISTANCE_M: at a point outside the paths of all aircraft.
      clearance: (point) => EXIT_DISTANCE_M - metresToLeavePaths(point),
      clock,
    });

  const searchAheadOfAircraft = startSearch('ahead of the aircraft');
  let current = searchAheadOfAircraft;
  const search: PathSearch = {
    status: 'pending',
    path: null,
    expanded: 0,
    step(maxIterations, maxMillis) {
      const status = current.step(maxIterations, maxMillis);
      search.expanded = current.expanded;
      const isTooLateToStayAhead = status === 'blocked' && current === searchAheadOfAircraft;
      if (isTooLateToStayAhead && mayStillBeInPathWhenAircraftArrives) {
        current = startSearch('any path');
        return 'pending';
      }
      search.path = current.path;
      search.status = status;
      return status;
    },
  };
  return search;
}
