import type { StationPlazas } from '../../app/src/airports/songshan/city/tables';
import {
  boundsOf,
  distance,
  type PlanBounds,
  type PlanPoint,
  type PolygonSet,
  type Polyline,
  range,
  signedArea,
} from '../../app/src/core/plan';
import { MAP_STATE } from '../airports/sources';
import { readCityBuildings, readCityLand, readCityRoads } from '../lib/city-map';
import { bufferLines, intersectPolygons, subtractPolygons, unionPolygons } from '../lib/offset';
import { round2, roundPoint } from '../lib/plan';
import { rectangle } from '../surroundings/land-and-water';
import { tidyRing } from './outlines';
import { streetWidth } from './street-widths';

/** The main station's rectangle. Its x axis runs north along the width, its z axis east along the depth. */
const FRAME = {
  area: 20151.03,
  width: 127.99,
  depth: 157.44,
  angle: -1.3843,
  center: [-3568.09, 2449.83] as PlanPoint,
};
const [COS, SIN] = [Math.cos(FRAME.angle), Math.sin(FRAME.angle)];
const EXTENT: PlanBounds = [-140, 85.15, -94, 127.12];
const SOUTHERN_PAVING: PlanBounds = [-140, -FRAME.width / 2, -94, 82];
const ROAD_CLEARANCE_M = 0.3;
const CHECKER_SIZE_M = 8;
const MIN_AREA_M2 = 30;
const NEAR_M = 300;

// Ids of structures around the station that the map shows only as buildings. The numbers are the widths of the covered
// walks, in metres.
const COVERED_WALKS = { '197917725': 8, '197917727': 11.5 };
const ROOF_IDS = ['877498850', '838472207', '875067953', '875067955', '270789161', '875067971'];
const UTILITY_IDS = ['270789164', '270789166', '875067954', '875067968', '838479529'];
/** Estimated, because it is newer than our copy of the map. */
const FOUNTAIN = { id: '363895138', center: [-100, 48], radiusM: 6.5 };
/**
 * Mapped buildings that are left out of the city's data, because the plazas have their own models of them. Those in
 * `UTILITY_IDS` stay in the data, because the scene removes them itself.
 */
export const PLAZA_ROOF_IDS = [...Object.keys(COVERED_WALKS), ...ROOF_IDS];

const toScene = ([u, v]: PlanPoint) =>
  roundPoint([FRAME.center[0] + u * COS - v * SIN, FRAME.center[1] + u * SIN + v * COS]);
function toFrame([x, z]: PlanPoint): PlanPoint {
  const [dx, dz] = [x - FRAME.center[0], z - FRAME.center[1]];
  return roundPoint([dx * COS + dz * SIN, dz * COS - dx * SIN]);
}

/**
 * Returns the outline of the main station. The scene fits the smallest possible rectangle around the outline, parallel
 * to one of its sides, and aligns the plazas with it. In an exact rectangle, this could be any side. So all sides but
 * the first bulge by 0.1 m, and the scene always chooses the first.
 */
export function mainStationOutline(): Polyline {
  const halfWidth = FRAME.width / 2;
  const halfDepth = FRAME.depth / 2;
  // the corners are set back by this much, so that the middle of each side but the first protrudes
  const cornerInset = 0.1;
  // biome-ignore format: an outline
  const outline: PlanPoint[] = [[cornerInset - halfWidth, halfDepth], [halfWidth - cornerInset, halfDepth], [halfWidth, 0], [halfWidth - cornerInset, cornerInset - halfDepth], [0, -halfDepth], [cornerInset - halfWidth, cornerInset - halfDepth], [-halfWidth, 0]];
  return outline.map(toScene);
}

export function stationPlazaTable(): StationPlazas {
  const isNear = ({ points }: { points: Polyline }) => points.some((point) => distance(point, FRAME.center) < NEAR_M);
  const buildings = readCityBuildings('RCSS').filter(isNear);
  const outline = (id: string) => {
    const mapped = buildings.find((building) => building.id === `w${id}`);
    if (!mapped) throw new Error(`The record of Taipei's buildings has lost way ${id} at the main station`);
    return { id, points: tidyRing(mapped.points.map(toFrame)) };
  };
  const squares = readCityLand('RCSS').filter((land) => land.use === 'square' && isNear(land));
  const streets = readCityRoads('RCSS')
    .filter((road) => !road.level && road.kind !== 'service' && isNear(road))
    .map((road) => ({ points: road.points.map(toFrame), width: streetWidth(road) + 2 * ROAD_CLEARANCE_M }));
  const paved = unionPolygons(
    squares.map(({ points }) => [points.map(toFrame)]),
    rectangle(SOUTHERN_PAVING),
  );
  const hall = rectangle([-FRAME.width / 2, FRAME.width / 2, -FRAME.depth / 2, FRAME.depth / 2]);
  const paving = subtractPolygons(intersectPolygons(paved, rectangle(EXTENT)), hall, bufferLines(streets))
    .filter(([ring]) => Math.abs(signedArea(ring)) > MIN_AREA_M2)
    .map(([ring]) => [tidyRing(ring)]);

  return {
    source: `© OpenStreetMap contributors · ODbL 1.0; ${MAP_STATE}`,
    frame: FRAME,
    estimated: ['southern paving boundary', 'tree/seat/lamp placements and canopy cross sections', 'fountain'],
    roadClearance: ROAD_CLEARANCE_M,
    paving,
    checker: cutCheckerboard(paving),
    coveredPaths: Object.entries(COVERED_WALKS).map(([id, width]) => {
      const [from, to, minZ, maxZ] = boundsOf(outline(id).points);
      const points = range(0, 9, 1).map(
        (k): PlanPoint => [round2(from + ((to - from) * k) / 8), round2((minZ + maxZ) / 2)],
      );
      return { id, points, width };
    }),
    roofs: ROOF_IDS.map(outline),
    fountain: {
      id: FOUNTAIN.id,
      points: range(0, 2 * Math.PI, Math.PI / 5).map((angle) =>
        roundPoint([
          FOUNTAIN.center[0] + FOUNTAIN.radiusM * Math.cos(angle),
          FOUNTAIN.center[1] + FOUNTAIN.radiusM * Math.sin(angle),
        ]),
      ),
    },
    utilities: UTILITY_IDS.map(outline),
  };
}

/** Returns every second square of a checkerboard on the paving. */
function cutCheckerboard(paving: PolygonSet): PolygonSet {
  const [minX, maxX, minZ, maxZ] = EXTENT;
  const indicesBetween = (from: number, to: number) => range(Math.floor(from / CHECKER_SIZE_M), to / CHECKER_SIZE_M, 1);
  return indicesBetween(minX, maxX).flatMap((column) =>
    indicesBetween(minZ, maxZ)
      .filter((row) => (column + row) % 2 === 0)
      .flatMap((row) => {
        const [x, z] = [column * CHECKER_SIZE_M, row * CHECKER_SIZE_M];
        return intersectPolygons(paving, rectangle([x, x + CHECKER_SIZE_M, z, z + CHECKER_SIZE_M]));
      }),
  );
}
