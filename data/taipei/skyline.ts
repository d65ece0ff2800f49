import type { ShinkongSlabs } from '../../app/src/airports/songshan/city/tables';
import { fitFootprintFrame, pointToWorld } from '../../app/src/airports/songshan/landmarks/kit';
import type { CityLandmarkRecord } from '../../app/src/airports/songshan/scene-data';
import { fitMinAreaRectangle } from '../../app/src/airports/songshan/skyline/min-area-rectangle';
import { boundsCentre, boundsOf, centroid, type PlanPoint, type Polyline, scaleAbout } from '../../app/src/core/plan';
import { unionPolygons } from '../lib/offset';
import { roundPoint } from '../lib/plan';
import { clipToBox, insetRing, largestOutline, osmNumbersOf, outlinesOf, startRingAt, tidyRing } from './outlines';
import { mainStationOutline } from './station-plazas';

// The parts of Taipei 101 above its eight tiers. Each has its bottom, its top, and its width as a share of the tower's.
// The last one is the pinnacle.
const CROWN_101 = [
  [386, 390.6, 0.86],
  [390.6, 439, 0.6],
  [439, 448, 0.36],
  [448, 492, 0.16],
  [492, 508, 0.06],
] as const;

/** Area of the mall's glass roofs. It stops short of the main block, whose roof has a glazed part of its own. */
const ATRIUM_101: [number, number, number, number] = [1150, 1208, 3920, 4000];
const NOTCH_M = 2.8;
const SLANT_M = 1; // one end of each wall of the Grand Hotel is set back by this much, except for the southern wall

/**
 * Returns the outline of Taipei 101: a square with two notches at each corner, which the map lacks. The first point is
 * the tip of a corner, because the corner lights expect that.
 */
function createNotchedSquare(mapped: Polyline): Polyline {
  const frame = fitMinAreaRectangle(mapped);
  const halfWidth = Math.min(frame.width, frame.depth) / 2;
  const cornerSteps = [
    [0, 2],
    [1, 2],
    [1, 1],
    [2, 1],
    [2, 0],
  ].map(([x, z]): PlanPoint => [halfWidth - x * NOTCH_M, halfWidth - z * NOTCH_M]);
  const ring = [0, 1, 2, 3].flatMap((quarterTurns) => {
    const turnedFrame = { ...frame, angle: frame.angle + (quarterTurns * Math.PI) / 2 };
    return cornerSteps.map((point) => roundPoint(pointToWorld(turnedFrame, point)));
  });
  const tipIndex = 2; // each corner has five points, and the third one is its tip
  return startRingAt(ring, tipIndex);
}

/**
 * Returns the outline of the Grand Hotel. The app's model fits the smallest possible rectangle around the outline,
 * parallel to one of its walls, and builds the porch on that side. All walls but the southern one are slightly slanted,
 * so that the rectangle is always parallel to the southern one.
 */
export function grandHotelOutline(): Polyline {
  const ring = tidyRing(outlinesOf('grand-hotel')[0].points);
  const frame = fitFootprintFrame(ring, [0, -1]);
  const [halfWidth, halfDepth] = [frame.width / 2, frame.depth / 2];
  const outlineWithSlantedWalls: PlanPoint[] = [
    [-halfWidth, -halfDepth],
    [halfWidth, -halfDepth],
    [halfWidth - SLANT_M, halfDepth - SLANT_M],
    [-halfWidth + SLANT_M, halfDepth],
  ];
  return outlineWithSlantedWalls.map((point) => roundPoint([...pointToWorld(frame, point)]));
}

