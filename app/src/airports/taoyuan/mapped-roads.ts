/*
 * Turns the mapped roads into a few merged meshes for surfaces, car park drives, paint and
 * structures. Surfaces prepared in the layout come first; each road is then planned as a ribbon,
 * loses the triangles that the prepared surfaces already cover, and is registered for driving.
 * Paint and structures of all roads gather in shared collectors, which become meshes only after
 * the last road. A separate function moves the roads in front of Terminal 2 and has to be applied
 * to the data beforehand.
 */
import { BackSide, type BufferGeometry, DoubleSide, Group, type Material, Mesh } from 'three';
import { type RoadSegment, registerDrivingSurface } from '../../scene/blocks/road-surfaces';
import { buildPolygonGeometry, type PolygonSet, surfaceLayerHeights } from '../../scene/blocks/surface-geometry';
import type { SurfaceLayout } from '../../scene/scene-data';
import { mergeAndRelease, type TaoyuanSite } from './build-operations';
import { createFlatStrips } from './flat-strips';
import { createMergedShapes } from './merged-shapes';
import { paletteMaterial } from './palette';
import { parkingPodiumOf } from './podiums';
import { createRoadGrid } from './road-grid';
import { planRoadCourse } from './road-lines';
import { paintEdgeLines, paintLaneChanges, paintLaneDividers } from './road-paint';
import { buildRoadStructures } from './road-structures';
import { sceneToTerminal, terminalToScene } from './terminal-frames';

const ROAD_Y = surfaceLayerHeights.road;
/** Surfaces no further than this from the usual height are part of the prepared ones. */
const FLAT_M = 0.08;
/**
 * Only an allowance for rounding, far tighter than `FLAT_M`: it asks whether two heights are the
 * same, not whether they are close.
 */
const SAME_HEIGHT_M = 2e-5;
/** The name of their material: the car parks' lamps light them, too. */
export const CAR_PARK_DRIVES = 'Car park drives';

/** In front of Terminal 2: the ramps and the deck at the departures kerb. */
export const t2ForecourtRoadIds: ReadonlySet<string> = new Set(['562650027', '1138236934', '1138236935']);
// The map has the forecourt's roads too far from the terminal; the shift fades out along the ramps. Terminal 2's frame.
const FORECOURT = { shift: 6, unmovedX: -190, fadeLength: 80 };

/** The roads with those in front of Terminal 2 moved to where they run today. */
export function patchT2ForecourtRoads(roads: RoadSegment[]): RoadSegment[] {
  // Other roads are passed on as the same objects, and moved ones are copies, so the input stays
  // as it was. Ids are compared as strings because the set holds strings.
  return roads.map((road) => {
    if (!t2ForecourtRoadIds.has(String(road.id))) return road;
    const points = road.points.map(([sceneX, sceneZ]) => {
      const [x, z] = sceneToTerminal('T2', sceneX, sceneZ);
      // The share grows from 0 to 1 over the fade length: at x = -190 a point stays, at -150 it
      // moves by 3, and from -110 on by the full 6. Without the clamp, points before -190 would
      // move the other way.
      const share = Math.min(1, Math.max(0, (x - FORECOURT.unmovedX) / FORECOURT.fadeLength));
      return terminalToScene('T2', x + FORECOURT.shift * share, z);
    });
    return { ...road, points };
  });
}

