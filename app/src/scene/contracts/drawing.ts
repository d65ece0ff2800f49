import type { Object3D } from 'three';

/** Members of a mesh's `userData` by which it is hidden when it is far away. Distances are in metres. */
export type DistanceFlags = {
  /** Maximum distance at which the mesh is drawn. The render profile's `detailScale` is applied to it later. */
  maxDistance?: number;
  /** Marks the mapped buildings around the airport. They are drawn up to the render profile's `contextDistance`. */
  qualityContext?: boolean;
  /** Marks parapets, railings and posts along roads. While the camera is low, they are drawn only nearby. */
  closeContextRoad?: boolean;
  /** Maximum distance from the camera, whatever the members above allow. Beyond it the mesh is thinner than a pixel. */
  maxCameraDistance?: number;
  /**
   * Minimum distance from the camera. For simple meshes that replace a detailed one beyond this distance. Such a mesh
   * must be hidden when it is created.
   */
  minCameraDistance?: number;
};

/** Hides a mesh while the camera is farther away than this. Returns the mesh. */
export function hideBeyond<Drawn extends Object3D>(metres: number, mesh: Drawn): Drawn {
  (mesh.userData as DistanceFlags).maxCameraDistance = metres;
  return mesh;
}

/** Whether an object and all its parents are visible. */
export function isVisibleWithParents(object: Object3D): boolean {
  for (let part: Object3D | null = object; part; part = part.parent) if (!part.visible) return false;
  return true;
}
