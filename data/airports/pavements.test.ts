/*
 * Checks gap filling and hole splitting on small hand-made layouts in metres, by asking whether
 * single probe points lie on the resulting surfaces. The layouts are sized around the limits in
 * `findGaps`, so changing a width or an area limit there can turn a probe's answer around.
 */
import { expect, test } from 'vitest';
import { type PlanPoint, type PolygonSet, type Polyline, pointInPolygon } from '../../app/src/core/plan';
import { findGaps, splitAtHoles } from './pavements';

const box = (x: number, z: number, width: number, depth: number): Polyline => [
  [x, z],
  [x + width, z],
  [x + width, z + depth],
  [x, z + depth],
];
/**
 * A point inside a hole counts as uncovered, so unfilled grass enclosed by paving is not mistaken
 * for pavement.
 */
const covers = (surface: PolygonSet, place: PlanPoint) =>
  surface.some(
    ([outline, ...holes]) => pointInPolygon(outline, ...place) && !holes.some((hole) => pointInPolygon(hole, ...place)),
  );

// An apron, a taxiway beside it, and between them a strip of grass that widens into a meadow.
const apron = box(0, 0, 400, 100);
/**
 * The level part covers z 108 to 128, which leaves 8 m of grass beside the apron, below the 12 m
 * minimum.
 */
const taxiway = {
  width: 20,
  points: [
    [0, 118],
    [150, 118],
    [250, 300],
    [400, 300],
  ] as PlanPoint[],
};

test('paves narrow strips of grass beside an apron and in front of a hangar, but no meadows', () => {
  const hangars = [[box(100, -48, 100, 40)]];
  const { aprons } = findGaps({ aprons: [[apron]], hangars, lines: [taxiway], leadIns: [], occupiedStands: [] });
  expect(covers(aprons, [150, -4])).toBe(true);
  // This point is inside the hangar, whose floor is subtracted from the filled gaps.
  expect(covers(aprons, [150, -20])).toBe(false);
  expect(covers(aprons, [80, 104])).toBe(true);
  expect(covers(aprons, [350, 200])).toBe(false);
  expect(covers(aprons, [80, 50])).toBe(false); // paved already
});

test('paves the lead-in line of a stand and the small island of grass that it cuts off', () => {
  const leadIn = (x: number) => ({
    points: [
      [x, 60],
      [x, 160],
    ] as PlanPoint[],
  });
  const lines = [
    {
      width: 20,
      points: [
        [0, 160],
        [400, 160],
      ] as PlanPoint[],
    },
  ];
  // The strip is 50 m wide, too wide to close. The lead-ins enclose less than 60 × 50 = 3000 m² of
  // it, while the grass at x = 250 stays open to the east.
  const { aprons } = findGaps({ aprons: [[apron]], lines, leadIns: [leadIn(40), leadIn(100)], occupiedStands: [] });
  expect(covers(aprons, [40, 125])).toBe(true);
  expect(covers(aprons, [70, 125])).toBe(true);
  expect(covers(aprons, [250, 125])).toBe(false);
});

test('gives a small island among taxiways their surface', () => {
  // `box` leaves its ring open, so the first point is repeated. At 18 m width, a 12 × 12 = 144 m²
  // island remains, below the limit of 250.
  const ring = [...box(600, 0, 30, 30), [600, 0]] as PlanPoint[];
  const { taxiways, aprons } = findGaps({
    aprons: [],
    lines: [{ width: 18, points: ring }],
    leadIns: [],
    occupiedStands: [],
  });
  expect(covers(taxiways, [615, 15])).toBe(true);
  expect(aprons).toEqual([]);
});

test('splits a polygon with a hole into plain outlines that leave the hole free', () => {
  const outlines = splitAtHoles([[box(0, 0, 100, 100), box(40, 40, 20, 20)]]);
  const inside = (place: PlanPoint) => outlines.some((outline) => pointInPolygon(outline, ...place));
  expect(inside([50, 50])).toBe(false);
  // The cut runs through the hole's centre at x = 50, so the last point lies on the seam between
  // both halves.
  expect([inside([20, 50]), inside([80, 50]), inside([50, 10])]).toEqual([true, true, true]);
});
