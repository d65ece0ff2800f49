import { type BufferGeometry, InstancedMesh, type Mesh, type Object3D, Vector3 } from 'three';
import type { PlanBounds } from '../../app/src/core/plan';
import { listWorldMatrices } from '../../app/src/scene/blocks/geometry/scene-objects';
import type { TrackPoint } from '../../app/src/transit/kit/network-data';

/**
 * Kinds of meshes. A mesh is of the first kind whose pattern matches its name, followed by those of its parent groups,
 * such as "lamp posts < roads". When you add a kind of object to the scene, give it a name that matches, or add a
 * pattern.
 */
const KINDS = [
  // Not checked: flat objects, parts that are fixed to others, parked vehicles, trains, and simplified distant models.
  [
    'ignored',
    /^([^<]*(marking|stripe|dash|paint|lens|light p|LED |railing posts|Parked|列車|toll-gate|T3 cloud)|Distant)/,
  ],
  ['ignored', /gates$|station plazas/],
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
export type Kind = Exclude<(typeof KINDS)[number][0], 'ignored'>;

const POST_KINDS: readonly Kind[] = ['mast', 'lamp', 'tree', 'pier'];
/** Name of the meshes that each contain the ordinary buildings of a map tile. Landmarks have groups of their own. */
const BUILDINGS_TILE = /^White/;
const MAX_ARM_M = 2.6; // arms of lamps and crowns of trees extend this far from the post or trunk
const MIN_POST_HEIGHT_M = 1;

/**
 * A mesh. `corners` are the corners of its triangles in scene metres, nine numbers for each triangle. All meshes of a
 * building have the same `wholeObject`.
 */
export type Solid = { kind: Kind; name: string; wholeObject: Object3D; corners: Float32Array };
/** An object that stands on a single foot. `top` is the height of its highest point. */
export type Post = { kind: Kind; name: string; foot: TrackPoint; top: number };
export type Surface = { y: number; isUpward: boolean; solid: Solid };

/** Part of a post. `points` are its ends or corners in scene metres, three numbers for each point. */
type PostPart = { kind: Kind; name: string; points: Float32Array };

export function collectShapes(scene: Object3D, root: Object3D): { solids: Solid[]; posts: Post[] } {
  const solids: Solid[] = [];
  const postParts: PostPart[] = [];
  scene.traverseVisible((object) => {
    const mesh = object as Mesh;
    const isMergedCopy = object.userData['drawnTogether'];
    if (!mesh.isMesh || isMergedCopy || !mesh.geometry.attributes['position']) return;
    const names = listNamesUpTo(root, object);
    const kind = findMeshKind(names);
    if (kind === 'ignored') return;
    const name = names.slice(0, 2).join(', ');
    if (POST_KINDS.includes(kind)) {
      const points = mesh instanceof InstancedMesh ? listPostEnds(mesh) : listTriangleCorners(mesh);
      postParts.push({ kind, name, points });
    } else {
      const wholeObject = BUILDINGS_TILE.test(names[0]) ? mesh : mesh.parent!;
      solids.push({ kind, name, wholeObject, corners: listTriangleCorners(mesh) });
    }
  });
  const posts = POST_KINDS.flatMap((kind) => groupIntoPosts(postParts.filter((part) => part.kind === kind)));
  return { solids, posts };
}

/** Returns the kind of a mesh from its own name and those of its parent groups. */
function findMeshKind(namesFromMeshToRoot: readonly string[]): Kind | 'ignored' {
  const path = namesFromMeshToRoot.join(' < ');
  const [kind] = KINDS.find(([, pattern]) => pattern.test(path))!;
  return kind;
}

function listNamesUpTo(root: Object3D, object: Object3D): string[] {
  const names: string[] = [];
  for (let ancestor: Object3D | null = object; ancestor && ancestor !== root; ancestor = ancestor.parent)
    if (ancestor.name) names.push(ancestor.name);
  return names;
}

/** Returns the corners of a mesh's triangles, in all its instances, scene metres. */
function listTriangleCorners(mesh: Mesh): Float32Array {
  const { position } = mesh.geometry.attributes;
  const vertices = listVertices(mesh.geometry);
  const matrices = listWorldMatrices(mesh);
  const corners = new Float32Array(matrices.length * vertices.length * 3);
  const corner = new Vector3();
  let offset = 0;
  for (const matrix of matrices)
    for (const vertex of vertices) {
      corner.fromBufferAttribute(position, vertex).applyMatrix4(matrix).toArray(corners, offset);
      offset += 3;
    }
  return corners;
}

/** Returns the lower and the upper end of each post, both on its axis, scene metres. */
function listPostEnds(posts: InstancedMesh): Float32Array {
  const { position } = posts.geometry.attributes;
  const [lowestVertex, highestVertex] = findLowestAndHighestVertex(posts.geometry);
  const ends = listWorldMatrices(posts).flatMap((matrix) => {
    const { x, z } = new Vector3().setFromMatrixPosition(matrix);
    const bottom = new Vector3().fromBufferAttribute(position, lowestVertex).applyMatrix4(matrix);
    const top = new Vector3().fromBufferAttribute(position, highestVertex).applyMatrix4(matrix);
    return [x, bottom.y, z, x, top.y, z];
  });
  return new Float32Array(ends);
}

/** Returns the indexes of the vertices of all triangles that are drawn, three for each triangle. */
function listVertices({ index, attributes, drawRange }: BufferGeometry): number[] {
  const count = Math.min((index ?? attributes.position).count, drawRange.start + drawRange.count);
  return Array.from({ length: count }, (_, i) => (index ? index.getX(i) : i));
}

/** Returns the indexes of the lowest and the highest vertex. */
function findLowestAndHighestVertex(geometry: BufferGeometry): number[] {
  const { position } = geometry.attributes;
  const fromLowestUp = listVertices(geometry).sort((a, b) => position.getY(a) - position.getY(b));
  return [fromLowestUp[0], fromLowestUp.at(-1)!];
}

/**
 * Assigns the points of all parts to posts, from the ground up. A point with no post below it is the foot of a new one.
 */
function groupIntoPosts(parts: PostPart[]): Post[] {
  const posts: Post[] = [];
  const postIndex = createSpatialIndex<Post>();
  function findPostBelow(position: TrackPoint): Post | undefined {
    const [x, , z] = position;
    let postBelow: Post | undefined;
    postIndex.visitNearby(boxAround(position, 0), (post) => {
      if (Math.hypot(post.foot[0] - x, post.foot[2] - z) < MAX_ARM_M) postBelow = post;
    });
    return postBelow;
  }
  const partPoints = parts.flatMap(({ kind, name, points }) =>
    Array.from({ length: points.length / 3 }, (_, i) => {
      const position: TrackPoint = [points[3 * i], points[3 * i + 1], points[3 * i + 2]];
      return { kind, name, position };
    }),
  );
  const fromLowestUp = partPoints.sort((a, b) => a.position[1] - b.position[1]);
  for (const { kind, name, position } of fromLowestUp) {
    const [, height] = position;
    const postBelow = findPostBelow(position);
    if (postBelow) postBelow.top = height;
    else {
      const newPost = { kind, name, foot: position, top: height };
      posts.push(newPost);
      postIndex.add(newPost, boxAround(position, MAX_ARM_M));
    }
  }
  return posts.filter(({ foot, top }) => top - foot[1] > MIN_POST_HEIGHT_M);
}

const CELL_SIZES_M = [16, 64, 256, 1024, 4096];
const MAX_CELLS = 8;

/**
 * Creates an index that finds items by their position on the ground (x and z). It has grids of several cell sizes, so
 * that it searches a box the size of a brick as fast as one the size of a county.
 */
export function createSpatialIndex<Item>() {
  const levels = CELL_SIZES_M.map((size) => ({ size, cells: new Map<number, Item[]>() }));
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
    /** Calls `visitItem` for each item in the box. May do so twice for one item, and for items near the box. */
    visitNearby(box: PlanBounds, visitItem: (item: Item) => void): void {
      const extent = Math.max(box[1] - box[0], box[3] - box[2]);
      const { size, cells } = levels.find((level) => extent < level.size * MAX_CELLS) ?? levels.at(-1)!;
      visitCells(size, box, (key) => cells.get(key)?.forEach(visitItem));
    },
  };
}

