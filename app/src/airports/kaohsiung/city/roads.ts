import type { BufferGeometry, Group, Material, Matrix4, Mesh, Object3D } from 'three';
import { type PlanPoint, segmentsOf, seriesBelow } from '../../../core/plan';
import type { BuildSteps } from '../../../scene/blocks/geometry/build-steps';
import { mergeAndRelease } from '../../../scene/blocks/geometry/join-geometries';
import { buildRibbonGeometry } from '../../../scene/blocks/geometry/surface-geometry';
import { measureFromBridges } from '../../../scene/blocks/roads/ramps';
import {
  addBridgeRailings,
  applyRoadPatch,
  type BridgeRailingBatch,
  flushBridgeRailings,
  type RoadSegment,
  registerDrivingSurface,
  USUAL_ROAD_WIDTH_M,
} from '../../../scene/blocks/roads/surfaces';
import type { GroundHeight } from '../../../scene/contracts/scene-model';
import { addInstancedMesh, boxInstanceMatrix, UNIT_BOX } from '../kit/instances';
import { addGroup, addSurface } from '../kit/meshes';
import { plainMaterial } from '../materials';
import { kaohsiungCityFeatures } from './features-table';
import { kaohsiungRoadPatch } from './road-patch-table';
import { bridgeSlab, centreDashes, cityRoadProfile, junctionDisc, PAVEMENT_M } from './road-shapes';

const TILE_M = 1500;
const BRIDGE = { deckM: 8, rampSlope: 0.08 };
const PIER_M = { first: 18, every: 45, side: 1.5, height: 7.8 };
const MARKINGS = { fromWidthM: 10, seenWithinM: 900 }; // from farther away a dash is thinner than a pixel
const COLORS = { asphalt: 0x535e63, markings: 0xd9d9cf, piers: 0xa9b1b0 };

type Tile = BridgeRailingBatch & { paving: BufferGeometry[]; markings: BufferGeometry[] };
type Junction = { point: PlanPoint; y: number; width: number; tile: Tile };

/** The roads of the city's file and of its feature table, with the bridges that the map lacks. */
export function listCityRoads(mapped: readonly RoadSegment[]): RoadSegment[] {
  const patched = new Set(kaohsiungRoadPatch.add.map(({ source_way }) => source_way));
  const featureRoads = kaohsiungCityFeatures
    .filter(({ kind }) => kind === 'road')
    .map(
      ({ id = '', name, points, height: width }): RoadSegment => ({
        id,
        name,
        width,
        source_way: Number(id.slice(1)),
        points: points as PlanPoint[],
        kind: 'unclassified',
        bridge: false,
        tunnel: false,
      }),
    )
    .filter(({ source_way }) => !patched.has(source_way));
  return applyRoadPatch([...mapped, ...featureRoads], kaohsiungRoadPatch);
}

/** Drapes the roads over the terrain, with ramps up to their bridges; coaches may drive on all of them. */
export function* buildCityRoadSteps(
  parent: Object3D,
  roads: readonly RoadSegment[],
  height: GroundHeight,
): BuildSteps<Group> {
  const group = addGroup(parent, 'Kaohsiung regional roads and junctions', { cityContext: true });
  const fromBridge = measureFromBridges(roads);
  const onRamp = (vertex: PlanPoint) => Math.max(PAVEMENT_M, BRIDGE.deckM - BRIDGE.rampSlope * fromBridge(vertex));
  const railed = new Set<number | undefined>(kaohsiungRoadPatch.railings);
  const tiles = new Map<string, Tile>();
  const junctions = new Map<string, Junction>();
  const piers: Matrix4[] = [];

  for (const road of roads) {
    yield;
    if (road.points.length < 2) continue;
    const { width = USUAL_ROAD_WIDTH_M, bridge } = road;
    const profile = cityRoadProfile(road, height, bridge ? () => BRIDGE.deckM : onRamp);
    const { points, ys } = profile;
    const key = points[points.length >> 1].map((metres) => Math.floor(metres / TILE_M)).join();
    const tile = tiles.get(key) ?? { paving: [], markings: [] };
    tiles.set(key, tile);

    const surface = buildRibbonGeometry(points, width, ys);
    registerDrivingSurface(parent, surface, road);
    tile.paving.push(surface);
    if (width >= MARKINGS.fromWidthM) tile.markings.push(...centreDashes(profile));
    if (bridge) {
      tile.paving.push(bridgeSlab(profile, width));
      if (railed.has(road.source_way)) addBridgeRailings(tile, points, ys, road);
      piers.push(...placePiers(road, height));
    }
    for (const end of [0, points.length - 1]) {
      const node = `${points[end].map((metres) => metres.toFixed(1))}${bridge ? ':b' : ':g'}`;
      if (width > (junctions.get(node)?.width ?? 0))
        junctions.set(node, { point: points[end], y: ys[end], width, tile });
    }
  }
  for (const { point, y, width, tile } of junctions.values()) {
    const disc = junctionDisc(point, y, width);
    registerDrivingSurface(parent, disc); // a coach's corners sweep over it in a turn
    tile.paving.push(disc);
    yield;
  }

  const [asphalt, paint] = [plainMaterial(COLORS.asphalt, 1), plainMaterial(COLORS.markings, 1)];
  for (const [key, tile] of tiles) {
    addMergedCityMesh(group, tile.paving, asphalt, `City road tile ${key}`);
    const markings = addMergedCityMesh(group, tile.markings, paint, `City dashed road markings ${key}`);
    if (markings) markings.userData.seenWithin = MARKINGS.seenWithinM;
    flushBridgeRailings(group, tile, key);
    yield;
  }
  const name = 'Regional road bridge piers · estimated';
  const standing = addInstancedMesh(group, name, UNIT_BOX, plainMaterial(COLORS.piers, 1), piers);
  if (standing) standing.castShadow = false;
  return group;
}

function placePiers({ points }: RoadSegment, height: GroundHeight): Matrix4[] {
  const { first, every, side, height: tall } = PIER_M;
  return segmentsOf(points).flatMap(({ length, toWorld }) =>
    seriesBelow(first, length, every).map((along) => {
      const [x, z] = toWorld(along);
      return boxInstanceMatrix(x, height(x, z) + tall / 2, z, side, tall, side);
    }),
  );
}

/** One mesh of all the shapes, which are released; none for an empty list. */
function addMergedCityMesh(
  group: Object3D,
  shapes: readonly BufferGeometry[],
  material: Material,
  name: string,
): Mesh | undefined {
  return shapes.length > 0 ? addSurface(group, name, mergeAndRelease(shapes), material) : undefined;
}
