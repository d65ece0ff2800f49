import { POSE_GROUND_Y } from './aircraft-pose';
import { KMH_PER_MPS } from './motion-units';
import type { ObservedAircraft, PositionReport } from './track/observed-aircraft';
import { appendObservation } from './track/observed-track';

/** Bearing of the scene with which +x points east, so that an aircraft on course 90 flies along +x. */
export const EASTWARD_BEARING = 90;

/** An aircraft in level flight to the east at 90 m/s. */
export const report = (observed_at: number, change: Partial<PositionReport> = {}): PositionReport => ({
  id: '899001',
  observed_at,
  position: [observed_at * 90, 500, 0],
  on_ground: false,
  heading: 90,
  track: 90,
  speed_kmh: 90 * KMH_PER_MPS,
  vertical_rate: 0,
  source: 'ADS-B',
  ...change,
});

export const groundReport = (observed_at: number, x: number, speed_kmh: number): PositionReport =>
  report(observed_at, { position: [x, POSE_GROUND_Y, 0], on_ground: true, speed_kmh });

export function observed(
  reports: readonly PositionReport[],
  change: Partial<ObservedAircraft> = {},
  options: Parameters<typeof appendObservation>[2] = {},
): ObservedAircraft {
  const aircraft: ObservedAircraft = { ...report(0), history: [], ...change };
  for (const next of reports) {
    appendObservation(aircraft, next, options);
    Object.assign(aircraft, next);
  }
  return aircraft;
}
