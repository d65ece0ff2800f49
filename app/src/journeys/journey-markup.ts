import { escapeHtml } from '../core/text';
import { morphHTML } from '../runtime/page/morph-html';

/** A button for trips. The page's shared click handler performs the `action`. */
export const journeyButton = (action: string, content: string, attributes = ''): string =>
  `<button type="button" data-j-action="${action}"${attributes && ` ${attributes}`}>${content}</button>`;

/** Draws markup and resets all checkboxes and choices to its values, even if the user has changed them. */
export function drawAndResetInputs(element: Element, markup: string): void {
  morphHTML(element, markup);
  for (const input of element.querySelectorAll('input')) input.checked = input.defaultChecked;
}

/** A term, its value as text and optional markup after it. Facts without a value are left out. */
export type Fact = readonly [term: string, value: string, extraMarkup?: string];

export const factsMarkup = (facts: readonly Fact[]): string =>
  `<dl class="app-flight-facts">${facts
    .filter(([, value]) => value)
    .map(([term, value, extraMarkup = '']) => `<div><dt>${term}</dt><dd>${escapeHtml(value)}${extraMarkup}</dd></div>`)
    .join('')}</dl>`;
