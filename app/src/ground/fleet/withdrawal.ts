import { type Camera, Group, type Object3D, Vector3 } from 'three';
import type { GroundPose } from '../../aircraft/motion/ground/pushback-crew';
import { clampTimeStep, wrapAngle } from '../../aircraft/motion/motion-units';
import { distance, type PlanPoint } from '../../core/plan';
import {
  type AircraftExtent,
  type AircraftReference,
  aircraftPoseOf,
  distanceToAircraft,
} from '../routing/aircraft-clearance';
import { type Clock, createRoundRobin, FRAME_ITERATIONS, framesIn } from '../routing/search';
import { copyBaggageTrainState } from '../vehicles/baggage-train';
import { flashServiceBeacons } from '../vehicles/beacons';
import { SERVICES_VISIBLE_WITHIN_M, type ServiceVehicleKind } from '../vehicles/kinds';
import { createMaterialFade } from '../vehicles/material-fade';
import { groundPoseOf, newCrewMotion, offsetPose, stepCountIn, yawTowards } from '../vehicles/motion';
import { copyServiceModel } from '../vehicles/service-models';
import { canStraightenTrainByReversing, createInitialWithdrawalState } from './ways-out';
import {
  CLEAR_M,
  createWithdrawalMoves,
  RETRY_S,
  type WithdrawalRecord,
  type WithdrawalRules,
  withdrawalClearance,
} from './withdrawal-moves';

export type RetireOptions = {
  person?: boolean;
  kind?: ServiceVehicleKind;
  /**
   * Direction in which the vehicle drives off: 1 forwards, −1 in reverse. Defaults to the one that leads away from the
   * aircraft.
   */
  exitDirection?: number;
  /** A known path away from the aircraft. It must begin where the vehicle or person stands. */
  route?: readonly GroundPose[] | null;
  /** Speed of the vehicle at the moment when it begins to leave, m/s. */
  speedMps?: number;
  /** Moves `source` itself instead of a copy. */
  reuseSource?: boolean;
  onComplete?(): void;
};

export type WithdrawalManager = {
  root: Group;
  records: ReadonlySet<WithdrawalRecord>;
  /**
   * Sends a vehicle or person away from the aircraft that it served. Returns undefined if `source` is hidden. To send
   * the same one away again later, call `resume` for it first.
   */
  retire(
    source: Object3D,
    reference: AircraftReference,
    profile: AircraftExtent,
    options?: RetireOptions,
  ): WithdrawalRecord | undefined;
  /** Whether a vehicle or person is still leaving. */
  isRetiring(source: Object3D): boolean;
  /**
   * Allows `retire` to be called again for a vehicle or person that has left. Returns false if the vehicle or person is
   * still leaving.
   */
  resume(source: Object3D): boolean;
  /**
   * Moves all vehicles and people that are leaving by one frame. Returns the number of iterations that were reserved
   * for path searches, even if these needed fewer. `enabled` switches the vehicles' beacons on.
   */
  update(dt: number, options?: { time?: number; enabled?: boolean; routingBudget?: number }): number;
  /** Removes all vehicles and people that are leaving, at once. Called when the page becomes visible again. */
  finishAll(): void;
  dispose(): void;
};

type WithdrawalManagerOptions = Partial<Omit<WithdrawalRules, 'clock'>> & { camera?: Camera; clock?: Clock };

/** Distance between a vehicle's reference point and its farthest end. */
const EXTENT_M: Partial<Record<ServiceVehicleKind, number>> = { baggage: 12, fuel: 5, bus: 6, stairs: 5 };
const USUAL_EXTENT_M = { person: 0.4, vehicle: 2.5 };
export const FADE_S = 3;
/** A vehicle that has not moved for this long fades where it stands. */
export const GIVES_UP_S = 300;
/**
 * To choose between forwards and reverse, a vehicle compares how far from the aircraft it would be after this distance.
 */
const PROBE_M = 4;
const OUTLINE_WEIGHT = 100;
const WALK_AWAY_M = 300;
/** A given route is only used if it begins this close to the pose of the vehicle or person. */
const START_TOLERANCE = { metres: 0.6, radians: 0.1 };

/**
 * Drives or walks vehicles and people away from aircraft that no longer need them. Fades them when they are far enough
 * away.
 */
