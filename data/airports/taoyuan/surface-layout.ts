import type { PolygonSet, Polyline } from '../../../app/src/core/plan';
import type { RoadSegment } from '../../../app/src/scene/blocks/roads/surfaces';
import type { ApronArea, ParkingArea, StandLine, SurfaceLayout } from '../../../app/src/scene/contracts/scene-data';
import { TAOYUAN_CORE } from '../../lib/core-bounds';
import { subtractPolygons, unionPolygons } from '../../lib/offset';
import { intersect, subtract, unite } from '../../lib/plan';
import { readInlandWater, rectangle, uniteLandcover } from '../../surroundings/land-and-water';
import { readLand } from '../../surroundings/land-use';
import { SHOULDER_M } from '../crew-paving';
import type { ParkedGate } from '../gate-check';
import { findGaps, type Gaps } from '../pavements';
import { excavate, flatRoads, paveLines } from '../surfaces';
import type { TaxiLine } from '../taxi-network';
import { coachLaneOpening } from './coach-lane';
import { paveCorners } from './coach-turns';
import { inScene, rectangle as localRectangle } from './structures';

// The aprons of Terminal 3: the ground between its concourses and the taxiways beside them.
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
  // The roads that lead through the ground floors of Terminal 2 are paved from wall to wall.
  inScene('T2', localRectangle(-53, 73, -146.5, -114.5)),
  inScene('T2', localRectangle(-53, 73, 110.5, 142.5)),
  inScene('T2', localRectangle(-62, 62, -110.3, -100.9)),
  // Terminal 1's kerbs: from below its walls to the roads before them.
  inScene('T1', localRectangle(-87, -79, -104.5, 104.5)),
  inScene('T1', localRectangle(81, 103, -104.5, 104.5)),
];

const LANDCOVER_TYPES = { forest: 'forest', farmland: 'grass', park: 'park' } as const;

type Ground = {
  grounds: Polyline;
  aprons: readonly ApronArea[];
  taxiways: readonly TaxiLine[];
  roads: readonly RoadSegment[];
  parking: readonly ParkingArea[];
  gates: { stands: readonly StandLine[]; parked: readonly ParkedGate[] };
};

/** What the map leaves green between the aprons, those of Terminal 3 included, and the taxiways. */
export function taoyuanGaps(
  { aprons, taxiways, gates }: Pick<Ground, 'aprons' | 'taxiways' | 'gates'>,
  hangars: PolygonSet,
): Gaps {
  return findGaps({
    hangars,
    aprons: [...aprons.map(({ points }) => [points]), ...PLANNED_APRONS.map((points) => [points])],
    lines: taxiways,
    leadIns: gates.stands,
    parked: gates.parked,
  });
}

/** Where the ground is open: for sunken roads, and for the coach station of Terminal 1. */
export const taoyuanCuttings = (roads: readonly RoadSegment[]): PolygonSet =>
  unite([excavate(roads, TAOYUAN_CORE), coachLaneOpening().polygons]);

/** Everything flat on Taoyuan's ground as surfaces that do not overlap their like. */
export function layTaoyuanSurfaces({ grounds, aprons, taxiways, roads, parking }: Ground, gaps: Gaps): SurfaceLayout {
  const opening = coachLaneOpening();
  const cuttings = taoyuanCuttings(roads);
  // One by one: the tiles of a surface must not grow together.
  const besidePit = (tiles: PolygonSet) => tiles.flatMap((tile) => subtract([tile], opening.polygons));
  const core = rectangle(TAOYUAN_CORE);
  const paved = unionPolygons(
    aprons.map(({ points }) => [points]),
    gaps.aprons,
  );
  const streets = flatRoads(roads, false);
  const roadSurface = besidePit(paveLines(streets, TAOYUAN_CORE));
  const roadsAndCorners = [
    ...roadSurface,
    ...subtractPolygons(
      unionPolygons(
        PAVED_FORECOURTS.map((forecourt) => [forecourt]),
        paveCorners(streets),
      ),
      roadSurface,
    ),
  ];
  const green = (polygons: PolygonSet) => subtract(intersect(polygons, core), [[grounds]], cuttings);
  return {
    terrain: subtract(core, cuttings),
    aprons: paved,
    plannedAprons: subtractPolygons(
      PLANNED_APRONS.map((points) => [points]),
      paved,
    ),
    // With their shoulders: those that crews need behind the stands would else end as pale strips in the field.
    taxiways: [
      ...paveLines(
        taxiways.map(({ points, width }) => ({ points, width: width + 2 * SHOULDER_M })),
        TAOYUAN_CORE,
      ),
      ...gaps.taxiways,
    ],
    roads: roadsAndCorners,
    // Where both lay at one height, asphalt and paving flickered.
    parkingAisles: subtractPolygons(besidePit(paveLines(flatRoads(roads, true), TAOYUAN_CORE)), roadsAndCorners),
    landcover: [
      ...uniteLandcover(readLand('RCTP')).map(({ kind, polygons }) => ({
        type: LANDCOVER_TYPES[kind as keyof typeof LANDCOVER_TYPES],
        polygons: green(polygons),
      })),
      { type: 'water', polygons: green(readInlandWater(TAOYUAN_CORE)) },
    ],
    parking: Object.fromEntries(
      parking.map(({ id, points }) => [id, subtract([[points]], roadSurface, opening.polygons)]),
    ),
    t1_bus_opening: opening,
  };
}
