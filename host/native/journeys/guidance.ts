import { isFiniteNumber } from '../../../app/src/core/readers';
import { type NoticeText, reminderNoticeOf } from '../../../app/src/journeys/guidance/notices';
import type { Device } from '../device';
import type { LocationSource } from '../location/source';
import type { NativePlugin, Options, PluginEvents } from '../plugin';
import { createGuidanceMonitor } from './guidance-monitor';
import type { JourneyNotices } from './notices';

/** Value of `pending` in notifications of the route guidance. It makes a tap on them open the guidance. */
export const GUIDANCE_PENDING = 'guidance:';

// the time is checked at this interval; one long timer would be late when the host's clock runs fast
const REMINDER_CHECK_MS = 1000;

type GuidanceOptions = {
  page: Window;
  device: Device;
  source: LocationSource;
  events: PluginEvents;
  notices: JourneyNotices;
  currentOwner(): string;
};

const readNoticeText = ({ title, body }: Options): NoticeText => ({
  title: String(title ?? ''),
  body: String(body ?? ''),
});

/**
 * Creates the part of the journeys plugin that guides travellers: notifications, a reminder to change trains, and
 * position checks in the background.
 */
export function createGuidanceServices({ page, device, source, events, notices, currentOwner }: GuidanceOptions) {
  /**
   * Ids of the notifications that were already shown. Prevents duplicates, because the page and the background monitor
   * may report the same event.
   */
  const shownIds = new Set<string>();
  let reminderTimer: number | undefined;

  function showOnce(id: string, text: NoticeText, owner: unknown): void {
    const current = currentOwner();
    if (owner !== current || shownIds.has(id)) return;
    shownIds.add(id);
    if (notices.isAllowed()) notices.showText(text, current, GUIDANCE_PENDING);
  }

  const cancelReminder = () => page.clearInterval(reminderTimer);

  function scheduleTransferReminder(request: Options): void {
    const { cancel, key, at, owner } = request;
    cancelReminder();
    if (cancel === true || !isFiniteNumber(at)) return;
    const check = () => {
      if (Date.now() < at) return;
      cancelReminder();
      showOnce(`${key}|reminder`, readNoticeText(request), owner);
    };
    reminderTimer = page.setInterval(check, REMINDER_CHECK_MS);
    check();
  }

  /** Removes all notifications of the route guidance, and cancels the reminder that is not due yet. */
  function removeNotifications(): void {
    cancelReminder();
    shownIds.clear();
    if (device.state.notification?.pending === GUIDANCE_PENDING) notices.takeLatest();
  }

  const monitor = createGuidanceMonitor({
    page,
    device,
    source,
    onNotice(notice, owner) {
      showOnce(notice.id, notice, owner);
      events.emit('guidanceNotice', notice);
    },
    onBoarding({ offsetSeconds, ...reminder }, boardedAt, owner) {
      const at = boardedAt + offsetSeconds * 1000;
      scheduleTransferReminder({ ...reminderNoticeOf({ ...reminder, at, estimated: true }), owner });
    },
  });

  const methods: NativePlugin['methods'] = {
    transferReminder: scheduleTransferReminder,
    guidanceNotice: (request) =>
      request.cancel === true
        ? removeNotifications()
        : showOnce(String(request.id), readNoticeText(request), request.owner),
    guidanceMonitoring(request) {
      // a request that only ends the monitoring has no `key` of a route
      if (typeof request.key === 'string') source.followGuidance(request.key);
      monitor.monitor(request);
    },
    guidanceProgress: ({ owner }) => monitor.takeProgress(owner),
  };

  return { methods, removeNotifications };
}
