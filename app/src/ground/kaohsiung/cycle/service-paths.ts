import { MathUtils } from 'three';
import type { GroundPose } from '../../../aircraft/motion/ground/pushback-crew';
import { stationAfter } from '../../../aircraft/motion/ground/route-stations';
import { wrapAngle } from '../../../aircraft/motion/motion-units';
import { distancesAlong } from '../../../core/plan';
import { lerpGroundPose } from '../../vehicles/motion';
import { type KaohsiungGroundCycle, type ServiceLane, standFramePoint } from './cycle-file';

export type ServicePath = { stations: (GroundPose & { distance: number })[]; length: number };

const JOINS_PATH_WITHIN_M = 12;

function measurePath(poses: readonly GroundPose[]): ServicePath {
  const distances = distancesAlong(poses.map(({ point }) => point));
  const stations = poses.map(({ point, yaw }, index) => ({ point, yaw, distance: distances[index] }));
  return { stations, length: distances[distances.length - 1] };
}

function tugExitPath({ tugRelease }: KaohsiungGroundCycle): ServicePath {
  const stationsFromAircraft = [...tugRelease.stations].reverse();
  return measurePath(stationsFromAircraft);
}

export function cyclePathsOf(cycle: KaohsiungGroundCycle) {
  const { arrival, services, tugArrival } = cycle;
  const laneBetween = ({ lateral, yaw }: ServiceLane, from: number, to: number) =>
    measurePath([from, to].map((along) => ({ point: standFramePoint(arrival.layout, along, lateral), yaw })));
  const { fuel, baggage } = services;
  return {
    fuelIn: laneBetween(fuel, fuel.start, fuel.stop),
    fuelOut: laneBetween(fuel, fuel.stop, fuel.end),
    baggageIn: laneBetween(baggage, baggage.start, baggage.stop),
    baggageOut: laneBetween(baggage, baggage.stop, baggage.end),
    tugIn: measurePath(tugArrival.stations),
    tugOut: tugExitPath(cycle),
  };
}

/**
 * Returns the pose of a vehicle on its path. `share` is the share of the travel time that has passed. The vehicle
 * starts and stops gently.
 */
export function sampleServicePath({ stations, length }: ServicePath, share: number): GroundPose {
  const distance = length * MathUtils.smoothstep(share, 0, 1);
  const index = stationAfter(stations, distance);
  const from = stations[index - 1];
  const to = stations[index];
  return lerpGroundPose(from, to, (distance - from.distance) / (to.distance - from.distance || 1));
}

/**
 * Returns the path on which the tug leaves the aircraft. Its first metres are bent, so that it begins at the tug's
 * present pose.
 */
export function tugExitPathFrom(cycle: KaohsiungGroundCycle, tug: GroundPose): ServicePath {
  const { stations } = tugExitPath(cycle);
  const [first] = stations;
  const dx = tug.point[0] - first.point[0];
  const dz = tug.point[1] - first.point[1];
  const turn = wrapAngle(tug.yaw - first.yaw);
  return measurePath(
    stations.map(({ point: [x, z], yaw, distance }) => {
      const weight = 1 - MathUtils.smoothstep(distance, 0, JOINS_PATH_WITHIN_M);
      return { point: [x + dx * weight, z + dz * weight], yaw: yaw + turn * weight };
    }),
  );
}
