import { isFiniteNumber } from '../../core/readers';
import { escapeHtml } from '../../core/text';
import { formatTransitClock, roundUpToMinutes } from '../transit/clock';
import {
  busIconPath,
  iconMarkup,
  isRideLeg,
  jsonAttribute,
  type TransitSystemIdentity,
  trainIconPath,
  transitMarkMarkup,
  transitSystemIdentity,
} from '../transit/identity';
import { isLightLineColor, lineColor } from '../transit/lines';
import type { ServiceFields, TransitItinerary, TransitLeg } from '../transit/responses';
import { SUMMARY_ARROW } from '../transit/route-cards';
import { isMetroSystem, stripStationSystem } from '../transit/stations';
import type { JourneyAlternative, JourneyPreview } from './journey-responses';
import './timeline.css';

const WALKER =
  'M13 3.2a1.3 1.3 0 1 0 0 2.6 1.3 1.3 0 0 0 0-2.6ZM7 13l1.5-3.5L12.5 8l2 3.5L18 13M12.5 8 11 14l3 3v4m-3-7-1.5 4L7 21';
const CLOCK = 'M12 3a9 9 0 1 0 0 18 9 9 0 0 0 0-18ZM12 7v5l3 2';
const MODE_NAMES_AND_ICONS = new Map([
  ['walk', { name: '步行', iconPath: WALKER }],
  ['wait', { name: '候車', iconPath: CLOCK }],
  ['transfer', { name: '步行轉乘', iconPath: WALKER }],
  ['bus', { name: '公車／客運', iconPath: busIconPath }],
  ['metro', { name: '捷運', iconPath: trainIconPath }],
  ['light_rail', { name: '輕軌', iconPath: trainIconPath }],
  ['rail', { name: '臺鐵', iconPath: trainIconPath }],
  ['hsr', { name: '高鐵', iconPath: trainIconPath }],
]);
const MAX_STOPS = 200;

export const modeNameAndIcon = (mode: string) =>
  MODE_NAMES_AND_ICONS.get(mode) ?? { name: '交通', iconPath: trainIconPath };

/** Formats a distance: 350 公尺, 1.2 公里. Empty if it is invalid. */
export function distanceText(metres: unknown): string {
  if (!isFiniteNumber(metres) || metres < 0) return '';
  return metres < 1000
    ? `${Math.round(metres)} 公尺`
    : `${(metres / 1000).toLocaleString('zh-TW', { maximumFractionDigits: 1 })} 公里`;
}

/** A step of a route. The native app relies on the order of the fields. */
export type RouteStepView = {
  mode: string;
  walking: boolean;
  system: TransitSystemIdentity | null;
  from: string;
  to: string;
  time: string;
  endTime: string;
  title: string;
  route: string;
  headsign: string;
  color: string;
  /** A list with one SVG path. */
  icon: string[];
  minutes: string;
  /** The stations between boarding and alighting. */
  stops: { name: string; time: string }[];
  stopsLabel: string;
};

/** `duration` in seconds, `distance` in metres. `start` and `end` in Unix seconds or as ISO text. */
type StepFacts = Pick<RouteStepView, 'mode' | 'from' | 'to' | 'stops'> & {
  duration: number | undefined;
  distance?: number;
  start?: string;
  end: number | string | null | undefined;
  /** Includes the stop where the traveller gets off. */
  stopsToRide: number | undefined;
  route: string | undefined;
};

