import { escapeHtml } from '../../core/text';

export function elementFromMarkup<Made extends HTMLElement = HTMLElement>(markup: string): Made {
  const template = document.createElement('template');
  template.innerHTML = markup;
  return document.adoptNode(template.content.firstElementChild!) as Made;
}

const lastMarkup = new WeakMap<Element, string>();

/**
 * Writes the markup to the element if it differs from the last markup that this function wrote there. Returns whether
 * it was written.
 */
export function writeMarkupIfChanged(element: Element, markup: string): boolean {
  if (lastMarkup.get(element) === markup) return false;
  lastMarkup.set(element, markup);
  element.innerHTML = markup;
  return true;
}

/**
 * Shows or hides the element. Does nothing if the element is already in that state, because mutation observers would
 * report the change.
 */
export function setHidden(element: HTMLElement, hidden: boolean): void {
  if (element.hidden !== hidden) element.hidden = hidden;
}

export const optionsMarkup = (pairs: Iterable<readonly [value: string | number, label: string]>): string =>
  [...pairs].map(([value, label]) => `<option value="${escapeHtml(value)}">${escapeHtml(label)}</option>`).join('');

/**
 * Updates the options and the value of a select. The element itself is kept, so that an open list of options stays
 * open.
 */
export function fillSelect(select: HTMLSelectElement, options: string, value: string, disabled = false): void {
  writeMarkupIfChanged(select, options);
  if (select.value !== value) select.value = value;
  if (select.disabled !== disabled) select.disabled = disabled;
}

const selectFieldMarkup = (caption: string, id: string, name: string, attributes = ''): string =>
  `<label class="app-transport-field"${attributes}>${caption}<select id="${id}" aria-label="${name}"></select></label>`;

const PAGE = `<section id="app-transport-page" class="app-context-page app-personal-page" aria-label="機場交通" hidden inert><div class="app-personal-content app-transport-content">
<section class="app-transport-selection-card"></section>
<div class="app-transport-controls app-transport-selection-card">
${selectFieldMarkup('<span>機場</span>', 'app-transport-airport', '選擇交通資訊的機場', ' hidden')}
${selectFieldMarkup('<span data-planning-terminal-label>航廈</span>', 'app-transport-terminal', '選擇交通資訊的航廈')}
${selectFieldMarkup('<span>交通情境</span>', 'app-transport-mode', '選擇交通情境')}</div>
<div id="app-transport-summary" class="app-transport-summary"></div>
<p id="app-planning-terminal-status" class="app-setting-note" role="status" hidden></p>
${selectFieldMarkup('<span>停車場</span>', 'app-transport-place', '選擇停車場', ' id="app-transport-place-label" hidden')}
<p id="app-transport-error" role="alert" hidden></p><p id="app-transport-status" role="status" hidden></p>
<div id="app-transport-body"></div></div></section>`;

export type PageElements = ReturnType<typeof createPageElements>;

/** Creates the page's elements. The layout moves them to their places later. */
export function createPageElements() {
  const page = elementFromMarkup(PAGE);
  document.querySelector('.home-layout')!.append(page);
  const find = <Found extends HTMLElement = HTMLElement>(selector: string) => page.querySelector<Found>(selector)!;
  const select = (name: string) => find<HTMLSelectElement>(`#app-transport-${name}`);
  const [error, status] = [find('#app-transport-error'), find('#app-transport-status')];

  return {
    page,
    selectionCard: find('section.app-transport-selection-card'),
    controls: find('.app-transport-controls'),
    selects: { airport: select('airport'), terminal: select('terminal'), mode: select('mode'), place: select('place') },
    terminalLabel: find('[data-planning-terminal-label]'),
    terminalStatus: find('#app-planning-terminal-status'),
    summary: find('#app-transport-summary'),
    carParkLabel: find('#app-transport-place-label'),
    error,
    status,
    body: find('#app-transport-body'),
    showError(text: string): void {
      error.textContent = text;
      error.hidden = false;
      error.scrollIntoView?.({ block: 'nearest' });
    },
    clearMessages(): void {
      for (const line of [error, status]) {
        line.replaceChildren();
        setHidden(line, true);
      }
    },
  };
}
