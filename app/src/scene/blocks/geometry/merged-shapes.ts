import { BufferAttribute, BufferGeometry, type Material, Mesh, type Object3D, ShapeUtils, Vector2 } from 'three';
import type { Polyline } from '../../../core/plan';
import { extrudeOutline } from './extrude-outline';
import { joinArrays } from './join-geometries';
import { buildPolygonGeometry, compactIndex } from './surface-geometry';

export type Point = readonly [x: number, y: number, z: number];
/** The place at a share of the way from a to b. */
export const lerpPoint = (a: Point, b: Point, share: number): Point => [
  a[0] + (b[0] - a[0]) * share,
  a[1] + (b[1] - a[1]) * share,
  a[2] + (b[2] - a[2]) * share,
];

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
  triangle(a: Point, b: Point, c: Point, material: Material): void;
  /** The rectangle a0..a1 × b0..b1, laid through the mapping. */
  mappedQuad(mapping: FaceMapping, a0: number, a1: number, b0: number, b1: number, material: Material): void;
  mappedPolygon(outline: FaceOutline, mapping: FaceMapping, material: Material): void;
  /** A level sheet over an outline, facing up. */
  surface(outline: Polyline, height: number, material: Material, holes?: readonly Polyline[]): void;
  /** A solid over an outline, with its holes open. */
  slab(outline: Polyline, bottom: number, top: number, material: Material, holes?: readonly Polyline[]): void;
  /** Takes over a ready geometry (with normals) and releases it. */
  add(geometry: BufferGeometry, material: Material): void;
  /** Adds the meshes to the parent. What is see-through then casts no shadow. */
  finish(): Mesh[];
};
export type TextureRectangle = readonly [left: number, bottom: number, right: number, top: number];

const CHUNK = { first: 96, max: 8192 }; // corners
const STRUT_SIDES = 6;
const OPEN_STRUT_RADIUS_M = 0.1; // nobody sees into the end of a thinner bar
const FLAT = 0.99999; // cosine of the sharpest bend between two triangles that count as one face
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

  const quad: MergedShapes['quad'] = (a, b, c, d, material, uv = WHOLE_TEXTURE) =>
    storeOf(material).flatQuad(a, b, c, d, uv[0], uv[1], uv[2], uv[3]);

  const triangle: MergedShapes['triangle'] = (a, b, c, material) =>
    storeOf(material).flatTriangle(a, b, c, 0, 0, 1, 0, 1, 1);

  function cube(corners: readonly Point[], material: Material): void {
    const store = storeOf(material);
    for (const [a, b, c, d] of CUBE_FACES) store.flatQuad(corners[a], corners[b], corners[c], corners[d], 0, 0, 1, 1);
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
    storeOf(material).copy(geometry);
    geometry.dispose();
  };

  const surface: MergedShapes['surface'] = (outline, height, material, holes = []) =>
    add(buildPolygonGeometry([[outline, ...holes]], height), material);

  const slab: MergedShapes['slab'] = (outline, bottom, top, material, holes) =>
    add(extrudeOutline(outline, top - bottom, bottom, holes), material);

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
    finish,
  };
}

type VertexStore = ReturnType<typeof createVertexStore>;

