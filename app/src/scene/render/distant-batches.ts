import {
  Box3,
  type BufferAttribute,
  type BufferGeometry,
  Group,
  type InterleavedBufferAttribute,
  MathUtils,
  type Matrix4,
  Mesh,
  type Object3D,
  type PerspectiveCamera,
  Sphere,
} from 'three';
import { mergeGeometries } from 'three/addons/utils/BufferGeometryUtils.js';
import { groupBy } from '../../core/group-by';
import { copyGeometry } from '../blocks/geometry/surface-geometry';
import type { SceneModel } from '../contracts/scene-model';
import { copyMeshSettings, hasFacadeShader, mergeableMaterial, mergeKeyOf } from './plain-meshes';

type Attribute = BufferAttribute | InterleavedBufferAttribute;
/** A mesh as it was when it was merged, for detecting later changes. */
type MergedSource = {
  mesh: Mesh;
  matrix: Matrix4;
  geometry: BufferGeometry;
  attributes: { name: string; attribute: Attribute; version: number }[];
  index: BufferAttribute | null;
  indexVersion: number;
};
type Batch = {
  sources: MergedSource[];
  /** Contains the original meshes. Visible while the camera is near. */
  detail: Group;
  /** All original meshes merged into one. Visible while the camera is far away. */
  merged: Mesh;
  isFar: boolean;
};

export type DistantBatches = {
  readonly stats: {
    batches: number;
    sourceMeshes: number;
    farBatches: number;
    /** Far batches that are not drawn, because they are smaller than a pixel. */
    subpixelBatches: number;
    /** Draw calls saved by the far batches in the current frame. */
    savedCalls: number;
  };
  readonly entries: readonly Batch[];
  update(camera: PerspectiveCamera, viewportHeight: number, now: number): void;
};

const MIN_MESHES = 4;
const NODES_PER_SLICE = 48;
const INTERVAL_MS = 150;
/**
 * Distance from which a near batch becomes far (`enter`), and below which it becomes near again (`leave`), metres. They
 * differ, so that a batch does not flicker between both.
 */
const FAR_M = { leave: 1300, enter: 1600 };
/** A batch counts as far only beyond this multiple of its radius, so that large ones keep their details for longer. */
const MIN_FAR_DISTANCE_RADII = 5;
/** Far batches that look smaller than this are not drawn. */
const MIN_SIZE_PX = 0.28;
const MATRIX_TOLERANCE = 1e-6;
/** Meshes with any other `userData` are not merged, because other code may look for them. */
const MERGEABLE_KEYS = new Set(['featureId', 'genericFacadeCandidate', 'genericRoofCandidate']);

/**
 * Merges groups of static meshes into one mesh each. While the camera is far away, that mesh is drawn instead of them.
 */
export async function createDistantBatches(
  model: Pick<SceneModel, 'groups' | 'selectables'>,
  {
    yieldControl = () => new Promise<void>((done) => setTimeout(done, 0)),
    maxViewDistanceM = Infinity,
  }: {
    yieldControl?(): Promise<unknown>;
    /** Maximum distance at which the camera sees anything, metres. */
    maxViewDistanceM?: number;
  } = {},
): Promise<DistantBatches> {
  const { buildings, gates, roads } = model.groups;
  const selectables = new Set(model.selectables);
  const nodes: Object3D[] = [];
  for (const group of [buildings, gates, roads]) group.traverse((node) => nodes.push(node));

  const entries: Batch[] = [];
  // `groupBy` leaves out children without a key.
  const batchKeyUnlessSelectable = (child: Object3D) => (selectables.has(child) ? undefined : batchKey(child));
  for (const [index, node] of nodes.entries()) {
    for (const meshes of groupBy(node.children, batchKeyUnlessSelectable).values() as Iterable<Mesh[]>) {
      if (meshes.length < MIN_MESHES) continue;
      const farFromM = MIN_FAR_DISTANCE_RADII * boundingRadiusOf(meshes);
      if (farFromM >= maxViewDistanceM) continue; // the camera never sees it from far away
      const batch = mergeMeshes(node, meshes);
      if (batch) entries.push(batch);
    }
    if ((index + 1) % NODES_PER_SLICE === 0) await yieldControl();
  }

  const stats = {
    batches: entries.length,
    sourceMeshes: entries.reduce((sum, { sources }) => sum + sources.length, 0),
    farBatches: 0,
    subpixelBatches: 0,
    savedCalls: 0,
  };
  const sphere = new Sphere();
  let lastUpdate = -Infinity;

  function update(camera: PerspectiveCamera, viewportHeight: number, now: number): void {
    if (now - lastUpdate < INTERVAL_MS) return;
    lastUpdate = now;
    stats.farBatches = stats.subpixelBatches = stats.savedCalls = 0;
    const pixelsAtOneMetre = viewportHeight / (2 * Math.tan(MathUtils.degToRad(camera.fov) / 2));
    for (const batch of entries) {
      const { merged, detail, sources } = batch;
      sphere.copy(merged.geometry.boundingSphere!).applyMatrix4(merged.matrixWorld);
      const distance = Math.max(1, camera.position.distanceTo(sphere.center));
      const farFromM = Math.max(batch.isFar ? FAR_M.leave : FAR_M.enter, MIN_FAR_DISTANCE_RADII * sphere.radius);
      batch.isFar = distance > farFromM && isUnchanged(batch); // a changed batch shows its original meshes again
      const sizePx = (2 * sphere.radius * pixelsAtOneMetre) / distance;
      const isDrawn = batch.isFar && sizePx > MIN_SIZE_PX;
      detail.visible = !batch.isFar;
      merged.visible = isDrawn;
      if (!batch.isFar) continue;
      stats.farBatches += 1;
      stats.savedCalls += sources.length - (isDrawn ? 1 : 0);
      if (!isDrawn) stats.subpixelBatches += 1;
    }
  }

  return { stats, entries, update };
}

