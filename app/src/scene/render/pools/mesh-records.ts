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
import { NOT_TESTED } from './camera-view';
import { canDrawInAnyOrder, isPlainMaterial, plainAttributes, plainLookKey } from './looks';
import type { Piece, PooledMesh } from './pool';
import { type ElementRange, instancesOf } from './shapes';

/** Larger meshes are drawn individually: copying them would cost memory and time, and save only one draw call. */
const MAX_VERTICES = 40_000;

/** Objects with `sorted` materials must be drawn in the order of their distances, and therefore individually. */
type Transparency = 'opaque' | 'unsorted' | 'sorted';

function transparencyOf(material: Material): Transparency {
  if (!material.transparent) return 'opaque';
  return canDrawInAnyOrder(material) ? 'unsorted' : 'sorted';
}

/**
 * The part of a mesh that is drawn with one material. A mesh with several materials has several sections, often in
 * different pools.
 */
export type Section = {
  assignedMaterial: Material;
  /**
   * `assignedMaterial` itself or, if that is a proxy (see `createMaterialProxy`), the material that it wraps. Proxies
   * are slower to read.
   */
  material: MeshStandardMaterial;
  /** Index in the mesh's list of materials, or −1 if it has a single material. */
  materialIndex: number;
  /** The material's `version` when `poolKey` was last checked. */
  checkedVersion: number;
  /** The material's `map` when the mesh was examined. */
  map: unknown;
  transparency: Transparency;
  /** Whether pools can draw it together with sections of other colours (see `isPlainMaterial`). */
  hasPlainMaterial: boolean;
  /** Sections with the same key can share a pool. */
  poolKey: string;
  /** Names of the vertex attributes that the material reads. */
  attributes: string[];
  range: ElementRange;
  /** The copy of the section in its pool. */
  piece?: Piece;
};

/** A mesh as it was when it was last examined. It is drawn individually if it has no sections. */
export type MeshRecord = PooledMesh & {
  mesh: Mesh;
  assignedMaterial: Mesh['material'];
  geometry: BufferGeometry;
  /** Everything that contains the shape: the attributes, the index and the positions of instances. */
  buffers: BufferAttribute[];
  /** Result of `sumOfVersions` when the mesh was examined. */
  versionSum: number;
  receiveShadow: boolean;
  renderOrder: number;
  matrix: Matrix4;
  sections: Section[];
  isPooled: boolean;
  /** A record of the mesh with its changed look. It replaces this one as soon as its pools can draw it. */
  replacement?: MeshRecord;
  /**
   * How often the shape has been rewritten, or the mesh has moved although its pool does not support that. Meshes that
   * keep changing are drawn individually.
   */
  changeCount: number;
};

/**
 * Replaces an infinite `drawRange.count`, and is larger than any shape's. It keeps the sums in `sumOfVersions` small
 * integers, for which JavaScript allocates no memory.
 */
const MAX_INDEX_COUNT = 2 ** 29;

/**
 * Returns a number that changes whenever the shape is written to. It is a sum, because comparing each value in every
 * frame would take longer. Only changes that cancel each other out would be missed.
 */
export function sumOfVersions({ mesh, buffers, geometry }: MeshRecord): number {
  let sum =
    (instancesOf(mesh)?.count ?? 0) + Math.min(geometry.drawRange.count, MAX_INDEX_COUNT) + geometry.drawRange.start;
  for (const buffer of buffers) sum += buffer.version;
  return sum;
}

export function createMeshRecord(mesh: Mesh, changeCount: number): MeshRecord {
  const { geometry, material: assignedMaterial, receiveShadow, renderOrder } = mesh;
  const instances = instancesOf(mesh);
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
    versionSum: 0,
    receiveShadow,
    renderOrder,
    matrix,
    sections: [],
    isPooled: false,
    changeCount,
  };
  record.versionSum = sumOfVersions(record);
  record.sections = describeSections(mesh);
  return record;
}

/** Returns the sections of a mesh, or none if any part of the mesh must be drawn individually. */
function describeSections(mesh: Mesh): Section[] {
  if (!canBeCopied(mesh)) return [];
  const { geometry, material } = mesh;
  const { drawRange } = geometry;
  const elementCount = (geometry.index ?? geometry.attributes['position']!).count;
  const drawnEnd = Math.min(elementCount, drawRange.start + drawRange.count);
  const groups = Array.isArray(material) ? geometry.groups : [{ start: 0, count: drawnEnd, materialIndex: -1 }];
  const sections = groups.map(({ start: groupStart, count: groupCount, materialIndex = 0 }) => {
    const start = Math.max(groupStart, drawRange.start);
    const end = Math.min(groupStart + groupCount, drawnEnd);
    const assignedMaterial = Array.isArray(material) ? material[materialIndex] : material;
    return assignedMaterial && describeSection(mesh, assignedMaterial, materialIndex, { start, count: end - start });
  });
  return sections.every((section) => section !== undefined) ? sections : [];
}