export function createWithdrawalManager(
  parent: Object3D,
  {
    canMove = () => true,
    canPoint,
    canPass,
    aircraftPaths,
    camera,
    getObstacleVersion = () => '',
    reroute = false,
    clock,
  }: WithdrawalManagerOptions = {},
): WithdrawalManager {
  const root = new Group();
  root.name = 'Ground services withdrawing · 100 m minimum';
  root.userData.runtimeOverlay = true;
  parent.add(root);
  const records = new Set<WithdrawalRecord>();
  const bySource = new Map<Object3D, WithdrawalRecord>();
  /** Models for which `retire` has been called, and `resume` not yet. */
  const retired = new WeakSet<Object3D>();
  const rules = { canMove, canPoint, canPass, aircraftPaths, getObstacleVersion, reroute, clock };
  const { walk, drive } = createWithdrawalMoves(rules);
  const nextMoverWithSearch = createRoundRobin<WithdrawalRecord>(({ search }) => search?.status === 'pending');
  const nextMoverInAircraftPath = createRoundRobin<WithdrawalRecord>(
    ({ search, isInAircraftPath }) => isInAircraftPath && search?.status === 'pending',
  );
  const place = new Vector3();

  /** Moves the source, or a copy of it, into this manager's group. Its place in the scene stays the same. */
  function adoptModel(source: Object3D, reuseSource: boolean): Object3D {
    source.getWorldPosition(place);
    const forward = new Vector3().setFromMatrixColumn(source.matrixWorld, 0);
    const object = reuseSource ? source : copyServiceModel(source);
    root.add(object);
    object.position.copy(root.worldToLocal(place));
    object.rotation.set(0, Math.atan2(-forward.z, forward.x), 0);
    copyBaggageTrainState(source, object);
    return object;
  }

  const retire: WithdrawalManager['retire'] = (source, reference, profile, options = {}) => {
    if (retired.has(source)) return bySource.get(source);
    retired.add(source);
    if (!source.visible) return undefined;
    const mover = createRecord(source, reference, profile, options);
    mover.fade.set(1);
    records.add(mover);
    bySource.set(source, mover);
    return mover;
  };

  function createRecord(
    source: Object3D,
    reference: AircraftReference,
    profile: AircraftExtent,
    options: RetireOptions,
  ): WithdrawalRecord {
    const { person = false, kind = person ? 'marshal' : 'tug', reuseSource = false, route, onComplete } = options;
    const object = adoptModel(source, reuseSource);
    const pose = groundPoseOf(object);
    const aircraftCenter: PlanPoint = [...(aircraftPoseOf(reference) ?? pose).point];
    const yawAwayFromAircraft = yawTowards(aircraftCenter, pose.point);
    const initialRoute = route && beginsAt(route, pose, person) ? route : null;
    return {
      source,
      object,
      fade: createMaterialFade(object),
      reference,
      profile: { ...profile },
      reuseSource,
      onComplete,
      person,
      kind,
      extent: person ? USUAL_EXTENT_M.person : (EXTENT_M[kind] ?? USUAL_EXTENT_M.vehicle),
      target: offsetPose({ point: pose.point, yaw: yawAwayFromAircraft }, WALK_AWAY_M).point,
      direction: options.exitDirection ?? chooseDirectionAwayFromAircraft(pose, aircraftCenter, reference, profile),
      yaw: pose.yaw,
      speed: initialRoute ? (options.speedMps ?? 0) : 0,
      travel: 0,
      fadeTime: 0,
      motion: { ...newCrewMotion(), ...pose },
      opacity: 1,
      blockedTime: 0,
      retryAt: 0,
      route: initialRoute,
      routeIndex: 1,
      routeComplete: false,
      ...createInitialWithdrawalState(person ? null : initialRoute),
      search: null,
    };
  }

  function finishWithdrawal(mover: WithdrawalRecord): void {
    mover.fade.dispose();
    mover.object.removeFromParent();
    records.delete(mover);
    bySource.delete(mover.source);
    mover.onComplete?.();
  }

  function finishAll(): void {
    for (const mover of records) finishWithdrawal(mover);
  }

  /**
   * Continues the path search of one vehicle or person. Those in the path of an aircraft come first, and get all
   * iterations of the frame. Returns the number of iterations that were reserved for the search, or 0 if there is none.
   */
  function advanceSearch(availableIterations: number): number {
    const urgentMover = nextMoverInAircraftPath(records);
    if (urgentMover) {
      continueSearch(urgentMover, FRAME_ITERATIONS);
      return FRAME_ITERATIONS;
    }
    const mover = availableIterations > 0 ? nextMoverWithSearch(records) : undefined;
    if (!mover) return 0;
    continueSearch(mover, availableIterations);
    return availableIterations;
  }

  function continueSearch(mover: WithdrawalRecord, maxIterations: number): void {
    const search = mover.search!;
    mover.routingStatus = search.step(maxIterations);
    mover.routingExpanded = search.expanded;
    if (search.status === 'blocked') handleFailedSearch(mover);
    if (search.status === 'ready') followFoundPath(mover, search.path!);
  }

  function followFoundPath(mover: WithdrawalRecord, path: readonly GroundPose[]): void {
    mover.search = null;
    mover.route = path;
    mover.routeIndex = 1;
    mover.initialRoute = null;
    mover.failedVersion = undefined;
  }

  function handleFailedSearch(mover: WithdrawalRecord): void {
    const { travel: elapsedS, searchVersion } = mover;
    mover.search = null;
    mover.route = null;
    mover.retryAt = elapsedS + RETRY_S;
    mover.failedVersion = searchVersion;
    const mayFindPathWhenStraight = canStraightenTrainByReversing(mover);
    mover.isStraighteningTrain = mayFindPathWhenStraight;
  }

  /** Moves a vehicle or person by one short step, and fades it when it is far enough from its aircraft. */
  function advance(mover: WithdrawalRecord, dt: number): void {
    const { person: isPerson, travel: elapsedS, lastMovedAtS } = mover;
    const isStuckForGood = !isPerson && elapsedS - lastMovedAtS > GIVES_UP_S;
    const isFading = isStuckForGood || withdrawalClearance(mover) >= CLEAR_M;
    mover.fadeTime = isFading ? mover.fadeTime + dt : 0;
    mover.opacity = 1 - Math.min(1, mover.fadeTime / FADE_S);
    mover.fade.set(mover.opacity);
    if (mover.opacity === 0) {
      finishWithdrawal(mover);
      return;
    }
    if (isPerson) walk(mover, dt, isFading);
    else drive(mover, dt, isFading);
    mover.travel += dt;
  }

  return {
    root,
    records,
    retire,
    isRetiring: (source) => bySource.has(source),
    resume(source) {
      if (bySource.has(source)) return false;
      retired.delete(source);
      return true;
    },
    update(dt, options) {
      if (records.size === 0) return 0;
      const searchIterations = advanceSearches(dt, advanceSearch, options?.routingBudget);
      const seconds = clampTimeStep(dt, 1);
      const stepCount = stepCountIn(seconds);
      for (let step = 0; step < stepCount; step++) {
        for (const mover of records) advance(mover, seconds / stepCount);
      }
      flashServiceBeacons(root, options?.time ?? Date.now() / 1000, options);
      for (const { object } of records) {
        object.visible = !camera || camera.position.distanceTo(object.position) < SERVICES_VISIBLE_WITHIN_M;
      }
      return searchIterations;
    },
    finishAll,
    dispose() {
      finishAll();
      root.removeFromParent();
    },
  };
}

