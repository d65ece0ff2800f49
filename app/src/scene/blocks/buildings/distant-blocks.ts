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

/** How an object is drawn as a plain shape from afar. */
export type DistantBlockDefinition = {
  /** In the object's own frame. */
  bounds(): Sphere;
  /** Makes the far shape, when it is first needed. */
  build(): BufferGeometry;
  /** Shows the far shape, or with null the object's detail again. */
  show(geometry: BufferGeometry | null): void;
  /** False keeps the object detailed. */
  enabled?(): boolean;
  /** For an object that begins without a shape: makes either, in steps that are short enough for a frame. */
  later?: { far: SlicedBuild<BufferGeometry>; detail: SlicedBuild<void> };
  /** Lets far shapes of one region be drawn together. Such an object must lie unmoved in its parent. */
  batchMaterial?: Material;
};

const definitions = new WeakMap<Object3D, DistantBlockDefinition>();

/** A level-of-detail manager takes the object in when it is next refreshed. */
export function registerDistantBlock(object: Object3D, definition: DistantBlockDefinition): void {
  definitions.set(object, definition);
}

export type DistantBlockLodOptions = {
  root: Object3D;
  camera: PerspectiveCamera;
  profile(): RenderProfile;
  enabled?(): boolean;
  /** Whether a feature is selected or followed. */
  isFocused?(id: string | undefined): boolean;
  followingAircraft?(): boolean;
  viewportHeight?(): number;
  terrainHeight?: GroundHeight;
};
export type DistantBlockLod = ReturnType<typeof createDistantBlockLod>;

type Block = {
  target: Object3D;
  definition: DistantBlockDefinition;
  /** In the world; registered objects do not move. */
  sphere: Sphere;
  far: BufferGeometry | null;
  isFar: boolean;
  /** Also while it has no detail yet. */
  showsFar: boolean;
  isDetailed: boolean;
  /** While its region is drawn as one, the object itself is in no layer. */
  savedLayers: number;
};
/** Far shapes below one parent, in one square of the plan. */
type Region = {
  parent: Object3D;
  square: string;
  material: Material;
  blocks: Block[];
  merged: Mesh | null;
  isActive: boolean;
};

const INTERVAL_MS = 110;
const BUILDS_PER_UPDATE = 2;
const MERGES_PER_UPDATE = 1;
const REGION_M = 3000;
/** Limits for going far and for coming back lie apart, so that no block flickers between two shapes. */
const FAR_BEYOND_M = { go: 1200, back: 900 };
const FAR_BEYOND_LOW_M = { go: 950, back: 680 };
const LOW_FLIGHT_M = 400;
/** Following an aircraft high up, detail stays as long as something of this size can be seen. */
const DETAIL_M = 3;
const UNSEEN_PX = { go: 1.8, back: 2.3 };

