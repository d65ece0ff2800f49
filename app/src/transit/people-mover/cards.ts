/*
 * Builds the HTML of the detail cards for a train and a stop of the people mover. A train's card
 * fills the shared metro card from its route and the estimate of its movement. Both cards then add
 * the current or latest announcement and the same service link.
 */
import { OFFICIAL_PAGES } from '../../core/sources';
import { locateButton } from '../../scene/selection/detail-card';
import { railIdentity } from '../kit/cards/identity';
import { externalLink } from '../kit/cards/live-card';
import { cardHeading, metroDetailMarkup } from '../kit/cards/train-card';
import type { ApmAnnouncer } from './announcer';
import type { ApmEstimate } from './movement';
import type { ApmRoute, ApmStop } from './routes';

type AnnouncerState = Pick<ApmAnnouncer, 'current' | 'last'>;

const SERVICE_LINK = externalLink(
  OFFICIAL_PAGES.RCTP,
  '桃園國際機場 · 航廈電車服務說明',
  'metro-model-link source-line',
);

/**
 * Direction 1 leads to Terminal 2, and any other value to Terminal 1. `apmTrainCard` orders the
 * stops by the same test, so the two must change together.
 */
export const destinationOf = ({ direction }: ApmEstimate): string => (direction === 1 ? '第二航廈' : '第一航廈');
export const lineName = ({ line }: ApmRoute): string => railIdentity('apm', line).line;

/**
 * A clip that is playing takes precedence over the last one. Without either, the paragraph is
 * still written, but empty and hidden, so that its id exists on both cards.
 */
function announcementMarkup({ current, last }: AnnouncerState): string {
  const clip = current ?? last;
  const text = clip ? `${current ? '廣播中 · ' : '最近廣播 · '}${clip.chinese} ${clip.english}` : '';
  return `<p id="apm-voice-status" class="metro-arrival-audio" role="status"${clip ? '' : ' hidden'}>${text}</p>`;
}

export function apmTrainCard(route: ApmRoute, estimate: ApmEstimate, announcer: AnnouncerState): string {
  // Stops are listed in the order of direction 1. `toReversed` makes a copy, whereas reversing in
  // place would change the route for later cards.
  const [from, to] = estimate.direction === 1 ? route.stops : route.stops.toReversed();
  const isStanding = estimate.station !== null;
  const usualStatus = isStanding ? '停站推估' : '行駛推估';
  const card = metroDetailMarkup({
    system: 'apm',
    line: route.line,
    status: estimate.mode === 'on-demand' ? '月台呼叫' : usualStatus,
    destination: destinationOf(estimate),
    formation: '2 節・航廈電車',
    direction: `${lineName(route)} · 往${destinationOf(estimate)}`,
    next: to.name,
    arrival: isStanding ? '月台停靠（推估）' : '無即時到站回報',
    quality: '位置與停站依班距模型推估，非即時追蹤',
    segment: `${from.name} → ${to.name}`,
    footnote:
      '官方僅公布班距。每端 4 分鐘一班、行車 95 秒及停站 25 秒為模型假設；高程、車體與月台為示意，維修／臨時停駛未納入。',
    followId: 'apm-follow',
    focusId: 'apm-focus',
  });
  return card + announcementMarkup(announcer) + SERVICE_LINK;
}

export const apmStopCard = ({ name, where }: ApmStop, announcer: AnnouncerState): string =>
  `${cardHeading('Taoyuan Airport Skytrain', name, '推估模型')}
  <p class="metro-quality">${where}</p>
  <p>僅顯示管制區內航廈接駁。管制區外電車已於 2026 年 7 月 1 日停止服務。</p>
  <div class="actions">${locateButton('apm-focus', '移至月台 ↗', { className: 'primary' })}</div>${announcementMarkup(announcer)}
  <p class="metro-footnote">官方僅公布班距，沒有逐班時刻或即時位置。每端 4 分鐘一班、行車 95 秒、停站 25 秒與相位為模型假設；高程、車體及月台為示意，維修／臨時停駛未納入。</p>${SERVICE_LINK}`;
