import Flatbush from 'flatbush';
import {
  boundsOf,
  boundsRing,
  distance,
  edgesOf,
  offsetPoint,
  type PlanLine,
  type PlanPoint,
  type Polyline,
  planLine,
  resample,
} from '../../app/src/core/plan';
import { DEFAULT_ROAD_WIDTH_M, type RoadSegment } from '../../app/src/scene/blocks/roads/surfaces';
import { roundPoint } from '../lib/plan';
import { indexRings } from './land-use';
import { createJunctionTest, simplifyBetween } from './roads';
import { minHalfWidth } from './street-room';

/** A straight part of the metro on a median: a row of piers, or a station. `halfWidth` is half its width. */
export type MetroStrip = {
  from: PlanPoint;
  to: PlanPoint;
  halfWidth: number;
  /**
   * Whether the strip is only to the right of the line from `from` to `to`, like the stairs beside a station. It then
   * moves only the carriageway on that side, whose traffic runs from `from` to `to`.
   */
  isOneSided?: boolean;
};

/** Half the minimum width of a carriageway beside the metro: two narrow lanes and a kerb. */
export const HALF_CARRIAGEWAY_M = 3.3;
/**
 * Traffic keeps to the right, so the metro on a median is on the left of both carriageways. If the metro is more than
 * this to the right of a carriageway, the two do not belong together, and the carriageway stays where it is.
 */
const MAX_METRO_ON_RIGHT_M = 4;
const METRO_REACH_M = 14;
const PARALLEL_COS = 0.94;
const WALL_STEP_M = 1.5;
const SPARE_M = 0.3;
const SAMPLE_M = 8;
const MAX_SHIFT_CHANGE = 0.1; // how much the shift may change for each metre along a street
const MAX_CHANGE_AT_HOUSES = 0.25; // this maximum applies where houses force a street into a sharper bend
const MIN_SHIFT_M = 0.2;
const TOLERANCE_M = 0.2;
// points closer than this to a moved junction are removed, because they would only bend the street
const MIN_SPACING_M = 3;
// number of rounds in which a shift at the end of a street is spread to the streets that meet it there
const PASSES = 3;

/**
 * A point of a street. `shift` is how far it moves to the right, in metres. Houses and the metro limit that to
 * `minShift` and `maxShift`.
 */
type StreetSample = { point: PlanPoint; direction: PlanPoint; minShift: number; maxShift: number; shift: number };

/**
 * Moves streets sideways in two cases: where the map has a house too close for even half the street's width, and beside
 * the metro, whose piers and stations stand on medians that the map draws too narrow. Connected streets follow.
 * Points for which `isFixed` returns true do not move.
 */
export function bendStreetsAroundObstacles(
  streets: readonly RoadSegment[],
  houses: readonly { points: Polyline }[],
  metro: readonly MetroStrip[] = [],
  isFixed: (point: PlanPoint) => boolean = () => false,
): RoadSegment[] {
  const findShiftPastMetro = createFinderOfShiftPastMetro(metro.filter(({ isOneSided }) => !isOneSided));
  const findShiftPastStairs = createFinderOfShiftPastMetro(metro.filter(({ isOneSided }) => isOneSided));
  const keepClearOfHouses = createStreetShiftLimiter(houses);
  const onBridges = new Set(streets.filter(({ bridge }) => bridge).flatMap(({ points }) => points.map(String)));
  function setSidewaysShiftRange(sample: StreetSample, { width = DEFAULT_ROAD_WIDTH_M, oneway }: RoadSegment): void {
    if (onBridges.has(String(sample.point)) || isFixed(sample.point)) {
      sample.minShift = 0;
      sample.maxShift = 0;
      return;
    }
    const isCarriageway = Boolean(oneway); // one side of a road whose median the metro may stand on
    const metroShift = isCarriageway ? findShiftPastMetro(sample) : 0;
    const stairsShift = isCarriageway ? findShiftPastStairs(sample) : 0;
    keepClearOfHouses(sample, minHalfWidth(width) + SPARE_M, Math.max(metroShift, stairsShift));
    if (metroShift > 0) sample.minShift = Math.max(sample.minShift, metroShift);
    // An overlap with the stairs is better than one with a house, so this shift ends at the houses.
    const stairsShiftUpToHouses = Math.min(stairsShift, sample.maxShift);
    if (stairsShift > 0) sample.minShift = Math.max(sample.minShift, stairsShiftUpToHouses);
  }

  const bent = new Map<RoadSegment, StreetSample[]>();
  for (const street of streets) {
    if (street.bridge || street.tunnel) continue;
    const samples = sampleStreet(street.points);
    for (const sample of samples) {
      setSidewaysShiftRange(sample, street);
      sample.shift = clampShift(sample, 0);
    }
    bent.set(street, samples);
  }
  for (let pass = 0; pass < PASSES; pass++) {
    for (const samples of bent.values())
      spreadShiftsAlongStreet(samples, (shift, neighbourShift, distanceM) =>
        Math.max(shift, neighbourShift - MAX_SHIFT_CHANGE * distanceM),
      );
    applyLargestShiftAtSharedEnds([...bent.values()]);
  }

  for (const [street, samples] of bent) {
    for (const sample of samples) sample.shift = clampShift(sample, sample.shift);
    spreadShiftsAlongStreet(samples, (shift, neighbourShift, distanceM) =>
      Math.min(shift, neighbourShift + MAX_CHANGE_AT_HOUSES * distanceM),
    );
    if (samples.every(({ shift }) => Math.abs(shift) < MIN_SHIFT_M)) bent.delete(street);
  }
  const moved = findNewPositions([...bent.values()].flat());
  const isShared = createJunctionTest(streets);
  const shifted = streets.map((street) => {
    const points = bent.get(street)?.map(({ point }) => point) ?? street.points;
    return street.bridge ? street : { ...street, points: moveOrDropPoints(points, moved, isShared) };
  });
  const isJunction = createJunctionTest(shifted);
  return shifted.map((street, i) =>
    bent.has(streets[i]) ? { ...street, points: simplifyBetween(street.points, isJunction, TOLERANCE_M) } : street,
  );
}

