/*
 * Builds the HTML for the list of means of transport and for the details of a chosen one, as
 * strings and without changing the state. The list has three forms, which depend on whether a
 * flight must still be chosen and whether the airport is in the guide. The details are put
 * together from cards, except that road transport is passed on to `roadTransportMarkup` and the
 * metro gives an empty string. Buttons carry only data attributes, so whoever inserts the markup
 * must handle the clicks. Texts from the guide are escaped where they are inserted, while the
 * small helpers take finished markup.
 */
import { escapeHtml } from '../../core/text';
import { mustChooseFlight, type TransportState } from '../page/state';
import {
  categoriesFor,
  findGuideAirport,
  isLeavingAirport,
  isPublicTransportId,
  selectableMethods,
  transportCategoryLabels,
  transportGuideVerifiedAt,
  transportLocation,
  transportMapQuery,
  transportPlace,
  transportRoleNote,
} from './access-guide';
import { destinationFieldMarkup, transportButton, transportIcon, transportSourceLink } from './controls';
import type { TransportGuideItem } from './guide-types';
import { isRoadTransport } from './road';
import { roadTransportMarkup, titleWithIconMarkup } from './road-markup';
import './guide.css';

/**
 * Inserts the text as it is, so a caller must escape anything that isn't a fixed text.
 */
const noteMarkup = (text: string): string => `<p class="app-setting-note">${text}</p>`;
const cardMarkup = (content: string): string => `<section class="app-transport-card">${content}</section>`;
const actionsMarkup = (...buttons: string[]): string => `<div class="app-transport-actions">${buttons.join('')}</div>`;
/**
 * `name` becomes the action that the click handler reads, so renaming it here alone would leave
 * the button without effect.
 */
const actionButtonMarkup = (name: string, icon: string, label: string): string =>
  transportButton(name, `${transportIcon(icon)}${label}`, 'class="button"');

const groupMarkup = (title: string, rows: readonly string[]): string =>
  `<section class="app-transport-group"><h3>${title}</h3><div class="app-transport-list">${rows.join('')}</div></section>`;

/**
 * All these buttons have the same action, and `data-item` tells them apart. An empty summary
 * leaves out the whole `small` element.
 */
const methodButtonMarkup = (id: string, icon: string, title: string, summary = ''): string =>
  transportButton(
    'item',
    `${transportIcon(icon)}<span><strong>${escapeHtml(title)}</strong>${summary && `<small>${escapeHtml(summary)}</small>`}</span>${transportIcon('chevron')}`,
    `data-item="${id}"`,
  );

/** Returns the title of a means of transport in lists. Metro and bus have the same title there. */
export function shortMethodTitle({ id, title }: TransportGuideItem): string {
  // Only driving keeps its title from the guide. Metro and bus would otherwise appear under names
  // such as 臺北捷運文湖線, which differ between airports.
  if (isPublicTransportId(id)) return '大眾運輸';
  return id === 'taxi' ? '計程車' : title;
}

/** Returns the list of the means of transport that is shown before the user has chosen a flight. */
function methodsWithoutAirportMarkup(): string {
  const publicTransportId = 'bus'; // also stands for the metro
  const buttons = [
    methodButtonMarkup(publicTransportId, 'train', '大眾運輸'),
    methodButtonMarkup('drive', 'parking', '開車、接送與停車'),
    methodButtonMarkup('taxi', 'car', '計程車'),
  ];
  return noteMarkup('選擇航班後，帶入對應機場的交通資訊。') + groupMarkup('交通方式', buttons);
}

/** Returns the list of all means of transport at the chosen airport. */
export function transportItemsMarkup(state: TransportState): string {
  // Comes before the airport lookup, so the general list is shown even if the state already names
  // an airport.
  if (mustChooseFlight(state)) return methodsWithoutAirportMarkup();
  if (!findGuideAirport(state.airport))
    return `<div class="app-transport-empty"><h3>規劃機場交通</h3>${noteMarkup('選擇上方的機場、航廈與交通情境，即可查看對應的交通方式、接送與停車指南。')}</div>`;
  // The mode decides which categories appear, and within each one the methods keep the order in
  // which `selectableMethods` returns them.
  const groups = categoriesFor(state.mode).map((category) =>
    groupMarkup(
      transportCategoryLabels[category],
      selectableMethods(state.airport)
        .filter((method) => method.category === category)
        .map((method) => methodButtonMarkup(method.id, method.icon, shortMethodTitle(method), method.summary)),
    ),
  );
  return groups.join('') + noteMarkup('交通指南可離線閱讀。班次、票價及車位請查看官方最新資訊。');
}

