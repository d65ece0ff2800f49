import type { Object3D, SpotLight } from 'three';

const isUnlit = ({ intensity, color: { r, g, b } }: SpotLight): boolean => intensity * (r + g + b) === 0;

const unlitSpotlights: Object3D[] = [];

/**
 * Moves spotlights that are switched off to the end, because shaders stop at the first one (see `LIT_SPOTS_LOOP`).
 * Groups stay in front, because they may contain a spotlight that is on.
 */
export function moveUnlitSpotlightsToEnd(objects: Object3D[]): void {
  let keptCount = 0;
  for (const object of objects) {
    if (object.type === 'SpotLight' && isUnlit(object as SpotLight)) unlitSpotlights.push(object);
    else objects[keptCount++] = object;
  }
  for (const object of unlitSpotlights) objects[keptCount++] = object;
  unlitSpotlights.length = 0;
}
