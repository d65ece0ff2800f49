import {
  type BufferGeometry,
  type Camera,
  DoubleSide,
  Group,
  type Material,
  Matrix4,
  Mesh,
  MeshStandardMaterial,
  Object3D,
  type OrthographicCamera,
  type PerspectiveCamera,
  Vector3,
} from 'three';
import { updateMatricesOnlyWhileVisible } from '../scene/contracts/frozen-matrices';
import type { RenderProfile } from '../scene/contracts/render-profile';
import type { MaterialRole } from './airframe/build';
import { createPaneRectangles } from './airframe/cabin-panes';
import {
  drawCallCount,
  type MergeOptions,
  mergeMeshesInSlices,
  meshesOf,
  triangleCount,
} from './airframe/merged-meshes';
import { disableMatrixUpdates } from './animation-rigs';
import type { ReverserState } from './engines/reversers';
import type { GearState } from './gear/motion';

// ── Registration ──

/** Objects with the same kind and key share their simplified shape. `extent` is their largest dimension in metres. */
type VisualLodSpec = { kind?: string; key?: string; extent?: number };

const MAX_SMALL_OBJECT_M = 12;
const registry = new Set<WeakRef<Object3D>>();
const specs = new WeakMap<Object3D, Required<VisualLodSpec>>();

/** Registers an object to be drawn as one coarse mesh while it is small on the screen. */
export function registerVisualLod<T extends Object3D>(
  object: T,
  { kind = 'vehicle', key = object.name, extent = MAX_SMALL_OBJECT_M }: VisualLodSpec = {},
): T {
  if (!specs.has(object)) {
    specs.set(object, { kind, key, extent });
    registry.add(new WeakRef<Object3D>(object));
  }
  return object;
}

// ── Choice of the level of detail ──

type VisualLodContext = {
  camera: Camera;
  profile(): RenderProfile;
  /** Height of the view, CSS pixels. */
  height(): number;
};

const ALWAYS_DETAILED_M = { large: 220, small: 40 };
/** Smallest size on the screen at which an object is drawn in full detail. It is larger at 30 frames per second. */
const MIN_DETAILED_PX = { usual: 76, at30Fps: 110 };
// Full detail returns at a larger size than it is dropped at, so that an object at the limit does not flicker.
const RETURN_TO_DETAIL_FACTOR = 1.3;
/** Below this size, an object has a much coarser body and no fans, which take as many draw calls as all other parts. */
const MAX_TINY_PX = 30;
/** Below this size, an object is drawn without its landing gear. */
const MIN_GEAR_PX = 12;
/** Below this size of the whole aircraft, its fin is smaller than a pixel, and drawn in one colour, without artwork. */
const MIN_FIN_ARTWORK_PX = 6;
const contexts = new WeakMap<Object3D, VisualLodContext>();
const eye = new Vector3();

/** Returns the level-of-detail context of the scene that contains an object. */
export function visualLodContextOf(object: Object3D): VisualLodContext | undefined {
  for (let part: Object3D | null = object; part; part = part.parent) {
    const context = contexts.get(part);
    if (context) return context;
  }
  return undefined;
}

/**
 * Returns whether an object is so small on the screen that its proxy, a simplified model, is enough. Allocates nothing.
 */
export function prefersDistanceProxy(
  context: VisualLodContext | undefined,
  position: Vector3,
  extent: number,
  showsProxy = false,
  forceDetail = false,
): boolean {
  if (!context || forceDetail) return false;
  const renderProfile = context.profile();
  if (renderProfile.detailCulling === false) return false;
  const distance = viewDistance(context, position);
  const alwaysDetailedM = extent > MAX_SMALL_OBJECT_M ? ALWAYS_DETAILED_M.large : ALWAYS_DETAILED_M.small;
  if (distance < alwaysDetailedM) return false;
  const minPixels = renderProfile.fps === 30 ? MIN_DETAILED_PX.at30Fps : MIN_DETAILED_PX.usual;
  const minPixelsForDetail = showsProxy ? RETURN_TO_DETAIL_FACTOR * minPixels : minPixels;
  return sizeInPixels(context, distance, extent) < minPixelsForDetail;
}

