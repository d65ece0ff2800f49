/*
 * Computes the paint of a runway as straight strokes, then turns the strokes into ribbons and
 * merges them into one mesh. `planRunwayPaintStrokes` does the first step without creating any
 * geometry: it validates the runway, finds its two thresholds, and paints the edges and the centre
 * line in runway coordinates. The other markings are painted once for each threshold through a
 * `paint` callback, which takes positions relative to that threshold and mirrors them at the far
 * end. The functions that use the callback therefore need not know which end they paint.
 */
import { type Material, Mesh, type Object3D } from 'three';
import { distance, type PlanPoint } from '../../../core/plan';
import type { SceneFeature } from '../../contracts/scene-data';
import { mergeAndDispose } from '../geometry/join-geometries';
import { buildRibbonGeometry } from '../geometry/surface-geometry';
import { runwayStrokeFont } from './runway-stroke-font';

export type RunwayPaintKind =
  | 'edge'
  | 'centerline'
  | 'threshold'
  | 'threshold-bar'
  | 'displaced-arrow'
  | 'displaced-arrowhead'
  | 'designation'
  | 'aiming-point'
  | 'touchdown-zone';

/**
 * A straight stroke of paint. If it belongs to a threshold, `thresholdReference` is the designator of that threshold.
 */
export type RunwayPaintStroke = {
  kind: RunwayPaintKind;
  points: [PlanPoint, PlanPoint];
  width: number;
  thresholdReference?: string;
};

export type RunwayPaintOptions = {
  /** Whether the runway's points begin at the end that its name mentions second: at 23 for the runway 05/23. */
  reverse?: boolean;
  /** Distance from the threshold to the aiming point, metres. */
  aiming?: number;
  touchdown?: boolean;
  /** Distance from each threshold to the first dash of the centre line, metres. */
  centerlineStart?: number;
};

const MIN_RUNWAY_M = 300;
const LINE_M = 0.9;
const DASH_M = { length: 30, every: 60 };
const STRIPES_M = { from: 6, to: 36, maxWidth: 1.8, edgeMargin: 3, maxMarkedWidth: 54 };
const MIN_STRIPE_COUNT = 4;
/**
 * Ordered from wide to narrow, because the first row that the runway is wide enough for is used.
 */
const STRIPE_COUNTS: readonly (readonly [minRunwayWidth: number, stripeCount: number])[] = [
  [60, 16],
  [45, 12],
  [30, 8],
  [23, 6],
];
/** Arrows that lead to a displaced threshold: distances along the runway. */
const ARROWS_M = {
  fromRunwayStart: 20,
  spacing: 60,
  maxLength: 28,
  minLength: 15,
  gapBeforeThreshold: 35,
  tipBeyondShaft: 7,
};
const ARROW_HEAD_M = { length: 10, halfWidth: 3 };
/** The large arrowhead in front of a displaced threshold. */
const LAST_HEAD_M = { gapBeforeThreshold: 7, length: 16, halfWidth: 6 };
/** The two bars of an aiming point. No bars of the touchdown zone are painted within `clearance` of them. */
const AIMING_BARS_M = { length: 45, width: 6, fromCenterLine: 12, clearance: 50 };
const DIGITS_M = { width: 7, length: 12, pitch: 11, along: 75, letterLength: 9, letterAlong: 49, stroke: 1.6 };
const TOUCHDOWN_M = { length: 22.5, width: 1.8, nearest: 9.9, pitch: 3.3 };
const TOUCHDOWN_ROWS = [
  [150, 3],
  [300, 3],
  [450, 2],
  [600, 2],
  [750, 1],
  [900, 1],
] as const;

/** A point relative to a threshold: metres along the runway, and metres to the right of a landing aircraft. */
type ThresholdPoint = readonly [along: number, across: number];
/**
 * `along` is counted from the runway's start for both thresholds, not from the nearer end.
 */
type Threshold = { ref: string; along: number };

