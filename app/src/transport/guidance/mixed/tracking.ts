import { type GuidanceNotices, noticeTexts } from '../../../journeys/guidance/notices';
import {
  createProgressDetector,
  isReliableObservation,
  type ProgressObservation,
} from '../../../journeys/guidance/progress-detector';
import type { JourneyLeg } from '../../../journeys/routes/journey-answers';
import type { AppGeolocation, LocationSettings, PositionFix } from '../../../runtime/location/device-location';
import { isSeen } from '../../../runtime/page/sight';
import { announceLocation, WATCH_OPTIONS } from '../common';
import { createWhereaboutsFinder, type Whereabouts } from '../whereabouts';
import { type Course, firstRideFrom, legOf, nextRideOf, noticeKeyOf, phaseOf, ridesFrom } from './course';

type Options = {
  settings: LocationSettings;
  geolocation: AppGeolocation;
  notices: GuidanceNotices;
  current(): Course | null;
  onRidingFix(course: Course, fix: PositionFix): void;
  onBoard(course: Course): void;
  onArrive(course: Course): void;
  /** The traveller is elsewhere on the way than the guidance knows. */
  onFound(course: Course, place: Whereabouts): void;
  refresh(): void;
};

const beliefOf = (course: Course): string => `${noticeKeyOf(course)}:${phaseOf(course)}`;

/** Watches the position for the end of the current leg and, beside that, for the boarding of the next ride. */
export function createTracking({
  settings,
  geolocation,
  notices,
  current,
  onRidingFix,
  onBoard,
  onArrive,
  onFound,
  refresh,
}: Options) {
  const legDetector = createProgressDetector();
  const boardingDetector = createProgressDetector();
  const whereabouts = createWhereaboutsFinder();
  let watch: { id?: number } | undefined;
  let requests = 0;

  const mayWatch = (course: Course | null): course is Course =>
    course?.trackingApproved === true && legOf(course) !== undefined && settings.state.enabled && isSeen();

  function interrupt(): void {
    legDetector.interrupt();
    boardingDetector.interrupt();
    whereabouts.clear();
  }

  function stop(): void {
    if (watch?.id !== undefined) geolocation.clearWatch(watch.id);
    watch = undefined;
    interrupt();
  }

  function observeBoarding(course: Course, fix: PositionFix): ProgressObservation | undefined {
    const ride = nextRideOf(course);
    if (!ride) return void boardingDetector.reset();
    const { from, to } = ride.leg;
    return boardingDetector.observe(fix, { key: noticeKeyOf(course, `vehicle:${ride.index}`), mode: 'wait', from, to });
  }

  function observeLeg(course: Course, { mode, from, to }: JourneyLeg, fix: PositionFix): ProgressObservation {
    const phase = phaseOf(course);
    return legDetector.observe(fix, {
      key: beliefOf(course),
      mode: phase === 'waiting' ? 'wait' : mode,
      from,
      to,
      finalDestination: mode === 'walk' && !firstRideFrom(course, course.leg),
    });
  }

  /** Whether the traveller was found elsewhere than the guidance had them. */
  function makeUpFor(course: Course, fix: PositionFix): boolean {
    const [leg, phase] = [legOf(course)!, phaseOf(course)];
    const isRiding = phase === 'riding';
    const rides = ridesFrom(course, course.leg);
    const current = isRiding ? rides.shift() : undefined;
    const endsAt = course.boardedAt + leg.duration_seconds * 1000;
    const { isOnLine, hasLeft } = whereabouts.follow(current, endsAt, fix);
    const place = whereabouts.find(
      {
        key: beliefOf(course),
        rides: isOnLine && Date.now() < endsAt ? [] : rides,
        awaitsFirst: !isRiding,
        hasSetOut: course.leg > 0,
        isOnLineBefore: isOnLine,
      },
      fix,
    );
    if (place) onFound(course, place);
    else if (hasLeft && !course.overshot) onArrive(course);
    else return false;
    return true;
  }

  function onFix(course: Course, fix: PositionFix): void {
    const [leg, phase, key] = [legOf(course)!, phaseOf(course), noticeKeyOf(course)];
    if (phase === 'riding') onRidingFix(course, fix);
    const boarding = phase === 'riding' ? undefined : observeBoarding(course, fix);
    if (boarding?.action === 'board') {
      onBoard(course);
      return;
    }
    const seen = (phase === 'waiting' && boarding) || observeLeg(course, leg, fix);
    if (isReliableObservation(seen)) {
      course.lastReliableFix = fix;
      announceLocation();
    }
    const isNews = seen.status !== course.gpsStatus || seen.overshot !== course.overshot;
    course.gpsStatus = seen.status;
    course.overshot = seen.overshot;
    if (seen.overshot) notices.emit('overshot', key, noticeTexts.overshot(leg.to.name, '請確認目前位置並修正行程。'));
    notices.weak(seen.status === 'weak', key);
    if (seen.action === 'board') onBoard(course);
    else if (seen.action === 'arrive') onArrive(course);
    else if (!makeUpFor(course, fix) && isNews) refresh();
  }

  /** When the positions end: the awaited ride had most likely set off. */
  function concludeBoarding(course: Course): void {
    const place = whereabouts.takeLikely(beliefOf(course));
    if (place) onFound(course, place);
  }

  function onFailure(course: Course): void {
    concludeBoarding(course);
    interrupt();
    course.gpsStatus = 'weak';
    notices.weak(true, noticeKeyOf(course));
    refresh();
  }

  /** Starts the watch where it may run, and stops it where not. */
  function sync(): void {
    const course = current();
    if (!mayWatch(course)) stop();
    else if (!watch) {
      const own: { id?: number } = {};
      watch = own;
      course.gpsStatus = 'locating';
      own.id = geolocation.watchPosition(
        (fix) => watch === own && mayWatch(course) && onFix(course, fix),
        () => watch === own && onFailure(course),
        WATCH_OPTIONS,
      );
    }
  }

  async function ask(course: Course): Promise<void> {
    if (course.consentPending) return;
    if (course.trackingApproved) return sync();
    const request = ++requests;
    course.consentPending = true;
    refresh();
    const isApproved = await settings.requestGuidanceTracking().catch(() => false);
    if (request !== requests || current() !== course) return;
    course.consentPending = false;
    course.trackingApproved = isApproved;
    course.gpsStatus = isApproved ? 'tracking' : 'off';
    sync();
    refresh();
  }

  const unsubscribe = settings.subscribe(({ enabled }) => {
    const course = current();
    if (enabled || !course?.trackingApproved) return;
    requests += 1;
    Object.assign(course, {
      trackingApproved: false,
      consentPending: false,
      lastReliableFix: null,
      gpsStatus: 'off',
    } satisfies Partial<Course>);
    stop();
    refresh();
  });

  return {
    sync,
    ask,
    setOut: whereabouts.setOut,
    resetLeg: () => legDetector.reset(),
    resetBoarding: () => boardingDetector.reset(),
    concludeBoarding,
    dispose: unsubscribe,
  };
}
