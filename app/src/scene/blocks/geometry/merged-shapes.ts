import { BufferAttribute, BufferGeometry, type Material, Mesh, type Object3D, ShapeUtils, Vector2 } from 'three';
import type { Polyline } from '../../../core/plan';
import { extrudeOutline } from './extrude-outline';
import { concatenateArrays } from './join-geometries';
import { buildPolygonGeometry, compactIndex } from './surface-geometry';

export type Point = readonly [x: number, y: number, z: number];
/** Returns the point at this share of the way from a to b. */
export const lerpPoint = (a: Point, b: Point, share: number): Point => [
  a[0] + (b[0] - a[0]) * share,
  a[1] + (b[1] - a[1]) * share,
  a[2] + (b[2] - a[2]) * share,
];

/**
 * An outline on a surface of a building. The caller chooses what u and v mean, and a `FaceMapping` converts them to
 * positions.
 */
export type FaceOutline = readonly (readonly [u: number, v: number])[];
/** Converts a point of an outline to its position on a wall, a slope or a curved surface. */
export type FaceMapping = (u: number, v: number) => Point;

/**
 * Collects shapes and merges all that share a material into one mesh. Lengths are in metres, y is up. All faces look
 * outward, so that single-sided materials can be used. Quads and polygons are seen from the side where their points run
 * counter-clockwise.
 */
export type MergedShapes = {
  /** Adds a box centred at (x, y, z) and rotated by `yaw` about the vertical axis. */
  box(
    width: number,
    height: number,
    depth: number,
    x: number,
    y: number,
    z: number,
    material: Material,
    yaw?: number,
  ): void;
  /**
   * Adds a solid with six faces. `corner` returns the position for each corner of the unit cube (0 or 1 on each axis).
   */
  hexahedron(corner: (x: number, y: number, z: number) => Point, material: Material): void;
  /** Adds a bar with `sides` sides, by default six. */
  strut(a: Point, b: Point, radius: number, material: Material, sides?: number): void;
  /** Adds a bar for each segment of a line. */
  rail(points: readonly Point[], radius: number, material: Material): void;
  /** Adds an upright cylinder or cone that stands on (x, y, z). */
  column(
    x: number,
    y: number,
    z: number,
    height: number,
    radiusTop: number,
    radiusFoot: number,
    sides: number,
    material: Material,
  ): void;
  /** Adds a quad. `uv` is the part of the texture that it shows. */
  quad(a: Point, b: Point, c: Point, d: Point, material: Material, uv?: TextureRectangle): void;
  triangle(a: Point, b: Point, c: Point, material: Material): void;
  /** Converts the rectangle from (a0, b0) to (a1, b1) by `mapping`, and adds it as a quad. */
  mappedQuad(mapping: FaceMapping, a0: number, a1: number, b0: number, b1: number, material: Material): void;
  mappedPolygon(outline: FaceOutline, mapping: FaceMapping, material: Material): void;
  /** Adds a level surface that faces up. */
  surface(outline: Polyline, height: number, material: Material, holes?: readonly Polyline[]): void;
  /** Adds a solid over an outline, with its holes open. */
  slab(outline: Polyline, bottom: number, top: number, material: Material, holes?: readonly Polyline[]): void;
  /** Adds a copy of the geometry, which must have normals. Then disposes the given geometry. */
  add(geometry: BufferGeometry, material: Material): void;
  /** Adds the meshes to the parent and returns them. Transparent ones cast no shadow. */
  finish(): Mesh[];
};
export type TextureRectangle = readonly [left: number, bottom: number, right: number, top: number];

