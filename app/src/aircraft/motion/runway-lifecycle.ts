// Not built yet: drawing landings and take-offs between two reports. Every aircraft keeps its observed track; only
// who breaks off an approach is noticed already.
import type { AirportSceneData, PlanPoint } from '../../scene/scene-data';
import type { Footprint } from '../footprints';
import type { AircraftPose, MovementKind } from './aircraft-pose';
import { updateGoAround } from './go-around';
import type { GroundOccupancy } from './ground-occupancy';
import type { ObservedAircraft } from './observed-aircraft';
import type { LandingRouting } from './runway-phases';

export type RunwayLifecycleOptions = {
  data: AirportSceneData;
  routing?: LandingRouting | null;
  /** The type designator to model; the reported one by default. */
  modelFor?(aircraft: ObservedAircraft): string;
  profileFor?(model: string): { length: number; span: number };
  kinds?: readonly MovementKind[];
  /** Height of a pose on the ground; NaN where it is not known. */
  groundHeight?(x: number, z: number): number;
  /** Whether aircraft may move there. */
  surface?(point: PlanPoint): boolean;
  occupancy?: GroundOccupancy | null;
};

export type LifecycleStep = {
  /** Render time, seconds. */
  time: number;
  dt?: number;
  /** What stands in the way; a function is asked only when it matters. */
  occupied?: readonly Footprint[] | (() => readonly Footprint[]);
};

export type RunwayLifecycle = {
  /** The pose to draw while a model controls the aircraft and when it lets go; null leaves it to its track. */
  sample(aircraft: ObservedAircraft, pose: AircraftPose | null, step: LifecycleStep): AircraftPose | null;
  /** Gives a running model up; its last pose, or null when none ran. */
  end(aircraft: ObservedAircraft, time: number): AircraftPose | null;
  retain(aircraft: ObservedAircraft, time: number): boolean;
  forget(aircraft: ObservedAircraft): void;
  /** The page was hidden until now, on the page clock. */
  resume(aircraft: Iterable<ObservedAircraft>, now: number): void;
};

export function createRunwayLifecycle({ data }: RunwayLifecycleOptions): RunwayLifecycle {
  return {
    sample(aircraft, _pose, { time }) {
      updateGoAround(aircraft, data, time);
      return null;
    },
    end: () => null,
    retain: () => false,
    forget() {},
    resume() {},
  };
}
