/*
 * Merges the observed and simulated traffic into one snapshot, and turns a key from that list back
 * into a selection. The prefix on a key tells the two sources apart.
 */
import type { OperationsSnapshot } from '../../traffic/panels/operations-bar';
import type { SelectEntity } from '../contracts/entity';
import type { SceneLayers } from '../start/scene-context';

type TaichungLayers = Pick<SceneLayers, 'observations' | 'simulation'>;

const OBSERVED_PREFIX = 'observed:';
const EMPTY_SNAPSHOT: OperationsSnapshot = { departure: [], arrival: [], ground: [], message: '等待班表與航機位置' };

/** Lists Taichung's traffic for the operations bar, observed aircraft before simulated ones. */
export function combineOperationsSnapshots({ observations, simulation }: TaichungLayers): OperationsSnapshot {
  const simulated = simulation?.operationsSnapshot() ?? EMPTY_SNAPSHOT;
  const observed = observations?.operationsSnapshot();
  // Without an observation layer or its snapshot, the simulated list is returned as it is, or the
  // empty one with its waiting message.
  if (!observed) return simulated;
  return {
    ...simulated,
    departure: [...observed.departure, ...simulated.departure],
    arrival: [...observed.arrival, ...simulated.arrival],
    ground: [...observed.ground, ...simulated.ground],
    message: simulated.message || observed.message,
  };
}

/**
 * Key `observed:a` selects the observation `a`. A key without the prefix goes to the simulation
 * whole.
 */
export function selectOperationsItem(selectEntity: SelectEntity, key: string): void {
  if (key.startsWith(OBSERVED_PREFIX)) selectEntity('observation', key.slice(OBSERVED_PREFIX.length));
  else selectEntity('taichung-simulation', key);
}
