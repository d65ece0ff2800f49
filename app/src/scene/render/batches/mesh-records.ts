import {
  type BufferAttribute,
  type BufferGeometry,
  type Material,
  Matrix4,
  type Mesh,
  type MeshStandardMaterial,
  Sphere,
} from 'three';
import { originalMaterial } from '../material-proxy';
import { usesStandardRendering } from '../plain-meshes';
import type { BatchedMeshState, BatchItem } from './batch';
import { NOT_TESTED } from './camera-view';
import { isMixableMaterial, listUsedAttributes, mixableMaterialKey, needsSorting } from './materials';
import { asInstancedMesh, type ElementRange } from './shapes';

/** Larger meshes are drawn individually: copying them would cost memory and time, and save only one draw call. */
const MAX_VERTICES = 40_000;

/** Objects that need sorting must be drawn in the order of their distances, and therefore individually. */
type Transparency = 'opaque' | 'any-order' | 'needs-sorting';

function transparencyOf(material: Material): Transparency {
  if (!material.transparent) return 'opaque';
  return needsSorting(material) ? 'needs-sorting' : 'any-order';
}

/** The part of a mesh that is drawn with one material. The submeshes of a mesh are often in different batches. */
export type Submesh = {
  assignedMaterial: Material;
  /**
   * `assignedMaterial` itself or, if that is a proxy (see `createMaterialProxy`), the material that it wraps. Proxies
   * are slower to read.
   */
  material: MeshStandardMaterial;
  /** Index in the mesh's list of materials, or −1 if it has a single material. */
  materialIndex: number;
  /** The material's `version` when `batchKey` was last checked. */
  checkedVersion: number;
  /** The material's `map` when this record was created. */
  map: unknown;
  transparency: Transparency;
  /** Whether a batch can draw it together with submeshes of other colours (see `isMixableMaterial`). */
  hasMixableMaterial: boolean;
  /** Submeshes with the same key can share a batch. */
  batchKey: string;
  /** Names of the vertex attributes that the material reads. */
  attributes: string[];
  range: ElementRange;
  /** The copy of this submesh in its batch. Undefined while it is in none. */
  item?: BatchItem;
};

/**
 * A mesh as it was when this record was created. Batches draw its `submeshes`. If there are none, three.js draws the
 * mesh individually.
 */
export type MeshRecord = BatchedMeshState & {
  mesh: Mesh;
  assignedMaterial: Mesh['material'];
  geometry: BufferGeometry;
  /** Everything that contains the shape: the attributes, the index and the positions of instances. */
  buffers: BufferAttribute[];
  /** Result of `shapeVersionOf` when this record was created. If it differs now, the shape has changed. */
  shapeVersion: number;
  receiveShadow: boolean;
  renderOrder: number;
  matrix: Matrix4;
  submeshes: Submesh[];
  isBatched: boolean;
  /** A record of the mesh with its new materials. It replaces this one as soon as its batches can draw it. */
  replacement?: MeshRecord;
  /** How often the mesh had to be copied again, because its shape or position has changed. */
  changeCount: number;
};

/**
 * Used instead of an infinite `drawRange.count`. No shape has so many indices, and the sums in `shapeVersionOf` remain
 * small integers, for which JavaScript allocates no memory.
 */
const MAX_INDEX_COUNT = 2 ** 29;

/**
 * Returns a number that changes whenever the shape is written to. It is a sum, because comparing each value in every
 * frame would take longer. Only changes that cancel each other out would be missed.
 */
export function shapeVersionOf({ mesh, buffers, geometry }: MeshRecord): number {
  const { start, count } = geometry.drawRange;
  let sum = (asInstancedMesh(mesh)?.count ?? 0) + Math.min(count, MAX_INDEX_COUNT) + start;
  for (const buffer of buffers) sum += buffer.version;
  return sum;
}

export function createMeshRecord(mesh: Mesh, changeCount = 0): MeshRecord {
  const { geometry, material: assignedMaterial, receiveShadow, renderOrder } = mesh;
  const instances = asInstancedMesh(mesh);
  const buffers = [...Object.values(geometry.attributes), geometry.index, instances?.instanceMatrix].flatMap(
    (buffer) => (buffer ? ['data' in buffer ? buffer.data : buffer] : []),
  ) as BufferAttribute[];
  const matrix = new Matrix4().copy(mesh.matrixWorld);
  const record: MeshRecord = {
    lastShownFrame: -1,
    staticPart: undefined,
    castsShadow: false,
    bounds: new Sphere(),
    cameraVisibility: { isVisible: false, viewId: NOT_TESTED },
    sunVisibility: { isVisible: false, viewId: NOT_TESTED },
    mesh,
    assignedMaterial,
    geometry,
    buffers,
    shapeVersion: 0,
    receiveShadow,
    renderOrder,
    matrix,
    submeshes: [],
    isBatched: false,
    changeCount,
  };
  record.shapeVersion = shapeVersionOf(record);
  record.submeshes = splitIntoSubmeshes(mesh);
  return record;
}

