import { type InstancedMesh, Matrix4, type Mesh, type Object3D, Vector3 } from 'three';
import type { PlanBounds } from '../../app/src/core/plan';
import type { TrackPoint } from '../../app/src/transit/kit/network-data';

/**
 * The kind of a mesh depends on its own name and those of its parent groups. The first pattern that matches decides.
 * New kinds of objects need a matching name.
 */
const KINDS = [
  // Ignored: objects that are flat or fixed to others, and simplified copies for large distances.
  ['', /^([^<]*(marking|stripe|dash|paint|lens|light p|LED |railing posts|Parked|列車|toll-gate|T3 cloud)|Distant)/],
  ['', /gates$|station plazas/],
  ['mast', /high-mast|floodlight masts/],
  ['lamp', /(lamp|light).* < roads$/i],
  ['tree', /\btrees?\b|landscaping|shrubs/i],
  ['pier', /\bpiers\b|pier-|supports/i],
  ['railing', /barriers|handrails|parapet/i],
  ['wall', /perimeter wall|retaining wall/i],
  ['ground', /terrain$/],
  ['pavement', /airfield$/],
  ['road structure', /roads$/],
  ['building', /buildings$/],
  ['bus stop', /Bus waiting areas$/],
  ['railway', /./],
] as const satisfies [kind: string, names: RegExp][];
export type Kind = Exclude<(typeof KINDS)[number][0], ''>;

const POSTS: readonly Kind[] = ['mast', 'lamp', 'tree', 'pier'];
const ARM_M = 2.6; // arms of lamps and crowns of trees extend this far from their post
const LOWEST_POST_M = 1;

/**
 * A mesh. `corners` are the corners of its triangles in scene metres, nine numbers for each triangle. All parts of a
 * building have the same `owner`.
 */
export type Solid = { kind: Kind; name: string; owner: Object3D; corners: Float32Array };
/** An object that stands on a single foot. `top` is the height of its highest point. */
export type Post = { kind: Kind; name: string; foot: TrackPoint; top: number };
export type Surface = { y: number; isUpward: boolean; solid: Solid };

export function takeApart(scene: Object3D, root: Object3D): { solids: Solid[]; posts: Post[] } {
  const solids: Solid[] = [];
  scene.traverseVisible((object) => {
    const mesh = object as Mesh;
    if (!mesh.isMesh || object.userData['drawnTogether'] || !mesh.geometry.attributes['position']) return;
    const names = namesOf(object, root);
    const [kind] = KINDS.find(([, pattern]) => pattern.test(names.join(' < ')))!;
    if (!kind) return;
    const corners = cornersOf(mesh, POSTS.includes(kind));
    const owner = names[0].startsWith('White') ? object : object.parent!;
    solids.push({ kind, name: names.slice(0, 2).join(', '), owner, corners });
  });
  const posts = POSTS.flatMap((kind) => joinPosts(solids.filter((solid) => solid.kind === kind)));
  return { solids: solids.filter(({ kind }) => !POSTS.includes(kind)), posts };
}

function namesOf(object: Object3D, root: Object3D): string[] {
  const names: string[] = [];
  for (let at: Object3D | null = object; at && at !== root; at = at.parent) if (at.name) names.push(at.name);
  return names;
}

/** Returns the corners of a mesh's triangles. For instanced posts, returns only the lower and the upper end of each. */
function cornersOf(mesh: Mesh, isPost: boolean): Float32Array {
  const { index, attributes, drawRange } = mesh.geometry;
  const { position } = attributes;
  const count = Math.min((index ?? position).count, drawRange.start + drawRange.count);
  let order = Array.from({ length: count }, (_, i) => (index ? index.getX(i) : i));
  const instances = (mesh as InstancedMesh).isInstancedMesh ? (mesh as InstancedMesh) : undefined;
  if (instances && isPost) {
    order.sort((a, b) => position.getY(a) - position.getY(b));
    order = [order[0], order.at(-1)!];
  }
  const corners = new Float32Array((instances?.count ?? 1) * order.length * 3);
  const matrix = new Matrix4();
  const corner = new Vector3();
  for (let at = 0; at < corners.length; ) {
    instances?.getMatrixAt(at / order.length / 3, matrix);
    matrix.premultiply(mesh.matrixWorld);
    for (const i of order) {
      corner.fromBufferAttribute(position, i).applyMatrix4(matrix);
      if (instances && isPost) corner.setX(matrix.elements[12]).setZ(matrix.elements[14]);
      corner.toArray(corners, at);
      at += 3;
    }
  }
  return corners;
}

