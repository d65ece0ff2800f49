import {
  type GroundDispatchPlan,
  type GroundPose,
  sampleGroundDispatch,
} from '../../aircraft/motion/ground/pushback-crew';
import type { AircraftProfile } from '../../aircraft/types/profiles';
import type { PlanPoint } from '../../core/plan';
import { distanceToAircraft } from '../../ground/routing/aircraft-clearance';
import { createDispatchRouting, type DispatchRouting } from '../../ground/routing/dispatch-routing';
import { createEscapeSearch } from '../../ground/routing/escape-search';
import { type Clock, createRoundRobin, type MoveTest, type SearchStatus } from '../../ground/routing/search';
import { createSteeringSearch } from '../../ground/routing/steering-search';
import { copyGroundPose } from '../../ground/vehicles/motion';
import { type CrewKind, MARGIN_M, type StandTest } from './crew-ground';
import { type CrewMember, isNear } from './crew-members';
import type { RunwayPath } from './runway-paths';
import { isSameSize, planSimulationDispatch } from './timeline';

type Search = { status: SearchStatus; step(iterations: number): unknown };
type Dispatch = {
  path: RunwayPath;
  profile: AircraftProfile;
  routing: DispatchRouting;
  plan: GroundDispatchPlan | null;
};

/** Distance from the reference point of a member to its farthest end. */
const EXTENT_M = { marshal: 0.4, baggage: 12, fuel: 5, tug: 2.5 } satisfies Record<CrewKind, number>;
/** How far beyond the wing tips the tug may drive when it leaves, metres. Farther out are passenger bridges. */
const TUG_LANE_M = 14;

/**
 * Searches the paths by which the ground crew leaves: for each member before it appears, and for the crew of a
 * pushback.
 */
export function createCrewSearches(canStand: StandTest, clock: Clock | undefined) {
  const pending = new Set<Search>();
  const nextInTurn = createRoundRobin<Search>(() => true);
  const dispatches: Dispatch[] = [];

  function dropExit(member: CrewMember): void {
    if (member.exit) pending.delete(member.exit.search);
    member.exit = null;
  }

  /** Whether an exit path from `target` is known. If not, starts to search it. */
  function crewExitReady(
    member: CrewMember,
    target: GroundPose,
    aircraft: GroundPose,
    profile: AircraftProfile,
  ): boolean {
    const { exit: lastExit } = member;
    // Nearly equal poses are accepted, because those of a waiting flight vary slightly from frame to frame.
    const isLastExitValid =
      lastExit !== null &&
      isNear(lastExit.from, target) &&
      isNear(lastExit.aircraft, aircraft) &&
      isSameSize(lastExit.profile, profile);
    if (isLastExitValid) return lastExit.search.status === 'ready';
    dropExit(member);
    startExitSearch(member, target, aircraft, profile);
    return false;
  }

  function startExitSearch(
    member: CrewMember,
    target: GroundPose,
    aircraft: GroundPose,
    profile: AircraftProfile,
  ): void {
    const { kind, isPerson } = member;
    const [from, aircraftPose] = [copyGroundPose(target), copyGroundPose(aircraft)];
    const clearance = (point: PlanPoint) => distanceToAircraft(point, aircraftPose, profile) - EXTENT_M[kind];
    const canMove: MoveTest = (point, yaw) => canStand(point, yaw, kind, MARGIN_M);
    // A baggage train must not turn in reverse, because its carts would jackknife.
    const search = isPerson
      ? createEscapeSearch({ point: from.point, clearance, canMove, clock })
      : createSteeringSearch({ ...from, clearance, canMove, clock, reverseTurns: kind !== 'baggage' });
    member.exit = { search, from, aircraft: aircraftPose, profile };
    pending.add(search);
  }

  /** Searches the paths by which tug, marshaller and wing walker leave the aircraft after its pushback. */
  function searchPushbackCrewExits(path: RunwayPath, profile: AircraftProfile): void {
    const plan = planSimulationDispatch(path, profile);
    const { origin: pushedAircraft } = plan;
    const [aircraftX, aircraftZ] = pushedAircraft.point;
    const [yawSin, yawCos] = [Math.sin(pushedAircraft.yaw), Math.cos(pushedAircraft.yaw)];
    const maxAsideM = profile.span / 2 + TUG_LANE_M;
    const isNearAircraftAxis = (point: PlanPoint) =>
      Math.abs((point[0] - aircraftX) * yawSin + (point[1] - aircraftZ) * yawCos) < maxAsideM;

    const { tug, marshal, wing } = sampleGroundDispatch(plan, 0).actors;
    const routing = createDispatchRouting({
      starts: { tug: copyGroundPose(tug!), marshal: copyGroundPose(marshal!), wing: copyGroundPose(wing!) },
      reference: pushedAircraft,
      profile,
      pointBesideLane: path.parking, // the stand is empty now, and lies beside the taxiway
      canMove: (point, yaw, role) =>
        role === 'tug'
          ? isNearAircraftAxis(point) && canStand(point, yaw, role, MARGIN_M)
          : canStand(point, yaw, 'marshal', MARGIN_M),
      clock,
    });
    dispatches.push({ path, profile, routing, plan: null });
    pending.add(routing);
  }

  /** Returns the plan by which the crew of a pushback leaves. Null until its paths are found, and if there are none. */
  function departureDispatch(path: RunwayPath, profile: AircraftProfile): GroundDispatchPlan | null {
    for (const dispatch of dispatches) {
      if (dispatch.path !== path || !isSameSize(dispatch.profile, profile)) continue;
      if (dispatch.routing.status === 'ready')
        dispatch.plan ??= planSimulationDispatch(path, profile, dispatch.routing.routes);
      return dispatch.plan;
    }
    searchPushbackCrewExits(path, profile);
    return null;
  }

  return {
    crewExitReady,
    /** Starts to search an exit path from `target`, unless it is known already. */
    prepareExit(member: CrewMember, target: GroundPose, aircraft: GroundPose, profile: AircraftProfile): void {
      crewExitReady(member, target, aircraft, profile);
    },
    dropExit,
    departureDispatch,
    dispatchStatus: () =>
      dispatches.map(({ path, profile, routing: { status, progress } }) => ({
        key: [path.ref, profile.length, profile.span].join('|'),
        status,
        progress,
      })),
    isPending: () => pending.size > 0,
    /** Advances one pending search, a different one in each call. */
    step(iterations: number): void {
      const search = iterations > 0 && nextInTurn(pending);
      if (!search) return;
      search.step(iterations);
      if (search.status !== 'pending') pending.delete(search);
    },
    clear(): void {
      pending.clear();
      dispatches.length = 0;
    },
  };
}
