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

/** A traveller who is this close to the boarding stop, and moves more slowly than this, is on the platform. */
const PLATFORM = { maxMetres: 150, maxMps: 2.5 };
/** A traveller who has moved this far from the platform, and this fast, is on a train. */
const TRAIN = { minMetres: 500, minMps: 3 };

type Request = Partial<GuidanceMonitoringRequest>;

type GuidanceMonitorOptions = {
  page: Window;
  device: Device;
  source: Pick<LocationSource, 'watch'>;
  onNotice(notice: GuidanceNotice, owner: string): void;
  /** Called when the traveller has boarded a train. `departedAt` is when the train left, in epoch milliseconds. */
  onBoarding(reminder: BoardingReminder, departedAt: number, owner: string): void;
};

/** Returns the notice for a traveller who has finished a walk. */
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
  const notices = createGuidanceNotices((notice) => notice && onNotice(notice, request.owner ?? ''));
  let request: Request = {};
  let latestProgress: { owner: string; progress: NativeGuidanceProgress } | undefined;
  /** When the traveller was last on the platform of the next ride, epoch milliseconds. */
  let lastOnPlatformAt: number | undefined;
  /** The last ride that the traveller has boarded while the page was in the background. */
  let boardedRide: Ride | undefined;
  /** Defined while the traveller's position is being watched. */
  let stopWatching: (() => void) | undefined;
  let isStartingWatch = false;

  function saveProgress(progress: Pick<NativeGuidanceProgress, 'action' | 'at' | 'ride'>): void {
    const { owner = '', key = '', revision = 0 } = request;
    latestProgress = { owner, progress: { key, revision, ...progress } };
  }

  function findNextRide(): Ride | undefined {
    const rides = plannedRides(request);
    if (!boardedRide) return rides[0];
    const boardedKey = boardedRide.key;
    const boardedIndex = rides.findIndex(({ key }) => key === boardedKey);
    return rides[boardedIndex + 1];
  }

  function checkWalk(walk: WalkTarget, fix: PositionFix): void {
    const mode = walk.purpose === 'walk-transfer' ? 'transfer' : 'walk';
    const finalDestination = walk.purpose === 'walk-arrival';
    const hasArrived = detectors.walk.observe(fix, { ...walk, mode, finalDestination }).action !== null;
    if (!hasArrived) return;
    saveProgress({ action: 'arrive', at: fix.timestamp });
    notices.emit(walk.purpose, walk.key, createWalkNotice(walk));
  }

  function updateLastOnPlatform({ from }: Ride, { coords, timestamp }: PositionFix): void {
    const isNearPlatform = haversineMeters(coords, from) < PLATFORM.maxMetres;
    const isSlow = (coords.speed ?? 0) < PLATFORM.maxMps;
    // The first position counts as on the platform even if the traveller is already moving fast, because the train may
    // just be leaving.
    const isFirst = lastOnPlatformAt === undefined;
    if (isNearPlatform && (isSlow || isFirst)) lastOnPlatformAt = timestamp;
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

  function checkBoarding(ride: Ride, fix: PositionFix): void {
    updateLastOnPlatform(ride, fix);
    const isDepartureDetected = detectors.boarding.observe(fix, { ...ride, mode: 'wait' }).action !== null;
    if (!isDepartureDetected && !isOnTrain(ride, fix)) return;

    const departedAt = lastOnPlatformAt ?? fix.timestamp; // the detector notices a departure half a minute late
    const isExpectedByPage = Boolean(request.boarding) && !boardedRide;
    const progress = { action: 'board', at: departedAt } as const;
    saveProgress(isExpectedByPage ? progress : { ...progress, ride: ride.key });
    boardedRide = ride;
    lastOnPlatformAt = undefined;
    if (ride.reminder) onBoarding(ride.reminder, departedAt, request.owner ?? '');
  }

  /**
   * Whether the traveller may already have changed trains and be on the next one, still near its station. `isOnTrain`
   * confirms that only some hundred metres later.
   */
  function mayBeOnNextTrain(fix: PositionFix): boolean {
    const nextRide = findNextRide();
    if (!nextRide || lastOnPlatformAt === undefined) return false;
    return haversineMeters(nextRide.from, fix.coords) < TRAIN.minMetres;
  }

  /** Warns the traveller who has passed the exit stop of the current ride. */
  function checkExitStop(fix: PositionFix): void {
    const exitStop: Request['ride'] = boardedRide ? { ...boardedRide.to, key: boardedRide.key } : request.ride;
    if (!exitStop) return;
    const { key, name } = exitStop;
    const { overshot } = detectors.ride.observe(fix, { key, mode: 'ride', from: exitStop, to: exitStop });
    if (overshot && !mayBeOnNextTrain(fix)) notices.emit('overshot', key, noticeTexts.overshot(name));
  }

  function evaluatePosition(fix: PositionFix): void {
    if (request.walk && !boardedRide) checkWalk(request.walk, fix);
    const nextRide = findNextRide();
    if (nextRide) checkBoarding(nextRide, fix);
    checkExitStop(fix);
  }

  /** Watches the position while it is needed: for a page in the background, as long as the user allows it. */
  function updateWatch(): void {
    if (isStartingWatch) return;
    const isWanted = request.active === true && device.state.locationSession.enabled && isInBackground(page, device);
    if (!isWanted) {
      stopWatching?.();
      stopWatching = undefined;
      return;
    }
    if (stopWatching) return;

    // `watch` may report the first position before it returns. A notification for it changes the device's state, and
    // so calls this function again, before the watch could be stopped. So this is checked afterwards.
    isStartingWatch = true;
    stopWatching = source.watch((position) => {
      if ('coords' in position) evaluatePosition(position);
    });
    isStartingWatch = false;
    updateWatch();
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
    /** Returns the progress since the last call, and then forgets it. */
    takeProgress(owner: unknown): Partial<NativeGuidanceProgress> {
      if (!latestProgress || latestProgress.owner !== owner) return {};
      const { progress } = latestProgress;
      latestProgress = undefined;
      return progress;
    },
  };
}