/** Returns what is shown of a step. Only the operator, the line and the destination are read from `leg`. */
function routeStepView(leg: ServiceFields, facts: StepFacts): RouteStepView {
  const { mode, duration, stops, stopsToRide = 0 } = facts;
  const { name, iconPath } = modeNameAndIcon(mode);
  const walking = !isRideLeg({ mode });
  const minutes = isFiniteNumber(duration) && duration >= 0 ? String(roundUpToMinutes(duration)) : '';
  const distance = distanceText(facts.distance);
  const walkTitle = `${name}${minutes && ` ${minutes} 分鐘`}${distance && `（約 ${distance}）`}`;
  return {
    mode,
    walking,
    system: walking ? null : transitSystemIdentity({ ...leg, mode }),
    from: facts.from || '出發地',
    to: facts.to || '目的地',
    time: formatTransitClock(facts.start),
    endTime: formatTransitClock(facts.end),
    title: walking ? walkTitle : '',
    route: facts.route || name,
    headsign: leg.headsign || leg.destination || '',
    color: lineColor(leg),
    icon: [iconPath],
    minutes,
    stops,
    stopsLabel:
      [stopsToRide > 0 && `經 ${stopsToRide} 站`, minutes && `約 ${minutes} 分鐘`].filter(Boolean).join(' · ') ||
      '乘車路段',
  };
}

export function journeyLegViews(preview: JourneyPreview, { legs }: JourneyAlternative): RouteStepView[] {
  return legs.map((leg, index) => {
    const stops = (leg.intermediate_stops ?? [])
      .map(({ name = '', scheduled_departure_at: at }) => ({ name, time: formatTransitClock(at) }))
      .filter(({ name }) => ![leg.from.name, leg.to.name, ''].includes(name))
      .slice(0, MAX_STOPS);
    return routeStepView(leg, {
      mode: leg.mode,
      from: leg.from.name || (index === 0 ? preview.origin.label : ''),
      to: leg.to.name || (index === legs.length - 1 ? preview.destination.label : ''),
      duration: leg.duration_seconds,
      distance: leg.distance_m,
      start: leg.scheduled_departure_at,
      end: leg.scheduled_arrival_at,
      route: leg.route_label || leg.route_number,
      stops,
      stopsToRide: stops.length ? stops.length + 1 : undefined,
    });
  });
}

export type MetroViewOptions = { serviceName(leg: TransitLeg): string; referenceOnly?: boolean; stale?: boolean };

function intermediateStations({
  stations = [],
  stops,
  boarding_station,
  alighting_station,
}: TransitLeg): RouteStepView['stops'] {
  const start = stations.indexOf(boarding_station);
  const end = stations.indexOf(alighting_station);
  const ids = start >= 0 && end > start ? stations.slice(start + 1, end) : [];
  return ids.map((id) => ({ name: stops?.find((stop) => stop?.id === id)?.name || stripStationSystem(id), time: '' }));
}

/** Returns "metro" for a metro. The server calls both metros and trains "rail". */
function detailedModeOf({ mode, system }: TransitLeg): string {
  if (mode === 'transfer') return 'transfer';
  return isMetroSystem(system) ? 'metro' : 'rail';
}

/**
 * Returns the steps of a metro trip. Leaves out arrival times if the plan is outdated, or was made for another
 * departure time (`referenceOnly`).
 */
export function metroLegViews(
  { legs }: TransitItinerary,
  { serviceName, referenceOnly, stale }: MetroViewOptions,
): RouteStepView[] {
  const areArrivalTimesValid = !referenceOnly && !stale;
  return legs.map((leg) => {
    const stops = intermediateStations(leg);
    const view = routeStepView(leg, {
      mode: detailedModeOf(leg),
      from: leg.boarding_name || leg.boarding_station,
      to: leg.alighting_name || leg.alighting_station,
      duration: leg.travel_seconds,
      route: serviceName(leg),
      end: areArrivalTimesValid ? leg.estimated_arrival_at : null,
      stops,
      stopsToRide: stops.length ? stops.length + 1 : leg.remaining_stops,
    });
    return { ...view, endTime: view.endTime && `約 ${view.endTime}` };
  });
}

const lineStyle = (color: string): string =>
  color
    ? `style="--route-line:${escapeHtml(color)};--on-route-line:${isLightLineColor(color) ? '#10242f' : '#fff'}"`
    : 'style="--route-line:var(--accent);--on-route-line:var(--on-accent)"';

