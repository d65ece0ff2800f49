// Not built yet: hiding trains that stand inside one another. Every train stays.
import type { MetroTrain } from './metro-layer';

export function createTrainOverlapCuller(): (trains: ReadonlyMap<string, MetroTrain>) => void {
  return () => {};
}
