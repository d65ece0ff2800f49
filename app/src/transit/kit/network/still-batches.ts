import {
  BufferAttribute,
  BufferGeometry,
  InstancedMesh,
  type Material,
  Mesh,
  type MeshBasicMaterial,
  type Object3D,
} from 'three';
import { groupBy } from '../../../core/group-by';
import { createMeshBatch } from '../../../scene/blocks/geometry/mesh-batch';
import { type SlicedBuild, withoutPauses } from '../../../scene/blocks/geometry/sliced-build';
import { type DistanceFlags, hideBeyond } from '../../../scene/contracts/drawing';
import { freezeMatrices } from '../../../scene/contracts/frozen-matrices';

/** Says that a material never changes and is nothing but a colour: then it shares a draw with the others of its kind. */
export function plainColour<Paint extends Material>(material: Paint): Paint {
  material.userData['plainColour'] = true;
  return material;
}

const isPlain = ({ userData }: Material): boolean => userData['plainColour'] === true;

function drawKey({ material, renderOrder }: Mesh): string {
  const { type, transparent, side, uuid } = material as Material;
  return `${renderOrder}|${isPlain(material as Material) ? [type, transparent, side] : uuid}`;
}

/**
 * Draws all meshes under `root` with one draw for each material, or each kind of plain colour, however many stations
 * they are. Each can still be tapped, but none moved or hidden alone: hide `root`, or a material by its `visible`.
 */
export const batchStillMeshes = withoutPauses(mergeStaticMeshesInSlices);

export function* mergeStaticMeshesInSlices(root: Object3D): SlicedBuild<void> {
  const meshes: Mesh[] = [];
  root.traverse((part) => {
    if (part instanceof Mesh && !(part instanceof InstancedMesh) && !Array.isArray(part.material)) meshes.push(part);
  });
  for (const members of groupBy(meshes, drawKey).values()) {
    if (members.length < 2) continue;
    if (isPlain(members[0].material as Material)) bakeColours(members);
    const together = createMeshBatch(root, members[0].name);
    members.forEach(together.add);
    together.refresh();
    const drawn = root.children.at(-1)!;
    drawn.renderOrder = members[0].renderOrder;
    limitSight(drawn, members);
    yield;
  }
  freezeMatrices(root);
}

/** The whole is drawn as far as its farthest part. */
function limitSight(drawn: Object3D, members: readonly Mesh[]): void {
  const metres = Math.max(...members.map(({ userData }) => (userData as DistanceFlags).seenWithin ?? Infinity));
  if (metres < Infinity) hideBeyond(metres, drawn);
  for (const { userData } of members) delete (userData as DistanceFlags).seenWithin;
}

function bakeColours(members: readonly Mesh[]): void {
  const shared = (members[0].material as MeshBasicMaterial).clone();
  shared.setValues({ color: 0xffffff, opacity: 1, vertexColors: true });
  for (const mesh of members) {
    const { color, opacity } = mesh.material as MeshBasicMaterial;
    const paint = shared.transparent ? [...color.toArray(), opacity] : color.toArray();
    const { attributes, index } = mesh.geometry;
    const colours = new Float32Array(attributes['position'].count * paint.length);
    for (let at = 0; at < colours.length; at += paint.length) colours.set(paint, at);
    mesh.geometry = new BufferGeometry() // the old one may be a ghost's, too
      .setIndex(index)
      .setAttribute('position', attributes['position'])
      .setAttribute('color', new BufferAttribute(colours, paint.length));
    if (attributes['normal']) mesh.geometry.setAttribute('normal', attributes['normal']);
    mesh.material = shared;
  }
}
