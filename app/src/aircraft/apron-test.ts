// Not built yet: whether an aircraft stands on an apron. It never does, so its engines keep running.
import type { AirportSceneData } from '../scene/scene-data';

export type ApronTest = (point: readonly [number, number, number]) => boolean;

export function createApronTest(_data: Pick<AirportSceneData, 'aprons' | 'taxiways' | 'features'>): ApronTest {
  return () => false;
}
