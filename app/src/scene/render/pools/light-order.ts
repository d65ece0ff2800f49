import type { Object3D, SpotLight } from 'three';

const isDark = ({ intensity, color: { r, g, b } }: SpotLight): boolean => intensity * (r + g + b) === 0;

const dark: Object3D[] = [];

/**
 * Moves dark spotlights to the end, because shaders stop at the first dark one (see `LIT_SPOTS`). Spotlights below
 * other objects are not checked and count as lit.
 */
export function putDarkSpotsLast(objects: Object3D[]): void {
  let kept = 0;
  for (const object of objects) {
    if (object.type === 'SpotLight' && isDark(object as SpotLight)) dark.push(object);
    else objects[kept++] = object;
  }
  for (const object of dark) objects[kept++] = object;
  dark.length = 0;
}