function canBeCopied(mesh: Mesh): boolean {
  const { geometry, matrixWorld } = mesh;
  const instances = instancesOf(mesh);
  if (!usesStandardRendering(mesh) || 'isInstancedBufferGeometry' in geometry || instances?.instanceColor) return false;
  const isMirrored = matrixWorld.determinant() <= 0; // three.js reverses the faces of mirrored meshes
  if (isMirrored) return false;
  const copiedVertexCount = (geometry.attributes['position']?.count ?? 0) * (instances?.count ?? 1);
  return copiedVertexCount > 0 && copiedVertexCount <= MAX_VERTICES;
}

function describeSection(
  mesh: Mesh,
  assignedMaterial: Material,
  materialIndex: number,
  range: ElementRange,
): Section | undefined {
  const material = originalMaterial(assignedMaterial) as MeshStandardMaterial;
  if (material.wireframe || 'isShaderMaterial' in material || range.count <= 0) return undefined;
  const hasPlainMaterial = isPlainMaterial(assignedMaterial);
  // Custom shaders may read vertex positions in the mesh's own coordinates. A pool would have to change these, because
  // each instance has a position of its own.
  if (!hasPlainMaterial && instancesOf(mesh)) return undefined;
  const attributes = hasPlainMaterial
    ? plainAttributes(assignedMaterial, mesh)
    : Object.keys(mesh.geometry.attributes).sort();
  const layout = attributes.map((name) => name + mesh.geometry.attributes[name].itemSize);
  const look = hasPlainMaterial
    ? plainLookKey(assignedMaterial)
    : `${assignedMaterial.uuid} ${mesh.matrixWorld.elements}`;
  const poolKey = [look, layout, hasPlainMaterial || mesh.receiveShadow, mesh.renderOrder].join('|');
  return {
    assignedMaterial,
    material,
    materialIndex,
    checkedVersion: material.version,
    map: material.map,
    transparency: transparencyOf(material),
    hasPlainMaterial,
    poolKey,
    attributes,
    range,
  };
}

/**
 * Whether the mesh still has the same materials, geometry and settings. Called for every mesh in every frame, so it
 * must be fast.
 */
export function hasSameLook({
  mesh,
  assignedMaterial,
  geometry,
  receiveShadow,
  renderOrder,
  sections,
}: MeshRecord): boolean {
  if (mesh.material !== assignedMaterial || mesh.geometry !== geometry) return false;
  if (mesh.receiveShadow !== receiveShadow || mesh.renderOrder !== renderOrder) return false;
  for (const section of sections) {
    const { material, materialIndex } = section;
    if (materialIndex >= 0 && (assignedMaterial as Material[])[materialIndex] !== section.assignedMaterial)
      return false;
    if (material.map !== section.map || transparencyOf(material) !== section.transparency) return false;
    if (!hasSamePoolKey(mesh, section)) return false;
  }
  return true;
}

/**
 * Whether the section still belongs to its pool. This is checked only after `material.version` has increased. Even then
 * the key is often the same: the version also increases when, for example, shadows are switched off.
 */
function hasSamePoolKey(mesh: Mesh, section: Section): boolean {
  const { assignedMaterial, material, materialIndex, range, poolKey, checkedVersion } = section;
  // three.js raises the version of a transparent two-sided material whenever it draws it.
  const isVersionMeaningless = material.transparent;
  if (isVersionMeaningless || material.version === checkedVersion) return true;
  const hasSameKey = describeSection(mesh, assignedMaterial, materialIndex, range)?.poolKey === poolKey;
  if (hasSameKey) section.checkedVersion = material.version;
  return hasSameKey;
}

export function isPoolable({ sections }: MeshRecord): boolean {
  for (const { material, hasPlainMaterial, transparency } of sections) {
    const canPoolDraw = transparency === 'opaque' || (transparency === 'unsorted' && hasPlainMaterial);
    if (!canPoolDraw || !material.visible) return false;
  }
  return sections.length > 0;
}
