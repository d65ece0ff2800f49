// Not built yet: the timetable behind Taichung's simulated day.
import type { OfficialBoardSnapshot } from '../../traffic/panels/official-board';

export type SimulationScheduleContext = {
  snapshot(): OfficialBoardSnapshot | undefined;
  refresh(): void;
  dispose(): void;
};

export function createSimulationScheduleContext(): SimulationScheduleContext {
  return { snapshot: () => undefined, refresh() {}, dispose() {} };
}