/** Returns no submeshes if any part of the mesh must be drawn individually. */
function splitIntoSubmeshes(mesh: Mesh): Submesh[] {
  if (!hasBatchableShape(mesh)) return [];
  const { geometry, material } = mesh;
  const { drawRange } = geometry;
  const elementCount = (geometry.index ?? geometry.attributes['position']!).count;
  const drawnEnd = Math.min(elementCount, drawRange.start + drawRange.count);
  const groups = Array.isArray(material) ? geometry.groups : [{ start: 0, count: drawnEnd, materialIndex: -1 }];
  const submeshes = groups.map(({ start: groupStart, count: groupCount, materialIndex = 0 }) => {
    const start = Math.max(groupStart, drawRange.start);
    const end = Math.min(groupStart + groupCount, drawnEnd);
    const assignedMaterial = Array.isArray(material) ? material[materialIndex] : material;
    return assignedMaterial && createSubmesh(mesh, assignedMaterial, materialIndex, { start, count: end - start });
  });
  return submeshes.every((submesh) => submesh !== undefined) ? submeshes : [];
}

function hasBatchableShape(mesh: Mesh): boolean {
  const { geometry, matrixWorld } = mesh;
  const instances = asInstancedMesh(mesh);
  if (!usesStandardRendering(mesh) || 'isInstancedBufferGeometry' in geometry || instances?.instanceColor) return false;
  const isMirrored = matrixWorld.determinant() <= 0; // three.js reverses the faces of mirrored meshes
  if (isMirrored) return false;
  const copiedVertexCount = (geometry.attributes['position']?.count ?? 0) * (instances?.count ?? 1);
  return copiedVertexCount > 0 && copiedVertexCount <= MAX_VERTICES;
}

/** Returns undefined if the submesh must be drawn individually. */
function createSubmesh(
  mesh: Mesh,
  assignedMaterial: Material,
  materialIndex: number,
  range: ElementRange,
): Submesh | undefined {
  const material = originalMaterial(assignedMaterial) as MeshStandardMaterial;
  if (material.wireframe || 'isShaderMaterial' in material || range.count <= 0) return undefined;
  const hasMixableMaterial = isMixableMaterial(assignedMaterial);
  // A batch adds the position of each instance to its vertices. Custom shaders may need the original vertices.
  if (!hasMixableMaterial && asInstancedMesh(mesh)) return undefined;
  const attributes = hasMixableMaterial
    ? listUsedAttributes(assignedMaterial, mesh)
    : Object.keys(mesh.geometry.attributes).sort();
  const layout = attributes.map((name) => name + mesh.geometry.attributes[name].itemSize);
  const materialKey = hasMixableMaterial
    ? mixableMaterialKey(assignedMaterial)
    : `${assignedMaterial.uuid} ${mesh.matrixWorld.elements}`;
  const batchKey = [materialKey, layout, hasMixableMaterial || mesh.receiveShadow, mesh.renderOrder].join('|');
  return {
    assignedMaterial,
    material,
    materialIndex,
    checkedVersion: material.version,
    map: material.map,
    transparency: transparencyOf(material),
    hasMixableMaterial,
    batchKey,
    attributes,
    range,
  };
}

/**
 * Whether the mesh still has the same materials, geometry and settings. Called for every mesh in every frame, so it
 * must be fast.
 */
export function areMaterialsAndGeometryUnchanged({
  mesh,
  assignedMaterial,
  geometry,
  receiveShadow,
  renderOrder,
  submeshes,
}: MeshRecord): boolean {
  if (mesh.material !== assignedMaterial || mesh.geometry !== geometry) return false;
  if (mesh.receiveShadow !== receiveShadow || mesh.renderOrder !== renderOrder) return false;
  for (const submesh of submeshes) {
    const { material, materialIndex } = submesh;
    if (materialIndex >= 0 && (assignedMaterial as Material[])[materialIndex] !== submesh.assignedMaterial)
      return false;
    if (material.map !== submesh.map || transparencyOf(material) !== submesh.transparency) return false;
    if (!isBatchKeyUnchanged(mesh, submesh)) return false;
  }
  return true;
}

/**
 * Whether the submesh still belongs to its batch. Its key is computed again only after `material.version` has
 * increased. Even then it is often the same, for example when shadows are switched off.
 */
function isBatchKeyUnchanged(mesh: Mesh, submesh: Submesh): boolean {
  const { assignedMaterial, material, materialIndex, range, batchKey, checkedVersion } = submesh;
  // three.js raises the version of a transparent two-sided material whenever it draws it.
  const mayDrawingRaiseVersion = material.transparent;
  if (mayDrawingRaiseVersion || material.version === checkedVersion) return true;
  const isUnchanged = createSubmesh(mesh, assignedMaterial, materialIndex, range)?.batchKey === batchKey;
  if (isUnchanged) submesh.checkedVersion = material.version;
  return isUnchanged;
}

/** Whether batches can draw all submeshes. */
export function isBatchable({ submeshes }: MeshRecord): boolean {
  for (const { material, hasMixableMaterial, transparency } of submeshes) {
    const canBatchDraw = transparency === 'opaque' || (transparency === 'any-order' && hasMixableMaterial);
    if (!canBatchDraw || !material.visible) return false;
  }
  return submeshes.length > 0;
}