/** Draws registered objects as plain shapes while they are far away. */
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
  const known = new Set<Object3D>();
  const blocks: Block[] = [];
  const regions: Region[] = [];
  const stats = { registered: 0, active: 0, built: 0, mergedRegions: 0, savedDraws: 0 };
  const frustum = new Frustum();
  const projection = new Matrix4();
  const viewDirection = new Vector3();
  let lastUpdate = -Infinity;
  let wasOn = false;
  let wasFollowing = false;
  /** The one block whose detail is being made, by a step in each frame. */
  let unfinished: Block | undefined;

  /** Takes in what was added since. */
  function refresh(): void {
    root.updateWorldMatrix(true, true);
    root.traverse((target) => {
      const definition = definitions.get(target);
      if (!definition || known.has(target)) return;
      known.add(target);
      const sphere = definition.bounds().clone().applyMatrix4(target.matrixWorld);
      const block: Block = {
        target,
        definition,
        sphere,
        far: null,
        isFar: false,
        showsFar: false,
        isDetailed: !definition.later,
        savedLayers: 0,
      };
      blocks.push(block);
      if (definition.batchMaterial && target.parent) joinRegion(block, target.parent, definition.batchMaterial);
    });
    stats.registered = blocks.length;
    lastUpdate = -Infinity;
  }

  function joinRegion(block: Block, parent: Object3D, material: Material): void {
    const { x, z } = block.sphere.center;
    const square = `${Math.floor(x / REGION_M)},${Math.floor(z / REGION_M)}`;
    let region = regions.find((other) => other.parent === parent && other.square === square);
    if (!region) {
      region = { parent, square, material, blocks: [], merged: null, isActive: false };
      regions.push(region);
    }
    if (region.merged) {
      setRegionActive(region, false);
      region.merged.removeFromParent();
      region.merged.geometry.dispose();
      region.merged = null;
    }
    region.blocks.push(block);
  }

  function update(now: number): void {
    addDetail();
    const isOn = enabled() && profile().detailCulling !== false;
    const isFollowing = isOn && followingAircraft();
    if (isOn === wasOn && isFollowing === wasFollowing && now - lastUpdate < INTERVAL_MS) return;
    lastUpdate = now;
    wasOn = isOn;
    wasFollowing = isFollowing;

    projection.multiplyMatrices(camera.projectionMatrix, camera.matrixWorldInverse);
    frustum.setFromProjectionMatrix(projection, camera.coordinateSystem, camera.reversedDepth);
    if (isFollowing) camera.getWorldDirection(viewDirection);
    const { x, y, z } = camera.position;
    const isLow = isFollowing && y - terrainHeight(x, z) < LOW_FLIGHT_M;
    const limits = isLow ? FAR_BEYOND_LOW_M : FAR_BEYOND_M;
    const pixelsAtOneMetre = (camera.zoom * viewportHeight()) / (2 * Math.tan(MathUtils.degToRad(camera.fov) / 2));

    let builds = 0;
    let outOfView: Block | undefined;
    stats.active = 0;
    for (const block of blocks) {
      const { target, definition, sphere } = block;
      const wantsFar =
        isOn &&
        definition.enabled?.() !== false &&
        camera.position.distanceTo(sphere.center) - sphere.radius > (block.isFar ? limits.back : limits.go) &&
        (!isFollowing || isLow || isUnseen(block, pixelsAtOneMetre)) &&
        !isFocused(target.userData['featureId']);
      const needsFar = wantsFar || !block.isDetailed;
      if (needsFar && !block.far) {
        if (!isInView(block)) outOfView ??= definition.later && block;
        else if (builds < BUILDS_PER_UPDATE) {
          block.far = definition.build();
          builds += 1;
          stats.built += 1;
        }
      }
      if (!wantsFar && !block.isDetailed && block.far) unfinished ??= block;
      block.isFar = wantsFar && block.far !== null;
      const showsFar = needsFar && block.far !== null;
      if (showsFar !== block.showsFar) {
        block.showsFar = showsFar;
        definition.show(showsFar ? block.far : null);
      }
      if (block.isFar) stats.active += 1;
    }
    if (builds === 0 && outOfView) void shapeAhead(outOfView);
    mergeRegions(isFollowing);
  }

  /** Between two frames, for who may turn the view there later. */
  async function shapeAhead(block: Block): Promise<void> {
    await yieldToMain();
    if (block.far) return; // the view has needed it meanwhile
    const step = block.definition.later!.far.next();
    if (step.done) block.far = step.value;
  }

  /** Takes one step; false when there is none to take. */
  function addDetail(): boolean {
    if (!unfinished) return false;
    if (unfinished.definition.later!.detail.next().done) {
      unfinished.isDetailed = true;
      unfinished = undefined;
    }
    return true;
  }

  /** Makes a few of the far shapes that the first view needs; true when it has them all. */
  function settle(): boolean {
    const before = stats.built;
    lastUpdate = -Infinity;
    update(0);
    lastUpdate = -Infinity;
    let isDetailed = true;
    while (addDetail()) isDetailed = false;
    return isDetailed && stats.built === before;
  }

  function isUnseen({ sphere, isFar }: Block, pixelsAtOneMetre: number): boolean {
    const { center, radius } = sphere;
    const { x, y, z } = camera.position;
    const depth =
      (center.x - x) * viewDirection.x + (center.y - y) * viewDirection.y + (center.z - z) * viewDirection.z - radius;
    return depth > 0 && (DETAIL_M * pixelsAtOneMetre) / depth < (isFar ? UNSEEN_PX.back : UNSEEN_PX.go);
  }

  const isInView = ({ target, sphere }: Block): boolean => target.visible && frustum.intersectsSphere(sphere);

  function mergeRegions(isFollowing: boolean): void {
    let merges = 0;
    stats.mergedRegions = 0;
    stats.savedDraws = 0;
    for (const region of regions) {
      const qualifies = isFollowing && region.blocks.length > 1 && region.parent.visible && areFarAndInView(region);
      if (qualifies && !region.merged && merges < MERGES_PER_UPDATE) {
        region.merged = mergeRegion(region);
        merges += 1;
      }
      const isActive = qualifies && region.merged !== null;
      if (isActive !== region.isActive) setRegionActive(region, isActive);
      if (!isActive) continue;
      stats.mergedRegions += 1;
      stats.savedDraws += region.blocks.length - 1;
    }
  }

  function areFarAndInView(region: Region): boolean {
    for (const block of region.blocks) if (!block.isFar || !isInView(block)) return false;
    return true;
  }

  refresh();
  return { refresh, update, settle, stats: stats as Readonly<typeof stats> };
}

function mergeRegion({ parent, material, blocks }: Region): Mesh {
  const merged = new Mesh(mergeGeometries(blocks.map(({ far }) => far!)), material);
  merged.name = 'Merged distant city blocks';
  merged.visible = false;
  parent.add(merged);
  return merged;
}

/** Shows the merged mesh in place of the region's members, or the members again. */
function setRegionActive(region: Region, isActive: boolean): void {
  if (region.merged) region.merged.visible = isActive;
  if (region.isActive === isActive) return;
  region.isActive = isActive;
  for (const block of region.blocks) {
    const { layers } = block.target;
    if (isActive) {
      block.savedLayers = layers.mask;
      layers.mask = 0;
    } else {
      layers.mask = block.savedLayers;
    }
  }
}
