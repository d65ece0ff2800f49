import type { ShinkongSlabs } from '../../app/src/airports/songshan/city/tables';
import { fitFootprintFrame, pointToWorld } from '../../app/src/airports/songshan/landmarks/kit';
import type { CityLandmarkRecord } from '../../app/src/airports/songshan/scene-data';
import { fitMinAreaRectangle } from '../../app/src/airports/songshan/skyline/min-area-rectangle';
import { boundsCentre, boundsOf, centroid, type PlanPoint, type Polyline, scaleAbout } from '../../app/src/core/plan';
import { unionPolygons } from '../lib/offset';
import { roundPoint } from '../lib/plan';
import { largestOutline, numbersOf, outlinesOf, partInside, setBack, tidyRing } from './outlines';
import { stationOutline } from './station-plazas';

// The steps above the eight tiers of Taipei 101, as shares of its outline; the last is the pinnacle.
const CROWN_101 = [
  [386, 390.6, 0.86],
  [390.6, 439, 0.6],
  [439, 448, 0.36],
  [448, 492, 0.16],
  [492, 508, 0.06],
] as const;

/** The glass roofs rise west of the main block's roof glass, which they would bury. */
const ATRIUM_101: [number, number, number, number] = [1150, 1208, 3920, 4000];
const NOTCH_M = 2.8;

/** The map has a plain square; the tower's corners have two notches each. It starts at a tooth, as the lit corners do. */
function notchedOutline(mapped: Polyline): Polyline {
  const frame = fitMinAreaRectangle(mapped);
  const half = Math.min(frame.width, frame.depth) / 2;
  const corner = [
    [0, 2],
    [1, 2],
    [1, 1],
    [2, 1],
    [2, 0],
  ].map(([x, z]): PlanPoint => [half - x * NOTCH_M, half - z * NOTCH_M]);
  const ring = [0, 1, 2, 3].flatMap((quarter) =>
    corner.map((point) =>
      roundPoint([...pointToWorld({ ...frame, angle: frame.angle + (quarter * Math.PI) / 2 }, point)]),
    ),
  );
  return [...ring.slice(2), ...ring.slice(0, 2)];
}

/** The hotel's porch lies on the edge that gives the smallest rectangle: it must look south, down the hill. */
export function grandHotelOutline(): Polyline {
  const ring = setBack(outlinesOf('grand-hotel')[0].points, 0);
  const frame = fitFootprintFrame(ring, [0, -1]);
  // A wedge, so that no other edge gives as small a rectangle as the southern one, which runs from east to west.
  const [x, z] = [frame.width / 2, frame.depth / 2];
  const wedge: PlanPoint[] = [
    [-x, -z],
    [x, -z],
    [x - 1, z - 1],
    [1 - x, z],
  ];
  return wedge.map((point) => roundPoint([...pointToWorld(frame, point)]));
}

/** The high buildings of the city that are drawn one by one. */
export function taipeiSkylineRecords(): CityLandmarkRecord[] {
  const [mappedTower, mall, wing] = outlinesOf('taipei-101').map(({ points }) => points);
  const tower = notchedOutline(mappedTower);
  // The heights of the mall and the steps of its glass roofs are by eye.
  const atrium = partInside(wing, ATRIUM_101);
  const podium = [
    { points: setBack(mall, 0), base: 0, top: 30 },
    { points: setBack(wing, 0), base: 0, top: 25 },
    { points: setBack(atrium, 4), base: 25, top: 33 },
    { points: setBack(atrium, 9), base: 33, top: 42 },
  ];
  const middle = boundsCentre(tower);
  const crown = CROWN_101.map(([base, top, share]) => ({
    points: scaleAbout(tower, middle, share).map(roundPoint),
    base,
    top,
  }));
  const [shinkong] = outlinesOf('shinkong');
  return [
    record('taipei-101', 'bamboo_tower', '台北101', { height: 508, tower_points: tower, parts: [...podium, ...crown] }),
    record('shinkong', 'stepped_tower', '新光人壽保險摩天大樓', {
      height: 244.2,
      parts: [{ points: shinkong.points, base: 0, top: 237.67, holes: [] }],
    }),
    record('taipei-station', 'station', '臺北車站', { points: stationOutline() }),
    // The twins are being built over the halls of the airport line; their heights are the planned ones.
    record('twins-c1', 'planned_tower', '台北雙星C1', { id: 'TWINS-C1', height: 280 }),
    record('twins-d1', 'planned_tower', '台北雙星D1', { id: 'TWINS-D1', height: 369 }),
  ];
}

function record(site: string, kind: string, name: string, more: Partial<CityLandmarkRecord>): CityLandmarkRecord {
  const outlines = outlinesOf(site);
  const [{ points }] = outlines;
  const numbers = numbersOf(outlines);
  return { id: numbers[0], kind, name, center: roundPoint(centroid(points)), points, source_ids: numbers, ...more };
}

// biome-ignore format: a table
const SLABS: readonly (readonly [top: number, width: number, depth: number])[] = [
  [6.8, 40.8, 85.6], [10.2, 40.6, 85.2], [19.68, 40.4, 84.8], [46.56, 40, 84], [63.2, 38, 76], [78.56, 36, 68],
  [86.24, 34.2, 60.2], [187.36, 34.2, 46.6], [195.68, 32, 42], [203.36, 29.4, 36], [211.04, 26.4, 29.6],
  [214.88, 23.4, 23.6], [237.67, 14.2, 14.2],
];
const SHAFT_DEPTH_M = 46.6;

/** The shaft stands on the northern end of the mapped outline, whose stepped corners it has on all sides. */
export function shinkongSlabTable(): ShinkongSlabs {
  const outlines = outlinesOf('shinkong');
  const [{ points: mapped }] = outlines;
  const [minX, maxX, north] = boundsOf(mapped);
  const middle: PlanPoint = [(minX + maxX) / 2, north + SHAFT_DEPTH_M / 2];
  const half = partInside(mapped, [minX, maxX, north, middle[1] + 0.5]);
  const shaft = largestOutline(unionPolygons([[half]], [[half.map(([x, z]) => [x, 2 * middle[1] - z])]]));
  const parts = SLABS.map(([top, width, depth], index) => {
    const isShaft = depth <= SHAFT_DEPTH_M;
    const shape = isShaft ? shaft : partInside(mapped, [minX, maxX, north, north + depth]);
    const [left, right, front, back] = boundsOf(shape);
    const from: PlanPoint = [middle[0] - width / 2, isShaft ? middle[1] - depth / 2 : north];
    const points = shape.map(
      ([x, z]): PlanPoint => [
        from[0] + ((x - left) * width) / (right - left),
        from[1] + ((z - front) * depth) / (back - front),
      ],
    );
    return { base: SLABS[index - 1]?.[0] ?? 0, top, points: tidyRing(points, 0.02), holes: [] };
  });
  const note = 'Unioned saved OSM parts per vertical slab; no overlapping exterior surfaces';
  return { source_id: numbersOf(outlines)[0], note, parts };
}
