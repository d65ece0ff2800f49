import { haversineMeters } from '../../../app/src/flights/geo-helpers';
import type { GuidanceMonitoringRequest } from '../../../app/src/journeys/guidance/bridge';
import { createGuidanceNotices, type GuidanceNotice, noticeTexts } from '../../../app/src/journeys/guidance/notices';
import { createProgressDetector } from '../../../app/src/journeys/guidance/progress-detector';
import type { BoardingReminder, NativeGuidanceProgress, WalkTarget } from '../../../app/src/journeys/guidance/summary';
import { type Device, isInBackground } from '../device';
import type { LocationSource, PositionFix } from '../location/source';

const ON_THE_PLATFORM = { metres: 150, mps: 2.5 };

type Request = Partial<GuidanceMonitoringRequest>;

type GuidanceMonitorOptions = {
  page: Window;
  device: Device;
  source: Pick<LocationSource, 'watch'>;
  onNotice(notice: GuidanceNotice, owner: string): void;
  /** `at` is when the train left, epoch ms. */
  onBoarding(reminder: BoardingReminder, at: number, owner: string): void;
};

const walkNoticeOf = ({ purpose, name }: WalkTarget) =>
  ({
    'walk-station': noticeTexts.nearStation(name),
    'walk-transfer': noticeTexts.changed(),
    'walk-arrival': noticeTexts.arrived(name),
  })[purpose];

/** Judges positions for the page while that is in the background, and keeps what it found until the page asks. */
export function createGuidanceMonitor({ page, device, source, onNotice, onBoarding }: GuidanceMonitorOptions) {
  const detectors = {
    walk: createProgressDetector(),
    boarding: createProgressDetector(),
    ride: createProgressDetector(),
  };
  const notices = createGuidanceNotices((notice) => notice && onNotice(notice, request.owner ?? ''));
  let request: Request = {};
  let found: { owner: string; progress: NativeGuidanceProgress } | undefined;
  let stop: (() => void) | undefined;
  let lastOnPlatform: number | undefined;

  function judge(fix: PositionFix): void {
    const { owner = '', key = '', revision = 0, walk, boarding, boardingReminder } = request;
    const record = (action: NativeGuidanceProgress['action'], at: number) => {
      found = { owner, progress: { key, revision, at, action } };
    };
    const hasBoarded = found?.progress.action === 'board';

    if (walk && !hasBoarded) {
      const mode = walk.purpose === 'walk-transfer' ? 'transfer' : 'walk';
      if (detectors.walk.observe(fix, { ...walk, mode, finalDestination: walk.purpose === 'walk-arrival' }).action) {
        record('arrive', fix.timestamp);
        notices.emit(walk.purpose, walk.key, walkNoticeOf(walk));
      }
    }
    if (boarding) {
      const isSlow = (fix.coords.speed ?? 0) < ON_THE_PLATFORM.mps;
      if (isSlow && haversineMeters(fix.coords, boarding.from) < ON_THE_PLATFORM.metres) lastOnPlatform = fix.timestamp;
      if (detectors.boarding.observe(fix, { ...boarding, mode: 'wait' }).action) {
        const at = lastOnPlatform ?? fix.timestamp; // it is noticed half a minute later
        record('board', at);
        if (boardingReminder) onBoarding(boardingReminder, at, owner);
      }
    }
    const ride: Request['ride'] = hasBoarded && boarding ? { ...boarding.to, key: boarding.key } : request.ride;
    if (ride && detectors.ride.observe(fix, { key: ride.key, mode: 'ride', from: ride, to: ride }).overshot)
      notices.emit('overshot', ride.key, noticeTexts.overshot(ride.name));
  }

  function follow(): void {
    const isWanted = request.active === true && device.state.locationSession.enabled && isInBackground(page, device);
    if (isWanted === (stop !== undefined)) return;
    const running = stop;
    stop = isWanted ? () => undefined : undefined; // a first fix may come at once, and change the device
    running?.();
    if (isWanted) stop = source.watch((position) => 'coords' in position && judge(position));
  }
  device.subscribe(follow);
  page.document.addEventListener('visibilitychange', follow);

  return {
    monitor(next: Request): void {
      if (next.key !== request.key || next.revision !== request.revision || next.owner !== request.owner) {
        for (const detector of Object.values(detectors)) detector.reset();
        notices.reset();
        found = undefined;
        lastOnPlatform = undefined;
      }
      request = next;
      follow();
    },
    /** It is handed back once. */
    takeProgress(owner: unknown): Partial<NativeGuidanceProgress> {
      if (!found || found.owner !== owner) return {};
      const { progress } = found;
      found = undefined;
      return progress;
    },
  };
}