const viewDistance = ({ camera }: VisualLodContext, position: Vector3): number =>
  Math.max(1, eye.setFromMatrixPosition(camera.matrixWorld).distanceTo(position));

const sizeInPixels = ({ camera, height: viewHeight }: VisualLodContext, distance: number, extent: number): number =>
  extent * pixelsPerMetre(camera, viewHeight(), distance);

function pixelsPerMetre(camera: Camera, viewHeight: number, distance: number): number {
  const { isOrthographicCamera, top, bottom } = camera as OrthographicCamera;
  if (isOrthographicCamera) return viewHeight / (top - bottom);
  return viewHeight / (2 * Math.tan(((camera as PerspectiveCamera).fov * Math.PI) / 360) * distance);
}

// ── Manager ──

type VisualLodStats = {
  registered: number;
  far: number;
  near: number;
  /** Triangles that the simplified objects would have in full detail. */
  sourceTriangles: number;
  /** Triangles that are drawn for the simplified objects. */
  proxyTriangles: number;
  /** Draw calls that the simplified objects would take in full detail. */
  sourceDraws: number;
  /** Draw calls that the simplified objects take now. */
  proxyDraws: number;
};

export type VisualLodManager = {
  readonly stats: Readonly<VisualLodStats>;
  readonly context: VisualLodContext;
  /** Updates the scene for one frame. `now` in milliseconds. */
  update(now: number): void;
  /**
   * Creates the proxies of distant objects for up to `budgetMs`, before the scene is shown. Returns whether all of them
   * exist.
   */
  createAllProxies(budgetMs: number): boolean;
  dispose(): void;
};

type VisualLodOptions = Omit<VisualLodContext, 'height'> & {
  root: Object3D;
  height?(): number;
  /** Whether an object is selected or followed. It then keeps its full detail. */
  isFocused?(object: Object3D): boolean;
  /** Returns the time in milliseconds. */
  clock?(): number;
};

const ROUND_MS = 100; // in this time, all objects are checked once
const RESCAN_MS = 500;
/** Time per frame for merging meshes into simplified shapes. A large aircraft takes several frames. */
const SLICE_MS = 1.2;
/** After a frame longer than `fromMs`, merging may take this share of that frame's time, up to `maxMs`. */
const SLOW_FRAME = { fromMs: 100, share: 0.05, maxMs: 50 };
const NO_EXTRA_TIME = 0; // a deadline that has always passed
const MIN_STEERING_RAD = 0.001;
const MERGE_CELL = { share: 1 / 160, minM: 0.06 };
const TINY_CELL_SHARE = 1 / 24;
const PROXY_MATERIAL = { color: 0xffffff, roughness: 0.6, metalness: 0.08, vertexColors: true, side: DoubleSide };
const PERMANENT_PART_MARKS = ['runtimeLighting', 'runtimeEngineFans', 'runtimeArticulation'];
/** Keys in userData by which a tap identifies the object that a mesh belongs to. */
const SELECTION_KEYS = ['flightId', 'boardingKey', 'taichungObservationId', 'featureId'];

/** The simplified model of an object, which is drawn in its place at large distances. */
type DistanceProxy = {
  group: Group;
  /** The detailed parts, which the proxy replaces at large distances. */
  detail: Group;
  material: MeshStandardMaterial;
  body: Mesh;
  /** The usual geometry of `body`, which gets a coarser one when it is only a few pixels large. */
  bodyShape: BufferGeometry;
  detailedFin: Mesh | undefined;
  proxyFin: Mesh | undefined;
  fans: Object3D | undefined;
  /** The simplified landing gear. Null if none of it is visible, and undefined until it is needed. */
  gear?: Mesh | null;
  fullDraws: number;
  fullTriangles: number;
};
type Tracked = { object: Object3D; spec: Required<VisualLodSpec>; shouldShowProxy: boolean; proxy?: DistanceProxy };

