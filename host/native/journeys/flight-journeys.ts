import { taipeiDate } from '../../../app/src/core/taipei-time';
import type { SchedulePayload } from '../../../app/src/flights/schedule-payload';
import { journeyServiceDate, upcomingTrips } from '../../../app/src/journeys/flight-keys';
import type { JourneyFlight, JourneyState } from '../../../app/src/journeys/journey-state';
import { deviceClock } from '../../../app/src/runtime/page/device-clock';
import { type Device, isInBackground } from '../device';
import type { Dialogs } from '../dialogs';
import type { HostClient } from '../host-client';
import type { LocationSource } from '../location/source';
import { createPluginEvents, type NativePlugin, type Options } from '../plugin';
import { createGuidanceServices, TRANSPORT_PAGE } from './guidance';
import { createNotifier, tapTargetOf } from './notifier';
import {
  addDueReminders,
  copyOrCreateRecord,
  createJourneyState,
  createJourneysDraft,
  findNextReminderTime,
  getOrAddOwnerRecord,
  type JourneysDraft,
  type JourneysRecord,
  NO_REMINDER,
  type OwnerRecord,
  readOwnerRecord,
  type StoredJourney,
  userError,
} from './record';
import { applyBoard, readBoard, updateMapEvents } from './schedules';
import { journeyUpdates } from './updates';

/** How often it is checked whether a reminder or a refresh in the background is due. */
const CHECK_INTERVAL_MS = 5000;
const BACKGROUND_REFRESH_MS = 15 * 60_000;
const BOARD_TIMEOUT_MS = 15_000;
const MAX_SAVE_ATTEMPTS = 5;
const NOT_SAVED = '行程無法儲存，請稍後重試。';
const MAX_OWNER_LENGTH = 320; // maximum length of an e-mail address

type FlightJourneysOptions = {
  page: Window;
  host: HostClient;
  device: Device;
  dialogs: Dialogs;
  source: LocationSource;
  fetcher: typeof fetch;
};

/**
 * Returns the query for the board that lists a flight. An airport's board has only the flights of the current day, so
 * flights of other days are looked up by code and date.
 */
function boardQuery(flight: JourneyFlight, today: string): string {
  const { airport, code, operating_code, flight_display } = flight;
  const date = journeyServiceDate(flight);
  if (date === today) return new URLSearchParams({ airport }).toString();
  const flightCode = code || operating_code || flight_display || '';
  return new URLSearchParams({ airport, view: 'lookup', code: flightCode, date }).toString();
}

/**
 * Returns the queries for the boards that are needed to update these journeys. Leaves out flights that are over.
 * Includes cancelled flights, because they may be reinstated, for example after a typhoon.
 */
function findBoardQueries(journeys: readonly StoredJourney[], now: number): string[] {
  // `upcomingTrips` leaves out cancelled flights, so it gets copies that are not cancelled
  const uncancelledCopies = journeys.map(({ flight }) => ({ flight: { ...flight, cancelled: false } }));
  const today = taipeiDate(now);
  const queries = upcomingTrips(uncancelledCopies, now).map(({ flight }) => boardQuery(flight, today));
  return [...new Set(queries)];
}

/**
 * Records that the user has tapped a notification about a journey or a map package: the app opens that next, and the
 * events about it count as read.
 */
function recordNotificationTap(ownerRecord: OwnerRecord, tapTarget: string): void {
  ownerRecord.pending = tapTarget;
  for (const event of ownerRecord.events) {
    if (tapTargetOf(event) === tapTarget) event.read = true;
  }
}

/**
 * Simulates the plugin that keeps the user's journeys. It reminds the user of flights and reports changes by
 * notifications. The host stores the journeys by owner.
 */
