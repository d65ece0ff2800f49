import { taipeiTimeFormat } from '../../core/taipei-time';
import { morphHTML } from '../../runtime/page/morph-html';
import { pageNow } from '../../runtime/requests/page-clock';
import { guidanceResumeCardMarkup } from '../guidance/card';

// The hero is the picture at the top of the trips page. This module also creates the slot for the card of the
// current guidance.

export type TripsHeroPhase = 'day' | 'sunset' | 'night';

export function tripsHeroPhase(now: Date | number = pageNow()): TripsHeroPhase {
  const hour = Number(taipeiTimeFormat.format(now).slice(0, 2));
  if (hour >= 6 && hour < 16) return 'day';
  return hour === 16 || hour === 17 ? 'sunset' : 'night';
}

export const tripsHeroImage = (now: Date | number = pageNow()): string =>
  `<img class="app-trips-hero-image" src="/static/app-trips-hero/${tripsHeroPhase(now)}.webp" width="1179" height="768" alt="" aria-hidden="true" loading="eager" decoding="async">`;

const PADDING_TOLERANCE_PX = 16;

/** Marks on `root` whether the header is over the picture. The styles then make the header transparent. */
export function updateTripsHeroVisibility(root: HTMLElement, scroller: HTMLElement): void {
  const hero = scroller.querySelector<HTMLElement>('.app-trips-hero');
  const isPageShown = !scroller.inert && !scroller.hidden;
  root.dataset.tripsHeroVisible = String(hero !== null && isPageShown && isHeaderOverHero(hero, scroller));
}

/** Whether the picture is behind the header, which covers the top of the page, and its text is still below. */
function isHeaderOverHero(hero: HTMLElement, scroller: HTMLElement): boolean {
  const pageTop = scroller.getBoundingClientRect().top;
  const { top, bottom } = hero.getBoundingClientRect();
  const touchesPageTop = top <= pageTop + 0.5;
  const visibleHeight = bottom - pageTop;
  const heightAboveText = Number.parseFloat(getComputedStyle(hero).paddingTop) || 0;
  const minVisibleHeight = Math.max(0, heightAboveText - PADDING_TOLERANCE_PX);
  return touchesPageTop && visibleHeight > minVisibleHeight;
}

export const guidanceSummarySlot = (): string => `<div data-guidance-summary-slot>${guidanceResumeCardMarkup()}</div>`;

export function refreshGuidanceSummarySlots(): void {
  // Patches the cards instead of replacing them, because new positions update them while the user may be touching one.
  for (const slot of document.querySelectorAll('[data-guidance-summary-slot]'))
    morphHTML(slot, guidanceResumeCardMarkup());
}
