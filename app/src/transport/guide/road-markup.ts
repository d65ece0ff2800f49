import { isFiniteNumber } from '../../core/readers';
import { escapeHtml } from '../../core/text';
import { distanceText } from '../../journeys/routes/timeline';
import { roundUpToMinutes } from '../../journeys/transit/clock';
import { jsonAttribute } from '../../journeys/transit/identity';
import { infoIcon } from '../../journeys/transit/route-cards';
import { pageNow } from '../../runtime/requests/page-clock';
import { findGuideTerminal, isLeavingAirport, transportPlaces } from './access-guide';
import { destinationFieldMarkup, transportButton, transportIcon } from './controls';
import type { TransportGuideItem, TransportTerminal } from './guide-types';
import {
  type DrivePurpose,
  drivePurpose,
  type ParkingAvailability,
  type PlaceAtAirport,
  parkingLabel,
  type RoadState,
  roadPoint,
  usesArrivalsHall,
  usesCarPark,
} from './road';

export const ROAD_INFO_DIALOG_ID = 'app-transport-road-info-dialog';
const MAX_STEPS = 200;

/**
 * A car route with its driving steps. Not used yet: it is meant for a route service that the app does not have today.
 */
export type RoadRoute = {
  status: string;
  duration?: number;
  distance?: number;
  steps?: readonly RoadRouteStep[];
};
type RoadRouteStep = { instructions?: string; distance?: number };

/** Texts for a route that failed, by its `status`. */
const ROUTE_FAILURES: Readonly<Record<string, string>> = {
  error: '暫時無法取得道路路線',
  cancelled: '尚未選擇路線地點',
};

export const titleWithIconMarkup = (icon: string, title: string): string =>
  `<div class="app-transport-item-title">${transportIcon(icon)}<h3>${escapeHtml(title)}</h3></div>`;

const cardMarkup = (content: string): string =>
  `<section class="app-transport-card app-road-destination">${content}</section>`;
const routeCardMarkup = (content: string): string =>
  `<section class="app-transport-card app-road-destination app-road-route">${content}</section>`;

function routeStepMarkup({ instructions = '', distance }: RoadRouteStep, index: number): string {
  const step = { number: index + 1, text: instructions.trim(), distance: distanceText(distance) };
  return `<div class="app-road-route-step" data-road-step="${jsonAttribute(step)}"><b>${step.number}</b><span>${escapeHtml(step.text)}</span><small>${step.distance}</small></div>`;
}

function loadedRouteMarkup({ duration, distance, steps = [] }: RoadRoute): string {
  const hasDuration = isFiniteNumber(duration) && duration >= 0;
  const title = hasDuration ? `車程約 ${Math.max(1, roundUpToMinutes(duration))} 分鐘` : '道路路線';
  const shownSteps = steps.filter(({ instructions }) => instructions?.trim()).slice(0, MAX_STEPS);
  return routeCardMarkup(
    `<div class="app-transport-map-context-heading"><h3>${title}</h3><span>${distanceText(distance)}</span></div><h4>路線步驟</h4>` +
      (shownSteps.map(routeStepMarkup).join('') || '<p>目前沒有轉向步驟</p>'),
  );
}

export function roadRouteMarkup(route: RoadRoute | null | undefined): string {
  if (!route) return '';
  if (route.status === 'ready') return loadedRouteMarkup(route);
  const failure = ROUTE_FAILURES[route.status];
  const isWaitingForPosition = failure === undefined;
  if (isWaitingForPosition) return routeCardMarkup('<p>取得精確定位後顯示道路路線</p>');
  return routeCardMarkup(`<p>${failure}</p>${transportButton('road-retry', '重新取得路線', 'class="button"')}`);
}

const terminalButtonMarkup = (label: string): string =>
  transportButton('road-terminal', escapeHtml(label), 'class="app-transport-location-link"');

function purposeButtonMarkup(purpose: DrivePurpose, icon: string, title: string, isChosen: boolean): string {
  // On a phone, the native app draws the button from this record. It needs all three fields.
  const cardForNativeApp = { title, subtitle: '', status: '' };
  return transportButton(
    'road-purpose',
    `${transportIcon(icon)}<strong>${title}</strong>`,
    `class="app-road-choice" data-purpose="${purpose}" aria-pressed="${isChosen}" data-road-card="${jsonAttribute(cardForNativeApp)}"`,
  );
}

