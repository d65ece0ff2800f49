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

/**
 * Maximum time for adding meshes to pools in one frame, milliseconds. The remaining meshes are drawn individually until
 * later frames, which costs about as much.
 */
const JOIN_MS = 2;
const MAX_CHANGES = 3;
const SWEEP_FRAMES = 120;

export type DrawPools = ReturnType<typeof createDrawPools>;

/**
 * Draws the many small opaque meshes of a scene with a few draw calls. The result looks the same, and other code can
 * move, hide, recolour and remove meshes as usual: each frame reads the scene again, and three.js gets only the objects
 * that no pool draws.
 */
export function createDrawPools(scene: Scene, { clock = () => performance.now() } = {}) {
  const root = new Group();
  root.name = 'Draw pools';
  root.updateMatrixWorld = () => {}; // pools never move
  const lights = createSoftLightPool();
  root.add(lights.points);
  scene.add(root);

  const known = new WeakMap<Object3D, Member>();
  const pooled = new Set<Member>();
  /** Pools by key. A key has several pools when one is full. */
  const pools = new Map<string, Pool[]>();
  /** Id of the first mesh with each special material, by pool key. A pool is created only for the second one. */
  const firstOf = new Map<string, number>();
  /** Initial size of each pool, by key. Growing later would copy all that a pool contains. */
  let expected: Map<string, Room> | undefined;
  let isWatched = true;
  const picture = createSight();
  let frame = 0;
  let joinMs = 0;
  let waiting = 0;
  /**
   * Geometries of meshes that were drawn individually while they waited for a pool. Their GPU buffers are freed
   * afterwards.
   */
  const passing = new Set<BufferGeometry>();
  /** New pools in this frame whose shader programs must be compiled. */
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

  /** Compiles a pool's shader program in the background. Otherwise its first draw would block the main thread. */
  async function makeReady(pool: Pool, renderer: WebGLRenderer, camera: Camera): Promise<void> {
    await yieldToMain(); // three.js is still rendering the current frame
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

  /** Continues to copy a shape for as long as this frame has time. Returns true when the copy is complete. */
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

  /**
   * Returns an up-to-date record of the mesh, or undefined if it cannot be pooled or if this frame has no time left for
   * it.
   */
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
      if (described.isPooled) place(described); // it may have moved while it waited
    }
    known.set(mesh, described);
    return changes < MAX_CHANGES ? described : undefined;
  }

  /** Adds the mesh to its pools if this frame has time left. Returns true if they can draw it. */
  function hasJoined(member: Member): boolean {
    if (!member.isPooled) {
      if (joinMs <= 0) return false;
      const started = clock();
      join(member);
      joinMs -= clock() - started;
    }
    return canDraw(member);
  }

  /**
   * Draws a mesh whose material has changed as before, until a pool can draw its new look. Drawn individually, it would
   * need a new shader program at once.
   */
  function stay(member: Member): Member {
    waiting++;
    place(member);
    return member;
  }

  /** Returns the mesh's record if a pool draws the mesh in this frame. */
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

  /** Removes meshes that have left the scene from their pools, and deletes empty pools. */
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

  /**
   * The scene's real children while three.js renders. Meanwhile `scene.children` has only what no pool draws, so that
   * three.js does not traverse the whole scene.
   */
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

  /** Restores the scene after each frame, also if rendering has thrown an error. */
  function showAgain(): void {
    if (!children) return;
    scene.children = children;
    children = undefined;
    const { covered } = reader;
    for (let at = 0; at < covered.count; at++) covered.items[at].visible = true;
  }

  return {
    showAgain,
    /** Adds visible meshes to pools for up to `budgetMs`, without drawing. Returns true when there are none left. */
    fill(camera: Camera, budgetMs: number): boolean {
      scene.updateMatrixWorld();
      if (!expected) {
        gather(camera, 0); // selects levels of detail, so that only the visible ones are counted
        expected = countRoom();
        return false;
      }
      const before = pooled.size;
      makesPrograms = isWatched = false; // the shader programs are compiled later, with all others
      gather(camera, budgetMs);
      isWatched = true;
      const isDone = waiting === 0 && pooled.size === before;
      if (isDone) expected.clear(); // pools that are created later have other contents
      return isDone;
    },
  };
}

/** Pieces with the same key share one copy of their shape. */
const shapeKeyOf = ({ mesh, geometry, revision }: Member, { stretch: { start, count } }: Share): string =>
  [instancesOf(mesh)?.id, geometry.id, revision, start, count].join();
