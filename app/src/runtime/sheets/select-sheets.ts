import { type ListenerHandle, nativeApp } from '../native/native-bridge';
import { onVisibilityChange } from '../page/page-visibility';
import { watchAssignments } from '../page/watch-assignments';
import { buildSelectSheet, type SelectSheetEntry, selectLabel } from './select-elements';
import { createListKeys, focusedIndex, focusFirstRow, focusOption } from './select-focus';
import { isChoosable, optionLabel, renderOptions } from './select-list';
import { animateSheet, currentPlace, IN_PLACE, OFF_SCREEN } from './sheet-dialog';
import { cancelSheetMotion, fitSheetToViewport } from './viewport';

/** Keys that open a closed select, and where its list then starts. */
const OPENING_KEYS: Record<string, Start> = { ArrowDown: 'selected', ArrowUp: 'end', Home: 'selected', End: 'end' };
const WATCHED_ATTRIBUTES = [
  'disabled',
  'hidden',
  'inert',
  'label',
  'selected',
  'multiple',
  'size',
  'required',
  'aria-label',
  'aria-labelledby',
];
/** These reach every select inside of the element that has them. */
const INHERITED_ATTRIBUTES = ['disabled', 'hidden', 'inert'];

type Start = 'selected' | 'end';

let installed: { dispose(): void } | undefined;

/** Every single-choice select of the page, present or added later, opens as a sheet from below. */
export function installSelectSheets(): void {
  if (installed) return;
  installed = bindSelectSheets();
  const onHide = () => {
    installed?.dispose();
    installed = undefined;
    window.addEventListener('pageshow', installSelectSheets, { once: true }); // only a kept page is shown again
  };
  window.addEventListener('pagehide', onHide, { once: true });
}