export const boxAround = ([x, , z]: TrackPoint, metres: number): PlanBounds => [
  x - metres,
  x + metres,
  z - metres,
  z + metres,
];

export const boxOfTriangle = (corners: Float32Array, offset: number): PlanBounds => [
  Math.min(corners[offset], corners[offset + 3], corners[offset + 6]),
  Math.max(corners[offset], corners[offset + 3], corners[offset + 6]),
  Math.min(corners[offset + 2], corners[offset + 5], corners[offset + 8]),
  Math.max(corners[offset + 2], corners[offset + 5], corners[offset + 8]),
];

/** Returns all surfaces below and above each point, the lowest first. */
export function surfacesAt(points: readonly TrackPoint[], solids: readonly Solid[]): Surface[][] {
  const surfacesByPoint = points.map((): Surface[] => []);
  const index = createSpatialIndex<number>();
  points.forEach((point, i) => {
    index.add(i, boxAround(point, 0));
  });
  for (const solid of solids) {
    const { corners } = solid;
    for (let offset = 0; offset < corners.length; offset += 9) {
      const [ax, ay, az] = [corners[offset], corners[offset + 1], corners[offset + 2]];
      // the sides from corner A to B, and from A to C
      const [abX, abY, abZ] = [corners[offset + 3] - ax, corners[offset + 4] - ay, corners[offset + 5] - az];
      const [acX, acY, acZ] = [corners[offset + 6] - ax, corners[offset + 7] - ay, corners[offset + 8] - az];
      const normalY = abZ * acX - abX * acZ;
      const isVertical = Math.abs(normalY) < 0.001;
      if (isVertical) continue;
      index.visitNearby(boxOfTriangle(corners, offset), (i) => {
        const [x, z] = [points[i][0] - ax, points[i][2] - az];
        // The point is A + shareOfAB × AB + shareOfAC × AC.
        const shareOfAB = (acX * z - x * acZ) / normalY;
        const shareOfAC = (x * abZ - abX * z) / normalY;
        const isInTriangle = shareOfAB >= 0 && shareOfAC >= 0 && shareOfAB + shareOfAC <= 1;
        if (!isInTriangle) return;
        surfacesByPoint[i].push({ y: ay + abY * shareOfAB + acY * shareOfAC, isUpward: normalY > 0, solid });
      });
    }
  }
  for (const surfaces of surfacesByPoint) surfaces.sort((a, b) => a.y - b.y);
  return surfacesByPoint;
}
