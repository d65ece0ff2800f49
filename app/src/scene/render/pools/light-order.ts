import type { Object3D, SpotLight } from 'three';

const isDark = ({ intensity, color: { r, g, b } }: SpotLight): boolean => intensity * (r + g + b) === 0;

const darkLights: Object3D[] = [];

/**
 * Moves dark spotlights to the end, because shaders stop at the first dark one (see `LIT_SPOTS_LOOP`). Looks only at
 * the listed objects: a group stays in front, because it may contain a lit spotlight.
 */
export function putDarkSpotsLast(objects: Object3D[]): void {
  let keptCount = 0;
  for (const object of objects) {
    if (object.type === 'SpotLight' && isDark(object as SpotLight)) darkLights.push(object);
    else objects[keptCount++] = object;
  }
  for (const object of darkLights) objects[keptCount++] = object;
  darkLights.length = 0;
}
