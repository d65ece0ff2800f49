/*
 * Turns the parsed bus guide of Taichung airport into the HTML of its panel. The payload is first
 * checked and reduced to plain texts and rows, and the markup functions work only on that result.
 * A bay's index from 0 to 3 ties the parts together: it is the row in the first group, the place
 * in the list of stop ids, and the value of the data attributes on buttons and sections. The
 * panel's script finds its elements by these attributes, so both sides must change together.
 */
import { asRecord } from '../../core/readers';
import { EXTERNAL_PAGES, OFFICIAL_PAGES } from '../../core/sources';
import { escapeHtml } from '../../core/text';
import { ctaIcon } from '../../runtime/page/page-utilities';
import { stationRowMarkup } from '../kit/cards/live-card';
import { itemsOrEmpty, rowsOrEmpty, textOrEmpty } from '../kit/feed-fields';

/** The stop id of each bay: platforms 1 to 3, then the roadside stop. */
const BAY_STOP_IDS = ['1117', '1120', '1134', '67'];
export const ROADSIDE_BAY = 3;
/**
 * The first group lists the bays, and the other six list connections.
 */
const GROUP_COUNT = 7;
/** The 、 between two routes, but not one within the brackets of a note. */
const ROUTE_SEPARATOR = /、(?![^(]*\))/;

/**
 * Throws on a payload of another shape, so that the caller can show its error message instead of a
 * half-filled panel.
 */
function readBusGuide(payload: unknown) {
  const { airport, display_only, eta_enabled, stops, groups, source, stop_source, realtime } = asRecord(payload);
  const isValid = airport === 'RCMQ' && display_only === true && eta_enabled === false && Array.isArray(stops);
  if (!isValid || itemsOrEmpty(groups).length !== GROUP_COUNT) throw new Error('乘車資訊格式不符');
  // The count checked above guarantees that `bayGroup` exists.
  const [bayGroup, ...connections] = itemsOrEmpty(groups)
    .map(asRecord)
    .map(({ title, rows }) => ({
      title: textOrEmpty(title),
      rows: itemsOrEmpty(rows).map((row) => itemsOrEmpty(row).map(textOrEmpty)),
    }));
  // Services of all stops go into one list, because `routeMarkup` matches them by their own
  // `stop_id`. `checkedOn` keeps only the date: "2026-03-04T05:06:07Z" becomes "2026-03-04".
  return {
    stops: rowsOrEmpty(stops).map(({ id, name }) => ({ id: textOrEmpty(id), name: textOrEmpty(name) })),
    services: rowsOrEmpty(stops).flatMap(({ services }) => rowsOrEmpty(services)),
    /** One row for each bay: [label, routes]. */
    bays: bayGroup.rows,
    /** Groups of connections. Each of their rows is [place, route, description]. */
    connections,
    status: textOrEmpty(asRecord(realtime)['message']),
    publishedOn: textOrEmpty(asRecord(source)['page_updated']),
    checkedOn: textOrEmpty(asRecord(stop_source ?? source)['retrieved_at']).slice(0, 10),
  };
}
type BusGuide = ReturnType<typeof readBusGuide>;

/** Splits a route of the guide, such as "500(區間)", into its number and the note in brackets. */
const parseRoute = (text = '') => ({
  number: text.replace(/\(.*\)/, '').trim(),
  note: /\((.*)\)/.exec(text)?.[1],
});
/**
 * Keeps the order of first appearance and drops empty texts, so the result is empty if nothing is
 * left.
 */
const joinDistinct = (texts: readonly string[]) => [...new Set(texts)].filter(Boolean).join('／');

/**
 * Escapes the three texts, but inserts `extraMarkup` unchanged. Pass only finished markup there.
 */
const routeRowMarkup = (route: string, text: string, detail: string, extraMarkup = '') =>
  `<article class="metro-arrival"><b class="bus-route-number">${escapeHtml(route)}</b><span>${escapeHtml(text)}<small>${escapeHtml(detail)}</small></span>${extraMarkup}</article>`;