function purposeButtonsMarkup(state: RoadState): string {
  const purpose = drivePurpose(state);
  const hallButton = purposeButtonMarkup('hall', 'driving', '大廳接送', purpose === 'hall');
  const parkingButton = purposeButtonMarkup('parking', 'parking', '停車場', purpose === 'parking');
  return `<div role="group" data-road-options="purpose">${hallButton}${parkingButton}</div>`;
}

const shortCarParkName = (name: string): string =>
  name.replace(/^第[一二]航廈\s*[・·]\s*/, '').replace(/第([一二三])號小型車停車場/, '第$1停車場');

function carParkButtonsMarkup(
  state: RoadState,
  method: TransportGuideItem,
  parking: ParkingAvailability | undefined,
): string {
  const buttons = transportPlaces(method, state.terminal).map(({ id, name }) => {
    const freeSpaces = parkingLabel(parking, id, pageNow(), state.airport);
    const freeSpacesMarkup = freeSpaces
      ? `<span aria-hidden="true">｜</span><span class="app-road-parking-status">${freeSpaces}</span>`
      : '';
    return transportButton(
      'road-place',
      escapeHtml(shortCarParkName(name)) + freeSpacesMarkup,
      `class="app-road-parking-pill" data-place="${escapeHtml(id)}" aria-pressed="${id === state.place}"`,
    );
  });
  return `<div class="app-road-parking-options" role="group" aria-label="選擇停車場">${buttons.join('')}</div>`;
}

function placeAtAirportHeading(state: RoadState, method: TransportGuideItem): string {
  if (method.id === 'taxi') return titleWithIconMarkup('car', isLeavingAirport(state) ? '上車處' : '目的地');
  if (usesCarPark(state, method)) return titleWithIconMarkup('parking', '停車場');
  return titleWithIconMarkup('driving', usesArrivalsHall(state) ? '接機上車' : '送機下車');
}

/** Shows where the car or taxi stops at the airport. */
const placeAtAirportCard = (
  state: RoadState,
  method: TransportGuideItem,
  { title, location }: PlaceAtAirport,
): string =>
  cardMarkup(
    `${placeAtAirportHeading(state, method)}<strong>${escapeHtml(title)}</strong><p>${escapeHtml(location)}</p>`,
  );

function headingMarkup(method: TransportGuideItem, terminal: TransportTerminal | undefined): string {
  const vehicle = method.id === 'drive' ? '開車' : '計程車';
  const infoButton = transportButton(
    'road-info',
    infoIcon,
    `class="app-transport-route-info" aria-label="${vehicle}說明" aria-haspopup="dialog" aria-controls="${ROAD_INFO_DIALOG_ID}"`,
  );
  return `<header class="app-transport-map-routes-heading"><div class="app-transport-route-title"><h3>${vehicle}</h3>${infoButton}</div>${terminalButtonMarkup(terminal?.name ?? '選擇航廈')}</header>`;
}

export type RoadMarkupOptions = { parking?: ParkingAvailability; destination?: string; route?: RoadRoute };

/** Returns the guide for a trip by car or taxi. */
export function roadTransportMarkup(
  state: RoadState,
  method: TransportGuideItem,
  { parking, destination, route }: RoadMarkupOptions = {},
): string {
  const terminal = findGuideTerminal(state.airport, state.terminal);
  const placeAtAirport = roadPoint(state, method);
  const choices = [
    headingMarkup(method, terminal),
    method.id === 'drive' ? purposeButtonsMarkup(state) : '',
    terminal && usesCarPark(state, method) ? carParkButtonsMarkup(state, method, parking) : '',
    placeAtAirport ? placeAtAirportCard(state, method, placeAtAirport) : '',
    terminal ? '' : cardMarkup(`<p>請先選擇航廈</p>${terminalButtonMarkup('選擇航廈')}`),
  ];
  const navigateButton = transportButton(
    'road-navigate',
    `${transportIcon('external')}開啟 Google 導航`,
    `class="primary app-transport-map-start"${placeAtAirport ? '' : ' disabled'}`,
  );
  return [
    // All choices are in one element, so that the text field after them always has the same position. If a redraw had
    // to move the field, the field would lose the focus while the user types.
    `<div class="app-road-choices">${choices.join('')}</div>`,
    isLeavingAirport(state) ? destinationFieldMarkup('輸入地址或地點', destination) : '',
    roadRouteMarkup(route),
    method.id === 'taxi' ? transportButton('road-preview', '查看可用道路預覽', 'class="app-location-text"') : '',
    `<div class="app-road-footer">${navigateButton}</div>`,
  ].join('');
}
