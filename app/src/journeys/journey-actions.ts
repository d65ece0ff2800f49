import { isCargoFlight } from '../flights/flight-status-text';
import type { HomeNavigation } from '../home/shell/navigation';
import type { MemberClient } from '../runtime/member/client';
import { openAirportScene } from '../runtime/page/navigation-memory';
import { pageNow } from '../runtime/requests/page-clock';
import { currentRuntime } from '../runtime/runtime-object';
import type { FlightDetailPage } from './detail/page';
import type { SettingsSheet } from './detail/settings-sheet';
import { findTrackForFlight, journeyFlightKey } from './flight-keys';
import type { JourneysPlugin } from './journey-plugin';
import { type JourneySetting, MAP_UPDATE_PREFIX } from './journey-state';
import type { JourneySync } from './journey-sync';
import type { OpenFlight } from './open-flight';
import { reminderTime } from './setting-out';

export const TRACK_GONE = '此航班已停止追蹤。';

const DETAIL_PAGE = '#app-flight-detail-page';
const SETTINGS_SHEET = '#app-flight-settings-dialog';

export type JourneyActionsOptions = {
  navigation: HomeNavigation;
  members: Pick<MemberClient, 'state'>;
  journeys: JourneysPlugin;
  sync: JourneySync;
  flight: OpenFlight;
  sheet: SettingsSheet;
  page: FlightDetailPage;
  isConfigured(icao: string): boolean;
  notify(text: string): void;
  redraw(): void;
  setFilter(filter: unknown): void;
};

type ActionData = Readonly<Partial<Record<'key' | 'ref' | 'event' | 'airport' | 'filter', string>>>;
type Action = (data: ActionData, element: HTMLElement) => unknown;
type Opener = { action: string; key: string; ref: string; event: string };

/**
 * Handles all buttons and switches of trips. They have no handlers of their own: the document has one for each kind of
 * event, which also serves the rows that other pages draw.
 */
