import {
  type BufferGeometry,
  type Camera,
  Group,
  type Mesh,
  type Object3D,
  type Scene,
  type WebGLRenderer,
} from 'three';
import { yieldToMain } from '../../../runtime/page/yield-to-main';
import { createSoftLightPool } from '../../blocks/lights/soft-light-pool';
import { readPrograms } from '../programs-ahead';
import { putDarkSpotsLast } from './light-order';
import { describeMember, isDressedAlike, isPoolable, type Member, revisionOf, type Share } from './members';
import { createPool, type Pool, type StillPart, shownIn } from './pool';
import { createSceneReader } from './scene-reader';
import type { Stored } from './shape-store';
import { instancesOf, type Room, roomOf } from './shapes';
import { createSight, NEVER_LOOKED_AT } from './sight';

/** Of a frame, for taking new meshes in. The others are drawn by themselves meanwhile, which costs about as much. */
const JOIN_MS = 2;
const MAX_CHANGES = 3;
const SWEEP_FRAMES = 120;

export type DrawPools = ReturnType<typeof createDrawPools>;

/**
 * Draws the many small solid meshes of a scene in a few calls, and the picture stays the same. Nobody has to ask for it
 * or know of it: before each picture the scene is read as it stands, and the renderer gets only what no pool draws. A mesh may move, hide, change its colour or leave as ever.
 */