/** The arrays for vertices grow by chunks. Each chunk is twice as large as the previous one, up to `max`. */
const VERTICES_PER_CHUNK = { initial: 96, max: 8192 };
const STRUT_SIDES = 6;
const MAX_OPEN_STRUT_RADIUS_M = 0.1; // thinner bars have no end caps, which would be too small to see
// two triangles are shaded as one flat quad if the cosine of the angle between their normals is greater
const MIN_FLAT_COSINE = 0.99999;
const WHOLE_TEXTURE: TextureRectangle = [0, 0, 1, 1];
// Each face lists its four corners, counter-clockwise as seen from outside. The number of a corner of the unit cube is
// x + 2y + 4z.
const CUBE_FACES = [
  [5, 1, 3, 7],
  [0, 4, 6, 2],
  [6, 7, 3, 2],
  [0, 1, 5, 4],
  [4, 5, 7, 6],
  [1, 0, 2, 3],
] as const;

export function createMergedShapes(parent: Object3D): MergedShapes {
  const storesByMaterial = new Map<Material, VertexStore>();
  const getStore = (material: Material): VertexStore => {
    let store = storesByMaterial.get(material);
    if (!store) {
      store = createVertexStore();
      storesByMaterial.set(material, store);
    }
    return store;
  };

  const quad: MergedShapes['quad'] = (a, b, c, d, material, uv = WHOLE_TEXTURE) =>
    getStore(material).addFlatQuad(a, b, c, d, uv[0], uv[1], uv[2], uv[3]);

  const triangle: MergedShapes['triangle'] = (a, b, c, material) =>
    getStore(material).addFlatTriangle(a, b, c, 0, 0, 1, 0, 1, 1);

  function addCube(corners: readonly Point[], material: Material): void {
    const store = getStore(material);
    for (const [a, b, c, d] of CUBE_FACES)
      store.addFlatQuad(corners[a], corners[b], corners[c], corners[d], 0, 0, 1, 1);
  }

  const hexahedron: MergedShapes['hexahedron'] = (corner, material) => {
    const corners: Point[] = [];
    for (let i = 0; i < 8; i++) corners.push(corner(i & 1, (i >> 1) & 1, i >> 2));
    addCube(corners, material);
  };

  const box: MergedShapes['box'] = (width, height, depth, x, y, z, material, yaw = 0) => {
    const cos = Math.cos(yaw);
    const sin = Math.sin(yaw);
    const corners: Point[] = [];
    for (let i = 0; i < 8; i++) {
      const dx = ((i & 1) - 0.5) * width;
      const dz = ((i >> 2) - 0.5) * depth;
      corners.push([x + dx * cos + dz * sin, y + (((i >> 1) & 1) - 0.5) * height, z - dx * sin + dz * cos]);
    }
    addCube(corners, material);
  };

  const strut: MergedShapes['strut'] = (a, b, radius, material, sides = STRUT_SIDES) =>
    getStore(material).addTube(a, b, radius, radius, sides, radius > MAX_OPEN_STRUT_RADIUS_M);

  const rail: MergedShapes['rail'] = (points, radius, material) => {
    for (let i = 1; i < points.length; i++) strut(points[i - 1], points[i], radius, material);
  };

  const column: MergedShapes['column'] = (x, y, z, height, radiusTop, radiusFoot, sides, material) =>
    getStore(material).addTube([x, y, z], [x, y + height, z], radiusFoot, radiusTop, sides, true);

  const mappedQuad: MergedShapes['mappedQuad'] = (mapping, a0, a1, b0, b1, material) =>
    quad(mapping(a0, b0), mapping(a1, b0), mapping(a1, b1), mapping(a0, b1), material);

  const mappedPolygon: MergedShapes['mappedPolygon'] = (outline, mapping, material) => {
    const store = getStore(material);
    const mappedPoints = outline.map(([u, v]) => mapping(u, v));
    const flatPoints = outline.map(([u, v]) => new Vector2(u, v));
    for (const [a, b, c] of ShapeUtils.triangulateShape(flatPoints, [])) {
      const [uvA, uvB, uvC] = [outline[a], outline[b], outline[c]];
      store.addFlatTriangle(
        mappedPoints[a],
        mappedPoints[b],
        mappedPoints[c],
        uvA[0],
        uvA[1],
        uvB[0],
        uvB[1],
        uvC[0],
        uvC[1],
      );
    }
  };

  const add: MergedShapes['add'] = (geometry, material) => {
    getStore(material).addGeometry(geometry);
    geometry.dispose();
  };

  const surface: MergedShapes['surface'] = (outline, height, material, holes = []) =>
    add(buildPolygonGeometry([[outline, ...holes]], height), material);

  const slab: MergedShapes['slab'] = (outline, bottom, top, material, holes) =>
    add(extrudeOutline(outline, top - bottom, bottom, holes), material);

  function addCollectedMeshes(): Mesh[] {
    const meshes = [...storesByMaterial].map(([material, store]) => {
      const mesh = new Mesh(store.toGeometry(), material);
      mesh.name = material.name;
      mesh.castShadow = !material.transparent;
      mesh.receiveShadow = true;
      return mesh;
    });
    storesByMaterial.clear();
    if (meshes.length > 0) parent.add(...meshes);
    return meshes;
  }

  return {
    box,
    hexahedron,
    strut,
    rail,
    column,
    quad,
    triangle,
    mappedQuad,
    mappedPolygon,
    surface,
    slab,
    add,
    finish: addCollectedMeshes,
  };
}

