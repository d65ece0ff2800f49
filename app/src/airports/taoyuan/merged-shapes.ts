import {
  BufferAttribute,
  BufferGeometry,
  type Material,
  Mesh,
  type Object3D,
  ShapeUtils,
  Vector2,
  Vector3,
} from 'three';

export type Point = readonly [x: number, y: number, z: number];
/** An outline on any face of a building: whatever two directions suit that face. */
export type FaceOutline = readonly (readonly [u: number, v: number])[];
/** Lays the (u, v) of an outline on a wall, a slope or a warped face. */
export type FaceMapping = (u: number, v: number) => Point;

/**
 * Shapes in metres, y up. However many are drawn with a material, they end as one mesh. All of them face outward, so
 * that single-sided materials may be used; quads and polygons face the side from which u, v turn counter-clockwise.
 */
export type MergedShapes = {
  /** A box centred at (x, y, z), turned by `yaw` about the vertical axis. */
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
  /** A box of any shape: `corner` tells where the corners of the unit cube (0 or 1 on each axis) go. */
  hexahedron(corner: (x: number, y: number, z: number) => Point, material: Material): void;
  /** A bar, six-sided unless `sides` says otherwise. */
  strut(a: Point, b: Point, radius: number, material: Material, sides?: number): void;
  /** Struts along a line. */
  rail(points: readonly Point[], radius: number, material: Material): void;
  /** An upright round solid standing on (x, y, z). */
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
  /** `uv` is the part of the texture that the quad shows: [left, bottom, right, top]. */
  quad(a: Point, b: Point, c: Point, d: Point, material: Material, uv?: TextureRectangle): void;
  /** The rectangle a0..a1 × b0..b1, laid through the mapping. */
  mappedQuad(mapping: FaceMapping, a0: number, a1: number, b0: number, b1: number, material: Material): void;
  mappedPolygon(outline: FaceOutline, mapping: FaceMapping, material: Material): void;
  /** Takes over a ready geometry (with normals) and releases it. */
  add(geometry: BufferGeometry, material: Material): void;
  /** Adds the meshes to the parent. What is see-through then casts no shadow. */
  finish(): Mesh[];
};
export type TextureRectangle = readonly [left: number, bottom: number, right: number, top: number];

const VERTEX_FLOATS = 8; // position, normal, texture coordinates
const CHUNK_FLOATS = VERTEX_FLOATS * 1024;
const STRUT_SIDES = 6;
const OPEN_STRUT_RADIUS_M = 0.1; // nobody sees into the end of a thinner bar
const WHOLE_TEXTURE: TextureRectangle = [0, 0, 1, 1];
// Corners of the unit cube by number (1: x, 2: y, 4: z), each face counter-clockwise from outside.
const CUBE_FACES = [
  [5, 1, 3, 7],
  [0, 4, 6, 2],
  [6, 7, 3, 2],
  [0, 1, 5, 4],
  [4, 5, 7, 6],
  [1, 0, 2, 3],
] as const;

