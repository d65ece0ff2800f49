import { Group, type Object3D } from 'three';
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
import { type CrewGroundOptions, type CrewKind, createCrewGroundInSlices, MARGIN_M } from './crew-ground';
import {
  buildCrewProps,
  type CrewMember,
  createCrewMember,
  ESTIMATED,
  placeMember,
  setNightGlow,
  walkMember,
} from './crew-members';
import { createCrewSearches } from './crew-searches';
import { CREW_KEYS, type CrewKey, createCrewTargets, crewTargets, ENTRANCES, type Entrance } from './crew-targets';
import type { RunwayPath } from './runway-paths';
import { createSimulationState, PHASE, type SimulationState } from './simulation-state';
import { PUSHBACK_CREW, tugDistanceOf } from './timeline';

type SimulationCrewOptions = CrewGroundOptions & {
  getObserved?(): readonly ObservationPosition[];
  /** Limits the time that searches take in a frame. */
  clock?: Clock;
  groundLook?: GroundLook | undefined;
};

export type SimulationCrew = BuildResult<typeof createSimulationCrewInSlices>;

/** Those who leave keep this far from a real aircraft that is no higher. */
const REAL_AIRCRAFT = { apartM: 45, heightM: 100 };
/** Of a frame's iterations, what those who leave must let the crew's own searches have. */
const OWN_ITERATIONS = 8;
const HITCH_M = 2.2;

/** Whether an observed aircraft is within a distance of a place, and less than a height above or below it. */
export function isObservedNear(
  observed: readonly ObservationPosition[],
  x: number,
  y: number,
  z: number,
  { apartM, heightM }: typeof REAL_AIRCRAFT,
): boolean {
  for (const { position } of observed) {
    if (position && Math.abs(position[1] - y) < heightM && Math.hypot(position[0] - x, position[2] - z) <= apartM)
      return true;
  }
  return false;
}

