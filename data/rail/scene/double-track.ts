// The map's tracks in tunnels are guesses, rounded to half a metre. These functions correct them, so that the two tracks
// of a line are connected and far enough apart for trains to pass each other. The results are estimates.

import {
  distance,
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

/** For each point at which tracks end: these tracks, each with its points in order from there. */
function branchesByEndPoint(tracks: readonly RailwayTrack[]) {
  const branches = new Map<string, { track: RailwayTrack; line: Polyline }[]>();
  for (const track of tracks) {
    for (const line of [track.points, track.points.toReversed()])
      branches.set(String(line[0]), [...(branches.get(String(line[0])) ?? []), { track, line }]);
  }
  return branches;
}

/**
 * Corrects junctions at which a double-track line is mapped wrongly: both tracks beyond the junction are connected to
 * the same track before it, and the other track before it ends a few metres away. Connects this loose end to the track
 * beyond the junction on its side.
 */
export function joinLooseEnds(tracks: readonly RailwayTrack[]): RailwayTrack[] {
  const ends = [...branchesByEndPoint(tracks).values()];
  const mended = new Map<RailwayTrack, RailwayTrack>();
  for (const [loose] of ends.filter(({ length }) => length === 1)) {
    const [end, beforeEnd] = loose.line;
    const fork = ends.find(
      (meeting) =>
        meeting.length === 3 &&
        meeting[0].track.system === loose.track.system &&
        distance(meeting[0].line[0], end) < MAX_LOOSE_END_M,
    );
    if (!fork) continue;
    const [dx, dz] = [end[0] - beforeEnd[0], end[1] - beforeEnd[1]];
    const isAhead = ({ line: [from, to] }: (typeof fork)[number]) =>
      (to[0] - from[0]) * dx + (to[1] - from[1]) * dz > 0;
    const [trunk, ...others] = fork.filter((branch) => !isAhead(branch));
    if (!trunk || others.length) continue;
    const lateralOffset = (from: PlanPoint, to: PlanPoint) =>
      (dx * (to[1] - from[1]) - dz * (to[0] - from[0])) / distance(from, to);
    const side = Math.sign(lateralOffset(nearestPointOnPolyline(trunk.line, beforeEnd).point, beforeEnd));
    const [{ track, line }] = fork
      .filter(isAhead)
      .sort((a, b) => side * (lateralOffset(b.line[0], b.line[1]) - lateralOffset(a.line[0], a.line[1])));
    mended.set(track, { ...track, points: [end, ...line.slice(1)] });
  }
  return joinTracks(tracks.map((track) => mended.get(track) ?? track));
}

/**
 * Before a terminus, each main track branches into several platform tracks. Trains use only one of these. The others
 * are returned as `stubs`.
 */
export function separateStubs(tracks: readonly RailwayTrack[]): { running: RailwayTrack[]; stubs: RailwayTrack[] } {
  const branches = branchesByEndPoint(tracks);
  const isStub = ({ line }: { line: Polyline }) =>
    branches.get(String(line.at(-1)))!.length === 1 && polylineLength(line) < MAX_STUB_M;
  const stub = [...branches.values()]
    .find((meeting) => meeting.length > 2 && meeting.filter(isStub).length > 1)
    ?.findLast(isStub)?.track;
  if (!stub) return { running: [...tracks], stubs: [] };
  const { running, stubs } = separateStubs(joinTracks(tracks.filter((track) => track !== stub)));
  return { running, stubs: [stub, ...stubs] };
}

/** Moves parallel tracks apart, so that trains can pass each other. Tracks that share an end point stay connected. */
export function spreadTracks(tracks: readonly RailwayTrack[]): RailwayTrack[] {
  const endsOf = (points: Polyline) => [points[0], points.at(-1)!];
  let spacedTracks = tracks.map((track) => ({
    ...track,
    points: resample(track.points, SPACING.stepM).map(roundPoint),
  }));
  for (let pass = 0; pass < SPACING.passes; pass++) {
    const moved = new Map<string, PlanPoint>();
    for (const { system, points } of spacedTracks) {
      for (const point of points) {
        for (const other of spacedTracks) {
          if (other.system !== system || other.points === points) continue;
          const isSharedEnd = (end: PlanPoint) =>
            endsOf(other.points).some((otherEnd) => distance(otherEnd, end) === 0);
          if (endsOf(points).some((end) => isSharedEnd(end) && distance(end, point) < SPACING.fromJunctionM)) continue;
          const { point: nearest, distance: gap } = nearestPointOnPolyline(other.points, point);
          if (gap < 0.01 || gap >= SPACING.minM - 0.05) continue;
          const shareToMove = (SPACING.minM - gap) / 2 / gap;
          moved.set(
            String(point),
            roundPoint([0, 1].map((axis) => point[axis] + (point[axis] - nearest[axis]) * shareToMove)),
          );
        }
      }
    }
    spacedTracks = spacedTracks.map((track) => ({
      ...track,
      points: track.points.map((point) => moved.get(String(point)) ?? point),
    }));
  }
  return spacedTracks;
}