export function createMergedShapes(parent: Object3D): MergedShapes {
  const stores = new Map<Material, VertexStore>();
  const storeOf = (material: Material): VertexStore => {
    let store = stores.get(material);
    if (!store) stores.set(material, (store = createVertexStore()));
    return store;
  };

  const quad: MergedShapes['quad'] = (a, b, c, d, material, [left, bottom, right, top] = WHOLE_TEXTURE) => {
    const store = storeOf(material);
    store.flatTriangle(a, b, c, [left, bottom], [right, bottom], [right, top]);
    store.flatTriangle(a, c, d, [left, bottom], [right, top], [left, top]);
  };

  const hexahedron: MergedShapes['hexahedron'] = (corner, material) => {
    const corners = Array.from({ length: 8 }, (_, i) => corner(i & 1, (i >> 1) & 1, i >> 2));
    for (const [a, b, c, d] of CUBE_FACES) quad(corners[a], corners[b], corners[c], corners[d], material);
  };

  const box: MergedShapes['box'] = (width, height, depth, x, y, z, material, yaw = 0) => {
    const cos = Math.cos(yaw);
    const sin = Math.sin(yaw);
    hexahedron((cubeX, cubeY, cubeZ) => {
      const dx = (cubeX - 0.5) * width;
      const dz = (cubeZ - 0.5) * depth;
      return [x + dx * cos + dz * sin, y + (cubeY - 0.5) * height, z - dx * sin + dz * cos];
    }, material);
  };

  const strut: MergedShapes['strut'] = (a, b, radius, material, sides = STRUT_SIDES) =>
    storeOf(material).tube(a, b, radius, radius, sides, radius > OPEN_STRUT_RADIUS_M);

  const rail: MergedShapes['rail'] = (points, radius, material) => {
    for (let i = 1; i < points.length; i++) strut(points[i - 1], points[i], radius, material);
  };

  const column: MergedShapes['column'] = (x, y, z, height, radiusTop, radiusFoot, sides, material) =>
    storeOf(material).tube([x, y, z], [x, y + height, z], radiusFoot, radiusTop, sides, true);

  const mappedQuad: MergedShapes['mappedQuad'] = (mapping, a0, a1, b0, b1, material) =>
    quad(mapping(a0, b0), mapping(a1, b0), mapping(a1, b1), mapping(a0, b1), material);

  const mappedPolygon: MergedShapes['mappedPolygon'] = (outline, mapping, material) => {
    const store = storeOf(material);
    const laid = outline.map(([u, v]) => mapping(u, v));
    const flat = outline.map(([u, v]) => new Vector2(u, v));
    for (const [a, b, c] of ShapeUtils.triangulateShape(flat, [])) {
      store.flatTriangle(laid[a], laid[b], laid[c], outline[a], outline[b], outline[c]);
    }
  };

  const add: MergedShapes['add'] = (geometry, material) => {
    const { position, normal, uv } = geometry.attributes;
    const store = storeOf(material);
    const corners = geometry.index?.count ?? position.count;
    for (let corner = 0; corner < corners; corner++) {
      const i = geometry.index?.getX(corner) ?? corner;
      const at: Point = [position.getX(i), position.getY(i), position.getZ(i)];
      store.vertex(at, [normal.getX(i), normal.getY(i), normal.getZ(i)], uv?.getX(i) ?? 0, uv?.getY(i) ?? 0);
    }
    geometry.dispose();
  };

  function finish(): Mesh[] {
    const meshes = [...stores].map(([material, store]) => {
      const mesh = new Mesh(store.toGeometry(), material);
      mesh.name = material.name;
      mesh.castShadow = !material.transparent;
      mesh.receiveShadow = true;
      return mesh;
    });
    stores.clear();
    if (meshes.length > 0) parent.add(...meshes);
    return meshes;
  }

  return { box, hexahedron, strut, rail, column, quad, mappedQuad, mappedPolygon, add, finish };
}

type TexturePoint = readonly [u: number, v: number];
type VertexStore = ReturnType<typeof createVertexStore>;

