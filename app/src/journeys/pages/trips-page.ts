import { scheduledTimeMs } from '../../flights/flight-day';
import { isCargoFlight } from '../../flights/flight-status-text';
import { watchStickyBar } from '../../home/shell/sticky-bar';
import type { AppConfig } from '../../runtime/app-config';
import { loadingPlaceholder } from '../../runtime/page/loading-placeholder';
import { ctaIcon } from '../../runtime/page/page-utilities';
import { ROLE_LABELS } from '../detail/flight-settings';
import { journeyButton } from '../journey-markup';
import type { JourneyState, JourneyTrack, TripFilter } from '../journey-state';
import { tripCardMarkup } from './trip-card';
import { guidanceSummarySlot, tripsHeroImage, updateTripsHeroVisibility } from './trips-hero';
import './trips-page.css';

const FILTERS: Record<TripFilter, string> = { all: '全部', ...ROLE_LABELS };

export type TripsContent = {
  airports: AppConfig['airports'];
  state: JourneyState;
  filter: TripFilter;
  /** Whether the trips are the signed-in member's. Only then can the guest's trips be merged into them. */
  canMergeGuestTrips: boolean;
  now: number;
};

function headingMarkup({ tracks: trips, accountScoped }: JourneyState, now: number): string {
  const caption = `${accountScoped ? '會員行程' : '訪客行程'} · 已追蹤 ${trips.length} 班航班`;
  const add = journeyButton('search', `${ctaIcon('plus')}新增航班`, 'class="button app-trips-add"');
  return `<div class="app-personal-heading app-trips-heading app-trips-hero">${tripsHeroImage(now)}<div class="app-trips-hero-copy"><p class="app-home-section-caption">${caption}</p><h2>每一段旅程，都在這裡</h2></div>${add}</div>`;
}

const TRANSPORT_BUTTON_MARKUP = `<section class="app-trips-transport"><img src="/static/app-transport-art/airport-express.webp" width="1200" height="360" alt="" aria-hidden="true" loading="lazy" decoding="async">${journeyButton(
  'transport',
  `${ctaIcon('bus')}<span><strong>機場交通</strong><small>查詢搭機、接送與停車指南</small></span>${ctaIcon('right')}`,
  'class="app-transport-entry"',
)}</section>`;

const filtersMarkup = (current: TripFilter) =>
  `<div class="app-trips-filters segmented" role="group" aria-label="行程用途">${Object.entries(FILTERS)
    .map(([filter, label]) =>
      journeyButton('trip-filter', label, `data-filter="${filter}" aria-pressed="${filter === current}"`),
    )
    .join('')}</div>`;

function mergeOfferMarkup({ state: { accountScoped, guestTrackCount = 0 }, canMergeGuestTrips }: TripsContent): string {
  if (!accountScoped || !canMergeGuestTrips || guestTrackCount <= 0) return '';
  return `<section class="app-journey-empty app-guest-merge"><h2>合併此裝置的訪客行程</h2><p>將 ${guestTrackCount} 班訪客行程移入目前會員。重複航班保留會員的用途與提醒；其他會員的行程維持獨立。</p>${journeyButton('merge-guest', '合併至目前會員', 'class="button"')}</section>`;
}

/** The latest date comes first. Flights of the same date are in the order of their times. */
function sortLatestDateFirst(trips: readonly JourneyTrack[]): JourneyTrack[] {
  const dateOf = ({ flight }: JourneyTrack) => flight.date ?? '';
  const timeOf = ({ flight }: JourneyTrack) => scheduledTimeMs(flight) || 0;
  return [...trips].sort((a, b) => {
    if (dateOf(a) === dateOf(b)) return timeOf(a) - timeOf(b);
    return dateOf(a) < dateOf(b) ? 1 : -1;
  });
}

function listMarkup({ state: { tracks: trips }, filter, airports }: TripsContent): string {
  const shown = trips.filter(({ role, flight }) => filter === 'all' || (role === filter && !isCargoFlight(flight)));
  if (shown.length)
    return `<div class="app-journey-list">${sortLatestDateFirst(shown)
      .map((trip) => tripCardMarkup(trip, airports))
      .join('')}</div>`;
  const text = trips.length ? '這個分類尚未有航班。' : '尚未加入行程。搜尋搭乘或接送的航班，就能追蹤與設定提醒。';
  return `<div class="app-journey-empty"><p>${text}</p>${journeyButton('search', '搜尋並加入航班', 'class="button"')}</div>`;
}

const storageNoteMarkup = ({ accountScoped }: JourneyState) =>
  `<p class="app-journey-storage">${accountScoped ? '此會員在本機的行程；其他會員資料維持獨立。' : '此裝置的訪客行程，登入後可合併至會員。'}目前尚未跨裝置同步。</p>`;

export const tripsMarkup = (content: TripsContent): string =>
  [
    headingMarkup(content.state, content.now),
    TRANSPORT_BUTTON_MARKUP,
    guidanceSummarySlot(),
    '<div class="app-trips-sticky-anchor" aria-hidden="true"></div>',
    filtersMarkup(content.filter),
    mergeOfferMarkup(content),
    listMarkup(content),
    storageNoteMarkup(content.state),
  ].join('');

export const loadingTripsMarkup = (): string =>
  [TRANSPORT_BUTTON_MARKUP, guidanceSummarySlot(), loadingPlaceholder('card', 3, '正在讀取會員行程')].join('');

/**
 * While the trips page scrolls, marks for the styles whether the picture at its top is behind the header, and whether
 * the filters stick to the top.
 */
export const updateTripsStylesOnScroll = (page: HTMLElement) =>
  watchStickyBar({
    scroller: page,
    anchor: () => page.querySelector('.app-trips-sticky-anchor'),
    bar: () => page.querySelector('.app-trips-filters'),
    afterCheck: () => updateTripsHeroVisibility(document.documentElement, page),
  });