/** Triangles written straight into buffers: thousands of bars cost no geometry objects. */
function createVertexStore() {
  const full: Chunk[] = [];
  let { positions, normals, uvs } = createChunk(CHUNK.first);
  let inChunk = 0;
  let count = 0;
  let index = new Uint32Array(CHUNK.first * 2);
  let named = 0;

  /** Returns the corner's number. */
  function corner(x: number, y: number, z: number, nx: number, ny: number, nz: number, u: number, v: number): number {
    if (inChunk * 2 === uvs.length) {
      full.push({ positions, normals, uvs });
      ({ positions, normals, uvs } = createChunk(Math.min(CHUNK.max, inChunk * 2)));
      inChunk = 0;
    }
    const at = inChunk * 3;
    positions[at] = x;
    positions[at + 1] = y;
    positions[at + 2] = z;
    normals[at] = nx;
    normals[at + 1] = ny;
    normals[at + 2] = nz;
    uvs[inChunk * 2] = u;
    uvs[inChunk * 2 + 1] = v;
    inChunk++;
    return count++;
  }

  function triangle(a: number, b: number, c: number): void {
    if (named + 3 > index.length) {
      const larger = new Uint32Array(index.length * 2);
      larger.set(index);
      index = larger;
    }
    index[named] = a;
    index[named + 1] = b;
    index[named + 2] = c;
    named += 3;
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
    const first = corner(a[0], a[1], a[2], x, y, z, uA, vA);
    corner(b[0], b[1], b[2], x, y, z, uB, vB);
    corner(c[0], c[1], c[2], x, y, z, uC, vC);
    triangle(first, first + 1, first + 2);
  }

  /** Two triangles that share their corners, unless the quad is bent. */
  function flatQuad(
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
    const alike = x * otherX + y * otherY + z * otherZ;
    if (length === 0 || otherLength === 0 || alike < FLAT * length * otherLength) {
      flatTriangle(a, b, c, left, bottom, right, bottom, right, top);
      flatTriangle(a, c, d, left, bottom, right, top, left, top);
      return;
    }
    x /= length;
    y /= length;
    z /= length;
    const first = corner(a[0], a[1], a[2], x, y, z, left, bottom);
    corner(b[0], b[1], b[2], x, y, z, right, bottom);
    corner(c[0], c[1], c[2], x, y, z, right, top);
    corner(d[0], d[1], d[2], x, y, z, left, top);
    triangle(first, first + 1, first + 2);
    triangle(first, first + 2, first + 3);
  }

  function tube(a: Point, b: Point, radiusA: number, radiusB: number, sides: number, closed: boolean): void {
    const [ax, ay, az] = a;
    const [bx, by, bz] = b;
    const length = Math.sqrt((bx - ax) ** 2 + (by - ay) ** 2 + (bz - az) ** 2) || 1;
    const alongX = (bx - ax) / length;
    const alongY = (by - ay) / length;
    const alongZ = (bz - az) / length;
    // the first direction across is as upright as it can be; across an upright tube it is that of x
    const isUpright = Math.abs(alongY) > 0.9;
    const lean = isUpright ? alongX : alongY;
    let acrossX = (isUpright ? 1 : 0) - alongX * lean;
    let acrossY = (isUpright ? 0 : 1) - alongY * lean;
    let acrossZ = -alongZ * lean;
    const reach = Math.sqrt(acrossX ** 2 + acrossY ** 2 + acrossZ ** 2) || 1;
    acrossX /= reach;
    acrossY /= reach;
    acrossZ /= reach;
    const thirdX = alongY * acrossZ - alongZ * acrossY;
    const thirdY = alongZ * acrossX - alongX * acrossZ;
    const thirdZ = alongX * acrossY - alongY * acrossX;

    const wall = count;
    const caps = wall + 2 * (sides + 1);
    for (let side = 0; side <= sides; side++) {
      const cos = Math.cos((side / sides) * Math.PI * 2);
      const sin = Math.sin((side / sides) * Math.PI * 2);
      const x = acrossX * cos + thirdX * sin;
      const y = acrossY * cos + thirdY * sin;
      const z = acrossZ * cos + thirdZ * sin;
      corner(ax + x * radiusA, ay + y * radiusA, az + z * radiusA, x, y, z, side / sides, 0);
      corner(bx + x * radiusB, by + y * radiusB, bz + z * radiusB, x, y, z, side / sides, 1);
      if (side === sides) continue;
      const next = wall + 2 * side;
      triangle(next, next + 2, next + 3);
      triangle(next, next + 3, next + 1);
    }
    if (!closed) return;
    for (let side = 0; side < sides; side++) {
      const cos = Math.cos((side / sides) * Math.PI * 2);
      const sin = Math.sin((side / sides) * Math.PI * 2);
      const x = acrossX * cos + thirdX * sin;
      const y = acrossY * cos + thirdY * sin;
      const z = acrossZ * cos + thirdZ * sin;
      corner(ax + x * radiusA, ay + y * radiusA, az + z * radiusA, -alongX, -alongY, -alongZ, side / sides, 0);
      corner(bx + x * radiusB, by + y * radiusB, bz + z * radiusB, alongX, alongY, alongZ, side / sides, 1);
      if (side < 2) continue;
      triangle(caps, caps + 2 * side, caps + 2 * side - 2);
      triangle(caps + 1, caps + 2 * side - 1, caps + 2 * side + 1);
    }
  }

  function copy({ attributes, index: order }: BufferGeometry): void {
    const { array: places } = attributes.position;
    const { array: facing } = attributes.normal;
    const picture = attributes.uv?.array;
    const first = count;
    for (let i = 0, at = 0; i < attributes.position.count; i++, at += 3) {
      const [u, v] = picture ? [picture[i * 2], picture[i * 2 + 1]] : [0, 0];
      corner(places[at], places[at + 1], places[at + 2], facing[at], facing[at + 1], facing[at + 2], u, v);
    }
    const corners = order?.array;
    const last = order?.count ?? attributes.position.count;
    for (let i = 0; i < last; i += 3) {
      if (corners) triangle(first + corners[i], first + corners[i + 1], first + corners[i + 2]);
      else triangle(first + i, first + i + 1, first + i + 2);
    }
  }

  function toGeometry(): BufferGeometry {
    const last = {
      positions: positions.subarray(0, inChunk * 3),
      normals: normals.subarray(0, inChunk * 3),
      uvs: uvs.subarray(0, inChunk * 2),
    };
    const chunks = [...full, last];
    const geometry = new BufferGeometry();
    geometry.setAttribute('position', new BufferAttribute(joinArrays(chunks.map((chunk) => chunk.positions)), 3));
    geometry.setAttribute('normal', new BufferAttribute(joinArrays(chunks.map((chunk) => chunk.normals)), 3));
    geometry.setAttribute('uv', new BufferAttribute(joinArrays(chunks.map((chunk) => chunk.uvs)), 2));
    geometry.setIndex(compactIndex(index.subarray(0, named), count));
    return geometry;
  }

  return { flatTriangle, flatQuad, tube, copy, toGeometry };
}

type Chunk = ReturnType<typeof createChunk>;

const createChunk = (corners: number) => ({
  positions: new Float32Array(corners * 3),
  normals: new Float32Array(corners * 3),
  uvs: new Float32Array(corners * 2),
});
