import { BoxGeometry, type BufferGeometry, Matrix4, Mesh, MeshStandardMaterial, type Object3D } from 'three';
import { distancesAlong, type PlanPoint, pointAlongPolyline, range, resample } from '../../../core/plan';
import { type DistanceFlags, hideBeyond } from '../../contracts/drawing';
import type { SceneProgress } from '../../contracts/load-status';
import type { GroundHeight } from '../../contracts/scene-model';

import { mergeAndDispose } from '../geometry/join-geometries';
import { buildSlabUnderRibbon } from '../geometry/slab';
import { withProgress } from '../geometry/sliced-build';
import { buildRibbonGeometry } from '../geometry/surface-geometry';
import { addTiledInstances } from '../geometry/tiled-instances';
import { addBridgeRailings, type BridgeRailingBatch, createLaneTest, flushBridgeRailings } from './bridge-railings';
import {
  addCentreLineDashes,
  buildJointDisc,
  cityRoadProfile,
  type DashStyle,
  keepWidestEnd,
  type RoadEnd,
  simplifyRoadPath,
} from './courses';
import { heightOnRamp, measureFromBridgesInSlices, type RampRule, roadPointKey } from './ramps';
import { indexRoadsInSlices, type RoadIndex, type RoadLine } from './road-index';
import { DEFAULT_ROAD_WIDTH_M, type RoadSegment, registerDrivingSurface } from './surfaces';

/** How the mapped roads around an airport are divided and drawn. */
export type MappedRoadSettings = {
  /** Size of the tiles whose roads are merged. */
  tileM: number;
  /** Maximum distance between neighbouring points of a road. Longer segments are divided. */
  maxSegmentM: number;
  ramp: RampRule;
  dashes: DashStyle;
  /**
   * Whether bridges are closed slabs. Otherwise they consist of the road surface and of sides that hang down from the
   * railings.
   */
  hasSolidBridges: boolean;
  piers: { name: string; color: number; widthM: number; firstM: number; everyM: number };
};

export type MappedRoadOptions = {
  /** The roads, already corrected by `applyRoadPatch`. */
  roads: readonly RoadSegment[];
  /** The `source_way` of each bridge with railings. */
  railings: readonly number[];
  /** Ids of roads that other code draws. They are only used to compute the ramps of the roads that join them. */
  drawnElsewhere?: ReadonlySet<RoadSegment['id']>;
  /** Further roads on the ground. No bridge pier may stand in their lanes. */
  roadsBelow?: readonly RoadSegment[];
  heightAt: GroundHeight;
  /** The group in which `registerDrivingSurface` records the roads. */
  drivingGroup: Object3D;
  settings: MappedRoadSettings;
  /** Adds the meshes of a tile's pavement and markings. Either list may be empty. Returns the mesh of the pavement. */
  pave(pavement: BufferGeometry[], paint: BufferGeometry[], tile: string): Mesh | undefined;
};

type Tile = BridgeRailingBatch & {
  pavement: BufferGeometry[];
  /** Simplified strips, drawn instead of `pavement` from a distance. */
  far: BufferGeometry[];
  paint: BufferGeometry[];
};

const SLAB_M = { top: 0.035, bottom: 0.735 };
/**
 * How far a pier's top lies below the pavement, so that it never shows through. The pier's foot lies equally deep below
 * the ground.
 */
const PIER_BELOW_ROAD_M = 0.3;
const PIER_DRAW_DISTANCE_M = 2500;
/**
 * Beyond `fromM`, roads are drawn as simplified strips. A pixel is 3 m wide there, so their deviation is not visible.
 * The strips are raised by their maximum deviation in height, so that they never sink into the ground.
 */
const FAR = { fromM: 6000, maxDeviationM: { plan: 1, height: 0.3 } };
/** Must exceed half the width of the widest road, and the distance between neighbouring points of a road. */
const CELL_M = 40;
const CELL_KEY_FACTOR = 2 ** 16; // more than the number of cells in a row of any map
const ROADS_PER_STEP = 16;
const JOINTS_PER_STEP = 64;
const TILES_PER_STEP = 4;