/** Returns a key that is equal for meshes that can be merged, or undefined if the object cannot be merged. */
function batchKey(child: Object3D): string | undefined {
  const material = mergeableMaterial(child, MERGEABLE_KEYS);
  if (!material || (material as { wireframe?: boolean }).wireframe || hasFacadeShader(material)) return undefined;
  const mesh = child as Mesh;
  const { attributes, index, drawRange } = mesh.geometry;
  const position = attributes['position'];
  const drawsWholeShape = position && drawRange.start === 0 && drawRange.count >= (index ?? position).count;
  if (!drawsWholeShape) return undefined;
  const layout = Object.entries(attributes)
    .map(([name, { array, itemSize, normalized }]) => `${name}:${itemSize}:${normalized}:${array.constructor.name}`)
    .sort();
  return [mergeKeyOf(mesh), index !== null, ...layout].join('|');
}

function boundingRadiusOf(meshes: readonly Mesh[]): number {
  const bounds = new Box3();
  const meshBounds = new Box3();
  for (const { geometry, matrix } of meshes) {
    if (!geometry.boundingBox) geometry.computeBoundingBox();
    bounds.union(meshBounds.copy(geometry.boundingBox!).applyMatrix4(matrix));
  }
  return bounds.getBoundingSphere(new Sphere()).radius;
}

function mergeMeshes(node: Object3D, meshes: Mesh[]): Batch | undefined {
  const copies = meshes.map(({ geometry, matrix }) => {
    const copy = copyGeometry(geometry).applyMatrix4(matrix);
    copy.clearGroups();
    return copy;
  });
  const geometry = mergeGeometries(copies);
  for (const copy of copies) copy.dispose();
  if (!geometry) return undefined;
  geometry.computeBoundingSphere();

  const merged = new Mesh(geometry, meshes[0]!.material);
  copyMeshSettings(meshes[0]!, merged);
  merged.name = 'Distant static geometry batch';
  merged.userData['distantContextBatch'] = true;
  merged.visible = false;
  const detail = new Group();
  detail.name = 'Original static meshes for close view';
  detail.add(...meshes);
  node.add(detail, merged);
  node.updateWorldMatrix(true, true);
  return { sources: meshes.map(recordSource), detail, merged, isFar: false };
}

const recordSource = (mesh: Mesh): MergedSource => ({
  mesh,
  matrix: mesh.matrix.clone(),
  geometry: mesh.geometry,
  attributes: Object.entries(mesh.geometry.attributes).map(([name, attribute]) => ({
    name,
    attribute,
    version: versionOf(attribute),
  })),
  index: mesh.geometry.index,
  indexVersion: mesh.geometry.index?.version ?? 0,
});

/** Whether all original meshes still look as they did when they were merged. */
function isUnchanged({ merged, sources }: Batch): boolean {
  for (const { mesh, matrix, geometry, attributes, index, indexVersion } of sources) {
    if (!mesh.visible || mesh.material !== merged.material || mesh.geometry !== geometry) return false;
    if (geometry.index !== index || (index?.version ?? 0) !== indexVersion) return false;
    for (const { name, attribute, version } of attributes) {
      if (geometry.attributes[name] !== attribute || versionOf(attribute) !== version) return false;
    }
    for (let element = 0; element < 16; element += 1) {
      if (Math.abs(mesh.matrix.elements[element]! - matrix.elements[element]!) > MATRIX_TOLERANCE) return false;
    }
  }
  return true;
}

const versionOf = (attribute: Attribute): number => ('data' in attribute ? attribute.data.version : attribute.version);