/** The tall buildings that the skyline draws individually. */
export function taipeiSkylineRecords(): CityLandmarkRecord[] {
  const [mappedTower, mall, wing] = outlinesOf('taipei-101').map(({ points }) => points);
  const tower = createNotchedSquare(mappedTower);
  // The heights of the mall and its glass roofs are estimates.
  const atrium = clipToBox(wing, ATRIUM_101);
  const podium = [
    { points: tidyRing(mall), base: 0, top: 30 },
    { points: tidyRing(wing), base: 0, top: 25 },
    { points: insetRing(atrium, 4), base: 25, top: 33 },
    { points: insetRing(atrium, 9), base: 33, top: 42 },
  ];
  const centre = boundsCentre(tower);
  const crown = CROWN_101.map(([base, top, share]) => ({
    points: scaleAbout(tower, centre, share).map(roundPoint),
    base,
    top,
  }));
  const [shinkong] = outlinesOf('shinkong');
  return [
    createLandmarkRecord('taipei-101', 'bamboo_tower', '台北101', {
      height: 508,
      tower_points: tower,
      parts: [...podium, ...crown],
    }),
    createLandmarkRecord('shinkong', 'stepped_tower', '新光人壽保險摩天大樓', {
      height: 244.2,
      parts: [{ points: shinkong.points, base: 0, top: 237.67, holes: [] }],
    }),
    createLandmarkRecord('taipei-station', 'station', '臺北車站', { points: mainStationOutline() }),
    // The twin towers are being built above the station of the Airport MRT. These are their planned heights.
    createLandmarkRecord('twins-c1', 'planned_tower', '台北雙星C1', { id: 'TWINS-C1', height: 280 }),
    createLandmarkRecord('twins-d1', 'planned_tower', '台北雙星D1', { id: 'TWINS-D1', height: 369 }),
  ];
}

function createLandmarkRecord(
  site: string,
  kind: string,
  name: string,
  fields: Partial<CityLandmarkRecord>,
): CityLandmarkRecord {
  const outlines = outlinesOf(site);
  const [{ points }] = outlines;
  const osmNumbers = osmNumbersOf(outlines);
  return {
    id: osmNumbers[0],
    kind,
    name,
    center: roundPoint(centroid(points)),
    points,
    source_ids: osmNumbers,
    ...fields,
  };
}

// biome-ignore format: a table
const SHINKONG_TIERS: readonly (readonly [top: number, width: number, depth: number])[] = [
  [6.8, 40.8, 85.6], [10.2, 40.6, 85.2], [19.68, 40.4, 84.8], [46.56, 40, 84], [63.2, 38, 76], [78.56, 36, 68],
  [86.24, 34.2, 60.2], [187.36, 34.2, 46.6], [195.68, 32, 42], [203.36, 29.4, 36], [211.04, 26.4, 29.6],
  [214.88, 23.4, 23.6], [237.67, 14.2, 14.2]
];
const SHAFT_DEPTH_M = 46.6;

/**
 * The tiers of the Shin Kong tower, from the ground up. The map has only the outline of the whole building, and the
 * shaft stands at its northern end. So the shaft's shape is this end with its stepped corners, and the same mirrored.
 */
export function shinkongSlabTable(): ShinkongSlabs {
  const outlines = outlinesOf('shinkong');
  const [{ points: mapped }] = outlines;
  const [minX, maxX, north] = boundsOf(mapped);
  const centre: PlanPoint = [(minX + maxX) / 2, north + SHAFT_DEPTH_M / 2];
  const northernHalf = clipToBox(mapped, [minX, maxX, north, centre[1] + 0.5]);
  const shaft = largestOutline(
    unionPolygons([[northernHalf]], [[northernHalf.map(([x, z]) => [x, 2 * centre[1] - z])]]),
  );
  const parts = SHINKONG_TIERS.map(([top, width, depth], index) => {
    const isShaft = depth <= SHAFT_DEPTH_M;
    const shape = isShaft ? shaft : clipToBox(mapped, [minX, maxX, north, north + depth]);
    // Scales the shape to the tier's size.
    const [shapeMinX, shapeMaxX, shapeMinZ, shapeMaxZ] = boundsOf(shape);
    const tierMinX = centre[0] - width / 2;
    const tierMinZ = isShaft ? centre[1] - depth / 2 : north;
    const points = shape.map(
      ([x, z]): PlanPoint => [
        tierMinX + ((x - shapeMinX) * width) / (shapeMaxX - shapeMinX),
        tierMinZ + ((z - shapeMinZ) * depth) / (shapeMaxZ - shapeMinZ),
      ],
    );
    return { base: SHINKONG_TIERS[index - 1]?.[0] ?? 0, top, points: tidyRing(points, 0.02), holes: [] };
  });
  const note = 'Unioned saved OSM parts per vertical slab; no overlapping exterior surfaces';
  return { source_id: osmNumbersOf(outlines)[0], note, parts };
}