function routeMarkup({ services, connections }: BusGuide, routeText: string, bay: number): string {
  const { number, note } = parseRoute(routeText);
  // Compares the number without its note, so a bay's "9(僅下車、不載客)" looks for services of route "9"
  // at that bay's stop.
  const servicesAtBay = services.filter(
    ({ stop_id, route }) => textOrEmpty(stop_id) === BAY_STOP_IDS[bay] && textOrEmpty(route) === number,
  );
  const destinations = joinDistinct(servicesAtBay.map(({ destination }) => textOrEmpty(destination)));
  // Notes are stripped on this side as well: a connection by "500(區間)" counts for route 500.
  const connectedPlaces = connections
    .flatMap(({ rows }) => rows)
    .filter(([, route]) => parseRoute(route).number === number)
    .map(([place]) => place);
  // A note in the guide outranks the destinations, since it can say that a bus only sets down
  // here. `||` also skips an empty note.
  const text = note || (destinations ? `往 ${destinations}` : '詳見官方路線資訊');
  return routeRowMarkup(number, text, joinDistinct(connectedPlaces) || '—', '<strong>路線資訊</strong>');
}

function bayMarkup(guide: BusGuide, [label, routes = '']: string[], bay: number): string {
  // Splitting an empty text gives one empty entry. The filter removes it, so a bay without routes
  // shows just its heading.
  const routeTexts = routes.split(ROUTE_SEPARATOR).filter(Boolean);
  // Only bay 0 starts visible, which matches the button that starts as active. The panel's script
  // switches both later.
  return `<section data-guide-platform="${bay}"${bay > 0 ? ' hidden' : ''}>
  <h3 class="metro-direction">${bay === ROADSIDE_BAY ? '中航路往北 · 7號站位' : `${escapeHtml(label)}號月台`}</h3>
  ${routeTexts.map((text) => routeMarkup(guide, text, bay)).join('')}</section>`;
}

const bayButton = ([label]: string[], bay: number) =>
  `<button type="button" data-guide-bay="${bay}" class="${bay === 0 ? 'active' : ''}" aria-pressed="${bay === 0}">${bay === ROADSIDE_BAY ? '中航路7' : `${escapeHtml(label)}月台`}</button>`;

function stopRow({ id, name }: BusGuide['stops'][number]): string {
  // Any id that doesn't end in "TERMINAL" gets the details of the roadside stop.
  const [code, note] = id.endsWith('TERMINAL') ? ['BUS', '1、2、3號月台'] : ['7', '中航路往北・7號站位'];
  return stationRowMarkup({ attribute: 'data-guide-stop', id, code, name, note, icon: ctaIcon('external') });
}

/**
 * The rows hold the place first, but the description becomes the main text and the place the small
 * one. The route keeps its note here.
 */
const connectionMarkup = ({ title, rows }: BusGuide['connections'][number]) =>
  `<h3 class="metro-direction">${escapeHtml(title)}</h3>${rows.map(([place, route, description]) => routeRowMarkup(route, description, place)).join('')}`;

/**
 * Inserts both arguments without escaping, so they must be constants of the program.
 */
const linkMarkup = (url: string, text: string) =>
  `<a class="metro-model-link cta-with-icon" href="${url}" target="_blank" rel="noopener noreferrer">${text}${ctaIcon('external')}</a>`;

/** Returns the content of Taichung's bus panel as HTML. Throws if `payload` is not the airport's bus guide. */
export function guideMarkup(payload: unknown): string {
  const guide = readBusGuide(payload);
  // `data-bus-realtime` below marks the placeholder that the panel's script replaces when the
  // arrivals come in.
  return `<p class="metro-quality" role="status">${escapeHtml(guide.status || '到站時間請至公車動態查詢。')}</p>
  <div data-bus-realtime>正在連接 TDX 公路客運…</div>
  <p class="metro-updated">機場公告 ${escapeHtml(guide.publishedOn)} · 站點核對 ${escapeHtml(guide.checkedOn)}</p>
  <div class="metro-stations row-list">${guide.stops.map(stopRow).join('')}</div>
  <div class="segmented metro-filters" role="group" aria-label="公車月台">${guide.bays.map(bayButton).join('')}</div>
  ${guide.bays.map((row, bay) => bayMarkup(guide, row, bay)).join('')}
  <details class="transport-connections"><summary>目的地與轉乘路線</summary>${guide.connections.map(connectionMarkup).join('')}</details>
  <p class="metro-footnote">搭乘前請確認車頭方向與現場站牌。地圖以客運站合併標示1–3月台，請依現場指示搭乘。</p>
  ${linkMarkup(OFFICIAL_PAGES.RCMQ, '機場官方公車資訊')}${linkMarkup(EXTERNAL_PAGES.taichungBuses, '查詢官方即時到站')}`;
}
