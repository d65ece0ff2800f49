import type { Polyline } from '../../../core/plan';
import type { SceneFeature } from '../../../scene/contracts/scene-data';

export type Runway = SceneFeature & { points: Polyline };

const known = new WeakMap<readonly SceneFeature[], Runway[]>();

/** The runways of an airport in the order of its data. Frames ask for them, so the features are searched once. */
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

/** How far inwards the threshold lies for who arrives over the runway's first or second point. */
export const displacedThreshold = ({ displaced }: Pick<SceneFeature, 'displaced'>, arrivesOverFirst: boolean): number =>
  displaced?.[arrivesOverFirst ? 1 : 0] ?? 0;

/** A landing is expected to touch down this far behind the threshold. */
export const TOUCHDOWN_M = 300;
