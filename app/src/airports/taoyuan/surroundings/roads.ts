import {
  BoxGeometry,
  type BufferGeometry,
  CircleGeometry,
  DoubleSide,
  type Group,
  InstancedMesh,
  Matrix4,
  Mesh,
  MeshStandardMaterial,
  type Object3D,
} from 'three';
import {
  buildRibbonGeometry,
  type PlanBounds,
  type PlanPoint,
  type Polyline,
} from '../../../scene/blocks/geometry/surface-geometry';
import { placeRoadLamps, type RoadLampSite } from '../../../scene/blocks/lights/road-lamps';
import { planRoadRamps, roadPointKey } from '../../../scene/blocks/roads/ramps';
import {
  addBridgeRailings,
  type BridgeRailingBatch,
  flushBridgeRailings,
  type RoadSegment,
  registerDrivingSurface,
  USUAL_ROAD_WIDTH_M,
} from '../../../scene/blocks/roads/surfaces';
import type { SceneProgress } from '../../../scene/contracts/load-status';
import type { GroundHeight } from '../../../scene/contracts/scene-model';
import type { DistanceFlags } from '../../../scene/render/distance-culling';
import { mergeAndRelease } from '../build-operations';
import type { DressGround } from './land';

export type SurroundingRoadOptions = {
  /** The roads with the patch already applied. */
  roads: readonly RoadSegment[];
  /** `source_way` of the bridges with railings. */
  railings: readonly number[];
  heightAt: GroundHeight;
  /** Where street lamps stand; none without it. */
  lampBounds?: PlanBounds;
  /** Ground without street lamps of this kind. */
  unlit: readonly Polyline[];
  /** Remembers where coaches can drive. */
  drivingGroup: Object3D;
  /** Gives the pavement the look of the scene's ground. */
  dress: DressGround;
};

const SAMPLE_M = 12;
const TILE_M = 1200;
const DASH = { fromRoadWidthM: 10, fromIntervalM: 6, length: 5, width: 0.16, raise: 0.025, seenM: 1500 };
const PIER = { width: 1.4, first: 2, every: 4, lowest: 0.1, deck: 0.3 };
const JOINT_SIDES = 8;
const ROADS_PER_STEP = 16;
const JOINTS_PER_STEP = 64;
const TILES_PER_STEP = 4;

type Tile = BridgeRailingBatch & { pavement: BufferGeometry[]; paint: BufferGeometry[] };
type Course = { points: PlanPoint[]; heights: number[] };
type RoadEnd = { point: PlanPoint; height: number; width: number; tile: Tile };
type Pier = { point: PlanPoint; ground: number; height: number };

/** Lays the roads over the terrain, tile by tile, and returns the places of their lamps. */
export function* buildSurroundingRoadSteps(
  group: Group,
  { roads, railings, heightAt, lampBounds, unlit, drivingGroup, dress }: SurroundingRoadOptions,
): Generator<SceneProgress, RoadLampSite[], void> {
  const liftOf = planRoadRamps(roads);
  yield progress('建立周邊道路', 0, roads.length);
  const withRailings = new Set(railings);
  const tiles = new Map<string, Tile>();
  const ends = new Map<string, RoadEnd>();
  const piers: Pier[] = [];
  const lamps: RoadLampSite[] = [];
  const takenByLamps = new Set<string>();

  for (const [i, road] of roads.entries()) {
    const { bridge = false, width = USUAL_ROAD_WIDTH_M, source_way: way } = road;
    const course = layCourse(road.points, liftOf(road), width, heightAt);
    const { points, heights } = course;
    if (points.length >= 2) {
      const tile = tileAt(tiles, points[points.length >> 1]);
      const pavement = buildRibbonGeometry(points, width, heights);
      registerDrivingSurface(drivingGroup, pavement, { ...road, width });
      tile.pavement.push(pavement);
      if (lampBounds) {
        lamps.push(...placeRoadLamps(road, points, heights, lampBounds, takenByLamps, { exclude: unlit }));
      }
      if (bridge && way !== undefined && withRailings.has(way)) addBridgeRailings(tile, points, heights, road, true);
      for (const at of [0, points.length - 1]) {
        keepWidest(ends, `${roadPointKey(points[at])}${bridge ? 'b' : 'g'}`, {
          point: points[at],
          height: heights[at],
          width,
          tile,
        });
      }
      if (width >= DASH.fromRoadWidthM) paintCentreLine(tile.paint, course);
      if (bridge) addPiers(piers, course, heightAt);
    }
    if ((i + 1) % ROADS_PER_STEP === 0) yield progress('建立周邊道路', i + 1, roads.length);
  }

  let joined = 0;
  for (const end of ends.values()) {
    end.tile.pavement.push(jointDisc(end));
    if (++joined % JOINTS_PER_STEP === 0) yield progress('整理道路接點', joined, ends.size);
  }

  const pavement = dress(
    new MeshStandardMaterial({ color: 0x535e63, roughness: 1, side: DoubleSide }), // seen under bridges
    'paving',
  );
  const markings = new MeshStandardMaterial({ color: 0xd9d9cf, roughness: 1 });
  let merged = 0;
  for (const [key, tile] of tiles) {
    addMerged(group, tile.pavement, pavement, `Surrounding road tile ${key}`);
    addMerged(group, tile.paint, markings, `Surrounding road markings ${key}`, DASH.seenM);
    flushBridgeRailings(group, tile, key);
    if (++merged % TILES_PER_STEP === 0) yield progress('整理道路模型', merged, tiles.size);
  }
  if (piers.length > 0) group.add(buildPiers(piers));
  return lamps;
}