/** Returns the markings of a runway, computed from its ends, width, thresholds and name. Empty if these are invalid. */
export function planRunwayPaintStrokes(
  runway: SceneFeature,
  { reverse = false, aiming = 400, touchdown = true, centerlineStart = 140 }: RunwayPaintOptions = {},
): RunwayPaintStroke[] {
  // `slice` makes a new array, so reversing it does not change the runway's own points.
  const ends = runway.points?.slice(0, 2) ?? [];
  if (reverse) ends.reverse();
  const [start, end] = ends;
  const width = runway.width ?? 0;
  // A single coordinate that is not finite would spread NaN into the strokes, so such a runway
  // gets no markings.
  if (!start || !end || ![...start, ...end, width].every(Number.isFinite) || width <= 0) return [];
  const length = distance(end, start);
  if (length < MIN_RUNWAY_M) return [];
  const [dx, dz] = [(end[0] - start[0]) / length, (end[1] - start[1]) / length];
  const thresholds = findThresholds(runway, start, [dx, dz], length);
  if (!thresholds) return [];

  const strokes: RunwayPaintStroke[] = [];
  // Across is measured along [-dz, dx], the direction turned to the right. For a runway along +x,
  // a positive `across` moves the point towards +z.
  const pointAt = (along: number, across: number): PlanPoint => [
    start[0] + dx * along - dz * across,
    start[1] + dz * along + dx * across,
  ];

  for (const side of [-1, 1]) {
    // On a runway 60 m wide the line's centre is 29.5 m from the middle, so its outer edge, at
    // 29.95 m, stays on the runway.
    const across = side * (width / 2 - 0.5);
    strokes.push({ kind: 'edge', points: [pointAt(0, across), pointAt(length, across)], width: LINE_M });
  }
  const [first, second] = thresholds;
  const lastDash = second.along - centerlineStart;
  // Dashes start every 60 m, and the last one is cut off. With thresholds at 0 and 3000, they run
  // from 140 to 2860, and the dash that starts at 2840 is 20 m long. Thresholds less than 280 m
  // apart get no dashes.
  for (let from = first.along + centerlineStart; from < lastDash; from += DASH_M.every) {
    const to = Math.min(from + DASH_M.length, lastDash);
    strokes.push({ kind: 'centerline', points: [pointAt(from, 0), pointAt(to, 0)], width: LINE_M });
  }

  const distanceBetweenThresholds = second.along - first.along;
  thresholds.forEach((threshold, index) => {
    const isAtRunwayStart = index === 0; // the markings at the other end are turned by 180 degrees
    const paint = (kind: RunwayPaintKind, from: ThresholdPoint, to: ThresholdPoint, strokeWidth: number) => {
      // At the far end, a landing aircraft moves towards the runway's start and has its right on
      // the opposite side, so both coordinates change sign.
      const toPoint = ([along, across]: ThresholdPoint) =>
        isAtRunwayStart ? pointAt(threshold.along + along, across) : pointAt(threshold.along - along, -across);
      strokes.push({
        kind,
        points: [toPoint(from), toPoint(to)],
        width: strokeWidth,
        thresholdReference: threshold.ref,
      });
    };
    paintThresholdStripes(paint, width);
    // The displacement is measured from the threshold's own end: a second threshold at 2700 on a
    // runway of 3000 m is displaced by 300 m.
    paintDisplacedThreshold(paint, width, isAtRunwayStart ? threshold.along : length - threshold.along);
    paintDesignation(paint, threshold.ref);
    for (const across of [-AIMING_BARS_M.fromCenterLine, AIMING_BARS_M.fromCenterLine])
      paint('aiming-point', [aiming, across], [aiming + AIMING_BARS_M.length, across], AIMING_BARS_M.width);
    if (touchdown) paintTouchdownZone(paint, distanceBetweenThresholds, aiming);
  });
  return strokes;
}

type Paint = (kind: RunwayPaintKind, from: ThresholdPoint, to: ThresholdPoint, width: number) => void;

