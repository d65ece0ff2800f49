/*
 * Builds the HTML for a bus stop's card from the stop and the network it belongs to. Text fields
 * pass through `paragraph`, which escapes them and leaves out empty ones, while arrivals and links
 * come from shared helpers.
 */
import { escapeHtml } from '../../core/text';
import type { SceneFeature } from '../../scene/contracts/scene-data';
import { externalLink } from '../kit/cards/live-card';
import { busArrivalsMarkup } from './arrivals';
import type { BusNetwork, BusStop, BusStopRoute } from './network';

const paragraph = (text: string | undefined, className = '') =>
  text ? `<p class="${className}">${escapeHtml(text)}</p>` : '';

const routeMarkup = ({ number, direction, operator, note, url, timetable }: BusStopRoute) =>
  `<article class="bus-route"><h4>${escapeHtml(number)} <span>往 ${escapeHtml(direction)}</span></h4>
  ${paragraph(operator)}${paragraph(note)}${timetable && externalLink(url, timetable)}</article>`;

/** Returns the details of a bus stop as HTML: its location, live arrivals, routes, notice and sources. */
export function busStopDetailMarkup({ stop }: SceneFeature & { stop?: BusStop }, network: BusNetwork): string {
  if (!stop) return '';
  // The network's order of sources is kept, not that of the stop's `source_ids`.
  const sources = network.sources.filter(({ id = '' }) => stop.source_ids.includes(id));
  const doubt = network.stale ? ' · 資料待重新核實，請以官方當日公告為準。' : '';
  // Missing parts are dropped before joining, so the separator appears only between two existing
  // ones. The stop names are stored as JSON in an attribute, and are escaped because JSON contains
  // double quotes.
  return `${paragraph([stop.location, stop.floor].filter(Boolean).join(' · '), 'bus-location')}
  <div data-bus-realtime data-bus-stops="${escapeHtml(JSON.stringify(stop.live_stop_names))}">${busArrivalsMarkup(network, stop.live_stop_names)}</div>
  ${paragraph(stop.accuracy, 'bus-accuracy')}
  <div class="bus-routes" role="group" aria-label="主要客運路線">${stop.routes.map(routeMarkup).join('')}</div>
  ${paragraph(network.notice)}${paragraph(`核實日期 ${network.verified_on || '未提供'}${doubt}`, 'bus-reviewed')}
  <div class="bus-sources">${sources.map(({ url, title }) => externalLink(url, title)).join('')}</div>`;
}
