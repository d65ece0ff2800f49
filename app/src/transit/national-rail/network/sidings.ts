import { createTrackPath, nearestTrackPoint } from '../../kit/track-path';
import type { RailPath } from './paths';
import type { StationRoute } from './station-routes';

const SIDING = { maxOffsetM: 10, minLengthM: 350, maxDetour: 0.05 };
/**
 * Length of the connecting track, as a multiple of the distance between siding and main track. Used where the map has
 * no switch between the two.
 */
const TURNOUT_RATIO = 9;

/**
 * Returns the route with the siding in place of the main track through the station. The siding leaves the line before
 * the station and joins it again behind.
 */
export function findSiding(
  route: StationRoute,
  opposite: StationRoute,
  tracks: readonly RailPath[],
): StationRoute | undefined {
  const { path, center, stop } = route;
  const middle = path.sample(center);
  const suitableSidings = tracks.flatMap((track) => {
    if (track.system !== stop.system || track.length < SIDING.minLengthM) return [];
    const tips = [track.points[0], track.points.at(-1)!];
    if (tips.some(([x, , z]) => Math.hypot(x - middle[0], z - middle[2]) > track.length)) return [];
    const ends = tips.map((tip) => nearestTrackPoint(path, tip));
    if (ends.some((end) => end.distance > SIDING.maxOffsetM)) return [];
    const isReversed = ends[0].at > ends[1].at;
    const [diverging, rejoining] = isReversed ? [ends[1], ends[0]] : ends;
    const passesStation = diverging.at < center && rejoining.at > center;
    const detour = Math.abs(track.length / (rejoining.at - diverging.at) - 1);
    const offsetM = diverging.distance + rejoining.distance;
    const offsetToOppositeM = tips.reduce((sum, tip) => sum + nearestTrackPoint(opposite.path, tip).distance, 0);
    if (!passesStation || detour > SIDING.maxDetour || offsetToOppositeM < offsetM) return [];
    return [{ points: isReversed ? track.points.toReversed() : track.points, diverging, rejoining, besideM: offsetM }];
  });
  const [nearest] = suitableSidings.sort((a, b) => a.besideM - b.besideM);
  if (!nearest) return undefined;
  const { points, diverging, rejoining } = nearest;
  const before = path.points.filter((_, i) => path.distances[i] < diverging.at - TURNOUT_RATIO * diverging.distance);
  const after = path.points.filter((_, i) => path.distances[i] > rejoining.at + TURNOUT_RATIO * rejoining.distance);
  const sidingPath = createTrackPath({ points: [...before, ...points, ...after] });
  return { ...route, path: sidingPath, center: nearestTrackPoint(sidingPath, middle).at, projections: new Map() };
}
