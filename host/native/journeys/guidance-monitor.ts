import { haversineMeters } from '../../../app/src/flights/geo-helpers';
import type { GuidanceMonitoringRequest } from '../../../app/src/journeys/guidance/bridge';
import { createGuidanceNotices, type GuidanceNotice, noticeTexts } from '../../../app/src/journeys/guidance/notices';
import { createProgressDetector } from '../../../app/src/journeys/guidance/progress-detector';
import type {
  BoardingReminder,
  LaterRide,
  NativeGuidanceProgress,
  WalkTarget,
} from '../../../app/src/journeys/guidance/summary';
import { type Device, isInBackground } from '../device';
import type { LocationSource, PositionFix } from '../location/source';

const PLATFORM_LIMITS = { metres: 150, mps: 2.5 };
const TRAIN_LIMITS = { metres: 500, mps: 3 };

type Request = Partial<GuidanceMonitoringRequest>;

type GuidanceMonitorOptions = {
  page: Window;
  device: Device;
  source: Pick<LocationSource, 'watch'>;
  onNotice(notice: GuidanceNotice, owner: string): void;
  /** Called when the traveller has boarded a train. `at` is the time at which the train left, in epoch milliseconds. */
  onBoarding(reminder: BoardingReminder, at: number, owner: string): void;
};

const createWalkNotice = ({ purpose, name }: WalkTarget) =>
  ({
    'walk-station': noticeTexts.nearStation(name),
    'walk-transfer': noticeTexts.transferWalkFinished(),
    'walk-arrival': noticeTexts.arrived(name),
  })[purpose];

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
  /** Defined while the traveller's position is being watched. */
  let stopWatching: (() => void) | undefined;
  let lastOnPlatform: number | undefined;
  /** The last ride that the traveller has boarded while the page was in the background. */
  let boardedRide: LaterRide | undefined;

  /**
   * Returns the next ride that the traveller has to board. The page sends several rides in advance, because it cannot
   * update them in the background.
   */
  function findNextRide(): LaterRide | undefined {
    const { boarding, boardingReminder = null, laterRides = [] } = request;
    const rides = boarding ? [{ ...boarding, reminder: boardingReminder }, ...laterRides] : laterRides;
    return rides[boardedRide ? rides.findIndex(({ key }) => key === boardedRide!.key) + 1 : 0];
  }

  /**
   * Whether the traveller has moved too far and too fast for a walk, and so must be on the train. Needed because the
   * departure detector misses some trains: in tunnels, and on lines that do not lead straight towards the next stop.
   */
  function isOnTrain({ from, to }: LaterRide, { coords, timestamp }: PositionFix): boolean {
    if (lastOnPlatform === undefined || haversineMeters(coords, to) >= haversineMeters(from, to)) return false;
    const metres = haversineMeters(from, coords);
    return metres >= TRAIN_LIMITS.metres && metres / ((timestamp - lastOnPlatform) / 1000) >= TRAIN_LIMITS.mps;
  }

  function evaluatePosition(fix: PositionFix): void {
    const { owner = '', key = '', revision = 0, walk, boarding } = request;
    const record = (progress: Pick<NativeGuidanceProgress, 'action' | 'at' | 'ride'>) => {
      latestProgress = { owner, progress: { key, revision, ...progress } };
    };

    if (walk && !boardedRide) {
      const mode = walk.purpose === 'walk-transfer' ? 'transfer' : 'walk';
      if (detectors.walk.observe(fix, { ...walk, mode, finalDestination: walk.purpose === 'walk-arrival' }).action) {
        record({ action: 'arrive', at: fix.timestamp });
        notices.emit(walk.purpose, walk.key, createWalkNotice(walk));
      }
    }
    const next = findNextRide();
    if (next) {
      const isSlow = (fix.coords.speed ?? 0) < PLATFORM_LIMITS.mps;
      const isNear = haversineMeters(fix.coords, next.from) < PLATFORM_LIMITS.metres;
      // The first position counts as on the platform even if the traveller is already moving fast, because the train
      // may just be leaving.
      if (isNear && (isSlow || lastOnPlatform === undefined)) lastOnPlatform = fix.timestamp;
      const isSeenLeaving = detectors.boarding.observe(fix, { ...next, mode: 'wait' }).action !== null;
      if (isSeenLeaving || isOnTrain(next, fix)) {
        const at = lastOnPlatform ?? fix.timestamp; // the detector notices the departure half a minute late
        record({ action: 'board', at, ...((boardedRide || !boarding) && { ride: next.key }) });
        boardedRide = next;
        lastOnPlatform = undefined;
        if (next.reminder) onBoarding(next.reminder, at, owner);
      }
    }
    const ride: Request['ride'] = boardedRide ? { ...boardedRide.to, key: boardedRide.key } : request.ride;
    if (!ride) return;
    const { overshot } = detectors.ride.observe(fix, { key: ride.key, mode: 'ride', from: ride, to: ride });
    // Near a station where the traveller changes trains, passing the stop can also mean that the traveller is already
    // on the next train. `isOnTrain` will soon notice that, so no warning is sent yet.
    const canBeNextTrain =
      next && lastOnPlatform !== undefined && haversineMeters(next.from, fix.coords) < TRAIN_LIMITS.metres;
    if (overshot && !canBeNextTrain) notices.emit('overshot', ride.key, noticeTexts.overshot(ride.name));
  }

  function updateWatch(): void {
    const isWanted = request.active === true && device.state.locationSession.enabled && isInBackground(page, device);
    if (isWanted === (stopWatching !== undefined)) return;
    if (!isWanted) {
      stopWatching?.();
      stopWatching = undefined;
      return;
    }
    // Must be defined before `watch`, which may report a position at once and so call this function again.
    stopWatching = () => undefined;
    stopWatching = source.watch((position) => 'coords' in position && evaluatePosition(position));
    updateWatch(); // ends the watch if that first position has changed the device's settings
  }
  device.subscribe(updateWatch);
  page.document.addEventListener('visibilitychange', updateWatch);

  return {
    monitor(next: Request): void {
      if (next.key !== request.key || next.revision !== request.revision || next.owner !== request.owner) {
        for (const detector of Object.values(detectors)) detector.reset();
        notices.reset();
        latestProgress = undefined;
        lastOnPlatform = undefined;
        boardedRide = undefined;
      }
      request = next;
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