/** Draws distant objects as a few coarse meshes each. The scene creates one manager for everything under its root. */
export function createVisualLodManager({
  root,
  camera,
  profile: getRenderProfile,
  height = () => innerHeight,
  isFocused = () => false,
  clock = () => performance.now(),
}: VisualLodOptions): VisualLodManager {
  const context: VisualLodContext = { camera, profile: getRenderProfile, height };
  contexts.set(root, context);
  const tracked = new Map<Object3D, Tracked>();
  const shapes = createShapeCache(clock);
  /** Objects without visible meshes. They are skipped, because otherwise every scan would try to merge them again. */
  const invisibleObjects = new WeakSet<Object3D>();
  const position = new Vector3();
  const stats: VisualLodStats = {
    registered: 0,
    far: 0,
    near: 0,
    sourceTriangles: 0,
    proxyTriangles: 0,
    sourceDraws: 0,
    proxyDraws: 0,
  };
  /**
   * All objects are checked in rounds, a few of them in each frame. `pendingStats` replaces `stats` when a round ends.
   */
  const entriesToCheck: Tracked[] = [];
  const pendingStats = { ...stats };
  let nextIndex = 0;
  let hasCreatedProxy = false;
  let lastProfile: RenderProfile | undefined;
  let updatedAt = -Infinity;
  let scannedAt = -Infinity;
  let areAllProxiesCreated = false;

  function updateTrackedObjects(): void {
    for (const [object, { proxy }] of tracked) {
      if (isWithin(root, object)) continue;
      if (proxy) removeProxy(object, proxy);
      tracked.delete(object);
    }
    for (const reference of registry) {
      const object = reference.deref();
      if (!object) registry.delete(reference);
      else if (!tracked.has(object) && !invisibleObjects.has(object) && isWithin(root, object)) {
        tracked.set(object, { object, spec: specs.get(object)!, shouldShowProxy: false });
      }
    }
    entriesToCheck.length = 0;
    for (const entry of tracked.values()) entriesToCheck.push(entry);
  }

  function beginRound(now: number): void {
    if (now < scannedAt || now - scannedAt >= RESCAN_MS) {
      scannedAt = now;
      updateTrackedObjects();
    }
    for (const key in pendingStats) pendingStats[key as keyof VisualLodStats] = 0;
    hasCreatedProxy = false;
    nextIndex = 0;
  }

  const isRoundFinished = () => nextIndex >= entriesToCheck.length;

  /**
   * Checks the next objects, or all, and creates missing proxies. After `deadlineMs`, it creates at most one in each
   * round, that is, until all objects have been checked once.
   */
  function updateNextObjects(now: number, deadlineMs: number, scope: 'next' | 'all' = 'next'): void {
    shapes.mergeUntil(deadlineMs);
    const elapsedMs = now - updatedAt;
    const wasPaused = elapsedMs < 0 || elapsedMs >= ROUND_MS; // also after the clock was set back
    const hasNewProfile = getRenderProfile() !== lastProfile;
    const mustCheckAll = scope === 'all' || wasPaused || hasNewProfile;
    const usualCount = Math.ceil((entriesToCheck.length * elapsedMs) / ROUND_MS); // so that a round takes `ROUND_MS`
    lastProfile = getRenderProfile();
    updatedAt = now;
    if (mustCheckAll || isRoundFinished()) beginRound(now);
    checkObjects(mustCheckAll ? Infinity : usualCount, deadlineMs);
    if (isRoundFinished()) finishRound();
  }

  function checkObjects(maxCount: number, deadlineMs: number): void {
    const endIndex = Math.min(nextIndex + maxCount, entriesToCheck.length);
    while (nextIndex < endIndex) updateLevelOfDetail(entriesToCheck[nextIndex++]!, deadlineMs);
  }

  function finishRound(): void {
    Object.assign(stats, pendingStats);
    areAllProxiesCreated = !hasCreatedProxy && !shapes.isBusy();
  }

  function updateLevelOfDetail(entry: Tracked, deadlineMs: number): void {
    const { object, spec } = entry;
    const forceDetail = hasStateMissingInProxy(object) || isFocused(object);
    object.updateWorldMatrix(true, false);
    position.setFromMatrixPosition(object.matrixWorld);
    entry.shouldShowProxy = prefersDistanceProxy(context, position, spec.extent, entry.shouldShowProxy, forceDetail);
    const needsNewProxy = entry.shouldShowProxy && !entry.proxy;
    if (needsNewProxy && (!hasCreatedProxy || clock() < deadlineMs)) tryCreateProxy(entry);
    if (invisibleObjects.has(object)) return; // found in this round or since the last scan
    pendingStats.registered++;
    if (entry.proxy) {
      // While the full model is shown, the object counts as infinitely large, so that its engine fans are not hidden
      // for being too small. Its hidden proxy is then also ready in its finest form.
      const objectSizePx = entry.shouldShowProxy
        ? sizeInPixels(context, viewDistance(context, position), spec.extent)
        : Infinity;
      updateModels(entry, entry.proxy, objectSizePx);
    }
    if (entry.shouldShowProxy && entry.proxy) addToStats(entry.proxy);
    else pendingStats.near++;
  }

  /** Shows the full model of an object or its proxy, and adapts the proxy to its size on the screen. */
  function updateModels(entry: Tracked, proxy: DistanceProxy, objectSizePx: number): void {
    showDetailOrProxy(entry, proxy);
    updateProxyFin(proxy, objectSizePx);
    updateProxyGear(entry, proxy, objectSizePx);
    updateProxyBody(proxy, entry.spec, objectSizePx);
    showFans(entry.object, proxy, objectSizePx);
  }

  function tryCreateProxy(entry: Tracked): void {
    const { object, spec } = entry;
    const bodyShape = shapes.shapeOf(object, spec, 'body');
    const isNotMergedYet = bodyShape === undefined;
    if (isNotMergedYet) return;
    const isInvisible = bodyShape === null;
    if (isInvisible) {
      invisibleObjects.add(object);
      tracked.delete(object);
      return;
    }
    entry.proxy = createProxy(object, bodyShape, shapes.windowPanesOf(object, spec));
    hasCreatedProxy = true;
  }

  function createAllProxies(budgetMs: number): boolean {
    const deadlineMs = clock() + budgetMs;
    do updateNextObjects(clock(), deadlineMs, 'all');
    while (!areAllProxiesCreated && clock() < deadlineMs);
    return areAllProxiesCreated;
  }

  function showDetailOrProxy({ object, shouldShowProxy }: Tracked, { detail, group }: DistanceProxy): void {
    const isHidden = object.userData['modelOccluded'] === true;
    detail.visible = !shouldShowProxy && !isHidden;
    group.visible = shouldShowProxy && !isHidden;
  }

  function updateProxyFin({ detailedFin, proxyFin }: DistanceProxy, objectSizePx: number): void {
    if (!detailedFin || !proxyFin) return;
    proxyFin.geometry = detailedFin.geometry; // has changed if the aircraft has a new livery
    proxyFin.material = distantFinMaterial(detailedFin, objectSizePx);
  }

  function updateProxyGear(
    { object, spec, shouldShowProxy }: Tracked,
    proxy: DistanceProxy,
    objectSizePx: number,
  ): void {
    const isGearDown = (object.userData['gearState'] as GearState | undefined)?.down === true;
    const isGearVisible = isGearDown && objectSizePx >= MIN_GEAR_PX;
    if (shouldShowProxy && isGearVisible && proxy.gear === undefined) {
      const gearShape = shapes.shapeOf(object, spec, 'gear');
      proxy.gear = gearShape && addProxyMesh(object, proxy.group, gearShape, proxy.material);
    }
    if (proxy.gear) proxy.gear.visible = isGearVisible;
  }

  function updateProxyBody(
    { body, bodyShape }: DistanceProxy,
    spec: Required<VisualLodSpec>,
    objectSizePx: number,
  ): void {
    const isTiny = objectSizePx < MAX_TINY_PX;
    const coarseShape = isTiny ? shapes.coarseBodyOf(bodyShape, spec) : undefined;
    body.geometry = coarseShape ?? bodyShape;
  }

  function showFans({ userData }: Object3D, { fans }: DistanceProxy, objectSizePx: number): void {
    if (fans) fans.visible = objectSizePx >= MAX_TINY_PX && !userData['modelOccluded'];
  }

  function addToStats({ group, fullDraws, fullTriangles }: DistanceProxy): void {
    pendingStats.far++;
    pendingStats.sourceDraws += fullDraws;
    pendingStats.sourceTriangles += fullTriangles;
    for (const part of group.children) {
      if (!part.visible) continue;
      pendingStats.proxyDraws += drawCallCount(part as Mesh);
      pendingStats.proxyTriangles += triangleCount((part as Mesh).geometry);
    }
  }

  let calledAt = Infinity;

  function updateFrame(now: number): void {
    const frameMs = now - calledAt;
    calledAt = now;
    // Frames may be slow because too many objects are drawn in full detail. So more time is spent on simplifying them.
    const isFrameRateLow = frameMs > SLOW_FRAME.fromMs;
    const catchUpMs = Math.min(frameMs * SLOW_FRAME.share, SLOW_FRAME.maxMs);
    const deadlineMs = isFrameRateLow ? clock() + catchUpMs : NO_EXTRA_TIME;
    updateNextObjects(now, deadlineMs);
  }

  return {
    stats,
    context,
    update: updateFrame,
    createAllProxies,
    dispose() {
      for (const { object, proxy } of tracked.values()) if (proxy) removeProxy(object, proxy);
      tracked.clear();
      shapes.dispose();
      contexts.delete(root);
    },
  };
}

