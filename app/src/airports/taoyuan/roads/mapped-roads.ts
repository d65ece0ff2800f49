import { BackSide, BufferAttribute, BufferGeometry, DoubleSide, Group, type Material, type Mesh } from 'three';
import type { PolygonSet } from '../../../core/plan';
import { mergeAndDispose } from '../../../scene/blocks/geometry/join-geometries';
import { createMergedShapes } from '../../../scene/blocks/geometry/merged-shapes';
import { addSurface } from '../../../scene/blocks/geometry/scene-objects';
import type { SlicedBuild } from '../../../scene/blocks/geometry/sliced-build';
import {
  buildPolygonGeometry,
  compactIndex,
  computeSmoothNormals,
  createRibbonIndex,
  surfaceLayerHeights,
} from '../../../scene/blocks/geometry/surface-geometry';
import { type RoadSegment, registerDrivingSurface } from '../../../scene/blocks/roads/surfaces';
import { hideBeyond } from '../../../scene/contracts/drawing';
import type { SurfaceLayout } from '../../../scene/contracts/scene-data';
import type { TaoyuanSite } from '../build-operations';
import { paletteMaterial } from '../palette';
import { parkingPodiumOf } from '../terminals/podiums';
import { sceneToTerminal, terminalToScene } from '../terminals/terminal-frames';
import { createFlatStrips } from './flat-strips';
import { createRoadGridInSlices } from './grid';
import { computeRoadGeometry, isParkingRoofRoad, type RoadGeometry } from './lines';
import { paintEdgeLines, paintLaneChangeLines, paintLaneDividers } from './paint';
import { buildRoadStructures } from './structures';

const ROAD_Y = surfaceLayerHeights.road;
/**
 * A road surface within this distance of `ROAD_Y` counts as flat. If the data has a surface layout, its polygons are
 * drawn in place of the roads' flat parts.
 */
const FLAT_M = 0.08;
const SAME_HEIGHT_M = 2e-5;
const POLYGONS_PER_SLICE = 100;
const PAINT_VISIBLE_M = 2500;
/** Name of the material of car-park roads. `parking/lighting.ts` searches for it, to add the light of the lamps. */
export const CAR_PARK_DRIVES = 'Car park drives';

/** The ramps and the departures deck in front of Terminal 2. */
const t2ForecourtRoadIds: ReadonlySet<string> = new Set(['562650027', '1138236934', '1138236935']);
// The map has these roads too far from Terminal 2. They are moved `shift` metres towards it. Along the ramps, the shift
// fades out over `fadeLength` metres, to nothing at `unmovedX`, in the terminal's coordinates.
const FORECOURT = { shift: 6, unmovedX: -190, fadeLength: 80 };

/** Returns the roads with those in front of Terminal 2 moved to their actual position. */
export function patchT2ForecourtRoads(roads: RoadSegment[]): RoadSegment[] {
  return roads.map((road) => {
    if (!t2ForecourtRoadIds.has(String(road.id))) return road;
    const points = road.points.map(([sceneX, sceneZ]) => {
      const [x, z] = sceneToTerminal('T2', sceneX, sceneZ);
      const share = Math.min(1, Math.max(0, (x - FORECOURT.unmovedX) / FORECOURT.fadeLength));
      return terminalToScene('T2', x + FORECOURT.shift * share, z);
    });
    return { ...road, points };
  });
}

/**
 * Builds all roads of the airport with their structures: decks, piers, parapets, retaining walls, tunnel portals and
 * paint.
 */