const progress = (what: string, done: number, total: number): SceneProgress => ({
  phase: 'roads',
  message: `${what} ${done}／${total}`,
});

/** Points at most 12 m apart, high enough for the ground under the whole width of the road. */
function layCourse(line: Polyline, lifts: readonly number[], width: number, heightAt: GroundHeight): Course {
  const points: PlanPoint[] = [];
  const heights: number[] = [];
  const reach = width / 2;
  const add = (x: number, z: number, lift: number) => {
    const ground = Math.max(
      heightAt(x, z),
      heightAt(x + reach, z),
      heightAt(x - reach, z),
      heightAt(x, z + reach),
      heightAt(x, z - reach),
    );
    points.push([x, z]);
    heights.push(ground + lift);
  };
  for (let i = 1; i < line.length; i++) {
    const [fromX, fromZ] = line[i - 1];
    const [toX, toZ] = line[i];
    const pieces = Math.max(1, Math.ceil(Math.hypot(toX - fromX, toZ - fromZ) / SAMPLE_M));
    for (let piece = i === 1 ? 0 : 1; piece <= pieces; piece++) {
      const t = piece / pieces;
      add(fromX + (toX - fromX) * t, fromZ + (toZ - fromZ) * t, lifts[i - 1] + (lifts[i] - lifts[i - 1]) * t);
    }
  }
  return { points, heights };
}

function tileAt(tiles: Map<string, Tile>, [x, z]: PlanPoint): Tile {
  const key = `${Math.floor(x / TILE_M)},${Math.floor(z / TILE_M)}`;
  const tile = tiles.get(key) ?? { pavement: [], paint: [] };
  tiles.set(key, tile);
  return tile;
}

function keepWidest(ends: Map<string, RoadEnd>, key: string, end: RoadEnd): void {
  const known = ends.get(key);
  if (!known || end.width > known.width) ends.set(key, end);
}

function paintCentreLine(paint: BufferGeometry[], { points, heights }: Course): void {
  for (let i = 1; i < points.length; i++) {
    const [x, z] = points[i - 1];
    const [dx, dz] = [points[i][0] - x, points[i][1] - z];
    const length = Math.hypot(dx, dz);
    if (length < DASH.fromIntervalM) continue;
    const t = DASH.length / length;
    const from = heights[i - 1] + DASH.raise;
    const ends: PlanPoint[] = [
      [x, z],
      [x + dx * t, z + dz * t],
    ];
    paint.push(buildRibbonGeometry(ends, DASH.width, [from, from + (heights[i] - heights[i - 1]) * t]));
  }
}

function addPiers(piers: Pier[], { points, heights }: Course, heightAt: GroundHeight): void {
  for (let i = PIER.first; i < points.length; i += PIER.every) {
    const ground = heightAt(...points[i]);
    piers.push({ point: points[i], ground, height: Math.max(PIER.lowest, heights[i] - ground) });
  }
}

/** Closes the wedge between roads that meet at an angle. */
function jointDisc({ point: [x, z], height, width }: RoadEnd): BufferGeometry {
  const disc = new CircleGeometry(width / 2, JOINT_SIDES).rotateX(-Math.PI / 2).translate(x, height, z);
  disc.deleteAttribute('uv'); // ribbons have none
  return disc;
}

function addMerged(
  group: Group,
  parts: BufferGeometry[],
  material: MeshStandardMaterial,
  name: string,
  seenWithin?: number,
): void {
  if (parts.length === 0) return;
  const mesh = new Mesh(mergeAndRelease(parts), material);
  mesh.name = name;
  mesh.receiveShadow = true;
  Object.assign(mesh.userData, { closeContextRoad: true, ...(seenWithin && { seenWithin }) } satisfies DistanceFlags);
  group.add(mesh);
}

/** A pier is as long as the road is high, but stands a little in the ground: its top must not show in the pavement. */
function buildPiers(piers: readonly Pier[]): InstancedMesh {
  const material = new MeshStandardMaterial({ color: 0xa9b1b0, roughness: 1 });
  const mesh = new InstancedMesh(new BoxGeometry(1, 1, 1), material, piers.length);
  const matrix = new Matrix4();
  piers.forEach(({ point: [x, z], ground, height }, i) => {
    matrix.makeScale(PIER.width, height, PIER.width).setPosition(x, ground + height / 2 - PIER.deck, z);
    mesh.setMatrixAt(i, matrix);
  });
  mesh.name = 'Surrounding road bridge piers · estimated';
  return mesh;
}