/** Builds the mapped roads on the terrain, with ramps up to their bridges. Returns the path of each road. */
export function* buildMappedRoadsInSlices(
  group: Object3D,
  { roads, railings, drawnElsewhere, roadsBelow = [], heightAt, drivingGroup, settings, pave }: MappedRoadOptions,
): Generator<SceneProgress, RoadLine[], void> {
  const startProgress = createProgress('建立周邊道路', 0, roads.length);
  const getDistanceFromBridge = yield* withProgress(measureFromBridgesInSlices(roads), startProgress);
  const getRampHeight = (point: PlanPoint) => heightOnRamp(getDistanceFromBridge(point), settings.ramp);
  const tiles = new Map<string, Tile>();
  const ends = new Map<number, RoadEnd & { tile: Tile }>();
  const lines: RoadLine[] = [];

  for (const [i, road] of roads.entries()) {
    if (i % ROADS_PER_STEP === 0) yield createProgress('建立周邊道路', i, roads.length);
    if (road.points.length < 2 || drawnElsewhere?.has(road.id)) continue;
    const { width = DEFAULT_ROAD_WIDTH_M } = road;
    const path = cityRoadProfile(road.points, road.points.map(getRampHeight), width, heightAt, settings.maxSegmentM);
    const line: RoadLine = { road, ...path, width };
    lines.push(line);
    const tile = getOrAddTile(tiles, line.points, settings.tileM);
    addRoad(tile, line, settings, drivingGroup);
    const { points, heights } = line;
    for (const at of [0, points.length - 1]) {
      keepWidestEnd(ends, roadPointKey(points[at]), { point: points[at], height: heights[at], width, tile });
    }
  }

  const linesBelow = roadsBelow.map((road): RoadLine => {
    const points = resample(road.points, settings.maxSegmentM);
    const heights = points.map((point) => heightAt(...point));
    return { road, points, heights, width: road.width ?? DEFAULT_ROAD_WIDTH_M };
  });
  const index = yield* withProgress(indexRoadsInSlices(findLinesNearBridges([...lines, ...linesBelow])), startProgress);
  const railedWays = new Set<number | undefined>(railings);
  const isInLane = createLaneTest(index);
  const piers: Matrix4[] = [];
  for (const [i, line] of lines.entries()) {
    const { road, points, heights } = line;
    if (i % ROADS_PER_STEP === 0) yield startProgress;
    if (!road.bridge) continue;
    placePiers(piers, line, heightAt, index, settings.piers);
    if (!railedWays.has(road.source_way)) continue;
    addBridgeRailings(
      getOrAddTile(tiles, points, settings.tileM),
      points,
      heights,
      road,
      !settings.hasSolidBridges,
      isInLane,
    );
  }

  let jointCount = 0;
  for (const end of ends.values()) {
    const disc = buildJointDisc(end);
    registerDrivingSurface(drivingGroup, disc); // a turning coach swings out over the gap between the two roads
    end.tile.pavement.push(disc);
    if (++jointCount % JOINTS_PER_STEP === 0) yield createProgress('整理道路接點', jointCount, ends.size);
  }
  let mergedTileCount = 0;
  for (const [key, tile] of tiles) {
    const pavement = pave(tile.pavement, tile.paint, key);
    if (pavement && tile.far.length > 0) addFarPavement(pavement, tile.far);
    flushBridgeRailings(group, tile, key);
    if (++mergedTileCount % TILES_PER_STEP === 0) yield createProgress('整理道路模型', mergedTileCount, tiles.size);
  }
  addPiers(group, piers, settings.piers);
  return lines;
}

const createProgress = (what: string, done: number, total: number): SceneProgress => ({
  phase: 'roads',
  message: `${what} ${done}／${total}`,
});

/** Returns the tile that contains the middle point of a road. */
function getOrAddTile(tiles: Map<string, Tile>, points: RoadLine['points'], tileM: number): Tile {
  const [middleX, middleZ] = points[Math.floor(points.length / 2)];
  const key = `${Math.floor(middleX / tileM)},${Math.floor(middleZ / tileM)}`;
  const tile = tiles.get(key) ?? { pavement: [], far: [], paint: [] };
  tiles.set(key, tile);
  return tile;
}

