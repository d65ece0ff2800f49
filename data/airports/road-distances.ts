import { distance, type PlanPoint, type Polyline } from '../../app/src/core/plan';

/**
 * Returns the distances from the nearest of `starts` along a network of roads, for all points that are nearer than
 * `maxM`. The keys are the points as strings, like those of `neighbours`. Does not continue beyond points for which
 * `shouldStopAt` returns true.
 */
export function measureRoadDistances(
  neighbours: ReadonlyMap<string, Polyline>,
  starts: Polyline,
  maxM: number,
  { shouldStopAt = () => false }: { shouldStopAt?: (point: PlanPoint, metres: number) => boolean } = {},
): Map<string, { point: PlanPoint; metres: number }> {
  const reached = new Map<string, { point: PlanPoint; metres: number }>();
  const queue = starts.map((point) => ({ point, metres: 0 }));
  while (queue.length) {
    const { point, metres } = queue.shift()!;
    const key = String(point);
    if (metres >= (reached.get(key)?.metres ?? maxM)) continue;
    reached.set(key, { point, metres });
    if (metres > 0 && shouldStopAt(point, metres)) continue;
    for (const next of neighbours.get(key) ?? []) queue.push({ point: next, metres: metres + distance(point, next) });
  }
  return reached;
}
