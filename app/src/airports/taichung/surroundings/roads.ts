import {
  BoxGeometry,
  BufferAttribute,
  type BufferGeometry,
  Color,
  InstancedMesh,
  type Material,
  Matrix4,
  type Object3D,
} from 'three';
import type { PlanPoint } from '../../../core/plan';
import type { BuildSteps } from '../../../scene/blocks/geometry/build-steps';
import { buildRibbonGeometry } from '../../../scene/blocks/geometry/surface-geometry';
import {
  jointDisc,
  keepWidest,
  layCourse,
  paintCentreLine,
  type RoadCourse,
  type RoadEnd,
} from '../../../scene/blocks/roads/courses';
import { measureFromBridges, roadPointKey } from '../../../scene/blocks/roads/ramps';
import {
  addBridgeRailings,
  type BridgeRailingBatch,
  flushBridgeRailings,
  type RoadSegment,
  registerDrivingSurface,
  USUAL_ROAD_WIDTH_M,
} from '../../../scene/blocks/roads/surfaces';
import type { GroundHeight } from '../../../scene/contracts/scene-model';
import { addMergedMesh } from './draping';

export type RoadDrawingOptions = {
  /** With the patch applied. */
  roads: readonly RoadSegment[];
  /** `source_way` of the bridges with railings. */
  railings: readonly number[];
  /** Ids of the roads that the frontage draws. They still carry their neighbours up to a bridge. */
  drawnElsewhere: ReadonlySet<RoadSegment['id']>;
  heightAt: GroundHeight;
  /** Remembers where vehicles can drive. */
  drivingGroup: Object3D;
  materials: { tiles: Material; supports: Material };
};

type Tile = BridgeRailingBatch & { pavement: BufferGeometry[]; paint: BufferGeometry[] };
type Support = { x: number; z: number; base: number; height: number };

const LIFT = { bridgeM: 5, fallPerM: 0.05, pavementM: 0.1 };
const SAMPLE_M = 20;
const TILE_M = 1000;
const DASHES = { fromWidthM: 10, shortestPieceM: 8 };
const SUPPORTS = { first: 2, every: 3, fromClearanceM: 1, widthM: 0.8, belowDeckM: 0.1 };
const COLORS = { pavement: colorBytes(0x5c6568), paint: colorBytes(0xd9d9cf) };

/** The public roads on the terrain, one mesh for each square kilometre. */
export function* drawRoadSteps(
  group: Object3D,
  { roads, railings, drawnElsewhere, heightAt, drivingGroup, materials }: RoadDrawingOptions,
): BuildSteps<void> {
  const fromBridge = measureFromBridges(roads);
  const liftAt = (point: PlanPoint) => Math.max(LIFT.pavementM, LIFT.bridgeM - LIFT.fallPerM * fromBridge(point));
  const railed = new Set<number | undefined>(railings);
  const tiles = new Map<string, Tile>();
  const ends = new Map<number, RoadEnd & { tile: Tile }>();
  const supports: Support[] = [];

  for (const road of roads) {
    yield;
    if (drawnElsewhere.has(road.id) || road.points.length < 2) continue;
    const { width = USUAL_ROAD_WIDTH_M, bridge } = road;
    const course = layCourse(road.points, road.points.map(liftAt), width, heightAt, SAMPLE_M);
    const { points, heights } = course;
    const [x, z] = points[points.length >> 1];
    const key = `${Math.floor(x / TILE_M)},${Math.floor(z / TILE_M)}`;
    const tile = tiles.get(key) ?? { pavement: [], paint: [] };
    tiles.set(key, tile);

    const ribbon = buildRibbonGeometry(points, width, heights);
    registerDrivingSurface(drivingGroup, ribbon, road);
    tile.pavement.push(ribbon);
    if (bridge && railed.has(road.source_way)) addBridgeRailings(tile, points, heights, road, true);
    for (const at of [0, points.length - 1]) {
      keepWidest(ends, roadPointKey(points[at]), { point: points[at], height: heights[at], width, tile });
    }
    if (width >= DASHES.fromWidthM) paintCentreLine(tile.paint, course, DASHES.shortestPieceM);
    if (bridge) supports.push(...supportsUnder(course, heightAt));
  }

  for (const end of ends.values()) {
    const disc = jointDisc(end);
    registerDrivingSurface(drivingGroup, disc); // a coach's corners sweep over it in a turn
    end.tile.pavement.push(disc);
    yield;
  }
  for (const [key, tile] of tiles) {
    addTile(group, tile, materials.tiles, key);
    yield;
  }
  if (supports.length > 0) group.add(buildSupports(supports, materials.supports));
}

function addTile(group: Object3D, tile: Tile, material: Material, key: string): void {
  const { pavement, paint } = tile;
  const paved = pavement.reduce((sum, part) => sum + part.getAttribute('position').count, 0);
  const { geometry } = addMergedMesh(group, [...pavement, ...paint], material, `Mapped Taichung road tile ${key}`)!;
  const { count } = geometry.getAttribute('position');
  const colors = new Uint8Array(count * 3);
  for (let corner = 0; corner < count; corner++)
    colors.set(corner < paved ? COLORS.pavement : COLORS.paint, corner * 3);
  geometry.setAttribute('color', new BufferAttribute(colors, 3, true));
  flushBridgeRailings(group, tile, key);
}

function* supportsUnder({ points, heights }: RoadCourse, heightAt: GroundHeight): Iterable<Support> {
  for (let i = SUPPORTS.first; i < points.length; i += SUPPORTS.every) {
    const [x, z] = points[i];
    const base = heightAt(x, z);
    if (heights[i] - base > SUPPORTS.fromClearanceM) yield { x, z, base, height: heights[i] - base };
  }
}

/** Each stands a little in the ground: its top must not show in the pavement. */
function buildSupports(supports: readonly Support[], material: Material): InstancedMesh {
  const mesh = new InstancedMesh(new BoxGeometry(), material, supports.length);
  const { widthM, belowDeckM } = SUPPORTS;
  const matrix = new Matrix4();
  supports.forEach(({ x, z, base, height }, i) => {
    mesh.setMatrixAt(i, matrix.makeScale(widthM, height, widthM).setPosition(x, base + height / 2 - belowDeckM, z));
  });
  mesh.name = 'Estimated supports under mapped bridges';
  return mesh;
}

function colorBytes(color: number): Uint8Array {
  return Uint8Array.from(new Color(color).toArray(), (channel) => Math.round(channel * 255));
}