export function createDrawPools(scene: Scene, { clock = () => performance.now() } = {}) {
  const root = new Group();
  root.name = 'Draw pools';
  root.updateMatrixWorld = () => {}; // pools stay where they are
  const lights = createSoftLightPool();
  root.add(lights.points);
  scene.add(root);

  const known = new WeakMap<Object3D, Member>();
  const pooled = new Set<Member>();
  /** Those of one key follow one another, as each takes only so much. */
  const pools = new Map<string, Pool[]>();
  /** The first mesh of each special material: a pool pays only from the second on. */
  const firstOf = new Map<string, number>();
  /** For each pool of the first picture: one that grows copies all that it holds. */
  let expected: Map<string, Room> | undefined;
  let isWatched = true;
  const picture = createSight();
  let frame = 0;
  let joinMs = 0;
  let waiting = 0;
  /** Of meshes that were drawn by themselves while they waited: the graphics card need not keep them. */
  const passing = new Set<BufferGeometry>();
  /** Pools of this frame whose programs are still to be made. */
  const unready: Pool[] = [];
  let makesPrograms = false;

  function leave(member: Member): void {
    for (const share of member.shares) {
      share.piece?.pool.remove(share.piece);
      delete share.piece;
    }
    member.isPooled = false;
    if (member.part) member.part.isWaiting = true;
    pooled.delete(member);
    if (member.next) leave(member.next);
    delete member.next;
  }

  function poolFor(member: Member, share: Share): Pool {
    const { mesh } = member;
    const { poolKey, worn, ownLooks, stretch } = share;
    const alike = pools.get(poolKey) ?? [];
    const [shapeKey, room] = [shapeKeyOf(member, share), roomOf(mesh, stretch)];
    const open = alike.find((pool) => pool.takes(shapeKey, room, isWatched));
    if (open) return open;
    const pool = createPool(worn, ownLooks, expected?.get(poolKey));
    Object.assign(pool.mesh, { receiveShadow: mesh.receiveShadow, renderOrder: mesh.renderOrder });
    if (!ownLooks) pool.mesh.matrixWorld.copy(mesh.matrixWorld);
    pools.set(poolKey, [...alike, pool]);
    root.add(pool.mesh);
    if (firstOf.has(poolKey)) reader.readAllNext();
    if (makesPrograms) {
      pool.isReady = false;
      unready.push(pool);
    }
    return pool;
  }

  /** Whoever drew with a new program at once would halt the picture until it is made. */
  async function makeReady(pool: Pool, renderer: WebGLRenderer, camera: Camera): Promise<void> {
    await yieldToMain(); // the renderer is in the middle of a picture
    try {
      await renderer.compileAsync(pool.mesh, camera, scene);
      await readPrograms(renderer);
    } finally {
      pool.isReady = true;
    }
  }

  function canDraw({ shares }: Member): boolean {
    for (const { piece } of shares) if (!hasCopied(piece!.shape) || !piece!.pool.isReady) return false;
    return true;
  }

  /** A large shape takes several frames. */
  function hasCopied(shape: Stored): boolean {
    while (shape.rest && joinMs > 0) {
      const started = clock();
      if (shape.rest.next().done) shape.rest = undefined;
      joinMs -= clock() - started;
    }
    return !shape.rest;
  }

  function hasCompany(member: Member): boolean {
    for (const { ownLooks, poolKey } of member.shares) {
      if (ownLooks || pools.has(poolKey)) continue;
      if (!firstOf.has(poolKey)) firstOf.set(poolKey, member.mesh.id);
      if (firstOf.get(poolKey) === member.mesh.id) return false;
    }
    return true;
  }

  function wait(mesh: Mesh): undefined {
    waiting++;
    passing.add(mesh.geometry);
  }

  function join(member: Member): void {
    const { mesh } = member;
    passing.add(mesh.geometry);
    for (const share of member.shares) {
      const { attributes, stretch } = share;
      const source = { mesh, geometry: mesh.geometry, attributes, stretch };
      share.piece = poolFor(member, share).add(member, shapeKeyOf(member, share), source);
    }
    member.isPooled = true;
    pooled.add(member);
    place(member);
  }

  function countRoom(): Map<string, Room> {
    const rooms = new Map<string, Room>();
    const counted = new Set<string>();
    scene.traverseVisible((object) => {
      const mesh = object as Mesh;
      if (!mesh.isMesh || known.has(mesh)) return;
      const member = describeMember(mesh, 0);
      known.set(mesh, member);
      if (!isPoolable(member)) return;
      for (const share of member.shares) {
        const { poolKey, stretch } = share;
        const key = `${poolKey} ${shapeKeyOf(member, share)}`;
        if (counted.has(key)) continue;
        counted.add(key);
        const { vertices, corners } = roomOf(mesh, stretch);
        const room = rooms.get(poolKey) ?? { vertices: 0, corners: 0 };
        rooms.set(poolKey, { vertices: room.vertices + vertices, corners: room.corners + corners });
      }
    });
    return rooms;
  }

  function place(member: Member): void {
    const { mesh, shares } = member;
    const bounded = instancesOf(mesh) ?? mesh.geometry;
    if (!bounded.boundingSphere) bounded.computeBoundingSphere();
    member.place.copy(mesh.matrixWorld);
    member.bounds.copy(bounded.boundingSphere!).applyMatrix4(member.place);
    if (!mesh.frustumCulled) member.bounds.radius = Number.POSITIVE_INFINITY;
    member.inPicture.in = member.inSun.in = NEVER_LOOKED_AT;
    for (const { piece, ownLooks } of shares) if (ownLooks) piece!.pool.mesh.setMatrixAt(piece!.id, member.place);
  }

  function hasSpecialLook({ shares }: Member): boolean {
    for (const { ownLooks } of shares) if (!ownLooks) return true;
    return false;
  }

  /** The mesh's record as it is now; none when it cannot be pooled, or while this frame has no time for it. */
  function memberOf(mesh: Mesh): Member | undefined {
    const member = known.get(mesh);
    let changes = member?.changes ?? 0;
    if (changes >= MAX_CHANGES) return undefined;
    if (member) {
      if (isDressedAlike(member)) {
        if (member.shares.length === 0) return undefined;
        const hasMoved = !member.place.equals(mesh.matrixWorld);
        if (member.revision === revisionOf(member) && !(hasMoved && hasSpecialLook(member))) {
          if (hasMoved && member.isPooled) place(member);
          return member;
        }
        changes++;
      }
      if (changes > member.changes || mesh.geometry !== member.geometry) leave(member);
    }
    const before = member?.isPooled ? member : undefined;
    if (joinMs <= 0) return before ? stay(before) : wait(mesh);
    const started = clock();
    const described = before?.next && isDressedAlike(before.next) ? before.next : describeMember(mesh, changes);
    joinMs -= clock() - started;
    if (before && isPoolable(described) && hasCompany(described) && !hasJoined(described)) {
      if (before.next !== described && before.next) leave(before.next);
      before.next = described;
      return stay(before);
    }
    if (before) {
      delete before.next;
      leave(before);
      if (described.isPooled) place(described); // it may have moved while it was awaited
    }
    known.set(mesh, described);
    return changes < MAX_CHANGES ? described : undefined;
  }

  /** Takes it in if this frame has time for that. True once its pools can draw it. */
  function hasJoined(member: Member): boolean {
    if (!member.isPooled) {
      if (joinMs <= 0) return false;
      const started = clock();
      join(member);
      joinMs -= clock() - started;
    }
    return canDraw(member);
  }

  /** What only looks different shows as before until a pool can draw that: by itself it would need a program at once. */
  function stay(member: Member): Member {
    waiting++;
    place(member);
    return member;
  }

  /** Its record when a pool draws the mesh in this frame. */
  function takeMesh(mesh: Mesh, part?: StillPart): Member | undefined {
    const member = memberOf(mesh);
    if (!member || !isPoolable(member)) return undefined;
    if (!member.isPooled && !hasCompany(member)) return undefined;
    if (!hasJoined(member)) return wait(mesh);
    for (const { piece, material } of member.shares) piece!.pool.paint(piece!, material, mesh.receiveShadow);
    member.shownIn = frame;
    member.part = part;
    member.casts = mesh.castShadow;
    return member;
  }

  const reader = createSceneReader({ takeMesh, takeLights: lights.tryAdd, waiting: () => waiting });

  /** Lets go of meshes that have left the scene, and of pools that nobody needs. */
  function sweep(): void {
    for (const member of pooled) {
      if (shownIn(member) >= frame - 1) continue;
      let top: Object3D = member.mesh;
      while (top.parent) top = top.parent;
      if (top !== scene) leave(member);
    }
    for (const [key, alike] of pools) {
      const used = alike.filter((pool) => !pool.isEmpty());
      if (used.length === alike.length) continue;
      for (const pool of alike) if (pool.isEmpty()) pool.dispose();
      if (used.length > 0) pools.set(key, used);
      else pools.delete(key);
    }
    for (const key of firstOf.keys()) if (!pools.has(key)) firstOf.delete(key);
  }

  function gather(camera: Camera, budgetMs: number): void {
    if (waiting === 0) {
      for (const geometry of passing) geometry.dispose();
      passing.clear();
    }
    joinMs = budgetMs;
    waiting = 0;
    if (++frame % SWEEP_FRAMES === 0) sweep();
    picture.lookThrough(camera);
    lights.begin();
    reader.begin(camera, frame);
    for (const child of scene.children) if (child.visible && child !== root) reader.read(child);
    lights.end();
    for (const alike of pools.values()) for (const pool of alike) pool.list(frame, picture);
  }

  /** The scene's own, while the renderer sees a short list in their place and so walks no tree. */
  let children: Object3D[] | undefined;

  scene.onBeforeRender = (renderer, _scene, camera) => {
    makesPrograms = 'compileAsync' in renderer;
    gather(camera, JOIN_MS);
    for (const pool of unready.splice(0))
      makeReady(pool, renderer, camera).catch((cause) => console.warn('A pool comes with a halt', cause));
    const { left, covered } = reader;
    for (let at = 0; at < covered.count; at++) covered.items[at].visible = false;
    left.add(root);
    left.items.length = left.count;
    putDarkSpotsLast(left.items);
    children = scene.children;
    scene.children = left.items;
  };
  scene.onAfterRender = showAgain;

  /** Also for whoever's picture failed half-way. */
  function showAgain(): void {
    if (!children) return;
    scene.children = children;
    children = undefined;
    const { covered } = reader;
    for (let at = 0; at < covered.count; at++) covered.items[at].visible = true;
  }

  return {
    showAgain,
    /** Takes in what is shown, for so long and without drawing. True when nothing is left to take in. */
    fill(camera: Camera, budgetMs: number): boolean {
      scene.updateMatrixWorld();
      if (!expected) {
        gather(camera, 0); // from now on only the right level of detail shows
        expected = countRoom();
        return false;
      }
      const before = pooled.size;
      makesPrograms = isWatched = false; // they are made with all others
      gather(camera, budgetMs);
      isWatched = true;
      const isDone = waiting === 0 && pooled.size === before;
      if (isDone) expected.clear(); // later pools are for others
      return isDone;
    },
  };
}

/** Pieces with the same one are drawn from one copy. */
const shapeKeyOf = ({ mesh, geometry, revision }: Member, { stretch: { start, count } }: Share): string =>
  [instancesOf(mesh)?.id, geometry.id, revision, start, count].join();
