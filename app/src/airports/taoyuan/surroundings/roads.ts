import {
  BoxGeometry,
  type BufferGeometry,
  DoubleSide,
  type Group,
  InstancedMesh,
  Matrix4,
  Mesh,
  MeshStandardMaterial,
  type Object3D,
} from 'three';
import type { PlanBounds, PlanPoint, Polyline } from '../../../core/plan';
import { mergeAndRelease } from '../../../scene/blocks/geometry/join-geometries';
import { buildRibbonGeometry } from '../../../scene/blocks/geometry/surface-geometry';
import { placeRoadLamps, type RoadLampSite } from '../../../scene/blocks/lights/road-lamps';
import {
  jointDisc,
  keepWidest,
  layCourse,
  paintCentreLine,
  type RoadCourse,
  type RoadEnd,
} from '../../../scene/blocks/roads/courses';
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
const DASH = { fromRoadWidthM: 10, fromIntervalM: 6, seenM: 1500 };
const PIER = { width: 1.4, first: 2, every: 4, lowest: 0.1, deck: 0.3 };
const ROADS_PER_STEP = 16;
const JOINTS_PER_STEP = 64;
const TILES_PER_STEP = 4;

type Tile = BridgeRailingBatch & { pavement: BufferGeometry[]; paint: BufferGeometry[] };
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
  const ends = new Map<string, RoadEnd & { tile: Tile }>();
  const piers: Pier[] = [];
  const lamps: RoadLampSite[] = [];
  const takenByLamps = new Set<string>();

  for (const [i, road] of roads.entries()) {
    const { bridge = false, width = USUAL_ROAD_WIDTH_M, source_way: way } = road;
    const course = layCourse(road.points, liftOf(road), width, heightAt, SAMPLE_M);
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
      if (width >= DASH.fromRoadWidthM) paintCentreLine(tile.paint, course, DASH.fromIntervalM);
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

function tileAt(tiles: Map<string, Tile>, [x, z]: PlanPoint): Tile {
  const key = `${Math.floor(x / TILE_M)},${Math.floor(z / TILE_M)}`;
  const tile = tiles.get(key) ?? { pavement: [], paint: [] };
  tiles.set(key, tile);
  return tile;
}

function addPiers(piers: Pier[], { points, heights }: RoadCourse, heightAt: GroundHeight): void {
  for (let i = PIER.first; i < points.length; i += PIER.every) {
    const ground = heightAt(...points[i]);
    piers.push({ point: points[i], ground, height: Math.max(PIER.lowest, heights[i] - ground) });
  }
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
