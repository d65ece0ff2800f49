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
import {
  type Clock,
  createRoundRobin,
  type MoveTest,
  type PathSearch,
  type SearchStatus,
} from '../../ground/routing/search';
import { createSteeringSearch } from '../../ground/routing/steering-search';
import { copyGroundPose } from '../../ground/vehicles/motion';
import { type CrewKind, MARGIN_M, type StandTest } from './crew-ground';
import { type CrewMember, isNear } from './crew-members';
import type { RunwayPath } from './runway-paths';
import { isSameSize, planSimulationDispatch } from './timeline';

type Search = { status: SearchStatus; step(iterations: number): unknown };
/** Search for the paths by which the crew leaves after a pushback. `plan` is null until all of them have been found. */
type PushbackCrewExitSearch = {
  path: RunwayPath;
  profile: AircraftProfile;
  routing: DispatchRouting;
  plan: GroundDispatchPlan | null;
};

/** How far a person or vehicle of the crew extends from its reference point, metres. */
const EXTENT_M = { marshal: 0.4, baggage: 12, fuel: 5, tug: 2.5 } satisfies Record<CrewKind, number>;
/** How far beyond the wing tips the tug may drive when it leaves, metres. Farther out are passenger bridges. */
const TUG_LANE_M = 14;

/** Returns how far a point lies to the left or right of an aircraft's axis, metres. */
const distanceFromAxis = ([x, z]: PlanPoint, { point: aircraft, yaw }: GroundPose): number =>
  Math.abs((x - aircraft[0]) * Math.sin(yaw) + (z - aircraft[1]) * Math.cos(yaw));

/**
 * Searches the paths by which the ground crew leaves. A crew member appears only when its own path is known. After a
 * pushback, the crew leaves from another place, so the paths for that are searched separately.
 */
export function createCrewSearches(canStand: StandTest, clock: Clock | undefined) {
  const pendingSearches = new Set<Search>();
  const nextInTurn = createRoundRobin<Search>(() => true);
  const pushbackCrewExitSearches: PushbackCrewExitSearch[] = [];

  function cancelExitSearch(member: CrewMember): void {
    if (member.exitSearch) pendingSearches.delete(member.exitSearch.search);
    member.exitSearch = null;
  }

  /**
   * Returns the search for the path by which a crew member leaves its work position beside the aircraft. Starts a new
   * search if the member has none for these poses.
   */
  function ensureMemberExitSearch(
    member: CrewMember,
    workPose: GroundPose,
    aircraft: GroundPose,
    profile: AircraftProfile,
  ): PathSearch {
    const { exitSearch } = member;
    // Nearly equal poses are accepted, because those of a waiting flight vary slightly from frame to frame.
    const isExitValid =
      exitSearch !== null &&
      isNear(exitSearch.from, workPose) &&
      isNear(exitSearch.aircraft, aircraft) &&
      isSameSize(exitSearch.profile, profile);
    if (isExitValid) return exitSearch.search;
    cancelExitSearch(member);
    return startMemberExitSearch(member, workPose, aircraft, profile);
  }

  function startMemberExitSearch(
    member: CrewMember,
    workPose: GroundPose,
    aircraft: GroundPose,
    profile: AircraftProfile,
  ): PathSearch {
    const { kind, isPerson } = member;
    const from = copyGroundPose(workPose);
    const aircraftPose = copyGroundPose(aircraft);
    const clearance = (point: PlanPoint) => distanceToAircraft(point, aircraftPose, profile) - EXTENT_M[kind];
    const canMove: MoveTest = (point, yaw) => canStand(point, yaw, kind, MARGIN_M);
    const canTurnInReverse = kind !== 'baggage'; // the carts of a baggage train would jackknife
    const search = isPerson
      ? createEscapeSearch({ point: from.point, clearance, canMove, clock })
      : createSteeringSearch({ ...from, clearance, canMove, clock, reverseTurns: canTurnInReverse });
    member.exitSearch = { search, from, aircraft: aircraftPose, profile };
    pendingSearches.add(search);
    return search;
  }

  /**
   * Returns a function that checks whether a member of the pushback crew may be at a point while the crew leaves. The
   * tug must stay in a lane along the aircraft's axis.
   */
  function createLeavingCrewMoveTest(aircraft: GroundPose, { span }: AircraftProfile) {
    const maxTugDistanceFromAxisM = span / 2 + TUG_LANE_M;
    return (point: PlanPoint, yaw: number, role: string): boolean => {
      if (role !== 'tug') return canStand(point, yaw, 'marshal', MARGIN_M); // the marshaller and a wing walker
      const isInLane = distanceFromAxis(point, aircraft) < maxTugDistanceFromAxisM;
      return isInLane && canStand(point, yaw, 'tug', MARGIN_M);
    };
  }

  /** Starts to search the paths by which tug, marshaller and wing walker leave the aircraft after its pushback. */
  function startPushbackCrewExitSearch(path: RunwayPath, profile: AircraftProfile): PushbackCrewExitSearch {
    const planWithoutObstacles = planSimulationDispatch(path, profile);
    const { origin: pushedAircraft } = planWithoutObstacles;
    const { tug, marshal, wing: wingWalker } = sampleGroundDispatch(planWithoutObstacles, 0).actors;
    const routing = createDispatchRouting({
      starts: { tug: copyGroundPose(tug!), marshal: copyGroundPose(marshal!), wing: copyGroundPose(wingWalker!) },
      reference: pushedAircraft,
      profile,
      pointBesideLane: path.parking, // the stand is empty now, and lies beside the taxiway
      canMove: createLeavingCrewMoveTest(pushedAircraft, profile),
      clock,
    });
    const search: PushbackCrewExitSearch = { path, profile, routing, plan: null };
    pushbackCrewExitSearches.push(search);
    pendingSearches.add(routing);
    return search;
  }

  function ensurePushbackCrewExitSearch(path: RunwayPath, profile: AircraftProfile): PushbackCrewExitSearch {
    for (const search of pushbackCrewExitSearches)
      if (search.path === path && isSameSize(search.profile, profile)) return search;
    return startPushbackCrewExitSearch(path, profile);
  }

  /**
   * Returns the plan by which the crew of a pushback leaves. Null until its paths are found, and if there are none. The
   * first call starts to search them.
   */
  function departureDispatch(path: RunwayPath, profile: AircraftProfile): GroundDispatchPlan | null {
    const search = ensurePushbackCrewExitSearch(path, profile);
    const { routing } = search;
    if (routing.status === 'ready') search.plan ??= planSimulationDispatch(path, profile, routing.routes);
    return search.plan;
  }

  return {
    ensureMemberExitSearch,
    cancelExitSearch,
    departureDispatch,
    dispatchStatus: () =>
      pushbackCrewExitSearches.map(({ path, profile, routing: { status, progress } }) => ({
        key: [path.ref, profile.length, profile.span].join('|'),
        status,
        progress,
      })),
    isPending: () => pendingSearches.size > 0,
    /** Advances one pending search, a different one in each call. */
    step(iterations: number): void {
      const search = iterations > 0 && nextInTurn(pendingSearches);
      if (!search) return;
      search.step(iterations);
      if (search.status !== 'pending') pendingSearches.delete(search);
    },
    clear(): void {
      pendingSearches.clear();
      pushbackCrewExitSearches.length = 0;
    },
  };
}