/** Returns the new positions of the points that move, by their old position as a string. */
function findNewPositions(samples: readonly StreetSample[]): Map<string, PlanPoint> {
  const moved = new Map<string, PlanPoint>();
  for (const { point, direction, shift } of samples) {
    // Where streets cross, each has a shift of its own. The largest one wins: it belongs to the street that must give
    // way to a house or to the metro.
    const largestShiftSoFar = distance(point, moved.get(String(point)) ?? point);
    if (Math.abs(shift) >= Math.max(MIN_SHIFT_M, largestShiftSoFar + 0.01))
      moved.set(String(point), roundPoint(offsetPoint(point, direction, 0, shift)));
  }
  return moved;
}

/**
 * Moves the points that have a new position. If a junction moved along a street, drops the points that it reached or
 * passed.
 */
function moveOrDropPoints(
  originalPoints: Polyline,
  newPositions: ReadonlyMap<string, PlanPoint>,
  isShared: (point: PlanPoint) => boolean,
): PlanPoint[] {
  const movedPoints = originalPoints.map((point) => newPositions.get(String(point)) ?? point);
  const hasMoved = (index: number) => movedPoints[index] !== originalPoints[index];
  function hasNeighbourReached(neighbourIndex: number, point: PlanPoint): boolean {
    if (!hasMoved(neighbourIndex)) return false;
    const [distanceLeftM] = planLine(point, originalPoints[neighbourIndex]).toLocal(movedPoints[neighbourIndex]);
    return distanceLeftM <= MIN_SPACING_M;
  }
  return movedPoints.filter((point, index) => {
    const isEnd = index === 0 || index === originalPoints.length - 1;
    if (isEnd || hasMoved(index) || isShared(point)) return true;
    return !hasNeighbourReached(index - 1, point) && !hasNeighbourReached(index + 1, point);
  });
}

function sampleStreet(line: Polyline): StreetSample[] {
  const points = resample(line, SAMPLE_M).map(roundPoint);
  return points.map((point, i) => {
    const { ux, uz } = planLine(points[Math.max(0, i - 1)], points[Math.min(points.length - 1, i + 1)]);
    return { point, direction: [ux, uz], minShift: -Infinity, maxShift: Infinity, shift: 0 };
  });
}

/** Limits a shift to the sample's range. If there is not enough room, the street lies in the middle. */
const clampShift = ({ minShift, maxShift }: StreetSample, shift: number): number =>
  minShift > maxShift ? (minShift + maxShift) / 2 : Math.min(maxShift, Math.max(minShift, shift));

/** Returns a function that tells how far a carriageway has to move to its right until the metro is on its left. */
function createFinderOfShiftPastMetro(metro: readonly MetroStrip[]): (sample: StreetSample) => number {
  const strips = metro.map((strip): MetroStripWithLine => ({ ...strip, line: planLine(strip.from, strip.to) }));
  const stripIndex = indexRings(
    strips.map(({ from, to, halfWidth }) => boundsRing(boundsOf([from, to], halfWidth + METRO_REACH_M))),
  );
  return (sample) => {
    const shifts = stripIndex
      .search(...sample.point, ...sample.point)
      .map((found) => findShiftPastStrip(strips[found], sample));
    return Math.max(0, ...shifts);
  };
}

type MetroStripWithLine = MetroStrip & { line: PlanLine };

/**
 * Returns how far a carriageway has to move to its right until this part of the metro is on its left. Returns 0 if the
 * two do not run side by side.
 */