function isWithin(root: Object3D, object: Object3D): boolean {
  for (let part: Object3D | null = object; part; part = part.parent) if (part === root) return true;
  return false;
}

/** Returns whether an object is in a state that its proxy does not show: with moving parts, hidden or translucent. */
function hasStateMissingInProxy({ userData }: Object3D): boolean {
  const gear = userData['gearState'] as GearState | undefined;
  const reverser = userData['reverserState'] as ReverserState | undefined;
  const isGearMoving = gear?.moving || Math.abs(gear?.steering ?? 0) > MIN_STEERING_RAD;
  const isHiddenByMarker = userData['modelOccluded'];
  const isTranslucentGhost = userData['visualLastPosition']; // where the aircraft was last reported
  const isFading = (userData['serviceOpacity'] ?? 1) < 1;
  return Boolean(isGearMoving || reverser?.active || isHiddenByMarker || isTranslucentGhost || isFading);
}

// ── Proxies ──

/** Whether a part stays visible when the proxy replaces the rest. Lamps, fans and position markers do. */
const staysVisibleWithProxy = (object: Object3D, part: Object3D): boolean =>
  part === object.userData['positionMarker'] || PERMANENT_PART_MARKS.some((mark) => part.userData[mark]);

const finOf = (object: Object3D) => object.getObjectByName('Airline vertical tail') as Mesh | undefined;

