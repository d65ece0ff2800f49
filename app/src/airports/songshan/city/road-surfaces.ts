import { type BufferGeometry, CircleGeometry, type Material, type MeshStandardMaterial, type Object3D } from 'three';
import { groupBy } from '../../../core/group-by';
import { type PlanPoint, type Polyline, range } from '../../../core/plan';
import { mergeAndDispose } from '../../../scene/blocks/geometry/join-geometries';
import { addSurface } from '../../../scene/blocks/geometry/scene-objects';
import type { SlicedBuild } from '../../../scene/blocks/geometry/sliced-build';
import { buildRibbonGeometry } from '../../../scene/blocks/geometry/surface-geometry';
import {
  addBridgeRailings,
  type BridgeRailingBatch,
  createLaneTest,
  flushBridgeRailings,
  type LaneTest,
} from '../../../scene/blocks/roads/bridge-railings';
import { roadPointKey } from '../../../scene/blocks/roads/ramps';
import { indexRoadsInSlices, type RoadLine } from '../../../scene/blocks/roads/road-index';
import { type RoadSegment, registerDrivingSurface } from '../../../scene/blocks/roads/surfaces';
import { hideBeyond } from '../../../scene/contracts/drawing';
import type { SurfaceBatches } from '../build-tools';
import type { TerrainHeight } from './basin-terrain';
import { type DrapedLine, drapeLine, removeNeedlessPoints } from './draping';
import { isElevated, type RoadCap, type RoadPath, stitchRoadsInSlices } from './road-network';

type Course = { points: Polyline };

export type TaipeiRoadOptions = {
  group: Object3D;
  roads: readonly RoadSegment[];
  heightAt: TerrainHeight;
  /** Parts of roads that have railings already. */
  railedDecks: readonly RoadLine<Course>[];
  asphalt: MeshStandardMaterial;
  paint: Material;
  surfaceBatches: SurfaceBatches;
};

const CENTRE_LINE = { widthM: 0.35, liftM: 0.04, visibleM: 2500 };
// Roads this close to the edge of a bridge with railings count as part of it, so that they get no railings of their
// own.
const RAILED_MARGIN_M = 1.5;
// railings and centre lines are merged in squares of this size, because they are visible only from near
const TILE_M = 1200;
const RAILING_STRETCH = 64; // cross-sections in one piece of railing, about 500 m
const CAP = { segments: 32, liftM: 0.06 };
const CAPS_PER_SLICE = 128;

/** Builds the city's streets. Returns their asphalt, which glows faintly under street lamps. */
export function* buildTaipeiRoadSurfacesInSlices(options: TaipeiRoadOptions): SlicedBuild<MeshStandardMaterial> {
  const { group, roads, heightAt, railedDecks, paint, surfaceBatches } = options;
  const asphalt = options.asphalt.clone();
  asphalt.name = 'City road ambient bounce';
  asphalt.emissive.setHex(0x34404a);
  asphalt.emissiveIntensity = 0;

  const { paths, caps } = yield* stitchRoadsInSlices(roads);
  const flyovers: { path: RoadPath; draped: DrapedLine }[] = [];
  /**
   * Surfaces that no railing of another road may cross: the bridges with their own railings, and all raised roads,
   * which are added below.
   */
  const raisedRoads: RoadLine<Course>[] = railedDecks.map((deck) => ({ ...deck, width: deck.width + RAILED_MARGIN_M }));
  yield;
  const isJunction = yield* createJunctionTestInSlices(paths);
  const lines: { tile: string; line: BufferGeometry }[] = [];

  for (const path of paths) {
    const { width } = path;
    const draped = drapeLine(path.points, width, path.baseElevations ?? path.y, heightAt);
    const { points, elevations } = removeNeedlessPoints(draped, heightAt);
    const surface = buildRibbonGeometry(points, width, elevations);
    registerDrivingSurface(group, surface, { ...path, ...createHeightProfile(draped, points, isJunction) });
    surfaceBatches.add(group, asphalt, surface);
    const lineHeights = elevations.map((y) => y + CENTRE_LINE.liftM);
    lines.push({ tile: tileOf(points), line: buildRibbonGeometry(points, CENTRE_LINE.widthM, lineHeights) });

    if (path.baseElevations || isElevated(path)) raisedRoads.push({ road: path, points, heights: elevations, width });
    if (isElevated(path)) flyovers.push({ path, draped });
    yield;
  }
  for (const linesInTile of groupBy(lines, ({ tile }) => tile).values()) {
    const geometry = mergeAndDispose(linesInTile.map(({ line }) => line));
    hideBeyond(CENTRE_LINE.visibleM, addSurface(group, 'City road centre lines', geometry, paint));
    yield;
  }
  const railings = new Map<string, BridgeRailingBatch>();
  const isLane = createLaneTest(yield* indexRoadsInSlices(raisedRoads));
  for (const { path, draped } of flyovers) {
    addRailings(railings, draped, path, heightAt, isLane);
    yield;
  }
  for (const [tile, batch] of railings) {
    flushBridgeRailings(group, batch, tile);
    yield;
  }
  const visibleCaps = yield* findVisibleCapsInSlices(caps, paths);
  for (const [index, cap] of visibleCaps.entries()) {
    const disc = createCapGeometry(cap, heightAt);
    registerDrivingSurface(group, disc); // coaches cut across the disc when they turn
    surfaceBatches.add(group, asphalt, disc);
    if (index % CAPS_PER_SLICE === 0) yield;
  }
  return asphalt;
}