export function bindSelectSheets({
  page = document,
  app = nativeApp,
}: {
  page?: Document;
  app?: Pick<typeof nativeApp, 'addListener'>;
} = {}): { dispose(): void } {
  /** By the wrapper, which is the parent of an enhanced select. */
  const sheets = new Map<Element | null, SelectSheetEntry>();
  const keys = createListKeys();
  let open: SelectSheetEntry | undefined;
  let built = 0;
  let openings = 0;
  let backButton: ListenerHandle | undefined;

  function enhance(select: HTMLSelectElement): void {
    if (sheets.has(select.parentElement) || !isSingleChoice(select) || !select.isConnected) return;
    const sheet = buildSelectSheet(select, ++built);
    const reflect = () => refresh(sheet);
    const listeners = new AbortController();
    const former = ['tabindex', 'aria-hidden'].map((name) => [name, select.getAttribute(name)] as const);
    sheet.undo.push(
      watchAssignments(select, 'value', reflect),
      watchAssignments(select, 'selectedIndex', reflect),
      () => listeners.abort(),
      () => {
        for (const [name, value] of former) {
          if (value === null) select.removeAttribute(name);
          else select.setAttribute(name, value);
        }
      },
    );
    sheets.set(sheet.wrapper, sheet);

    select.before(sheet.wrapper);
    sheet.wrapper.prepend(select);
    select.classList.add('app-select-native');
    select.tabIndex = -1;
    select.setAttribute('aria-hidden', 'true');
    page.body.append(sheet.dialog);
    bindSelect(sheet, listeners.signal);
    bindDialog(sheet);
    watchOptions(sheet);
    refresh(sheet);
  }

  function bindSelect(sheet: SelectSheetEntry, signal: AbortSignal): void {
    const { select, trigger } = sheet;
    const reflect = () => refresh(sheet);
    trigger.addEventListener('click', (event) => {
      event.preventDefault();
      openSheet(sheet);
    });
    trigger.addEventListener('keydown', (event) => {
      const start = OPENING_KEYS[event.key];
      if (!start) return;
      event.preventDefault();
      openSheet(sheet, start);
    });
    select.addEventListener(
      'click', // a tap on its label arrives here
      (event) => {
        event.preventDefault();
        event.stopPropagation();
        openSheet(sheet);
      },
      { signal },
    );
    select.addEventListener('input', reflect, { signal });
    select.addEventListener('change', reflect, { signal });
    select.addEventListener(
      'invalid',
      (event) => {
        event.preventDefault();
        if (open) return; // a form tells of all its gaps at once: the first one opens
        trigger.focus({ preventScroll: true });
        openSheet(sheet);
      },
      { signal },
    );
  }

  function bindDialog(sheet: SelectSheetEntry): void {
    const { dialog, list, search } = sheet;
    const closeThis = () => {
      if (open === sheet) closeSheet();
    };
    dialog.addEventListener('click', (event) => {
      const target = event.target as Element;
      if (target === dialog || target.closest('.app-dropdown-dismiss')) closeThis();
    });
    dialog.addEventListener('cancel', (event) => {
      event.preventDefault();
      closeThis();
    });
    dialog.addEventListener('close', () => {
      if (!dialog.open) closeThis(); // by something else than this module
    });
    list.addEventListener('click', (event) => {
      const row = (event.target as Element).closest('.app-dropdown-option');
      if (!row || open !== sheet) return;
      const option = sheet.rows.get(row);
      if (option) choose(sheet, option);
      else {
        sheet.showAll = true;
        renderOpen(sheet);
      }
    });
    list.addEventListener('keydown', (event) => {
      if (open !== sheet) return;
      if (event.key === 'Tab') closeSheet();
      else if (!keys.press(sheet, event)) return;
      event.preventDefault();
    });
    if (!search) return;
    const { field, clear } = search;
    field.addEventListener('input', () => {
      clear.hidden = field.value === '';
      renderOpen(sheet);
    });
    field.addEventListener('keydown', (event) => {
      if (event.key !== 'ArrowDown' || event.isComposing) return;
      event.preventDefault();
      focusFirstRow(sheet);
    });
    clear.addEventListener('click', () => {
      field.value = '';
      field.dispatchEvent(new Event('input', { bubbles: true }));
      field.focus();
    });
  }

  function watchOptions(sheet: SelectSheetEntry): void {
    const { select, optionUndo: watched } = sheet;
    const present = new Set(select.options);
    for (const [option, undo] of watched) {
      if (present.has(option)) continue;
      undo();
      watched.delete(option);
    }
    for (const option of present) {
      if (!watched.has(option))
        watched.set(
          option,
          watchAssignments(option, 'selected', () => refresh(sheet)),
        );
    }
  }

  function refresh(sheet: SelectSheetEntry): void {
    const { select, wrapper, trigger, value, dialog, heading, list } = sheet;
    const chosen = select.options[select.selectedIndex];
    const label = selectLabel(select);
    value.textContent = (chosen && optionLabel(chosen)) || '請選擇';
    trigger.disabled = select.matches(':disabled');
    const hidden = select.hidden || Boolean(wrapper.parentElement?.closest('[hidden]'));
    if (wrapper.hidden !== hidden) wrapper.hidden = hidden; // written again it would be seen as a change again
    trigger.setAttribute('aria-label', `${label}：${value.textContent}`);
    trigger.setAttribute('aria-required', String(select.required));
    dialog.setAttribute('aria-label', label);
    heading.textContent = label;
    list.setAttribute('aria-label', label);
    if (open !== sheet) return;
    if (isUsable(sheet)) renderOpen(sheet);
    else closeSheet({ focusTrigger: false });
  }

  function renderOpen(sheet: SelectSheetEntry): void {
    const { select, search } = sheet;
    const focused = focusedIndex(sheet);
    renderOptions(sheet);
    fitSheetToViewport(sheet);
    if (search && page.activeElement === search.field) return;
    focusOption(sheet, focused ?? select.selectedIndex);
  }

  function choose(sheet: SelectSheetEntry, option: HTMLOptionElement): void {
    const { select } = sheet;
    if (!isUsable(sheet) || !isChoosable(option) || !select.contains(option)) return;
    const differs = select.selectedIndex !== option.index;
    if (differs) select.selectedIndex = option.index;
    closeSheet();
    if (differs) {
      select.dispatchEvent(new Event('input', { bubbles: true }));
      select.dispatchEvent(new Event('change', { bubbles: true }));
    }
    refresh(sheet);
  }

  function openSheet(sheet: SelectSheetEntry, start: Start = 'selected'): void {
    if (!isUsable(sheet)) return;
    if (open === sheet) {
      closeSheet();
      return;
    }
    closeAtOnce();
    refresh(sheet);
    const { select, trigger, dialog, search } = sheet;
    sheet.showAll = false;
    if (search) {
      search.field.value = '';
      search.clear.hidden = true;
    }
    open = sheet;
    trigger.setAttribute('aria-expanded', 'true');
    renderOptions(sheet);
    fitSheetToViewport(sheet);
    dialog.showModal();
    dialog.dataset['appDropdownState'] = 'open';
    animateSheet(sheet, OFF_SCREEN, IN_PLACE, () => undefined);
    const last = [...sheet.rows.values()].findLast(isChoosable);
    focusOption(sheet, start === 'end' && last ? last.index : select.selectedIndex);
    // The home page's own back button closes whatever dialog is open.
    if (!page.documentElement.classList.contains('app-tabs-home')) void closeOnBackButton(sheet);
  }

  async function closeOnBackButton(sheet: SelectSheetEntry): Promise<void> {
    const opening = ++openings;
    const isSameOpening = () => open === sheet && openings === opening;
    try {
      const handle = await app.addListener('backButton', () => {
        if (isSameOpening()) closeSheet();
      });
      if (isSameOpening()) backButton = handle;
      else await handle.remove();
    } catch {
      // Without the bridge the sheet still has its dismiss button, the backdrop and Escape.
    }
  }

  function closeSheet({ focusTrigger = true, atOnce = false } = {}): void {
    const sheet = open;
    if (!sheet) return;
    open = undefined;
    keys.forget();
    backButton?.remove().catch(() => undefined); // it is gone with the bridge then
    backButton = undefined;
    const { dialog, panel, trigger } = sheet;
    trigger.setAttribute('aria-expanded', 'false');
    if (atOnce || !dialog.open) {
      finish(sheet, focusTrigger);
      return;
    }
    const from = currentPlace(panel);
    dialog.dataset['appDropdownState'] = 'closing';
    animateSheet(sheet, from, OFF_SCREEN, () => finish(sheet, focusTrigger));
  }

  function finish(sheet: SelectSheetEntry, focusTrigger: boolean): void {
    const { dialog, trigger } = sheet;
    cancelSheetMotion(sheet);
    delete dialog.dataset['appDropdownState'];
    if (dialog.open) dialog.close();
    if (focusTrigger && !open && isUsable(sheet)) trigger.focus({ preventScroll: true });
  }

  /** The open sheet, and one that is still on its way out. */
  function closeAtOnce(): void {
    closeSheet({ focusTrigger: false, atOnce: true });
    for (const sheet of sheets.values()) if (sheet.dialog.open) finish(sheet, false);
  }

  function restore(sheet: SelectSheetEntry): void {
    const { select, wrapper, dialog, undo, optionUndo } = sheet;
    if (open === sheet) closeSheet({ focusTrigger: false, atOnce: true });
    else finish(sheet, false);
    dialog.remove();
    for (const step of [...undo, ...optionUndo.values()]) step();
    select.classList.remove('app-select-native');
    if (select.parentElement !== wrapper) wrapper.remove();
    else if (wrapper.parentNode) wrapper.replaceWith(select);
    else select.remove();
    sheets.delete(wrapper);
  }

  function onMutations(records: MutationRecord[]): void {
    if (records.some(({ removedNodes }) => removedNodes.length > 0)) {
      for (const sheet of [...sheets.values()]) {
        if (!sheet.select.isConnected || sheet.select.parentElement !== sheet.wrapper) restore(sheet);
      }
    }
    const changed = new Set<HTMLSelectElement>();
    for (const { target, addedNodes, attributeName } of records) {
      for (const node of addedNodes) for (const select of selectsIn(node)) enhance(select);
      const element = target instanceof Element ? target : target.parentElement;
      const around = element?.closest('select');
      if (around) changed.add(around);
      else if (element && attributeName && INHERITED_ATTRIBUTES.includes(attributeName)) {
        for (const select of element.getElementsByTagName('select')) changed.add(select);
      }
    }
    for (const select of changed) {
      const sheet = sheets.get(select.parentElement);
      if (!sheet) enhance(select);
      else if (!isSingleChoice(select)) restore(sheet);
      else {
        watchOptions(sheet);
        refresh(sheet);
      }
    }
  }

  function refit(): void {
    if (!open) return;
    if (isUsable(open)) fitSheetToViewport(open);
    else closeSheet({ focusTrigger: false });
  }

  const observer = new MutationObserver(onMutations);
  const listeners = new AbortController();
  const { signal } = listeners;
  for (const select of selectsIn(page.body)) enhance(select);
  observer.observe(page.body, {
    subtree: true,
    childList: true,
    characterData: true,
    attributeFilter: WATCHED_ATTRIBUTES,
  });
  page.addEventListener(
    'reset', // the form gets its values back after this event
    () => requestAnimationFrame(() => sheets.forEach(refresh)),
    { signal, capture: true },
  );
  page.addEventListener('airport-home-page-change', closeAtOnce, { signal });
  onVisibilityChange((seen) => seen || closeAtOnce(), signal, page);
  window.addEventListener('resize', refit, { signal });
  window.visualViewport?.addEventListener('resize', refit, { signal });
  window.visualViewport?.addEventListener('scroll', refit, { signal });

  return {
    dispose() {
      closeAtOnce();
      observer.disconnect();
      listeners.abort();
      for (const sheet of [...sheets.values()]) restore(sheet);
    },
  };
}

const isSingleChoice = (select: HTMLSelectElement): boolean => !select.multiple && !(select.size > 1);

const isUsable = ({ select, wrapper }: SelectSheetEntry): boolean =>
  select.isConnected &&
  !select.matches(':disabled') &&
  !select.closest('[hidden], [inert]') &&
  wrapper.getClientRects().length > 0;

/** A copy: a select moves into its wrapper while the list is worked through. */
function selectsIn(node: Node): HTMLSelectElement[] {
  if (node instanceof HTMLSelectElement) return [node];
  return node instanceof Element ? [...node.getElementsByTagName('select')] : [];
}
