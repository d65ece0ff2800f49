import {
  type BufferGeometry,
  Frustum,
  type Material,
  MathUtils,
  Matrix4,
  Mesh,
  type Object3D,
  type PerspectiveCamera,
  type Sphere,
  Vector3,
} from 'three';
import { mergeGeometries } from 'three/addons/utils/BufferGeometryUtils.js';
import { yieldToMain } from '../../../runtime/page/yield-to-main';
import type { RenderProfile } from '../../contracts/render-profile';
import type { GroundHeight } from '../../contracts/scene-model';

import type { SlicedBuild } from '../geometry/sliced-build';

/** How an object is replaced with a simplified geometry when it is far away. */
export type DistantBlockDefinition = {
  /** Returns the bounding sphere in the object's own coordinates. */
  bounds(): Sphere;
  /** Builds the simplified geometry. Called once, when it is first needed. */
  build(): BufferGeometry;
  /** Shows the given simplified geometry. For null, shows the detailed one. */
  show(geometry: BufferGeometry | null): void;
  /** Returns false to keep the object detailed at any distance. */
  enabled?(): boolean;
  /**
   * Only for objects that start without any geometry: generators that build their simplified and their detailed
   * geometry in time slices. Each slice must be short enough for one frame.
   */
  onDemand?: { simpleBuild: SlicedBuild<BufferGeometry>; detailBuild: SlicedBuild<void> };
  /**
   * If given, simplified geometries of one region may be merged and drawn with this material. The object must have no
   * transform of its own.
   */
  batchMaterial?: Material;
};

const registeredDefinitions = new WeakMap<Object3D, DistantBlockDefinition>();

/**
 * Registers an object that can be simplified while it is far away. `createDistantBlockLod` finds it in its next
 * `refresh`.
 */
export function registerDistantBlock(object: Object3D, definition: DistantBlockDefinition): void {
  registeredDefinitions.set(object, definition);
}

export type DistantBlockLodOptions = {
  root: Object3D;
  camera: PerspectiveCamera;
  profile(): RenderProfile;
  enabled?(): boolean;
  /** Whether a feature is selected or followed. It then stays detailed. */
  isFocused?(id: string | undefined): boolean;
  followingAircraft?(): boolean;
  viewportHeight?(): number;
  terrainHeight?: GroundHeight;
};
export type DistantBlockLod = ReturnType<typeof createDistantBlockLod>;

type DistantBlock = {
  target: Object3D;
  definition: DistantBlockDefinition;
  /** Bounds in world coordinates. They are computed once, because registered objects do not move. */
  sphere: Sphere;
  simpleGeometry: BufferGeometry | null;
  isFarAway: boolean;
  /**
   * Whether the simplified geometry is shown, either because the object is far away or because its detail is not built
   * yet.
   */
  showsSimpleGeometry: boolean;
  isDetailed: boolean;
  /**
   * The object's layers before its region was merged into one mesh. They are restored when the blocks are drawn one by
   * one again.
   */
  layersBeforeMerging: number;
};
/** Blocks with the same parent and material in one square of the ground. From afar they can be drawn as one mesh. */
type Region = {
  parent: Object3D;
  square: string;
  material: Material;
  blocks: DistantBlock[];
  merged: Mesh | null;
  /** Whether the merged mesh is drawn instead of the blocks. */
  isDrawnMerged: boolean;
};

const UPDATE_INTERVAL_MS = 110;
const BUILDS_PER_UPDATE = 2;
const MERGES_PER_UPDATE = 1;
const REGION_M = 3000;
/**
 * Distances at which a block becomes simplified (`enter`) and detailed again (`leave`). They differ, so that a block
 * close to the limit does not flicker.
 */
const FAR_DISTANCE_M = { enter: 1200, leave: 900 };
const LOW_FLIGHT_FAR_DISTANCE_M = { enter: 950, leave: 680 };
const MAX_LOW_FLIGHT_M = 400;
/**
 * While the camera follows an aircraft above `MAX_LOW_FLIGHT_M`, a block stays detailed as long as parts of this size
 * can be seen.
 */
const DETAIL_M = 3;
const MAX_UNSEEN_PX = { enter: 1.8, leave: 2.3 };

