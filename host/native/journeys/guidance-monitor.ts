import { haversineMeters } from '../../../app/src/flights/geo-helpers';
import type { GuidanceMonitoringRequest } from '../../../app/src/journeys/guidance/bridge';
import {
  createGuidanceNotices,
  type GuidanceNotice,
  type NoticeText,
  noticeTexts,
} from '../../../app/src/journeys/guidance/notices';
import { createProgressDetector } from '../../../app/src/journeys/guidance/progress-detector';
import type {
  BoardingReminder,
  NativeGuidanceProgress,
  LaterRide as Ride,
  WalkTarget,
} from '../../../app/src/journeys/guidance/summary';
import { type Device, isInBackground } from '../device';
import type { LocationSource, PositionFix } from '../location/source';

/** The traveller counts as waiting on the platform within this distance of the boarding stop, and below this speed. */
const PLATFORM = { maxMetres: 150, maxMps: 2.5 };
/** The traveller counts as being on a train at this distance from the platform or more, and at this average speed. */
const TRAIN = { minMetres: 500, minMps: 3 };

type Request = Partial<GuidanceMonitoringRequest>;
type ExitStop = NonNullable<Request['ride']>;

type GuidanceMonitorOptions = {
  page: Window;
  device: Device;
  source: Pick<LocationSource, 'watch'>;
  onNotice(notice: GuidanceNotice, owner: string): void;
  /** Called when the traveller has boarded a train. `departedAt` is when the train left, in epoch milliseconds. */
  onBoarding(reminder: BoardingReminder, departedAt: number, owner: string): void;
};

/** Returns the text of the notification for the end of a walk, for example at a station or an airport. */
function createWalkNotice({ purpose, name }: WalkTarget): NoticeText {
  switch (purpose) {
    case 'walk-station':
      return noticeTexts.nearStation(name);
    case 'walk-transfer':
      return noticeTexts.transferWalkFinished();
    case 'walk-arrival':
      return noticeTexts.arrived(name);
  }
}

/**
 * Returns all rides that the traveller still has to board. The page sends several in advance, because it cannot update
 * them in the background.
 */
function plannedRides({ boarding, boardingReminder = null, laterRides = [] }: Request): readonly Ride[] {
  return boarding ? [{ ...boarding, reminder: boardingReminder }, ...laterRides] : laterRides;
}

