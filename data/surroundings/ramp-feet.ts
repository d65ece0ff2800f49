import { distance, lerpPlanPoint } from '../../app/src/core/plan';
import { measureFromBridges, type RampRule, rampLength } from '../../app/src/scene/blocks/roads/ramps';
import { applyRoadPatch, type RoadPatch, type RoadSegment } from '../../app/src/scene/blocks/roads/surfaces';
import { roundPoint } from '../lib/plan';

const MIN_SPACING_M = 1; // minimum distance from the existing points of a road

/**
 * Adds a point at the foot of each ramp, and where two ramps meet. The scene calculates heights only at a road's points
 * and interpolates between them, so a ramp on a straight road would otherwise be hundreds of metres long. `patch` is
 * the road patch that the scene applies.
 */
export function addRampFeet<Road extends RoadSegment>(
  roads: readonly Road[],
  patch: Pick<RoadPatch, 'promote' | 'add'>,
  ramp: RampRule,
): Road[] {
  const patched = applyRoadPatch(roads, patch);
  const distanceAt = measureFromBridges(patched);
  const rampM = rampLength(ramp);
  return roads.map((road, i) => {
    if (patched[i].bridge) return road;
    const points = road.points.flatMap((to, index) => {
      if (index === 0) return [to];
      const from = road.points[index - 1];
      const length = distance(from, to);
      const feet = findSlopeChanges(distanceAt(from), distanceAt(to), length, rampM);
      const added = feet.map((along) => roundPoint(lerpPlanPoint(from, to, along / length)));
      return [...added, to];
    });
    return { ...road, points };
  });
}

/**
 * Returns where the slope changes on a segment, in metres from its start. `start` and `end` are the distances from its
 * ends to the next bridges. If the bridges are less than one ramp apart, the road stays up between them.
 */
function findSlopeChanges(start: number, end: number, length: number, rampM: number): number[] {
  if (start + length + end < rampM) return [];
  const fromStart = rampM - start;
  const fromEnd = length - (rampM - end);
  const feet = fromStart > fromEnd ? [(length + end - start) / 2] : [fromStart, fromEnd];
  return feet.filter((along) => along > MIN_SPACING_M && along < length - MIN_SPACING_M);
}
