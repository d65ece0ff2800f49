import {
  type GroundPose,
  planGroundDispatch,
  sampleGroundDispatch,
} from '../../../app/src/aircraft/motion/ground/pushback-crew';
import { aircraftFootprint } from '../../../app/src/aircraft/placement/footprints';
import { aircraftProfileFor } from '../../../app/src/aircraft/types/profiles';
import {
  type KaohsiungGroundCycle,
  type ServiceLane,
  TOWING,
} from '../../../app/src/ground/kaohsiung/cycle/cycle-file';
import { isServicePoseClear, type KaohsiungServiceKind } from '../../../app/src/ground/services/service-clearance';
import { copyGroundPose, offsetPose } from '../../../app/src/ground/vehicles/motion';
import type { KaohsiungWithRoutes } from './apron';

const MODEL = 'A320';
/** The stand where the turnaround takes place. It is remote, and flights of the timetable hardly ever park there. */
const STAND = '34';

/**
 * Where service vehicles drive, in metres ahead of the aircraft's middle. `side` is 1 on the aircraft's right. Vehicles
 * face the direction in which they leave.
 */
const LANES = {
  // The fuel truck reverses to the front of the wing, so that it can leave forwards.
  fuel: { start: 24, stop: 7, end: 24, side: -1, turn: 0 },
  // The cargo doors are on the right. The baggage train stops beside the rear one.
  baggage: { start: 16, stop: -17, end: -34, side: 1, turn: Math.PI },
};
/**
 * Distances of a vehicle's path from the aircraft's axis that are tried, the smallest first. The smallest one is
 * outside the engines, because the footprint for the collision test does not include them.
 */
const LATERAL_M = { min: 9, max: 26, step: 0.5 };
const TUG_TURN = { radiusM: 8, straightM: 6, steps: 24 };
const CHECK_STEP = { m: 0.25, s: 0.25 };

const sampleRange = (from: number, to: number, step: number): number[] => {
  const steps = Math.ceil(Math.abs(to - from) / step);
  return Array.from({ length: steps + 1 }, (_, index) => from + ((to - from) * index) / steps);
};

/** Plans the paths of one aircraft to and from its stand, and of its service vehicles. Throws if one is blocked. */
export function planGroundCycle({ data, layout, approaches, departures }: KaohsiungWithRoutes): KaohsiungGroundCycle {
  const arrival = approaches.demonstration(MODEL, STAND);
  const departure = departures.route(MODEL, STAND);
  if (!arrival || !departure) throw new Error(`An ${MODEL} has no way to and from stand ${STAND}`);
  const profile = aircraftProfileFor(MODEL);
  const { center, yaw } = arrival.layout;
  const parked = copyGroundPose({ point: center, yaw });
  const paving = { clear: layout.clear, servicePaved: approaches.paved };

  function isClear(kind: KaohsiungServiceKind, poses: readonly GroundPose[], aircraft = parked): boolean {
    const occupied = [aircraftFootprint(MODEL, aircraft.point, [Math.cos(aircraft.yaw), -Math.sin(aircraft.yaw)])];
    return poses.every((pose) => isServicePoseClear({ ...pose, data, layout: paving, kind, occupied }));
  }

  /** Finds the path closest to the fuselage that is clear along its whole length. */
  function findServiceLane(kind: keyof typeof LANES): ServiceLane {
    const { start, stop, end, side, turn } = LANES[kind];
    const positions = [...sampleRange(start, stop, CHECK_STEP.m), ...sampleRange(stop, end, CHECK_STEP.m)];
    const lateral = sampleRange(side * LATERAL_M.min, side * LATERAL_M.max, LATERAL_M.step).find((candidate) =>
      isClear(
        kind,
        positions.map((along) => offsetPose(parked, along, candidate, turn)),
      ),
    );
    if (lateral === undefined) throw new Error(`No lane beside stand ${STAND} is clear for the ${kind} vehicle`);
    return { start, stop, end, lateral, yaw: yaw + turn };
  }

  /**
   * Returns the tug's path from one side of the aircraft: a straight line, a quarter circle in front of the nose, and a
   * straight line to the nose gear.
   */
  function planTugArrival(side: 'left' | 'right'): GroundPose[] {
    const { radiusM, straightM, steps } = TUG_TURN;
    const sideSign = side === 'right' ? 1 : -1;
    const middleToTugM = TOWING.noseGearShareOfLength * profile.length + TOWING.tugDistance; // while it is hitched
    const bendEndAheadM = middleToTugM + straightM;
    function poseOnBend(remainingTurn: number): GroundPose {
      const aheadM = bendEndAheadM + radiusM * Math.sin(remainingTurn);
      const lateralM = radiusM * (1 - Math.cos(remainingTurn));
      const yawFromAircraft = Math.PI - sideSign * remainingTurn; // π when the tug faces the nose
      return offsetPose(parked, aheadM, sideSign * lateralM, yawFromAircraft);
    }
    const bend = sampleRange(Math.PI / 2, 0, Math.PI / 2 / steps).map(poseOnBend);
    const beforeBend = sampleRange(-straightM, 0, CHECK_STEP.m).map((ahead) => offsetPose(bend[0], ahead));
    const afterBend = sampleRange(0, straightM, CHECK_STEP.m).map((ahead) => offsetPose(bend[steps], ahead));
    return [...beforeBend.slice(0, -1), ...bend, ...afterBend.slice(1)];
  }

  const tugArrival = [planTugArrival('right'), planTugArrival('left')].find((path) => isClear('tug', path));
  if (!tugArrival) throw new Error(`No way to the nose at stand ${STAND} is clear for the tug`);

  const pushed = departure.segments[0].stations.at(-1)!;
  const release = planGroundDispatch(pushed, profile, TOWING);
  const tugRelease = sampleRange(release.detach + release.actors.tug!.duration, release.detach, CHECK_STEP.s).map(
    (time) => copyGroundPose(sampleGroundDispatch(release, time).actors.tug!),
  );
  if (!isClear('tug', tugRelease, pushed)) throw new Error(`The tug cannot leave after the push from stand ${STAND}`);

  const { stations, length, pushLength, segments } = departure;
  return {
    airport: 'RCKH',
    model: MODEL,
    stand: STAND,
    arrival: { stations: arrival.stations, length: arrival.length, layout: { center, yaw } },
    departure: { stations, length, pushLength, segments },
    services: { fuel: findServiceLane('fuel'), baggage: findServiceLane('baggage') },
    tugArrival: { stations: tugArrival },
    tugRelease: { stations: tugRelease },
  };
}
