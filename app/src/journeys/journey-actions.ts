/*
 * Turns clicks, changed inputs, key presses and form submits anywhere in the document into
 * operations on trips. A click is traced to the closest element with `data-j-action`, whose name
 * selects a function from `navigationActions` or `actions` and whose other data attributes are its
 * arguments. Changes to trips go through `sync.update`, while `detailFlight` supplies the flight
 * that an action without a key applies to. Because the user can move on during a request, handlers
 * take the flight, trip or owner before they wait and compare it afterwards. Two callbacks given
 * to `navigation` restore the focus and the airport page when the user leaves the detail page.
 */
import { isCargoFlight } from '../flights/flight-status-text';
import type { HomeNavigation } from '../home/shell/navigation';
import type { MemberClient } from '../runtime/member/client';
import { createDoubleTapCheck } from '../runtime/page/double-tap';
import { openAirportScene } from '../runtime/page/navigation-memory';
import { pageNow } from '../runtime/requests/page-clock';
import { currentRuntime } from '../runtime/runtime-object';
import type { FlightDetailPage } from './detail/page';
import type { SettingsSheet } from './detail/settings-sheet';
import type { DetailFlight } from './detail-flight';
import { findTrackForFlight, journeyFlightKey } from './flight-keys';
import type { JourneysPlugin } from './journey-plugin';
import { type JourneyFlight, type JourneySetting, MAP_UPDATE_PREFIX } from './journey-state';
import type { JourneySync } from './journey-sync';
import { reminderTime } from './setting-out';

/**
 * Also used by the controller, for a tapped notification whose trip is no longer in the list.
 */
export const TRIP_GONE = '此航班已停止追蹤。';

/**
 * A button inside either of these two elements counts as part of the detail page, so it is not
 * recorded as the button that opened it.
 */
const DETAIL_PAGE = '#app-flight-detail-page';
const SETTINGS_SHEET = '#app-flight-settings-dialog';

export type JourneyActionsOptions = {
  navigation: HomeNavigation;
  members: Pick<MemberClient, 'state'>;
  plugin: JourneysPlugin;
  sync: JourneySync;
  /** The flight on the detail page. */
  detailFlight: DetailFlight;
  sheet: SettingsSheet;
  detailPage: FlightDetailPage;
  /**
   * Tells whether the airport is part of the app's configuration. Trips cannot be added for other
   * airports, nor can those be entered.
   */
  isConfigured(icao: string): boolean;
  notify(text: string): void;
  redraw(): void;
  /**
   * Takes `unknown` because the value comes straight from a data attribute. The controller keeps
   * the current filter if it does not know the new one.
   */
  setFilter(filter: unknown): void;
};

/**
 * A view of the element's `dataset`. Each entry is optional, so the handlers default a missing one
 * to an empty string or treat it as not found.
 */
type ActionData = Readonly<Partial<Record<'key' | 'ref' | 'event' | 'airport' | 'filter', string>>>;
type Action = (data: ActionData, element: HTMLElement) => unknown;

/**
 * Only these actions record the clicked button as the opener, and only when it lies outside the
 * detail page.
 */
const ACTIONS_OPENING_DETAIL_PAGE: readonly string[] = ['track', 'flight', 'event'];

/** Identifies a button, even after a redraw has replaced it. */
function buttonIdOf({ dataset }: HTMLElement): string {
  const { jAction, key = '', ref = '', event = '' } = dataset;
  // A JSON array keeps the parts apart and in a fixed order. A row with action `flight` and ref
  // `7` becomes `["flight","","7",""]`, and a missing attribute equals an empty one.
  return JSON.stringify([jAction, key, ref, event]);
}

/**
 * Handles all buttons and switches of trips. They have no handlers of their own: the document has one for each kind of
 * event, which also serves the rows that other pages draw.
 */
