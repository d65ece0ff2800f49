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
    const lastIndex = rows.length - 1;
    const targetIndexes: Record<string, number> = {
      ArrowDown: currentIndex < lastIndex ? currentIndex + 1 : 0,
      ArrowUp: currentIndex > 0 ? currentIndex - 1 : lastIndex,
      Home: 0,
      End: lastIndex,
    };
    if (Object.hasOwn(targetIndexes, key)) {
      focusRow(sheet, rows[targetIndexes[key]!]);
      return true;
    }
    if (key.length !== 1 || key === ' ' || ctrlKey || altKey || metaKey) return false;
    clearTimeout(timer);
    timer = setTimeout(resetTypeAhead, TYPE_AHEAD_MS);
    typed += key.toLowerCase();
    const searchOrder = [...rows.slice(currentIndex + 1), ...rows.slice(0, currentIndex + 1)];
    focusRow(
      sheet,
      searchOrder.find((row) => row.textContent.trim().toLowerCase().startsWith(typed)),
    );
    return true;
  }

  return { handleKey, resetTypeAhead };
}