/**
 * Returns the round caps of road ends that are visible. A street that is at least as wide hides a cap if it passes
 * through the cap's centre.
 */
function* findVisibleCapsInSlices(caps: readonly RoadCap[], paths: readonly RoadPath[]): SlicedBuild<RoadCap[]> {
  const capPoints = new Set(caps.map(({ point }) => roadPointKey(point)));
  const widestStreetAtPoint = new Map<number, number>();
  for (const path of paths) {
    if (isElevated(path)) continue;
    for (const key of path.points.slice(1, -1).map(roadPointKey)) {
      if (capPoints.has(key)) widestStreetAtPoint.set(key, Math.max(path.width, widestStreetAtPoint.get(key) ?? 0));
    }
    yield;
  }
  return caps.filter((cap) => isElevated(cap) || cap.width > (widestStreetAtPoint.get(roadPointKey(cap.point)) ?? 0));
}

/**
 * Returns the heights of a street at the points of its drawn line and at junctions. Where a street runs straight
 * through a junction, the drawn line has no point there.
 */
function createHeightProfile(
  { points, elevations }: DrapedLine,
  drawnLine: Polyline,
  isJunction: (point: PlanPoint) => boolean,
) {
  const corners = new Set(drawnLine);
  const isNeeded = points.map((point) => corners.has(point) || isJunction(point));
  return {
    profilePoints: points.filter((_, i) => isNeeded[i]),
    profileElevations: elevations.filter((_, i) => isNeeded[i]),
  };
}

function* createJunctionTestInSlices(paths: readonly RoadPath[]): SlicedBuild<(point: PlanPoint) => boolean> {
  const passedPoints = new Set<number>();
  const junctions = new Set<number>();
  for (const { points } of paths) {
    yield;
    for (const key of new Set(points.map(roadPointKey))) {
      if (passedPoints.has(key)) junctions.add(key);
      else passedPoints.add(key);
    }
  }
  return (point) => junctions.has(roadPointKey(point));
}

/** Returns the key of the tile in which the middle of a line lies. */
function tileOf(line: Polyline): string {
  const middlePoint = line[Math.floor(line.length / 2)];
  return middlePoint.map((metres) => Math.floor(metres / TILE_M)).join();
}

/**
 * Adds the railings of a viaduct, but none across the lanes of another road. They are split into short stretches, and
 * each is added to the tile that contains its middle. Otherwise the railings of a long viaduct would enlarge one tile
 * so much that it would never be hidden.
 */
function addRailings(
  tiles: Map<string, BridgeRailingBatch>,
  line: DrapedLine,
  path: RoadPath,
  heightAt: TerrainHeight,
  isOnLane: LaneTest,
): void {
  for (const first of range(0, line.points.length - 1, RAILING_STRETCH)) {
    const end = first + RAILING_STRETCH + 1;
    const stretch = { points: line.points.slice(first, end), elevations: line.elevations.slice(first, end) };
    const tile = tileOf(stretch.points);
    if (!tiles.has(tile)) tiles.set(tile, {});
    const { points, elevations } = removeNeedlessPoints(stretch, heightAt);
    const hasDeckEdge = true;
    addBridgeRailings(tiles.get(tile)!, points, elevations, path, hasDeckEdge, isOnLane);
  }
}

function createCapGeometry({ point: [x, z], width, y }: RoadCap, heightAt: TerrainHeight): BufferGeometry {
  const disc = new CircleGeometry(width / 2, CAP.segments).deleteAttribute('uv').rotateX(-Math.PI / 2);
  const { position } = disc.attributes;
  let ground = -Infinity;
  for (let i = 0; i < position.count; i++)
    ground = Math.max(ground, heightAt(x + position.getX(i), z + position.getZ(i)));
  return disc.translate(x, ground + y + CAP.liftM, z);
}
