import { distance, type PlanPoint } from '../../../core/plan';
import type { GroundHeight } from '../../contracts/scene-model';

const PROBE_FRACTIONS = [0.25, 0.5, 0.75];
const MIN_SECTION_M = 2;

/**
 * Finds the ridges between two points: where the ground rises more than `riseM` above the straight line from one to the
 * other. Appends each position as a fraction of the line. A surface that follows the ground needs a vertex at each.
 */
export function addRidgeFractions(
  fractions: number[],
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
  let ridgeFraction = -1;
  let ridgeHeight = 0;
  for (const probe of PROBE_FRACTIONS) {
    const fraction = from + (to - from) * probe;
    const ground = heightAt(a[0] + (b[0] - a[0]) * fraction, a[1] + (b[1] - a[1]) * fraction);
    const rise = ground - fromHeight - (toHeight - fromHeight) * probe;
    if (rise <= maxRise) continue;
    maxRise = rise;
    ridgeFraction = fraction;
    ridgeHeight = ground;
  }
  if (ridgeFraction < 0) return;
  addRidgeFractions(fractions, a, b, riseM, heightAt, from, fromHeight, ridgeFraction, ridgeHeight);
  fractions.push(ridgeFraction);
  addRidgeFractions(fractions, a, b, riseM, heightAt, ridgeFraction, ridgeHeight, to, toHeight);
}
