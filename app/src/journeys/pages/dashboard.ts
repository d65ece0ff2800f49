import { escapeHtml } from '../../core/text';
import type { MapUpdateRow } from '../../home/packages/manager';
import { type AppConfig, sceneAirports } from '../../runtime/app-config';
import { loadingPlaceholder } from '../../runtime/page/loading-placeholder';
import { ctaIcon } from '../../runtime/page/page-utilities';
import { journeyButton } from '../journey-markup';
import type { JourneyTrack } from '../journey-state';
import { tripCardMarkup } from './trip-card';
import { guidanceSummarySlot } from './trips-hero';
import './dashboard.css';

const SERVICES = [
  { action: 'search', icon: 'search', label: '搜尋航班' },
  { action: 'navigate-map', icon: 'map', label: '機場地圖' },
  { action: 'tracking', icon: 'bag', label: '我的行程' },
  { action: 'transport', icon: 'bus', label: '機場交通' },
  { action: 'runways', icon: 'runway', label: '跑道動態' },
  { action: 'downloads', icon: 'download', label: '地圖下載' },
  { action: 'sources', icon: 'info', label: '資料來源' },
  { action: 'full-schedule', icon: 'calendar', label: '當日航班' },
] as const;

export type DashboardContent = {
  airports: AppConfig['airports'];
  /** Whether the trips have been loaded. Until then it is unknown if there are any. */
  ready: boolean;
  next: JourneyTrack | undefined;
  mapUpdates: readonly MapUpdateRow[];
  /** Empty for a guest. */
  greetingName: string;
  /** Name of the airport where the user is, or empty. */
  currentAirportName: string;
};

const sectionHeadingMarkup = (title: string, button = '') =>
  `<header class="app-home-section-heading"><h2>${title}</h2>${button}</header>`;

/**
 * The id lets `morphHTML` recognise the greeting. Without it, a greeting that appears or disappears would make
 * `morphHTML` replace the search field below, which would lose its text.
 */
const greetingMarkup = (name: string, isHidden: boolean) =>
  name &&
  `<p id="app-home-greeting" class="app-home-greeting"${isHidden ? ' hidden' : ''}>${escapeHtml(name)}，歡迎回來</p>`;

const SEARCH = `<form id="app-home-flight-form" role="search" aria-label="搜尋全台航班"><div class="app-search-field">${ctaIcon('search')}<input type="search" id="app-home-flight-query" maxlength="100" placeholder="航班號碼、航空公司、城市" aria-label="搜尋航班" autocomplete="off" spellcheck="false" enterkeyhint="search"><button type="submit" class="primary" aria-label="搜尋航班">搜尋</button></div></form>`;

const welcomeMarkup = ({ greetingName, currentAirportName }: DashboardContent) =>
  `<section class="app-home-welcome">${[
    '<img class="app-home-hero" src="/static/app-home-hero/787-forward-side.webp" alt="" aria-hidden="true" decoding="async">',
    greetingMarkup(greetingName, currentAirportName !== ''),
    `<h2 id="app-home-welcome-title" data-home-welcome-title>${currentAirportName ? `歡迎來到${escapeHtml(currentAirportName)}` : '從這裡，開始下一段旅程'}</h2>`,
    '<p id="app-home-search-subtitle" class="app-home-search-subtitle">搜尋航班，掌握出發與抵達。</p>',
    SEARCH,
  ].join('')}</section>`;

const servicesMarkup = () =>
  `<section class="app-home-services">${sectionHeadingMarkup('常用功能')}<div class="app-home-menu">${SERVICES.map(
    (service) =>
      journeyButton(
        service.action,
        `<span class="app-home-menu-icon">${ctaIcon(service.icon)}</span><span>${service.label}</span>`,
        'class="app-home-menu-item"',
      ),
  ).join('')}</div></section>`;

function airportTileMarkup(icao: string, shortName: string, iata: string): string {
  const photo = (light: 'day' | 'night') =>
    `<img class="app-home-photo-${light}" src="/static/app-home-cards/${icao}-${light}.webp" alt="" loading="lazy" decoding="async">`;
  const name = escapeHtml(shortName);
  const openButtonContent = [
    `<span class="app-home-airport-photo">${photo('day')}${photo('night')}<span class="app-home-airport-tag">${escapeHtml(iata)}</span></span>`,
    `<strong>${name}</strong><span class="app-home-airport-hint">3D 機場地圖${ctaIcon('right')}</span>`,
  ].join('');
  return `<article class="app-home-airport-tile">${[
    journeyButton(
      'map',
      openButtonContent,
      `class="app-home-airport-open" data-airport="${icao}" aria-label="開啟${name}地圖"`,
    ),
    journeyButton(
      'schedule',
      `查看航班${ctaIcon('right')}`,
      `class="app-home-airport-schedule" data-airport="${icao}" aria-label="查看航班：${name}"`,
    ),
  ].join('')}</article>`;
}

function airportTilesMarkup(airports: AppConfig['airports']): string {
  const tiles = sceneAirports
    .filter((icao) => Object.hasOwn(airports, icao))
    .map((icao) => airportTileMarkup(icao, airports[icao]!.short_name, airports[icao]!.iata));
  const all = journeyButton('navigate-map', '全部地圖', 'class="text-button"');
  return `<section>${sectionHeadingMarkup('探索台灣機場', all)}<div class="app-home-airport-grid">${tiles.join('')}</div></section>`;
}

const NO_TRIP = `<div class="app-home-compact-empty">${ctaIcon('bag')}<div><strong>準備搭機，還是接送親友？</strong><p>找到航班後加入行程，集中查看動態。</p></div>${journeyButton('search', '加入航班', 'class="button"')}</div>`;

function nextTripMarkup({ ready, next, airports }: DashboardContent): string {
  const trips = journeyButton('tracking', '我的行程', 'class="text-button"');
  const card = next ? tripCardMarkup(next, airports) : NO_TRIP;
  return `<section class="app-home-next">${sectionHeadingMarkup('下一班追蹤航班', trips)}${ready ? card : loadingPlaceholder('card', 1, '正在讀取行程')}</section>`;
}

function mapUpdatesMarkup(rows: readonly MapUpdateRow[]): string {
  const buttons = rows.map(({ airport, name }) =>
    journeyButton('map-update', `${escapeHtml(name)}可更新 ›`, `data-airport="${escapeHtml(airport)}"`),
  );
  return `<section class="app-home-map-updates"${rows.length ? '' : ' hidden'}>${sectionHeadingMarkup('地圖更新')}${buttons.join('')}</section>`;
}

/** The home tab: search, common functions, airports and the next trip. */
export const dashboardMarkup = (content: DashboardContent): string =>
  [
    welcomeMarkup(content),
    guidanceSummarySlot(),
    servicesMarkup(),
    airportTilesMarkup(content.airports),
    nextTripMarkup(content),
    mapUpdatesMarkup(content.mapUpdates),
  ].join('');
