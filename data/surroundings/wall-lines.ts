import Flatbush from 'flatbush';
import {
  boundsOf,
  distance,
  lerpPlanPoint,
  midpoint,
  type PlanPoint,
  type Polyline,
  planLine,
  polylineLength,
  segmentsOf,
  shareAtNearestPoint,
} from '../../app/src/core/plan';
import { roundPoint, simplifyLine } from '../lib/plan';

type Strip = { points: Polyline; width: number };

const STEP_M = 1;
const WALL_OFFSET_M = 0.6; // from the kerb of a road to a wall along it
const OPENING_MARGIN_M = 3; // gap between the end of the wall and the kerb of a road that passes through
const MIN_WALL_M = 30;
const PARALLEL_COS = 0.9; // cosine of the maximum angle at which a road counts as running along the wall
const TOLERANCE_M = 0.15;

/**
 * Decides where a wall stands along its line. It runs beside roads that are parallel to it, and has openings where
 * roads cross. It never enters the strips in `clearings`, such as the extended centrelines of runways.
 */
export function planWallLines(line: Polyline, roads: readonly Strip[], clearings: readonly Strip[] = []): Polyline[] {
  const roadsNear = createStripSearch(roads);
  const samples = segmentsOf(line).flatMap(([from, to]) => {
    const steps = Math.ceil(distance(from, to) / STEP_M);
    const { ux, uz } = planLine(from, to);
    return Array.from({ length: steps }, (_, i) => ({ point: lerpPlanPoint(from, to, i / steps), ux, uz }));
  });
  samples.push({ ...samples.at(-1)!, point: line.at(-1)! });

  // The mapped boundary can cross a road that it follows. The wall stays on one side: the one on which most of the
  // boundary is.
  const runs: { strip: Strip; samples: { index: number; across: number }[] }[] = [];
  samples.forEach(({ point, ux, uz }, index) => {
    const [road] = roadsNear(point, WALL_OFFSET_M)
      .filter((road) => Math.abs(road.ux * ux + road.uz * uz) > PARALLEL_COS)
      .sort((a, b) => b.strip.width - a.strip.width);
    if (!road) return;
    const previous = runs.at(-1);
    const run = previous?.strip === road.strip ? previous : { strip: road.strip, samples: [] };
    if (run !== previous) runs.push(run);
    run.samples.push({ index, across: road.across });
  });
  const wallPoints = samples.map(({ point }) => point);
  for (const { strip, samples: runSamples } of runs) {
    const side = Math.sign(runSamples.reduce((sum, { across }) => sum + across, 0)) || 1;
    for (const { index, across } of runSamples) {
      const road = roadsNear(wallPoints[index], WALL_OFFSET_M).find((one) => one.strip === strip);
      if (!road) continue;
      const aside = side * (strip.width / 2 + WALL_OFFSET_M) - across;
      wallPoints[index] = [wallPoints[index][0] - road.uz * aside, wallPoints[index][1] + road.ux * aside];
    }
  }

  const clearingsNear = createStripSearch(clearings);
  const isOnRoad = (point: PlanPoint) => roadsNear(point, WALL_OFFSET_M / 2).length > 0;
  const openings = wallPoints.map((point, index) => {
    const crossesRoad = index > 0 && isOnRoad(midpoint(wallPoints[index - 1], point));
    return isOnRoad(point) || crossesRoad || clearingsNear(point, 0).length > 0;
  });
  const marginSteps = OPENING_MARGIN_M / STEP_M;
  const walls: PlanPoint[][] = [[]];
  wallPoints.forEach((point, index) => {
    if (openings.slice(Math.max(0, index - marginSteps), index + marginSteps + 1).includes(true)) walls.push([]);
    else walls.at(-1)!.push(point);
  });
  return walls
    .filter((wall) => polylineLength(wall) >= MIN_WALL_M)
    .map((wall) => simplifyLine(wall, TOLERANCE_M).map(roundPoint));
}

/**
 * Returns a function that finds the segments of strips that contain a point or are within `margin` of it. `across` in
 * its results is how far the point is to the right of the segment.
 */
function createStripSearch(strips: readonly Strip[]) {
  const pieces = strips.flatMap((strip) => segmentsOf(strip.points).map(([from, to]) => ({ strip, from, to })));
  if (!pieces.length) return () => [];
  const index = new Flatbush(pieces.length);
  for (const { strip, from, to } of pieces) {
    const [minX, maxX, minZ, maxZ] = boundsOf([from, to], strip.width / 2);
    index.add(minX, minZ, maxX, maxZ);
  }
  index.finish();
  return (point: PlanPoint, margin: number) => {
    const [x, z] = point;
    return index.search(x - margin, z - margin, x + margin, z + margin).flatMap((found) => {
      const { strip, from, to } = pieces[found];
      const distanceToStrip = distance(point, lerpPlanPoint(from, to, shareAtNearestPoint(from, to, x, z)));
      if (distanceToStrip >= strip.width / 2 + margin) return [];
      const { ux, uz, toLocal } = planLine(from, to);
      return [{ strip, ux, uz, across: toLocal(point)[1] }];
    });
  };
}
