import type { RoadSegment } from '../../../app/src/scene/blocks/road-surfaces';
import type {
  ApronArea,
  ParkingArea,
  PlanPoint,
  PolygonSet,
  StandLine,
  SurfaceLayout,
} from '../../../app/src/scene/scene-data';
import { TAOYUAN_CORE } from '../../lib/core-bounds';
import { intersect, nearestOnLine, ringArea, subtract, unite, widenLine } from '../../lib/plan';
import { readInlandWater, rectangle, uniteLandcover } from '../../surroundings/land-and-water';
import { readLand } from '../../surroundings/land-use';
import { excavate, flatRoads, paveLines } from '../surfaces';
import type { TaxiLine } from '../taxi-network';
import { inScene, rectangle as localRectangle } from './structures';

// The aprons of Terminal 3: the ground between its concourses and the taxiways beside them.
const PLANNED_APRONS: PlanPoint[][] = [
  [
    [-1090, -300],
    [-345, -352],
    [-325, -180],
    [-1080, -130],
  ],
  [
    [-1080, 250],
    [-300, 200],
    [-285, 384],
    [-1075, 436],
  ],
];

// The roads that lead through the ground floors of Terminal 2's wings are paved from wall to wall.
const T2_PORTALS = [localRectangle(-53, 53, -146.5, -114.5), localRectangle(-53, 53, 110.5, 142.5)];

const LANDCOVER_TYPES = { forest: 'forest', farmland: 'grass', park: 'park' } as const;

// Between aprons, stands and taxiways the map leaves slivers of grass that are paved in truth.
const LARGEST_SLIVER_M2 = 3000;
const STAND_WIDTH_M = 23;

type Ground = {
  grounds: PlanPoint[];
  aprons: readonly ApronArea[];
  taxiways: readonly TaxiLine[];
  roads: readonly RoadSegment[];
  parking: readonly ParkingArea[];
  stands?: readonly StandLine[];
};

/** Everything flat on Taoyuan's ground as surfaces that do not overlap their like. */
export function layTaoyuanSurfaces({ grounds, aprons, taxiways, roads, parking, stands = [] }: Ground): SurfaceLayout {
  const cuttings = excavate(roads, TAOYUAN_CORE);
  const core = rectangle(TAOYUAN_CORE);
  const taxiSurface = paveLines(taxiways, TAOYUAN_CORE);
  const paved = paveSlivers(unite(aprons.map(({ points }) => [points])), taxiSurface, stands);
  const roadSurface = paveLines(flatRoads(roads, false), TAOYUAN_CORE);
  const green = (polygons: PolygonSet) => subtract(intersect(polygons, core), [[grounds]], cuttings);
  return {
    terrain: subtract(core, cuttings),
    aprons: paved,
    plannedAprons: subtract(
      PLANNED_APRONS.map((points) => [points]),
      paved,
    ),
    taxiways: taxiSurface,
    roads: [...roadSurface, ...T2_PORTALS.flatMap((portal) => subtract([[inScene('T2', portal)]], roadSurface))],
    parkingAisles: paveLines(flatRoads(roads, true), TAOYUAN_CORE),
    landcover: [
      ...uniteLandcover(readLand('RCTP')).map(({ kind, polygons }) => ({
        type: LANDCOVER_TYPES[kind as keyof typeof LANDCOVER_TYPES],
        polygons: green(polygons),
      })),
      { type: 'water', polygons: green(readInlandWater(TAOYUAN_CORE)) },
    ],
    parking: Object.fromEntries(parking.map(({ id, points }) => [id, subtract([[points]], roadSurface)])),
  };
}

function paveSlivers(aprons: PolygonSet, taxiSurface: PolygonSet, stands: readonly StandLine[]): PolygonSet {
  const leadIns = stands.flatMap(({ points }) => widenLine(points, STAND_WIDTH_M));
  const islands = unite([...aprons, ...taxiSurface, ...leadIns]).flatMap(([, ...holes]) => holes);
  const touchesApron = (ring: PlanPoint[]) =>
    ring.some((point) => aprons.some(([outline]) => nearestOnLine(point, [...outline, outline[0]]).distance < 0.5));
  const slivers = islands.filter((ring) => Math.abs(ringArea(ring)) < LARGEST_SLIVER_M2 && touchesApron(ring));
  return unite([...aprons, ...slivers.map((ring) => [ring])]);
}
