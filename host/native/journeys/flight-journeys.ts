import { taipeiDate } from '../../../app/src/core/taipei-time';
import { journeyServiceDate, upcomingTracks } from '../../../app/src/journeys/flight-keys';
import type { JourneyFlight, JourneyState } from '../../../app/src/journeys/journey-state';
import { deviceClock } from '../../../app/src/runtime/page/device-clock';
import { type Device, isInBackground } from '../device';
import type { Dialogs } from '../dialogs';
import type { HostClient } from '../host-client';
import type { LocationSource } from '../location/source';
import { createPluginEvents, type NativePlugin } from '../plugin';
import { createGuidanceServices, GUIDANCE_PENDING } from './guidance';
import { createJourneyNotices, pendingActionOf } from './notices';
import {
  type Change,
  createJourneyState,
  type JourneysRecord,
  nextReminderTime,
  raiseDueReminders,
  readOwnerRecord,
  refuse,
  type StoredJourney,
  startChange,
} from './record';
import { applyMapRows, applySchedule, readBoard } from './schedules';
import { journeyUpdates } from './updates';

const REMINDER_CHECK_MS = 5000;
const BACKGROUND_CHECK_MS = 15 * 60_000;
const SCHEDULE_MS = 15_000;
const MAX_ATTEMPTS = 5;

type FlightJourneysOptions = {
  page: Window;
  host: HostClient;
  device: Device;
  dialogs: Dialogs;
  source: LocationSource;
  fetcher: typeof fetch;
};

/**
 * Returns the query that finds a flight. An airport's board lists only the current day, so flights of other days are
 * looked up by code and date.
 */
function scheduleQuery(flight: JourneyFlight, today: string): string {
  const { airport, code, operating_code, flight_display } = flight;
  const date = journeyServiceDate(flight);
  const lookup = { view: 'lookup', code: code || operating_code || flight_display || '', date };
  return new URLSearchParams({ airport, ...(date !== today && lookup) }).toString();
}

/**
 * Returns the journey as if its flight were not cancelled. Used to refresh cancelled flights as well, because they may
 * be reinstated, for example after a typhoon.
 */
const withoutCancellation = (track: StoredJourney): StoredJourney => ({
  ...track,
  flight: { ...track.flight, cancelled: false },
});

/**
 * Simulates the plugin that keeps the user's journeys. It reminds the user of flights and reports changes by
 * notifications. The host stores the journeys by owner.
 */