/** Tug, fuel truck, baggage train, marshal and wing walkers of the simulated flight. Nobody comes without a way out. */
export function* createSimulationCrewInSlices(group: Object3D, options: SimulationCrewOptions) {
  const { getObserved = () => [], clock, groundLook } = options;
  const root = Object.assign(new Group(), { name: 'Taichung simulated ground crew and vehicles', visible: false });
  Object.assign(root.userData, ESTIMATED);
  const members: CrewMember[] = [];
  for (const key of CREW_KEYS) yield members.push(createCrewMember(key));
  const [tug] = members;
  group.add(root.add(...members.map(({ object }) => object)));
  const props = buildCrewProps(root, group, groundLook);
  const canStand = yield* createCrewGroundInSlices(options);
  const searches = createCrewSearches(canStand, clock);
  /** As of this frame: a search asks thousands of times. */
  let observed: readonly ObservationPosition[] = [];

  /** Whoever is too near already, because an aircraft has parked there, may go away from it. */
  function comesNear({ position: from }: Object3D, [x, z]: PlanPoint): boolean {
    for (const { position } of observed) {
      if (!position || position[1] >= REAL_AIRCRAFT.heightM) continue;
      const apart = Math.hypot(position[0] - x, position[2] - z);
      const now = Math.hypot(position[0] - from.x, position[2] - from.z);
      if (apart <= REAL_AIRCRAFT.apartM && apart < now) return true;
    }
    return false;
  }

  const retirement = createWithdrawalManager(group, {
    clock,
    reroute: true,
    getObstacleVersion: () => observed.map(({ row, position }) => `${row.id}:${position?.map(Math.round)}`).join('|'),
    canMove: (point: PlanPoint, yaw, { kind, object }, strict) =>
      canStand(point, yaw, kind as CrewKind, strict ? MARGIN_M : 0) && !comesNear(object, point),
  });

  const targets = createCrewTargets();
  const later = createSimulationState();
  const laterTargets = createCrewTargets();
  const towed: TowPose = { ...createGroundPose(), anchor: [0, 0], heading: 0 };
  const towedNext: TowPose = { ...createGroundPose(), anchor: [0, 0], heading: 0 };
  const frame = { enabled: true, routingBudget: FRAME_ITERATIONS };
  /** A new record for each flight: those who are still leaving keep the last pose of their own aircraft. */
  let served: { pose: GroundPose; profile: AircraftProfile } | null = null;
  let isTowing = false;
  let glows = false;
  let disposed = false;

  /** Back along its trail to where it came into view, and on from there as it was proven then. */
  function wayOut({ key, object, trail, exit }: CrewMember): GroundPose[] | null {
    // Who has cleared the taxiway goes on from there: the trail would lead back before the aircraft's wheels.
    const { actor } = targets[key];
    if (actor?.retiring && actor.exitRoute) return actor.exitRoute as GroundPose[];
    const path = exit?.search.path;
    return path
      ? [groundPoseOf(object), ...trail.slice(0, Math.max(1, trail.length - 1)).reverse(), ...path.slice(1)]
      : null;
  }

  function withdraw(member: CrewMember): void {
    const { object, person, kind } = member;
    member.walkedAt = Number.NaN;
    if (!member.active) return;
    resetBaggageTrain(object); // it has gone only straight
    const onComplete = () => {
      object.visible = false;
      root.add(object);
    };
    const leaving =
      served &&
      retirement.retire(object, served.pose, served.profile, {
        person,
        kind,
        route: wayOut(member),
        reuseSource: true,
        onComplete,
      });
    if (!leaving) object.visible = false;
    member.active = false;
    member.trail = [];
  }

  /** On its bar the tug swings behind the nose like a trailer. */
  function tugPose(profile: AircraftProfile, into: TowPose): GroundPose {
    if (!targets.coupled) return targets.tug;
    const { point, yaw } = targets.nose;
    const { tugFacingOffset } = PUSHBACK_CREW;
    const distance = tugDistanceOf(profile);
    return targets.tug.actor ?? followTowPose(isTowing ? towed : null, point, yaw, distance, tugFacingOffset, into);
  }

  const mayStand = ({ kind, person, active }: CrewMember, { point, yaw }: GroundPose) =>
    canStand(point, yaw, kind, person ? 0 : MARGIN_M, !active);

  /** While a departure waits there is time to find the ways out of those to come, so that it need not stop for them. */
  function searchAhead(state: SimulationState, profile: AircraftProfile, path: RunwayPath, entrance: Entrance): void {
    Object.assign(later, state, entrance);
    crewTargets(later, profile, path, laterTargets);
    for (const member of members) {
      const target = laterTargets[member.key];
      if (target.wanted && !member.active) searches.crewExitReady(member, target, laterTargets.aircraft, profile);
    }
  }

  function updateMember(member: CrewMember, profile: AircraftProfile, time: number): void {
    const target = targets[member.key];
    if (retirement.isRetiring(member.object)) return;
    if (!target.wanted) return void withdraw(member);
    const pose = member === tug ? tugPose(profile, towed) : target;
    if (!mayStand(member, pose)) return void withdraw(member);
    if (!member.active) {
      if (!searches.crewExitReady(member, pose, targets.aircraft, profile)) return;
      retirement.resume(member.object);
      resetBaggageTrain(member.object);
    }
    placeMember(member, pose);
    if (member.person) walkMember(member, target, time);
  }

  function update(
    state: SimulationState,
    profile: AircraftProfile,
    path: RunwayPath,
    time: number,
    night = false,
    lit = true,
  ): void {
    frame.enabled = lit;
    flashServiceBeacons(root, time, frame);
    if (disposed) return;
    served ??= { pose: createGroundPose(), profile };
    served.profile = profile;
    setGroundPose(served.pose, state.position[0], state.position[2], state.yaw);
    crewTargets(state, profile, path, targets);
    root.visible = true;
    for (const member of members) {
      if (night !== glows) setNightGlow(member, night);
      updateMember(member, profile, time);
    }
    if (state.phase === PHASE.waiting) searchAhead(state, profile, path, ENTRANCES.turnaround);
    if (state.phase === PHASE.waiting || state.service === 'turnaround')
      searchAhead(state, profile, path, ENTRANCES.tug);
    glows = night;
    isTowing = props.tow.visible = targets.coupled && tug.active;
    if (isTowing) placeTowBar(props.tow, targets.nose.point, tug.object, HITCH_M);
  }

  /** Whether a departure may go on to this state. */
  function canAdvance(state: SimulationState, profile: AircraftProfile, path: RunwayPath): boolean {
    crewTargets(state, profile, path, targets);
    if (state.groundDispatch) {
      for (const { key, kind } of members) {
        const { wanted, point, yaw } = targets[key];
        if (wanted && !canStand(point, yaw, kind, MARGIN_M)) return false;
      }
      return true;
    }
    if (!targets.tug.wanted) return true;
    if (retirement.isRetiring(tug.object)) return false;
    const pose = tugPose(profile, towedNext);
    return mayStand(tug, pose) && (tug.active || searches.crewExitReady(tug, pose, targets.aircraft, profile));
  }

  function reset(): void {
    for (const member of members) {
      withdraw(member);
      searches.dropExit(member);
    }
    served = null;
    isTowing = root.visible = false;
  }

  return {
    root,
    objects: Object.fromEntries(members.map(({ key, object }) => [key, object])) as Record<CrewKey, Object3D>,
    tow: props.tow,
    retirement,
    update,
    reset,
    canAdvance,
    departureDispatch: searches.departureDispatch,
    dispatchStatus: searches.dispatchStatus,
    /** Nobody is still on the way out. */
    get ready(): boolean {
      return retirement.records.size === 0;
    },
    /** The searches and withdrawals of one frame, also while nothing is shown. */
    tick(dt: number): void {
      if (retirement.records.size) observed = getObserved();
      frame.routingBudget = FRAME_ITERATIONS - (searches.isPending() ? OWN_ITERATIONS : 0);
      const budget = Math.min(OWN_ITERATIONS, FRAME_ITERATIONS - retirement.update(dt, frame));
      for (let frames = framesIn(dt); frames > 0; frames--) searches.step(budget);
    },
    dispose(): void {
      if (disposed) return;
      disposed = true;
      retirement.dispose();
      root.removeFromParent();
      for (const { fade } of members) fade.dispose();
      props.dispose();
      searches.clear();
    },
  };
}
