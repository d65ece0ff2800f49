import { MathUtils } from 'three';
import type { PlanPoint, Polyline } from '../../../core/plan';
import type { SceneFeature } from '../../../scene/contracts/scene-data';

export type Runway = SceneFeature & { points: Polyline };

const known = new WeakMap<readonly SceneFeature[], Runway[]>();

/** Returns the runways of an airport in the order of its data. The result is kept, because every frame needs it. */
export function runwaysOf({ features }: { features: readonly SceneFeature[] }): readonly Runway[] {
  let runways = known.get(features);
  if (!runways) {
    runways = features.filter(
      (feature): feature is Runway => feature.kind === 'runway' && (feature.points?.length ?? 0) > 1,
    );
    known.set(features, runways);
  }
  return runways;
}

const NOT_DISPLACED: [number, number] = [0, 0];

/**
 * Returns the distance in metres from the end of the runway to its displaced threshold. `isLandingFromFirstPoint`
 * selects the end: that at the runway's first point, or the other one. The data name the second point's distance first.
 */
export function thresholdDisplacement(
  { displaced = NOT_DISPLACED }: Pick<SceneFeature, 'displaced'>,
  isLandingFromFirstPoint: boolean,
): number {
  const [metresAtSecondPoint, metresAtFirstPoint] = displaced;
  return isLandingFromFirstPoint ? metresAtFirstPoint : metresAtSecondPoint;
}

/** A runway's centre line: its first point, and the unit vector `u` along it. */
type CentreLine = { start: PlanPoint; u: PlanPoint };

/** Returns how many metres along the runway a point lies; negative before the start. */
export const distanceAlongRunway = ({ start, u }: CentreLine, x: number, z: number): number =>
  (x - start[0]) * u[0] + (z - start[1]) * u[1];

/** Returns how many metres to the left of the centre line a point lies; negative to the right of it. */
export const offsetFromCentreLine = ({ start, u }: CentreLine, x: number, z: number): number =>
  (x - start[0]) * u[1] - (z - start[1]) * u[0];

/** Slope of the path on which aircraft approach a runway. */
export const GLIDE_SLOPE = Math.tan(MathUtils.degToRad(3));

/** Distance from the threshold to where aircraft usually touch down. */
export const TOUCHDOWN_M = 300;