/**
 * The location depends on the terminal, while points and fee note are the same for the whole
 * airport. Without a fee note, its heading is left out too.
 */
function adviceCard({ terminal }: TransportState, method: TransportGuideItem): string {
  const { icon, title, category, points, fee_note } = method;
  return cardMarkup(
    `${titleWithIconMarkup(icon, title)}<dl><dt>${category === 'drive' ? '停車與車道' : '乘車位置'}</dt><dd>${escapeHtml(transportLocation(method, terminal))}</dd></dl>` +
      points.map((point) => `<p>${escapeHtml(point)}</p>`).join('') +
      (fee_note ? `<div class="app-transport-fee"><h4>費用與公告</h4><p>${escapeHtml(fee_note)}</p></div>` : ''),
  );
}

/**
 * When no car park matches both the terminal and the chosen id, name and location are replaced by
 * a request to choose one.
 */
function carParkCard({ terminal, place: carParkId }: TransportState, method: TransportGuideItem): string {
  const carPark = transportPlace(method, terminal, carParkId);
  return cardMarkup(
    `<h3>${escapeHtml(carPark?.name ?? '選擇停車場')}</h3><p>${escapeHtml(carPark?.location ?? '在上方選擇停車場，再開啟地圖確認位置或規劃路線。')}</p>` +
      noteMarkup(
        '依官方設施名稱開啟外部地圖查詢，請確認搜尋結果及入口。停車場位置與航廈上下客車道不同；現場動線依官方指引。',
      ),
  );
}

/**
 * Only a user who leaves the airport gets a destination field, because on the way there the chosen
 * place is itself the destination. The field is created empty; text typed earlier is kept through
 * the id of its label.
 */
function directionsCard(state: TransportState, method: TransportGuideItem): string {
  const carPark = transportPlace(method, state.terminal, state.place);
  const advice = isLeavingAirport(state)
    ? '從上述站點、乘車處或停車場出發，輸入您的目的地。'
    : '在外部地圖確認前往所選設施的路線。';
  return cardMarkup(
    `<h3>規劃路線</h3><p>${carPark ? `${escapeHtml(carPark.name)} · ` : ''}${advice}</p>` +
      (isLeavingAirport(state) ? destinationFieldMarkup('輸入地址、車站或地點') : '') +
      actionsMarkup(
        actionButtonMarkup('route', 'external', '在 Google 地圖規劃'),
        actionButtonMarkup('place', 'map', method.category === 'drive' ? '查看停車場位置' : '查看乘車處位置'),
      ),
  );
}

/**
 * The test finds the date by the words 指南核對 before it, so changing them breaks that test.
 */
const sourcesCard = ({ source, extra_sources = [] }: TransportGuideItem): string =>
  cardMarkup(
    `<h3>官方資訊</h3><div class="app-transport-sources">${[source, ...extra_sources].map(transportSourceLink).join('')}</div>` +
      noteMarkup(`指南核對 ${transportGuideVerifiedAt} · 班次與車位依官方最新公告。`),
  );

/** Returns the details of a means of transport. Empty for the metro, because the route planner is shown instead. */
export function transportItemMarkup(state: TransportState, method: TransportGuideItem): string {
  const isShownInRoutePlanner = method.id === 'rail';
  if (isShownInRoutePlanner) return '';
  if (isRoadTransport(method)) return roadTransportMarkup(state, method, { destination: state.roadDestination });
  // At present, only buses get here. The note and the car park card are for means of transport that may be added to the
  // guide later.
  const note = transportRoleNote(state.mode, method.category);
  // An empty query means that a map app has nothing to search for, and then the card with the two
  // map buttons is left out.
  const hasMapSearch = transportMapQuery(method, state.terminal, state.place) !== '';
  // Cards that don't apply are empty strings and vanish when joined. The order here is the order
  // on the page.
  return [
    adviceCard(state, method),
    note ? `<p class="app-transport-context">${note}</p>` : '',
    method.places ? carParkCard(state, method) : '',
    hasMapSearch ? directionsCard(state, method) : '',
    sourcesCard(method),
    actionsMarkup(actionButtonMarkup('scene', 'map', '開啟機場 3D 地圖')),
  ].join('');
}