/** Replaces registered objects with simplified geometries while they are far away. */
export function createDistantBlockLod({
  root,
  camera,
  profile,
  enabled = () => true,
  isFocused = () => false,
  followingAircraft = () => false,
  viewportHeight = () => globalThis.innerHeight || 900,
  terrainHeight = () => 0,
}: DistantBlockLodOptions) {
  const knownObjects = new Set<Object3D>();
  const blocks: DistantBlock[] = [];
  const regions: Region[] = [];
  const stats = { registered: 0, active: 0, built: 0, mergedRegions: 0, savedDraws: 0 };
  const frustum = new Frustum();
  const projection = new Matrix4();
  const viewDirection = new Vector3();
  let lastUpdate = -Infinity;
  let wasOn = false;
  let wasFollowingAircraft = false;
  /** The block whose detailed geometry is being built, one step in each frame. */
  let unfinishedBlock: DistantBlock | undefined;

  /** Finds the objects below `root` that were registered since the last call, and adds them to the blocks. */
  function addRegisteredObjects(): void {
    root.updateWorldMatrix(true, true);
    root.traverse((object) => {
      const definition = registeredDefinitions.get(object);
      if (!definition || knownObjects.has(object)) return;
      knownObjects.add(object);
      addDistantBlock(object, definition);
    });
    stats.registered = blocks.length;
    makeUpdateDue();
  }

  function addDistantBlock(target: Object3D, definition: DistantBlockDefinition): void {
    const block: DistantBlock = {
      target,
      definition,
      sphere: definition.bounds().clone().applyMatrix4(target.matrixWorld),
      simpleGeometry: null,
      isFarAway: false,
      showsSimpleGeometry: false,
      isDetailed: !definition.onDemand,
      layersBeforeMerging: 0,
    };
    blocks.push(block);
    if (definition.batchMaterial && target.parent) addToRegion(block, target.parent, definition.batchMaterial);
  }

  function makeUpdateDue(): void {
    lastUpdate = -Infinity;
  }

  function addToRegion(block: DistantBlock, parent: Object3D, material: Material): void {
    const { x, z } = block.sphere.center;
    const square = `${Math.floor(x / REGION_M)},${Math.floor(z / REGION_M)}`;
    let region = regions.find(
      (other) => other.parent === parent && other.material === material && other.square === square,
    );
    if (!region) {
      region = { parent, square, material, blocks: [], merged: null, isDrawnMerged: false };
      regions.push(region);
    }
    if (region.merged) {
      if (region.isDrawnMerged) showBlocks(region);
      region.merged.removeFromParent();
      region.merged.geometry.dispose();
      region.merged = null;
    }
    region.blocks.push(block);
  }

  function update(now: number): void {
    continueDetailBuild();
    const isOn = enabled() && profile().detailCulling !== false;
    const isFollowingAircraft = isOn && followingAircraft();
    const hasModeChanged = isOn !== wasOn || isFollowingAircraft !== wasFollowingAircraft;
    if (!hasModeChanged && now - lastUpdate < UPDATE_INTERVAL_MS) return;
    lastUpdate = now;
    wasOn = isOn;
    wasFollowingAircraft = isFollowingAircraft;

    projection.multiplyMatrices(camera.projectionMatrix, camera.matrixWorldInverse);
    frustum.setFromProjectionMatrix(projection, camera.coordinateSystem, camera.reversedDepth);
    if (isFollowingAircraft) camera.getWorldDirection(viewDirection);
    const { x, y, z } = camera.position;
    const isFlyingLow = isFollowingAircraft && y - terrainHeight(x, z) < MAX_LOW_FLIGHT_M;
    const isFlyingHigh = isFollowingAircraft && !isFlyingLow;
    const limits = isFlyingLow ? LOW_FLIGHT_FAR_DISTANCE_M : FAR_DISTANCE_M;
    const pixelsAtOneMetre = (camera.zoom * viewportHeight()) / (2 * Math.tan(MathUtils.degToRad(camera.fov) / 2));

    let builds = 0;
    let outOfViewBlock: DistantBlock | undefined;
    stats.active = 0;
    for (const block of blocks) {
      const { target, definition } = block;
      const canBeSimplified =
        isOn &&
        definition.enabled?.() !== false &&
        isBeyondLimit(block, limits) &&
        (!isFlyingHigh || isDetailTooSmall(block, pixelsAtOneMetre)) &&
        !isFocused(target.userData['featureId']);
      const needsSimpleGeometry = canBeSimplified || !block.isDetailed;
      if (needsSimpleGeometry && !block.simpleGeometry) {
        if (!isInView(block)) {
          if (definition.onDemand) outOfViewBlock ??= block;
        } else if (builds < BUILDS_PER_UPDATE) {
          block.simpleGeometry = definition.build();
          builds += 1;
          stats.built += 1;
        }
      }
      const hasSimpleGeometry = block.simpleGeometry !== null;
      const needsDetail = !canBeSimplified && !block.isDetailed;
      if (needsDetail && hasSimpleGeometry) unfinishedBlock ??= block;
      block.isFarAway = canBeSimplified && hasSimpleGeometry;
      if (block.isFarAway) stats.active += 1;
      setSimplified(block, needsSimpleGeometry && hasSimpleGeometry);
    }
    if (builds === 0 && outOfViewBlock) void continueSimpleBuild(outOfViewBlock);
    mergeDistantRegions(isFollowingAircraft);
  }

  /** Whether a block is so far from the camera that it may become, or stay, simplified. */
  function isBeyondLimit({ sphere, isFarAway }: DistantBlock, limits: typeof FAR_DISTANCE_M): boolean {
    const distanceToCamera = camera.position.distanceTo(sphere.center) - sphere.radius;
    return distanceToCamera > (isFarAway ? limits.leave : limits.enter);
  }

  /**
   * Builds the next slice of a block's simplified geometry between two frames. The block is out of view, but the camera
   * may turn to it.
   */
  async function continueSimpleBuild(block: DistantBlock): Promise<void> {
    await yieldToMain();
    const wasBuiltMeanwhile = block.simpleGeometry !== null; // because the block came into view
    if (wasBuiltMeanwhile) return;
    const slice = block.definition.onDemand!.simpleBuild.next();
    if (slice.done) block.simpleGeometry = slice.value;
  }

  /** Builds the next slice of a block's detailed geometry. Returns false if there is nothing to build. */
  function continueDetailBuild(): boolean {
    if (!unfinishedBlock) return false;
    const { done: isFinished } = unfinishedBlock.definition.onDemand!.detailBuild.next();
    if (isFinished) {
      unfinishedBlock.isDetailed = true;
      unfinishedBlock = undefined;
    }
    return true;
  }

  /** Updates at once, and again in the next frame, without waiting for the interval. */
  function updateNowAndAgainNextFrame(): void {
    makeUpdateDue();
    update(0);
    makeUpdateDue();
  }

  /** Builds some of the geometries that the first frame needs. Returns true if there was nothing left to build. */
  function buildForFirstFrame(): boolean {
    const builtBefore = stats.built;
    updateNowAndAgainNextFrame();
    let hasBuilt = stats.built > builtBefore;
    while (continueDetailBuild()) hasBuilt = true;
    return !hasBuilt;
  }

  /** Whether the details of a block are too small on the screen to be seen, even where it is nearest to the camera. */
  function isDetailTooSmall({ sphere, isFarAway }: DistantBlock, pixelsAtOneMetre: number): boolean {
    const { center, radius } = sphere;
    const { x, y, z } = camera.position;
    const depthOfCenter =
      (center.x - x) * viewDirection.x + (center.y - y) * viewDirection.y + (center.z - z) * viewDirection.z;
    const depth = depthOfCenter - radius;
    if (depth <= 0) return false;
    const detailPx = (DETAIL_M * pixelsAtOneMetre) / depth;
    return detailPx < (isFarAway ? MAX_UNSEEN_PX.leave : MAX_UNSEEN_PX.enter);
  }

  const isInView = ({ target, sphere }: DistantBlock): boolean => target.visible && frustum.intersectsSphere(sphere);

  /**
   * While the camera follows an aircraft, draws each region as one mesh if all its blocks are far away, to save draw
   * calls.
   */
  function mergeDistantRegions(isFollowingAircraft: boolean): void {
    let merges = 0;
    stats.mergedRegions = 0;
    stats.savedDraws = 0;
    for (const region of regions) {
      const canBeMerged =
        isFollowingAircraft && region.blocks.length > 1 && region.parent.visible && areFarAndInView(region);
      if (canBeMerged && !region.merged && merges < MERGES_PER_UPDATE) {
        region.merged = mergeRegion(region);
        merges += 1;
      }
      const shouldDrawMerged = canBeMerged && region.merged !== null;
      if (shouldDrawMerged && !region.isDrawnMerged) showMergedMesh(region);
      if (!shouldDrawMerged && region.isDrawnMerged) showBlocks(region);
      if (!shouldDrawMerged) continue;
      stats.mergedRegions += 1;
      stats.savedDraws += region.blocks.length - 1;
    }
  }

  function areFarAndInView(region: Region): boolean {
    for (const block of region.blocks) if (!block.isFarAway || !isInView(block)) return false;
    return true;
  }

  addRegisteredObjects();
  return { refresh: addRegisteredObjects, update, buildForFirstFrame, stats: stats as Readonly<typeof stats> };
}