export function bindJourneyActions({
  navigation,
  members,
  plugin,
  sync,
  detailFlight,
  sheet,
  detailPage,
  isConfigured,
  notify,
  redraw,
  setFilter,
}: JourneyActionsOptions): { dispose(): void } {
  /** Id of the button that opened the detail page. The button gets the focus back when the page closes. */
  let openerButtonId: string | undefined;
  // Set while `prepareAirport` is pending, so that another tap does not start a second entry.
  let isEnteringAirport = false;

  // ── Actions ──

  /**
   * Actions that open another page. After them, the back button no longer returns to the 3D airport page on which the
   * user opened the flight.
   */
  const navigationActions: Record<string, (data: ActionData) => void> = {
    tracking: () => navigation.openPage('trips'),
    'full-schedule': () => navigation.openFullSchedule(),
    'notification-settings': () => navigation.openMoreChild('notification-settings'),
    sources: () => navigation.openMoreChild('sources'),
    'navigate-map': () => navigation.openPage('map'),
    downloads: () => navigation.openMoreChild('airport-maps'),
    // Forwards to the page's own button for runways. Without that button, nothing happens.
    runways: () => document.getElementById('app-open-runways')?.click(),
    search: () => navigation.openFlightSearch(),
    schedule: ({ airport = '' }) => navigation.openFlights(airport),
    'map-update': ({ airport = '' }) => navigation.openAirportMap(airport),
  };

  // The results may be promises. `onClick` waits for them only to log a failure, so an action
  // shows its own success message.
  const actions: Record<string, Action> = {
    transport(_data, element) {
      // The same button exists on and off the detail page. On it, the transport guide gets the
      // shown flight; elsewhere it gets null, and the trips page is opened first if it is not the
      // current page.
      const isOnDetailPage = element.closest(DETAIL_PAGE) !== null;
      if (!isOnDetailPage && navigation.context().page !== 'trips') navigation.openPage('trips');
      return currentRuntime()?.openTransport?.(isOnDetailPage ? detailFlight.currentItem() : null);
    },
    async 'merge-guest'() {
      const { available, member } = members.state;
      // The member who is signed in must be the owner that `sync` works for. The two can differ
      // while the account changes, and guest trips would then be merged into the wrong account.
      if (!sync.ready || !sync.state.accountScoped || !available || member?.email !== sync.owner) return;
      const { mergeAdded = 0 } = await sync.update('merge-guest', {});
      notify(`已合併 ${mergeAdded} 班行程，重複航班保留會員原設定。`);
      await sync.checkFlights({ force: true });
    },
    'trip-filter': ({ filter }) => setFilter(filter),
    track: ({ key = '' }) => detailFlight.openTrip(key),
    flight: ({ ref = '' }) => detailFlight.openListed(ref),
    'close-setting': () => sheet.close(),
    'edit-role': () => openSetting('role'),
    'edit-lead': () => openSetting('lead'),
    add: addTrip,
    remove: removeTrip,
    map: ({ airport = '' }) => enterAirport(airport),
    read: markEventsAsRead,
    async enable() {
      await enableNotifications();
      notify(sync.state.permission ? '已啟用裝置通知。' : '通知尚未允許，可到系統通知設定開啟。');
    },
    sound: () => plugin.previewSound(),
    'system-notifications': () => plugin.notificationSettings(),
    event: openEvent,
  };

  // Goes through `sync.request`, and callers read `sync.state.permission` only after it has
  // finished.
  const enableNotifications = () => sync.request(() => plugin.enableNotifications());

  function markEventsAsRead() {
    return sync.update('read', {});
  }

  function openSetting(setting: JourneySetting): void {
    const flight = detailFlight.currentItem()?.flight;
    // Cargo flights have no passenger to travel with or pick up, so their role cannot be edited.
    // `saveSetting` repeats this check for the value itself.
    if (setting === 'role' && flight && isCargoFlight(flight)) return;
    sheet.open(setting, detailPage.renderFlightSettingsDialog);
  }

  // Compares keys rather than objects, because a newer schedule can replace the flight object
  // while the page still shows the same flight.
  function isShownOnDetailPage(flight: JourneyFlight): boolean {
    const current = detailFlight.currentItem()?.flight;
    return (
      current !== undefined && journeyFlightKey(current, current.airport) === journeyFlightKey(flight, flight.airport)
    );
  }

  async function addTrip(): Promise<void> {
    if (!sync.ready) return notify('正在讀取帳戶行程，請稍後再試。');
    const item = detailFlight.currentItem();
    // A flight whose date is not confirmed cannot become a trip, and the tap is then ignored
    // without a message.
    if (!item?.verified || !isConfigured(item.flight.airport)) return;
    const { flight, fetched_at } = item;
    // `flight` was read before this wait, so the trip belongs to the flight that was tapped. If
    // the answer has no `selectedKey`, the trip is looked up by its flight.
    const { selectedKey, tracks: trips } = await sync.update('add', { flight, fetched_at });
    // The user may have opened another flight in the meantime.
    if (isShownOnDetailPage(flight)) detailFlight.selectTrip(selectedKey || findTrackForFlight(trips, flight)?.key);
    detailPage.renderFlightDetail();
    // Not awaited, so the confirmation appears without waiting for the check.
    void sync.checkFlights();
    notify(isCargoFlight(flight) ? '已加入貨運航班追蹤，可設定提醒。' : '已加入追蹤，可設定搭乘或接送用途。');
  }

  /** Selects the flight without its trip. Otherwise the detail page would close when the trip is removed. */
  function keepFlightOnDetailPage(): void {
    const item = detailFlight.currentItem();
    if (!item) return;
    const { flight, fetched_at } = item;
    detailFlight.selectFlight({ flight, fetched_at, verified: true }); // Only flights with a confirmed date can be trips.
  }

  async function removeTrip({ key = '' }: ActionData): Promise<void> {
    // Has to run before the update, while the trip can still be read from the detail page. The
    // flight stays on the page, now without a trip.
    keepFlightOnDetailPage();
    await sync.update('remove', { key });
    detailPage.renderFlightDetail();
    notify('已取消追蹤及尚未送出的行程提醒。');
  }

  async function enterAirport(icao: string): Promise<void> {
    detailFlight.forgetAirportToReturnTo();
    if (isEnteringAirport || !isConfigured(icao)) return;
    isEnteringAirport = true;
    try {
      // Without a runtime or without `prepareAirport` the result is undefined, which also ends the
      // entry. The `finally` block clears the flag on this path too.
      if (!(await currentRuntime()?.prepareAirport?.(icao))) return;
      // Runs alongside the entry. Failing to remember the airport is logged and does not keep the
      // user from opening it.
      sync.update('recent', { airport: icao }).catch((cause) => console.warn('The airport was not remembered', cause));
      sheet.close();
      openAirportScene(icao);
    } finally {
      isEnteringAirport = false;
    }
  }

  async function openEvent({ event: eventId }: ActionData): Promise<void> {
    // Looked up before the events are marked as read, because that request brings a new state.
    const event = sync.state.events.find(({ id }) => id === eventId);
    const tripKey = event?.key;
    const { tracks: trips } = await markEventsAsRead();
    // Map updates are recognised by the event's id and have no trip to look for. For other events,
    // the trip must be in the list that the update has just returned; an unknown event ends in the
    // notice.
    if (event?.id.startsWith(MAP_UPDATE_PREFIX)) navigation.openAirportMap(event.airport ?? '');
    else if (tripKey && trips.some(({ key }) => key === tripKey)) detailFlight.openTrip(tripKey);
    else notify(TRIP_GONE);
  }

  // ── Changes ──

  const switches: Record<string, (on: boolean) => Promise<unknown>> = {
    async notifications(on) {
      if (!on) return sync.update('settings', { notifications: false });
      // Switching on asks for the system permission instead of writing the setting directly.
      // Switching off needs no permission.
      await enableNotifications();
      if (!sync.state.permission) notify('請允許通知後再開啟。');
    },
    background: (on) => sync.update('settings', { background: on }),
  };

  /** Saves a trip's new purpose or reminder. */
  async function saveSetting(setting: JourneySetting, value: string): Promise<void> {
    const trip = detailFlight.currentItem()?.t;
    // `sheet.saving` allows one save at a time; a second change during it is dropped.
    if (!trip || sheet.saving || (setting === 'role' && isCargoFlight(trip.flight))) return;
    const { key, flight } = trip;
    // Kept for the comparison after the request, since another member may have signed in by then.
    const { owner } = sync;
    sheet.saving = true;
    detailPage.renderFlightSettingsDialog();
    try {
      // Input values are strings, so a lead of "90" is sent as the number 90, whereas a role is
      // sent as it is.
      await sync.update('edit', setting === 'role' ? { key, role: value } : { key, lead: Number(value) });
      // If the user has opened another trip or the owner has changed, an open sheet belongs to
      // something else and must stay open.
      const isSameTrip = detailFlight.currentItem()?.t?.key === key && sync.owner === owner;
      if (isSameTrip) sheet.close();
      if (setting === 'lead') warnIfReminderHasPassed(flight, Number(value));
    } finally {
      // Also reached after a failure, so that the sheet can be used again. It is drawn again only
      // if it is still open.
      sheet.saving = false;
      if (sheet.isOpen) detailPage.renderFlightSettingsDialog();
    }
  }

  function warnIfReminderHasPassed(flight: JourneyFlight, lead: number): void {
    const now = pageNow();
    // A lead of 0 sets no reminder, so it never causes the warning. A reminder due exactly now
    // counts as passed.
    if (lead && reminderTime({ flight, lead }, now) <= now) notify('提醒時間已過，此設定不會再提醒。');
  }

  // ── Events ──

  const findClosest = (target: EventTarget | null, selector: string) =>
    (target as Element | null)?.closest?.<HTMLElement>(selector) ?? null;

  /** Logs the failure of an action. `sync` has already shown it to the user. */
  const logFailure = (cause: unknown) => console.warn('An action for the trips has failed', cause);

  const isSecondTap = createDoubleTapCheck();

  function onClick(event: MouseEvent): void {
    // The first tap may have closed the sheet that covered this button.
    if (isSecondTap(event)) return;
    const element = findClosest(event.target, '[data-j-action]');
    if (!element || element.matches(':disabled')) return;
    const name = element.dataset['jAction'] ?? '';
    // `Object.hasOwn` ignores inherited names, so an attribute such as `constructor` does not
    // select a function of `Object.prototype`.
    if (Object.hasOwn(navigationActions, name)) {
      detailFlight.forgetAirportToReturnTo();
      sheet.close();
      navigationActions[name]!(element.dataset);
      return;
    }
    if (!Object.hasOwn(actions, name)) return;
    const isOutsideDetailPage = !element.closest(`${DETAIL_PAGE}, ${SETTINGS_SHEET}`);
    if (isOutsideDetailPage && ACTIONS_OPENING_DETAIL_PAGE.includes(name)) {
      openerButtonId = buttonIdOf(element);
      detailFlight.forgetAirportToReturnTo();
    }
    // `Promise.resolve` lets plain and async actions share one handler for rejections.
    Promise.resolve(actions[name]!(element.dataset, element)).catch(logFailure);
  }

  function onChange({ target }: Event): void {
    const input = findClosest(target, 'input') as HTMLInputElement | null;
    if (!input) return;
    saveInput(input).catch((cause) => {
      logFailure(cause);
      redraw(); // Resets the input to the saved value.
    });
  }

  /** Saves the new value of a switch or a choice. Ignores inputs that are not for trips. */
  async function saveInput({ name, value, checked, dataset }: HTMLInputElement): Promise<void> {
    // Switches carry `data-j-setting` and save their checked state. Choices are recognised by the
    // input's name and save their value.
    const switchName = dataset['jSetting'] ?? '';
    if (Object.hasOwn(switches, switchName)) await switches[switchName]!(checked);
    else if (name === 'journey-role') await saveSetting('role', value);
    else if (name === 'journey-lead') await saveSetting('lead', value);
  }

  function onKeyDown(event: KeyboardEvent): void {
    const row = event.target as HTMLElement;
    // Rows that are not buttons get no click from the keyboard by themselves. The target must be
    // the row itself, so a button inside it keeps its own behaviour.
    if (!['Enter', ' '].includes(event.key) || !row.matches?.('[data-j-action="flight"]:not(button)')) return;
    // Stops the space bar from scrolling the page. The click below then takes the same path as a
    // tap.
    event.preventDefault();
    row.click();
  }

  function onSubmit(event: Event): void {
    if ((event.target as HTMLElement).id !== 'app-home-flight-form') return;
    event.preventDefault();
    const field = document.getElementById('app-home-flight-query') as HTMLInputElement | null;
    const query = field?.value.trim() ?? '';
    // An empty or blank query opens the search with the field focused. " BR198 " is searched as
    // "BR198", without the focus.
    navigation.openFlightSearch({ query, focus: !query });
  }

  // ── Leaving the detail page ──

  function focusButton(id: string): void {
    // Ids are compared in code, which spares escaping keys for a selector. If the row has
    // disappeared, the focus is left alone.
    const buttons = [...document.querySelectorAll<HTMLElement>('[data-j-action]')];
    // The same trip can also be listed on hidden pages, which are inert.
    const button = buttons.find((element) => buttonIdOf(element) === id && !element.closest('[inert]'));
    button?.focus({ preventScroll: true });
  }

  navigation.onFlightDetailClose(() => {
    detailPage.removeShownFlight();
    detailFlight.forgetAirportToReturnTo();
    sheet.close();
    // Copied and cleared before the next frame, so that a button recorded in between is not lost.
    const id = openerButtonId;
    openerButtonId = undefined;
    if (id !== undefined) requestAnimationFrame(() => focusButton(id));
  });

  // Returning true tells `navigation` that the step back is done. Returning false leaves it to the
  // normal behaviour, as when the flight was not opened from an airport page.
  navigation.onFlightDetailBack(() => {
    const icao = detailFlight.airportToReturnTo;
    const address = icao && currentRuntime()?.airportDestination?.(icao);
    if (!address) return false;
    detailFlight.forgetAirportToReturnTo();
    // `replace` leaves no history entry for the flight, so going back from the airport does not
    // return here.
    location.replace(address);
    return true;
  });

  const listeners = new AbortController();
  // One signal removes all four document listeners at once.
  const { signal } = listeners;
  document.addEventListener('submit', onSubmit, { signal });
  document.addEventListener('keydown', onKeyDown, { signal });
  document.addEventListener('click', onClick, { signal });
  document.addEventListener('change', onChange, { signal });
  return { dispose: () => listeners.abort() };
}
