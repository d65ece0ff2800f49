import type { GeoPoint } from '../../../app/src/core/geo-frame';
import { distancesAlong, pointAlongPolyline } from '../../../app/src/core/plan';
import { createLocalProjection, geoPointOf } from '../../../data/rail/lon-lat';
import type { TrackPoint } from '../../native/location/tracks';

const SAMPLE_INTERVAL_S = 2;
const ACCELERATION_MPS2 = 1; // how fast a metro train accelerates and brakes

/**
 * Returns how far a train has travelled `elapsedS` seconds after its departure. It accelerates, drives at a steady
 * speed, and brakes, so that it covers `lengthM` in exactly `runS` seconds.
 */
function metresAfter(elapsedS: number, lengthM: number, runS: number): number {
  // if the time is short, the train accelerates and brakes harder, without a steady speed in between
  const rate = Math.max(ACCELERATION_MPS2, (4 * lengthM) / runS ** 2);
  const rampS = (runS - Math.sqrt(Math.max(0, runS ** 2 - (4 * lengthM) / rate))) / 2;
  if (elapsedS < rampS) return (rate * elapsedS ** 2) / 2;
  if (elapsedS > runS - rampS) return lengthM - (rate * (runS - elapsedS) ** 2) / 2;
  return rate * rampS * (elapsedS - rampS / 2);
}

export type TrackWriter = ReturnType<typeof createTrackWriter>;

/**
 * Creates a writer for the track of a traveller. Its functions such as `walkTo` each append one movement. Times are
 * Unix seconds.
 */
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
     * Rides along a line from one stop to the next. `isSilent` tells whether the phone has no signal at a place and
     * time.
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
