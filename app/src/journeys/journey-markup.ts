import { escapeHtml } from '../core/text';
import { morphHTML } from '../runtime/page/morph-html';

/** A button of the trips. It carries no handler: the page's one handler does what `action` names. */
export const journeyButton = (action: string, content: string, attributes = ''): string =>
  `<button type="button" data-j-action="${action}"${attributes && ` ${attributes}`}>${content}</button>`;

/** Draws checks, choices and switches as the markup has them, wherever the user has put them meanwhile. */
export function drawControls(element: Element, markup: string): void {
  morphHTML(element, markup);
  for (const input of element.querySelectorAll('input')) input.checked = input.defaultChecked;
}

/** A term, its value and markup below it. What has no value is left out. */
export type Fact = readonly [term: string, value: string, more?: string];

export const factsMarkup = (facts: readonly Fact[]): string =>
  `<dl class="app-flight-facts">${facts
    .filter(([, value]) => value)
    .map(([term, value, more = '']) => `<div><dt>${term}</dt><dd>${escapeHtml(value)}${more}</dd></div>`)
    .join('')}</dl>`;
