import {
  BufferAttribute,
  BufferGeometry,
  Group,
  type Material,
  MathUtils,
  Mesh,
  MeshStandardMaterial,
  type Object3D,
  Sphere,
  Vector3,
} from 'three';
import {
  boundsOf,
  boundsOverlap,
  distance,
  type PlanBounds,
  type PlanPoint,
  pointInPolygon,
  resample,
} from '../../../core/plan';
import type { SceneLight } from '../../contracts/scene-lights';
import type { GroundHeight } from '../../contracts/scene-model';
import { addShaderPatch, copyPatched } from '../geometry/shader-patch';
import { finishNow, type SlicedBuild, withoutPauses } from '../geometry/sliced-build';
import { fadeIntoHaze } from '../geometry/vertex-haze';
import {
  applyContextFacadeShader,
  applySteadyFacadeWindows,
  applyWindowLighting,
  type FacadeHandle,
  type WindowLightingOptions,
} from '../lights/window-lighting';
import { buildingHeight, type ContextBuilding } from './classes';
import { registerDistantBlock } from './distant-blocks';
import { applyFacadeAttributes, insideFacadeBounds } from './facade-attributes';
import { offerFacadeSamples } from './facade-samples';
import { buildFarBuildingsInSlices, createFarBuildingMaterial, type FarBuilding } from './far-buildings';
import { type Blocks, countBlockCorners, createBlocks, type FootprintRing } from './footprints';
import { type PackedBuildings, packBuildings, unpackInSlices } from './packed-buildings';
import { pickFacadePalette } from './palettes';
import { getBuildingReview, reviewedBuildings } from './review';

export type ContextBuildingOptions = {
  terrainHeight?: GroundHeight;
  /** Buildings fade into the haze towards the edge of the model. */
  softEdges?: boolean;
  /** How much of a building at this place is left of the haze, 0 to 1; in place of the rule by distance. */
  edgeOpacity?(center: PlanPoint): number;
  /** Windows are lit by occupancy, as they are with soft edges, too. */
  sparseLighting?: boolean;
  /** Buildings that touch one of these outlines are left out. */
  exclude?: readonly FootprintRing[];
  /** Buildings in these areas never light up. */
  unlitAreas?: readonly FootprintRing[];
  lightingOptions?: Pick<WindowLightingOptions, 'range' | 'strength'>;
  selectionId?(building: ContextBuilding): string | null;
  /** Whether the tile at this place gets its shapes from a level-of-detail manager, when the view first needs them. */
  isShapedLater?(center: PlanPoint): boolean;
  /** Where buildings have whole facades. */
  facadePilot?: { bounds: PlanBounds; enabled?: boolean } | null;
};

export type ContextBuildingGroup = Group & {
  /** Selectable buildings by the id under which they are selected. */
  selectionGroups: Map<string, Object3D>;
  /** The handle of the drawn facades, where there are any. */
  facadePilot?: FacadeHandle;
  lighting(light: SceneLight): void;
};

export type ContextBuildingProgress = {
  kind: 'filter-buildings' | 'buildings' | 'building-meshes';
  done: number;
  total: number;
};

const WALLS = { color: 0xdce0df, roughness: 0.94 };
const WHITE = { wall: 0xffffff, roof: 0xffffff, window: 'standard' };
const EVERYWHERE: PlanBounds = [-1_000_000, 1_000_000, -1_000_000, 1_000_000];
const TILE_M = { soft: 1000, plain: 800 };
const NEVER_LIT = 4;
const LEVEL_M = 0.5;
const ON_SLOPE_EVERY_M = 10;
const CITY_MIDDLE: PlanPoint = [0, 260];
const HAZE = { fromM: 2200, toM: 6500, min: 0.12 };
const BUILDINGS_PER_STEP = 64;
const TILES_PER_STEP = 8;

/** Buildings that are drawn together. */
type Tile = {
  key: string;
  selectionId: string | null;
  corners: number;
  isShapedLater: boolean;
  blocks?: Blocks;
  entries: FarBuilding[];
};
type TileMesh = { mesh: Mesh; packed: PackedBuildings; wearDetail(material: Material): void };

