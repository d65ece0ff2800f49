import type { OperationsSnapshot } from '../../traffic/panels/operations-bar';
import type { SelectEntity } from '../contracts/entity';
import type { SceneLayers } from '../start/scene-context';

type TaichungLayers = Pick<SceneLayers, 'observations' | 'simulation'>;

const OBSERVED = 'observed:';
const NOTHING_YET: OperationsSnapshot = { departure: [], arrival: [], ground: [], message: '等待班表與航機位置' };

/** Lists Taichung's traffic for the operations bar, observed aircraft before simulated ones. */
export function combineOperationsSnapshots({ observations, simulation }: TaichungLayers): OperationsSnapshot {
  const base = simulation?.operationsSnapshot() ?? NOTHING_YET;
  const observed = observations?.operationsSnapshot();
  if (!observed) return base;
  return {
    ...base,
    departure: [...observed.departure, ...base.departure],
    arrival: [...observed.arrival, ...base.arrival],
    ground: [...observed.ground, ...base.ground],
    message: base.message || observed.message,
  };
}

export function selectOperationsItem(selectEntity: SelectEntity, key: string): void {
  if (key.startsWith(OBSERVED)) selectEntity('observation', key.slice(OBSERVED.length));
  else selectEntity('taichung-simulation', key);
}
