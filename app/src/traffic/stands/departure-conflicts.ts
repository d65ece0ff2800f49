import type { DeparturePlan } from '../../aircraft/motion/ground/departure-segments';
import { inflateFootprint } from '../../aircraft/motion/ground/occupancy';
import {
  aircraftFootprint,
  boundsOfParts,
  createMovingFootprint,
  type Footprint,
} from '../../aircraft/placement/footprints';
import { footprintsOverlap } from '../../aircraft/placement/ground-obstacles';
import { aircraftProfileFor } from '../../aircraft/types/profiles';
import { distance, distanceToSegment, type PlanPoint } from '../../core/plan';

/** `distance` is how far it has come, in metres. */
type Swept = Pick<DeparturePlan, 'segments' | 'model'> & Partial<Pick<DeparturePlan, 'distance'>>;

const ENVELOPE_STEP_M = 4;

/** The ground that an aircraft covers while it is pushed back. */
export function buildManeuverEnvelope({ segments: [{ stations }], model }: Swept): Footprint {
  let last = -Infinity;
  const kept = stations.filter(({ distance }, index) => {
    if (distance - last < ENVELOPE_STEP_M && index !== stations.length - 1) return false;
    last = distance;
    return true;
  });
  const parts = kept.flatMap(
    ({ point, yaw }) => aircraftFootprint(model, point, [Math.cos(yaw), -Math.sin(yaw)]).parts,
  );
  const bounds = boundsOfParts(parts);
  const center: PlanPoint = [(bounds.minX + bounds.maxX) / 2, (bounds.minZ + bounds.maxZ) / 2];
  return { model, center, u: [1, 0], bounds, wheels: [], parts };
}

/** A stretch of a departure's way, which ends `endM` from its stand; `reverse` while it is pushed. */
type SweepPiece = {
  from: PlanPoint;
  to: PlanPoint;
  direction: PlanPoint;
  lengthM: number;
  reverse: boolean;
  endM: number;
};

const BEYOND_WINGS_M = 5;
const radiusOf = (model: string): number => {
  const { length, span } = aircraftProfileFor(model);
  return Math.hypot(length, span) / 2;
};

/** Whether a departure, on the way that is still ahead of it, comes too close to an aircraft that stands there. */
export function passesClosely({ segments, model, distance: driven = 0 }: Swept, standing: Footprint): boolean {
  const place = inflateFootprint(standing);
  const footprintAt = createMovingFootprint(model);
  const reachM = radiusOf(model) + radiusOf(standing.model) + BEYOND_WINGS_M;
  let startM = 0;
  let farUntilM = driven;
  for (const { stations, length } of segments) {
    for (const { point, yaw, distance: along } of stations) {
      if (startM + along < farUntilM) continue;
      farUntilM = startM + along + distance(point, standing.center) - reachM;
      if (footprintsOverlap(place, footprintAt(point[0], point[1], Math.cos(yaw), -Math.sin(yaw)))) return true;
    }
    startM += length;
  }
  return false;
}

const PIECE_M = 8;
const NOTHING_M = 1e-6;
/** By their segments: at Kaohsiung several aircraft have the same ones, each in a plan of its own. */
const pieces = new WeakMap<Swept['segments'], SweepPiece[]>();

export function departureSweepSegments({ segments }: Swept): readonly SweepPiece[] {
  let known = pieces.get(segments);
  if (!known) {
    const pushM = segments[0].length;
    known = segments.flatMap(({ stations }, index) => {
      const found: SweepPiece[] = [];
      let from: PlanPoint = stations[0].point;
      for (let at = 1; at < stations.length; at++) {
        const to: PlanPoint = stations[at].point;
        const length = distance(to, from);
        if (length < PIECE_M && at < stations.length - 1) continue;
        const direction: PlanPoint = [(to[0] - from[0]) / length, (to[1] - from[1]) / length];
        const reverse = index === 0;
        const endM = stations[at].distance + (reverse ? 0 : pushM);
        if (length >= NOTHING_M) found.push({ from, to, direction, lengthM: length, reverse, endM });
        from = to;
      }
      return found;
    });
    pieces.set(segments, known);
  }
  return known;
}

const BETWEEN_WINGS_M = 6;
const SAME_WAY = -0.5; // aircraft that taxi on behind each other see each other
const ends = new WeakMap<Swept, WeakMap<Swept, number>>();

/** Whether a departure has to wait until another one is out of its way: at the runway, or past. */
export function departurePlansConflict(plan: Swept, other: Swept): boolean {
  let known = ends.get(plan);
  if (!known) ends.set(plan, (known = new WeakMap()));
  let endM = known.get(other);
  if (endM === undefined) known.set(other, (endM = conflictEndM(plan, other)));
  return (other.distance ?? 0) < endM;
}

/** How far the other has come when all of it is out of the way; 0 if it never is in the way. */
function conflictEndM(plan: Swept, other: Swept): number {
  const [own, their] = [aircraftProfileFor(plan.model), aircraftProfileFor(other.model)];
  const clearance = (own.span + their.span) / 2 + BETWEEN_WINGS_M;
  const pieces = departureSweepSegments(plan);
  const last = departureSweepSegments(other).findLast((piece) => comesNear(pieces, piece, clearance));
  return last ? last.endM + their.length / 2 : 0;
}

/** What is far from a point of the way is also far from as much of the way that follows: most of it is never looked at. */
function comesNear(way: readonly SweepPiece[], piece: SweepPiece, clearance: number): boolean {
  let wayM = 0;
  let farUntilM = 0;
  for (const mine of way) {
    const startM = wayM;
    wayM += mine.lengthM;
    if (wayM <= farUntilM) continue;
    farUntilM = startM + distance(mine.from, piece.from) - piece.lengthM - clearance;
    if (wayM > farUntilM && piecesMeet(mine, piece, clearance)) return true;
  }
  return false;
}

function piecesMeet(a: SweepPiece, b: SweepPiece, clearance: number): boolean {
  const sameWay = a.direction[0] * b.direction[0] + a.direction[1] * b.direction[1] >= SAME_WAY;
  if (!a.reverse && !b.reverse && sameWay) return false;
  const isNear = ({ from, to }: SweepPiece, [x, z]: PlanPoint) => distanceToSegment(from, to, x, z) < clearance;
  return cross(a, b) || isNear(a, b.from) || isNear(a, b.to) || isNear(b, a.from) || isNear(b, a.to);
}

/** Each one's ends lie on different sides of the other. */
function cross(a: SweepPiece, b: SweepPiece): boolean {
  const side = ({ from, to }: SweepPiece, [x, z]: PlanPoint) =>
    (to[0] - from[0]) * (z - from[1]) - (to[1] - from[1]) * (x - from[0]);
  return side(a, b.from) * side(a, b.to) < 0 && side(b, a.from) * side(b, a.to) < 0;
}
