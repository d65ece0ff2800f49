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
 * The points of a siding in the route's direction, and the distances along the route at which the siding leaves it and
 * joins it again. `gapsM` is the sum of the gaps between the siding's ends and the route.
 */
type SidingFit = { points: RailPath['points']; leavesAt: number; rejoinsAt: number; gapsM: number };

/** Returns how a track fits as a siding of a route. Undefined if it is no siding, or belongs to the opposite route. */
function fitTrackAsSiding(track: RailPath, route: StationRoute, opposite: StationRoute): SidingFit | undefined {
  const { path, center, stop } = route;
  if (track.system !== stop.system || track.length < SIDING.minLengthM) return undefined;
  const [stationX, , stationZ] = path.sample(center);
  const tips = [track.points[0], track.points.at(-1)!];
  const isFarAway = tips.some(([x, , z]) => Math.hypot(x - stationX, z - stationZ) > track.length);
  if (isFarAway) return undefined;
  const [first, last] = tips.map((tip) => {
    const { at: distanceAlong, distance: gapM } = nearestTrackPoint(path, tip);
    return { distanceAlong, gapM };
  });
  if (Math.max(first.gapM, last.gapM) > SIDING.maxOffsetM) return undefined;

  const isReversed = first.distanceAlong > last.distanceAlong;
  const [start, end] = isReversed ? [last, first] : [first, last];
  const passesStation = start.distanceAlong < center && end.distanceAlong > center;
  const detour = Math.abs(track.length / (end.distanceAlong - start.distanceAlong) - 1);
  const gapsM = start.gapM + end.gapM;
  const gapsToOppositeM = tips.reduce((sum, tip) => sum + nearestTrackPoint(opposite.path, tip).distance, 0);
  if (!passesStation || detour > SIDING.maxDetour || gapsToOppositeM < gapsM) return undefined;
  return {
    points: isReversed ? track.points.toReversed() : track.points,
    leavesAt: start.distanceAlong - TURNOUT_RATIO * start.gapM,
    rejoinsAt: end.distanceAlong + TURNOUT_RATIO * end.gapM,
    gapsM,
  };
}

/**
 * Returns the route with the siding in place of the main track through the station. The siding leaves the line before
 * the station and joins it again behind.
 */
export function findRouteThroughSiding(
  route: StationRoute,
  opposite: StationRoute,
  tracks: readonly RailPath[],
): StationRoute | undefined {
  const { path, center } = route;
  const sidings = tracks.flatMap((track) => fitTrackAsSiding(track, route, opposite) ?? []);
  const [nearest] = sidings.sort((a, b) => a.gapsM - b.gapsM);
  if (!nearest) return undefined;
  const { points, leavesAt, rejoinsAt } = nearest;
  const before = path.points.filter((_, i) => path.distances[i] < leavesAt);
  const after = path.points.filter((_, i) => path.distances[i] > rejoinsAt);
  const sidingPath = createTrackPath({ points: [...before, ...points, ...after] });
  const sidingCenter = nearestTrackPoint(sidingPath, path.sample(center)).at;
  return { ...route, path: sidingPath, center: sidingCenter, projections: new Map() };
}
