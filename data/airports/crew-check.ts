import { Object3D } from 'three';
import type { GroundPose } from '../../app/src/aircraft/motion/ground/pushback-crew';
import { type AircraftProfile, aircraftProfileFor } from '../../app/src/aircraft/types/profiles';
import type { PlanPoint } from '../../app/src/core/plan';
import { createDispatchRouting, type DispatchRole } from '../../app/src/ground/routing/dispatch-routing';
import { createPavementMap } from '../../app/src/ground/routing/pavement-map';
import { createPlacementTest, STRICT } from '../../app/src/ground/services/placement-rules';
import { serviceSpotsOf, TOW_BAR_M } from '../../app/src/ground/services/service-spots';
import { applyGroundPose, lerpGroundPose, offsetPose, yawTowards } from '../../app/src/ground/vehicles/motion';
import type { AirportSceneData } from '../../app/src/scene/contracts/scene-data';
import { memoize } from '../lib/once';
import type { OccupiedStand } from './gate-check';
import { NOSE_WHEEL_SHARE } from './gate-geometry';

const SMALLEST_TYPE = { RCTP: 'A320', others: 'AT76' };
// The ground is checked for pavement at these points between the aircraft and a crew member, as shares of the way.
const WALK_SAMPLES = Array.from({ length: 20 }, (_, step) => step / 20);
const EXIT_SEARCH_ITERATIONS = 1000; // the search for the crew's way out runs in portions of this size

/**
 * Returns a function that checks pushbacks from a stand in both directions, with the smallest and the largest aircraft
 * that use it. Before and after the push, the tug, the marshaller and the wing walker must have positions on pavement.
 * After it, they must also be able to leave. The function returns descriptions of all faults. It is slow but caches its
 * results, so share it between several calls of `checkGates`. Returns null if the airport's scene has no ground crews.
 */