export function* buildTaoyuanRoadsInSlices({
  data,
  groups,
  mats,
  box,
  batchBox,
}: Pick<TaoyuanSite, 'data' | 'groups' | 'mats' | 'box' | 'batchBox'>): SlicedBuild<void> {
  const group = new Group();
  group.name = 'Mapped roads · ramps and underground crossings';
  groups.roads.add(group);
  const structure = paletteMaterial(0xa7adb0, { roughness: 0.92, side: DoubleSide, shadowSide: BackSide });
  const parkingMaterial = paletteMaterial(0x747a7e, { roughness: 0.9 });
  parkingMaterial.name = CAR_PARK_DRIVES;
  const surfaces: BufferGeometry[] = [];
  const parkingSurfaces: BufferGeometry[] = [];

  const layout = data.surfaceLayout;
  if (layout) {
    const { t3_roof: roof, parkingAisles } = layout;
    const layoutSurfaces: BufferGeometry[] = [];
    for (let first = 0; first < layout.roads.length; first += POLYGONS_PER_SLICE) {
      layoutSurfaces.push(buildLayoutSurface(layout.roads.slice(first, first + POLYGONS_PER_SLICE), ROAD_Y));
      yield;
    }
    if (roof?.polygons.length) layoutSurfaces.push(buildLayoutSurface(roof.polygons, roof.elevation + ROAD_Y));
    for (const surface of layoutSurfaces) registerDrivingSurface(groups.roads, surface);
    surfaces.push(...layoutSurfaces);
    parkingSurfaces.push(buildLayoutSurface(parkingAisles, ROAD_Y));
  }

  const grid = yield* createRoadGridInSlices(data.roads);
  yield;
  const paint = createFlatStrips();
  const structures = {
    parent: group,
    material: structure,
    decks: createMergedShapes(group),
    walls: createMergedShapes(group),
    podium: parkingPodiumOf(data)?.points,
    box,
    batchBox,
  };
  for (const road of data.roads) {
    const geometry = computeRoadGeometry(road, ROAD_Y);
    if (geometry.points.length < 2) continue;
    const surface = buildRoadSurface(geometry, layout);
    registerDrivingSurface(groups.roads, surface, road);
    if (road.parkingSurface) parkingSurfaces.push(surface);
    else surfaces.push(surface);
    if (road.pavementOnly) continue;
    paintEdgeLines(geometry, grid, paint);
    paintLaneDividers(geometry, grid, paint);
    paintLaneChangeLines(geometry, grid, paint);
    buildRoadStructures(geometry, grid, structures);
    yield;
  }

  addMergedSurface(group, surfaces, mats.road);
  yield;
  addMergedSurface(group, parkingSurfaces, parkingMaterial);
  yield;
  const lines = addMergedSurface(group, [paint.toGeometry()], mats.white);
  if (lines) hideBeyond(PAINT_VISIBLE_M, lines);
  yield;
  structures.decks.finish();
  structures.walls.finish();
  yield;
}

function buildLayoutSurface(polygons: PolygonSet, height: number): BufferGeometry {
  return buildPolygonGeometry(polygons, height).deleteAttribute('uv');
}

/** Builds a road's surface. The flat parts are left out if there is a surface layout, which contains them already. */
function buildRoadSurface({ road, edgePositions }: RoadGeometry, layout: SurfaceLayout | undefined): BufferGeometry {
  const allTriangles = createRibbonIndex(edgePositions.length / 6);
  const drawnTriangles = layout
    ? listTrianglesMissingInLayout(edgePositions, allTriangles, road, layout)
    : allTriangles;
  const surface = new BufferGeometry();
  surface.setAttribute('position', new BufferAttribute(edgePositions, 3));
  surface.setIndex(compactIndex(drawnTriangles, edgePositions.length / 3));
  if (drawnTriangles.length > 0) {
    surface.setAttribute('normal', new BufferAttribute(computeSmoothNormals(edgePositions, allTriangles), 3));
  }
  return surface;
}

/**
 * Returns the triangles of a road that `layout` doesn't contain. It contains only flat surfaces: those on the ground
 * and those on the roof of the parking podium.
 */
function listTrianglesMissingInLayout(
  positions: Float32Array,
  triangles: Uint32Array,
  road: RoadSegment,
  layout: SurfaceLayout,
): number[] {
  const parkingRoofY = isParkingRoofRoad(road) && layout.t3_roof ? layout.t3_roof.elevation + ROAD_Y : undefined;
  const missingTriangles: number[] = [];
  for (let i = 0; i < triangles.length; i += 3) {
    const triangle = triangles.subarray(i, i + 3);
    const isLevelAt = (y: number, tolerance: number) =>
      triangle.every((vertex) => Math.abs(positions[vertex * 3 + 1] - y) <= tolerance);
    const isOnParkingRoof = parkingRoofY !== undefined && isLevelAt(parkingRoofY, SAME_HEIGHT_M);
    const isDrawnByLayout = isOnParkingRoof || isLevelAt(ROAD_Y, FLAT_M);
    if (!isDrawnByLayout) missingTriangles.push(...triangle);
  }
  return missingTriangles;
}

/** Merges the parts that have triangles. Returns undefined if none has. */
function addMergedSurface(group: Group, parts: BufferGeometry[], material: Material): Mesh | undefined {
  const drawn = parts.filter(({ index }) => index!.count > 0);
  if (drawn.length === 0) return undefined;
  return addSurface(group, '', drawn.length === 1 ? drawn[0] : mergeAndDispose(drawn), material);
}
