import { isFiniteNumber } from '../../core/readers';
import { escapeHtml } from '../../core/text';
import { distanceText } from '../../journeys/routes/timeline';
import { roundUpToMinutes } from '../../journeys/transit/clock';
import { jsonAttribute } from '../../journeys/transit/identity';
import { infoGlyph } from '../../journeys/transit/route-cards';
import { pageNow } from '../../runtime/requests/page-clock';
import { transportPlaces as carParksAt, guideTerminal, isPickUp } from './access-guide';
import { destinationFieldMarkup, transportButton, transportIcon } from './controls';
import type { TransportGuideItem } from './guide-types';
import { drivePurpose, type ParkingAvailability, parkingLabel, type RoadState, roadPoint, usesCarPark } from './road';

export const ROAD_INFO_DIALOG_ID = 'app-transport-road-info-dialog';
const MAX_STEPS = 200;

/** A car route, as a future route service would return it. Today no service does, so the app never receives one. */
export type RoadRoute = {
  status: string;
  duration?: number;
  distance?: number;
  steps?: readonly { instructions?: string; distance?: number }[];
};

const ROUTE_FAILURES: Readonly<Record<string, string>> = {
  error: '暫時無法取得道路路線',
  cancelled: '尚未選擇路線地點',
};

export const iconTitle = (icon: string, title: string): string =>
  `<div class="app-transport-item-title">${transportIcon(icon)}<h3>${escapeHtml(title)}</h3></div>`;

const cardMarkup = (content: string, more = ''): string =>
  `<section class="app-transport-card app-road-destination${more}">${content}</section>`;

export function roadRouteMarkup(route: RoadRoute | null | undefined): string {
  if (!route) return '';
  const { status, duration, steps = [] } = route;
  if (status !== 'ready') {
    const failure = ROUTE_FAILURES[status];
    const retry = failure ? transportButton('road-retry', '重新取得路線', 'class="button"') : '';
    return cardMarkup(`<p>${failure ?? '取得精確定位後顯示道路路線'}</p>${retry}`, ' app-road-route');
  }
  const title =
    isFiniteNumber(duration) && duration >= 0 ? `車程約 ${Math.max(1, roundUpToMinutes(duration))} 分鐘` : '道路路線';
  const rows = steps
    .filter(({ instructions }) => instructions?.trim())
    .slice(0, MAX_STEPS)
    .map(({ instructions, distance }, index) => ({
      number: index + 1,
      text: instructions!.trim(),
      distance: distanceText(distance),
    }))
    .map(
      (step) =>
        `<div class="app-road-route-step" data-road-step="${jsonAttribute(step)}"><b>${step.number}</b><span>${escapeHtml(step.text)}</span><small>${step.distance}</small></div>`,
    );
  return cardMarkup(
    `<div class="app-transport-map-context-heading"><h3>${title}</h3><span>${distanceText(route.distance)}</span></div><h4>路線步驟</h4>${rows.join('') || '<p>目前沒有轉向步驟</p>'}`,
    ' app-road-route',
  );
}

const terminalButtonMarkup = (label: string): string =>
  transportButton('road-terminal', escapeHtml(label), 'class="app-transport-location-link"');

function purposeButtonsMarkup(state: RoadState): string {
  const choice = (purpose: string, icon: string, title: string) =>
    transportButton(
      'road-purpose',
      `${transportIcon(icon)}<strong>${title}</strong>`,
      `class="app-road-choice" data-purpose="${purpose}" aria-pressed="${drivePurpose(state) === purpose}" data-road-card="${jsonAttribute({ title, subtitle: '', status: '' })}"`,
    );
  return `<div role="group" data-road-options="purpose">${choice('hall', 'driving', '大廳接送')}${choice('parking', 'parking', '停車場')}</div>`;
}

const shortPlaceName = (name: string): string =>
  name.replace(/^第[一二]航廈\s*[・·]\s*/, '').replace(/第([一二三])號小型車停車場/, '第$1停車場');

function parkingButtonsMarkup(
  state: RoadState,
  item: TransportGuideItem,
  parking: ParkingAvailability | undefined,
): string {
  const pills = carParksAt(item, state.terminal).map(({ id, name }) => {
    const free = parkingLabel(parking, id, pageNow(), state.airport);
    return transportButton(
      'road-place',
      `${escapeHtml(shortPlaceName(name))}${free && `<span aria-hidden="true">｜</span><span class="app-road-parking-status">${free}</span>`}`,
      `class="app-road-parking-pill" data-place="${escapeHtml(id)}" aria-pressed="${id === state.place}"`,
    );
  });
  return `<div class="app-road-parking-options" role="group" aria-label="選擇停車場">${pills.join('')}</div>`;
}

function airportPlaceHeadingMarkup(state: RoadState, item: TransportGuideItem): string {
  const isLeaving = state.mode === 'from';
  if (item.id === 'taxi') return iconTitle('car', isLeaving ? '上車處' : '目的地');
  return usesCarPark(state, item)
    ? iconTitle('parking', '停車場')
    : iconTitle('driving', isLeaving || isPickUp(state) ? '接機上車' : '送機下車');
}

export type RoadMarkupOptions = { parking?: ParkingAvailability; destination?: string; route?: RoadRoute };

export function roadTransportMarkup(
  state: RoadState,
  item: TransportGuideItem,
  options: RoadMarkupOptions = {},
): string {
  const vehicle = item.id === 'drive' ? '開車' : '計程車';
  const terminal = guideTerminal(state.airport, state.terminal);
  const airportEnd = roadPoint(state, item);
  const info = transportButton(
    'road-info',
    infoGlyph,
    `class="app-transport-route-info" aria-label="${vehicle}說明" aria-haspopup="dialog" aria-controls="${ROAD_INFO_DIALOG_ID}"`,
  );
  const choiceParts = [
    `<header class="app-transport-map-routes-heading"><div class="app-transport-route-title"><h3>${vehicle}</h3>${info}</div>${terminalButtonMarkup(terminal?.name ?? '選擇航廈')}</header>`,
    item.id === 'drive' && purposeButtonsMarkup(state),
    terminal && usesCarPark(state, item) && parkingButtonsMarkup(state, item, options.parking),
    airportEnd &&
      cardMarkup(
        `${airportPlaceHeadingMarkup(state, item)}<strong>${escapeHtml(airportEnd.title)}</strong><p>${escapeHtml(airportEnd.location)}</p>`,
      ),
    !terminal && cardMarkup(`<p>請先選擇航廈</p>${terminalButtonMarkup('選擇航廈')}`),
  ];
  const navigate = transportButton(
    'road-navigate',
    `${transportIcon('external')}開啟 Google 導航`,
    `class="primary app-transport-map-start"${airportEnd ? '' : ' disabled'}`,
  );
  return [
    // All choices are in one element, so that the text field after it stays in place while the user types.
    `<div class="app-road-choices">${choiceParts.filter(Boolean).join('')}</div>`,
    state.mode === 'from' ? destinationFieldMarkup('輸入地址或地點', options.destination) : '',
    roadRouteMarkup(options.route),
    item.id === 'taxi' ? transportButton('road-preview', '查看可用道路預覽', 'class="app-location-text"') : '',
    `<div class="app-road-footer">${navigate}</div>`,
  ].join('');
}
