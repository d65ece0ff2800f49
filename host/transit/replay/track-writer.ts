import type { GeoPoint } from '../../../app/src/core/geo-frame';
import { distancesAlong, pointAlongPolyline } from '../../../app/src/core/plan';
import { createLocalProjection, geoPointOf } from '../../../data/rail/lon-lat';
import type { TrackPoint } from '../../native/location/tracks';

const SAMPLE_S = 2;
const ACCELERATION_MPS2 = 1; // of a metro, starting and braking alike

/** Metres covered after some seconds of a run that starts, cruises and brakes, and ends on time. */
function metresAfter(elapsedS: number, lengthM: number, runS: number): number {
  const rate = Math.max(ACCELERATION_MPS2, (4 * lengthM) / runS ** 2); // a tight timetable leaves no time to cruise
  const rampS = (runS - Math.sqrt(Math.max(0, runS ** 2 - (4 * lengthM) / rate))) / 2;
  if (elapsedS < rampS) return (rate * elapsedS ** 2) / 2;
  if (elapsedS > runS - rampS) return lengthM - (rate * (runS - elapsedS) ** 2) / 2;
  return rate * rampS * (elapsedS - rampS / 2);
}

export type TrackWriter = ReturnType<typeof createTrackWriter>;

/** Writes down where a traveller is, one movement after the other. Times are Unix seconds. */
export function createTrackWriter(origin: GeoPoint, start: number) {
  const points: TrackPoint[] = [];
  const here = () => points[points.length - 1];
  const time = () => start + here().atS;
  const add = ({ latitude, longitude }: GeoPoint, at: number) => points.push({ latitude, longitude, atS: at - start });
  add(origin, start);

  return {
    points,
    here,
    time,
    standUntil(until: number): void {
      if (until > time()) add(here(), until);
    },
    walkTo: (goal: GeoPoint, seconds: number) => void add(goal, time() + seconds),
    /** From stop to stop along a line. `isSilent` says where and when the receiver hears nothing. */
    run(way: readonly GeoPoint[], seconds: number, isSilent?: (place: GeoPoint, at: number) => boolean): void {
      const { toPlan, toLonLat } = createLocalProjection([way[0].longitude, way[0].latitude]);
      const line = way.map(({ longitude, latitude }) => toPlan([longitude, latitude]));
      const distances = distancesAlong(line);
      const [began, steps] = [time(), Math.ceil(seconds / SAMPLE_S)];
      for (let step = 1; step <= steps; step++) {
        const elapsedS = (seconds * step) / steps;
        const metres = metresAfter(elapsedS, distances[distances.length - 1], seconds);
        add(geoPointOf(toLonLat(pointAlongPolyline(line, metres, distances).point)), began + elapsedS);
        if (isSilent?.(here(), time())) here().silent = true;
      }
    },
  };
}