function findShiftPastStrip(
  { line, halfWidth, isOneSided }: MetroStripWithLine,
  { point, direction }: StreetSample,
): number {
  const angleCos = direction[0] * line.ux + direction[1] * line.uz;
  const isSameDirection = angleCos > 0;
  const isParallel = Math.abs(angleCos) >= PARALLEL_COS;
  if (!isParallel || (isOneSided && !isSameDirection)) return 0;
  const [alongMetro, streetRightOfMetroM] = line.toLocal(point);
  const isBeside = alongMetro >= -SAMPLE_M && alongMetro <= line.length + SAMPLE_M;
  const metroRightOfStreetM = isSameDirection ? -streetRightOfMetroM : streetRightOfMetroM;
  if (!isBeside || metroRightOfStreetM > MAX_METRO_ON_RIGHT_M) return 0;
  return metroRightOfStreetM + halfWidth + HALF_CARRIAGEWAY_M;
}

/**
 * Returns a function that limits how far a point of a street can move to the left and to the right before the street
 * touches a house. The street has `halfWidth` on each side of the point. Houses that it cannot reach by moving up to
 * `expectedShift` are ignored.
 */
function createStreetShiftLimiter(houses: readonly { points: Polyline }[]) {
  const wallPoints = houses.flatMap(({ points }) =>
    edgesOf(points).flatMap((edge) => resample(edge, WALL_STEP_M).slice(1)),
  );
  if (wallPoints.length === 0) return () => {};
  const index = new Flatbush(wallPoints.length);
  for (const [x, z] of wallPoints) index.add(x, z);
  index.finish();
  return (sample: StreetSample, halfWidth: number, expectedShift: number): void => {
    const { point, direction } = sample;
    const reach = halfWidth + expectedShift + SAMPLE_M / 2;
    const [x, z] = point;
    for (const found of index.search(x - reach, z - reach, x + reach, z + reach)) {
      const [wallX, wallZ] = wallPoints[found];
      const { ahead, right } = splitOffset([wallX - x, wallZ - z], direction);
      if (Math.abs(ahead) > SAMPLE_M / 2) continue;
      if (right > 0) sample.maxShift = Math.min(sample.maxShift, right - halfWidth);
      else sample.minShift = Math.max(sample.minShift, right + halfWidth);
    }
  };
}

/** Splits an offset into the metres ahead in a direction and to the right of it. */
const splitOffset = ([dx, dz]: PlanPoint, [ux, uz]: PlanPoint): { ahead: number; right: number } => ({
  ahead: dx * ux + dz * uz,
  right: dz * ux - dx * uz,
});

/**
 * Where ends of streets meet, gives all of these ends the largest of their shifts, so that the streets stay connected.
 */
function applyLargestShiftAtSharedEnds(streets: readonly StreetSample[][]): void {
  const ends = streets.flatMap((samples) => [samples[0], samples.at(-1)!]);
  const largestShiftVectors = new Map<string, PlanPoint>(); // by position
  for (const { point, direction, shift } of ends) {
    const largest = largestShiftVectors.get(String(point));
    if (!largest || Math.hypot(...largest) < Math.abs(shift))
      largestShiftVectors.set(String(point), toShiftVector(shift, direction));
  }
  for (const end of ends) {
    const { right } = splitOffset(largestShiftVectors.get(String(end.point))!, end.direction);
    if (Math.abs(right) > Math.abs(end.shift)) end.shift = right;
  }
}

/** Converts a shift to the right of a direction into an offset in scene coordinates. */
const toShiftVector = (shift: number, direction: PlanPoint): PlanPoint => offsetPoint([0, 0], direction, 0, shift);

/**
 * Smooths the sideways shifts along a street, first from its start to its end, then back. `adjustShift` returns the new
 * shift of a sample, given that of its neighbour and the distance between them. It never gets negative shifts, because
 * those to the right and to the left are smoothed separately.
 */
function spreadShiftsAlongStreet(
  samples: readonly StreetSample[],
  adjustShift: (shift: number, neighbourShift: number, distanceM: number) => number,
): void {
  const distancesM = samples.slice(1).map(({ point }, i) => distance(samples[i].point, point));
  const shiftsToRight = samples.map(({ shift }) => Math.max(0, shift));
  const shiftsToLeft = samples.map(({ shift }) => Math.max(0, -shift));
  for (const shifts of [shiftsToRight, shiftsToLeft]) {
    for (let i = 1; i < shifts.length; i++) shifts[i] = adjustShift(shifts[i], shifts[i - 1], distancesM[i - 1]);
    for (let i = shifts.length - 2; i >= 0; i--) shifts[i] = adjustShift(shifts[i], shifts[i + 1], distancesM[i]);
  }
  for (const [i, sample] of samples.entries()) sample.shift = shiftsToRight[i] - shiftsToLeft[i];
}
