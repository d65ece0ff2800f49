// Not built yet: the airport's own roads, ramps and underground crossings.
import type { RoadSegment } from '../../scene/blocks/road-surfaces';
import type { TaoyuanSite } from './build-operations';

export function buildTaoyuanRoads(_options: Pick<TaoyuanSite, 'data' | 'groups' | 'mats' | 'box' | 'batchBox'>): void {}

/** The roads with those in front of Terminal 2 moved to where they run today. */
export function patchT2ForecourtRoads(roads: RoadSegment[]): RoadSegment[] {
  return roads;
}