/**
 * Calls `advanceSearch` once for each normal frame that fits into `dt` seconds, so more than once after a slow frame.
 * Returns the largest number of iterations that one of these calls has reserved. Other searches may use the rest of
 * `maxIterations` in each of these frames.
 */
export function advanceSearches(
  dt: number,
  advanceSearch: (maxIterations: number) => number,
  maxIterations = FRAME_ITERATIONS,
): number {
  const maxIterationsPerFrame = Math.min(FRAME_ITERATIONS, maxIterations);
  const frameCount = framesIn(dt);
  let mostIterationsInOneFrame = 0;
  for (let frame = 0; frame < frameCount; frame++) {
    const iterations = advanceSearch(maxIterationsPerFrame);
    mostIterationsInOneFrame = Math.max(mostIterationsInOneFrame, iterations);
  }
  return mostIterationsInOneFrame;
}

/** Returns the direction in which a vehicle gets farther away from its aircraft: 1 forwards, −1 in reverse. */
function chooseDirectionAwayFromAircraft(
  pose: GroundPose,
  aircraftCenter: PlanPoint,
  aircraft: AircraftReference,
  profile: AircraftExtent,
): 1 | -1 {
  // The distance to the aircraft's outline decides. If it is the same in both directions, the distance to the
  // aircraft's centre decides.
  const distanceScore = ({ point }: GroundPose) =>
    OUTLINE_WEIGHT * distanceToAircraft(point, aircraft, profile) + distance(point, aircraftCenter);
  const poseAhead = offsetPose(pose, PROBE_M);
  const poseBehind = offsetPose(pose, -PROBE_M);
  const leadsAwayForwards = distanceScore(poseAhead) >= distanceScore(poseBehind);
  return leadsAwayForwards ? 1 : -1;
}

/** Whether a route begins where a vehicle or person stands. Vehicles must also face in the direction of the route. */
function beginsAt(route: readonly GroundPose[], { point, yaw }: GroundPose, isPerson: boolean): boolean {
  const start = route[0];
  if (!start || distance(start.point, point) > START_TOLERANCE.metres) return false;
  return isPerson || Math.abs(wrapAngle(start.yaw - yaw)) <= START_TOLERANCE.radians;
}
