/*
 * Makes the two buttons of an aircraft's card and keeps their text and state current; both
 * functions must get the same `name`, since the second finds the buttons by the data attributes
 * that the first writes.
 */
import { setText } from '../runtime/page/page-utilities';

/** The two buttons of an aircraft's card; `name` goes into their ids and data attributes. */
export const followButtonsMarkup = (name: string): string => `<div class="actions">
  <button type="button" id="${name}-follow" class="primary" data-${name}-follow aria-pressed="false">跟隨航機</button>
  <button type="button" id="${name}-focus" class="button" data-${name}-focus>定位</button></div>`;

/** Writes only what has changed. */
export function syncFollowButtons(card: Element | null, name: string, following: boolean, hasPosition: boolean): void {
  const follow = card?.querySelector<HTMLButtonElement>(`[data-${name}-follow]`);
  const locate = card?.querySelector<HTMLButtonElement>(`[data-${name}-focus]`);
  // Does nothing if the card or either button is absent.
  if (!follow || !locate) return;
  setText(follow, following ? '停止跟隨' : hasPosition ? '跟隨航機' : '位置待更新');
  if (follow.getAttribute('aria-pressed') !== String(following)) follow.setAttribute('aria-pressed', String(following));
  // Following can still be stopped after the position is lost.
  follow.toggleAttribute('disabled', !following && !hasPosition);
  locate.toggleAttribute('disabled', !hasPosition);
}
