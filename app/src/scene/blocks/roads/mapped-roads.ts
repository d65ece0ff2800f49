import { BoxGeometry, type BufferGeometry, Matrix4, Mesh, MeshStandardMaterial, type Object3D } from 'three';
import { distancesAlong, type PlanPoint, pointAlongPolyline, range, resample } from '../../../core/plan';
import { type DistanceFlags, hideBeyond } from '../../contracts/drawing';
import type { SceneProgress } from '../../contracts/load-status';
import type { GroundHeight } from '../../contracts/scene-model';
import { mergeAndDispose } from '../geometry/join-geometries';
import { slabUnderRibbon } from '../geometry/slab';
import { withProgress } from '../geometry/sliced-build';
import { buildRibbonGeometry } from '../geometry/surface-geometry';
import { addTiledInstances } from '../geometry/tiled-instances';
import { addBridgeRailings, type BridgeRailingBatch, createLaneTest, flushBridgeRailings } from './bridge-railings';
import {
  cityRoadProfile,
  type DashStyle,
  jointDisc,
  keepWidest,
  paintCentreLine,
  type RoadEnd,
  thinCourse,
} from './courses';
import { liftOnRamp, measureFromBridgesInSlices, type RampRule, roadPointKey } from './ramps';
import { indexRoadsInSlices, type RoadIndex, type RoadLine } from './road-index';
import { DEFAULT_ROAD_WIDTH_M, type RoadSegment, registerDrivingSurface } from './surfaces';

/** What differs between the airports in how their mapped roads are drawn. */
export type MappedRoadLook = {
  /** The side of the squares that are drawn together. */
  tileM: number;
  /** The longest piece of road that runs straight over the terrain. */
  sampleM: number;
  ramp: RampRule;
  dashes: DashStyle;
  /** Whether a bridge is a closed slab, or only its pavement, with the deck's side below its railings. */
  isSolid: boolean;
  piers: { name: string; color: number; widthM: number; firstM: number; everyM: number };
};

export type MappedRoadOptions = {
  /** With the patch applied. */
  roads: readonly RoadSegment[];
  /** `source_way` of the bridges with railings. */
  railings: readonly number[];
  /** Ids of the roads that something else draws. They still carry their neighbours up to a bridge. */
  drawnElsewhere?: ReadonlySet<RoadSegment['id']>;
  /** Further roads on the ground, in whose lanes no pier may stand. */
  roadsBelow?: readonly RoadSegment[];
  heightAt: GroundHeight;
  /** Remembers where coaches can drive. */
  drivingGroup: Object3D;
  look: MappedRoadLook;
  /** Draws the pavement and the paint of a tile, of which either may be missing. Returns the pavement. */
  pave(pavement: BufferGeometry[], paint: BufferGeometry[], tile: string): Mesh | undefined;
};

type Tile = BridgeRailingBatch & {
  pavement: BufferGeometry[];
  /** The same strips as they are drawn from afar. */
  far: BufferGeometry[];
  paint: BufferGeometry[];
};

const SLAB_M = { top: 0.035, bottom: 0.735 };
const PIER_BELOW_ROAD_M = 0.3; // and as deep in the ground: its top must not show in the pavement
const PIERS_SEEN_M = 2500;
/** From so far away a pixel is 3 m wide. Strips that miss some of the ground's bends lie higher by as much. */
const FAR = { fromM: 6000, unseenM: { plan: 1, height: 0.3 } };
const NEAR_M = 40; // farther than half of any road is wide, and than two of its points lie apart
const CELL_ROW = 2 ** 16; // more cells than any map is wide
const ROADS_PER_STEP = 16;
const JOINTS_PER_STEP = 64;
const TILES_PER_STEP = 4;

