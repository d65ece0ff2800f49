import { Object3D } from 'three';
import type { GroundPose } from '../../app/src/aircraft/motion/ground/pushback-crew';
import { type AircraftProfile, aircraftProfileFor } from '../../app/src/aircraft/types/profiles';
import { createDispatchRouting, type DispatchRole } from '../../app/src/ground/routing/dispatch-routing';
import { createPavementMap } from '../../app/src/ground/routing/pavement-map';
import { createPlacementTest, STRICT } from '../../app/src/ground/services/placement-rules';
import { serviceSpotsOf, TOW_BAR_M } from '../../app/src/ground/services/service-spots';
import { applyGroundPose, lerpGroundPose, offsetPose, yawTowards } from '../../app/src/ground/vehicles/motion';
import type { AirportSceneData } from '../../app/src/scene/contracts/scene-data';
import type { ParkedGate } from './gate-check';

const NOSE_WHEEL = 0.34; // distance of the nose wheel ahead of the middle, as a share of the aircraft's length
const SMALLEST_TYPE = { RCTP: 'A320', others: 'AT76' };
const SHARES = Array.from({ length: 20 }, (_, step) => step / 20);
const MAX_ITERATIONS = 1000; // enough for the whole search

/**
 * Returns a function that checks pushbacks from a stand with its smallest and its largest aircraft. Before and after
 * the push, to either side, the tug, the marshaller and the wing walker must have positions on pavement, and a way out
 * from there. It returns descriptions of all faults.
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
  const canStand = ({ point, yaw }: GroundPose, role: DispatchRole) =>
    canPlace(point, yaw, role, null, aircraft, STRICT);

  function findCrewPositions(pose: GroundPose, profile: AircraftProfile) {
    applyGroundPose(aircraft, pose);
    aircraft.userData.profile = profile;
    const spots = serviceSpotsOf(profile);
    // The crew walks beside the moving aircraft, so everything between the two positions must be paved.
    const canWalkTo = (position: GroundPose) =>
      SHARES.every((share) => pavement.point(lerpGroundPose(pose, position, share).point));
    const findFirst = (role: DispatchRole, offsets: readonly (readonly [number, number])[]) =>
      offsets
        .map(([ahead, right]) => offsetPose(pose, ahead, right))
        .find((position) => canStand(position, role) && canWalkTo(position));
    return {
      tug: findFirst('tug', [[spots.noseGear + TOW_BAR_M, 0]]),
      marshal: findFirst('marshal', spots.marshal),
      wing: findFirst('wing', spots.wing),
    };
  }

  function findFault(pose: GroundPose, profile: AircraftProfile, stand?: GroundPose): string | undefined {
    const { tug, marshal, wing } = findCrewPositions(pose, profile);
    if (!tug || !marshal || !wing) return `no place for the ${tug ? (marshal ? 'wing walker' : 'marshal') : 'tug'}`;
    if (!stand) return undefined;
    const routing = createDispatchRouting({
      starts: { tug, marshal, wing },
      reference: pose,
      profile,
      pointBesideLane: stand.point,
      canMove: (point, yaw, role) => canStand({ point: point as GroundPose['point'], yaw }, role),
      clock: () => 0,
    });
    while (routing.status === 'pending') routing.step(MAX_ITERATIONS);
    return routing.failed ? `no way out for the ${routing.progress.kind}` : undefined;
  }

  const faultsByGate = new Map<string, string[]>();
  return (parked) => {
    const key = `${parked.gate.id} ${parked.largest}`;
    let faults = faultsByGate.get(key);
    if (!faults) faultsByGate.set(key, (faults = checkStand(parked)));
    return faults;
  };

  function checkStand({ gate, stop, heading, largest }: ParkedGate): string[] {
    const straightLeadIn = data.stands.find(({ points }) => String(points[0]) === String(stop));
    // A pushback ends where a bend of the lead-in lines joins the taxiway, with the nose towards the bend.
    const pushEnds = data.stands
      .filter((line) => line !== straightLeadIn && line.ref === straightLeadIn?.ref)
      .map(({ points }): GroundPose => ({ point: points.at(-1)!, yaw: yawTowards(points.at(-1)!, points.at(-2)!) }));
    const types = new Set([data.meta.icao === 'RCTP' ? SMALLEST_TYPE.RCTP : SMALLEST_TYPE.others, largest]);
    return [...types].flatMap((type) => {
      const profile = aircraftProfileFor(type);
      if (profile.span > aircraftProfileFor(largest).span) return [];
      const stand = offsetPose({ point: stop, yaw: yawTowards([0, 0], heading) }, -NOSE_WHEEL * profile.length);
      const faultBefore = findFault(stand, profile);
      const faultsAfter = pushEnds.flatMap((end) => findFault(end, profile, stand) ?? []);
      return [
        ...(faultBefore ? [`${faultBefore} before the push`] : []),
        ...faultsAfter.map((fault) => `${fault} after the push`),
      ].map((fault) => `${gate.ref}: ${fault} (${type})`);
    });
  }
}
