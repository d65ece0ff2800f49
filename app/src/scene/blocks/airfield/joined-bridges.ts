import { type Material, Mesh, type Object3D } from 'three';
import { groupBy } from '../../../core/group-by';
import type { SceneModel } from '../../contracts/scene-model';
import { mergeAndDispose } from '../geometry/join-geometries';
import { copyGeometry } from '../geometry/surface-geometry';

type Part = { mesh: Mesh; owner: Object3D; planned: boolean };

/**
 * Draws the fixed parts of all bridges in one mesh a material, where each would cost a draw call. A tap still tells whose
 * bridge it hit. Only for when the moving ends have replaced theirs: afterwards no part can be hidden any more.
 */
export function joinFixedBridges({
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
  for (const alike of groupBy(parts, drawingOf).values()) {
    const joined = joinParts(alike);
    gates.add(joined);
    selectables.push(joined);
    if (alike[0].planned) planned.push(joined);
  }
}

const isFixedPart = ({ userData }: Object3D): boolean =>
  userData.boardingSegment !== undefined || userData.boardingTip !== undefined;

/** The same for parts that may be drawn together. */
function drawingOf({ mesh, planned }: Part): string {
  const { castShadow, receiveShadow, geometry } = mesh;
  const layout = [geometry.index !== null, ...Object.keys(geometry.attributes)];
  return [planned, (mesh.material as Material).uuid, castShadow, receiveShadow, ...layout].join();
}

function joinParts(parts: readonly Part[]): Mesh {
  let faces = 0;
  const ranges: { owner: Object3D; end: number }[] = [];
  const placed = parts.map(({ mesh, owner }) => {
    const geometry = copyGeometry(mesh.geometry);
    for (let part: Object3D = mesh; part !== owner.parent; part = part.parent!) {
      part.updateMatrix();
      geometry.applyMatrix4(part.matrix);
    }
    faces += (geometry.index ?? geometry.getAttribute('position')).count / 3;
    ranges.push({ owner, end: faces });
    mesh.removeFromParent();
    return geometry;
  });
  const joined = new Mesh(mergeAndDispose(placed), parts[0].mesh.material);
  joined.name = 'Fixed boarding bridges';
  joined.userData.boardingSegments = [...new Set(parts.flatMap(({ mesh }) => mesh.userData.boardingSegment ?? []))];
  joined.castShadow = parts[0].mesh.castShadow;
  joined.receiveShadow = parts[0].mesh.receiveShadow;
  joined.raycast = (raycaster, hits) => {
    const first = hits.length;
    Mesh.prototype.raycast.call(joined, raycaster, hits);
    for (const hit of hits.slice(first)) hit.object = ranges.find(({ end }) => hit.faceIndex! < end)!.owner;
  };
  return joined;
}
