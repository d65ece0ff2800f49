import type { HomePageName } from '../../runtime/page/navigation-memory';
import { ctaIcon as icon } from '../../runtime/page/page-utilities';
import { APPEARANCE_MODES } from '../more/appearance-modes';
import { dataSourcesMarkup } from '../more/data-sources';

/** `controls` is the id of the page that the tab shows. */
type Tab = { page: HomePageName; label: string; controls: string; icon: string };

const AVATAR = `<span class="app-nav-avatar"><img alt="" hidden />${icon('user')}</span>`;

const TABS: readonly Tab[] = [
  { page: 'home', label: '首頁', controls: 'app-personal-home', icon: icon('home') },
  { page: 'trips', label: '行程', controls: 'app-trips-page', icon: icon('bag') },
  { page: 'map', label: '地圖', controls: 'app-map-page', icon: icon('map') },
  { page: 'flights', label: '航班', controls: 'app-flights-page', icon: icon('plane') },
  { page: 'more', label: '更多', controls: 'app-settings-page', icon: AVATAR },
];

export const tabBarMarkup = (): string =>
  `<nav id="app-bottom-nav" class="app-bottom-nav" aria-label="主要導覽">${TABS.map(
    (tab) =>
      `<button type="button" data-home-page="${tab.page}" aria-controls="${tab.controls}"><span class="app-nav-icon">${tab.icon}</span><span>${tab.label}</span></button>`,
  ).join('')}</nav>`;

export const HEADER_BACK = `<button type="button" id="app-header-back" class="small-icon" aria-label="返回" hidden>${icon('back')}</button>`;
export const HEADER_TITLE = `<h1 id="app-header-title" tabindex="-1"></h1>`;
export const HEADER_REMINDERS = `<button type="button" id="app-header-reminders" class="small-icon" aria-label="提醒" aria-controls="app-reminders-page">${icon('bell')}<span class="app-header-reminder-dot" hidden></span></button>`;

/** Pages whose content is rendered by the journeys feature, into the element `slot`. */
export const PERSONAL_PAGES = [
  { page: 'home', id: 'app-personal-home', label: '首頁', slot: 'app-dashboard' },
  { page: 'trips', id: 'app-trips-page', label: '我的行程', slot: 'app-tracking-content' },
  { page: 'reminders', id: 'app-reminders-page', label: '提醒', slot: 'app-reminders-content' },
] as const;

export const personalPageMarkup = ({ id, label, slot }: (typeof PERSONAL_PAGES)[number]): string =>
  `<section id="${id}" class="app-home-page app-personal-page" aria-label="${label}"><div id="${slot}" class="app-personal-content"></div></section>`;

export const FLIGHT_DETAIL_PAGE = `<section id="app-flight-detail-page" class="app-personal-page app-flight-detail-page" aria-label="航班詳情" aria-hidden="true" hidden inert><div id="app-flight-detail-content" class="app-personal-content"></div></section>`;

// Flights

export const HEADING_TOOLS = `<div class="app-flight-heading-tools" hidden></div>`;

export const FLIGHT_SCOPE = `<div class="app-flight-scope"><p id="app-flight-window"></p><button type="button" id="app-open-full-schedule" class="text-button">查看當日航班${icon('right')}</button></div>`;

export const FLIGHT_SEARCH = `<section class="app-inline-flight-search" aria-label="跨機場搜尋航班"><div class="app-search-field">${icon('search')}<input type="search" id="national-flight-search" maxlength="100" placeholder="航班號碼、航空公司、出發地／目的地" aria-label="跨機場搜尋航班" aria-describedby="national-search-status" autocomplete="off" spellcheck="false" enterkeyhint="search" /><button type="button" id="clear-national-search" class="small-icon" aria-label="清除搜尋" hidden>✕</button></div></section>`;

const DIRECTIONS = [
  ['all', '全部'],
  ['departure', '出發'],
  ['arrival', '抵達'],
] as const;

export const SEARCH_RESULTS = `<section id="national-search-view" class="app-national-search-content" aria-label="跨機場搜尋結果" tabindex="-1" hidden><div class="app-search-tools"><div class="segmented" role="group" aria-label="搜尋航班方向">${DIRECTIONS.map(
  ([value, label]) =>
    `<button type="button" data-search-direction="${value}" aria-pressed="${value === 'all'}">${label}</button>`,
).join(
  '',
)}</div><button type="button" id="refresh-national-search" class="button" aria-label="更新跨機場班表">更新</button></div><p id="national-search-coverage" class="note"></p><p id="national-search-status" class="note" role="status" aria-live="polite"></p><div id="national-search-results" aria-busy="false"></div></section>`;