function findThresholds(
  runway: SceneFeature,
  start: PlanPoint,
  [dx, dz]: PlanPoint,
  length: number,
): [Threshold, Threshold] | undefined {
  const [firstName = '', secondName = ''] = (runway.name ?? '').split('/');
  // Given thresholds are projected onto the runway's direction and sorted, so their order in the
  // data does not matter. Otherwise the names and displacements are taken in order, the first from
  // the runway's start, which is why `reverse` must be applied before.
  const found: Threshold[] = runway.thresholds
    ? runway.thresholds
        .map(({ ref, point }) => ({ ref, along: (point[0] - start[0]) * dx + (point[1] - start[1]) * dz }))
        .sort((a, b) => a.along - b.along)
    : [
        { ref: firstName, along: runway.displaced?.[0] ?? 0 },
        { ref: secondName, along: length - (runway.displaced?.[1] ?? 0) },
      ];
  const [first, second] = found;
  // The count is checked first, because reading `along` of a missing threshold would throw. The
  // tolerance of 0.1 m accepts thresholds that rounding puts just outside the runway.
  const isValid =
    found.length === 2 &&
    Number.isFinite(first.along) &&
    Number.isFinite(second.along) &&
    first.along >= -0.1 &&
    second.along <= length + 0.1;
  return isValid ? [first, second] : undefined;
}

function paintThresholdStripes(paint: Paint, runwayWidth: number): void {
  const { from, to, maxWidth, edgeMargin, maxMarkedWidth } = STRIPES_M;
  // A runway 50 m wide matches the row for 45 m and gets 12 stripes. Below 23 m no row matches,
  // and the minimum of 4 is used.
  const [, stripeCount] = STRIPE_COUNTS.find(([minRunwayWidth]) => runwayWidth >= minRunwayWidth) ?? [
    0,
    MIN_STRIPE_COUNT,
  ];
  const markedWidth = Math.min(runwayWidth - 2 * edgeMargin, maxMarkedWidth);
  const stripeAndGapCount = 2 * stripeCount;
  // The limit applies where a runway is just too narrow for the next row: at 59 m, 53 / 24 would
  // be 2.2 m, so the stripes are 1.8 m wide and leave more of the edge free.
  const stripeWidth = Math.min(maxWidth, markedWidth / stripeAndGapCount); // gaps are as wide as stripes
  for (const side of [-1, 1]) {
    for (let k = 0; k < stripeCount / 2; k++) {
      const widthsToStripe = 1 + 2 * k; // the gap in the middle is two stripes wide
      const distanceFromCentre = stripeWidth * (widthsToStripe + 0.5);
      paint('threshold', [from, side * distanceFromCentre], [to, side * distanceFromCentre], stripeWidth);
    }
  }
}

/**
 * Paints a displaced threshold and the arrows that lead to it. Positions are counted from the threshold, and are
 * negative before it.
 */
function paintDisplacedThreshold(paint: Paint, runwayWidth: number, displacement: number): void {
  // Thresholds within 1 m of the runway's end count as not displaced, which also covers the
  // tolerance in `findThresholds`.
  const isDisplaced = displacement > 1;
  if (!isDisplaced) return;
  paint('threshold-bar', [0, -runwayWidth / 2], [0, runwayWidth / 2], 1.8);
  const { fromRunwayStart, spacing, maxLength, minLength, gapBeforeThreshold, tipBeyondShaft } = ARROWS_M;
  const runwayStart = -displacement;
  const lastTip = -gapBeforeThreshold;
  // For a displacement of 300 m the tails are at -280, -220, -160, -100 and -40. The last one
  // could only reach -35, which is shorter than `minLength`, so four arrows remain.
  for (let tail = runwayStart + fromRunwayStart; tail < lastTip; tail += spacing) {
    const tip = Math.min(tail + maxLength, lastTip);
    if (tip - tail < minLength) continue;
    // The shaft stops before the tip, so that its square end does not cover the point of the head.
    paint('displaced-arrow', [tail, 0], [tip - tipBeyondShaft, 0], 1);
    paintArrowHead(paint, 'displaced-arrow', tip, ARROW_HEAD_M);
  }
  // Painted for every displaced threshold, even if no arrow fits in front of it.
  paintArrowHead(paint, 'displaced-arrowhead', -LAST_HEAD_M.gapBeforeThreshold, LAST_HEAD_M);
}

