import { ctaIcon } from '../page/page-utilities';
import type { SheetMotionState } from './viewport';

/** A select element, and the button and bottom sheet that replace it. */
export type SelectSheetEntry = SheetMotionState & {
  select: HTMLSelectElement;
  /** Contains the select and the trigger, in the select's original place. */
  wrapper: HTMLElement;
  trigger: HTMLButtonElement;
  value: HTMLElement;
  heading: HTMLElement;
  list: HTMLElement;
  /** Search field, which only station selects have. */
  search: { field: HTMLInputElement; clear: HTMLButtonElement } | undefined;
  /** Set when the user has pressed 查看所有車站. */
  showsAllOptions: boolean;
  /** The option that each button in the list stands for. */
  rows: Map<Element, HTMLOptionElement>;
  /** Functions that restore the original select. */
  restoreSteps: (() => void)[];
  /** For each option, the function that stops watching its `selected` property. */
  stopWatchingByOption: Map<HTMLOptionElement, () => void>;
};

const STATION_SEARCH = `<div class="app-station-search">${ctaIcon('search')}<input type="text" class="app-dropdown-search" role="searchbox" maxlength="100" enterkeyhint="search" autocomplete="off" spellcheck="false" placeholder="搜尋站名或代碼" aria-label="搜尋站名或代碼" /><button type="button" class="app-station-search-clear" aria-label="清除搜尋" hidden>×</button></div>`;

const triggerMarkup = (id: string) =>
  `<span class="app-select-control"><button type="button" class="app-select-trigger" aria-haspopup="listbox" aria-expanded="false" aria-controls="${id}-options"><span class="app-select-value"></span>${ctaIcon('down')}</button></span>`;

const dialogMarkup = (id: string, search: boolean) =>
  `<dialog id="${id}" class="app-dropdown-dialog" aria-modal="true" aria-labelledby="${id}-title"><section class="app-dropdown-panel"><header class="app-dropdown-heading"><h2 id="${id}-title"></h2><button type="button" class="app-dropdown-dismiss" aria-label="關閉選單">${ctaIcon('close')}</button></header>${search ? STATION_SEARCH : ''}<div id="${id}-options" class="app-dropdown-options" role="listbox" tabindex="-1"></div></section></dialog>`;

/** Creates the elements for a select without adding them to the page. */
export function buildSelectSheet(select: HTMLSelectElement, number: number): SelectSheetEntry {
  const id = `app-dropdown-${number}`;
  const template = select.ownerDocument.createElement('template');
  template.innerHTML = triggerMarkup(id) + dialogMarkup(id, select.hasAttribute('data-station-search'));
  const [wrapper, dialog] = template.content.children as unknown as [HTMLElement, HTMLDialogElement];
  const query = <Part extends HTMLElement>(selector: string, within: Element = dialog) =>
    within.querySelector<Part>(selector)!;
  const field = dialog.querySelector<HTMLInputElement>('.app-dropdown-search');
  return {
    select,
    wrapper,
    trigger: query('.app-select-trigger', wrapper),
    value: query('.app-select-value', wrapper),
    dialog,
    panel: query('.app-dropdown-panel'),
    heading: query('h2'),
    list: query('.app-dropdown-options'),
    search: field ? { field, clear: query('.app-station-search-clear') } : undefined,
    showsAllOptions: false,
    rows: new Map(),
    restoreSteps: [],
    stopWatchingByOption: new Map(),
    placement: 'bottom',
    motion: null,
    motionVersion: 0,
  };
}

/** Returns the select's accessible name from the page's labels. */
export function labelOfSelect(select: HTMLSelectElement): string {
  const page = select.ownerDocument;
  const labelledByText = (select.getAttribute('aria-labelledby') ?? '')
    .split(/\s+/)
    .map((id) => (id && page.getElementById(id)?.textContent) || '')
    .join(' ')
    .trim();
  return labelledByText || select.getAttribute('aria-label') || labelElementText(select) || '選擇項目';
}

function labelElementText(select: HTMLSelectElement): string {
  for (const label of select.labels) {
    const copy = label.cloneNode(true) as HTMLElement;
    for (const control of copy.querySelectorAll('select, .app-select-control, button')) control.remove();
    const text = copy.textContent.trim();
    if (text) return text;
  }
  return '';
}
