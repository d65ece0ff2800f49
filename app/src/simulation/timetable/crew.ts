import { Group, type Object3D } from 'three';
import type { ScenePoint } from '../../aircraft/motion/aircraft-pose';
import type { GroundPose } from '../../aircraft/motion/ground/pushback-crew';
import type { AircraftProfile } from '../../aircraft/types/profiles';
import type { PlanPoint } from '../../core/plan';
import { createWithdrawalManager } from '../../ground/fleet/withdrawal';
import { type Clock, FRAME_ITERATIONS, framesIn } from '../../ground/routing/search';
import { resetBaggageTrain } from '../../ground/vehicles/baggage-train';
import { flashServiceBeacons } from '../../ground/vehicles/beacons';
import {
  createGroundPose,
  followTowPose,
  groundPoseOf,
  setGroundPose,
  type TowPose,
} from '../../ground/vehicles/motion';
import { placeTowBar } from '../../ground/vehicles/service-models';
import type { GroundLook } from '../../scene/blocks/geometry/ground-look';
import type { BuildResult } from '../../scene/blocks/geometry/sliced-build';
import type { ObservationPosition } from '../observations/layer';
import { type CrewGroundOptions, type CrewKind, createStandTestInSlices, MARGIN_M } from './crew-ground';
import {
  animateWalk,
  buildEstimatedApronPavement,
  buildTowBar,
  type CrewMember,
  createCrewMember,
  ESTIMATED_USER_DATA,
  placeMember,
  removeMesh,
  setNightGlow,
} from './crew-members';
import { createCrewSearches } from './crew-searches';
import {
  CREW_KEYS,
  CREW_STAGES,
  type CrewKey,
  type CrewStage,
  type CrewTargets,
  createCrewTargets,
  crewTargets,
} from './crew-targets';
import type { RunwayPath } from './runway-paths';
import { createSimulationState, PHASE, type SimulationState } from './simulation-state';
import { PUSHBACK_CREW, tugDistanceFromNoseGear } from './timeline';

type SimulationCrewOptions = CrewGroundOptions & {
  getObserved?(): readonly ObservationPosition[];
  /** Measures the time of path searches, because each frame may spend only a limited time on them. */
  clock?: Clock;
  groundLook?: GroundLook | undefined;
};

export type SimulationCrew = BuildResult<typeof createSimulationCrewInSlices>;

/** Crew members that are leaving stay `distanceM` away from observed aircraft below `heightM`. */
const OBSERVED_CLEARANCE = { distanceM: 45, heightM: 100 };
/**
 * Search iterations of each frame that are reserved for members that have not appeared yet. Members that are leaving
 * use the rest.
 */
const RESERVED_ITERATIONS = 8;
const HITCH_M = 2.2;

/** Whether an observed aircraft is within `distanceM` of a point, and less than `heightM` above or below it. */
export function isObservedAircraftNear(
  observed: readonly ObservationPosition[],
  [x, y, z]: ScenePoint,
  { distanceM, heightM }: typeof OBSERVED_CLEARANCE,
): boolean {
  for (const { position } of observed) {
    if (position && Math.abs(position[1] - y) < heightM && Math.hypot(position[0] - x, position[2] - z) <= distanceM)
      return true;
  }
  return false;
}

