import { buildSongshan } from '../../app/src/airports/songshan/build-songshan';
import type { SongshanData } from '../../app/src/airports/songshan/scene-data';
import type { Polyline } from '../../app/src/core/plan';
import { pageClock } from '../../app/src/runtime/requests/page-clock';
import { distanceFromAirport } from '../taipei/outlines';

const NEIGHBOURHOOD_M = 1500;

/** Time on the clock tower in front of the terminal: ten past ten in Taipei, as in pictures of clocks. */
const CLOCK_TOWER_TIME_S = Date.parse('2026-01-01T10:10+08:00') / 1000;

/**
 * Builds the airport with its rivers, hills and nearest neighbours. With the whole city, the file would be too large
 * for a phone.
 */
export function buildSongshanWithNeighbours(data: SongshanData) {
  const isNear = ({ points }: { points: Polyline }) =>
    points.every((point) => distanceFromAirport(point) < NEIGHBOURHOOD_M);
  const nearData = { ...data, roads: data.roads.filter(isNear), context: data.context.filter(isNear) };

  // The model has a clock tower that shows the page's time. Without a fixed time, the file would differ on each build.
  const { nowS } = pageClock;
  pageClock.nowS = () => CLOCK_TOWER_TIME_S;
  try {
    return buildSongshan(nearData);
  } finally {
    pageClock.nowS = nowS;
  }
}
