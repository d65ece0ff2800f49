import type { Polyline } from '../../../core/plan';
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

/**
 * Returns how far the threshold lies inside the runway for aircraft that arrive over its first or second point, in
 * metres.
 */
export const displacedThreshold = ({ displaced }: Pick<SceneFeature, 'displaced'>, arrivesOverFirst: boolean): number =>
  displaced?.[arrivesOverFirst ? 1 : 0] ?? 0;

/** Distance from the threshold to where aircraft usually touch down. */
export const TOUCHDOWN_M = 300;
