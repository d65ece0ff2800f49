import { BufferAttribute, BufferGeometry, type Material, Mesh, type Object3D, ShapeUtils, Vector2 } from 'three';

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

const CHUNK = { first: 96, most: 8192 }; // corners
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

  const quad: MergedShapes['quad'] = (a, b, c, d, material, uv = WHOLE_TEXTURE) => {
    const store = storeOf(material);
    const left = uv[0];
    const bottom = uv[1];
    const right = uv[2];
    const top = uv[3];
    store.flatTriangle(a, b, c, left, bottom, right, bottom, right, top);
    store.flatTriangle(a, c, d, left, bottom, right, top, left, top);
  };

  function cube(corners: readonly Point[], material: Material): void {
    const store = storeOf(material);
    for (const [a, b, c, d] of CUBE_FACES) {
      store.flatTriangle(corners[a], corners[b], corners[c], 0, 0, 1, 0, 1, 1);
      store.flatTriangle(corners[a], corners[c], corners[d], 0, 0, 1, 1, 0, 1);
    }
  }

  const hexahedron: MergedShapes['hexahedron'] = (corner, material) => {
    const corners: Point[] = [];
    for (let i = 0; i < 8; i++) corners.push(corner(i & 1, (i >> 1) & 1, i >> 2));
    cube(corners, material);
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
    cube(corners, material);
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
      const [uvA, uvB, uvC] = [outline[a], outline[b], outline[c]];
      store.flatTriangle(laid[a], laid[b], laid[c], uvA[0], uvA[1], uvB[0], uvB[1], uvC[0], uvC[1]);
    }
  };

  const add: MergedShapes['add'] = (geometry, material) => {
    const { position, normal, uv } = geometry.attributes;
    const store = storeOf(material);
    const corners = geometry.index?.count ?? position.count;
    for (let corner = 0; corner < corners; corner++) {
      const i = geometry.index?.getX(corner) ?? corner;
      store.vertex(
        position.getX(i),
        position.getY(i),
        position.getZ(i),
        normal.getX(i),
        normal.getY(i),
        normal.getZ(i),
        uv?.getX(i) ?? 0,
        uv?.getY(i) ?? 0,
      );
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

type VertexStore = ReturnType<typeof createVertexStore>;

/** Triangles written straight into buffers: thousands of bars cost no geometry objects. */
function createVertexStore() {
  const full: Chunk[] = [];
  let { positions, normals, uvs } = createChunk(CHUNK.first);
  let count = 0; // in the last chunk

  function vertex(x: number, y: number, z: number, nx: number, ny: number, nz: number, u: number, v: number): void {
    if (count * 2 === uvs.length) {
      full.push({ positions, normals, uvs });
      ({ positions, normals, uvs } = createChunk(Math.min(CHUNK.most, count * 2)));
      count = 0;
    }
    const at = count * 3;
    positions[at] = x;
    positions[at + 1] = y;
    positions[at + 2] = z;
    normals[at] = nx;
    normals[at + 1] = ny;
    normals[at + 2] = nz;
    uvs[count * 2] = u;
    uvs[count * 2 + 1] = v;
    count++;
  }

  function flatTriangle(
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
    const abX = b[0] - a[0];
    const abY = b[1] - a[1];
    const abZ = b[2] - a[2];
    const acX = c[0] - a[0];
    const acY = c[1] - a[1];
    const acZ = c[2] - a[2];
    let x = abY * acZ - abZ * acY;
    let y = abZ * acX - abX * acZ;
    let z = abX * acY - abY * acX;
    const length = Math.sqrt(x * x + y * y + z * z);
    if (length === 0) return;
    x /= length;
    y /= length;
    z /= length;
    vertex(a[0], a[1], a[2], x, y, z, uA, vA);
    vertex(b[0], b[1], b[2], x, y, z, uB, vB);
    vertex(c[0], c[1], c[2], x, y, z, uC, vC);
  }

  function tube(a: Point, b: Point, radiusA: number, radiusB: number, sides: number, closed: boolean): void {
    const [ax, ay, az] = a;
    const [bx, by, bz] = b;
    const long = Math.sqrt((bx - ax) ** 2 + (by - ay) ** 2 + (bz - az) ** 2) || 1;
    const alongX = (bx - ax) / long;
    const alongY = (by - ay) / long;
    const alongZ = (bz - az) / long;
    // two directions across the tube: what is upright of it, or of x where the tube itself is upright
    const isUpright = Math.abs(alongY) > 0.9;
    const lean = isUpright ? alongX : alongY;
    let acrossX = (isUpright ? 1 : 0) - alongX * lean;
    let acrossY = (isUpright ? 0 : 1) - alongY * lean;
    let acrossZ = -alongZ * lean;
    const wide = Math.sqrt(acrossX ** 2 + acrossY ** 2 + acrossZ ** 2) || 1;
    acrossX /= wide;
    acrossY /= wide;
    acrossZ /= wide;
    const thirdX = alongY * acrossZ - alongZ * acrossY;
    const thirdY = alongZ * acrossX - alongX * acrossZ;
    const thirdZ = alongX * acrossY - alongY * acrossX;

    let x0 = acrossX;
    let y0 = acrossY;
    let z0 = acrossZ;
    for (let side = 0; side < sides; side++) {
      const cos = Math.cos(((side + 1) / sides) * Math.PI * 2);
      const sin = Math.sin(((side + 1) / sides) * Math.PI * 2);
      const x1 = acrossX * cos + thirdX * sin;
      const y1 = acrossY * cos + thirdY * sin;
      const z1 = acrossZ * cos + thirdZ * sin;
      const u0 = side / sides;
      const u1 = (side + 1) / sides;
      vertex(ax + x0 * radiusA, ay + y0 * radiusA, az + z0 * radiusA, x0, y0, z0, u0, 0);
      vertex(ax + x1 * radiusA, ay + y1 * radiusA, az + z1 * radiusA, x1, y1, z1, u1, 0);
      vertex(bx + x1 * radiusB, by + y1 * radiusB, bz + z1 * radiusB, x1, y1, z1, u1, 1);
      vertex(ax + x0 * radiusA, ay + y0 * radiusA, az + z0 * radiusA, x0, y0, z0, u0, 0);
      vertex(bx + x1 * radiusB, by + y1 * radiusB, bz + z1 * radiusB, x1, y1, z1, u1, 1);
      vertex(bx + x0 * radiusB, by + y0 * radiusB, bz + z0 * radiusB, x0, y0, z0, u0, 1);
      if (closed) {
        vertex(ax, ay, az, -alongX, -alongY, -alongZ, u0, 0);
        vertex(ax + x1 * radiusA, ay + y1 * radiusA, az + z1 * radiusA, -alongX, -alongY, -alongZ, u0, 0);
        vertex(ax + x0 * radiusA, ay + y0 * radiusA, az + z0 * radiusA, -alongX, -alongY, -alongZ, u0, 0);
        vertex(bx, by, bz, alongX, alongY, alongZ, u0, 1);
        vertex(bx + x0 * radiusB, by + y0 * radiusB, bz + z0 * radiusB, alongX, alongY, alongZ, u0, 1);
        vertex(bx + x1 * radiusB, by + y1 * radiusB, bz + z1 * radiusB, alongX, alongY, alongZ, u0, 1);
      }
      x0 = x1;
      y0 = y1;
      z0 = z1;
    }
  }

  function toGeometry(): BufferGeometry {
    const last = {
      positions: positions.subarray(0, count * 3),
      normals: normals.subarray(0, count * 3),
      uvs: uvs.subarray(0, count * 2),
    };
    const chunks = [...full, last];
    const geometry = new BufferGeometry();
    geometry.setAttribute('position', new BufferAttribute(joined(chunks.map((chunk) => chunk.positions)), 3));
    geometry.setAttribute('normal', new BufferAttribute(joined(chunks.map((chunk) => chunk.normals)), 3));
    geometry.setAttribute('uv', new BufferAttribute(joined(chunks.map((chunk) => chunk.uvs)), 2));
    return geometry;
  }

  return { vertex, flatTriangle, tube, toGeometry };
}

type Chunk = ReturnType<typeof createChunk>;

const createChunk = (corners: number) => ({
  positions: new Float32Array(corners * 3),
  normals: new Float32Array(corners * 3),
  uvs: new Float32Array(corners * 2),
});

function joined(parts: readonly Float32Array[]): Float32Array {
  const whole = new Float32Array(parts.reduce((sum, part) => sum + part.length, 0));
  let at = 0;
  for (const part of parts) {
    whole.set(part, at);
    at += part.length;
  }
  return whole;
}