/** Ground crew and vehicles of the simulated flight. Each one appears only after its exit path has been found. */
export function* createSimulationCrewInSlices(group: Object3D, options: SimulationCrewOptions) {
  const { getObserved = () => [], clock, groundLook } = options;
  const root = Object.assign(new Group(), { name: 'Taichung simulated ground crew and vehicles', visible: false });
  Object.assign(root.userData, ESTIMATED_USER_DATA);
  const members: CrewMember[] = [];
  for (const key of CREW_KEYS) {
    members.push(createCrewMember(key));
    yield;
  }
  const [tug] = members;
  group.add(root.add(...members.map(({ object }) => object)));
  const towBar = buildTowBar();
  const estimatedPavement = buildEstimatedApronPavement(groundLook);
  root.add(towBar);
  group.add(estimatedPavement);
  const canStand = yield* createStandTestInSlices(options);
  const searches = createCrewSearches(canStand, clock);
  /** Read once in each frame, because path searches use it thousands of times. */
  let observedAircraft: readonly ObservationPosition[] = [];

  /** Whether a move leads too close to an observed aircraft. Moving away from one is always allowed. */
  function approachesObservedAircraft({ position: from }: Object3D, [nextX, nextZ]: PlanPoint): boolean {
    for (const { position } of observedAircraft) {
      if (!position || position[1] >= OBSERVED_CLEARANCE.heightM) continue;
      const nextDistance = Math.hypot(position[0] - nextX, position[2] - nextZ);
      const currentDistance = Math.hypot(position[0] - from.x, position[2] - from.z);
      if (nextDistance <= OBSERVED_CLEARANCE.distanceM && nextDistance < currentDistance) return true;
    }
    return false;
  }

  const leavingCrew = createWithdrawalManager(group, {
    clock,
    reroute: true,
    getObstacleVersion: () =>
      observedAircraft.map(({ row, position }) => `${row.id}:${position?.map(Math.round)}`).join('|'),
    canMove: (point: PlanPoint, yaw, { kind, object }, strict) =>
      canStand(point, yaw, kind as CrewKind, strict ? MARGIN_M : 0) && !approachesObservedAircraft(object, point),
  });

  const targets = createCrewTargets();
  const reusedState = createSimulationState();
  const reusedTargets = createCrewTargets();
  const towPose: TowPose = { ...createGroundPose(), anchor: [0, 0], heading: 0 };
  const nextTowPose: TowPose = { ...createGroundPose(), anchor: [0, 0], heading: 0 };
  const frame = { enabled: true, routingBudget: FRAME_ITERATIONS };
  /**
   * Pose and size of the shown aircraft. The next flight needs a new object, because the previous crew uses the old one
   * until its last member has left.
   */
  let servedAircraft: { pose: GroundPose; profile: AircraftProfile } | null = null;
  let isTowing = false;
  let isGlowing = false;
  let disposed = false;

  /**
   * Returns the whole path by which a member leaves: back along its trail to where it appeared, and from there on the
   * path that its exit search has found. Null if that has found none.
   */
  function exitPathOf({ key, object, trail, exitSearch }: CrewMember): GroundPose[] | null {
    const { leavingState } = targets[key];
    // After a pushback, the member cannot go back along its trail, because that leads in front of the aircraft.
    const hasLeftAfterPushback = leavingState?.retiring === true;
    if (hasLeftAfterPushback && leavingState.exitRoute) return leavingState.exitRoute as GroundPose[];
    const pathFromTrailStart = exitSearch?.search.path;
    if (!pathFromTrailStart) return null;
    // The trail's last pose is left out, because the member is still near it. The first one is always needed.
    const earlierPoses = trail.length > 1 ? trail.slice(0, -1) : trail;
    const pathToTrailStart = [groundPoseOf(object), ...earlierPoses.toReversed()];
    return [...pathToTrailStart, ...pathFromTrailStart.slice(1)]; // both have the trail's first pose
  }

  /** Sends a member away, if it is at work. Hides it at once if it cannot walk or drive away. */
  function sendAway(member: CrewMember): void {
    const { object } = member;
    member.walkUpdatedAt = undefined;
    if (!member.active) return;
    // The train only ever drives straight, so its carts can be lined up again without a visible jump.
    resetBaggageTrain(object);
    const hasStartedLeaving = startLeaving(member);
    if (!hasStartedLeaving) object.visible = false;
    member.active = false;
    member.trail = [];
  }

  /** Lets a member walk or drive away from its aircraft. Returns false if that is not possible. */
  function startLeaving(member: CrewMember): boolean {
    if (!servedAircraft) return false;
    const { object, isPerson, kind } = member;
    const startedWithdrawal = leavingCrew.retire(object, servedAircraft.pose, servedAircraft.profile, {
      person: isPerson,
      kind,
      route: exitPathOf(member),
      reuseSource: true, // moves this model itself, not a copy
      onComplete() {
        object.visible = false;
        root.add(object);
      },
    });
    return startedWithdrawal !== undefined;
  }

  /** Returns where the tug is. While the tow bar is attached, the tug swings around the nose gear like a trailer. */
  function tugPose(
    { tug: target, aircraftNose, isTugCoupled }: CrewTargets,
    profile: AircraftProfile,
    into: TowPose,
  ): GroundPose {
    const isPushbackOver = target.leavingState !== undefined;
    if (!isTugCoupled || isPushbackOver) return target;
    const previousPose = isTowing ? towPose : null;
    const { tugFacingOffset } = PUSHBACK_CREW;
    return followTowPose(
      previousPose,
      aircraftNose.point,
      aircraftNose.yaw,
      tugDistanceFromNoseGear(profile),
      tugFacingOffset,
      into,
    );
  }

  function canTakePose({ kind, isPerson, active }: CrewMember, { point, yaw }: GroundPose): boolean {
    const needsOpenSky = !active;
    return canStand(point, yaw, kind, isPerson ? 0 : MARGIN_M, needsOpenSky);
  }

  /**
   * Starts to search the exit paths of the members that will appear at `nextStage`. Otherwise the departure would have
   * to wait for these searches then.
   */
  function prepareExitPaths(
    state: SimulationState,
    profile: AircraftProfile,
    path: RunwayPath,
    nextStage: CrewStage,
  ): void {
    const nextState = Object.assign(reusedState, state, nextStage);
    const nextTargets = crewTargets(nextState, profile, path, reusedTargets);
    for (const member of members) {
      const target = nextTargets[member.key];
      const willAppear = target.isNeeded && !member.active;
      if (willAppear) searches.ensureMemberExitSearch(member, target, nextTargets.aircraft, profile);
    }
  }

  /** Whether a path is known by which the member can leave again from `pose`. If not, starts to search one. */
  function crewExitReady(member: CrewMember, pose: GroundPose, aircraft: GroundPose, profile: AircraftProfile) {
    return searches.ensureMemberExitSearch(member, pose, aircraft, profile).status === 'ready';
  }

  function updateMember(member: CrewMember, profile: AircraftProfile, time: number): void {
    if (leavingCrew.isRetiring(member.object)) return;
    const target = targets[member.key];
    if (!target.isNeeded) {
      sendAway(member);
      return;
    }
    const pose = member === tug ? tugPose(targets, profile, towPose) : target;
    if (!canTakePose(member, pose)) {
      sendAway(member);
      return;
    }
    const isAppearing = !member.active;
    if (isAppearing) {
      const isExitPathKnown = crewExitReady(member, pose, targets.aircraft, profile);
      if (!isExitPathKnown) return;
      leavingCrew.resume(member.object); // allows the member to be sent away again later
      resetBaggageTrain(member.object);
    }
    placeMember(member, pose);
    if (member.isPerson) animateWalk(member, target, time);
  }

  function update(
    state: SimulationState,
    profile: AircraftProfile,
    path: RunwayPath,
    time: number,
    night = false,
    lightsEnabled = true,
  ): void {
    frame.enabled = lightsEnabled;
    flashServiceBeacons(root, time, frame);
    if (disposed) return;
    servedAircraft ??= { pose: createGroundPose(), profile };
    servedAircraft.profile = profile;
    setGroundPose(servedAircraft.pose, state.position[0], state.position[2], state.yaw);
    crewTargets(state, profile, path, targets);
    root.visible = true;
    for (const member of members) {
      if (night !== isGlowing) setNightGlow(member, night);
      updateMember(member, profile, time);
    }
    if (state.phase === PHASE.waiting) prepareExitPaths(state, profile, path, CREW_STAGES.turnaround);
    if (state.phase === PHASE.waiting || state.service === 'turnaround')
      prepareExitPaths(state, profile, path, CREW_STAGES.tug);
    isGlowing = night;
    isTowing = targets.isTugCoupled && tug.active;
    towBar.visible = isTowing;
    if (isTowing) placeTowBar(towBar, targets.aircraftNose.point, tug.object, HITCH_M);
  }

  /**
   * Whether the crew can take its positions for the next state of a departure. After the pushback, all members that
   * still leave the aircraft must be able to. Before that, only the tug must: the others are sent away if they cannot.
   */
  function canAdvance(nextState: SimulationState, profile: AircraftProfile, path: RunwayPath): boolean {
    const nextTargets = crewTargets(nextState, profile, path, reusedTargets);
    const isCrewLeaving = nextState.groundDispatch !== null;
    return isCrewLeaving ? canCrewStandAt(nextTargets) : canTugMoveTo(nextTargets, profile);
  }

  function canCrewStandAt(nextTargets: CrewTargets): boolean {
    for (const { key, kind } of members) {
      const { isNeeded, point, yaw } = nextTargets[key];
      if (isNeeded && !canStand(point, yaw, kind, MARGIN_M)) return false;
    }
    return true;
  }

  function canTugMoveTo(nextTargets: CrewTargets, profile: AircraftProfile): boolean {
    if (!nextTargets.tug.isNeeded) return true;
    if (leavingCrew.isRetiring(tug.object)) return false;
    const pose = tugPose(nextTargets, profile, nextTowPose);
    if (!canTakePose(tug, pose)) return false;
    if (tug.active) return true;
    return crewExitReady(tug, pose, nextTargets.aircraft, profile); // it appears only if it can leave again
  }

  function reset(): void {
    for (const member of members) {
      sendAway(member);
      searches.cancelExitSearch(member);
    }
    servedAircraft = null;
    isTowing = false;
    root.visible = false;
  }

  return {
    root,
    objects: Object.fromEntries(members.map(({ key, object }) => [key, object])) as Record<CrewKey, Object3D>,
    tow: towBar,
    retirement: leavingCrew,
    update,
    reset,
    canAdvance,
    departureDispatch: searches.departureDispatch,
    dispatchStatus: searches.dispatchStatus,
    /** Whether the whole crew of the previous flight has left. */
    get ready(): boolean {
      return leavingCrew.records.size === 0;
    },
    /**
     * Advances path searches and the crew members that are leaving. Runs in every frame, even while the simulation is
     * hidden.
     */
    tick(dt: number): void {
      if (leavingCrew.records.size) observedAircraft = getObserved();
      frame.routingBudget = FRAME_ITERATIONS - (searches.isPending() ? RESERVED_ITERATIONS : 0);
      const usedIterations = leavingCrew.update(dt, frame);
      const remainingIterations = Math.min(RESERVED_ITERATIONS, FRAME_ITERATIONS - usedIterations);
      for (let frames = framesIn(dt); frames > 0; frames--) searches.step(remainingIterations);
    },
    dispose(): void {
      if (disposed) return;
      disposed = true;
      leavingCrew.dispose();
      root.removeFromParent();
      for (const { fade } of members) fade.dispose();
      removeMesh(towBar);
      removeMesh(estimatedPavement);
      searches.clear();
    },
  };
}
