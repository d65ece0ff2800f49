import { isFiniteNumber } from '../../../app/src/core/readers';
import { type NoticeText, reminderNoticeOf } from '../../../app/src/journeys/guidance/notices';
import type { Device } from '../device';
import type { LocationSource } from '../location/source';
import type { NativePlugin, Options, PluginEvents } from '../plugin';
import { createGuidanceMonitor } from './guidance-monitor';
import type { Notifier } from './notifier';

/** The `tapTarget` of all notifications about the route guidance: when the user taps one, the transport page opens. */
export const TRANSPORT_PAGE = 'guidance:';

/**
 * How often it is checked whether the reminder is due. One long timer would be late when the host's clock runs fast.
 */
const REMINDER_CHECK_MS = 1000;

type GuidanceOptions = {
  page: Window;
  device: Device;
  source: LocationSource;
  events: PluginEvents;
  notifier: Notifier;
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
export function createGuidanceServices({ page, device, source, events, notifier, currentOwner }: GuidanceOptions) {
  /**
   * Ids of the notifications that were already shown. Prevents duplicates, because the page and the background monitor
   * may report the same event.
   */
  const shownIds = new Set<string>();
  let reminderTimer: number | undefined;

  /**
   * Shows a notification, unless it was already shown, or is meant for another user than the one that uses the page
   * now.
   */
  function showOnce(id: string, { title, body }: NoticeText, owner: unknown): void {
    const pageOwner = currentOwner();
    if (owner !== pageOwner || shownIds.has(id)) return;
    shownIds.add(id);
    if (notifier.isAllowed()) notifier.show({ title, body, owner: pageOwner, tapTarget: TRANSPORT_PAGE });
  }

  const stopReminderTimer = () => page.clearInterval(reminderTimer);

  /** Replaces the reminder to change trains. A request with `cancel` only removes it. */
  function scheduleTransferReminder(request: Options): void {
    const { cancel, key, at: dueAt, owner } = request;
    stopReminderTimer();
    if (cancel === true || !isFiniteNumber(dueAt)) return;

    const showIfDue = () => {
      if (Date.now() < dueAt) return;
      stopReminderTimer();
      showOnce(`${key}|reminder`, readNoticeText(request), owner);
    };
    reminderTimer = page.setInterval(showIfDue, REMINDER_CHECK_MS);
    showIfDue();
  }

  /**
   * Cancels the reminder that is not due yet, and removes the notification if it is about the route guidance. The
   * device only shows the latest notification.
   */
  function resetNotifications(): void {
    stopReminderTimer();
    shownIds.clear();
    const tapTarget = device.state.notification?.pending;
    if (tapTarget === TRANSPORT_PAGE) notifier.removeLatest();
  }

  const monitor = createGuidanceMonitor({
    page,
    device,
    source,
    onNotice(notice, owner) {
      showOnce(notice.id, notice, owner);
      events.emit('guidanceNotice', notice);
    },
    onBoarding({ offsetSeconds, ...reminder }, departedAt, owner) {
      const dueAt = departedAt + offsetSeconds * 1000;
      const notice = reminderNoticeOf({ ...reminder, at: dueAt, estimated: true });
      scheduleTransferReminder({ ...notice, owner });
    },
  });

  const methods: NativePlugin['methods'] = {
    transferReminder: scheduleTransferReminder,
    guidanceNotice(request) {
      if (request.cancel === true) resetNotifications();
      else showOnce(String(request.id), readNoticeText(request), request.owner);
    },
    guidanceMonitoring(request) {
      // a request that only ends the monitoring has no `key` of a route
      if (typeof request.key === 'string') source.startOrEndReplay(request.key);
      monitor.update(request);
    },
    guidanceProgress: ({ owner }) => monitor.takeProgress(owner),
  };

  return { methods, resetNotifications };
}
