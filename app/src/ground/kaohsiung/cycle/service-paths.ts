import { MathUtils } from 'three';
import type { GroundPose } from '../../../aircraft/motion/ground/pushback-crew';
import { stationIndexAfter } from '../../../aircraft/motion/ground/route-stations';
import { wrapAngle } from '../../../aircraft/motion/motion-units';
import { distancesAlong } from '../../../core/plan';
import { lerpGroundPose } from '../../vehicles/motion';
import { type KaohsiungGroundCycle, type ServiceLane, standFramePoint } from './cycle-file';

export type ServicePath = { stations: (GroundPose & { distance: number })[]; length: number };

/**
 * The first metres of the tug's path away from the aircraft are bent, so that they lead from the place where the tug
 * really is to the planned path. This is their length.
 */
const BENT_PATH_M = 12;

function createServicePath(poses: readonly GroundPose[]): ServicePath {
  const distances = distancesAlong(poses.map(({ point }) => point));
  const stations = poses.map(({ point, yaw }, index) => ({ point, yaw, distance: distances[index] }));
  return { stations, length: distances[distances.length - 1] };
}

function tugExitPath({ tugRelease }: KaohsiungGroundCycle): ServicePath {
  const stationsFromAircraft = [...tugRelease.stations].reverse();
  return createServicePath(stationsFromAircraft);
}

export function turnaroundPathsOf(cycle: KaohsiungGroundCycle) {
  const { arrival, services, tugArrival } = cycle;
  const { layout: parkedPose } = arrival;
  const laneBetween = ({ lateral, yaw }: ServiceLane, from: number, to: number) =>
    createServicePath([
      { point: standFramePoint(parkedPose, from, lateral), yaw },
      { point: standFramePoint(parkedPose, to, lateral), yaw },
    ]);
  const { fuel, baggage } = services;
  return {
    fuelIn: laneBetween(fuel, fuel.start, fuel.stop),
    fuelOut: laneBetween(fuel, fuel.stop, fuel.end),
    baggageIn: laneBetween(baggage, baggage.start, baggage.stop),
    baggageOut: laneBetween(baggage, baggage.stop, baggage.end),
    tugIn: createServicePath(tugArrival.stations),
    tugOut: tugExitPath(cycle),
  };
}

/**
 * Returns the pose of a vehicle on its path after a share of its travel time, from 0 to 1. The vehicle starts and stops
 * gently.
 */
export function sampleServicePath({ stations, length }: ServicePath, shareOfTime: number): GroundPose {
  const distance = length * MathUtils.smoothstep(shareOfTime, 0, 1);
  const index = stationIndexAfter(stations, distance);
  const from = stations[index - 1];
  const to = stations[index];
  const sectionLength = to.distance - from.distance;
  const shareOfSection = sectionLength === 0 ? 0 : (distance - from.distance) / sectionLength;
  return lerpGroundPose(from, to, shareOfSection);
}

/**
 * Returns the planned path on which the tug leaves the aircraft, with its first metres bent, so that the path begins
 * where the tug is.
 */
export function bendTugExitPath(cycle: KaohsiungGroundCycle, tug: GroundPose): ServicePath {
  const { stations: plannedStations } = tugExitPath(cycle);
  const [plannedStart] = plannedStations;
  const offsetX = tug.point[0] - plannedStart.point[0];
  const offsetZ = tug.point[1] - plannedStart.point[1];
  const offsetYaw = wrapAngle(tug.yaw - plannedStart.yaw);
  const bentPath = plannedStations.map(({ point: [x, z], yaw, distance }): GroundPose => {
    const shareOfOffset = 1 - MathUtils.smoothstep(distance, 0, BENT_PATH_M); // 1 at the tug, 0 from `BENT_PATH_M` on
    return { point: [x + offsetX * shareOfOffset, z + offsetZ * shareOfOffset], yaw: yaw + offsetYaw * shareOfOffset };
  });
  return createServicePath(bentPath);
}
