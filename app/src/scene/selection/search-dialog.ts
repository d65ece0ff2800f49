import { escapeHtml, normalizeForSearch } from '../../core/text';
import type { EntityKind } from '../contracts/entity';

export type SearchItem = {
  id: string;
  title: string;
  code: string;
  type: EntityKind;
  /** Additional words that find this item. */
  keywords?: string;
};

export type SearchDialog = {
  open(): void;
  close(): void;
  /** Updates the results of the current search. Must be called when layers have changed. */
  refresh(): void;
};

const MAX_RESULTS = 100;
const MAX_SUGGESTIONS = 16;
const TEXT_FIELDS = 'input, textarea, select, [contenteditable="true"]';

/**
 * Prepares the search dialog, which the user or `open` can then open. `items` returns everything that can be found, and
 * is called for each search.
 */
export function openSearchDialog(items: () => SearchItem[], select: (item: SearchItem) => void): SearchDialog {
  const dialog = document.getElementById('search-dialog') as HTMLDialogElement;
  const input = document.getElementById('search') as HTMLInputElement;
  const results = document.getElementById('search-results')!;
  const countElement = document.getElementById('search-count')!;
  const opener = document.getElementById('open-search');
  let shownItems: SearchItem[] = [];

  const readQuery = () => normalizeName(input.value);

  function render(): void {
    const query = readQuery();
    const matchingItems = items().filter((item) => (query ? matchesQuery(item, query) : item.type === 'feature'));
    const isExactMatch = ({ title }: SearchItem) => normalizeName(title) === query;
    // Exact matches come first: for example, Taipei 101 before its shopping mall.
    matchingItems.sort((a, b) => Number(isExactMatch(b)) - Number(isExactMatch(a)));
    shownItems = matchingItems.slice(0, query ? MAX_RESULTS : MAX_SUGGESTIONS);
    countElement.textContent = query ? countText(matchingItems.length) : '搜尋航班、航廈、捷運站或客運路線';

    const focusedElement = document.activeElement as HTMLElement | null;
    const focusedId = results.contains(focusedElement) ? focusedElement!.dataset['resultId'] : undefined;
    results.innerHTML = shownItems.map(resultMarkup).join('') || '<p class="empty-search">沒有符合的設施或航班</p>';
    if (focusedId !== undefined) focusResult(focusedId);
  }

  /** Moves the focus to a result, or to the input field if the result is no longer shown. */
  function focusResult(focusedId: string): void {
    const index = shownItems.findIndex(({ id }) => id === focusedId);
    const button = results.children[index] as HTMLElement | undefined;
    (button ?? input).focus({ preventScroll: true });
  }

  function open(): void {
    if (!dialog.open) dialog.showModal();
    render();
    input.focus();
  }

  function closeAndClear(): void {
    dialog.close();
    input.value = '';
  }

  function close(): void {
    closeAndClear();
    opener?.focus();
  }

  opener?.addEventListener('click', open);
  document.getElementById('close-search')?.addEventListener('click', close);
  document.getElementById('clear-search')?.addEventListener('click', () => {
    input.value = '';
    render();
    input.focus();
  });
  input.addEventListener('input', render);
  input.addEventListener('keydown', (event) => {
    if (event.isComposing) return; // the input method handles Enter and Escape
    if (event.key === 'Escape') {
      event.preventDefault(); // otherwise the browser would clear the search field
      event.stopPropagation();
      close();
    }
    if (event.key !== 'Enter') return;
    const first = results.querySelector<HTMLElement>('[data-result]');
    if (!first) return;
    event.preventDefault();
    first.click();
  });
  results.addEventListener('click', ({ target }) => {
    const button = (target as Element).closest<HTMLElement>('[data-result]');
    const item = button && shownItems[Number(button.dataset['result'])];
    if (!item) return;
    closeAndClear();
    select(item);
  });
  dialog.addEventListener('cancel', (event) => {
    event.preventDefault();
    close();
  });
  document.addEventListener('keydown', (event) => {
    if (event.key !== '/' || dialog.open || (event.target as Element).closest?.(TEXT_FIELDS)) return;
    event.preventDefault();
    open();
  });

  return {
    open,
    close,
    refresh() {
      if (dialog.open && readQuery()) render();
    },
  };
}

/** Removes 號 after numbers, because people say 12號登機門, but the gate is called 12 登機門. */
const normalizeName = (text: string): string => normalizeForSearch(text).replace(/(?<=\d)號/g, '');

const matchesQuery = ({ title, code, keywords = '' }: SearchItem, query: string) =>
  normalizeName(`${title} ${code} ${keywords}`).includes(query);

const countText = (resultCount: number) =>
  `${resultCount} 項結果${resultCount > MAX_RESULTS ? ` · 顯示前 ${MAX_RESULTS} 項，請輸入更完整名稱` : ''}`;

const resultMarkup = ({ id, title, code }: SearchItem, index: number) =>
  `<button type="button" data-result="${index}" data-result-id="${escapeHtml(id)}">${escapeHtml(title)}<small>${escapeHtml(code)}</small></button>`;
