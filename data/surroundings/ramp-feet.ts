import { distance, lerpPlanPoint } from '../../app/src/core/plan';
import { measureFromBridges, type RampRule, rampLength } from '../../app/src/scene/blocks/roads/ramps';
import { applyRoadPatch, type RoadPatch, type RoadSegment } from '../../app/src/scene/blocks/roads/surfaces';
import { roundPoint } from '../lib/plan';

const APART_M = 1; // from the points that a road has already

/**
 * The scene knows the height of a road at its points and draws it straight between them. Straight roads have few, so
 * each gets a point at the foot of its ramp, and one where two ramps meet; else it would hang in the air for hundreds
 * of metres. The scene applies the patch.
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
      const feet = feetBetween(distanceAt(from), distanceAt(to), length, rampM);
      const added = feet.map((along) => roundPoint(lerpPlanPoint(from, to, along / length)));
      return [...added, to];
    });
    return { ...road, points };
  });
}

/**
 * Metres from the start of a stretch at which its slope changes. `start` and `end` are how far the next bridges are. If
 * both are one ramp apart or less, the road stays up between them.
 */
function feetBetween(start: number, end: number, length: number, rampM: number): number[] {
  if (start + length + end < rampM) return [];
  const fromStart = rampM - start;
  const fromEnd = length - (rampM - end);
  const feet = fromStart > fromEnd ? [(length + end - start) / 2] : [fromStart, fromEnd];
  return feet.filter((along) => along > APART_M && along < length - APART_M);
}
