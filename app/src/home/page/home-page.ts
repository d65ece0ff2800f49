/*
 * Assembles the complete HTML document from the markup of the sections, and adds the data that
 * scripts need as JSON. The order in the document matters: the boot scripts in the head are
 * classic scripts, so they run before the body is parsed, while `main.ts` is a module and runs
 * after parsing, when the elements and the JSON data exist. The first available airport supplies
 * the code and position for the theme scripts.
 */
import { ctaIcon } from '../../runtime/page/page-utilities';
import { renderUpcomingDialog } from './airport-cards-markup';
import { AVAILABLE_AIRPORTS } from './airport-table';
import { renderFlightBoard, renderFooter } from './flight-board-markup';
import { MAP_EXTENT } from './island-map-markup';
import { renderMapSection } from './map-section-markup';
import { renderDisplaySettings, renderMemberDrawer } from './settings-markup';

/**
 * The cast states that the list has at least one airport. With an empty list, rendering would
 * throw when it reads `icao`.
 */
const [FIRST_AIRPORT] = AVAILABLE_AIRPORTS as [(typeof AVAILABLE_AIRPORTS)[number]];

/**
 * Browsers do not run a script of this type. Inside a script element the text "</script>" would
 * end the element even within a JSON string, so each "<" is written as a Unicode escape, which
 * `JSON.parse` turns back into the same character. HTML entities would not work here, because
 * browsers do not decode them in scripts.
 */
const jsonScriptMarkup = (id: string, value: unknown) =>
  `<script type="application/json" id="${id}">${JSON.stringify(value).replaceAll('<', '\\u003c')}</script>`;

/**
 * Keyed by airport code, with only the position and name, so the other fields of the table do not
 * get into the page.
 */
const WEATHER_PLACES = Object.fromEntries(
  AVAILABLE_AIRPORTS.map(({ icao, name, lat, lon }) => [icao, { lat, lon, name }]),
);

/** The app's logo: a quill above the line of a bay. */
const LOGO = `<svg class="home-logo" viewBox="4 4 92 96" aria-hidden="true" fill="none" stroke="currentColor" stroke-linecap="round"><path d="M27 73C23 42 49 15 90 9C88 27 82 40 74 49L61 50L69 55C60 64 50 69 44 70L35 66L38 72Q32 73.5 27 73Z" fill="currentColor" stroke="none"/><path d="M29 70C42 54 56 40 74 25" stroke="var(--logo-vein, #fff)" stroke-width="3.4"/><path d="M12 91Q19 81 27 72" stroke-width="5"/><path d="M27 91C36 83 44 83 52 88S70 95 90 82" stroke-width="6"/></svg>`;

/**
 * The links keep this order. Between rules of equal specificity the later sheet wins, so the
 * sheets of the home page can override the base styles.
 */
const STYLES = [
  '/app/src/runtime/page/base.css',
  '/app/src/runtime/page/loading-screen.css',
  '/app/src/runtime/settings/settings.css',
  '/app/src/home/home.css',
  '/app/src/home/map/island-map.css',
  '/app/src/home/flights/board.css',
  '/app/src/home/more/more-page.css',
];

/**
 * The static home page, which is readable without scripts. startHome() turns it into an app with tabs. Features look up
 * their elements by id, so each of these elements must be in this markup, or startHome() must add it.
 */
export const renderHomePage = (): string => `<!doctype html>
<html lang="zh-Hant-TW">
  <head>
    <meta charset="utf-8" />
    <meta name="viewport" content="width=device-width, initial-scale=1, maximum-scale=1, user-scalable=no, viewport-fit=cover" />
    <meta name="theme-color" content="#f3f7f8" />
    <title>Quillbay</title>
    <script vite-ignore src="/boot/appearance.js"></script>
    <script vite-ignore src="/boot/home-transition.js"></script>
    <script vite-ignore src="/boot/scene-theme.js" data-airport="${FIRST_AIRPORT.icao}" data-lat="${FIRST_AIRPORT.lat}" data-lon="${FIRST_AIRPORT.lon}"></script>
    <script vite-ignore src="/boot/home-theme.js" data-airport="${FIRST_AIRPORT.icao}" data-lat="${FIRST_AIRPORT.lat}" data-lon="${FIRST_AIRPORT.lon}"></script>
    ${STYLES.map((href) => `<link rel="stylesheet" href="${href}" />`).join('\n    ')}
  </head>
  <body class="home-page">
    <header id="home-header" class="home-header">
      <a class="home-brand" href="/" aria-label="Quillbay 首頁">${LOGO}<span>Quillbay</span></a>
      <div class="home-actions">
        <button type="button" id="open-member" class="small-icon" title="會員" aria-label="會員" aria-haspopup="dialog">${ctaIcon('user')}</button>
      </div>
    </header>
    <main class="home-layout">
      ${renderMapSection()}
      ${renderFlightBoard()}
      ${renderFooter()}
    </main>
    ${renderUpcomingDialog()}
    ${renderDisplaySettings()}
    ${renderMemberDrawer()}
    ${jsonScriptMarkup('regional-map-extent', MAP_EXTENT)}
    ${jsonScriptMarkup('home-weather-locations', WEATHER_PLACES)}
    ${jsonScriptMarkup(
      'home-airports',
      AVAILABLE_AIRPORTS.map(({ icao }) => icao),
    )}
    <script type="module" src="/app/src/home/main.ts"></script>
  </body>
</html>
`;
