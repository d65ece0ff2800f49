import { METRES_PER_DEGREE } from '../../../app/src/flights/geo-helpers';
import type { HostClient } from '../host-client';
import { positionOnTrack, type ReplayVariant, type TrackPoint } from './tracks';

const KEY = 'host:guidance-replay';
const NOISE_M = 2;
const STANDING_MPS = 0.1;

/**
 * A simulated trip. `course` identifies the planned route: the key of the route guidance without the number of the
 * current leg. `start` is in epoch milliseconds.
 */
type Replay = { course: string; start: number };

export type GuidanceReplay = ReturnType<typeof createGuidanceReplay>;

/** Removes the number of the leg, such as `:2`, from the end of a key. */
const withoutLeg = (key: string): string => key.slice(0, Math.max(0, key.lastIndexOf(':')));

/**
 * Returns the simulated error of a GPS receiver, in degrees. It changes slowly, as the sum of two waves with different
 * periods.
 */
const noiseDeg = (elapsedS: number, phase: number): number =>
  (NOISE_M * (Math.sin(elapsedS / 3.1 + phase) + Math.sin(elapsedS / 7.7 + 2 * phase))) / METRES_PER_DEGREE;

/**
 * Simulates the GPS positions of a traveller on the guided route, from the start of the guidance. `storage` lets the
 * simulation continue after a reload.
 */
export function createGuidanceReplay({ host, storage }: { host: HostClient; storage: Storage }) {
  let replay: Replay | undefined;
  /** The loaded tracks. The value is undefined while a track is being loaded. */
  const tracks = new Map<ReplayVariant, readonly TrackPoint[] | undefined>();
  let hasEnded = false;

  /**
   * Starts or ends the simulation. The argument identifies the leg that the page is guiding the user through. It is
   * empty if there is no guidance.
   */
  function updateReplay(keyOfGuidanceLeg: string): void {
    const course = withoutLeg(keyOfGuidanceLeg);
    if (!course) {
      if (replay) storage.removeItem(KEY);
      hasEnded = true;
      return;
    }
    const isAlreadyRunning = !hasEnded && replay?.course === course;
    if (isAlreadyRunning) return;

    const storedReplay: Replay | null = JSON.parse(storage.getItem(KEY) ?? 'null');
    replay = storedReplay?.course === course ? storedReplay : { course, start: Date.now() };
    storage.setItem(KEY, JSON.stringify(replay));
    tracks.clear();
    hasEnded = false;
  }

  function loadTrack(requested: Replay, variant: ReplayVariant): void {
    tracks.set(variant, undefined);
    const query = new URLSearchParams({ course: requested.course, start: String(requested.start), variant });
    host.call<TrackPoint[]>(`guidance-replay?${query}`).then(
      (points) => replay === requested && tracks.set(variant, points),
      (cause) => console.warn('The guidance cannot be replayed', cause),
    );
  }

  /**
   * Returns the traveller's position at a time. Returns undefined if there has been no guidance yet, or where the phone
   * has no signal.
   */
  function positionAt(time: number, variant: ReplayVariant) {
    if (replay && !tracks.has(variant)) loadTrack(replay, variant);
    const points = tracks.get(variant);
    if (!replay || !points) return undefined;
    const sinceS = (time - replay.start) / 1000;
    const elapsedS = Math.min(sinceS, points.at(-1)!.atS);
    if (points.findLast(({ atS }) => atS <= elapsedS)?.silent) return undefined;
    const { latitude, longitude, speed, heading } = positionOnTrack({ points }, elapsedS);
    return {
      latitude: latitude + noiseDeg(sinceS, 0),
      longitude: longitude + noiseDeg(sinceS, 1),
      speed,
      heading: speed > STANDING_MPS ? heading : null,
    };
  }

  return { follow: updateReplay, placeAt: positionAt };
}
