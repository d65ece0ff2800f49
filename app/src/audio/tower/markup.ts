import type { AirportCode } from '../../core/capabilities';
import { setText } from '../../runtime/page/page-utilities';
import { ATC_STREAMS } from './streams';

export const SECTION_ID = 'atc-live';
export const DOCK_ID = 'atc-follow-player';

const NOT_PLAYING = 'ATC 未播放';
const STATUS_TEXTS = {
  loading: 'ATC 載入中',
  ready: NOT_PLAYING,
  starting: 'ATC 啟動中',
  playing: 'ATC 播放中',
  muted: 'ATC 已靜音',
  buffering: 'ATC 緩衝中',
  paused: 'ATC 已暫停',
  hidden: NOT_PLAYING,
  blocked: 'ATC 播放受阻',
  error: 'ATC 無法播放',
  ended: 'ATC 已結束',
};
export type TowerStatus = keyof typeof STATUS_TEXTS;

/**
 * Returns a link that credits the stream's owner. It has no href yet: set that to watchUrl(stream) once the link is on
 * the page.
 */
const atcCreditMarkup = (isInDetailCard: boolean): string =>
  `<a class="atc-credit"${isInDetailCard ? ' data-atc-source' : ''} target="_blank" rel="noopener noreferrer" aria-label="授權：Ferrowind（另開視窗）"><span>授權：</span><img class="atc-credit-logo" src="/static/brand/ferrowind-logo.svg?v=1" width="1280" height="302" alt="Ferrowind" loading="lazy" /></a>`;

const footerMarkup = ({ isInDetailCard }: { isInDetailCard: boolean }) =>
  `<footer>${atcCreditMarkup(isInDetailCard)}<span data-atc-status role="status" aria-live="polite">${NOT_PLAYING}</span></footer>`;

/**
 * Returns the radio's section in the tower's detail card, hidden until a player is created. Returns an empty text for
 * map features that are not a tower with a stream.
 */
export function atcSectionMarkup(airport: AirportCode, mapFeature: { id: string }): string {
  if (ATC_STREAMS[airport]?.featureId !== mapFeature.id) return '';
  return `<section id="${SECTION_ID}" class="atc-live" aria-label="塔台即時 ATC" hidden><div data-atc-body></div>${footerMarkup({ isInDetailCard: true })}</section>`;
}

/** Returns the content of the dock: a small window that shows the player while the detail card is closed. */
export const dockMarkup = (): string =>
  `<header><span>塔台 ATC</span><button type="button" class="text-button" data-atc-restore>開啟資訊</button><button type="button" class="text-button" data-atc-stop>停止跟隨</button></header><div data-atc-dock-body></div>${footerMarkup({ isInDetailCard: false })}`;

/** Updates the status lines in the detail card and in the dock. */
export function showTowerStatus(section: HTMLElement, status: TowerStatus): void {
  for (const container of [section, section.ownerDocument.getElementById(DOCK_ID)]) {
    for (const statusLine of container?.querySelectorAll<HTMLElement>('[data-atc-status]') ?? []) {
      setText(statusLine, STATUS_TEXTS[status]);
      statusLine.dataset['playing'] = String(status === 'playing');
    }
  }
}
