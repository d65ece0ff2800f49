import { isFiniteNumber } from '../../core/readers';
import { pageNow } from '../../runtime/requests/page-clock';
import { currentRuntime } from '../../runtime/runtime-object';
import type { WalkPurpose } from './summary';

// The native app shows these notices while the page is hidden.

const REMINDER_STEP_MS = 3000; // Times are rounded to this step, so that small changes do not send a reminder again.
const WEAK_SIGNAL = { afterMs: 15_000, cooldownMs: 300_000 };

export type NoticeText = { title: string; body: string };

/** `at` is in Unix milliseconds. */
export type Reminder = {
  key: string;
  station: string;
  at: number;
  estimated: boolean;
  /** The line or vehicle to change to. */
  nextService?: string;
  stale?: boolean;
  atEnd?: boolean;
};
export type TransferReminderNotice = Reminder & NoticeText;
export type DueReminder = Reminder & { text: string };

export type GuidanceNoticeKind = WalkPurpose | 'overshot' | 'location-weak' | 'route-updated' | 'route-update-failed';
export type GuidanceNotice = NoticeText & { id: string; kind: GuidanceNoticeKind };

/** Receives a notice, or null to withdraw the pending one. */
export type NoticeHandler<Notice> = (notice: Notice | null) => unknown;
export type NoticeHandlers = {
  onTransferReminder?: NoticeHandler<TransferReminderNotice>;
  onGuidanceNotice?: NoticeHandler<GuidanceNotice>;
};

/** Texts of notices that all kinds of guidance send. */
export const noticeTexts = {
  nearStation: (name: string | undefined): NoticeText => ({
    title: '已接近上車站',
    body: `已接近 ${name || '上車站'}，請依指標前往候車處。`,
  }),
  transferWalkFinished: (body = '請確認下一段交通工具、月台與行車方向。'): NoticeText => ({
    title: '步行轉乘完成',
    body,
  }),
  arrived: (name?: string): NoticeText => ({
    title: '已抵達目的地',
    body: `${name ? `已抵達 ${name}，` : ''}本趟引導已完成。`,
  }),
  overshot: (name: string | undefined, advice = '請確認目前位置。'): NoticeText => ({
    title: '疑似坐過站',
    body: `疑似坐過 ${name || '下車站'}，${advice}`,
  }),
};

const prepareToAlightText = ({ estimated, station }: Reminder): string =>
  `${estimated ? '推估' : ''}下一站 ${station}，請準備下車`;

export function reminderNoticeOf(reminder: Reminder): TransferReminderNotice {
  const transferText = reminder.nextService ? `，轉乘 ${reminder.nextService}` : '轉乘';
  return { ...reminder, title: '準備下車轉乘', body: `${prepareToAlightText(reminder)}${transferText}。` };
}

/** Passes a notice on. Never rejects, because a failure must not stop the guidance: it is only logged. */
async function deliverNotice<Notice>(handler: NoticeHandler<Notice>, notice: Notice | null): Promise<void> {
  try {
    await handler(notice);
  } catch (cause) {
    console.warn('A notice of the guidance was not delivered', cause);
  }
}

const withdrawNotice = (handler: NoticeHandler<never>): Promise<void> => deliverNotice(handler, null);

const isUsableReminder = (reminder: Reminder | null | undefined): reminder is Reminder =>
  typeof reminder?.key === 'string' &&
  Boolean(reminder.station) &&
  isFiniteNumber(reminder.at) &&
  !reminder.stale &&
  !reminder.atEnd;

export type TransferReminder = ReturnType<typeof createTransferReminder>;

/**
 * Reminds the passenger to get off and change trains. The native app gets the reminder in advance, and gets it again
 * whenever its time or text changes, until it is due.
 */
export function createTransferReminder(
  handler: NoticeHandler<TransferReminderNotice> = (notice) => currentRuntime()?.notifyTransferReminder?.(notice),
) {
  const dueKeys = new Set<string>();
  let currentReminder: Reminder | null = null;
  /** What the native app knows of the reminder, to detect changes. Empty if it has none. */
  let sentContent = '';

  function withdrawReminder(): void {
    if (sentContent) void withdrawNotice(handler);
    currentReminder = null;
    sentContent = '';
  }

  /** Sends the reminder to the native app, which shows it when it is due. Does nothing if it has not changed. */
  function sendReminderIfChanged(reminder: Reminder): void {
    const { key, station, nextService, at, estimated } = reminder;
    const content = JSON.stringify([key, station, nextService, Math.floor(at / REMINDER_STEP_MS), estimated]);
    if (content === sentContent) return;
    sentContent = content;
    void deliverNotice(handler, reminderNoticeOf(reminder));
  }

  /**
   * Replaces the current reminder. Returns it with its text if it is due now, otherwise null. The page shows it in
   * addition to the native app's notification.
   */
  function updateReminder(reminder: Reminder | null | undefined, now = pageNow()): DueReminder | null {
    if (!isUsableReminder(reminder)) {
      withdrawReminder();
      return null;
    }
    currentReminder = reminder;
    const { key, nextService, at } = reminder;
    const wasDueBefore = dueKeys.has(key);
    if (!wasDueBefore) sendReminderIfChanged(reminder);
    const isDue = at <= now;
    if (!isDue) return null;
    dueKeys.add(key);
    return { ...reminder, text: `${prepareToAlightText(reminder)}轉乘${nextService ? ` ${nextService}` : ''}。` };
  }

  return {
    update: updateReminder,
    clear: withdrawReminder,
    reset(): void {
      withdrawReminder();
      dueKeys.clear();
    },
    get current() {
      return currentReminder;
    },
  };
}

export type GuidanceNotices = ReturnType<typeof createGuidanceNotices>;

/** Sends each notice only once. */
export function createGuidanceNotices(
  handler: NoticeHandler<GuidanceNotice> = (notice) => currentRuntime()?.notifyGuidanceNotice?.(notice),
) {
  const sentIds = new Set<string>();
  const lastSentByKind = new Map<GuidanceNoticeKind, number>();
  let weakSignalPeriod: { key: string; since: number } | undefined;

  function emit(
    kind: GuidanceNoticeKind,
    key: string,
    { title, body }: NoticeText,
    { cooldown = 0, now = pageNow() } = {},
  ): boolean {
    const id = `${key}|${kind}`;
    if (sentIds.has(id) || now - (lastSentByKind.get(kind) ?? -Infinity) < cooldown) return false;
    sentIds.add(id);
    lastSentByKind.set(kind, now);
    void deliverNotice(handler, { id, kind, title, body });
    return true;
  }

  function notifyIfSignalStaysWeak(isWeak: boolean, key: string, now = pageNow()): void {
    if (!isWeak) weakSignalPeriod = undefined;
    else if (weakSignalPeriod?.key !== key) weakSignalPeriod = { key, since: now };
    else if (now - weakSignalPeriod.since >= WEAK_SIGNAL.afterMs)
      emit(
        'location-weak',
        `${key}:${Math.floor(weakSignalPeriod.since / 1000)}`,
        { title: '定位訊號不足', body: '暫時無法確認目前進度，請留意站內或車內廣播。' },
        { cooldown: WEAK_SIGNAL.cooldownMs, now },
      );
  }

  function withdrawAndForgetNotices(): void {
    sentIds.clear();
    lastSentByKind.clear();
    weakSignalPeriod = undefined;
    void withdrawNotice(handler);
  }

  return { emit, weak: notifyIfSignalStaysWeak, reset: withdrawAndForgetNotices };
}
