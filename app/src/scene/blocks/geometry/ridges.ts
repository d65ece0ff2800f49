import { distance, type PlanPoint } from '../../../core/plan';
import type { GroundHeight } from '../../contracts/scene-model';

const PROBES = [0.25, 0.5, 0.75];
const MIN_LENGTH_M = 2;

/**
 * Adds the places between two points at which the ground rises more than `riseM` above the straight way from one to the
 * other, as shares of it. What lies on the ground needs a point at each.
 */
export function addRidges(
  shares: number[],
  a: PlanPoint,
  b: PlanPoint,
  riseM: number,
  heightAt: GroundHeight,
  from = 0,
  low = heightAt(a[0], a[1]),
  to = 1,
  high = heightAt(b[0], b[1]),
): void {
  if (distance(a, b) * (to - from) < MIN_LENGTH_M) return;
  let max = riseM;
  let ridge = -1;
  let top = 0;
  for (const probe of PROBES) {
    const share = from + (to - from) * probe;
    const ground = heightAt(a[0] + (b[0] - a[0]) * share, a[1] + (b[1] - a[1]) * share);
    const rise = ground - low - (high - low) * probe;
    if (rise <= max) continue;
    max = rise;
    ridge = share;
    top = ground;
  }
  if (ridge < 0) return;
  addRidges(shares, a, b, riseM, heightAt, from, low, ridge, top);
  shares.push(ridge);
  addRidges(shares, a, b, riseM, heightAt, ridge, top, to, high);
}
