import { METRES_PER_DEGREE } from '../../../app/src/flights/geo-helpers';
import type { HostClient } from '../host-client';
import { positionOnTrack, type ReplayVariant, type TrackPoint } from './tracks';

const KEY = 'host:guidance-replay';
const NOISE_M = 2;
/** Speed below which a traveller has no heading. */
const MIN_MOVING_MPS = 0.1;

/**
 * A simulated trip. `course` identifies the planned route: the key of the route guidance without the number of the
 * current leg. `start` is in epoch milliseconds.
 */
type Replay = { course: string; start: number };

export type GuidanceReplay = ReturnType<typeof createGuidanceReplay>;

/**
 * Returns the key of the route to which a leg belongs: the leg's key without the number at its end, such as `:2`.
 * Returns "" for an empty key.
 */
const routeKeyOfLeg = (legKey: string): string => legKey.slice(0, Math.max(0, legKey.lastIndexOf(':')));

/**
 * Returns the simulated error of a GPS receiver, in degrees. It changes slowly, as the sum of two waves with different
 * periods. Different values of `phase` give independent errors, for latitude and longitude.
 */
const noiseDeg = (elapsedS: number, phase: number): number =>
  (NOISE_M * (Math.sin(elapsedS / 3.1 + phase) + Math.sin(elapsedS / 7.7 + 2 * phase))) / METRES_PER_DEGREE;

/**
 * Simulates the GPS positions of a traveller on the guided route, from the start of the guidance. `storage` lets the
 * simulation continue after a reload.
 */
export function createGuidanceReplay({ host, storage }: { host: HostClient; storage: Storage }) {
  /** The latest guided trip. The traveller stays on its route after the guidance has ended. */
  let replay: Replay | undefined;
  let isGuidanceActive = false;
  /** The tracks of the replay that were requested. "requested" stands for one that the host has not sent yet. */
  const trackByVariant = new Map<ReplayVariant, readonly TrackPoint[] | 'requested'>();

  /** Returns the replay of the route that ran before the page was reloaded. */
  function readStoredReplay(routeKey: string): Replay | undefined {
    const storedReplay: Replay | null = JSON.parse(storage.getItem(KEY) ?? 'null');
    return storedReplay?.course === routeKey ? storedReplay : undefined;
  }

  function startReplay(routeKey: string): void {
    const replayedRouteKey = isGuidanceActive ? replay?.course : undefined;
    if (routeKey === replayedRouteKey) return;
    replay = readStoredReplay(routeKey) ?? { course: routeKey, start: Date.now() };
    storage.setItem(KEY, JSON.stringify(replay));
    trackByVariant.clear();
    isGuidanceActive = true;
  }

  function endReplay(): void {
    if (replay) storage.removeItem(KEY);
    isGuidanceActive = false;
  }

  /**
   * Starts the simulated traveller's movement when the page starts its route guidance, and ends it when the guidance
   * ends. `legKey` identifies the leg that the page is guiding the traveller along. It is empty if there is no
   * guidance.
   */
  function startOrEndReplay(legKey: string): void {
    const routeKey = routeKeyOfLeg(legKey);
    if (routeKey) startReplay(routeKey);
    else endReplay();
  }

  function requestTrack(requestedReplay: Replay, variant: ReplayVariant): void {
    trackByVariant.set(variant, 'requested');
    const { course, start } = requestedReplay;
    const query = new URLSearchParams({ course, start: String(start), variant });
    host.call<TrackPoint[]>(`guidance-replay?${query}`).then(
      (points) => {
        const isStillCurrent = replay === requestedReplay;
        if (isStillCurrent) trackByVariant.set(variant, points);
      },
      (cause) => console.warn('The guidance cannot be replayed', cause),
    );
  }

  /** Returns the points of a track. Returns undefined until the host has sent them, and requests them once. */
  function readTrack(currentReplay: Replay, variant: ReplayVariant): readonly TrackPoint[] | undefined {
    if (!trackByVariant.has(variant)) requestTrack(currentReplay, variant);
    const track = trackByVariant.get(variant);
    return track === 'requested' ? undefined : track;
  }

  /**
   * Returns the traveller's position at a time in epoch milliseconds. Returns undefined if there has been no guidance
   * yet, while the track is being loaded, and where the phone has no signal.
   */
  function positionAt(time: number, variant: ReplayVariant) {
    if (!replay) return undefined;
    const points = readTrack(replay, variant);
    if (!points) return undefined;

    const secondsSinceStart = (time - replay.start) / 1000;
    const secondsOnTrack = Math.min(secondsSinceStart, points.at(-1)!.atS); // the traveller stays at the end
    const hasNoSignal = points.findLast(({ atS }) => atS <= secondsOnTrack)?.silent;
    if (hasNoSignal) return undefined;
    const { latitude, longitude, speed, heading } = positionOnTrack({ points }, secondsOnTrack);
    return {
      latitude: latitude + noiseDeg(secondsSinceStart, 0),
      longitude: longitude + noiseDeg(secondsSinceStart, 1),
      speed,
      heading: speed > MIN_MOVING_MPS ? heading : null,
    };
  }

  return { followGuidance: startOrEndReplay, positionAt };
}
