import type { GeoPoint } from '../../../app/src/core/geo-frame';
import { distancesAlong, pointAlongPolyline } from '../../../app/src/core/plan';
import { createLocalProjection, geoPointOf } from '../../../data/rail/lon-lat';
import type { TrackPoint } from '../../native/location/tracks';

const SAMPLE_INTERVAL_S = 2;
const ACCELERATION_MPS2 = 1; // how fast a metro train accelerates and brakes

/**
 * Returns how far a train has travelled `elapsedS` seconds after its departure. It accelerates, drives at a steady
 * speed, and brakes, so that it covers `lengthM` in exactly `durationS` seconds.
 */
function distanceTravelled(elapsedS: number, lengthM: number, durationS: number): number {
  // the train must accelerate at least this fast, even if it accelerates for half of the time and brakes for the rest
  const minAccelerationMps2 = (4 * lengthM) / durationS ** 2;
  const accelerationMps2 = Math.max(ACCELERATION_MPS2, minAccelerationMps2);
  // From lengthM = accelerationMps2 * acceleratingS * (durationS - acceleratingS) follow `acceleratingS` and `steadyS`,
  // the time at a steady speed.
  const steadyS = Math.sqrt(Math.max(0, durationS ** 2 - (4 * lengthM) / accelerationMps2));
  const acceleratingS = (durationS - steadyS) / 2; // braking takes as long
  const remainingS = durationS - elapsedS;

  const isAccelerating = elapsedS < acceleratingS;
  if (isAccelerating) return (accelerationMps2 * elapsedS ** 2) / 2;
  const isBraking = elapsedS > durationS - acceleratingS;
  if (isBraking) return lengthM - (accelerationMps2 * remainingS ** 2) / 2;
  const steadyMps = accelerationMps2 * acceleratingS;
  const delayByAcceleratingS = acceleratingS / 2; // an accelerating train has on average half of the steady speed
  return steadyMps * (elapsedS - delayByAcceleratingS);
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
  const add = ({ latitude, longitude }: GeoPoint, reachedAt: number) =>
    points.push({ latitude, longitude, atS: reachedAt - start });
  add(origin, start);

  return {
    points,
    here: position,
    time,
    waitUntil(until: number): void {
      if (until > time()) add(position(), until);
    },
    walkTo: (goal: GeoPoint, durationS: number) => void add(goal, time() + durationS),
    /**
     * Rides along a line from one stop to the next. `isWithoutSignal` tells whether the phone has no signal at a place
     * and time.
     */
    rideAlong(
      route: readonly GeoPoint[],
      durationS: number,
      isWithoutSignal?: (place: GeoPoint, time: number) => boolean,
    ): void {
      const { toPlan, toLonLat } = createLocalProjection([route[0].longitude, route[0].latitude]);
      const line = route.map(({ longitude, latitude }) => toPlan([longitude, latitude]));
      const distances = distancesAlong(line);
      const lengthM = distances[distances.length - 1];
      const startedAt = time();
      const sampleCount = Math.ceil(durationS / SAMPLE_INTERVAL_S);
      for (let sample = 1; sample <= sampleCount; sample++) {
        const elapsedS = (durationS * sample) / sampleCount;
        const metres = distanceTravelled(elapsedS, lengthM, durationS);
        const place = geoPointOf(toLonLat(pointAlongPolyline(line, metres, distances).point));
        add(place, startedAt + elapsedS);
        if (isWithoutSignal?.(place, time())) position().silent = true;
      }
    },
  };
}
