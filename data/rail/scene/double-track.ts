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

// The map draws tracks in tunnels by guess and on a grid of half a metre. These rules keep a line's two tracks apart, so
// that oncoming trains can pass. What they change is an estimate.

const LOOSE_END_M = 40;
const STUB_M = 600;
const APART = { minM: 4.2, fromJunctionM: 80, stepM: 80, rounds: 4 };

/** Each track that ends at a point, running away from it. */
function branchesByEnd(tracks: readonly RailwayTrack[]) {
  const branches = new Map<string, { track: RailwayTrack; line: Polyline }[]>();
  for (const track of tracks) {
    for (const line of [track.points, track.points.toReversed()])
      branches.set(String(line[0]), [...(branches.get(String(line[0])) ?? []), { track, line }]);
  }
  return branches;
}

/** Where both tracks run into one and the second goes on from a loose end close by, the nearer one is led to that end. */
export function joinLooseEnds(tracks: readonly RailwayTrack[]): RailwayTrack[] {
  const ends = [...branchesByEnd(tracks).values()];
  const led = new Map<RailwayTrack, RailwayTrack>();
  for (const [loose] of ends.filter(({ length }) => length === 1)) {
    const [end, behind] = loose.line;
    const fork = ends.find(
      (met) =>
        met.length === 3 && met[0].track.system === loose.track.system && distance(met[0].line[0], end) < LOOSE_END_M,
    );
    if (!fork) continue;
    const [dx, dz] = [end[0] - behind[0], end[1] - behind[1]];
    const isAhead = ({ line: [from, to] }: (typeof fork)[number]) =>
      (to[0] - from[0]) * dx + (to[1] - from[1]) * dz > 0;
    const [trunk, ...others] = fork.filter((branch) => !isAhead(branch));
    if (!trunk || others.length) continue;
    const leftOf = (from: PlanPoint, to: PlanPoint) =>
      (dx * (to[1] - from[1]) - dz * (to[0] - from[0])) / distance(from, to);
    const side = Math.sign(leftOf(nearestPointOnPolyline(trunk.line, behind).point, behind));
    const [{ track, line }] = fork
      .filter(isAhead)
      .sort((a, b) => side * (leftOf(b.line[0], b.line[1]) - leftOf(a.line[0], a.line[1])));
    led.set(track, { ...track, points: [end, ...line.slice(1)] });
  }
  return joinTracks(tracks.map((track) => led.get(track) ?? track));
}

/** A terminus fans out into several platform tracks for each running one: trains use one, the others are `stubs`. */
export function takeOffStubs(tracks: readonly RailwayTrack[]): { running: RailwayTrack[]; stubs: RailwayTrack[] } {
  const branches = branchesByEnd(tracks);
  const isStub = ({ line }: { line: Polyline }) =>
    branches.get(String(line.at(-1)))!.length === 1 && polylineLength(line) < STUB_M;
  const spare = [...branches.values()]
    .find((met) => met.length > 2 && met.filter(isStub).length > 1)
    ?.findLast(isStub)?.track;
  if (!spare) return { running: [...tracks], stubs: [] };
  const { running, stubs } = takeOffStubs(joinTracks(tracks.filter((track) => track !== spare)));
  return { running, stubs: [spare, ...stubs] };
}

/** Moves neighbouring tracks apart until two trains fit side by side. Joined ends move together. */
export function spreadTracks(tracks: readonly RailwayTrack[]): RailwayTrack[] {
  const endsOf = (points: Polyline) => [points[0], points.at(-1)!];
  let spread = tracks.map((track) => ({ ...track, points: resample(track.points, APART.stepM).map(roundPoint) }));
  for (let round = 0; round < APART.rounds; round++) {
    const moved = new Map<string, PlanPoint>();
    for (const { system, points } of spread) {
      for (const point of points) {
        for (const other of spread) {
          if (other.system !== system || other.points === points) continue;
          const isTheirs = (end: PlanPoint) => endsOf(other.points).some((theirs) => distance(theirs, end) === 0);
          if (endsOf(points).some((end) => isTheirs(end) && distance(end, point) < APART.fromJunctionM)) continue;
          const { point: near, distance: gap } = nearestPointOnPolyline(other.points, point);
          if (gap < 0.01 || gap >= APART.minM - 0.05) continue;
          const push = (APART.minM - gap) / 2 / gap;
          moved.set(String(point), roundPoint([0, 1].map((axis) => point[axis] + (point[axis] - near[axis]) * push)));
        }
      }
    }
    spread = spread.map((track) => ({
      ...track,
      points: track.points.map((point) => moved.get(String(point)) ?? point),
    }));
  }
  return spread;
}
