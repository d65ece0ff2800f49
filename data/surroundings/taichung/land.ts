import type { LandcoverArea } from '../../../app/src/airports/taichung/surroundings/data';
import {
  distance,
  type PlanPoint,
  type PolygonSet,
  type Polyline,
  pointInPolygon,
  pointInPolygonSet,
  signedArea,
} from '../../../app/src/core/plan';
import { type Address, readCityWaterAreas, readCityWaterLines, readTaichungGolfCourse } from '../../lib/city-map';
import { isWithin, splitLineAtBounds } from '../../lib/core-bounds';
import { uncoveredPieces } from '../../lib/lines';
import { intersectPolygons, offsetPolygons, subtractPolygons, unionPolygons } from '../../lib/offset';
import { ringsOf } from '../../lib/packing';
import { simplifyLine } from '../../lib/plan';
import { rectangle, STREAM_WIDTHS } from '../land-and-water';
import type { LandPatch } from '../land-use';
import { CORE_BOUNDS, NEAR_BOUNDS, STEP_M } from './extent';
import { simplifySurface } from './ground';
import { cutAlongTerrainTriangles } from './lattice';

const AIRFIELD_CENTRE: PlanPoint = [0, 1000];
const USES = {
  forest: ['wood'],
  urban: ['industrial', 'commercial', 'retail', 'railway', 'hospital'],
  farmland: ['farmland', 'sand'],
};
/**
 * Minimum area and precision of the patches of land use. The terrain has one colour for each node of its grids, so
 * finer detail would not be visible.
 */
const PATCH = { near: { minAreaM2: 3000, toleranceM: 10 }, far: { minAreaM2: 200_000, toleranceM: 100 } };
/** Minimum number of house numbers around a grid node that is coloured as a town. */
const TOWN_ADDRESSES = { near: 9, far: 400 };
const TREES_FROM_FAIRWAY_M = 6;
/**
 * Width of the grass around the core area. The core area itself is all grass. Fields directly beside it would make its
 * border visible as a straight line.
 */
const GRASS_ROUND_CORE_M = STEP_M.near / 2;
const MIN_POND_M2 = 500;
/**
 * Beyond the fine terrain grid, only water areas of at least `minAreaM2` are drawn, simplified to `toleranceM`. Without
 * them, wide rivers would visibly end at the grid's border.
 */
const FAR_WATER = { minAreaM2: 200_000, toleranceM: 10 };
const STREAM_SAMPLE_M = 20;

/**
 * Returns woods, towns and fields. The woods nearest to the airfield come first, because the scene fills them with
 * trees in this order until it reaches its maximum number of trees.
 */
export function buildLandcover(
  patches: readonly LandPatch[],
  addresses: readonly Address[],
  grounds: Polyline,
): LandcoverArea[] {
  const surfaceOf = (uses: string[]) =>
    patches.flatMap(({ use, rings, area }) => {
      const { minAreaM2, toleranceM } = rings[0].some((point) => isWithin(point, NEAR_BOUNDS)) ? PATCH.near : PATCH.far;
      return uses.includes(use) && area >= minAreaM2 ? simplifySurface([rings], toleranceM) : [];
    });
  const distanceToAirfield = ([outline]: readonly Polyline[]) =>
    Math.min(...outline.map((point) => distance(point, AIRFIELD_CENTRE)));
  const woods = simplifySurface(unionPolygons(surfaceOf(USES.forest), outlineGolfWoods()), 1).toSorted(
    (one, other) => distanceToAirfield(one) - distanceToAirfield(other),
  );
  const points = addresses.map(({ point }) => point).filter((point) => !pointInPolygon(grounds, ...point));
  const towns = [
    ...findTowns(
      points.filter((point) => isWithin(point, NEAR_BOUNDS)),
      STEP_M.near,
      TOWN_ADDRESSES.near,
    ),
    ...findTowns(
      points.filter((point) => !isWithin(point, NEAR_BOUNDS)),
      STEP_M.far,
      TOWN_ADDRESSES.far,
    ),
  ];
  const lawn = offsetPolygons(rectangle(CORE_BOUNDS), GRASS_ROUND_CORE_M);
  return [
    { kind: 'forest', polygons: woods },
    { kind: 'urban', polygons: subtractPolygons([...towns, ...surfaceOf(USES.urban)], lawn) },
    { kind: 'farmland', polygons: subtractPolygons(surfaceOf(USES.farmland), lawn) },
  ];
}