export function createFlightJourneys({ page, host, device, dialogs, source, fetcher }: FlightJourneysOptions) {
  const events = createPluginEvents();
  const notices = createJourneyNotices({ page, device, dialogs, onTap: () => void tapNotification() });
  const guidance = createGuidanceServices({ page, device, source, events, notices, currentOwner: () => owner });
  /**
   * Owner of the journeys on this page. Not read from `device` each time, because another browser window may show
   * another owner's journeys.
   */
  let owner = device.state.tripsOwner;
  let lastCall: Promise<unknown> = Promise.resolve();
  let reminderDue = Number.POSITIVE_INFINITY;
  let checksBackground = false;
  /**
   * Returns the host's time, which decides when reminders are due. It is correct after the first response of the host.
   */
  const hostNowMs = () => Math.round(host.clock.nowS() * 1000);
  let lastCheck = deviceClock.now();

  /** Runs calls one after the other, so that each starts with the record that the previous one has saved. */
  function runInOrder<Answer>(work: () => Promise<Answer>): Promise<Answer> {
    const answer = lastCall.then(work);
    lastCall = answer.catch(() => undefined);
    return answer;
  }

  /** Changes a copy of the stored record and saves it. If `work` throws an error, nothing is saved. */
  async function changeRecord(work: (change: Change) => void): Promise<JourneyState> {
    for (let attempt = 1; ; attempt++) {
      const stored = await host.call<JourneysRecord | null>('journeys');
      const draft = startChange(stored, owner, hostNowMs());
      const before = JSON.stringify(draft.record);
      work(draft);
      raiseDueReminders(draft);
      if (JSON.stringify(draft.record) !== before) {
        draft.record.revision += 1;
        const { status, ok } = await host.send('journeys', { method: 'PUT', body: draft.record });
        // another page has changed the record in the meantime: try again with the new one
        if (status === 409 && attempt < MAX_ATTEMPTS) continue;
        if (!ok) refuse('行程無法儲存，請稍後重試。');
      }
      applyChange(draft);
      return createJourneyState(draft, notices.isAllowed());
    }
  }

  function applyChange({ ownerData, newEvents, record }: Change): void {
    reminderDue = nextReminderTime(ownerData);
    checksBackground = ownerData.background && record.network;
    if (!ownerData.notifications || !notices.isAllowed()) return;
    for (const event of newEvents) notices.show(event, owner);
  }

  async function readSchedule(query: string) {
    const response = await fetcher(`/api/schedule?${query}`, {
      cache: 'no-store',
      signal: AbortSignal.timeout(SCHEDULE_MS),
    });
    if (!response.ok) throw new Error(`The schedule ${query} is not available: ${response.status}`);
    return readBoard(await response.json());
  }

  /** Loads the latest flight data for all journeys that are not over yet. */
  async function refresh(): Promise<JourneyState> {
    lastCheck = deviceClock.now();
    const record = await host.call<JourneysRecord | null>('journeys');
    const now = hostNowMs();
    const stored = startChange(record, owner, now); // only read here; the change itself is made below
    const upcoming = upcomingTracks(stored.ownerData.tracks.map(withoutCancellation), now);
    const today = taipeiDate(now);
    const queries = [...new Set(upcoming.map(({ flight }) => scheduleQuery(flight, today)))];
    const isOnline = stored.record.network && device.state.network !== 'offline';
    const answers = await Promise.allSettled(isOnline ? queries.map(readSchedule) : []);
    const boards = answers.flatMap((answer) => (answer.status === 'fulfilled' ? [answer.value] : []));
    if (answers.length && !boards.length) refuse('航班資料暫時無法更新，請稍後重試。');
    return changeRecord((draft) => {
      for (const board of boards) applySchedule(draft, board);
    });
  }

  async function tapNotification(): Promise<void> {
    const tapped = notices.takeLatest();
    if (!tapped) return;
    const isGuidance = tapped.pending === GUIDANCE_PENDING;
    const pendingFields = isGuidance ? { pendingTransport: true as const } : { pending: tapped.pending };
    await runInOrder(() =>
      changeRecord(({ record }) => {
        const own = readOwnerRecord(record, tapped.owner);
        for (const event of own.events) if (pendingActionOf(event) === tapped.pending) event.read = true;
        record.owners = { ...record.owners, [tapped.owner]: { ...own, ...pendingFields } };
      }),
    );
    if (device.state.background) device.set({ background: false });
    events.emit(isGuidance ? 'openTransport' : 'openJourney', {});
  }

  const logError = (cause: unknown) => console.warn('The trips were not looked after', cause);

  page.setInterval(() => {
    if (hostNowMs() >= reminderDue) {
      // prevents further requests until the response contains the time of the next reminder
      reminderDue = Number.POSITIVE_INFINITY;
      runInOrder(() => changeRecord(() => undefined)).catch(logError);
    } else if (isInBackground(page, device) && checksBackground && deviceClock.now() - lastCheck >= BACKGROUND_CHECK_MS)
      runInOrder(refresh).catch(logError);
  }, REMINDER_CHECK_MS);

  const plugin: NativePlugin = {
    name: 'FlightJourneys',
    events,
    methods: {
      ...guidance.methods,
      scope({ owner: next }) {
        return runInOrder(() => {
          if (typeof next !== 'string' || next.length > 320) return refuse('無法辨識行程的帳戶。');
          if (next !== owner) {
            notices.takeLatest(); // remove the notification, which belongs to the previous owner
            guidance.removeNotifications();
            owner = next;
            device.set({ tripsOwner: owner });
          }
          return changeRecord(() => undefined);
        });
      },
      state: () =>
        runInOrder(() =>
          changeRecord(({ ownerData, response }) => {
            response.pending = ownerData.pending ?? null;
            response.pendingTransport = ownerData.pendingTransport === true;
            delete ownerData.pending; // the app must open each notification only once
            delete ownerData.pendingTransport;
          }),
        ),
      update: ({ action, data }) =>
        runInOrder(() =>
          changeRecord((draft) => {
            const name = String(action);
            if (!Object.hasOwn(journeyUpdates, name)) refuse('不支援這項行程操作。');
            journeyUpdates[name]!(draft, (data ?? {}) as Record<string, unknown>);
          }),
        ),
      mapUpdates: ({ rows }) => runInOrder(() => changeRecord((draft) => applyMapRows(draft, rows))),
      ingest: ({ payload }) => runInOrder(() => changeRecord((draft) => applySchedule(draft, readBoard(payload)))),
      refresh: () => runInOrder(refresh),
      enableNotifications: () =>
        runInOrder(async () => {
          await notices.askPermission();
          return changeRecord(({ ownerData }) => {
            ownerData.notifications = true;
          });
        }),
      previewSound: () => notices.playChime(),
      notificationSettings: () => notices.openSettings(),
    },
  };

  return { plugin, tapNotification };
}
