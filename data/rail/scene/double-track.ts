// The map's tracks in tunnels are guesses, rounded to half a metre. These functions correct them, so that the two
// tracks of a line are connected and far enough apart for trains to pass each other. The results are estimates.

import { groupBy } from '../../../app/src/core/group-by';
import {
  distance,
  lerpPlanPoint,
  nearestPointOnPolyline,
  type PlanPoint,
  type Polyline,
  polylineLength,
  resample,
} from '../../../app/src/core/plan';
import { roundPoint } from '../../lib/plan';
import { joinTracks, type RailwayTrack } from './railway-tracks';

const MAX_LOOSE_END_M = 40;
const MAX_STUB_M = 600;
const SPACING = { minM: 4.2, fromJunctionM: 80, stepM: 80, passes: 4 };

/** A track as seen from one of its ends: `line` are its points in order from there. */
type Branch = { track: RailwayTrack; line: Polyline };

/** Lists each track under both of its end points. */
function branchesByEndPoint(tracks: readonly RailwayTrack[]): Map<string, Branch[]> {
  const branches = tracks.flatMap((track) => [
    { track, line: track.points },
    { track, line: track.points.toReversed() },
  ]);
  return groupBy(branches, ({ line }) => String(line[0]));
}

/**
 * Repairs junctions at which one of two parallel tracks ends a few metres too early, and its continuation branches off
 * the other track instead. Connects the loose end to this continuation.
 */
export function joinLooseEnds(tracks: readonly RailwayTrack[]): RailwayTrack[] {
  const groups = [...branchesByEndPoint(tracks).values()];
  const corrected = new Map<RailwayTrack, RailwayTrack>();
  for (const [looseBranch] of groups.filter(({ length }) => length === 1)) {
    const [looseEnd, beforeLooseEnd] = looseBranch.line;
    const junction = groups.find(
      (branches) =>
        branches.length === 3 &&
        branches[0].track.system === looseBranch.track.system &&
        distance(branches[0].line[0], looseEnd) < MAX_LOOSE_END_M,
    );
    if (!junction) continue;
    const [dx, dz] = [looseEnd[0] - beforeLooseEnd[0], looseEnd[1] - beforeLooseEnd[1]];
    const isBeyondJunction = ({ line: [from, to] }: Branch) => (to[0] - from[0]) * dx + (to[1] - from[1]) * dz > 0;
    const branchesBefore = junction.filter((branch) => !isBeyondJunction(branch));
    if (branchesBefore.length !== 1) continue;
    // Positive if `to` is on the right of `from`, seen in the loose track's direction, and negative if on the left.
    const turnOf = (from: PlanPoint, to: PlanPoint) =>
      (dx * (to[1] - from[1]) - dz * (to[0] - from[0])) / distance(from, to);
    const connectedTrackPoint = nearestPointOnPolyline(branchesBefore[0].line, beforeLooseEnd).point;
    const side = Math.sign(turnOf(connectedTrackPoint, beforeLooseEnd));
    const [{ track, line }] = junction
      .filter(isBeyondJunction)
      .sort((a, b) => side * (turnOf(b.line[0], b.line[1]) - turnOf(a.line[0], a.line[1])));
    corrected.set(track, { ...track, points: [looseEnd, ...line.slice(1)] });
  }
  return joinTracks(tracks.map((track) => corrected.get(track) ?? track));
}

/**
 * Separates the platform tracks that the scene's trains do not use, as `stubs`. Before a terminus, each main track
 * branches into several platform tracks, and the trains use only one of these.
 */
export function separateStubs(tracks: readonly RailwayTrack[]): { mainTracks: RailwayTrack[]; stubs: RailwayTrack[] } {
  let mainTracks = [...tracks];
  const stubs: RailwayTrack[] = [];
  for (;;) {
    const stub = findSurplusStub(mainTracks);
    if (!stub) return { mainTracks, stubs };
    stubs.push(stub);
    mainTracks = joinTracks(mainTracks.filter((track) => track !== stub));
  }
}

/** Finds a short dead-end track that branches off at a junction where another short dead-end track begins, too. */
function findSurplusStub(tracks: readonly RailwayTrack[]): RailwayTrack | undefined {
  const branchesByEnd = branchesByEndPoint(tracks);
  const isStub = ({ line }: Branch) => {
    const branchesAtFarEnd = branchesByEnd.get(String(line.at(-1)))!;
    return branchesAtFarEnd.length === 1 && polylineLength(line) < MAX_STUB_M;
  };
  const junctionWithSeveralStubs = [...branchesByEnd.values()].find(
    (branches) => branches.length > 2 && branches.filter(isStub).length > 1,
  );
  return junctionWithSeveralStubs?.findLast(isStub)?.track;
}

/** Moves parallel tracks apart, so that trains can pass each other. Tracks that share an end point stay connected. */
export function spreadTracks(tracks: readonly RailwayTrack[]): RailwayTrack[] {
  let spacedTracks = tracks.map((track) => ({
    ...track,
    points: resample(track.points, SPACING.stepM).map(roundPoint),
  }));
  for (let pass = 0; pass < SPACING.passes; pass++) {
    const movedPoints = new Map<string, PlanPoint>();
    for (const track of spacedTracks) {
      for (const other of spacedTracks) {
        if (other === track || other.system !== track.system) continue;
        const junctions = endsOf(track).filter((end) =>
          endsOf(other).some((otherEnd) => distance(otherEnd, end) === 0),
        );
        for (const point of track.points) {
          if (junctions.some((junction) => distance(junction, point) < SPACING.fromJunctionM)) continue;
          const movedPoint = moveAwayFrom(other.points, point);
          if (movedPoint) movedPoints.set(String(point), movedPoint);
        }
      }
    }
    spacedTracks = spacedTracks.map((track) => ({
      ...track,
      points: track.points.map((point) => movedPoints.get(String(point)) ?? point),
    }));
  }
  return spacedTracks;
}

const endsOf = ({ points }: RailwayTrack): [PlanPoint, PlanPoint] => [points[0], points.at(-1)!];

/**
 * Moves a point away from another track if they are too close: by half of the missing distance, because the other track
 * moves by the other half. Returns null if the spacing is sufficient.
 */
function moveAwayFrom(otherTrack: Polyline, point: PlanPoint): PlanPoint | null {
  const { point: nearest, distance: gap } = nearestPointOnPolyline(otherTrack, point);
  if (gap < 0.01 || gap >= SPACING.minM - 0.05) return null;
  const ownShareM = (SPACING.minM - gap) / 2; // the other track moves by the other half
  return roundPoint(lerpPlanPoint(nearest, point, 1 + ownShareM / gap));
}
