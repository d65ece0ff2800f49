import {
  boundsOf,
  distance,
  distanceToSegment,
  lerpPlanPoint,
  type PlanBounds,
  type PlanPoint,
  pointInPolygonSet,
  shareAtNearestPoint,
} from '../../../core/plan';
import type { AirportSceneData } from '../../../scene/contracts/scene-data';
import { createMovingFootprint, type Footprint } from '../../placement/footprints';
import type { StandPlacer } from '../../placement/stand-placement';
import { type Runway, runwaysOf } from '../runway/runways';
import { createPlanGrid } from './plan-grid';
import {
  buildTaxiGraph,
  createRunwayLookup,
  type RunwayLookup,
  type TaxiEdge,
  type TaxiGraph,
  type TaxiSegment,
} from './taxi-graph';

/** Yielded by long searches wherever they may pause. `phase` names the work that was done. */
export type SearchPause = { readonly phase: string };

type LineOptions = {
  /** Whether the aircraft moves backwards. */
  reverse?: boolean;
  overRunways?: boolean;
};

/** A point on a centre line that an aircraft can reach in a straight line. */
type NearbySegment = { segment: TaxiSegment; point: PlanPoint; distance: number };

/** Returns whether an aircraft can taxi along an edge of the taxiway network without touching anything. */
export type ClearanceTest = (edge: TaxiEdge, reverse: boolean) => boolean;

export type TaxiGround = TaxiGraph & {
  runways: readonly Runway[];
  runwayAt: RunwayLookup;
  isPaved(x: number, z: number): boolean;
  /** Whether an aircraft at (x, z) that faces (ux, uz) touches no structure and none of the footprints in `others`. */
  isClear(model: string, x: number, z: number, ux: number, uz: number, others?: readonly Footprint[]): boolean;
  checkLineClear(model: string, from: PlanPoint, to: PlanPoint, options?: LineOptions): Generator<SearchPause, boolean>;
  findReachableSegments(
    model: string,
    point: PlanPoint,
    options?: LineOptions,
  ): Generator<SearchPause, NearbySegment[]>;
  /** Returns the clearance test for an aircraft type. It stores its results, so that no edge is tested twice. */
  clearanceTestFor(model: string): ClearanceTest;
};

type TaxiGroundOptions = {
  data: AirportSceneData;
  standLayout: Pick<StandPlacer, 'clear'>;
  /** Whether obstacles never change. If so, all later searches use the stored results of the clearance tests. */
  staticPreparation: boolean;
};

const LINE_STEP_M = 8;
const PAUSE_ON_LINE: SearchPause = { phase: 'shared-line-clearance' };
const REACH_M = 180;
const NEAREST_TRIED = 28;
const MAX_KEPT = 8;
// A line that is shorter than this has no reliable direction. So an aircraft on it is not tested for collisions.
const SAME_PLACE_M = 0.5;

