import type { TrafficSnapshot } from '../aircraft/motion/track/position-snapshot';
import type { PositionStatus } from '../aircraft/motion/track/position-status';
import type { SchedulePayload } from '../flights/schedule-payload';
import type { AirportSceneData } from '../scene/contracts/scene-data';
import type { TrafficAircraft } from './fleet/traffic-aircraft';
import type { TrafficVisibility } from './fleet/visibility';
import type { BoardingStands } from './stands/boarding-stands';
import type { TrafficCapabilities } from './traffic-capabilities';

/**
 * The state of an airport's traffic, for panels and lists. Do not keep the values, because they change all the time.
 */
export type TrafficView = {
  data: AirportSceneData;
  capabilities: TrafficCapabilities;
  flights: ReadonlyMap<string, TrafficAircraft>;
  parking: BoardingStands;
  /** The page clock: the server's time, Unix seconds. */
  now(): number;
  getSnapshot(): TrafficSnapshot | undefined;
  getSchedule(): SchedulePayload | undefined;
  isShown(aircraft: TrafficAircraft): boolean;
  visibilityOf(aircraft: TrafficAircraft): TrafficVisibility;
  statusOf(aircraft: TrafficAircraft): PositionStatus;
  hasTaxiSimulation: boolean;
  /** Whether a simulation moves the aircraft on the ground, because its reports have ended. */
  isTaxiingSimulated(aircraft: TrafficAircraft): boolean;
  /** Whether a simulated landing, take-off or arrival at a stand goes on after the aircraft's reports have ended. */
  isManeuverSimulationRunning(aircraft: TrafficAircraft): boolean;
};
