// Not built yet: the timetable behind Taichung's simulated day.
import type { OfficialDisplaySchedule } from '../../flights/schedule-payload';

export type SimulationScheduleContext = {
  snapshot(): OfficialDisplaySchedule | undefined;
  refresh(): void;
  dispose(): void;
};

export function createSimulationScheduleContext(): SimulationScheduleContext {
  return { snapshot: () => undefined, refresh() {}, dispose() {} };
}
