import { type ScenePoint, solveCameraFraming } from '../camera/framing';
import type { SceneFeature } from '../contracts/scene-data';
import type { SceneContext } from './scene-context';

declare global {
  /**
   * Initial view, set by the local server that runs the app on a desktop: the id of a feature, or JSON with the
   * positions `camera` and `target`.
   */
  var __hostView: string | undefined;
}

const MIN_DISTANCE_M = 160;
const DIRECTION = [0.55, 0.6, 0.8] as const;

/**
 * Moves the camera to the initial view in `__hostView`. Returns false if none is set, or if it names an unknown
 * feature.
 */
export function applyStartView({
  camera,
  controls,
  featureIndex,
  overview,
}: Pick<SceneContext, 'camera' | 'controls' | 'featureIndex' | 'overview'>): boolean {
  const view = globalThis.__hostView;
  if (!view) return false;
  const feature = featureIndex.get(view);
  if (feature) lookAtFeature(feature);
  else if (view.startsWith('{')) {
    const { camera: position, target } = JSON.parse(view) as Record<'camera' | 'target', [number, number, number]>;
    camera.position.set(...position);
    controls.target.set(...target);
  } else {
    console.error(`The scene has no feature ${view} to start with`);
    return false;
  }
  overview.cancel();
  controls.minDistance = Math.min(controls.minDistance, camera.position.distanceTo(controls.target));
  return true;

  function lookAtFeature({ center, height = 0, points = [center] }: SceneFeature): void {
    const corners = points.flatMap(([x, z]): ScenePoint[] => [
      [x, 0, z],
      [x, height, z],
    ]);
    const { target, distance } = solveCameraFraming(corners, { aspect: camera.aspect, direction: DIRECTION });
    controls.target.set(...target);
    camera.position
      .set(...DIRECTION)
      .setLength(Math.max(MIN_DISTANCE_M, distance))
      .add(controls.target);
  }
}
