/*
 * Replaces groups of similar plain boxes with instanced meshes to save draw calls. It first
 * collects all nodes of three model groups, then sorts the children of each node by a merge key,
 * and turns every group that is large enough into one mesh under the same parent. A unit box plays
 * two parts: it is the reference that tells whether a geometry is still an untouched box, and it
 * is the geometry that all instanced meshes share. Each box's own size therefore moves into its
 * instance matrix.
 */
import { BoxGeometry, InstancedMesh, type Material, Matrix4, type Mesh, type Object3D } from 'three';
import { groupBy } from '../../core/group-by';
import type { SceneModel, StaticBatches } from '../contracts/scene-model';
import { copyMeshSettings, isOriginalShaderPatched, mergeableMaterial, mergeKeyOf } from './plain-meshes';

const MIN_BOXES = 4;
const MERGEABLE_KEYS = new Set(['featureId']);
/**
 * Flags that three.js sets on its materials. Subclasses inherit them, so a `MeshPhysicalMaterial`
 * passes as a standard material, while a `ShaderMaterial` has none of them and is refused.
 */
const MATERIAL_KINDS = [
  'isMeshStandardMaterial',
  'isMeshPhongMaterial',
  'isMeshLambertMaterial',
  'isMeshBasicMaterial',
];
/**
 * Relative to the size of the box along the axis: for a width of 2, a vertex may be off by 2e-5.
 */
const TOLERANCE = 1e-5;

type Box = Mesh<BoxGeometry>;

/**
 * Draws similar boxes of one parent as instances of a single mesh. Boxes that have a name, or `userData` other than
 * `featureId`, stay as they are, so that other code can still find them.
 */
export function instanceStaticBoxes(model: Pick<SceneModel, 'groups' | 'selectables' | 'features'>): StaticBatches {
  const { buildings, gates, roads } = model.groups;
  const keptObjects = new Set<Object3D>([...model.selectables, ...model.features.values()]);
  // The nodes are listed before anything changes, because the loop below removes and adds
  // children, which must not happen during a traversal.
  const parents: Object3D[] = [];
  for (const group of [buildings, gates, roads]) group.traverse((node) => parents.push(node));

  const unitBox = new BoxGeometry(1, 1, 1);
  const scale = new Matrix4();
  let replacedBoxCount = 0;
  let instancedMeshCount = 0;
  /** Returns undefined for everything that is not a plain box. `groupBy` leaves it out. */
  const keyOfPlainBox = (child: Object3D) =>
    !keptObjects.has(child) && isPlainBox(child, unitBox) ? mergeKeyOf(child) : undefined;

  for (const parent of parents) {
    for (const boxes of groupBy(parent.children, keyOfPlainBox).values() as Iterable<Box[]>) {
      if (boxes.length < MIN_BOXES) continue;
      // The first box stands for its whole group, here and for the copied settings, so the merge
      // key must differ wherever material or settings do.
      const instances = new InstancedMesh(unitBox, boxes[0]!.material, boxes.length);
      instances.name = 'Static structure instances';
      copyMeshSettings(boxes[0]!, instances);
      boxes.forEach((box, index) => {
        const { width, height, depth } = box.geometry.parameters;
        // The product is `box.matrix` times the scale: the size applies along the box's own axes
        // first, then its rotation and position. The other way round, a rotated box would be
        // stretched along the parent's axes. The local matrix is sufficient because the new mesh
        // gets the same parent, but it must be up to date by now.
        instances.setMatrixAt(index, scale.makeScale(width, height, depth).premultiply(box.matrix));
      });
      // Both bounds are derived from the instance matrices, so they must be computed after the
      // last `setMatrixAt`.
      instances.computeBoundingBox();
      instances.computeBoundingSphere();
      parent.remove(...boxes);
      parent.add(instances);
      replacedBoxCount += boxes.length;
      instancedMeshCount += 1;
    }
  }
  // Once a mesh has been created, the unit box belongs to the scene and must stay alive.
  if (instancedMeshCount === 0) unitBox.dispose();
  return {
    meshes: replacedBoxCount,
    draws: instancedMeshCount,
    savedDraws: replacedBoxCount - instancedMeshCount,
  };
}

function isPlainBox(child: Object3D, unitBox: BoxGeometry): child is Box {
  const mayBeUsedByOtherCode = child.name !== '' || !child.matrixAutoUpdate;
  if (mayBeUsedByOtherCode) return false;
  const material = mergeableMaterial(child, MERGEABLE_KEYS);
  return (
    material !== undefined &&
    material.opacity === 1 &&
    MATERIAL_KINDS.some((kind) => (material as Material & Record<string, unknown>)[kind] === true) &&
    !isOriginalShaderPatched(material) &&
    isPlainBoxGeometry((child as Mesh).geometry as BoxGeometry, unitBox)
  );
}

/** Whether the geometry is a box of three.js without subdivisions, and its vertices have not been changed since. */
function isPlainBoxGeometry(geometry: BoxGeometry, unitBox: BoxGeometry): boolean {
  if (geometry.type !== 'BoxGeometry') return false;
  // The parameters keep the values given to the constructor even if vertices are edited later,
  // which is why the arrays are compared as well.
  const { width, height, depth, widthSegments, heightSegments, depthSegments } = geometry.parameters;
  if (widthSegments !== 1 || heightSegments !== 1 || depthSegments !== 1) return false;
  // Written as a negated test so that NaN is refused too, not just zero and negative sizes.
  if (!(width > 0 && height > 0 && depth > 0)) return false;
  const size = [width, height, depth];
  const { position, normal, uv } = geometry.attributes;
  const unit = unitBox.attributes;
  return (
    areEqual(geometry.index?.array, unitBox.index!.array) &&
    areEqual(normal?.array, unit['normal']!.array) &&
    areEqual(uv?.array, unit['uv']!.array) &&
    areEqualWhenScaled(position?.array, unit['position']!.array, size)
  );
}

const areEqual = (values: ArrayLike<number> | undefined, others: ArrayLike<number>): boolean =>
  areEqualWhenScaled(values, others, [1]);

/** Whether `values` are `originals` times `factors`. The list of factors is repeated as often as necessary. */
function areEqualWhenScaled(
  values: ArrayLike<number> | undefined,
  originals: ArrayLike<number>,
  factors: readonly number[],
): boolean {
  if (values?.length !== originals.length) return false;
  for (let index = 0; index < originals.length; index += 1) {
    // With three factors, the index cycles through x, y and z: index 4 is the y of the second
    // vertex and takes the height.
    const factor = factors[index % factors.length]!;
    if (Math.abs(values[index]! - originals[index]! * factor) > TOLERANCE * factor) return false;
  }
  return true;
}