/** Joins the parts of each post: everything above a foot belongs to it. */
function joinPosts(parts: Solid[]): Post[] {
  const posts: Post[] = [];
  const known = createPlanIndex<Post>();
  const corners = parts.flatMap(({ kind, name, corners: all }) =>
    Array.from({ length: all.length / 3 }, (_, i): Post => {
      const foot: TrackPoint = [all[3 * i], all[3 * i + 1], all[3 * i + 2]];
      return { kind, name, foot, top: foot[1] };
    }),
  );
  for (const post of corners.sort((a, b) => a.foot[1] - b.foot[1])) {
    const [x, , z] = post.foot;
    let below: Post | undefined;
    known.visit([x, x, z, z], (other) => {
      if (Math.hypot(other.foot[0] - x, other.foot[2] - z) < ARM_M) below = other;
    });
    if (below) below.top = post.top;
    else {
      posts.push(post);
      known.add(post, boxAround(post.foot, ARM_M));
    }
  }
  return posts.filter(({ foot, top }) => top - foot[1] > LOWEST_POST_M);
}

const CELLS_M = [16, 64, 256, 1024, 4096];
const MAX_CELLS = 8;

/**
 * Creates a spatial index of the plan. It has grids of several cell sizes, so that it finds items in a box the size of
 * a brick as fast as in one the size of a county.
 */
export function createPlanIndex<Item>() {
  const levels = CELLS_M.map((size) => ({ size, cells: new Map<number, Item[]>() }));
  function visitCells(size: number, [minX, maxX, minZ, maxZ]: PlanBounds, visit: (key: number) => void): void {
    for (let column = Math.floor(minX / size); column <= Math.floor(maxX / size); column++)
      for (let row = Math.floor(minZ / size); row <= Math.floor(maxZ / size); row++) visit(column * 2 ** 20 + row);
  }
  return {
    add(item: Item, box: PlanBounds): void {
      for (const { size, cells } of levels)
        visitCells(size, box, (key) => {
          const items = cells.get(key);
          if (items) items.push(item);
          else cells.set(key, [item]);
        });
    },
    /** Calls `show` for each item in the box. May do so twice for one item, and for items just outside. */
    visit(box: PlanBounds, show: (item: Item) => void): void {
      const reach = Math.max(box[1] - box[0], box[3] - box[2]);
      const { size, cells } = levels.find((level) => reach < level.size * MAX_CELLS) ?? levels.at(-1)!;
      visitCells(size, box, (key) => cells.get(key)?.forEach(show));
    },
  };
}

export const boxAround = ([x, , z]: TrackPoint, metres: number): PlanBounds => [
  x - metres,
  x + metres,
  z - metres,
  z + metres,
];

export const boxOfTriangle = (corners: Float32Array, at: number): PlanBounds => [
  Math.min(corners[at], corners[at + 3], corners[at + 6]),
  Math.max(corners[at], corners[at + 3], corners[at + 6]),
  Math.min(corners[at + 2], corners[at + 5], corners[at + 8]),
  Math.max(corners[at + 2], corners[at + 5], corners[at + 8]),
];

/** Returns all surfaces below and above each point, the lowest first. */
export function surfacesAt(places: readonly TrackPoint[], solids: readonly Solid[]): Surface[][] {
  const found = places.map((): Surface[] => []);
  const index = createPlanIndex<number>();
  places.forEach((place, i) => {
    index.add(i, boxAround(place, 0));
  });
  for (const solid of solids) {
    const { corners } = solid;
    for (let at = 0; at < corners.length; at += 9) {
      const [ax, ay, az] = [corners[at], corners[at + 1], corners[at + 2]];
      const [bx, by, bz] = [corners[at + 3] - ax, corners[at + 4] - ay, corners[at + 5] - az];
      const [cx, cy, cz] = [corners[at + 6] - ax, corners[at + 7] - ay, corners[at + 8] - az];
      const area = bx * cz - cx * bz;
      if (Math.abs(area) < 0.001) continue;
      index.visit(boxOfTriangle(corners, at), (i) => {
        const [x, z] = [places[i][0] - ax, places[i][2] - az];
        const b = (x * cz - cx * z) / area;
        const c = (bx * z - x * bz) / area;
        if (b >= 0 && c >= 0 && b + c <= 1) found[i].push({ y: ay + by * b + cy * c, isUpward: area < 0, solid });
      });
    }
  }
  for (const surfaces of found) surfaces.sort((a, b) => a.y - b.y);
  return found;
}
