import type { GeoPoint } from '../../../app/src/core/geo-frame';
import { distancesAlong, pointAlongPolyline } from '../../../app/src/core/plan';
import { createLocalProjection, geoPointOf } from '../../../data/rail/lon-lat';
import type { TrackPoint } from '../../native/location/tracks';

const SAMPLE_INTERVAL_S = 2;
const ACCELERATION_MPS2 = 1; // of a metro, both when starting and when braking

/**
 * Returns the metres covered after some seconds of a run, in which a train starts, cruises and brakes so that it
 * arrives on time.
 */
function metresAfter(elapsedS: number, lengthM: number, runS: number): number {
  // with little time, the train accelerates and brakes harder and does not cruise
  const rate = Math.max(ACCELERATION_MPS2, (4 * lengthM) / runS ** 2);
  const rampS = (runS - Math.sqrt(Math.max(0, runS ** 2 - (4 * lengthM) / rate))) / 2;
  if (elapsedS < rampS) return (rate * elapsedS ** 2) / 2;
  if (elapsedS > runS - rampS) return lengthM - (rate * (runS - elapsedS) ** 2) / 2;
  return rate * rampS * (elapsedS - rampS / 2);
}

export type TrackWriter = ReturnType<typeof createTrackWriter>;

/** Records a traveller's positions, one movement after the other. Times are Unix seconds. */
export function createTrackWriter(origin: GeoPoint, start: number) {
  const points: TrackPoint[] = [];
  const position = () => points[points.length - 1];
  const time = () => start + position().atS;
  const add = ({ latitude, longitude }: GeoPoint, at: number) => points.push({ latitude, longitude, atS: at - start });
  add(origin, start);

  return {
    points,
    here: position,
    time,
    waitUntil(until: number): void {
      if (until > time()) add(position(), until);
    },
    walkTo: (goal: GeoPoint, seconds: number) => void add(goal, time() + seconds),
    /**
     * Moves from stop to stop along a line. `isSilent` returns whether the phone has no position at a point and time.
     */
    rideAlong(route: readonly GeoPoint[], seconds: number, isSilent?: (place: GeoPoint, at: number) => boolean): void {
      const { toPlan, toLonLat } = createLocalProjection([route[0].longitude, route[0].latitude]);
      const line = route.map(({ longitude, latitude }) => toPlan([longitude, latitude]));
      const distances = distancesAlong(line);
      const [began, steps] = [time(), Math.ceil(seconds / SAMPLE_INTERVAL_S)];
      for (let step = 1; step <= steps; step++) {
        const elapsedS = (seconds * step) / steps;
        const metres = metresAfter(elapsedS, distances[distances.length - 1], seconds);
        add(geoPointOf(toLonLat(pointAlongPolyline(line, metres, distances).point)), began + elapsedS);
        if (isSilent?.(position(), time())) position().silent = true;
      }
    },
  };
}
