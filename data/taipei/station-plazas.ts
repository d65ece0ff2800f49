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

/** The main station's frame: x runs north along its width, z east along its depth. */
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
const CHECKER_M = 8;
const MIN_AREA_M2 = 30;
const NEAR_M = 300;

// The map knows all of these only as buildings.
const COVERED_WALKS = { '197917725': 8, '197917727': 11.5 };
const ROOFS = ['877498850', '838472207', '875067953', '875067955', '270789161', '875067971'];
const UTILITIES = ['270789164', '270789166', '875067954', '875067968', '838479529'];
/** Newer than our map: by eye. */
const FOUNTAIN = { id: '363895138', center: [-100, 48], radiusM: 6.5 };
/** What the plazas build in place of a plain block, beside the utilities that the scene leaves out itself. */
export const PLAZA_ROOF_IDS = [...Object.keys(COVERED_WALKS), ...ROOFS];

const toScene = ([u, v]: PlanPoint) =>
  roundPoint([FRAME.center[0] + u * COS - v * SIN, FRAME.center[1] + u * SIN + v * COS]);
function toFrame([x, z]: PlanPoint): PlanPoint {
  const [dx, dz] = [x - FRAME.center[0], z - FRAME.center[1]];
  return roundPoint([dx * COS + dz * SIN, dz * COS - dx * SIN]);
}

/**
 * The mapped outline is this rectangle to a metre, but any of its sides might give the smallest box round it and so turn
 * the plazas. Here the first side is exact and the others bow by a hand's breadth, which leaves only one frame.
 */
export function stationOutline(): Polyline {
  const [u, v, bow] = [FRAME.width / 2, FRAME.depth / 2, 0.1];
  // biome-ignore format: an outline
  const corners: PlanPoint[] = [[bow - u, v], [u - bow, v], [u, 0], [u - bow, bow - v], [0, -v], [bow - u, bow - v], [-u, 0]];
  return corners.map(toScene);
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
    checker: checkerOn(paving),
    coveredPaths: Object.entries(COVERED_WALKS).map(([id, width]) => {
      const [from, to, minZ, maxZ] = boundsOf(outline(id).points);
      const points = range(0, 9, 1).map(
        (k): PlanPoint => [round2(from + ((to - from) * k) / 8), round2((minZ + maxZ) / 2)],
      );
      return { id, points, width };
    }),
    roofs: ROOFS.map(outline),
    fountain: {
      id: FOUNTAIN.id,
      points: range(0, 2 * Math.PI, Math.PI / 5).map((angle) =>
        roundPoint([
          FOUNTAIN.center[0] + FOUNTAIN.radiusM * Math.cos(angle),
          FOUNTAIN.center[1] + FOUNTAIN.radiusM * Math.sin(angle),
        ]),
      ),
    },
    utilities: UTILITIES.map(outline),
  };
}

function checkerOn(paving: PolygonSet): PolygonSet {
  const cells = (from: number, to: number) => range(Math.floor(from / CHECKER_M), to / CHECKER_M, 1);
  return cells(EXTENT[0], EXTENT[1]).flatMap((column) =>
    cells(EXTENT[2], EXTENT[3])
      .filter((row) => (column + row) % 2 === 0)
      .flatMap((row) => {
        const [x, z] = [column * CHECKER_M, row * CHECKER_M];
        return intersectPolygons(paving, rectangle([x, x + CHECKER_M, z, z + CHECKER_M]));
      }),
  );
}