/** Shows a block's simplified geometry, or its detailed one. */
function setSimplified(block: DistantBlock, isSimplified: boolean): void {
  if (isSimplified === block.showsSimpleGeometry) return;
  block.showsSimpleGeometry = isSimplified;
  const replacement = isSimplified ? block.simpleGeometry : null; // null shows the detailed geometry
  block.definition.show(replacement);
}

function mergeRegion({ parent, material, blocks }: Region): Mesh {
  const merged = new Mesh(mergeGeometries(blocks.map(({ simpleGeometry }) => simpleGeometry!)), material);
  merged.name = 'Merged distant city blocks';
  merged.visible = false;
  parent.add(merged);
  return merged;
}

/**
 * Shows a region's merged mesh instead of its blocks. The blocks are hidden by their layers and not by `visible`,
 * because `visible` must still tell whether a block is to be shown.
 */
function showMergedMesh(region: Region): void {
  region.isDrawnMerged = true;
  region.merged!.visible = true;
  for (const block of region.blocks) {
    block.layersBeforeMerging = block.target.layers.mask;
    block.target.layers.disableAll();
  }
}

/** Shows a region's blocks again instead of its merged mesh. */
function showBlocks(region: Region): void {
  region.isDrawnMerged = false;
  region.merged!.visible = false;
  for (const block of region.blocks) block.target.layers.mask = block.layersBeforeMerging;
}