/**
 * Returns the material for the fin of a distant aircraft. On few pixels, the artwork of the left face covers both
 * sides. On even fewer, the plain colour of the edges is enough.
 */
function distantFinMaterial({ material }: Mesh, objectSizePx: number): Mesh['material'] {
  if (!Array.isArray(material) || objectSizePx >= MAX_TINY_PX) return material;
  const leftFace = material[0]!;
  const edges = material.at(-1)!; // a camouflaged fin has only one material, for its faces and its edges
  return objectSizePx < MIN_FIN_ARTWORK_PX ? edges : leftFace;
}

const surfaceOf = (object: Object3D, role: MaterialRole) =>
  object.children.find(({ userData }) => userData['surface'] === role) as Mesh<BufferGeometry, Material> | undefined;

function createProxy(
  object: Object3D,
  bodyShape: BufferGeometry,
  windowPanes: BufferGeometry | undefined,
): DistanceProxy {
  const detail = new Group();
  detail.name = 'Full detail';
  updateMatricesOnlyWhileVisible(detail);
  const group = new Group();
  group.name = 'Distance simplified model';
  group.userData['visualLODProxy'] = true;
  group.visible = false;
  group.updateMatrixWorld = (force) => {
    if (force || group.matrixWorldNeedsUpdate) Object3D.prototype.updateMatrixWorld.call(group, force);
  };
  const detailedFin = finOf(object);
  const material = new MeshStandardMaterial(PROXY_MATERIAL);
  const body = addProxyMesh(object, group, bodyShape, material);
  let proxyFin: Mesh | undefined;
  if (detailedFin) {
    proxyFin = addProxyMesh(object, group, detailedFin.geometry, detailedFin.material);
    object.updateWorldMatrix(true, true);
    proxyFin.matrix.copy(new Matrix4().copy(object.matrixWorld).invert()).multiply(detailedFin.matrixWorld);
  }
  // a mesh of their own, because they glow at night
  if (windowPanes) addProxyMesh(object, group, windowPanes, surfaceOf(object, 'cabinWindows')!.material);

  detail.add(...object.children.filter((part) => !staysVisibleWithProxy(object, part)));
  object.add(detail, group);
  const meshes = meshesOf(detail);
  const castShadow = meshes.some((mesh) => mesh.castShadow);
  for (const part of group.children) part.castShadow = castShadow;
  return {
    group,
    detail,
    material,
    body,
    bodyShape,
    detailedFin,
    proxyFin,
    fans: object.children.find((part) => part.userData['runtimeEngineFans']),
    fullDraws: meshes.reduce((sum, mesh) => sum + drawCallCount(mesh), 0),
    fullTriangles: meshes.reduce((sum, mesh) => sum + triangleCount(mesh.geometry), 0),
  };
}