export function bindJourneyActions({
  navigation,
  members,
  journeys,
  sync,
  flight,
  sheet,
  page,
  isConfigured,
  notify,
  redraw,
  setFilter,
}: JourneyActionsOptions): { dispose(): void } {
  /** The control that opened the detail page. It gets the focus back when the page closes. */
  let opener: Opener | null = null;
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
    runways: () => document.getElementById('app-open-runways')?.click(),
    search: () => navigation.openFlightSearch(),
    schedule: ({ airport = '' }) => navigation.openFlights(airport),
    'map-update': ({ airport = '' }) => navigation.openAirportMap(airport),
  };

  const actions: Record<string, Action> = {
    transport(_data, element) {
      const isOfFlight = element.closest(DETAIL_PAGE) !== null;
      if (!isOfFlight && navigation.context().page !== 'trips') navigation.openPage('trips');
      return currentRuntime()?.openTransport?.(isOfFlight ? flight.current() : null);
    },
    async 'merge-guest'() {
      const { available, member } = members.state;
      if (!sync.ready || !sync.state.accountScoped || !available || member?.email !== sync.owner) return;
      const { mergeAdded = 0 } = await sync.update('merge-guest', {});
      notify(`已合併 ${mergeAdded} 班行程，重複航班保留會員原設定。`);
      await sync.refresh(true);
    },
    'trip-filter': ({ filter }) => setFilter(filter),
    track: ({ key = '' }) => flight.openTrack(key),
    flight: ({ ref = '' }) => flight.openListed(ref),
    'close-setting': () => sheet.close(),
    'edit-role': () => openSetting('role'),
    'edit-lead': () => openSetting('lead'),
    add: addTrip,
    remove: removeTrip,
    map: ({ airport = '' }) => enterAirport(airport),
    read: () => sync.update('read', {}),
    async enable() {
      await enableNotifications();
      notify(sync.state.permission ? '已啟用裝置通知。' : '通知尚未允許，可到系統通知設定開啟。');
    },
    sound: () => journeys.previewSound(),
    'system-notifications': () => journeys.notificationSettings(),
    event: openEvent,
  };

  const enableNotifications = () => sync.run(async (applyAnswer) => applyAnswer(await journeys.enableNotifications()));

  function openSetting(setting: JourneySetting): void {
    const openFlight = flight.current()?.flight;
    if (setting === 'role' && openFlight && isCargoFlight(openFlight)) return;
    sheet.open(setting, page.renderSettings);
  }

  async function addTrip(): Promise<void> {
    if (!sync.ready) return notify('正在讀取帳戶行程，請稍後再試。');
    const item = flight.current();
    if (!item?.verified || !isConfigured(item.flight.airport)) return;
    const { flight: row, fetched_at } = item;
    const addedFlightKey = journeyFlightKey(row, row.airport);
    const { selectedKey, tracks } = await sync.update('add', { flight: row, fetched_at });
    const { flight: openFlight } = flight.current() ?? {}; // The user may have opened another flight in the meantime.
    if (openFlight && journeyFlightKey(openFlight, openFlight.airport) === addedFlightKey)
      flight.show(selectedKey || (findTrackForFlight(tracks, row)?.key ?? ''), null);
    page.render();
    void sync.refresh();
    notify(isCargoFlight(row) ? '已加入貨運航班追蹤，可設定提醒。' : '已加入追蹤，可設定搭乘或接送用途。');
  }

  async function removeTrip({ key = '' }: ActionData): Promise<void> {
    const item = flight.current();
    if (item) flight.show('', { flight: item.flight, fetched_at: item.fetched_at, verified: true });
    await sync.update('remove', { key });
    page.render();
    notify('已取消追蹤及尚未送出的行程提醒。');
  }

  async function enterAirport(icao: string): Promise<void> {
    if (isEnteringAirport || !isConfigured(icao)) return;
    isEnteringAirport = true;
    try {
      if (!(await currentRuntime()?.prepareAirport?.(icao))) return;
      sync.update('recent', { airport: icao }).catch((cause) => console.warn('The airport was not remembered', cause));
      sheet.close();
      openAirportScene(icao);
    } finally {
      isEnteringAirport = false;
    }
  }

  async function openEvent({ event }: ActionData): Promise<void> {
    const record = sync.state.events.find(({ id }) => id === event);
    const { tracks } = await sync.update('read', {});
    if (record?.id.startsWith(MAP_UPDATE_PREFIX)) navigation.openAirportMap(record.airport ?? '');
    else if (record?.key && tracks.some(({ key }) => key === record.key)) flight.openTrack(record.key);
    else notify(TRACK_GONE);
  }

  // ── Changes ──

  const switches: Record<string, (on: boolean) => Promise<unknown>> = {
    async notifications(on) {
      if (!on) return sync.update('settings', { notifications: false });
      await enableNotifications();
      if (!sync.state.permission) notify('請允許通知後再開啟。');
    },
    background: (on) => sync.update('settings', { background: on }),
  };

  async function saveChoice({ name, value }: HTMLInputElement): Promise<void> {
    const track = flight.current()?.t;
    if (!track || sheet.saving || (name === 'journey-role' && isCargoFlight(track.flight))) return;
    const { key } = track;
    const { owner } = sync;
    sheet.saving = true;
    page.renderSettings();
    try {
      await sync.update('edit', name === 'journey-role' ? { key, role: value } : { key, lead: Number(value) });
      if (flight.current()?.t?.key === key && sync.owner === owner) sheet.close();
      const lead = name === 'journey-lead' ? Number(value) : 0;
      const now = pageNow();
      if (lead && reminderTime({ flight: track.flight, lead }, now) <= now) notify('提醒時間已過，此設定不會再提醒。');
    } finally {
      sheet.saving = false;
      if (sheet.isOpen) page.renderSettings();
    }
  }

  // ── Events ──

  const findClosest = (target: EventTarget | null, selector: string) =>
    (target as Element | null)?.closest?.<HTMLElement>(selector) ?? null;

  /** Logs a failure. `sync` has already shown it to the user. */
  const handleFailure = (work: unknown, undo = () => {}) =>
    Promise.resolve(work).catch((cause) => {
      console.warn('A change of the trips ended early', cause);
      undo();
    });

  function onClick({ target }: Event): void {
    const element = findClosest(target, '[data-j-action]');
    if (!element || element.matches(':disabled')) return;
    const { jAction: name = '', key = '', ref = '', event = '' } = element.dataset;
    if (Object.hasOwn(navigationActions, name)) {
      flight.clearSceneAirport();
      sheet.close();
      navigationActions[name]!(element.dataset);
      return;
    }
    const opensDetail =
      ['track', 'flight', 'event'].includes(name) && !element.closest(`${DETAIL_PAGE}, ${SETTINGS_SHEET}`);
    if (opensDetail) opener = { action: name, key, ref, event };
    if (opensDetail || name === 'map') flight.clearSceneAirport();
    if (Object.hasOwn(actions, name)) void handleFailure(actions[name]!(element.dataset, element));
  }

  function onChange({ target }: Event): void {
    const input = findClosest(target, 'input') as HTMLInputElement | null;
    if (!input) return;
    const name = input.dataset['jSetting'] ?? '';
    if (Object.hasOwn(switches, name)) void handleFailure(switches[name]!(input.checked), redraw);
    else if (input.name === 'journey-role' || input.name === 'journey-lead')
      void handleFailure(saveChoice(input), redraw);
  }

  function onKeyDown(event: KeyboardEvent): void {
    const row = event.target as HTMLElement;
    if (!['Enter', ' '].includes(event.key) || !row.matches?.('[data-j-action="flight"]:not(button)')) return;
    event.preventDefault();
    row.click();
  }

  function onSubmit(event: Event): void {
    if ((event.target as HTMLElement).id !== 'app-home-flight-form') return;
    event.preventDefault();
    const field = document.getElementById('app-home-flight-query') as HTMLInputElement | null;
    const query = field?.value.trim() ?? '';
    navigation.openFlightSearch({ query, focus: !query });
  }

  // ── Leaving the detail page ──

  function returnFocus({ action, ...data }: Opener): void {
    // The same trip can also be listed on hidden pages.
    const isOpener = (element: HTMLElement) =>
      Object.entries(data).every(([name, value]) => (element.dataset[name] ?? '') === value) &&
      !element.closest('[inert]');
    const candidates = document.querySelectorAll<HTMLElement>(`[data-j-action="${action}"]`);
    [...candidates].find(isOpener)?.focus({ preventScroll: true });
  }

  navigation.onFlightDetailClose(() => {
    page.reset();
    flight.clearSceneAirport();
    sheet.close();
    const closed = opener;
    opener = null;
    if (closed) requestAnimationFrame(() => returnFocus(closed));
  });

  navigation.onFlightDetailBack(() => {
    const icao = flight.sceneAirport;
    const address = icao && currentRuntime()?.airportDestination?.(icao);
    if (!address) return false;
    flight.clearSceneAirport();
    location.replace(address);
    return true;
  });

  const listeners = new AbortController();
  const { signal } = listeners;
  document.addEventListener('submit', onSubmit, { signal });
  document.addEventListener('keydown', onKeyDown, { signal });
  document.addEventListener('click', onClick, { signal });
  document.addEventListener('change', onChange, { signal });
  return { dispose: () => listeners.abort() };
}