/** Follows the traveller while the page is in the background. Keeps the progress until the page asks for it. */
export function createGuidanceMonitor({ page, device, source, onNotice, onBoarding }: GuidanceMonitorOptions) {
  const detectors = {
    walk: createProgressDetector(),
    boarding: createProgressDetector(),
    ride: createProgressDetector(),
  };
  const notices = createGuidanceNotices((notice) => {
    if (notice) onNotice(notice, request.owner ?? '');
  });
  let request: Request = {};
  let latestProgress: { owner: string; progress: NativeGuidanceProgress } | undefined;
  /** When the traveller was last on the platform of the next ride, epoch milliseconds. */
  let lastOnPlatformAt: number | undefined;
  /** The last ride that the traveller has boarded while the page was in the background. */
  let boardedRide: Ride | undefined;
  /** Defined while the traveller's position is being watched. */
  let stopWatching: (() => void) | undefined;
  let isUpdatingWatch = false;

  function saveProgress(progress: Pick<NativeGuidanceProgress, 'action' | 'at' | 'ride'>): void {
    const { owner = '', key = '', revision = 0 } = request;
    latestProgress = { owner, progress: { key, revision, ...progress } };
  }

  function findNextRide(): Ride | undefined {
    const rides = plannedRides(request);
    if (!boardedRide) return rides[0];
    const boardedKey = boardedRide.key;
    const boardedIndex = rides.findIndex(({ key }) => key === boardedKey);
    // if the page no longer sends the boarded ride, its index is -1, and the next ride is the first one
    return rides[boardedIndex + 1];
  }

  function reportIfWalkFinished(walk: WalkTarget, fix: PositionFix): void {
    const mode = walk.purpose === 'walk-transfer' ? 'transfer' : 'walk';
    const isFinalDestination = walk.purpose === 'walk-arrival';
    const target = { ...walk, mode, finalDestination: isFinalDestination };
    const hasArrived = detectors.walk.observe(fix, target).action !== null;
    if (!hasArrived) return;
    saveProgress({ action: 'arrive', at: fix.timestamp });
    notices.emit(walk.purpose, walk.key, createWalkNotice(walk));
  }

  function updateLastTimeOnPlatform({ from }: Ride, { coords, timestamp }: PositionFix): void {
    const isNearPlatform = haversineMeters(coords, from) < PLATFORM.maxMetres;
    const isSlow = (coords.speed ?? 0) < PLATFORM.maxMps;
    // A fast traveller near the platform is also taken to be on it if there was no earlier position there: the train
    // may just be leaving.
    const hasNoTimeYet = lastOnPlatformAt === undefined;
    if (isNearPlatform && (isSlow || hasNoTimeYet)) lastOnPlatformAt = timestamp;
  }

  /**
   * Whether the traveller has moved too far and too fast for a walk, and so must be on the train. Needed because the
   * departure detector misses some trains: in tunnels, and on lines that do not lead straight towards the next stop.
   */
  function isOnTrain({ from, to }: Ride, { coords, timestamp }: PositionFix): boolean {
    if (lastOnPlatformAt === undefined) return false;
    const hasComeCloser = haversineMeters(coords, to) < haversineMeters(from, to);
    const metresFromPlatform = haversineMeters(from, coords);
    const secondsSincePlatform = (timestamp - lastOnPlatformAt) / 1000;
    const speedMps = metresFromPlatform / secondsSincePlatform;
    return hasComeCloser && metresFromPlatform >= TRAIN.minMetres && speedMps >= TRAIN.minMps;
  }

  /** Returns when the traveller's train left, epoch milliseconds. Undefined if the traveller is not on a train yet. */
  function detectDeparture(ride: Ride, fix: PositionFix): number | undefined {
    updateLastTimeOnPlatform(ride, fix);
    const isDepartureDetected = detectors.boarding.observe(fix, { ...ride, mode: 'wait' }).action !== null;
    if (!isDepartureDetected && !isOnTrain(ride, fix)) return undefined;
    return lastOnPlatformAt ?? fix.timestamp; // the departure is noticed half a minute late
  }

  function reportIfBoarded(ride: Ride, fix: PositionFix): void {
    const departedAt = detectDeparture(ride, fix);
    if (departedAt === undefined) return;
    const progress = { action: 'board', at: departedAt } as const;
    // The page assumes that progress without a key is about `request.boarding`. The first ride is that one.
    const isRideInRequest = Boolean(request.boarding) && !boardedRide;
    saveProgress(isRideInRequest ? progress : { ...progress, ride: ride.key });
    boardedRide = ride;
    lastOnPlatformAt = undefined;
    if (ride.reminder) onBoarding(ride.reminder, departedAt, request.owner ?? '');
  }

  /**
   * Whether the traveller may already be on the next train: the traveller was on its platform, and is still so close to
   * that station that `isOnTrain` cannot tell.
   */
  function mayBeOnNextTrain({ coords }: PositionFix): boolean {
    const nextRide = findNextRide();
    const wasOnNextPlatform = nextRide !== undefined && lastOnPlatformAt !== undefined;
    return wasOnNextPlatform && haversineMeters(nextRide.from, coords) < TRAIN.minMetres;
  }

  /** Returns the stop at which the traveller has to leave the current train. */
  function findExitStop(): ExitStop | null | undefined {
    return boardedRide ? { ...boardedRide.to, key: boardedRide.key } : request.ride;
  }

  /** Notifies the traveller when the train has passed the exit stop with the traveller on board. */
  function warnIfRiddenPastExit(exitStop: ExitStop, fix: PositionFix): void {
    const { key, name } = exitStop;
    const unusedStart = exitStop; // the detector requires a start, which has no influence on `overshot`
    const { overshot } = detectors.ride.observe(fix, { key, mode: 'ride', from: unusedStart, to: exitStop });
    if (overshot && !mayBeOnNextTrain(fix)) notices.emit('overshot', key, noticeTexts.overshot(name));
  }

  function evaluatePosition(fix: PositionFix): void {
    if (request.walk && !boardedRide) reportIfWalkFinished(request.walk, fix);
    const nextRide = findNextRide();
    if (nextRide) reportIfBoarded(nextRide, fix);
    const exitStop = findExitStop();
    if (exitStop) warnIfRiddenPastExit(exitStop, fix);
  }

  /**
   * Whether the host must watch the position: only while the page requests it, the user allows it, and the page is in
   * the background. In the foreground, the page watches the position itself.
   */
  const isWatchNeeded = () =>
    request.active === true && device.state.locationSession.enabled && isInBackground(page, device);

  function startWatch(): void {
    stopWatching = source.watch((positionOrError) => {
      if ('coords' in positionOrError) evaluatePosition(positionOrError);
    });
  }

  function stopWatch(): void {
    stopWatching?.();
    stopWatching = undefined;
  }

  /** Starts or stops watching the position. */
  function updateWatch(): void {
    // `source.watch` may report a position before it returns, and that can call this function again. Ignore the nested
    // call, because the watch cannot be stopped yet. The outer call stops it below if it is no longer needed.
    if (isUpdatingWatch) return;
    isUpdatingWatch = true;
    if (isWatchNeeded() && !stopWatching) startWatch();
    if (!isWatchNeeded()) stopWatch();
    isUpdatingWatch = false;
  }
  device.subscribe(updateWatch);
  page.document.addEventListener('visibilitychange', updateWatch);

  function resetProgress(): void {
    for (const detector of Object.values(detectors)) detector.reset();
    notices.reset();
    latestProgress = undefined;
    lastOnPlatformAt = undefined;
    boardedRide = undefined;
  }

  return {
    /** Sets the step of the guidance that is monitored. */
    update(newRequest: Request): void {
      const { key, revision, owner } = newRequest;
      const isSameStep = key === request.key && revision === request.revision && owner === request.owner;
      if (!isSameStep) resetProgress();
      request = newRequest;
      updateWatch();
    },
    /**
     * Returns the latest progress of `owner`. Returns an empty object if there is none, or if it was already returned.
     */
    takeProgress(owner: unknown): Partial<NativeGuidanceProgress> {
      if (!latestProgress || latestProgress.owner !== owner) return {};
      const { progress } = latestProgress;
      latestProgress = undefined;
      return progress;
    },
  };
}
