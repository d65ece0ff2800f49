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
import type { ParkedGate } from './gate-check';

const NOSE_WHEEL = 0.34; // distance of the nose wheel ahead of the middle, as a share of the aircraft's length
const SMALLEST_TYPE = { RCTP: 'A320', others: 'AT76' };
// Points between the aircraft and a crew member's position, as shares of that distance.
const WALK_SAMPLES = Array.from({ length: 20 }, (_, step) => step / 20);
const MAX_ITERATIONS = 1000; // of the search for a way out, in each call of `step`

/**
 * Returns a function that checks pushbacks from a stand in both directions, with the smallest and the largest aircraft
 * that use it. Before and after the push, the tug, the marshaller and the wing walker must have positions on pavement.
 * After it, they must also be able to leave. The function returns descriptions of all faults.
 */
export function createCrewCheck(data: AirportSceneData): (parked: ParkedGate) => string[] {
  const aircraft = new Object3D();
  const pavement = createPavementMap(data);
  const canPlace = createPlacementTest({
    pavement,
    bridgeSupports: [],
    aircraft: [{ object: aircraft }],
    actors: [],
    isOnApron: () => false,
    getLeavingActors: () => new Set(),
  });
  const isPaved = (point: PlanPoint) => pavement.point(point);
  const canStand = ({ point, yaw }: GroundPose, role: DispatchRole) =>
    canPlace(point, yaw, role, null, aircraft, STRICT);

  /** Moves the aircraft that the tug and the crew must keep clear of. */
  function placeAircraft(pose: GroundPose, profile: AircraftProfile): void {
    applyGroundPose(aircraft, pose);
    aircraft.userData.profile = profile;
  }

  /** Returns the first position beside the placed aircraft that is free and paved, for the tug and each crew member. */
  function findCrewPositions(pose: GroundPose, profile: AircraftProfile): CrewPositions {
    const spots = serviceSpotsOf(profile);
    // Crew members walk beside the moving aircraft, so the ground between it and their positions must be paved, too.
    const isWayPaved = (position: GroundPose) =>
      WALK_SAMPLES.every((share) => isPaved(lerpGroundPose(pose, position, share).point));
    const findFirst = (role: DispatchRole, offsets: readonly (readonly [ahead: number, right: number])[]) =>
      offsets
        .map(([ahead, right]) => offsetPose(pose, ahead, right))
        .find((position) => canStand(position, role) && isWayPaved(position));
    return {
      tug: findFirst('tug', [[spots.noseGearAheadM + TOW_BAR_M, 0]]),
      marshal: findFirst('marshal', spots.marshal),
      wing: findFirst('wing', spots.wing),
    };
  }

  function findCrewFaultBeforePushback(parked: GroundPose, profile: AircraftProfile): string | undefined {
    placeAircraft(parked, profile);
    return findMissingPosition(findCrewPositions(parked, profile));
  }

  /** After the pushback, the tug and the crew must also be able to leave. */
  function findCrewFaultAfterPushback(
    pushed: GroundPose,
    profile: AircraftProfile,
    parked: GroundPose,
  ): string | undefined {
    placeAircraft(pushed, profile);
    const positions = findCrewPositions(pushed, profile);
    const { tug, marshal, wing } = positions;
    if (!tug || !marshal || !wing) return findMissingPosition(positions);
    const exitSearch = createDispatchRouting({
      starts: { tug, marshal, wing },
      reference: pushed, // the aircraft that the crew leaves
      profile,
      pointBesideLane: parked.point, // the crew leaves the taxiway on the side of the stand
      canMove: (point, yaw, role) => canStand({ point: point as GroundPose['point'], yaw }, role),
      clock: () => 0, // so that `step` has no time limit
    });
    while (exitSearch.status === 'pending') exitSearch.step(MAX_ITERATIONS);
    return exitSearch.failed ? `no way out for the ${exitSearch.progress.kind}` : undefined;
  }

  /**
   * Returns where pushbacks end: where a bend of the lead-in lines joins the taxiway, with the nose towards the bend.
   */
  function findPushbackEnds(stop: PlanPoint): GroundPose[] {
    const leadInLines = data.stands; // for each stand a straight line, and bends from there to the taxiway
    const straightLine = leadInLines.find(({ points }) => String(points[0]) === String(stop));
    const bends = leadInLines.filter((line) => line !== straightLine && line.ref === straightLine?.ref);
    return bends.map(({ points }) => {
      const [beforeTaxiway, onTaxiway] = points.slice(-2);
      return { point: onTaxiway, yaw: yawTowards(onTaxiway, beforeTaxiway) };
    });
  }

  /** Returns the smallest and the largest type that use a stand. Both can be the same. */
  function typesToCheck(largest: string): string[] {
    const smallest = data.meta.icao === 'RCTP' ? SMALLEST_TYPE.RCTP : SMALLEST_TYPE.others;
    const fits = aircraftProfileFor(smallest).span <= aircraftProfileFor(largest).span;
    return fits && smallest !== largest ? [smallest, largest] : [largest];
  }

  function checkStand({ gate, stop, heading, largest }: ParkedGate): string[] {
    const faults: string[] = [];
    for (const type of typesToCheck(largest)) {
      const profile = aircraftProfileFor(type);
      const parked = offsetPose({ point: stop, yaw: yawTowards([0, 0], heading) }, -NOSE_WHEEL * profile.length);
      const faultBefore = findCrewFaultBeforePushback(parked, profile);
      if (faultBefore) faults.push(`${gate.ref}: ${faultBefore} before the push (${type})`);
      for (const pushed of findPushbackEnds(stop)) {
        const faultAfter = findCrewFaultAfterPushback(pushed, profile, parked);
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