/** All roads of the airport, with what makes their levels readable: decks, piers, parapets, walls, portals, paint. */
export function buildTaoyuanRoads({
  data,
  groups,
  mats,
  box,
  batchBox,
}: Pick<TaoyuanSite, 'data' | 'groups' | 'mats' | 'box' | 'batchBox'>): void {
  const group = new Group();
  group.name = 'Mapped roads · ramps and underground crossings';
  groups.roads.add(group);
  const structure = paletteMaterial(0xa7adb0, { roughness: 0.92, side: DoubleSide, shadowSide: BackSide });
  const parkingMaterial = paletteMaterial(0x747a7e, { roughness: 0.9 });
  parkingMaterial.name = CAR_PARK_DRIVES;
  const surfaces: BufferGeometry[] = [];
  const parkingSurfaces: BufferGeometry[] = [];

  // Without a layout there are no prepared surfaces, and the ribbons below are drawn whole.
  const layout = data.surfaceLayout;
  if (layout) {
    const { t3_roof: roof, parkingAisles } = layout;
    const prepared = [preparedSurface(layout.roads, ROAD_Y)];
    // The roof's surface lies as far above its elevation as ordinary roads lie above zero.
    // `dropPreparedTriangles` uses the same sum to recognise it.
    if (roof?.polygons.length) prepared.push(preparedSurface(roof.polygons, roof.elevation + ROAD_Y));
    for (const surface of prepared) registerDrivingSurface(groups.roads, surface);
    surfaces.push(...prepared);
    parkingSurfaces.push(preparedSurface(parkingAisles, ROAD_Y));
  }

  // Made from all roads before the loop, so that the paint and structures of the first road can
  // already take later ones into account.
  const grid = createRoadGrid(data.roads);
  const paint = createFlatStrips();
  // One set of collectors serves all roads. Decks and walls reach the scene only through the
  // `finish` calls at the end.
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
    const course = planRoadCourse(road, ROAD_Y);
    // A course with fewer than two points has no length to draw or drive on.
    if (course.points.length < 2) continue;
    const { surface } = course;
    // Must come before the registration, so that the ribbon is registered with just the triangles
    // that the prepared surfaces lack.
    if (layout) dropPreparedTriangles(surface, road, layout);
    registerDrivingSurface(groups.roads, surface, road);
    // A road that lies wholly within the prepared surfaces has no triangles left and is not drawn,
    // but it still gets its paint and structures below.
    if (surface.index!.count > 0) (road.parkingSurface ? parkingSurfaces : surfaces).push(surface);
    if (road.pavementOnly) continue;
    paintEdgeLines(course, grid, paint);
    paintLaneDividers(course, grid, paint);
    paintLaneChanges(course, grid, paint);
    buildRoadStructures(course, grid, structures);
  }

  addSurface(group, surfaces, mats.road);
  addSurface(group, parkingSurfaces, parkingMaterial);
  addSurface(group, [paint.toGeometry()], mats.white);
  structures.decks.finish();
  structures.walls.finish();
}

function preparedSurface(polygons: PolygonSet, height: number): BufferGeometry {
  // Geometries can be merged only if they have the same attributes, so `uv` has to be handled
  // alike in all parts of one mesh.
  return buildPolygonGeometry(polygons, height).deleteAttribute('uv');
}

/** The prepared surfaces hold a road's flat parts already. */
function dropPreparedTriangles(ribbon: BufferGeometry, road: RoadSegment, layout: SurfaceLayout): void {
  const position = ribbon.getAttribute('position');
  const corners = ribbon.index!.array;
  // Comparisons with NaN are false, so without a roof, or for a road without `circulation`, no
  // triangle counts as lying on it.
  const roofY = road.circulation && layout.t3_roof ? layout.t3_roof.elevation + ROAD_Y : Number.NaN;
  const kept: number[] = [];
  for (let i = 0; i < corners.length; i += 3) {
    const triangle = [corners[i], corners[i + 1], corners[i + 2]];
    // All three corners must be flat. A triangle with corners 0, 0.05 and 0.07 above the usual
    // height is dropped, while one with a corner at 0.5 stays whole, so that ramps join the flat
    // surface without a gap.
    const isFlat = triangle.every((corner) => Math.abs(position.getY(corner) - ROAD_Y) <= FLAT_M);
    const isOnRoof = triangle.every((corner) => Math.abs(position.getY(corner) - roofY) < SAME_HEIGHT_M);
    if (!isFlat && !isOnRoof) kept.push(...triangle);
  }
  // Only the index shrinks. The vertices stay in the buffers, even those that no triangle uses any
  // more.
  ribbon.setIndex(kept);
}

function addSurface(group: Group, parts: BufferGeometry[], material: Material): void {
  // Expects indexed geometries. Empty ones are left out, and if nothing remains, no mesh is added,
  // for example when no road has paint.
  const drawn = parts.filter(({ index }) => index!.count > 0);
  if (drawn.length === 0) return;
  // A single part is used as it is. Several are merged into one geometry, so that each call adds
  // at most one mesh.
  const mesh = new Mesh(drawn.length === 1 ? drawn[0] : mergeAndRelease(drawn), material);
  mesh.receiveShadow = true;
  group.add(mesh);
}
