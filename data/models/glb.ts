import {
  BufferGeometry,
  Color,
  FrontSide,
  InstancedMesh,
  Matrix4,
  Mesh,
  type MeshStandardMaterial,
  type Object3D,
  Vector3,
} from 'three';
import { mergeVertices } from 'three/addons/utils/BufferGeometryUtils.js';

const WELD_M = 0.001;
const GLB = { magic: 0x46546c67, version: 2, json: 0x4e4f534a, binary: 0x004e4942 };
const TYPES = { float: 5126, uint32: 5125, vertices: 34962, indices: 34963 };

/** All triangles of one material within a layer, in scene metres. */
type Part = { material: Record<string, unknown>; positions: number[]; indices: number[] };

/**
 * Writes the visible surfaces of a scene as a binary glTF file, with one node for each layer and plain colours instead
 * of textures. There are no normals, so viewers use flat shading. That suits buildings and halves the file's size.
 */
export function writeGlb(layers: Readonly<Record<string, Object3D>>): Uint8Array {
  const chunks: (Float32Array | Uint32Array)[] = [];
  const gltf = {
    asset: { version: '2.0' },
    scene: 0,
    scenes: [{ nodes: [] as number[] }],
    nodes: [] as object[],
    meshes: [] as object[],
    materials: [] as object[],
    accessors: [] as object[],
    bufferViews: [] as object[],
    buffers: [{ byteLength: 0 }],
  };

  /** Adds numbers to the binary part of the file. Returns the index by which a mesh refers to them. */
  function addAccessor(array: Float32Array | Uint32Array, fields: object, target: number): number {
    const [buffer] = gltf.buffers;
    const { byteLength } = array;
    const bufferView = append(gltf.bufferViews, { buffer: 0, byteOffset: buffer!.byteLength, byteLength, target });
    buffer!.byteLength += byteLength;
    chunks.push(array);
    return append(gltf.accessors, { bufferView, ...fields });
  }

  for (const [name, root] of Object.entries(layers)) {
    const primitives = collectParts(root).map(({ material, positions, indices }) => ({
      attributes: {
        POSITION: addAccessor(
          Float32Array.from(positions),
          { componentType: TYPES.float, type: 'VEC3', count: positions.length / 3, ...boundsOfPositions(positions) },
          TYPES.vertices,
        ),
      },
      indices: addAccessor(
        Uint32Array.from(indices),
        { componentType: TYPES.uint32, type: 'SCALAR', count: indices.length },
        TYPES.indices,
      ),
      material: append(gltf.materials, material),
    }));
    if (!primitives.length) continue;
    const mesh = append(gltf.meshes, { name, primitives });
    const node = append(gltf.nodes, { name, mesh });
    gltf.scenes[0]!.nodes.push(node);
  }
  return encodeGlb(JSON.stringify(gltf), chunks);
}

/** Adds an item to a list, and returns its index. */
const append = <Item>(list: Item[], item: Item): number => list.push(item) - 1;

function collectParts(root: Object3D): Part[] {
  const parts = new Map<string, Part>();
  const mergedGeometries = new Map<BufferGeometry, BufferGeometry>();
  const transform = new Matrix4();
  const colour = new Color();
  root.updateWorldMatrix(true, true);

  function addGeometry(geometry: BufferGeometry, material: MeshStandardMaterial): void {
    let merged = mergedGeometries.get(geometry);
    if (!merged) mergedGeometries.set(geometry, (merged = mergeDuplicateVertices(geometry)));
    const part = findOrCreatePart(parts, material, colour);
    const first = part.positions.length / 3;
    const { position } = merged.attributes;
    const point = new Vector3();
    for (let i = 0; i < position!.count; i++) {
      part.positions.push(...point.fromBufferAttribute(position!, i).applyMatrix4(transform));
    }
    for (const index of merged.index!.array) part.indices.push(first + index);
  }

  root.traverseVisible((object) => {
    if (!(object instanceof Mesh) || !object.geometry.attributes.position) return;
    const material = [object.material].flat()[0] as MeshStandardMaterial;
    if (!material.visible || material.opacity === 0) return;
    const copies = object instanceof InstancedMesh ? object.count : 1;
    for (let copy = 0; copy < copies; copy++) {
      colour.copy(material.color ?? new Color(1, 1, 1));
      transform.copy(object.matrixWorld);
      if (object instanceof InstancedMesh) {
        const instanceMatrix = new Matrix4();
        object.getMatrixAt(copy, instanceMatrix);
        transform.multiply(instanceMatrix);
        if (object.instanceColor) colour.multiply(new Color().fromBufferAttribute(object.instanceColor, copy));
      }
      addGeometry(object.geometry, material);
    }
  });
  return [...parts.values()];
}

/** Merges vertices at the same position. Keeps only the positions, because the written file has no other attributes. */
function mergeDuplicateVertices(geometry: BufferGeometry): BufferGeometry {
  const positionsOnly = new BufferGeometry().setAttribute('position', geometry.attributes.position!);
  positionsOnly.setIndex(geometry.index);
  return mergeVertices(positionsOnly, WELD_M);
}

function findOrCreatePart(parts: Map<string, Part>, material: MeshStandardMaterial, colour: Color): Part {
  const { opacity, transparent, roughness = 1, metalness = 0, side } = material;
  const alpha = transparent ? opacity : 1;
  const key = [colour.getHexString(), alpha, roughness, metalness, side].join();
  let part = parts.get(key);
  if (!part) {
    const gltfMaterial = {
      pbrMetallicRoughness: {
        baseColorFactor: [...colour, alpha],
        metallicFactor: metalness,
        roughnessFactor: roughness,
      },
      doubleSided: side !== FrontSide,
      ...(alpha < 1 && { alphaMode: 'BLEND' }),
    };
    parts.set(key, (part = { material: gltfMaterial, positions: [], indices: [] }));
  }
  return part;
}

function boundsOfPositions(positions: readonly number[]): { min: number[]; max: number[] } {
  const min = [Infinity, Infinity, Infinity];
  const max = [-Infinity, -Infinity, -Infinity];
  for (const [i, value] of positions.entries()) {
    const axis = i % 3;
    const stored = Math.fround(value);
    min[axis] = Math.min(min[axis]!, stored);
    max[axis] = Math.max(max[axis]!, stored);
  }
  return { min, max };
}

function encodeGlb(json: string, chunks: readonly (Float32Array | Uint32Array)[]): Uint8Array {
  const missingBytes = (4 - (Buffer.byteLength(json) % 4)) % 4; // to a multiple of 4
  const text = Buffer.from(json.padEnd(json.length + missingBytes));
  const binary = Buffer.concat(
    chunks.map(({ buffer, byteOffset, byteLength }) => Buffer.from(buffer, byteOffset, byteLength)),
  );
  const toUint32Bytes = (...values: number[]) => Buffer.from(Uint32Array.from(values).buffer);
  return Buffer.concat([
    toUint32Bytes(GLB.magic, GLB.version, 12 + 8 + text.length + 8 + binary.length),
    toUint32Bytes(text.length, GLB.json),
    text,
    toUint32Bytes(binary.length, GLB.binary),
    binary,
  ]);
}