/** Builds the mapped city in steps; the group joins its parent with the last one. */
export function* buildContextBuildingSteps(
  parent: Object3D,
  buildings: readonly ContextBuilding[],
  options: ContextBuildingOptions = {},
): Generator<ContextBuildingProgress, ContextBuildingGroup, void> {
  const { softEdges = false, terrainHeight = () => 0, unlitAreas = [], selectionId = () => null } = options;
  const { isShapedLater = () => false } = options;
  const isLit = softEdges || (options.sparseLighting ?? false);
  const review = getBuildingReview();
  const facadeArea = options.facadePilot ?? (review && { bounds: EVERYWHERE });
  const facadeSelected = (building: ContextBuilding) =>
    facadeArea !== null && insideFacadeBounds(building, facadeArea.bounds);

  const tiles = new Map<string, Tile>();
  const tileM = softEdges ? TILE_M.soft : TILE_M.plain;
  function tileFor(building: ContextBuilding): Tile {
    const [x, z] = building.center;
    const id = selectionId(building);
    const key = `${Math.floor(x / tileM)},${Math.floor(z / tileM)}|${id ?? ''}`;
    const known = tiles.get(key);
    if (known) return known;
    const tile = { key, selectionId: id, corners: 0, isShapedLater: !id && isShapedLater([x, z]), entries: [] };
    tiles.set(key, tile);
    return tile;
  }

  const kept: { building: ContextBuilding; tile: Tile }[] = [];
  const isExcluded = createExclusion(options.exclude ?? []);
  const records = review ? reviewedBuildings(buildings) : buildings;
  for (const [index, building] of records.entries()) {
    if (!isExcluded(building)) {
      const tile = tileFor(building);
      tile.corners += countBlockCorners(building.points);
      kept.push({ building, tile });
    }
    if ((index + 1) % BUILDINGS_PER_STEP === 0) {
      yield { kind: 'filter-buildings', done: index + 1, total: records.length };
    }
  }

  const darkAreas = unlitAreas.filter((area) => area.length >= 3);
  const windowUse = ({ landmarkReview, center: [x, z], lighting_use = 0 }: ContextBuilding) =>
    landmarkReview || darkAreas.some((area) => pointInPolygon(area, x, z)) ? NEVER_LIT : lighting_use;
  function addBlock({ geometry, add }: Blocks, { building, base, top, opacity, windowUse }: FarBuilding): void {
    const { first, end } = add(building.points, base, top);
    if (facadeArea) applyFacadeAttributes(geometry, building, facadeSelected(building), first);
    if (isLit) bytesOf(geometry, 'cityUse', 1, false).fill(windowUse!, first, end);
    if (!softEdges) return;
    const colours = bytesOf(geometry, 'color', 4, true).fill(255, first * 4, end * 4);
    for (let vertex = first; vertex < end; vertex++) colours[vertex * 4 + 3] = Math.round(255 * opacity!);
  }

  for (const [index, { building, tile }] of kept.entries()) {
    const ground = building.points.map(([x, z]) => terrainHeight(x, z));
    const highest = Math.max(...ground);
    const lowest = Math.min(...ground);
    const base = highest - lowest < LEVEL_M ? lowest : Math.min(lowest, lowestUnderWalls(building, terrainHeight));
    const entry: FarBuilding = {
      building,
      base,
      top: buildingHeight(building) + highest,
      opacity: softEdges ? hazeOpacity(building, options.edgeOpacity) : 1,
      windowUse: windowUse(building),
      place: index,
    };
    tile.entries.push(entry);
    if (!tile.isShapedLater) addBlock((tile.blocks ??= createBlocks(tile.corners)), entry);
    if ((index + 1) % BUILDINGS_PER_STEP === 0) yield { kind: 'buildings', done: index + 1, total: kept.length };
  }

  const { plain, far, faced, facade, lighting } = createLook(options, isLit, facadeArea);
  const group: ContextBuildingGroup = Object.assign(new Group(), {
    selectionGroups: new Map<string, Object3D>(),
    lighting,
  });
  group.name = 'Mapped surrounding white buildings';
  group.userData['buildingCount'] = kept.length;

  const meshes: TileMesh[] = [];
  const tileCount = tiles.size;
  for (const tile of tiles.values()) {
    const tileMesh = buildTileMesh(tile, plain, far, {
      addBlock,
      facadeSelected,
      paletteOf: (building) => (facadeSelected(building) ? pickFacadePalette(building) : WHITE),
      enabled: () => facade?.enabled ?? true,
    });
    parentFor(tile, group).add(tileMesh.mesh);
    meshes.push(tileMesh);
    tiles.delete(tile.key); // or the group would keep every building, as what it offers refers to this function
    if (meshes.length % TILES_PER_STEP === 0) {
      yield { kind: 'building-meshes', done: meshes.length, total: tileCount };
    }
  }

  if (kept.length > 0) {
    // While all stand far away nobody wears what they show from near: its program is made ahead for this one.
    const near = new Mesh(shapeOf(kept[0].tile.entries.slice(0, 1), addBlock), faced ?? plain);
    near.visible = false;
    group.add(near);
  }

  if (facade) {
    const setEnabled = (on: boolean) => {
      facade.setEnabled(on);
      for (const { mesh, wearDetail } of meshes) {
        if (mesh.userData['contextFacadeSelected']) wearDetail(on ? faced! : plain);
      }
    };
    group.facadePilot = {
      get enabled() {
        return facade.enabled;
      },
      setEnabled,
      lighting: facade.lighting,
    };
    setEnabled(facade.enabled);
    const faces = () =>
      meshes
        .flatMap(({ packed }) => finishNow(unpackInSlices(packed)))
        .filter(({ building }) => facadeSelected(building))
        .sort((a, b) => a.place! - b.place!);
    offerFacadeSamples(group.userData, faces, facadeArea!.bounds);
  }
  parent.add(group);
  return group;
}