/** Adds a road's pavement, markings and slab to its tile, and records the pavement as a driving surface. */
function addRoad(tile: Tile, line: RoadLine, settings: MappedRoadSettings, drivingGroup: Object3D): void {
  const { road, points, heights, width } = line;
  const exactPavement = buildRibbonGeometry(points, width, heights);
  registerDrivingSurface(drivingGroup, exactPavement, { ...road, width });

  const nearPath = simplifyRoadPath(line, width);
  tile.pavement.push(buildRibbonGeometry(nearPath.points, width, nearPath.heights));
  const farPath = simplifyRoadPath(nearPath, width, FAR.maxDeviationM);
  const raiseM = FAR.maxDeviationM.height;
  const farHeights = farPath.heights.map((height) => height + raiseM);
  tile.far.push(buildRibbonGeometry(farPath.points, width, farHeights));

  if (width >= settings.dashes.minRoadWidthM) addCentreLineDashes(tile.paint, line, settings.dashes);
  if (road.bridge && settings.hasSolidBridges)
    tile.pavement.push(buildSlabUnderRibbon(exactPavement, SLAB_M.top, SLAB_M.bottom));
}

/**
 * Adds the simplified pavement that is drawn from a distance. From there, most triangles of the detailed pavement would
 * be smaller than a pixel, and slow to draw.
 */
function addFarPavement(near: Mesh, strips: readonly BufferGeometry[]): void {
  const { x, y, z } = near.position;
  const far = near.clone(false);
  far.name = `${near.name} from afar`;
  far.geometry = mergeAndDispose(strips).translate(-x, -y, -z);
  near.geometry.computeBoundingBox();
  // the distance to this box decides which of the two meshes is drawn, so both need the same box
  far.geometry.boundingBox = near.geometry.boundingBox!.clone();
  Object.assign(far.userData, { minCameraDistance: FAR.fromM } satisfies DistanceFlags);
  far.visible = false;
  near.parent!.add(far);
  hideBeyond(FAR.fromM, near);
}

/**
 * Returns the roads near bridges, a small part of a town's streets. No other roads are needed to place barriers and
 * piers.
 */
function findLinesNearBridges(lines: readonly RoadLine[]): RoadLine[] {
  const getCellKey = ([x, z]: PlanPoint, column = 0, row = 0) =>
    (Math.floor(x / CELL_M) + column) * CELL_KEY_FACTOR + Math.floor(z / CELL_M) + row;
  const nearbyCells = new Set<number>();
  for (const { road, points } of lines) {
    if (!road.bridge) continue;
    for (const point of points)
      for (const column of [-1, 0, 1]) for (const row of [-1, 0, 1]) nearbyCells.add(getCellKey(point, column, row));
  }
  return lines.filter(({ points }) => points.some((point) => nearbyCells.has(getCellKey(point))));
}

/** Adds the positions of a bridge's piers, except where they would stand in the lanes of a road below. */
function placePiers(
  piers: Matrix4[],
  { road, points, heights }: RoadLine,
  heightAt: GroundHeight,
  index: RoadIndex,
  { widthM, firstM, everyM }: MappedRoadSettings['piers'],
): void {
  const distances = distancesAlong(points);
  for (const metres of range(firstM, distances[distances.length - 1], everyM)) {
    const { point, segment } = pointAlongPolyline(points, metres, distances);
    const [x, z] = point;
    const share = (metres - distances[segment]) / (distances[segment + 1] - distances[segment]);
    const y = heights[segment] + (heights[segment + 1] - heights[segment]) * share;
    if (index.isAboveOtherRoad(road, x, z, y)) continue;
    const height = y - heightAt(x, z);
    piers.push(new Matrix4().makeScale(widthM, height, widthM).setPosition(x, y - height / 2 - PIER_BELOW_ROAD_M, z));
  }
}

function addPiers(group: Object3D, places: readonly Matrix4[], { name, color }: MappedRoadSettings['piers']): void {
  const pier = new Mesh(new BoxGeometry(), new MeshStandardMaterial({ color, roughness: 1 }));
  pier.name = name;
  for (const mesh of addTiledInstances(group, pier, places)) hideBeyond(PIER_DRAW_DISTANCE_M, mesh);
}
