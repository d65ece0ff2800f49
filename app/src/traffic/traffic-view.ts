import type { TrafficSnapshot } from '../aircraft/motion/track/position-snapshot';
import type { PositionStatus } from '../aircraft/motion/track/position-status';
import type { SchedulePayload } from '../flights/schedule-payload';
import type { AirportSceneData } from '../scene/contracts/scene-data';
import type { TrafficAircraft } from './fleet/traffic-aircraft';
import type { TrafficVisibility } from './fleet/visibility';
import type { BoardingStands } from './stands/boarding-stands';
import type { TrafficCapabilities } from './traffic-capabilities';

/**
 * What the panels and lists of an airport page can read of its traffic. Read values again whenever they are needed,
 * because they change all the time.
 */
export type TrafficView = {
  data: AirportSceneData;
  capabilities: TrafficCapabilities;
  flights: ReadonlyMap<string, TrafficAircraft>;
  parking: BoardingStands;
  /** Page clock, seconds. */
  now(): number;
  getSnapshot(): TrafficSnapshot | undefined;
  getSchedule(): SchedulePayload | undefined;
  isShown(aircraft: TrafficAircraft): boolean;
  visibilityOf(aircraft: TrafficAircraft): TrafficVisibility;
  statusOf(aircraft: TrafficAircraft): PositionStatus;
  hasContinuation: boolean;
  /** Whether the ground continuation moves the aircraft. */
  isContinued(aircraft: TrafficAircraft): boolean;
  /** Whether a simulated landing, take-off or arrival continues without reports. */
  continuesWithoutReports(aircraft: TrafficAircraft): boolean;
};
