import { distance, type PlanPoint } from '../../../core/plan';
import type { GroundHeight } from '../../contracts/scene-model';

const PROBE_SHARES = [0.25, 0.5, 0.75];
const MIN_SECTION_M = 2;

/**
 * Finds the ridges between two points: where the ground rises more than `riseM` above the straight line from one to the
 * other. Appends their positions to `shares`, from 0 at `a` to 1 at `b`. A surface that follows the ground needs a
 * vertex at each.
 */
export function addRidges(
  shares: number[],
  a: PlanPoint,
  b: PlanPoint,
  riseM: number,
  heightAt: GroundHeight,
  from = 0,
  fromHeight = heightAt(a[0], a[1]),
  to = 1,
  toHeight = heightAt(b[0], b[1]),
): void {
  if (distance(a, b) * (to - from) < MIN_SECTION_M) return;
  let maxRise = riseM;
  let ridgeShare: number | undefined;
  let ridgeHeight = 0;
  for (const probe of PROBE_SHARES) {
    const share = from + (to - from) * probe;
    const ground = heightAt(a[0] + (b[0] - a[0]) * share, a[1] + (b[1] - a[1]) * share);
    const rise = ground - fromHeight - (toHeight - fromHeight) * probe;
    if (rise <= maxRise) continue;
    maxRise = rise;
    ridgeShare = share;
    ridgeHeight = ground;
  }
  if (ridgeShare === undefined) return;
  addRidges(shares, a, b, riseM, heightAt, from, fromHeight, ridgeShare, ridgeHeight);
  shares.push(ridgeShare);
  addRidges(shares, a, b, riseM, heightAt, ridgeShare, ridgeHeight, to, toHeight);
}