/** Triangles written straight into buffers: thousands of bars cost no geometry objects. */
function createVertexStore() {
  const full: Float32Array[] = [];
  let chunk = new Float32Array(CHUNK_FLOATS);
  let used = 0;
  const along = new Vector3();
  const across = new Vector3();
  const third = new Vector3();

  function vertex(point: Point, normal: Point, u: number, v: number): void {
    if (used === CHUNK_FLOATS) {
      full.push(chunk);
      chunk = new Float32Array(CHUNK_FLOATS);
      used = 0;
    }
    chunk[used] = point[0];
    chunk[used + 1] = point[1];
    chunk[used + 2] = point[2];
    chunk[used + 3] = normal[0];
    chunk[used + 4] = normal[1];
    chunk[used + 5] = normal[2];
    chunk[used + 6] = u;
    chunk[used + 7] = v;
    used += VERTEX_FLOATS;
  }

  function flatTriangle(a: Point, b: Point, c: Point, uvA: TexturePoint, uvB: TexturePoint, uvC: TexturePoint): void {
    const [abX, abY, abZ] = [b[0] - a[0], b[1] - a[1], b[2] - a[2]];
    const [acX, acY, acZ] = [c[0] - a[0], c[1] - a[1], c[2] - a[2]];
    const [x, y, z] = [abY * acZ - abZ * acY, abZ * acX - abX * acZ, abX * acY - abY * acX];
    const length = Math.hypot(x, y, z);
    if (length === 0) return;
    const normal: Point = [x / length, y / length, z / length];
    vertex(a, normal, uvA[0], uvA[1]);
    vertex(b, normal, uvB[0], uvB[1]);
    vertex(c, normal, uvC[0], uvC[1]);
  }

  function tube(a: Point, b: Point, radiusA: number, radiusB: number, sides: number, closed: boolean): void {
    along.set(b[0] - a[0], b[1] - a[1], b[2] - a[2]).normalize();
    across.set(0, 1, 0);
    if (Math.abs(along.y) > 0.9) across.set(1, 0, 0);
    across.addScaledVector(along, -across.dot(along)).normalize();
    third.crossVectors(along, across);
    const outward = (side: number): Point => {
      const cos = Math.cos((side / sides) * Math.PI * 2);
      const sin = Math.sin((side / sides) * Math.PI * 2);
      return [across.x * cos + third.x * sin, across.y * cos + third.y * sin, across.z * cos + third.z * sin];
    };
    const forward = along.toArray();
    const backward: Point = [-along.x, -along.y, -along.z];

    let normal0 = outward(0);
    for (let side = 0; side < sides; side++) {
      const normal1 = outward(side + 1);
      const [a0, a1] = [moved(a, normal0, radiusA), moved(a, normal1, radiusA)];
      const [b0, b1] = [moved(b, normal0, radiusB), moved(b, normal1, radiusB)];
      const [u0, u1] = [side / sides, (side + 1) / sides];
      vertex(a0, normal0, u0, 0);
      vertex(a1, normal1, u1, 0);
      vertex(b1, normal1, u1, 1);
      vertex(a0, normal0, u0, 0);
      vertex(b1, normal1, u1, 1);
      vertex(b0, normal0, u0, 1);
      if (closed) {
        for (const corner of [a, a1, a0]) vertex(corner, backward, u0, 0);
        for (const corner of [b, b0, b1]) vertex(corner, forward, u0, 1);
      }
      normal0 = normal1;
    }
  }

  function toGeometry(): BufferGeometry {
    const count = (full.length * CHUNK_FLOATS + used) / VERTEX_FLOATS;
    const positions = new Float32Array(count * 3);
    const normals = new Float32Array(count * 3);
    const uvs = new Float32Array(count * 2);
    let vertexIndex = 0;
    for (const part of [...full, chunk]) {
      const end = part === chunk ? used : CHUNK_FLOATS;
      for (let at = 0; at < end; at += VERTEX_FLOATS, vertexIndex++) {
        for (let axis = 0; axis < 3; axis++) {
          positions[vertexIndex * 3 + axis] = part[at + axis];
          normals[vertexIndex * 3 + axis] = part[at + 3 + axis];
        }
        uvs[vertexIndex * 2] = part[at + 6];
        uvs[vertexIndex * 2 + 1] = part[at + 7];
      }
    }
    const geometry = new BufferGeometry();
    geometry.setAttribute('position', new BufferAttribute(positions, 3));
    geometry.setAttribute('normal', new BufferAttribute(normals, 3));
    geometry.setAttribute('uv', new BufferAttribute(uvs, 2));
    return geometry;
  }

  return { vertex, flatTriangle, tube, toGeometry };
}

function moved(point: Point, direction: Point, distance: number): Point {
  return [point[0] + direction[0] * distance, point[1] + direction[1] * distance, point[2] + direction[2] * distance];
}
