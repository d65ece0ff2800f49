import type { SelectSheetEntry } from './select-elements';

const TYPE_AHEAD_MS = 700;

const enabledRows = ({ list }: SelectSheetEntry): HTMLElement[] => [
  ...list.querySelectorAll<HTMLElement>('.app-dropdown-option:not(:disabled)'),
];

const focusedRow = ({ list }: SelectSheetEntry): HTMLElement | null => {
  const { activeElement } = list.ownerDocument;
  return list.contains(activeElement) ? (activeElement as HTMLElement) : null;
};

export const focusedIndex = (sheet: SelectSheetEntry): number | undefined => {
  const row = focusedRow(sheet);
  return row ? sheet.rows.get(row)?.index : undefined;
};

function focusRow({ list }: SelectSheetEntry, row: HTMLElement | undefined): void {
  if (!row) return;
  for (const other of list.querySelectorAll<HTMLElement>('.app-dropdown-option[tabindex="0"]')) other.tabIndex = -1;
  row.tabIndex = 0;
  row.focus({ preventScroll: true }); // browsers would scroll the row to the middle
  const listBox = list.getBoundingClientRect();
  const { top, bottom } = row.getBoundingClientRect();
  if (top < listBox.top) list.scrollTop -= listBox.top - top;
  else if (bottom > listBox.bottom) list.scrollTop += bottom - listBox.bottom;
}

/** Focuses the option with this index, or the first enabled one if it is not listed. */
export function focusOption(sheet: SelectSheetEntry, index: number): void {
  const choices = enabledRows(sheet).filter((row) => sheet.rows.has(row));
  focusRow(sheet, choices.find((row) => row.dataset['index'] === String(index)) ?? choices[0]);
}

export const focusFirstRow = (sheet: SelectSheetEntry): void => focusRow(sheet, enabledRows(sheet)[0]);

const NAVIGATION_KEYS = ['ArrowDown', 'ArrowUp', 'Home', 'End'];

/** Returns the index to which a navigation key moves the focus. `index` is -1 if no row has the focus. */
function indexAfterKey(key: string, index: number, lastIndex: number): number {
  if (key === 'ArrowDown') return index < lastIndex ? index + 1 : 0;
  if (key === 'ArrowUp') return index > 0 ? index - 1 : lastIndex;
  return key === 'Home' ? 0 : lastIndex;
}

/** Moves the focus in a list with the arrow keys, Home, End, and by typing the first letters of an option. */
export function createListKeyboard() {
  let typed = '';
  let timer: ReturnType<typeof setTimeout> | undefined;

  function resetTypeAhead(): void {
    typed = '';
    clearTimeout(timer);
  }

  /** Returns false if the key has no function in a list. */
  function handleKey(sheet: SelectSheetEntry, { key, ctrlKey, altKey, metaKey }: KeyboardEvent): boolean {
    const rows = enabledRows(sheet);
    const currentIndex = rows.indexOf(focusedRow(sheet)!);
    if (NAVIGATION_KEYS.includes(key)) {
      focusRow(sheet, rows[indexAfterKey(key, currentIndex, rows.length - 1)]);
      return true;
    }
    const isCharacter = key.length === 1 && key !== ' ' && !ctrlKey && !altKey && !metaKey;
    if (!isCharacter) return false;
    clearTimeout(timer);
    timer = setTimeout(resetTypeAhead, TYPE_AHEAD_MS);
    typed += key.toLowerCase();
    const nextRowsFirst = [...rows.slice(currentIndex + 1), ...rows.slice(0, currentIndex + 1)];
    const match = nextRowsFirst.find((row) => row.textContent.trim().toLowerCase().startsWith(typed));
    focusRow(sheet, match);
    return true;
  }

  return { handleKey, resetTypeAhead };
}
