import type { PolygonSet, Polyline } from '../../../app/src/core/plan';
import type { RoadSegment } from '../../../app/src/scene/blocks/roads/surfaces';
import type { ApronArea, ParkingArea, StandLine, SurfaceLayout } from '../../../app/src/scene/contracts/scene-data';
import { TAOYUAN_CORE } from '../../lib/core-bounds';
import { subtractPolygons, unionPolygons } from '../../lib/offset';
import { intersect, subtract, unite } from '../../lib/plan';
import { readInlandWater, rectangle, uniteLandcover } from '../../surroundings/land-and-water';
import { readLand } from '../../surroundings/land-use';
import { SHOULDER_M } from '../crew-paving';
import type { OccupiedStand } from '../gate-check';
import { findGaps, type Gaps } from '../pavements';
import { outlineCuttings, paveLines, selectRoadsAtGround } from '../surfaces';
import type { TaxiLine } from '../taxi-network';
import { planCoachLaneOpening } from './coach-lane';
import { paveCornersForCoaches } from './coach-turns';
import { rectangle as localRectangle, localToScene } from './structures';

// The aprons of Terminal 3, between its concourses and the taxiways beside them.
const PLANNED_APRONS: Polyline[] = [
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

const PAVED_FORECOURTS: Polyline[] = [
  // The roads through the ground floors of Terminal 2 are paved from wall to wall.
  localToScene('T2', localRectangle(-53, 73, -146.5, -114.5)),
  localToScene('T2', localRectangle(-53, 73, 110.5, 142.5)),
  localToScene('T2', localRectangle(-62, 62, -110.3, -100.9)),
  // The pavements along Terminal 1, out to the roads. They begin under the walls, so that no gap shows.
  localToScene('T1', localRectangle(-87, -79, -104.5, 104.5)),
  localToScene('T1', localRectangle(81, 103, -104.5, 104.5)),
];

const LANDCOVER_TYPES = { forest: 'forest', farmland: 'grass', park: 'park' } as const;

type Ground = {
  grounds: Polyline;
  aprons: readonly ApronArea[];
  taxiways: readonly TaxiLine[];
  roads: readonly RoadSegment[];
  parking: readonly ParkingArea[];
  gates: { stands: readonly StandLine[]; occupiedStands: readonly OccupiedStand[] };
};

/**
 * Returns the gaps between paved areas that the map shows as grass, but are paved in reality. The planned aprons of
 * Terminal 3 count as paved here.
 */
export function findTaoyuanPavementGaps(
  { aprons, taxiways, gates }: Pick<Ground, 'aprons' | 'taxiways' | 'gates'>,
  hangars: PolygonSet,
): Gaps {
  return findGaps({
    hangars,
    aprons: [...aprons.map(({ points }) => [points]), ...PLANNED_APRONS.map((points) => [points])],
    lines: taxiways,
    leadIns: gates.stands,
    occupiedStands: gates.occupiedStands,
  });
}

/** Returns the areas where the ground is open: above lowered roads, and at the coach station of Terminal 1. */
export const outlineTaoyuanCuttings = (roads: readonly RoadSegment[]): PolygonSet =>
  unite([outlineCuttings(roads, TAOYUAN_CORE), planCoachLaneOpening().polygons]);

/** Returns all flat surfaces of Taoyuan's core area. Surfaces of the same kind do not overlap. */
export function layTaoyuanSurfaces({ grounds, aprons, taxiways, roads, parking }: Ground, gaps: Gaps): SurfaceLayout {
  const coachLaneOpening = planCoachLaneOpening();
  const cuttings = outlineTaoyuanCuttings(roads);
  // Separately for each tile. Otherwise `subtract` would merge the tiles again.
  const subtractCoachLane = (tiles: PolygonSet) => tiles.flatMap((tile) => subtract([tile], coachLaneOpening.polygons));
  const core = rectangle(TAOYUAN_CORE);
  const paved = unionPolygons(
    aprons.map(({ points }) => [points]),
    gaps.aprons,
  );
  const streets = selectRoadsAtGround(roads, 'other roads');
  const roadSurface = subtractCoachLane(paveLines(streets, TAOYUAN_CORE));
  const roadsAndCorners = [
    ...roadSurface,
    ...subtractPolygons(
      unionPolygons(
        PAVED_FORECOURTS.map((forecourt) => [forecourt]),
        paveCornersForCoaches(streets),
      ),
      roadSurface,
    ),
  ];
  const clipToGreen = (polygons: PolygonSet) => subtract(intersect(polygons, core), [[grounds]], cuttings);
  return {
    terrain: subtract(core, cuttings),
    aprons: paved,
    plannedAprons: subtractPolygons(
      PLANNED_APRONS.map((points) => [points]),
      paved,
    ),
    // Taxiways include their shoulders. Behind the stands, the shoulders are paved for the ground crews. If the other
    // taxiways had no shoulders, this pavement would end abruptly in the grass.
    taxiways: [
      ...paveLines(
        taxiways.map(({ points, width }) => ({ points, width: width + 2 * SHOULDER_M })),
        TAOYUAN_CORE,
      ),
      ...gaps.taxiways,
    ],
    roads: roadsAndCorners,
    // Aisles and roads at the same height would flicker, so they must not overlap.
    parkingAisles: subtractPolygons(
      subtractCoachLane(paveLines(selectRoadsAtGround(roads, 'parking aisles'), TAOYUAN_CORE)),
      roadsAndCorners,
    ),
    landcover: [
      ...uniteLandcover(readLand('RCTP')).map(({ kind, polygons }) => ({
        type: LANDCOVER_TYPES[kind as keyof typeof LANDCOVER_TYPES],
        polygons: clipToGreen(polygons),
      })),
      { type: 'water', polygons: clipToGreen(readInlandWater(TAOYUAN_CORE)) },
    ],
    parking: Object.fromEntries(
      parking.map(({ id, points }) => [id, subtract([[points]], roadSurface, coachLaneOpening.polygons)]),
    ),
    t1_bus_opening: coachLaneOpening,
  };
}
