import { Vector3 } from 'three';
import type { SceneContext } from './scene-context';
import type { SceneFeature } from './scene-data';

declare global {
  /** A desktop host may ask for a fixed first view: a feature's id, or camera and target as JSON. */
  var __hostView: string | undefined;
}

const LEAST_DISTANCE_M = 220;
const DIRECTION = new Vector3(0.55, 0.6, 0.8).normalize();

/** Puts the camera where the host wants it for a picture; false when it wants nothing. */
export function applyStartView(
  { camera, controls, featureIndex }: Pick<SceneContext, 'camera' | 'controls' | 'featureIndex'>,
  view: string | undefined = globalThis.__hostView,
): boolean {
  if (!view) return false;
  const feature = featureIndex.get(view);
  if (feature) lookAtFeature(feature);
  else if (view.startsWith('{')) {
    const { camera: position, target } = JSON.parse(view) as Record<'camera' | 'target', [number, number, number]>;
    camera.position.set(...position);
    controls.target.set(...target);
  } else {
    console.warn(`The scene has no feature ${view} to start with`);
    return false;
  }
  controls.minDistance = Math.min(controls.minDistance, camera.position.distanceTo(controls.target));
  return true;

  function lookAtFeature({ center, height = 0, points = [] }: SceneFeature): void {
    const reach = Math.max(0, ...points.map(([x, z]) => Math.hypot(x - center[0], z - center[1])));
    controls.target.set(center[0], height / 2, center[1]);
    camera.position.copy(controls.target).addScaledVector(DIRECTION, Math.max(LEAST_DISTANCE_M, reach * 2.6));
  }
}