/** Returns the woods between the fairways. */
function outlineGolfWoods(): PolygonSet {
  const areas = readTaichungGolfCourse();
  const wholeCourse = areas.filter(({ kind }) => kind === 'course').map(ringsOf);
  const playedAreas = areas.filter(({ kind }) => kind !== 'course').map(ringsOf);
  return subtractPolygons(wholeCourse, offsetPolygons(unionPolygons(playedAreas), TREES_FROM_FAIRWAY_M));
}

/**
 * Returns a square around each grid node with at least `minAddresses` addresses. Adjacent squares in a row form one
 * rectangle.
 */
function findTowns(addresses: Polyline, step: number, minAddresses: number): PolygonSet {
  const rows = new Map<number, Map<number, number>>(); // number of addresses by row and column of the grid
  for (const [x, z] of addresses) {
    const column = Math.round(x / step);
    const row = Math.round(z / step);
    const addressCounts = rows.get(row) ?? new Map<number, number>();
    addressCounts.set(column, (addressCounts.get(column) ?? 0) + 1);
    rows.set(row, addressCounts);
  }
  return [...rows].flatMap(([row, addressCounts]) => {
    const isTown = (column: number) => (addressCounts.get(column) ?? 0) >= minAddresses;
    return [...addressCounts.keys()]
      .filter((column) => isTown(column) && !isTown(column - 1))
      .flatMap((first) => {
        let last = first;
        while (isTown(last + 1)) last++;
        return rectangle([(first - 0.5) * step, (last + 0.5) * step, (row - 0.5) * step, (row + 0.5) * step]);
      });
  });
}

/**
 * Returns rivers, ponds and streams outside the airfield. Streams are also left out below the pavement in front of it,
 * where they run in pipes.
 */
export function buildWaters(grounds: Polyline, paved: PolygonSet) {
  const areas = readCityWaterAreas('RCMQ')
    .filter(({ kind, points }) => ['lake', 'river'].includes(kind) && Math.abs(signedArea(points)) >= MIN_POND_M2)
    .map(ringsOf);
  const nearWater = subtractPolygons(
    intersectPolygons(unionPolygons(simplifySurface(areas, 3)), rectangle(NEAR_BOUNDS)),
    [[grounds]],
  );
  const streams = readCityWaterLines('RCMQ').flatMap(({ kind, level, points }) => {
    const width = STREAM_WIDTHS[kind];
    if (!width || level === 'tunnel' || points.some((point) => pointInPolygon(grounds, ...point))) return [];
    return splitLineAtBounds(simplifyLine(points, 3), NEAR_BOUNDS)
      .inside.flatMap((line) => uncoveredPieces(line, (point) => pointInPolygonSet(paved, ...point)))
      .map((line) => ({ points: subdivideLine(line), width }));
  });
  const largeAreas = areas.filter(([outline]) => Math.abs(signedArea(outline)) >= FAR_WATER.minAreaM2);
  const farWater = subtractPolygons(
    unionPolygons(simplifySurface(largeAreas, FAR_WATER.toleranceM)),
    rectangle(NEAR_BOUNDS),
  );
  return { nearWater, inland_water: cutAlongTerrainTriangles([...nearWater, ...farWater]), streams };
}

/** Adds points every 20 m, because a stream follows the terrain only at its points. */
function subdivideLine(line: Polyline): Polyline {
  return line.flatMap((to, index) => {
    const from = line[index - 1] ?? to;
    const pieces = Math.ceil(distance(from, to) / STREAM_SAMPLE_M) || 1;
    const interpolate = (axis: number, piece: number) =>
      Math.round((from[axis] + ((to[axis] - from[axis]) * piece) / pieces) * 2) / 2;
    return Array.from({ length: pieces }, (_, i): PlanPoint => [interpolate(0, i + 1), interpolate(1, i + 1)]);
  });
}
