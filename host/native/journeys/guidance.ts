import { isFiniteNumber } from '../../../app/src/core/readers';
import { type NoticeText, reminderNoticeOf } from '../../../app/src/journeys/guidance/notices';
import type { Device } from '../device';
import type { LocationSource } from '../location/source';
import type { NativePlugin, Options, PluginEvents } from '../plugin';
import { createGuidanceMonitor } from './guidance-monitor';
import type { JourneyNotices } from './notices';

/** Value of `pending` in the notifications of the route guidance. After a tap on one, the app opens the guidance. */
export const OPEN_GUIDANCE = 'guidance:';

/**
 * How often it is checked whether the reminder is due. One long timer would be late when the host's clock runs fast.
 */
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

  /** Shows a notification, unless it was already shown or belongs to another owner than this page. */
  function showOnce(id: string, { title, body }: NoticeText, owner: unknown): void {
    const pageOwner = currentOwner();
    if (owner !== pageOwner || shownIds.has(id)) return;
    shownIds.add(id);
    if (notices.isAllowed()) notices.show({ title, body, owner: pageOwner, pending: OPEN_GUIDANCE });
  }

  const cancelReminder = () => page.clearInterval(reminderTimer);

  /** Replaces the reminder to change trains. A request with `cancel` only removes it. */
  function scheduleTransferReminder(request: Options): void {
    const { cancel, key, at: dueAt, owner } = request;
    cancelReminder();
    if (cancel === true || !isFiniteNumber(dueAt)) return;

    const showIfDue = () => {
      if (Date.now() < dueAt) return;
      cancelReminder();
      showOnce(`${key}|reminder`, readNoticeText(request), owner);
    };
    reminderTimer = page.setInterval(showIfDue, REMINDER_CHECK_MS);
    showIfDue();
  }

  /**
   * Cancels the reminder that is not due yet, and removes the latest notification if it is about the route guidance.
   * The device shows no earlier ones.
   */
  function resetNotifications(): void {
    cancelReminder();
    shownIds.clear();
    const isLatestAboutGuidance = device.state.notification?.pending === OPEN_GUIDANCE;
    if (isLatestAboutGuidance) notices.removeLatest();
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
      if (typeof request.key === 'string') source.followGuidance(request.key);
      monitor.update(request);
    },
    guidanceProgress: ({ owner }) => monitor.takeProgress(owner),
  };

  return { methods, resetNotifications };
}