export function createFlightJourneys({ page, host, device, dialogs, source, fetcher }: FlightJourneysOptions) {
  const events = createPluginEvents();
  const notifier = createNotifier({ page, device, dialogs, onTap: () => void openLatestNotification() });
  const guidance = createGuidanceServices({ page, device, source, events, notifier, currentOwner: () => owner });
  /**
   * Owner of the journeys on this page. Not read from `device` each time, because another browser window may show
   * another owner's journeys.
   */
  let owner = device.state.tripsOwner;
  let lastCall: Promise<unknown> = Promise.resolve();
  let nextReminderAt = NO_REMINDER;
  let refreshesInBackground = false;
  let lastRefreshAt = deviceClock.now();

  /**
   * Returns the server's time, which decides when reminders are due. Before the host's first response, it is the
   * device's time.
   */
  const serverNowMs = () => Math.round(host.clock.nowS() * 1000);

  /** Runs calls one after the other, so that each starts with the record that the previous one has saved. */
  function runInOrder<Result>(call: () => Promise<Result>): Promise<Result> {
    const result = lastCall.then(call);
    lastCall = result.catch(() => undefined);
    return result;
  }

  const loadRecord = () => host.call<JourneysRecord | null>('journeys');

  /** Saves the record. There is a conflict if another page has changed the stored record since it was loaded. */
  async function saveRecord(record: JourneysRecord): Promise<'saved' | 'conflict'> {
    record.revision += 1;
    const { status, ok } = await host.send('journeys', { method: 'PUT', body: record });
    if (status === 409) return 'conflict';
    if (!ok) throw userError(NOT_SAVED);
    return 'saved';
  }

  /**
   * Loads the record, edits it, adds the reminders that are due, and saves it. Then shows the new events as
   * notifications. If `edit` throws an error, nothing is saved. Returns the new state for the page.
   */
  async function editRecord(edit: (draft: JourneysDraft) => void): Promise<JourneyState> {
    for (let attempt = 1; attempt <= MAX_SAVE_ATTEMPTS; attempt++) {
      const stored = await loadRecord();
      const draft = createJourneysDraft(stored, owner, serverNowMs());
      const recordBefore = JSON.stringify(draft.record);
      edit(draft);
      addDueReminders(draft);
      const isChanged = JSON.stringify(draft.record) !== recordBefore;
      if (isChanged) {
        const result = await saveRecord(draft.record);
        if (result === 'conflict') continue; // repeat the edit with the record that the other page has saved
      }
      nextReminderAt = findNextReminderTime(draft.ownerRecord);
      refreshesInBackground = draft.ownerRecord.background && draft.record.network;
      showNewEvents(draft);
      return createJourneyState(draft, notifier.isAllowed());
    }
    throw userError(NOT_SAVED);
  }

  /**
   * Shows the reminders that are due, and returns the state for the page. An empty edit is enough, because `editRecord`
   * adds the due reminders after every edit.
   */
  const showDueReminders = () => editRecord(() => undefined);

  const editInOrder = (edit: (draft: JourneysDraft) => void) => runInOrder(() => editRecord(edit));

  function showNewEvents({ ownerRecord, newEvents }: JourneysDraft): void {
    if (!ownerRecord.notifications || !notifier.isAllowed()) return;
    for (const event of newEvents) notifier.showEvent(event, owner);
  }

  async function loadBoard(query: string): Promise<SchedulePayload> {
    const response = await fetcher(`/api/schedule?${query}`, {
      cache: 'no-store',
      signal: AbortSignal.timeout(BOARD_TIMEOUT_MS),
    });
    if (!response.ok) throw new Error(`The schedule ${query} is not available: ${response.status}`);
    return readBoard(await response.json());
  }

  /** Loads several boards. Leaves out those that cannot be loaded, but throws an error if that is all of them. */
  async function loadBoards(queries: readonly string[]): Promise<SchedulePayload[]> {
    const results = await Promise.allSettled(queries.map(loadBoard));
    const boards = results.flatMap((result) => (result.status === 'fulfilled' ? [result.value] : []));
    if (queries.length > 0 && boards.length === 0) throw userError('航班資料暫時無法更新，請稍後重試。');
    return boards;
  }

  /** Loads the latest flight data for all journeys that are not over yet. */
  async function refresh(): Promise<JourneyState> {
    lastRefreshAt = deviceClock.now();
    const record = copyOrCreateRecord(await loadRecord());
    const { tracks: journeys } = readOwnerRecord(record, owner);
    const isAllowedByUser = record.network;
    const isDeviceOnline = device.state.network !== 'offline';
    const queries = isAllowedByUser && isDeviceOnline ? findBoardQueries(journeys, serverNowMs()) : [];
    const boards = await loadBoards(queries);
    return editRecord((draft) => {
      for (const board of boards) applyBoard(draft, board);
    });
  }

  /**
   * Lets the page open what the latest notification is about: the transport page, a journey, or the map packages. This
   * is stored in the record, and the page receives it with its next `state` call.
   */
  async function openLatestNotification(): Promise<void> {
    const notification = notifier.removeLatest();
    if (!notification) return;
    const { owner: notifiedOwner, pending: tapTarget } = notification;
    const opensTransportPage = tapTarget === TRANSPORT_PAGE;
    await editInOrder((draft) => {
      const ownerRecord = getOrAddOwnerRecord(draft, notifiedOwner);
      if (opensTransportPage) ownerRecord.pendingTransport = true;
      else recordNotificationTap(ownerRecord, tapTarget);
    });
    if (device.state.background) device.set({ background: false });
    events.emit(opensTransportPage ? 'openTransport' : 'openJourney', {});
  }

  const logError = (cause: unknown) => console.warn('The check of the journeys failed', cause);

  function runDueChecks(): void {
    const isReminderDue = serverNowMs() >= nextReminderAt;
    if (isReminderDue) {
      nextReminderAt = NO_REMINDER; // the next checks must not request the same reminders; `editRecord` sets a new time
      runInOrder(showDueReminders).catch(logError);
      return;
    }
    if (!refreshesInBackground || !isInBackground(page, device)) return;
    const isRefreshDue = deviceClock.now() - lastRefreshAt >= BACKGROUND_REFRESH_MS;
    if (isRefreshDue) runInOrder(refresh).catch(logError);
  }
  page.setInterval(runDueChecks, CHECK_INTERVAL_MS);

  const plugin: NativePlugin = {
    name: 'FlightJourneys',
    events,
    methods: {
      ...guidance.methods,
      /** Changes the owner whose journeys the page shows, when a member signs in or out. */
      scope({ owner: newOwner }) {
        return runInOrder(() => {
          if (typeof newOwner !== 'string' || newOwner.length > MAX_OWNER_LENGTH)
            throw userError('無法辨識行程的帳戶。');
          if (newOwner !== owner) {
            notifier.removeLatest(); // it belongs to the previous owner
            guidance.resetNotifications();
            owner = newOwner;
            device.set({ tripsOwner: owner });
          }
          return showDueReminders();
        });
      },
      state: () =>
        editInOrder(({ ownerRecord, responseFields }) => {
          responseFields.pending = ownerRecord.pending ?? null;
          responseFields.pendingTransport = ownerRecord.pendingTransport === true;
          delete ownerRecord.pending; // the app must open each notification only once
          delete ownerRecord.pendingTransport;
        }),
      update: ({ action, data }) =>
        editInOrder((draft) => {
          const name = String(action);
          if (!Object.hasOwn(journeyUpdates, name)) throw userError('不支援這項行程操作。');
          journeyUpdates[name]!(draft, (data ?? {}) as Options);
        }),
      mapUpdates: ({ rows: maps }) => editInOrder((draft) => updateMapEvents(draft, maps)),
      /** Updates the journeys with a board that the page has loaded. */
      ingest: ({ payload }) => editInOrder((draft) => applyBoard(draft, readBoard(payload))),
      refresh: () => runInOrder(refresh),
      enableNotifications: () =>
        runInOrder(async () => {
          await notifier.askPermission();
          return editRecord(({ ownerRecord }) => {
            ownerRecord.notifications = true;
          });
        }),
      previewSound: () => notifier.playChime(),
      notificationSettings: () => notifier.openSettings(),
    },
  };

  return { plugin, openLatestNotification };
}
