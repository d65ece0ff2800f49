/*
 * Turns the options of a native select into the rows of its sheet. renderOptions() filters the
 * options, rebuilds the whole list and refills `rows`, the map that leads other code from a
 * clicked or focused row back to its option. The filter is read anew on each call from the search
 * field, the select's attributes and `showsAllOptions`, so callers change these first and then
 * render again.
 */
import { normalizeForSearch } from '../../core/text';
import { ctaIcon } from '../page/page-utilities';
import type { SelectSheetEntry } from './select-elements';

const CHECK = `<span class="app-dropdown-check" aria-hidden="true">${ctaIcon('check')}</span>`;
const CURATED_NOTE = '先顯示附近與推薦車站；可搜尋站名、站碼，或查看所有車站。';

export const optionLabel = (option: HTMLOptionElement): string => option.label || option.text;
const groupOf = (option: HTMLOptionElement) => option.closest('optgroup');
export const isSelectable = (option: HTMLOptionElement): boolean => !option.disabled && !groupOf(option)?.disabled;

/** Renders the options that match the search. Without a search, station selects list only suggested stations. */
export function renderOptions(sheet: SelectSheetEntry): void {
  const { select, list, rows, search } = sheet;
  const page = select.ownerDocument;
  const query = normalizeForSearch(search?.field.value ?? '');
  const showsSuggestionsOnly = select.hasAttribute('data-station-curated') && !query && !sheet.showsAllOptions;
  const content = page.createDocumentFragment();
  let group: HTMLOptGroupElement | null = null;
  let container: ParentNode = content;

  // The old rows leave the page in replaceChildren() below, so their entries must go with them.
  rows.clear();
  for (const option of select.options) {
    if (!isListed(option, query, showsSuggestionsOnly)) continue;
    // A group gets its container when its first listed option comes up, so a group whose options
    // are all filtered out shows no heading.
    if (groupOf(option) !== group) {
      group = groupOf(option);
      container = group ? content.appendChild(createGroup(page, group.label)) : content;
    }
    const row = createOptionRow(page, option);
    rows.set(row, option);
    container.append(row);
  }
  if (showsSuggestionsOnly) {
    // This button stands for no option, so it is the only one without an entry in `rows`.
    content.append(createRow(page, '查看所有車站'), createNote(page, CURATED_NOTE));
  }
  if (!content.hasChildNodes()) content.append(createNote(page, '目前沒有可選項目'));
  list.replaceChildren(content);
}

function isListed(option: HTMLOptionElement, query: string, showsSuggestionsOnly: boolean): boolean {
  if (option.hidden || groupOf(option)?.hidden) return false;
  // `data-search-text` replaces the label in the comparison, and is not added to it. A query also
  // searches the stations that are not suggested.
  if (query) return matchesQuery(normalizeForSearch(option.dataset['searchText'] ?? optionLabel(option)), query);
  const isPlaceholder = option.value === '';
  const isSuggested = option.dataset['stationSuggested'] === 'true';
  // The selected option stays in the short list even if it is not suggested, so that the sheet can
  // show and focus the current choice.
  return !showsSuggestionsOnly || isSuggested || isPlaceholder || option.selected;
}

/** The user may write 西門站, although the station's name is only 西門. */
const matchesQuery = (text: string, query: string): boolean =>
  text.includes(query) || (/.站$/.test(query) && text.includes(query.slice(0, -1)));

function createRow(page: Document, label: string): HTMLButtonElement {
  const row = page.createElement('button');
  row.type = 'button';
  row.className = 'app-dropdown-option';
  // Rows start outside the tab order; focusRow() sets 0 on the one that it focuses.
  row.tabIndex = -1;
  row.setAttribute('role', 'option');
  row.setAttribute('aria-selected', 'false');
  row.append(label);
  return row;
}

function createOptionRow(page: Document, option: HTMLOptionElement): HTMLButtonElement {
  const row = createRow(page, optionLabel(option));
  row.insertAdjacentHTML('beforeend', CHECK);
  row.disabled = !isSelectable(option);
  // This is the position among all options of the select, not among the listed rows. focusOption()
  // finds the row by it after a new rendering.
  row.dataset['index'] = String(option.index);
  row.setAttribute('aria-selected', String(option.selected));
  row.setAttribute('aria-disabled', String(row.disabled));
  return row;
}

function createGroup(page: Document, label: string): HTMLElement {
  const container = page.createElement('div');
  container.setAttribute('role', 'group');
  container.setAttribute('aria-label', label);
  const heading = page.createElement('span');
  heading.className = 'app-dropdown-group';
  heading.textContent = label;
  container.append(heading);
  return container;
}

function createNote(page: Document, text: string): HTMLElement {
  const line = page.createElement('p');
  line.className = 'app-dropdown-empty';
  line.textContent = text;
  return line;
}