export function createCrewCheck(data: AirportSceneData): ((stand: OccupiedStand) => string[]) | null {
  if (!data.capabilities.ready.includes('ground')) return null;
  const aircraft = new Object3D();
  const pavement = createPavementMap(data);
  const canPlace = createPlacementTest({
    pavement,
    bridgeSupports: [],
    aircraft: [{ object: aircraft }],
    actors: [],
    isPresent: () => false,
    getLeavingActors: () => new Set(),
  });
  const isPaved = (point: PlanPoint) => pavement.point(point);
  /** Whether the tug or a crew member has room at a pose, on pavement and clear of the aircraft. */
  function hasRoom(role: DispatchRole, { point, yaw }: GroundPose): boolean {
    const model = null; // the test takes the size from the role
    return canPlace(point, yaw, role, model, aircraft, STRICT);
  }

  /** Moves the aircraft that the tug and the crew must keep clear of. */
  function placeAircraft(pose: GroundPose, profile: AircraftProfile): void {
    applyGroundPose(aircraft, pose);
    aircraft.userData.profile = profile;
  }

  /** Returns the first position beside the placed aircraft that is free and paved, for the tug and each crew member. */
  function findCrewPositions(aircraftPose: GroundPose, profile: AircraftProfile): CrewPositions {
    const spots = serviceSpotsOf(profile);
    // Crew members walk beside the moving aircraft, so the ground between it and their positions must be paved, too.
    const isPavedFromAircraftTo = (position: GroundPose) =>
      WALK_SAMPLES.every((share) => isPaved(lerpGroundPose(aircraftPose, position, share).point));
    const findFreePosition = (role: DispatchRole, offsets: readonly (readonly [ahead: number, right: number])[]) =>
      offsets
        .map(([ahead, right]) => offsetPose(aircraftPose, ahead, right))
        .find((position) => hasRoom(role, position) && isPavedFromAircraftTo(position));
    return {
      tug: findFreePosition('tug', [[spots.noseGearAheadM + TOW_BAR_M, 0]]),
      marshal: findFreePosition('marshal', spots.marshal),
      wing: findFreePosition('wing', spots.wing),
    };
  }

  /** Describes the first position of the tug or the crew beside the parked aircraft that is blocked, if any. */
  function findFaultBeforePushback(parkedPose: GroundPose, profile: AircraftProfile): string | undefined {
    placeAircraft(parkedPose, profile);
    return findMissingPosition(findCrewPositions(parkedPose, profile));
  }

  /** Describes the first position of the tug or the crew after the pushback that is blocked or has no way out. */
  function findFaultAfterPushback(
    pushedBackPose: GroundPose,
    profile: AircraftProfile,
    parkedPose: GroundPose,
  ): string | undefined {
    placeAircraft(pushedBackPose, profile);
    const positions = findCrewPositions(pushedBackPose, profile);
    const { tug, marshal, wing } = positions;
    if (!tug || !marshal || !wing) return findMissingPosition(positions);
    const exitSearch = createDispatchRouting({
      starts: { tug, marshal, wing },
      reference: pushedBackPose, // the aircraft that the crew leaves
      profile,
      pointBesideLane: parkedPose.point, // the crew leaves the taxiway on the side of the stand
      canMove: (point, yaw, role) => hasRoom(role, { point: point as GroundPose['point'], yaw }),
      clock: () => 0, // so that `step` has no time limit
    });
    while (exitSearch.status === 'pending') exitSearch.step(EXIT_SEARCH_ITERATIONS);
    return exitSearch.failed ? `no way out for the ${exitSearch.progress.kind}` : undefined;
  }

  /**
   * Returns the aircraft's possible poses after a pushback: on the taxiway, at the end of each curved lead-in line. The
   * nose points towards the curve.
   */
  function findPosesAfterPushback(stop: PlanPoint): GroundPose[] {
    // Each stand has a straight line, and curved ones from there into the taxiway, in one or both directions.
    const { stands: leadInLines } = data;
    const straightLine = leadInLines.find(({ points }) => String(points[0]) === String(stop));
    const curvedLines = leadInLines.filter((line) => line !== straightLine && line.ref === straightLine?.ref);
    return curvedLines.map(({ points }) => {
      const [beforeTaxiway, onTaxiway] = points.slice(-2);
      return { point: onTaxiway, yaw: yawTowards(onTaxiway, beforeTaxiway) };
    });
  }

  /** Returns the smallest and the largest type that use a stand. Both can be the same. */
  function typesToCheck(largestType: string): string[] {
    const smallestType = data.meta.icao === 'RCTP' ? SMALLEST_TYPE.RCTP : SMALLEST_TYPE.others;
    const fits = aircraftProfileFor(smallestType).span <= aircraftProfileFor(largestType).span;
    return fits && smallestType !== largestType ? [smallestType, largestType] : [largestType];
  }

  function checkStand({ gate, stop, heading, largest: largestType }: OccupiedStand): string[] {
    const faults: string[] = [];
    for (const type of typesToCheck(largestType)) {
      const profile = aircraftProfileFor(type);
      const noseWheelPose = { point: stop, yaw: yawTowards([0, 0], heading) };
      const parkedPose = offsetPose(noseWheelPose, -NOSE_WHEEL_SHARE * profile.length);
      const faultBefore = findFaultBeforePushback(parkedPose, profile);
      if (faultBefore) faults.push(`${gate.ref}: ${faultBefore} before the push (${type})`);
      for (const pushedBackPose of findPosesAfterPushback(stop)) {
        const faultAfter = findFaultAfterPushback(pushedBackPose, profile, parkedPose);
        if (faultAfter) faults.push(`${gate.ref}: ${faultAfter} after the push (${type})`);
      }
    }
    return faults;
  }

  return memoize(checkStand, ({ gate, largest }) => `${gate.id} ${largest}`);
}

type CrewPositions = Record<'tug' | 'marshal' | 'wing', GroundPose | undefined>;

function findMissingPosition({ tug, marshal, wing }: CrewPositions): string | undefined {
  if (!tug) return 'no place for the tug';
  if (!marshal) return 'no place for the marshal';
  return wing ? undefined : 'no place for the wing walker';
}