type VertexStore = ReturnType<typeof createVertexStore>;

/** Collects the shapes of one material as one geometry. A geometry for each of thousands of shapes would be slow. */
function createVertexStore() {
  const fullChunks: VertexChunk[] = [];
  let { positions, normals, uvs } = createVertexChunk(VERTICES_PER_CHUNK.initial);
  let chunkVertexCount = 0;
  let vertexCount = 0;
  let index = new Uint32Array(VERTICES_PER_CHUNK.initial * 2);
  let indexCount = 0;

  /** Adds a vertex and returns its number. */
  function addVertex(
    x: number,
    y: number,
    z: number,
    nx: number,
    ny: number,
    nz: number,
    u: number,
    v: number,
  ): number {
    if (chunkVertexCount * 2 === uvs.length) {
      fullChunks.push({ positions, normals, uvs });
      ({ positions, normals, uvs } = createVertexChunk(Math.min(VERTICES_PER_CHUNK.max, chunkVertexCount * 2)));
      chunkVertexCount = 0;
    }
    const at = chunkVertexCount * 3;
    positions[at] = x;
    positions[at + 1] = y;
    positions[at + 2] = z;
    normals[at] = nx;
    normals[at + 1] = ny;
    normals[at + 2] = nz;
    uvs[chunkVertexCount * 2] = u;
    uvs[chunkVertexCount * 2 + 1] = v;
    chunkVertexCount++;
    return vertexCount++;
  }

  function addTriangle(a: number, b: number, c: number): void {
    if (indexCount + 3 > index.length) {
      const larger = new Uint32Array(index.length * 2);
      larger.set(index);
      index = larger;
    }
    index[indexCount] = a;
    index[indexCount + 1] = b;
    index[indexCount + 2] = c;
    indexCount += 3;
  }

  function addFlatTriangle(
    a: Point,
    b: Point,
    c: Point,
    uA: number,
    vA: number,
    uB: number,
    vB: number,
    uC: number,
    vC: number,
  ): void {
    const [abX, abY, abZ] = [b[0] - a[0], b[1] - a[1], b[2] - a[2]];
    const [acX, acY, acZ] = [c[0] - a[0], c[1] - a[1], c[2] - a[2]];
    let x = abY * acZ - abZ * acY;
    let y = abZ * acX - abX * acZ;
    let z = abX * acY - abY * acX;
    const length = Math.sqrt(x * x + y * y + z * z);
    if (length === 0) return;
    x /= length;
    y /= length;
    z /= length;
    const first = addVertex(a[0], a[1], a[2], x, y, z, uA, vA);
    addVertex(b[0], b[1], b[2], x, y, z, uB, vB);
    addVertex(c[0], c[1], c[2], x, y, z, uC, vC);
    addTriangle(first, first + 1, first + 2);
  }

  /** Adds a flat-shaded quad as two triangles. They share vertices only if all four corners lie in one plane. */
  function addFlatQuad(
    a: Point,
    b: Point,
    c: Point,
    d: Point,
    left: number,
    bottom: number,
    right: number,
    top: number,
  ): void {
    const abX = b[0] - a[0];
    const abY = b[1] - a[1];
    const abZ = b[2] - a[2];
    const acX = c[0] - a[0];
    const acY = c[1] - a[1];
    const acZ = c[2] - a[2];
    const adX = d[0] - a[0];
    const adY = d[1] - a[1];
    const adZ = d[2] - a[2];
    let x = abY * acZ - abZ * acY;
    let y = abZ * acX - abX * acZ;
    let z = abX * acY - abY * acX;
    const otherX = acY * adZ - acZ * adY;
    const otherY = acZ * adX - acX * adZ;
    const otherZ = acX * adY - acY * adX;
    const length = Math.sqrt(x * x + y * y + z * z);
    const otherLength = Math.sqrt(otherX * otherX + otherY * otherY + otherZ * otherZ);
    const normalsDot = x * otherX + y * otherY + z * otherZ;
    if (length === 0 || otherLength === 0 || normalsDot < MIN_FLAT_COSINE * length * otherLength) {
      addFlatTriangle(a, b, c, left, bottom, right, bottom, right, top);
      addFlatTriangle(a, c, d, left, bottom, right, top, left, top);
      return;
    }
    x /= length;
    y /= length;
    z /= length;
    const first = addVertex(a[0], a[1], a[2], x, y, z, left, bottom);
    addVertex(b[0], b[1], b[2], x, y, z, right, bottom);
    addVertex(c[0], c[1], c[2], x, y, z, right, top);
    addVertex(d[0], d[1], d[2], x, y, z, left, top);
    addTriangle(first, first + 1, first + 2);
    addTriangle(first, first + 2, first + 3);
  }

  function addTube(a: Point, b: Point, radiusA: number, radiusB: number, sides: number, hasCaps: boolean): void {
    const [ax, ay, az] = a;
    const [bx, by, bz] = b;
    const length = Math.sqrt((bx - ax) ** 2 + (by - ay) ** 2 + (bz - az) ** 2) || 1;
    const alongX = (bx - ax) / length;
    const alongY = (by - ay) / length;
    const alongZ = (bz - az) / length;
    // Two axes across the tube. The first is as upright as possible, or close to the x axis if the tube itself is
    // upright.
    const isUpright = Math.abs(alongY) > 0.9;
    const lean = isUpright ? alongX : alongY;
    let acrossX = (isUpright ? 1 : 0) - alongX * lean;
    let acrossY = (isUpright ? 0 : 1) - alongY * lean;
    let acrossZ = -alongZ * lean;
    const acrossLength = Math.sqrt(acrossX ** 2 + acrossY ** 2 + acrossZ ** 2) || 1;
    acrossX /= acrossLength;
    acrossY /= acrossLength;
    acrossZ /= acrossLength;
    const thirdX = alongY * acrossZ - alongZ * acrossY;
    const thirdY = alongZ * acrossX - alongX * acrossZ;
    const thirdZ = alongX * acrossY - alongY * acrossX;

    const firstWallVertex = vertexCount;
    const firstCapVertex = firstWallVertex + 2 * (sides + 1);
    for (let side = 0; side <= sides; side++) {
      const cos = Math.cos((side / sides) * Math.PI * 2);
      const sin = Math.sin((side / sides) * Math.PI * 2);
      const x = acrossX * cos + thirdX * sin;
      const y = acrossY * cos + thirdY * sin;
      const z = acrossZ * cos + thirdZ * sin;
      addVertex(ax + x * radiusA, ay + y * radiusA, az + z * radiusA, x, y, z, side / sides, 0);
      addVertex(bx + x * radiusB, by + y * radiusB, bz + z * radiusB, x, y, z, side / sides, 1);
      if (side === sides) continue;
      const next = firstWallVertex + 2 * side;
      addTriangle(next, next + 2, next + 3);
      addTriangle(next, next + 3, next + 1);
    }
    if (!hasCaps) return;
    for (let side = 0; side < sides; side++) {
      const cos = Math.cos((side / sides) * Math.PI * 2);
      const sin = Math.sin((side / sides) * Math.PI * 2);
      const x = acrossX * cos + thirdX * sin;
      const y = acrossY * cos + thirdY * sin;
      const z = acrossZ * cos + thirdZ * sin;
      addVertex(ax + x * radiusA, ay + y * radiusA, az + z * radiusA, -alongX, -alongY, -alongZ, side / sides, 0);
      addVertex(bx + x * radiusB, by + y * radiusB, bz + z * radiusB, alongX, alongY, alongZ, side / sides, 1);
      if (side < 2) continue;
      addTriangle(firstCapVertex, firstCapVertex + 2 * side, firstCapVertex + 2 * side - 2);
      addTriangle(firstCapVertex + 1, firstCapVertex + 2 * side - 1, firstCapVertex + 2 * side + 1);
    }
  }

  function addGeometry({ attributes, index: sourceIndex }: BufferGeometry): void {
    const { array: sourcePositions } = attributes.position;
    const { array: sourceNormals } = attributes.normal;
    const sourceUvs = attributes.uv?.array;
    const firstVertex = vertexCount;
    for (let i = 0, at = 0; i < attributes.position.count; i++, at += 3) {
      const [u, v] = sourceUvs ? [sourceUvs[i * 2], sourceUvs[i * 2 + 1]] : [0, 0];
      addVertex(
        sourcePositions[at],
        sourcePositions[at + 1],
        sourcePositions[at + 2],
        sourceNormals[at],
        sourceNormals[at + 1],
        sourceNormals[at + 2],
        u,
        v,
      );
    }
    const corners = sourceIndex?.array;
    const cornerCount = sourceIndex?.count ?? attributes.position.count;
    for (let i = 0; i < cornerCount; i += 3) {
      if (corners) addTriangle(firstVertex + corners[i], firstVertex + corners[i + 1], firstVertex + corners[i + 2]);
      else addTriangle(firstVertex + i, firstVertex + i + 1, firstVertex + i + 2);
    }
  }

  function toGeometry(): BufferGeometry {
    const last = {
      positions: positions.subarray(0, chunkVertexCount * 3),
      normals: normals.subarray(0, chunkVertexCount * 3),
      uvs: uvs.subarray(0, chunkVertexCount * 2),
    };
    const chunks = [...fullChunks, last];
    const geometry = new BufferGeometry();
    geometry.setAttribute(
      'position',
      new BufferAttribute(concatenateArrays(chunks.map((chunk) => chunk.positions)), 3),
    );
    geometry.setAttribute('normal', new BufferAttribute(concatenateArrays(chunks.map((chunk) => chunk.normals)), 3));
    geometry.setAttribute('uv', new BufferAttribute(concatenateArrays(chunks.map((chunk) => chunk.uvs)), 2));
    geometry.setIndex(compactIndex(index.subarray(0, indexCount), vertexCount));
    return geometry;
  }

  return { addFlatTriangle, addFlatQuad, addTube, addGeometry, toGeometry };
}

type VertexChunk = ReturnType<typeof createVertexChunk>;

const createVertexChunk = (maxVertexCount: number) => ({
  positions: new Float32Array(maxVertexCount * 3),
  normals: new Float32Array(maxVertexCount * 3),
  uvs: new Float32Array(maxVertexCount * 2),
});