function paintArrowHead(
  paint: Paint,
  kind: RunwayPaintKind,
  tip: number,
  { length, halfWidth }: { length: number; halfWidth: number },
): void {
  paint(kind, [tip - length, -halfWidth], [tip, 0], 1);
  paint(kind, [tip, 0], [tip - length, halfWidth], 1);
}

function paintDesignation(paint: Paint, designator: string): void {
  // The lazy first group leaves a final L, R or C to the second: `05L` gives `05` and `L`, and `9`
  // gives `9` and an empty letter. The fallback is needed only for names with a line break, which
  // `.` does not match.
  const [, digits, letter] = /^(.*?)([LRC]?)$/.exec(designator) ?? ['', designator, ''];
  const paintGlyph = (character: string, across: number, along: number, length: number) => {
    // Characters that the font does not contain paint nothing.
    for (const [x1, y1, x2, y2] of runwayStrokeFont[character] ?? []) {
      const toPoint = (x: number, y: number): ThresholdPoint => [along + length * y, across + DIGITS_M.width * x];
      paint('designation', toPoint(x1, y1), toPoint(x2, y2), DIGITS_M.stroke);
    }
  };
  const gap = DIGITS_M.pitch - DIGITS_M.width;
  // Centres the digits on the runway: two digits are 11 * 2 - 4 = 18 m wide, so they start at -9
  // and 2. A single digit starts at -3.5.
  const totalWidth = DIGITS_M.pitch * digits.length - gap;
  [...digits].forEach((digit, i) => {
    paintGlyph(digit, i * DIGITS_M.pitch - totalWidth / 2, DIGITS_M.along, DIGITS_M.length);
  });
  if (letter) paintGlyph(letter, -DIGITS_M.width / 2, DIGITS_M.letterAlong, DIGITS_M.letterLength);
}

function paintTouchdownZone(paint: Paint, distanceBetweenThresholds: number, aimingPointDistance: number): void {
  const { length, width, nearest, pitch } = TOUCHDOWN_M;
  const aimingBarsEnd = aimingPointDistance + AIMING_BARS_M.length;
  for (const [from, barsPerSide] of TOUCHDOWN_ROWS) {
    const to = from + length;
    const isPastMiddleOfRunway = to > distanceBetweenThresholds / 2;
    // With the aiming point at 400 m, rows that touch the range from 350 to 495 m are left out.
    // The row at 300 ends at 322.5 and stays, but the row at 450 is dropped.
    const isNearAimingPoint =
      from <= aimingBarsEnd + AIMING_BARS_M.clearance && to >= aimingPointDistance - AIMING_BARS_M.clearance;
    if (isPastMiddleOfRunway || isNearAimingPoint) continue;
    for (const side of [-1, 1]) {
      for (let k = 0; k < barsPerSide; k++) {
        // Bars are added outward from the centre line: three bars have their centres at 9.9, 13.2
        // and 16.5 m on each side.
        const across = side * (nearest + pitch * k);
        paint('touchdown-zone', [from, across], [to, across], width);
      }
    }
  }
}

/** Adds the markings of a runway as one mesh. Null if there are none. */
export function buildRunwayMarkings(
  group: Object3D,
  runway: SceneFeature,
  material: Material,
  { height = 0.32, ...options }: RunwayPaintOptions & { height?: number } = {},
): Mesh | null {
  const strokes = planRunwayPaintStrokes(runway, options);
  // Returns before anything is added, so `group` stays unchanged for an invalid runway.
  if (strokes.length === 0) return null;
  const ribbons = strokes.map(({ points, width }) => buildRibbonGeometry(points, width, height));
  const mesh = new Mesh(mergeAndDispose(ribbons), material);
  mesh.name = `${runway.name} permanent core runway paint`;
  mesh.receiveShadow = true;
  Object.assign(mesh.userData, {
    coreAirfieldMarking: true,
    markingEstimate: true,
    strokeCount: strokes.length,
    markingKinds: [...new Set(strokes.map((stroke) => stroke.kind))],
  });
  group.add(mesh);
  return mesh;
}
