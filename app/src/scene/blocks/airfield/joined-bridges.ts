import { type Material, Mesh, type Object3D } from 'three';
import { groupBy } from '../../../core/group-by';
import type { SceneModel } from '../../contracts/scene-model';
import { mergeAndDispose } from '../geometry/join-geometries';
import { copyGeometry } from '../geometry/surface-geometry';

type BridgePart = { mesh: Mesh; bridge: Object3D; isPlanned: boolean };

/**
 * Merges the fixed parts of all bridges into one mesh for each material, to save draw calls. A tap still selects the
 * bridge that it hits. Call this after `createBoardingBridges`, which hides the fixed outer ends and adds movable ones:
 * parts can no longer be hidden once they are merged.
 */
export function mergeFixedBridges({
  groups: { gates },
  planned: plannedObjects = [],
  selectables,
}: Pick<SceneModel, 'groups' | 'planned' | 'selectables'>): void {
  const parts: BridgePart[] = [];
  for (const bridge of gates.children) {
    bridge.traverseVisible((mesh) => {
      if (!(mesh instanceof Mesh) || mesh === bridge) return;
      // `gates` also contains objects that are not bridges. Parts of bridges have a key, except at Songshan, where the
      // bridge itself has a `bridgeId`.
      const isPartOfBridge = hasBridgePartKey(mesh) || bridge.userData.bridgeId;
      if (isPartOfBridge) parts.push({ mesh, bridge, isPlanned: plannedObjects.includes(bridge) });
    });
  }
  for (const matchingParts of groupBy(parts, getMergeKey).values()) {
    const merged = mergeParts(matchingParts);
    gates.add(merged);
    selectables.push(merged);
    if (matchingParts[0].isPlanned) plannedObjects.push(merged);
  }
}

/** Whether a mesh has one of the keys from `bridge-keys.ts`. Only parts of fixed bridges have them. */
function hasBridgePartKey({ userData }: Object3D): boolean {
  const { boardingSegment: segmentKey, boardingTip: tipKey } = userData;
  return segmentKey !== undefined || tipKey !== undefined;
}

/** Returns the same key for parts that can be merged. */
function getMergeKey({ mesh, isPlanned }: BridgePart): string {
  const { castShadow, receiveShadow, geometry } = mesh;
  const layout = [geometry.index !== null, ...Object.keys(geometry.attributes)];
  return [isPlanned, (mesh.material as Material).uuid, castShadow, receiveShadow, ...layout].join();
}

function mergeParts(parts: readonly BridgePart[]): Mesh {
  let triangleCount = 0;
  const triangleRanges: { bridge: Object3D; end: number }[] = [];
  const geometries = parts.map(({ mesh, bridge }) => {
    const geometry = copyGeometry(mesh.geometry);
    for (let part: Object3D = mesh; part !== bridge.parent; part = part.parent!) {
      part.updateMatrix();
      geometry.applyMatrix4(part.matrix);
    }
    triangleCount += (geometry.index ?? geometry.getAttribute('position')).count / 3;
    triangleRanges.push({ bridge, end: triangleCount });
    mesh.removeFromParent();
    return geometry;
  });
  const merged = new Mesh(mergeAndDispose(geometries), parts[0].mesh.material);
  merged.name = 'Fixed boarding bridges';
  merged.userData.boardingSegments = [...new Set(parts.flatMap(({ mesh }) => mesh.userData.boardingSegment ?? []))];
  merged.castShadow = parts[0].mesh.castShadow;
  merged.receiveShadow = parts[0].mesh.receiveShadow;
  merged.raycast = (raycaster, hits) => {
    const earlierHits = hits.length;
    Mesh.prototype.raycast.call(merged, raycaster, hits);
    for (const hit of hits.slice(earlierHits))
      hit.object = triangleRanges.find(({ end }) => hit.faceIndex! < end)!.bridge;
  };
  return merged;
}
