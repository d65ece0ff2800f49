import { type Material, Mesh, type Object3D } from 'three';
import { groupBy } from '../../../core/group-by';
import type { SceneModel } from '../../contracts/scene-model';
import { mergeAndRelease } from '../geometry/join-geometries';
import { copyGeometry } from '../geometry/surface-geometry';

type Part = { mesh: Mesh; owner: Object3D; planned: boolean };

/**
 * Draws the fixed parts of all bridges in one mesh a material, where each would cost a draw call. A tap still tells whose
 * bridge it hit. Only for when the moving ends have replaced theirs: afterwards no part can be hidden any more.
 */
export function mergeFixedBridges({
  groups: { gates },
  planned = [],
  selectables,
}: Pick<SceneModel, 'groups' | 'planned' | 'selectables'>): void {
  const parts: Part[] = [];
  for (const owner of gates.children) {
    owner.traverseVisible((mesh) => {
      if (!(mesh instanceof Mesh) || mesh === owner) return;
      // At Songshan a bridge is one group, and its segments are groups within it.
      if (isFixedPart(mesh) || owner.userData.bridgeId) parts.push({ mesh, owner, planned: planned.includes(owner) });
    });
  }
  for (const matchingParts of groupBy(parts, getMergeKey).values()) {
    const merged = mergeParts(matchingParts);
    gates.add(merged);
    selectables.push(merged);
    if (matchingParts[0].planned) planned.push(merged);
  }
}

const isFixedPart = ({ userData }: Object3D): boolean =>
  userData.boardingSegment !== undefined || userData.boardingTip !== undefined;

/** The same for parts that may be drawn together. */
function getMergeKey({ mesh, planned }: Part): string {
  const { castShadow, receiveShadow, geometry } = mesh;
  const layout = [geometry.index !== null, ...Object.keys(geometry.attributes)];
  return [planned, (mesh.material as Material).uuid, castShadow, receiveShadow, ...layout].join();
}

function mergeParts(parts: readonly Part[]): Mesh {
  let triangleCount = 0;
  const ranges: { owner: Object3D; end: number }[] = [];
  const geometries = parts.map(({ mesh, owner }) => {
    const geometry = copyGeometry(mesh.geometry);
    for (let part: Object3D = mesh; part !== owner.parent; part = part.parent!) {
      part.updateMatrix();
      geometry.applyMatrix4(part.matrix);
    }
    triangleCount += (geometry.index ?? geometry.getAttribute('position')).count / 3;
    ranges.push({ owner, end: triangleCount });
    mesh.removeFromParent();
    return geometry;
  });
  const merged = new Mesh(mergeAndRelease(geometries), parts[0].mesh.material);
  merged.name = 'Fixed boarding bridges';
  merged.userData.boardingSegments = [...new Set(parts.flatMap(({ mesh }) => mesh.userData.boardingSegment ?? []))];
  merged.castShadow = parts[0].mesh.castShadow;
  merged.receiveShadow = parts[0].mesh.receiveShadow;
  merged.raycast = (raycaster, hits) => {
    const first = hits.length;
    Mesh.prototype.raycast.call(merged, raycaster, hits);
    for (const hit of hits.slice(first)) hit.object = ranges.find(({ end }) => hit.faceIndex! < end)!.owner;
  };
  return merged;
}