/** What the buildings wear from near, from afar and where they have facades, and how all that is lit. */
function createLook(
  { softEdges = false, lightingOptions }: ContextBuildingOptions,
  isLit: boolean,
  facadeArea: ContextBuildingOptions['facadePilot'],
) {
  const plain = new MeshStandardMaterial({ ...WALLS, emissiveIntensity: softEdges ? 0 : 1, vertexColors: softEdges });
  if (softEdges) addShaderPatch(plain, 'quiet-city-atmospheric-fade-v1', fadeIntoHaze);
  const far = createFarBuildingMaterial(WALLS.color);
  const lights: ContextBuildingGroup['lighting'][] = [far.lighting];
  if (isLit) {
    lights.push(applyWindowLighting(plain, lightingOptions));
  } else {
    const switchSteadyWindows = applySteadyFacadeWindows(plain);
    lights.push(({ night }) => {
      switchSteadyWindows(night);
      if (faced) faced.emissiveIntensity = plain.emissiveIntensity;
    });
  }
  const faced = facadeArea && copyPatched(plain);
  const facade = faced && applyContextFacadeShader(faced, { enabled: facadeArea.enabled ?? true });
  if (facade) lights.push(facade.lighting);
  const lighting = (state: SceneLight) => {
    for (const light of lights) light(state);
  };
  return { plain, far: far.material, faced, facade, lighting };
}

/** A hillside may lie lower between two corners than at both. */
const lowestUnderWalls = ({ points }: ContextBuilding, heightAt: GroundHeight): number =>
  resample([...points, points[0]], ON_SLOPE_EVERY_M).reduce((low, [x, z]) => Math.min(low, heightAt(x, z)), Infinity);

export const buildContextBuildings = withoutPauses(buildContextBuildingSteps);

export type ContextBuildingRun = {
  yieldControl?(): Promise<unknown>;
  onProgress?(step: ContextBuildingProgress): void;
};

/** The same while the page goes on answering between the steps. */
export async function buildContextBuildingsAsync(
  parent: Object3D,
  buildings: readonly ContextBuilding[],
  options: ContextBuildingOptions = {},
  { yieldControl = nextTurn, onProgress = () => {} }: ContextBuildingRun = {},
): Promise<ContextBuildingGroup> {
  const steps = buildContextBuildingSteps(parent, buildings, options);
  for (;;) {
    const step = steps.next();
    if (step.done) return step.value;
    onProgress(step.value);
    await yieldControl();
  }
}

const nextTurn = () => new Promise((done) => setTimeout(done, 0));

/** Tells buildings that touch one of the outlines: a corner of one lies in the other. */
function createExclusion(outlines: readonly FootprintRing[]): (building: ContextBuilding) => boolean {
  const areas = outlines.filter((ring) => ring.length >= 3).map((ring) => ({ ring, box: boundsOf(ring) }));
  return ({ points }) => {
    const own = boundsOf(points);
    return areas.some(({ ring, box }) => {
      if (!boundsOverlap(own, box)) return false;
      return points.some(([x, z]) => pointInPolygon(ring, x, z)) || ring.some(([x, z]) => pointInPolygon(points, x, z));
    });
  };
}

function hazeOpacity({ center, opacity = 1 }: ContextBuilding, edgeOpacity: ContextBuildingOptions['edgeOpacity']) {
  if (edgeOpacity) return opacity * MathUtils.clamp(edgeOpacity(center), 0, 1);
  const away = distance(center, CITY_MIDDLE);
  return opacity * MathUtils.lerp(1, HAZE.min, MathUtils.smoothstep(away, HAZE.fromM, HAZE.toM));
}

/** The attribute's bytes, which are zero at first. */
function bytesOf(geometry: BufferGeometry, name: string, itemSize: number, normalized: boolean): Uint8Array {
  const known = geometry.getAttribute(name);
  if (known) return known.array as Uint8Array;
  const bytes = new Uint8Array(geometry.getAttribute('position').count * itemSize);
  geometry.setAttribute(name, new BufferAttribute(bytes, itemSize, normalized));
  return bytes;
}

