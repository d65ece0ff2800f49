/*
 * Turns a list of mapped buildings into a group of merged meshes, one for each square tile and
 * selection. A first pass drops excluded buildings and counts the vertices of each tile, a second
 * finds the height of the ground and fills the geometry, and a third creates the meshes. The work
 * is a generator that can run at once or pause between batches. Each tile with ordinary buildings
 * is registered as a distant block, whose `show` callback later swaps its detailed and simplified
 * geometry. Landmarks are never simplified.
 */
import {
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

import { addShaderPatch, cloneWithShaderPatch } from '../geometry/shader-patch';
import { finishNow, type SlicedBuild, withoutPauses } from '../geometry/sliced-build';
import { getOrAddAttribute } from '../geometry/vertex-attributes';
import { mixFogByVertexAlpha } from '../geometry/vertex-haze';
import {
  applyContextFacadeShader,
  applySteadyFacadeWindows,
  applyWindowLighting,
  type FacadeHandle,
  type WindowLightingOptions,
} from '../lights/window-lighting';
import { type ContextBuilding, getBuildingHeight, LIGHTING_USE } from './classes';
import { registerDistantBlock } from './distant-blocks';
import { applyFacadeAttributes, insideFacadeBounds } from './facade-attributes';
import { defineLazyFacadeStatistics } from './facade-samples';
import { buildFarBuildingsInSlices, createFarBuildingMaterial, type FarBuilding } from './far-buildings';
import { type BlockBuilder, countBlockVertices, createBlockBuilder, type FootprintRing } from './footprints';
import { pickFacadePalette } from './palettes';
import { getBuildingReview, reviewedBuildings } from './review';

export type ContextBuildingOptions = {
  /**
   * Without it, the ground is level at height 0.
   */
  terrainHeight?: GroundHeight;
  /** Whether buildings fade into the haze towards the edge of the model. */
  softEdges?: boolean;
  /**
   * Returns how visible a building is through the haze, 0 to 1. By default its distance from the city's centre decides.
   */
  edgeOpacity?(center: PlanPoint): number;
  /** Whether the number of lit windows follows the hour. With `softEdges` it always does. */
  sparseLighting?: boolean;
  /** Outlines of areas without buildings. Buildings that touch one are left out. */
  exclude?: readonly FootprintRing[];
  /** Areas whose buildings have no lit windows. */
  unlitAreas?: readonly FootprintRing[];
  /**
   * Used only when the number of lit windows follows the hour; steady windows ignore it.
   */
  lightingOptions?: Pick<WindowLightingOptions, 'range' | 'strength'>;
  /**
   * Buildings with an id are merged apart from the others of the same tile, and their tiles are
   * never built on demand. Null leaves a building unselectable.
   */
  selectionId?(building: ContextBuilding): string | null;
  /** Whether the tile at this point is built only when it first comes into view. Needs `createDistantBlockLod`. */
  shouldBuildOnDemand?(center: PlanPoint): boolean;
  /**
   * The area whose buildings get detailed facades: windows, wall colours and roof materials. Other buildings have plain
   * walls.
   */
  facadePilot?: { bounds: PlanBounds; enabled?: boolean } | null;
};

export type ContextBuildingGroup = Group & {
  /** Groups of the selectable buildings, by their `selectionId`. */
  selectionGroups: Map<string, Object3D>;
  /** Switches the facades on and off. Undefined if the buildings have no facades. */
  facadePilot?: FacadeHandle;
  /**
   * Passes the light on to all materials of the group. It doesn't use `this`, so it can be handed
   * over as a plain function.
   */
  lighting(light: SceneLight): void;
};

/**
 * The kinds follow each other in the order listed. A step is reported after each full batch, so
 * the last `done` of a kind can be less than its `total`.
 */
export type ContextBuildingProgress = {
  kind: 'filter-buildings' | 'buildings' | 'building-meshes';
  done: number;
  total: number;
};

const WALLS = { color: 0xdce0df, roughness: 0.94 };
/**
 * Palette for the simplified form of buildings outside the facade area, which have plain walls
 * close up too.
 */
const WHITE = { wall: 0xffffff, roof: 0xffffff, window: 'standard' };
const EVERYWHERE: PlanBounds = [-1_000_000, 1_000_000, -1_000_000, 1_000_000];
const TILE_M = { withSoftEdges: 1000, others: 800 };
const MAX_RISE_OF_LEVEL_GROUND_M = 0.5;
const SLOPE_SAMPLE_SPACING_M = 10;
const CITY_CENTER: PlanPoint = [0, 260];
const HAZE = { fromM: 2200, toM: 6500, minOpacity: 0.12 };
const BUILDINGS_PER_STEP = 64;
const TILES_PER_STEP = 8;

/**
 * Holds all that is needed to add the building to a geometry, so that a tile can be built much
 * later without asking for the ground or the options again.
 */
type BuildingEntry = FarBuilding & { opacity: number; windowUse: number };
/** Buildings that are merged into one mesh. */
type Tile = {
  key: string;
  selectionId: string | null;
  /**
   * Grows during the first pass and is complete before any geometry is created, as the block
   * builder is created with this size.
   */
  vertexCount: number;
  isBuiltOnDemand: boolean;
  /**
   * Missing for tiles that are built on demand.
   */
  blocks?: BlockBuilder;
  entries: BuildingEntry[];
};
type TileMesh = { mesh: Mesh; setDetailMaterial(material: Material): void };

/** Builds the buildings of a mapped city. The group is added to its parent at the end. */
export function* buildContextBuildingSteps(
  parent: Object3D,
  buildings: readonly ContextBuilding[],
  options: ContextBuildingOptions = {},
): Generator<ContextBuildingProgress, ContextBuildingGroup, void> {
  const { softEdges = false, terrainHeight = () => 0, unlitAreas = [], selectionId = () => null } = options;
  const { shouldBuildOnDemand = () => false } = options;
  const isLit = softEdges || (options.sparseLighting ?? false);
  const review = getBuildingReview();
  // If no area is given, a loaded review turns on the facades of all buildings. A `facadePilot` of
  // null counts as not given.
  const facadeArea = options.facadePilot ?? (review && { bounds: EVERYWHERE });
  const hasFacades = facadeArea !== null;
  const hasDetailedFacade = (building: ContextBuilding) =>
    hasFacades && insideFacadeBounds(building, facadeArea.bounds);

  const tiles = new Map<string, Tile>();
  const tileM = softEdges ? TILE_M.withSoftEdges : TILE_M.others;
  // With tiles of 800 m, a building at (900, 10) without a selection gets the key `1,0|`. Rounding
  // down keeps both sides of the origin apart: x = -10 belongs to column -1. The first building of
  // a tile decides for all of them whether it is built on demand.
  function getOrAddTile(building: ContextBuilding): Tile {
    const [x, z] = building.center;
    const id = selectionId(building);
    const key = `${Math.floor(x / tileM)},${Math.floor(z / tileM)}|${id ?? ''}`;
    const known = tiles.get(key);
    if (known) return known;
    const tile = {
      key,
      selectionId: id,
      vertexCount: 0,
      isBuiltOnDemand: !id && shouldBuildOnDemand([x, z]),
      entries: [],
    };
    tiles.set(key, tile);
    return tile;
  }

  const included: { building: ContextBuilding; tile: Tile }[] = [];
  const isExcluded = createExclusionTest(options.exclude ?? []);
  // The review comes first, because it can change the tags and landmarks that everything below
  // depends on.
  const records = review ? reviewedBuildings(buildings) : buildings;
  for (const [index, building] of records.entries()) {
    if (!isExcluded(building)) {
      const tile = getOrAddTile(building);
      tile.vertexCount += countBlockVertices(building.points);
      included.push({ building, tile });
    }
    // Counts excluded buildings too, since testing them takes time as well.
    if ((index + 1) % BUILDINGS_PER_STEP === 0) {
      yield { kind: 'filter-buildings', done: index + 1, total: records.length };
    }
  }

  const areasWithoutLight = unlitAreas.filter((area) => area.length >= 3);
  // A landmark is never lit here, even if its record has a use. Buildings without a use are lit
  // like homes.
  function getWindowUse({ landmarkReview, center: [x, z], lighting_use = LIGHTING_USE.home }: ContextBuilding): number {
    const isNeverLit = landmarkReview || areasWithoutLight.some((area) => pointInPolygon(area, x, z));
    return isNeverLit ? LIGHTING_USE.neverLit : lighting_use;
  }
  function addBuilding(blocks: BlockBuilder, { building, base, top, opacity, windowUse }: BuildingEntry): void {
    const { geometry } = blocks;
    const { firstVertex, endVertex } = blocks.add(building.points, base, top);
    // Depends on whether the city has facades, not on this building: all buildings of a merged
    // mesh share its attributes, so those outside the area need values as well. The third argument
    // tells them apart.
    if (hasFacades) applyFacadeAttributes(geometry, building, hasDetailedFacade(building), firstVertex);
    if (isLit) getOrAddAttribute(geometry, 'cityUse', Uint8Array, 1).fill(windowUse, firstVertex, endVertex);
    if (softEdges) setWhiteWithOpacity(geometry, opacity, firstVertex, endVertex);
  }

  const facadeBuildings: FarBuilding[] = [];
  for (const [index, { building, tile }] of included.entries()) {
    const ground = building.points.map(([x, z]) => terrainHeight(x, z));
    const highest = Math.max(...ground);
    const lowest = Math.min(...ground);
    // On nearly level ground the corners are enough, which saves many height lookups. On a slope
    // the walls are sampled too, so that no gap opens under them where the ground dips between two
    // corners.
    const base =
      highest - lowest < MAX_RISE_OF_LEVEL_GROUND_M
        ? lowest
        : Math.min(lowest, findLowestGroundAlongWalls(building, terrainHeight));
    // The height counts from the highest corner, so the uphill side isn't buried. With ground from
    // 89.5 to 90.5, a building of 10 m reaches from 89.5 to 100.5.
    const entry: BuildingEntry = {
      building,
      base,
      top: getBuildingHeight(building) + highest,
      opacity: softEdges ? getOpacityInHaze(building, options.edgeOpacity) : 1,
      windowUse: getWindowUse(building),
    };
    if (hasDetailedFacade(building)) facadeBuildings.push(entry);
    tile.entries.push(entry);
    // The builder is created with the tile's first building. That is possible only in this second
    // pass, when `vertexCount` covers the whole tile.
    if (!tile.isBuiltOnDemand) addBuilding((tile.blocks ??= createBlockBuilder(tile.vertexCount)), entry);
    if ((index + 1) % BUILDINGS_PER_STEP === 0) yield { kind: 'buildings', done: index + 1, total: included.length };
  }

  const { plainMaterial, farMaterial, facadeMaterial, facade, lighting } = createLook(options, isLit, facadeArea);
  const group: ContextBuildingGroup = Object.assign(new Group(), {
    selectionGroups: new Map<string, Object3D>(),
    lighting,
  });
  group.name = 'Mapped surrounding white buildings';
  group.userData['buildingCount'] = included.length;

  const meshes: TileMesh[] = [];
  for (const tile of tiles.values()) {
    const tileMesh = buildTileMesh(tile, plainMaterial, farMaterial, {
      addBuilding,
      hasDetailedFacade,
      paletteOf: (building) => (hasDetailedFacade(building) ? pickFacadePalette(building) : WHITE),
      enabled: () => facade?.enabled ?? true,
    });
    getOrAddTileParent(tile, group).add(tileMesh.mesh);
    meshes.push(tileMesh);
    if (meshes.length % TILES_PER_STEP === 0) {
      yield { kind: 'building-meshes', done: meshes.length, total: tiles.size };
    }
  }

  if (included.length > 0) {
    // As long as all tiles are far away, none of them uses the detailed material. This invisible mesh uses it, so that
    // the material's shader program is compiled before the camera comes near.
    const firstBuilding = buildShapes(included[0].tile.entries.slice(0, 1), addBuilding);
    const near = new Mesh(firstBuilding, facadeMaterial ?? plainMaterial);
    near.visible = false;
    group.add(near);
  }

  if (facade) {
    // Only tiles with at least one building in the facade area ever change their material. The
    // others stay plain in both states.
    const setFacadesEnabled = (on: boolean) => {
      facade.setEnabled(on);
      for (const { mesh, setDetailMaterial } of meshes) {
        if (mesh.userData['contextFacadeSelected']) setDetailMaterial(on ? facadeMaterial! : plainMaterial);
      }
    };
    group.facadePilot = {
      // A getter, so that readers see the current state and not the one at the time of building.
      get enabled() {
        return facade.enabled;
      },
      setEnabled: setFacadesEnabled,
      lighting: facade.lighting,
    };
    // The meshes were created with the plain material. This call gives them the facade material if
    // the facades start enabled.
    setFacadesEnabled(facade.enabled);
    group.userData['facadePilotBounds'] = facadeArea!.bounds;
    defineLazyFacadeStatistics(group.userData, facadeBuildings);
  }
  // Comes last, so that a build that is paused or given up leaves the scene as it was.
  parent.add(group);
  return group;
}

/** Colours the vertices from `first` up to, but not including, `end` white, with the given opacity. */
function setWhiteWithOpacity(geometry: BufferGeometry, opacity: number, first: number, end: number): void {
  // The bytes are normalized: 255 becomes 1 in the shader. An opacity of 0.12 is stored as 31.
  const colors = getOrAddAttribute(geometry, 'color', Uint8Array, 4, true);
  colors.fill(255, first * 4, end * 4);
  const alpha = Math.round(255 * opacity);
  for (let vertex = first; vertex < end; vertex++) colors[vertex * 4 + 3] = alpha;
}

/** Creates the materials of near and far buildings and of facades, and a function that sets their lighting. */
function createLook(
  { softEdges = false, lightingOptions }: ContextBuildingOptions,
  isLit: boolean,
  facadeArea: ContextBuildingOptions['facadePilot'],
) {
  // Vertex colours are switched on only with soft edges, because only then do the geometries have
  // a `color` attribute.
  const plainMaterial = new MeshStandardMaterial({
    ...WALLS,
    emissiveIntensity: softEdges ? 0 : 1,
    vertexColors: softEdges,
  });
  if (softEdges) addShaderPatch(plainMaterial, 'quiet-city-atmospheric-fade-v1', mixFogByVertexAlpha);
  const distantLook = createFarBuildingMaterial(WALLS.color);
  const lights: ContextBuildingGroup['lighting'][] = [distantLook.lighting];
  if (isLit) {
    lights.push(applyWindowLighting(plainMaterial, lightingOptions));
  } else {
    const switchSteadyWindows = applySteadyFacadeWindows(plainMaterial);
    // This function reads `facadeMaterial`, which is declared further down, so it must not be
    // called before `createLook` has returned. The facade material is a separate copy and doesn't
    // follow the plain one, so its intensity is copied after each switch.
    lights.push(({ night }) => {
      switchSteadyWindows(night);
      if (facadeMaterial) facadeMaterial.emissiveIntensity = plainMaterial.emissiveIntensity;
    });
  }
  // Cloned only after the haze and the window lighting have been added to the plain material, so
  // that the facades get both as well.
  const facadeMaterial = facadeArea && cloneWithShaderPatch(plainMaterial);
  const facade = facadeMaterial && applyContextFacadeShader(facadeMaterial, { enabled: facadeArea.enabled ?? true });
  if (facade) lights.push(facade.lighting);
  const lighting = (state: SceneLight) => {
    for (const light of lights) light(state);
  };
  return { plainMaterial, farMaterial: distantLook.material, facadeMaterial, facade, lighting };
}

/**
 * Returns the height of the lowest ground along the walls. Also checks points between the corners, where the ground can
 * be lower than at both.
 */
const findLowestGroundAlongWalls = ({ points }: ContextBuilding, heightAt: GroundHeight): number =>
  resample([...points, points[0]], SLOPE_SAMPLE_SPACING_M).reduce(
    (low, [x, z]) => Math.min(low, heightAt(x, z)),
    Infinity,
  );

/**
 * Runs all steps in one go and returns the group.
 */
export const buildContextBuildings = withoutPauses(buildContextBuildingSteps);

export type ContextBuildingCallbacks = {
  yieldControl?(): Promise<unknown>;
  onProgress?(step: ContextBuildingProgress): void;
};

/** Builds the buildings without blocking the main thread. */
export async function buildContextBuildingsAsync(
  parent: Object3D,
  buildings: readonly ContextBuilding[],
  options: ContextBuildingOptions = {},
  { yieldControl = waitForNextTask, onProgress = () => {} }: ContextBuildingCallbacks = {},
): Promise<ContextBuildingGroup> {
  const steps = buildContextBuildingSteps(parent, buildings, options);
  for (;;) {
    const step = steps.next();
    if (step.done) return step.value;
    // Reports first, then pauses, so a progress display can be redrawn during the pause. If
    // `yieldControl` rejects, the build ends there and nothing has been added to the parent.
    onProgress(step.value);
    await yieldControl();
  }
}

/**
 * A timer gives the browser a chance to handle input and draw. A promise that is already resolved
 * would continue before either.
 */
const waitForNextTask = () => new Promise((done) => setTimeout(done, 0));

/**
 * Returns a function that tests whether a building touches one of the outlines. It does if a corner of the building
 * lies in the outline, or a corner of the outline in the building.
 */
function createExclusionTest(outlines: readonly FootprintRing[]): (building: ContextBuilding) => boolean {
  // The boxes are computed once, since each building is tested against them. Outlines of fewer
  // than three points are ignored.
  const areas = outlines.filter((ring) => ring.length >= 3).map((ring) => ({ ring, box: boundsOf(ring) }));
  return ({ points }) => {
    const buildingBox = boundsOf(points);
    return areas.some(({ ring, box }) => {
      // Most pairs are far apart, and comparing boxes is much cheaper than testing every corner.
      if (!boundsOverlap(buildingBox, box)) return false;
      return points.some(([x, z]) => pointInPolygon(ring, x, z)) || ring.some(([x, z]) => pointInPolygon(points, x, z));
    });
  };
}

function getOpacityInHaze(
  { center, opacity = 1 }: ContextBuilding,
  getOpacityNearEdge: ContextBuildingOptions['edgeOpacity'],
) {
  // The building's own opacity is a factor in both cases. By default the haze runs smoothly from
  // 2200 to 6500 m: halfway, at 4350 m, a building with opacity 1 gets 0.56.
  if (getOpacityNearEdge) return opacity * MathUtils.clamp(getOpacityNearEdge(center), 0, 1);
  const haze = MathUtils.smoothstep(distance(center, CITY_CENTER), HAZE.fromM, HAZE.toM);
  return opacity * MathUtils.lerp(1, HAZE.minOpacity, haze);
}

function getOrAddTileParent({ selectionId }: Tile, group: ContextBuildingGroup): Object3D {
  if (!selectionId) return group;
  // A selection can extend over several tiles. They share one group, so that it can be found and
  // handled as a whole.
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
  addBuilding(blocks: BlockBuilder, entry: BuildingEntry): void;
  hasDetailedFacade(building: ContextBuilding): boolean;
  paletteOf: Parameters<typeof buildFarBuildingsInSlices>[1];
  enabled(): boolean;
};

function* buildShapesInSlices(
  entries: readonly BuildingEntry[],
  addBuilding: TileLook['addBuilding'],
): Generator<undefined, BufferGeometry, void> {
  // Counts the vertices of these entries first, as `vertexCount` covers the whole tile and the
  // entries can be just a part of it.
  const blocks = createBlockBuilder(
    entries.reduce((sum, { building }) => sum + countBlockVertices(building.points), 0),
  );
  for (const [index, entry] of entries.entries()) {
    addBuilding(blocks, entry);
    if ((index + 1) % BUILDINGS_PER_STEP === 0) yield;
  }
  return blocks.finish();
}
const buildShapes = withoutPauses(buildShapesInSlices);

/** Computes the bounding sphere without building the geometry. */
const createBoundingSphere = (entries: readonly FarBuilding[]): Sphere =>
  new Sphere().setFromPoints(
    entries.flatMap(({ building, base, top }) =>
      building.points.flatMap(([x, z]) => [new Vector3(x, base, z), new Vector3(x, top, z)]),
    ),
  );

/**
 * An empty review counts too; only a missing one makes a building ordinary.
 */
const isLandmark = ({ building }: FarBuilding): boolean => Boolean(building.landmarkReview);

/** Builds the mesh of a tile. From a distance it gets a simplified geometry. */
function buildTileMesh(
  tile: Tile,
  plainMaterial: Material,
  farMaterial: Material,
  { addBuilding, hasDetailedFacade, paletteOf, enabled }: TileLook,
): TileMesh {
  const { key, selectionId, entries, blocks } = tile;
  const landmarkEntries = entries.filter(isLandmark);
  const ordinaryEntries = entries.filter((entry) => !isLandmark(entry));
  const bounds = createBoundingSphere(entries);
  // True for a tile that is built on demand and has something to simplify. One with landmarks
  // alone is built right away.
  const startsEmpty = !blocks && ordinaryEntries.length > 0;
  let detail: BufferGeometry;
  if (blocks) detail = blocks.finish();
  else if (startsEmpty) detail = new BufferGeometry();
  else detail = buildShapes(entries, addBuilding); // only landmarks, which are detailed at any distance
  // Set by hand, because an empty geometry has no vertices from which three.js could compute it.
  detail.boundingSphere = bounds;
  const hasBothKinds = ordinaryEntries.length > 0 && landmarkEntries.length > 0;
  // In a mixed tile the landmarks exist twice: within `detail`, and here for the time when the
  // rest is simplified.
  const landmarkGeometry = hasBothKinds ? buildShapes(landmarkEntries, addBuilding) : null;
  const mesh = new Mesh(detail, plainMaterial);
  // Without a layer the mesh isn't drawn. `show` puts it into layer 0 once there is a geometry.
  if (startsEmpty) mesh.layers.disableAll();
  mesh.name = `White buildings ${key}`;
  mesh.receiveShadow = true;
  mesh.userData['buildingCount'] = entries.length;
  mesh.userData['contextFacadeSelected'] = entries.some(({ building }) => hasDetailedFacade(building));
  if (selectionId) mesh.userData['featureId'] = selectionId;
  else mesh.userData['qualityContext'] = true;

  let detailMaterial = plainMaterial;
  let isSimplified = false;
  let landmarkMesh: Mesh | undefined;

  function setDetailMaterial(material: Material): void {
    // While the tile is simplified, the material is only remembered, and `show` applies it when
    // the details return. The landmark mesh is detailed at any distance and changes at once.
    detailMaterial = material;
    if (!isSimplified) mesh.material = material;
    if (landmarkMesh) landmarkMesh.material = material;
  }

  /** Shows the tile's landmarks in a detailed mesh of their own while the rest of the tile is simplified. */
  function keepLandmarksDetailed(detailedLandmarks: BufferGeometry): void {
    // The landmark mesh is created when the tile is first simplified, and afterwards only shown or
    // hidden.
    if (!landmarkMesh && isSimplified) {
      landmarkMesh = new Mesh(detailedLandmarks, detailMaterial);
      landmarkMesh.name = 'Protected context buildings';
      landmarkMesh.receiveShadow = true;
      mesh.add(landmarkMesh);
    }
    if (landmarkMesh) landmarkMesh.visible = isSimplified;
  }

  function* buildDetailInSlices(): SlicedBuild<void> {
    // Replaces the empty geometry but doesn't touch the mesh, which keeps its simplified form
    // until `show(null)` is called.
    detail = yield* buildShapesInSlices(entries, addBuilding);
    detail.boundingSphere = bounds;
  }

  if (ordinaryEntries.length > 0) {
    // One generator serves both `build` and `simpleBuild`. It can run only once, so steps already
    // taken aren't repeated if `build` finishes the rest.
    const farSteps = buildFarBuildingsInSlices(ordinaryEntries, paletteOf);
    // Tiles that can be selected or have a separate landmark mesh don't offer a `batchMaterial`;
    // the others do.
    registerDistantBlock(mesh, {
      bounds: () => bounds,
      build: () => finishNow(farSteps),
      ...(startsEmpty && { onDemand: { simpleBuild: farSteps, detailBuild: buildDetailInSlices() } }),
      enabled,
      // Null asks for the detailed form. An on-demand tile must have completed
      // `buildDetailInSlices` by then, or it would show its empty geometry.
      show(geometry) {
        if (startsEmpty) mesh.layers.set(0);
        isSimplified = geometry !== null;
        mesh.geometry = geometry ?? detail;
        mesh.material = geometry ? farMaterial : detailMaterial;
        mesh.receiveShadow = !isSimplified;
        // Has to follow the lines above, because it reads the new value of `isSimplified`.
        if (landmarkGeometry) keepLandmarksDetailed(landmarkGeometry);
      },
      ...(selectionId || landmarkGeometry ? {} : { batchMaterial: farMaterial }),
    });
  }
  return { mesh, setDetailMaterial };
}