function addProxyMesh(object: Object3D, proxyGroup: Group, shape: BufferGeometry, material: Mesh['material']): Mesh {
  const mesh = new Mesh(shape, material);
  mesh.userData['visualLODProxy'] = true;
  mesh.userData['visualLODShared'] = true; // not to be disposed of with the model
  for (const key of SELECTION_KEYS) {
    if (object.userData[key] !== undefined) mesh.userData[key] = object.userData[key];
  }
  proxyGroup.add(mesh);
  // Neither of them moves within the object, so three.js need not compute their matrices again.
  disableMatrixUpdates(mesh);
  disableMatrixUpdates(proxyGroup);
  return mesh;
}

function removeProxy(object: Object3D, { group, detail, material, fans }: DistanceProxy): void {
  if (fans) fans.visible = true;
  material.dispose();
  group.removeFromParent();
  detail.removeFromParent();
  if (detail.children.length > 0) object.add(...detail.children);
}

// ── Shared shapes ──

/**
 * Merges the meshes of each kind of object into one shape, which all objects of this kind share. This is done in time
 * slices, one shape after the other. A shape is undefined until it is ready, and null if it is empty.
 */
function createShapeCache(clock: () => number) {
  /** The merged shapes by key. The coarser version of a body has the body's geometry as its key. */
  const shapes = new Map<string | BufferGeometry, BufferGeometry | null>();
  let currentMerge: { key: string | BufferGeometry; steps: ReturnType<typeof mergeMeshesInSlices> } | null = null;
  /** When this frame's time for merging ends. */
  let sliceEnd = 0;

  const mergeCellSize = (extent: number) => Math.max(MERGE_CELL.minM, extent * MERGE_CELL.share);

  /** Continues the current merge until the time slice ends, but by one step at least. */
  function continueMerge(): void {
    while (currentMerge) {
      const { done, value } = currentMerge.steps.next();
      if (done) {
        const isEmpty = triangleCount(value) === 0;
        shapes.set(currentMerge.key, isEmpty ? null : value);
        currentMerge = null;
      }
      if (clock() >= sliceEnd) return;
    }
  }

  const canStartMerge = (key: string | BufferGeometry): boolean => !shapes.has(key) && currentMerge === null;

  function startMerge(key: string | BufferGeometry, root: Object3D, options: MergeOptions): void {
    currentMerge = { key, steps: mergeMeshesInSlices(root, options) };
    continueMerge(); // the first step records which meshes are visible now
  }

  const keyOf = ({ kind, key }: Required<VisualLodSpec>, part: 'body' | 'gear' | 'panes') => `${kind}|${key}|${part}`;

  return {
    /** Starts the time slice of a frame, and continues merging. Call it once per frame. */
    mergeUntil(until: number): void {
      sliceEnd = Math.max(until, clock() + SLICE_MS);
      continueMerge();
    },
    isBusy: () => currentMerge !== null,
    /**
     * Returns a coarser version of a body, for objects that are only a few pixels large. Undefined until it is ready,
     * and null if it is empty.
     */
    coarseBodyOf(body: BufferGeometry, { extent }: Required<VisualLodSpec>): BufferGeometry | null | undefined {
      if (canStartMerge(body)) {
        const root = new Group().add(new Mesh(body, new MeshStandardMaterial({ vertexColors: true })));
        startMerge(body, root, { cell: extent * TINY_CELL_SHARE, mergedCell: mergeCellSize(extent) });
      }
      return shapes.get(body);
    },
    /** Returns the cabin windows as flat rectangles. The simplified body has none, see `paintWindowsAsSkin`. */
    windowPanesOf(object: Object3D, spec: Required<VisualLodSpec>): BufferGeometry | undefined {
      const shapeKey = keyOf(spec, 'panes');
      const glass = surfaceOf(object, 'cabinWindows');
      if (glass && !shapes.has(shapeKey)) shapes.set(shapeKey, createPaneRectangles(glass.geometry));
      return shapes.get(shapeKey) ?? undefined;
    },
    shapeOf(object: Object3D, spec: Required<VisualLodSpec>, part: 'body' | 'gear'): BufferGeometry | null | undefined {
      const shapeKey = keyOf(spec, part);
      if (canStartMerge(shapeKey)) {
        const cell = mergeCellSize(spec.extent);
        if (part === 'gear') {
          // The gear's group is not moved within the aircraft, so both have the same coordinates.
          startMerge(shapeKey, gearOf(object)!, { cell });
        } else {
          const exclude = partsNotMergedIntoBody(object);
          startMerge(shapeKey, object, { cell, exclude, painted: paintWindowsAsSkin(object) });
        }
      }
      return shapes.get(shapeKey);
    },
    dispose() {
      for (const shape of shapes.values()) shape?.dispose();
      shapes.clear();
      currentMerge = null;
    },
  };
}

const gearOf = (object: Object3D): Object3D | undefined => object.userData['gear'];

function partsNotMergedIntoBody(object: Object3D): Set<Object3D> {
  const parts = [
    ...object.children.filter((part) => staysVisibleWithProxy(object, part)),
    finOf(object),
    gearOf(object),
  ];
  return new Set(parts.filter((part) => part !== undefined));
}

/**
 * Lets the merged body show skin in place of windows, because merging would shrink some windows to nothing and enlarge
 * others.
 */
function paintWindowsAsSkin(object: Object3D): Map<Object3D, Material> {
  const [glass, skin] = [surfaceOf(object, 'cabinWindows'), surfaceOf(object, 'body')];
  return new Map(glass && skin && [[glass, skin.material]]);
}
