import { distance, lerpPlanPoint } from '../../app/src/core/plan';
import { measureFromBridges, type RampRule, rampLength } from '../../app/src/scene/blocks/roads/ramps';
import { applyRoadPatch, type RoadPatch, type RoadSegment } from '../../app/src/scene/blocks/roads/surfaces';
import { roundPoint } from '../lib/plan';

const MIN_SPACING_M = 1; // points are only added at least this far from a road's existing points

/**
 * Adds a point at the lower end of each ramp, and where two ramps meet. The scene calculates heights only at a road's
 * points and interpolates between them, so a ramp on a straight road would otherwise be hundreds of metres long.
 * `patch` has the corrections that the scene itself applies to the roads later. They are needed here to know which
 * roads are bridges.
 */
export function addPointsAtRampEnds<Road extends RoadSegment>(
  roads: readonly Road[],
  patch: Pick<RoadPatch, 'promote' | 'add'>,
  ramp: RampRule,
): Road[] {
  const correctedRoads = applyRoadPatch(roads, patch);
  const metresToBridge = measureFromBridges(correctedRoads);
  const rampM = rampLength(ramp);
  return roads.map((road, i) => {
    const isBridge = correctedRoads[i].bridge; // the corrections keep the order, and add roads only at the end
    if (isBridge) return road;
    const points = road.points.flatMap((to, index) => {
      if (index === 0) return [to];
      const from = road.points[index - 1];
      const length = distance(from, to);
      const rampEnds = findRampEnds(metresToBridge(from), metresToBridge(to), length, rampM);
      const addedPoints = rampEnds.map((along) => roundPoint(lerpPlanPoint(from, to, along / length)));
      return [...addedPoints, to];
    });
    return { ...road, points };
  });
}

/**
 * Returns where ramps end on a segment of a road, in metres from its start. `startToBridgeM` and `endToBridgeM`
 * are the distances from the segment's ends to the next bridges.
 */
function findRampEnds(startToBridgeM: number, endToBridgeM: number, length: number, rampM: number): number[] {
  // If two bridges are less than one ramp apart, the road stays up between them.
  if (startToBridgeM + length + endToBridgeM < rampM) return [];
  const firstRampEndM = rampM - startToBridgeM;
  const secondRampStartM = length - (rampM - endToBridgeM);
  const doRampsMeet = firstRampEndM > secondRampStartM;
  const rampEnds = doRampsMeet ? [(length + endToBridgeM - startToBridgeM) / 2] : [firstRampEndM, secondRampStartM];
  return rampEnds.filter((along) => along > MIN_SPACING_M && along < length - MIN_SPACING_M);
}
