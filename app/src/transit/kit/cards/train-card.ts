import { escapeHtml } from '../../../core/text';
import { ctaIcon } from '../../../runtime/page/page-utilities';
import { detailGrid, followButton, locateButton } from '../../../scene/selection/detail-card';
import { type RailSystem, railIdentity } from './identity';

type Text = string | undefined;

type TrainCardFields = {
  system: RailSystem;
  line: string;
  status: string;
  destination?: Text;
  formation?: Text;
  direction?: Text;
  next?: Text;
  arrival?: Text;
  departure?: Text;
  quality?: Text;
  segment?: Text;
  footnote?: Text;
  /** HTML, the only value that is not escaped. */
  extra?: string;
  followId?: string;
  focusId?: string;
  focusText?: string;
  /** Whether the scene never shows this train, so that the user cannot follow it. */
  isFollowDisabled?: boolean;
};

const FOLLOW_TRAIN = '跟隨列車';

export const cardHeading = (eyebrow: string, title: string, tag: string): string =>
  `<p class="eyebrow">${escapeHtml(eyebrow)}</p>
  <h2 class="detail-heading">${escapeHtml(title)} <span class="tag">${escapeHtml(tag)}</span></h2>`;

export const dataNote = (text: string): string =>
  `<details class="explanation flight-technical"><summary>資料說明</summary><p>${escapeHtml(text)}</p></details>`;

/** Returns the card of a train, without the close button. */
export function metroDetailMarkup(fields: TrainCardFields): string {
  const { destination, departure, segment, footnote, extra = '', isFollowDisabled = false } = fields;
  const { followId = 'follow-metro', focusId = 'metro-focus', focusText = '移至列車' } = fields;
  const { english, title } = railIdentity(fields.system, fields.line);
  const facts: [string, Text][] = [
    ['車輛編組', fields.formation],
    ['行駛方向', fields.direction],
    ...(departure ? [['發車時間', departure] satisfies [string, Text]] : []),
    ['下一停靠站', fields.next],
    ['預估到站', fields.arrival],
  ];
  return `${cardHeading(english, title, fields.status)}
  <p class="metro-destination">${destination ? `往 ${escapeHtml(destination)}` : '—'}</p>
  ${detailGrid(facts.map(([label, value]) => [label, value || '—']))}
  <p class="metro-quality">${escapeHtml(fields.quality)}</p>
  ${segment ? `<p class="metro-segment">列車區間：${escapeHtml(segment)}</p>` : ''}
  ${footnote ? dataNote(footnote) : ''}${extra}
  <div class="actions metro-detail-actions">
  ${isFollowDisabled ? `<button type="button" id="${followId}" class="primary" disabled>${ctaIcon('train')}<span>${FOLLOW_TRAIN}</span></button>` : followButton(followId, FOLLOW_TRAIN, { icon: 'train' })}
  ${locateButton(focusId, focusText, { icon: 'plus' })}</div>`;
}

/** Returns the buttons at the bottom of a station's or an exit's card. `link` is HTML. */
export const locateButtonsMarkup = (focusId: string, text: string, link = ''): string =>
  `<div class="actions metro-detail-actions">${locateButton(focusId, text, { icon: 'train', className: 'primary' })}${link}</div>`;

/** Adds 站 to a station's name, unless the name already ends in it. */
export const stationTitle = (name: string): string => name.replace(/站?$/, '站');
