import { icon } from '../../scene/page/markup';
import { renderUpcomingDialog } from './airport-cards-markup';
import { OPEN_AIRPORTS } from './airport-table';
import { renderFlightBoard, renderFooter } from './flight-board-markup';
import { MAP_EXTENT } from './island-map-markup';
import { renderMapSection } from './map-section-markup';
import { renderDisplaySettings, renderMemberDrawer } from './settings-markup';

const [FIRST] = OPEN_AIRPORTS as [(typeof OPEN_AIRPORTS)[number]];

const jsonBlock = (id: string, value: unknown) =>
  `<script type="application/json" id="${id}">${JSON.stringify(value).replaceAll('<', '\\u003c')}</script>`;

const WEATHER_PLACES = Object.fromEntries(OPEN_AIRPORTS.map(({ icao, name, lat, lon }) => [icao, { lat, lon, name }]));

/** The mark of the app: a quill that is also a wing over the bay. */
const LOGO = `<svg class="home-logo" viewBox="0 0 32 32" aria-hidden="true"><path d="M5 23.5C8.5 12 16 5.5 27.5 4.5 26.5 14 20.5 20 11 21.2L7.8 25.6z" fill="currentColor"/><path d="M9 22.5 20 11.5" stroke="var(--logo-vein, #fff)" stroke-width="1.6" stroke-linecap="round"/><path d="M4 28.2c2.7 0 2.7-1.4 5.3-1.4s2.7 1.4 5.3 1.4 2.7-1.4 5.3-1.4 2.7 1.4 5.3 1.4" fill="none" stroke="currentColor" stroke-width="1.8" stroke-linecap="round"/></svg>`;

const STYLES = [
  '/app/src/runtime/base.css',
  '/app/src/runtime/loading-screen.css',
  '/app/src/scene/page/settings.css',
  '/app/src/home/home.css',
  '/app/src/home/island-map.css',
  '/app/src/home/flight-board.css',
  '/app/src/home/more-page.css',
];

/**
 * The home page as it arrives: readable before any feature runs. The start-up turns it into the app with its tabs, and
 * every element that a feature looks up stands here or in what the start-up adds.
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
    <script vite-ignore src="/boot/scene-theme.js" data-airport="${FIRST.icao}" data-lat="${FIRST.lat}" data-lon="${FIRST.lon}"></script>
    <script vite-ignore src="/boot/home-theme.js" data-airport="${FIRST.icao}" data-lat="${FIRST.lat}" data-lon="${FIRST.lon}"></script>
    ${STYLES.map((href) => `<link rel="stylesheet" href="${href}" />`).join('\n    ')}
  </head>
  <body class="home-page">
    <header id="home-header" class="home-header">
      <a class="home-brand" href="/" aria-label="Quillbay 首頁">${LOGO}<span>Quillbay</span></a>
      <div class="home-actions">
        <button type="button" id="open-member" class="small-icon" title="會員" aria-label="會員" aria-haspopup="dialog">${icon('user')}</button>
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
    ${jsonBlock('regional-map-extent', MAP_EXTENT)}
    ${jsonBlock('home-weather-locations', WEATHER_PLACES)}
    ${jsonBlock(
      'home-airports',
      OPEN_AIRPORTS.map(({ icao }) => icao),
    )}
    <script type="module" src="/app/src/home/main.ts"></script>
  </body>
</html>
`;
