import type { HomeNavigation } from '../home/shell/navigation';
import type { AppConfig } from '../runtime/app-config';
import type { MemberClient } from '../runtime/member/client';
import { readMemberProfile } from '../runtime/member/profile';
import { loadingPlaceholder } from '../runtime/page/loading-placeholder';
import { morphHTML } from '../runtime/page/morph-html';
import { pageNow } from '../runtime/requests/page-clock';
import { currentRuntime } from '../runtime/runtime-object';
import { upcomingTrips } from './flight-keys';
import { drawAndResetInputs } from './journey-markup';
import type { JourneyView } from './journey-state';
import { dashboardMarkup } from './pages/dashboard';
import { notificationSettingsMarkup, remindersMarkup, visibleEvents } from './pages/reminders-page';
import { loadingTripsMarkup, tripsMarkup, updateTripsStylesOnScroll } from './pages/trips-page';
import { createAirportAreaWatcher } from './transit/airport-area-watcher';

export type JourneyPagesOptions = {
  config: AppConfig;
  navigation: HomeNavigation;
  view: JourneyView;
  members: Pick<MemberClient, 'state'>;
};

export type JourneyPages = {
  /** Redraws everything except the flight detail page. Called after every change, and once a minute. */
  render(): void;
  dispose(): void;
};

/** Fills the pages that show trips. The home navigation has created their empty elements. */
export function bindJourneyPages({ config, navigation, view, members }: JourneyPagesOptions): JourneyPages {
  const { airports } = config;
  const byId = (id: string) => document.getElementById(id)!;
  const dashboardElement = byId('app-dashboard');
  const tripsElement = byId('app-tracking-content');
  const remindersElement = byId('app-reminders-content');
  const notificationSettings = byId('app-notification-settings-content');
  const bell = byId('app-header-reminders');
  const unreadDot = bell.querySelector<HTMLElement>('.app-header-reminder-dot')!;
  const scroll = updateTripsStylesOnScroll(byId('app-trips-page'));

  const watcher = createAirportAreaWatcher({
    runtime: currentRuntime(),
    isVisible: () =>
      navigation.context().page === 'home' &&
      !navigation.isFlightDetail() &&
      !dashboardElement.closest('[hidden], [inert]'),
    onChange: renderDashboard,
  });

  /**
   * The last markup of each element. The same markup is not drawn again, because the guidance card and the flight
   * status update themselves and would be reset.
   */
  const drawnMarkup = new Map<Element, string>();
  function draw(element: Element, markup: string): void {
    if (drawnMarkup.get(element) === markup) return;
    drawnMarkup.set(element, markup);
    morphHTML(element, markup);
  }

  function greetingName(): string {
    const { member } = members.state;
    return member ? readMemberProfile().name || member.name || '旅人' : '';
  }

  function currentAirportName(): string {
    const airport = airports[watcher.current?.airport ?? ''];
    return airport?.name || airport?.short_name || '';
  }

  function renderDashboard(): void {
    const { state, ready, mapUpdates } = view;
    draw(
      dashboardElement,
      dashboardMarkup({
        airports,
        ready,
        next: upcomingTrips(state.tracks, pageNow())[0],
        mapUpdates,
        greetingName: greetingName(),
        currentAirportName: currentAirportName(),
      }),
    );
  }

  function renderTrips(now: number): void {
    const { state, ready, filter, owner } = view;
    const { available: isMemberServiceAvailable, member } = members.state;
    const canMergeGuestTrips = isMemberServiceAvailable && member?.email === owner;
    draw(
      tripsElement,
      ready ? tripsMarkup({ airports, state, filter, canMergeGuestTrips, now }) : loadingTripsMarkup(),
    );
  }

  function renderRemindersAndSettings(now: number): void {
    const { state, ready } = view;
    const loading = loadingPlaceholder('card', 3, '正在讀取會員行程');
    draw(remindersElement, ready ? remindersMarkup(state, now) : loading);
    drawAndResetInputs(notificationSettings, ready ? notificationSettingsMarkup(state) : loading);
  }

  function renderBell(): void {
    const unreadCount = visibleEvents(view.state).filter(({ read }) => !read).length;
    bell.setAttribute('aria-label', unreadCount ? `提醒，${unreadCount}則未讀` : '提醒');
    unreadDot.hidden = unreadCount === 0;
  }

  return {
    render() {
      const now = pageNow();
      renderDashboard();
      renderTrips(now);
      renderRemindersAndSettings(now);
      renderBell();
      scroll.scheduleCheck();
    },
    dispose() {
      watcher.dispose();
      scroll.dispose();
    },
  };
}