/** Lays mapped roads over the terrain, with ramps up to their bridges, and returns how each of them runs. */
export function* buildMappedRoadsInSlices(
  group: Object3D,
  { roads, railings, drawnElsewhere, roadsBelow = [], heightAt, drivingGroup, look, pave }: MappedRoadOptions,
): Generator<SceneProgress, RoadLine[], void> {
  const begun = progress('建立周邊道路', 0, roads.length);
  const fromBridge = yield* withProgress(measureFromBridgesInSlices(roads), begun);
  const liftAt = (point: PlanPoint) => liftOnRamp(fromBridge(point), look.ramp);
  const tiles = new Map<string, Tile>();
  const ends = new Map<number, RoadEnd & { tile: Tile }>();
  const lines: RoadLine[] = [];

  for (const [i, road] of roads.entries()) {
    if (i % ROADS_PER_STEP === 0) yield progress('建立周邊道路', i, roads.length);
    if (road.points.length < 2 || drawnElsewhere?.has(road.id)) continue;
    const { width = DEFAULT_ROAD_WIDTH_M } = road;
    const course = cityRoadProfile(road.points, road.points.map(liftAt), width, heightAt, look.sampleM);
    const { points, heights } = course;
    lines.push({ road, points, heights, width });
    const tile = tileAt(tiles, points, look.tileM);
    const pavement = buildRibbonGeometry(points, width, heights);
    registerDrivingSurface(drivingGroup, pavement, { ...road, width });
    const drawn = thinCourse(course, width);
    tile.pavement.push(buildRibbonGeometry(drawn.points, width, drawn.heights));
    const far = thinCourse(drawn, width, FAR.unseenM);
    const farHeights = far.heights.map((height) => height + FAR.unseenM.height);
    tile.far.push(buildRibbonGeometry(far.points, width, farHeights));
    if (width >= look.dashes.fromRoadWidthM) paintCentreLine(tile.paint, course, look.dashes);
    if (road.bridge && look.isSolid) tile.pavement.push(slabUnderRibbon(pavement, SLAB_M.top, SLAB_M.bottom));
    for (const at of [0, points.length - 1]) {
      keepWidest(ends, roadPointKey(points[at]), { point: points[at], height: heights[at], width, tile });
    }
  }

  const below = roadsBelow.map((road): RoadLine => {
    const points = resample(road.points, look.sampleM);
    const heights = points.map((point) => heightAt(...point));
    return { road, points, heights, width: road.width ?? DEFAULT_ROAD_WIDTH_M };
  });
  const index = yield* withProgress(indexRoadsInSlices(linesNearBridges([...lines, ...below])), begun);
  const railed = new Set<number | undefined>(railings);
  const isLane = createLaneTest(index);
  const piers: Matrix4[] = [];
  for (const [i, line] of lines.entries()) {
    const { road, points, heights } = line;
    if (i % ROADS_PER_STEP === 0) yield begun;
    if (!road.bridge) continue;
    placePiers(piers, line, heightAt, index, look.piers);
    if (!railed.has(road.source_way)) continue;
    addBridgeRailings(tileAt(tiles, points, look.tileM), points, heights, road, !look.isSolid, isLane);
  }

  let joined = 0;
  for (const end of ends.values()) {
    const disc = jointDisc(end);
    registerDrivingSurface(drivingGroup, disc); // a coach's corners sweep over it in a turn
    end.tile.pavement.push(disc);
    if (++joined % JOINTS_PER_STEP === 0) yield progress('整理道路接點', joined, ends.size);
  }
  let merged = 0;
  for (const [key, tile] of tiles) {
    const pavement = pave(tile.pavement, tile.paint, key);
    if (pavement && tile.far.length > 0) addFarPavement(pavement, tile.far);
    flushBridgeRailings(group, tile, key);
    if (++merged % TILES_PER_STEP === 0) yield progress('整理道路模型', merged, tiles.size);
  }
  addPiers(group, piers, look.piers);
  return lines;
}

const progress = (what: string, done: number, total: number): SceneProgress => ({
  phase: 'roads',
  message: `${what} ${done}／${total}`,
});

/** The tile of the middle of a road. */
function tileAt(tiles: Map<string, Tile>, points: RoadLine['points'], tileM: number): Tile {
  const key = points[points.length >> 1].map((metres) => Math.floor(metres / tileM)).join();
  const tile = tiles.get(key) ?? { pavement: [], far: [], paint: [] };
  tiles.set(key, tile);
  return tile;
}

/** Most triangles of a town's streets are smaller than a pixel from afar, and there each costs more than what it shows. */
function addFarPavement(near: Mesh, strips: readonly BufferGeometry[]): void {
  const { x, y, z } = near.position;
  const far = near.clone(false);
  far.name = `${near.name} from afar`;
  far.geometry = mergeAndDispose(strips).translate(-x, -y, -z);
  near.geometry.computeBoundingBox();
  far.geometry.boundingBox = near.geometry.boundingBox!.clone(); // by its distance they take turns
  Object.assign(far.userData, { seenBeyond: FAR.fromM } satisfies DistanceFlags);
  far.visible = false;
  near.parent!.add(far);
  hideBeyond(FAR.fromM, near);
}

/** All that barriers and piers need to know of, and in a town a fraction of its streets. */
function linesNearBridges(lines: readonly RoadLine[]): RoadLine[] {
  const cellOf = ([x, z]: PlanPoint, column = 0, row = 0) =>
    (Math.floor(x / NEAR_M) + column) * CELL_ROW + Math.floor(z / NEAR_M) + row;
  const near = new Set<number>();
  for (const { road, points } of lines) {
    if (!road.bridge) continue;
    for (const point of points)
      for (const column of [-1, 0, 1]) for (const row of [-1, 0, 1]) near.add(cellOf(point, column, row));
  }
  return lines.filter(({ points }) => points.some((point) => near.has(cellOf(point))));
}

/** None stands in the lanes of a road below. */
function placePiers(
  piers: Matrix4[],
  { road, points, heights }: RoadLine,
  heightAt: GroundHeight,
  index: RoadIndex,
  { widthM, firstM, everyM }: MappedRoadLook['piers'],
): void {
  const distances = distancesAlong(points);
  for (const metres of range(firstM, distances[distances.length - 1], everyM)) {
    const { point, segment } = pointAlongPolyline(points, metres, distances);
    const [x, z] = point;
    const share = (metres - distances[segment]) / (distances[segment + 1] - distances[segment]);
    const y = heights[segment] + (heights[segment + 1] - heights[segment]) * share;
    if (index.isOverOther(road, x, z, y)) continue;
    const height = y - heightAt(x, z);
    piers.push(new Matrix4().makeScale(widthM, height, widthM).setPosition(x, y - height / 2 - PIER_BELOW_ROAD_M, z));
  }
}

function addPiers(group: Object3D, places: readonly Matrix4[], { name, color }: MappedRoadLook['piers']): void {
  const pier = new Mesh(new BoxGeometry(), new MeshStandardMaterial({ color, roughness: 1 }));
  pier.name = name;
  for (const mesh of addTiledInstances(group, pier, places)) hideBeyond(PIERS_SEEN_M, mesh);
}