/** The surfaces on which aircraft can taxi, with tests for collisions. */
export function createTaxiGround({ data, standLayout, staticPreparation }: TaxiGroundOptions): TaxiGround {
  const runways = runwaysOf(data);
  const runwayAt = createRunwayLookup(data);
  const graph = buildTaxiGraph(data);
  const isPaved = createPavingTest(data, graph.segments, runways);
  const remembered = new Map<string, ClearanceTest>();

  const footprints = new Map<string, ReturnType<typeof createMovingFootprint>>();

  const isClear: TaxiGround['isClear'] = (model, x, z, ux, uz, others) => {
    let footprintAt = footprints.get(model);
    if (!footprintAt) footprints.set(model, (footprintAt = createMovingFootprint(model)));
    return standLayout.clear(footprintAt(x, z, ux, uz), others);
  };

  function* checkLineClear(
    model: string,
    from: PlanPoint,
    to: PlanPoint,
    { reverse = false, overRunways = false }: LineOptions = {},
  ): Generator<SearchPause, boolean> {
    const [dx, dz] = [to[0] - from[0], to[1] - from[1]];
    const length = Math.hypot(dx, dz);
    const [noseX, noseZ] = reverse ? [-dx / length, -dz / length] : [dx / length, dz / length];
    const steps = Math.max(1, Math.ceil(length / LINE_STEP_M));
    for (let step = 0; step <= steps; step++) {
      yield PAUSE_ON_LINE;
      const [x, z] = [from[0] + (dx * step) / steps, from[1] + (dz * step) / steps];
      if (!isPaved(x, z) || (!overRunways && runwayAt(x, z))) return false;
      if (length > SAME_PLACE_M && !isClear(model, x, z, noseX, noseZ)) return false;
    }
    return true;
  }

  function* findReachableSegments(model: string, point: PlanPoint, options?: LineOptions) {
    const candidates: NearbySegment[] = [];
    for (const segment of graph.segments) {
      const a = segment.a.point;
      const b = segment.b.point;
      // Most segments are far away, and need no exact distance.
      if (segment.crossesRunway || distance(a, point) - segment.length > REACH_M) continue;
      const nearestPoint = lerpPlanPoint(a, b, shareAtNearestPoint(a, b, point[0], point[1]));
      const awayM = distance(nearestPoint, point);
      if (awayM < REACH_M) candidates.push({ segment, point: nearestPoint, distance: awayM });
    }
    candidates.sort((left, right) => left.distance - right.distance);
    const kept: NearbySegment[] = [];
    for (const candidate of candidates.slice(0, NEAREST_TRIED)) {
      if (kept.length === MAX_KEPT) break;
      if (yield* checkLineClear(model, point, candidate.point, options)) kept.push(candidate);
    }
    return kept;
  }

  function createClearanceTest(model: string): ClearanceTest {
    const UNKNOWN = 0;
    const CLEAR = 1;
    const BLOCKED = 2;
    // Two results for each segment, because the aircraft may face either of its ends.
    const results = new Uint8Array(graph.segments.length * 2);
    return ({ segment, to, ux, uz }, reverse) => {
      const movesToB = to === segment.b;
      const facesB = reverse ? !movesToB : movesToB;
      const resultIndex = segment.index * 2 + (facesB ? 1 : 0);
      if (results[resultIndex] === UNKNOWN) {
        const [a, b] = [segment.a.point, segment.b.point];
        const [noseX, noseZ] = reverse ? [-ux, -uz] : [ux, uz];
        const isMiddleClear = isClear(model, (a[0] + b[0]) / 2, (a[1] + b[1]) / 2, noseX, noseZ);
        results[resultIndex] = isMiddleClear ? CLEAR : BLOCKED;
      }
      return results[resultIndex] === CLEAR;
    };
  }

  return {
    ...graph,
    runways,
    runwayAt,
    isPaved,
    isClear,
    checkLineClear,
    findReachableSegments,
    clearanceTestFor(model) {
      if (!staticPreparation) return createClearanceTest(model);
      let test = remembered.get(model);
      if (!test) remembered.set(model, (test = createClearanceTest(model)));
      return test;
    },
  };
}

const BESIDE_LINE_M = 2;

/** Returns a test for pavement: aprons, paved areas, and strips along the centre lines. */
function createPavingTest(
  { surfaceLayout, aprons }: AirportSceneData,
  segments: readonly TaxiSegment[],
  runways: readonly Runway[],
) {
  const near = createPlanGrid<TaxiSegment>();
  for (const segment of segments)
    near.addBox(segment.a.point, segment.b.point, segment.width / 2 + BESIDE_LINE_M, segment);
  const outlines = [
    ...aprons.map(({ points }) => [points]),
    ...(surfaceLayout?.aprons ?? []),
    ...(surfaceLayout?.taxiways ?? []),
  ];
  const surfaces = outlines.map((rings) => ({ bounds: boundsOf(rings[0] ?? []), polygons: [rings] }));

  return (x: number, z: number): boolean => {
    for (const { a, b, width } of near.entriesAt(x, z)) {
      if (distanceToSegment(a.point, b.point, x, z) <= width / 2 + BESIDE_LINE_M) return true;
    }
    return (
      runways.some(({ points: [a, b], width = 0 }) => distanceToSegment(a, b, x, z) <= width / 2) ||
      surfaces.some(({ bounds, polygons }) => isWithin(bounds, x, z) && pointInPolygonSet(polygons, x, z))
    );
  };
}

const isWithin = (bounds: PlanBounds, x: number, z: number): boolean =>
  x >= bounds[0] && x <= bounds[1] && z >= bounds[2] && z <= bounds[3];