// More

type SettingsRow = { view: string; title: string; hint: string; hintId?: string };

const SETTINGS_ROWS: readonly SettingsRow[] = [
  { view: 'airport-maps', title: '下載管理', hint: '機場地圖、共用交通工具與音檔' },
  { view: 'scene', title: '場景設定', hint: '音效、畫面品質與定位' },
  { view: 'appearance', title: '外觀', hint: APPEARANCE_MODES.time.label, hintId: 'app-appearance-summary' },
  { view: 'notification-settings', title: '航班與提醒', hint: '裝置通知、背景更新與提示音' },
];

const rowArrow = '<span class="app-row-arrow" aria-hidden="true">›</span>';

const settingsRow = ({ view, title, hint, hintId }: SettingsRow) =>
  `<button type="button" data-settings-open="${view}"><span><strong>${title}</strong><small${hintId ? ` id="${hintId}"` : ''}>${hint}</small></span>${rowArrow}</button>`;

const ABOUT = `<section class="app-settings-about" aria-labelledby="app-settings-about-title"><h2 id="app-settings-about-title">關於Quillbay</h2><p data-app-version="full"></p><div id="app-settings-about-links" class="app-settings-about-links"><button type="button" class="app-about-source-row" data-settings-open="sources"><span><strong>資料來源與說明</strong></span>${rowArrow}</button></div></section>`;

const APPEARANCE = `<fieldset class="app-appearance-options"><legend>深淺色模式</legend>${Object.entries(
  APPEARANCE_MODES,
)
  .map(
    ([mode, { label, hint }]) =>
      `<label><input type="radio" name="app-appearance-mode" value="${mode}" /><span><strong>${label}</strong><small>${hint}</small></span></label>`,
  )
  .join('')}<p class="app-setting-note">地圖場景的日照與天氣仍依實際時間顯示。</p></fieldset>`;

const HOME_AIRCRAFT = `<fieldset class="app-home-map-options"><legend>首頁地圖</legend><label class="app-online"><span>顯示航機<small>在首頁地圖顯示周邊航機與航跡</small></span><input type="checkbox" class="switch" role="switch" id="home-aircraft" /></label><p class="app-setting-note">日夜外觀依當地日照自動切換。</p></fieldset>`;

/** Markup of each view of the More tab. Only one of them is visible at a time. */
const settingsViews = (): Record<string, string> => ({
  main: `<div id="app-more-account-content"></div><div class="app-settings-links">${SETTINGS_ROWS.map(settingsRow).join('')}</div>${ABOUT}`,
  sources: `<div class="app-data-sources">${dataSourcesMarkup()}</div>`,
  'airport-maps': `<div id="app-airport-settings-content"></div>${HOME_AIRCRAFT}<div id="app-home-map-settings-content"></div>`,
  'airport-map-detail': `<fieldset class="app-airport-map"><legend>地圖管理</legend><div id="app-airport-map-detail"></div><p id="map-detail-feedback" class="note" role="status"></p></fieldset>`,
  scene: `<div id="app-scene-settings-content"></div>`,
  appearance: APPEARANCE,
  'notification-settings': `<div id="app-notification-settings-content"></div>`,
  runways: `<div id="app-runways-content"></div>`,
});

export const morePageMarkup = (): string =>
  `<section id="app-settings-page" class="app-home-page" aria-label="更多"><div class="app-settings-content">${Object.entries(
    settingsViews(),
  )
    .map(([name, content]) => `<div data-settings-view="${name}"${name === 'main' ? '' : ' hidden'}>${content}</div>`)
    .join('')}</div></section>`;

export const DISPLAY_SETTINGS_SECTION = `<section id="display-settings" class="display-settings app-inline-display-settings" data-inline="" aria-label="場景設定"></section>`;

export const MEMBER_SECTION = `<section id="member-drawer" class="app-more-account" aria-labelledby="app-more-account-title"><h2 id="app-more-account-title">會員帳戶</h2><div class="app-more-account-card"></div></section>`;