function parentFor({ selectionId }: Tile, group: ContextBuildingGroup): Object3D {
  if (!selectionId) return group;
  let selectable = group.selectionGroups.get(selectionId);
  if (!selectable) {
    selectable = new Group();
    selectable.userData['featureId'] = selectionId;
    group.selectionGroups.set(selectionId, selectable);
    group.add(selectable);
  }
  return selectable;
}

type TileLook = {
  addBlock(blocks: Blocks, entry: FarBuilding): void;
  facadeSelected(building: ContextBuilding): boolean;
  paletteOf: Parameters<typeof buildFarBuildingsInSlices>[1];
  enabled(): boolean;
};

function* buildShapesInSlices(
  entries: readonly FarBuilding[],
  addBlock: TileLook['addBlock'],
): Generator<undefined, BufferGeometry, void> {
  const blocks = createBlocks(entries.reduce((sum, { building }) => sum + countBlockCorners(building.points), 0));
  for (const [index, entry] of entries.entries()) {
    addBlock(blocks, entry);
    if ((index + 1) % BUILDINGS_PER_STEP === 0) yield;
  }
  return blocks.finish();
}
const shapeOf = withoutPauses(buildShapesInSlices);

/** The same as that of the whole shape, without it. */
const sphereAround = (entries: readonly FarBuilding[]): Sphere =>
  new Sphere().setFromPoints(
    entries.flatMap(({ building, base, top }) =>
      building.points.flatMap(([x, z]) => [new Vector3(x, base, z), new Vector3(x, top, z)]),
    ),
  );

const isLandmark = ({ building }: FarBuilding): boolean => Boolean(building.landmarkReview);

/** One mesh for the tile, which takes a plain shape when it is far away. */
function buildTileMesh(
  tile: Tile,
  plain: Material,
  farMaterial: Material,
  { addBlock, facadeSelected, paletteOf, enabled }: TileLook,
): TileMesh {
  const { key, selectionId, entries, blocks } = tile;
  const landmarkEntries = entries.filter(isLandmark);
  const hasPlainOnes = landmarkEntries.length < entries.length;
  const bounds = sphereAround(entries);
  const packed = packBuildings(entries);
  const isBare = !blocks && hasPlainOnes;
  let detail = blocks?.finish() ?? (isBare ? new BufferGeometry() : shapeOf(entries, addBlock));
  detail.boundingSphere = bounds;
  const landmarkShape = hasPlainOnes && landmarkEntries.length > 0 ? shapeOf(landmarkEntries, addBlock) : null;
  const mesh = new Mesh(detail, plain);
  if (isBare) mesh.layers.disableAll();
  mesh.name = `White buildings ${key}`;
  mesh.receiveShadow = true;
  mesh.userData['buildingCount'] = entries.length;
  mesh.userData['contextFacadeSelected'] = entries.some(({ building }) => facadeSelected(building));
  if (selectionId) mesh.userData['featureId'] = selectionId;
  else mesh.userData['qualityContext'] = true;

  let detailMaterial = plain;
  let isFar = false;
  let landmarks: Mesh | undefined;

  function wearDetail(material: Material): void {
    detailMaterial = material;
    if (!isFar) mesh.material = material;
    if (landmarks) landmarks.material = material;
  }

  function showLandmarks(shape: BufferGeometry): void {
    if (!landmarks && isFar) {
      landmarks = new Mesh(shape, detailMaterial);
      landmarks.name = 'Protected context buildings';
      landmarks.receiveShadow = true;
      mesh.add(landmarks);
    }
    if (landmarks) landmarks.visible = isFar;
  }

  function* buildDetailInSlices(): SlicedBuild<void> {
    detail = yield* buildShapesInSlices(yield* unpackInSlices(packed), addBlock);
    detail.boundingSphere = bounds;
  }

  function* buildFarShapeInSlices(): SlicedBuild<BufferGeometry> {
    const all = yield* unpackInSlices(packed);
    return yield* buildFarBuildingsInSlices(
      all.filter((entry) => !isLandmark(entry)),
      paletteOf,
    );
  }

  if (hasPlainOnes) {
    const farSteps = buildFarShapeInSlices();
    registerDistantBlock(mesh, {
      bounds: () => bounds,
      build: () => finishNow(farSteps),
      ...(isBare && { later: { far: farSteps, detail: buildDetailInSlices() } }),
      enabled,
      show(geometry) {
        if (isBare) mesh.layers.set(0);
        isFar = geometry !== null;
        mesh.geometry = geometry ?? detail;
        mesh.material = geometry ? farMaterial : detailMaterial;
        mesh.receiveShadow = !isFar;
        if (landmarkShape) showLandmarks(landmarkShape);
      },
      ...(selectionId || landmarkShape ? {} : { batchMaterial: farMaterial }),
    });
  }
  return { mesh, packed, wearDetail };
}
