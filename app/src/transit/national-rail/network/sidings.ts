import { createTrackPath, nearestTrackPoint } from '../../kit/track-path';
import type { RailPath } from './paths';
import type { StationRoute } from './station-routes';

const SIDING = { besideM: 10, minLengthM: 350, maxDetour: 0.05 };
/** Where the map does not join a siding to the line, so many metres along it for each aside. */
const TURNOUT = 9;

/** The same way, but past the station on a track that leaves the route before it and joins it again. */
export function findSiding(
  route: StationRoute,
  opposite: StationRoute,
  tracks: readonly RailPath[],
): StationRoute | undefined {
  const { path, center, stop } = route;
  const middle = path.sample(center);
  const found = tracks.flatMap((track) => {
    if (track.system !== stop.system || track.length < SIDING.minLengthM) return [];
    const tips = [track.points[0], track.points.at(-1)!];
    if (tips.some(([x, , z]) => Math.hypot(x - middle[0], z - middle[2]) > track.length)) return [];
    const ends = tips.map((tip) => nearestTrackPoint(path, tip));
    if (ends.some((end) => end.distance > SIDING.besideM)) return [];
    const isReversed = ends[0].at > ends[1].at;
    const [leaves, joins] = isReversed ? [ends[1], ends[0]] : ends;
    const passesStation = leaves.at < center && joins.at > center;
    const detour = Math.abs(track.length / (joins.at - leaves.at) - 1);
    const besideM = leaves.distance + joins.distance;
    const besideOppositeM = tips.reduce((sum, tip) => sum + nearestTrackPoint(opposite.path, tip).distance, 0);
    if (!passesStation || detour > SIDING.maxDetour || besideOppositeM < besideM) return [];
    return [{ points: isReversed ? track.points.toReversed() : track.points, leaves, joins, besideM }];
  });
  const [nearest] = found.sort((a, b) => a.besideM - b.besideM);
  if (!nearest) return undefined;
  const { points, leaves, joins } = nearest;
  const before = path.points.filter((_, i) => path.distances[i] < leaves.at - TURNOUT * leaves.distance);
  const after = path.points.filter((_, i) => path.distances[i] > joins.at + TURNOUT * joins.distance);
  const way = createTrackPath({ points: [...before, ...points, ...after] });
  return { ...route, path: way, center: nearestTrackPoint(way, middle).at, projections: new Map() };
}
