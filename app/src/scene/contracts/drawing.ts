import type { Object3D } from 'three';

/**
 * What a builder sets in a mesh's user data so that the mesh is hidden when it is far away.
 * - `maxDistance`: seen up to so many metres, times the profile's detail scale
 * - `qualityContext`: context buildings, seen up to the profile's context distance
 * - `closeContextRoad`: parapets, railings and posts, thinned while the camera is low and near
 * - `seenWithin`: besides, never drawn while the camera itself is farther away: from there it is thinner than a pixel
 * - `seenBeyond`: drawn only then, in place of something that is seen within as many metres; its builder hides it
 */
export type DistanceFlags = {
  maxDistance?: number;
  qualityContext?: boolean;
  closeContextRoad?: boolean;
  seenWithin?: number;
  seenBeyond?: number;
};

/** Hides a mesh while the camera is farther away than this. Returns the mesh. */
export function hideBeyond<Drawn extends Object3D>(metres: number, mesh: Drawn): Drawn {
  (mesh.userData as DistanceFlags).seenWithin = metres;
  return mesh;
}

/** Whether an object and all its parents are visible. */
export function isShown(object: Object3D): boolean {
  for (let part: Object3D | null = object; part; part = part.parent) if (!part.visible) return false;
  return true;
}