const badgeMarkup = (text: string): string => `<span class="app-route-service-badge">${escapeHtml(text)}</span>`;

const stationMarkup = (name: string, time: string, className = ''): string =>
  `<div class="app-route-station${className}"><strong>${escapeHtml(name)}</strong><time>${escapeHtml(time)}</time></div>`;

/** What the summary of a route shows of a step: the minutes of a walk, or the line of a ride. */
function summaryChipOf({ mode, walking, system, minutes, route: line, icon, color, title }: RouteStepView) {
  return { mode, walking, system, text: walking ? minutes : line, icon, color, label: walking ? title : line };
}

function summaryChipMarkup({ walking, system, text, icon, color, label }: ReturnType<typeof summaryChipOf>): string {
  const [iconPath] = icon;
  const logo = system?.logo ? transitMarkMarkup(system) : iconMarkup(iconPath);
  const textMarkup = walking ? escapeHtml(text) : badgeMarkup(text);
  return `<span class="app-route-summary-chip" role="img" aria-label="${escapeHtml(label)}" ${lineStyle(color)}>${logo}${textMarkup}</span>`;
}

function routeSummaryMarkup(steps: readonly RouteStepView[]): string {
  const chips = steps.filter(({ mode }) => mode !== 'wait').map(summaryChipOf);
  const chipsMarkup = chips.map(summaryChipMarkup).join(SUMMARY_ARROW);
  return `<div class="app-route-overview" role="group" aria-label="路線摘要" data-route-overview="${jsonAttribute(chips)}">${chipsMarkup}</div>`;
}

const pointMarkup = (position: 'start' | 'end', name: string, time: string): string =>
  `<li class="app-route-point" data-route-point="${jsonAttribute({ name, time, end: position === 'end' })}">${stationMarkup(name, time)}</li>`;

function rideMarkup({ from, to, time, endTime, route, headsign, stops, stopsLabel, system }: RouteStepView): string {
  const stopsMarkup = stops.map(
    (stop) => `<li><span>${escapeHtml(stop.name)}</span><time>${escapeHtml(stop.time)}</time></li>`,
  );
  const label = escapeHtml(stopsLabel);
  return [
    stationMarkup(from, time),
    `<div class="app-route-service">${system?.logo ? transitMarkMarkup(system) : ''}${badgeMarkup(route)}${headsign && `<span>往 ${escapeHtml(headsign)}</span>`}</div>`,
    stopsMarkup.length
      ? `<details class="app-route-stops"><summary>${label}</summary><ol>${stopsMarkup.join('')}</ol></details>`
      : `<p class="app-route-ride-duration">${label}</p>`,
    stationMarkup(to, endTime, ' app-route-alighting'),
  ].join('');
}

function stepMarkup(view: RouteStepView): string {
  const { walking, color, icon, title } = view;
  const [iconPath] = icon;
  const content = walking ? `<p class="app-route-walk-title">${escapeHtml(title)}</p>` : rideMarkup(view);
  return `<li class="app-route-step ${walking ? 'is-walking' : 'is-transit'}" ${lineStyle(color)} data-route-segment="${jsonAttribute({ ...view, stops: undefined })}"><span class="app-route-axis">${iconMarkup(iconPath)}</span>${content}</li>`;
}

/**
 * The markup of a route: a summary and all steps. If the route begins or ends with a walk, the name of that place is
 * added, because the steps of walks show no names.
 */
export function routeTimelineMarkup(views: readonly RouteStepView[]): string {
  const first = views[0];
  const last = views.at(-1);
  if (!first || !last) return '';
  const startPoint = first.walking ? pointMarkup('start', first.from, first.time) : '';
  const endPoint = last.walking ? pointMarkup('end', last.to, last.endTime) : '';
  return `${routeSummaryMarkup(views)}<section class="app-route-step-details"><h3>路線步驟</h3><ol class="app-route-timeline" aria-label="路線步驟">${startPoint}${views.map(stepMarkup).join('')}${endPoint}</ol></section>`;
}
