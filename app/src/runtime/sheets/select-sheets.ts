/*
 * Replaces the menu of each single-choice select by a trigger button and a modal sheet, while the
 * select stays in the page and keeps the value. Assignments by scripts, DOM mutations and events
 * of the select lead to refreshSheet(), which copies its state to the trigger and the dialog. A
 * choice goes the other way, through chooseOption(), which sets the select and sends its events.
 * `openedSheet` names the one open sheet and is cleared as soon as closing begins, so code that
 * runs during or after the animation checks it first. Disposing puts the original selects back.
 */
import { type ListenerHandle, nativeApp } from '../native/native-bridge';
import { onVisibilityChange } from '../page/page-visibility';
import { watchAssignments } from '../page/watch-assignments';
import { buildSelectSheet, labelOfSelect, type SelectSheetEntry } from './select-elements';
import { createListKeyboard, focusedIndex, focusFirstRow, focusOption } from './select-focus';
import { isSelectable, optionLabel, renderOptions } from './select-list';
import { animateSheet, currentTransform, IN_PLACE, OFF_SCREEN } from './sheet-dialog';
import { cancelSheetMotion, fitSheetToViewport } from './viewport';

/** Keys that open a closed select, and the option that then has the focus. */
const OPENING_KEYS: Record<string, InitialFocus> = {
  ArrowDown: 'selected',
  ArrowUp: 'end',
  Home: 'selected',
  End: 'end',
};
/**
 * `class`, `tabindex` and `aria-hidden`, which addSheetTo() sets on the select, are not watched,
 * so these writes do not call the observer.
 */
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
/** Attributes that also affect the selects within the element. */
const INHERITED_ATTRIBUTES = ['disabled', 'hidden', 'inert'];

type InitialFocus = 'selected' | 'end';

let installed: { dispose(): void } | undefined;

/** Replaces the menus of all single-choice selects by bottom sheets, also those of selects that are added later. */
export function installSelectSheets(): void {
  // Makes a second call harmless while the selects are already bound.
  if (installed) return;
  installed = bindSelectSheets();
  const onHide = () => {
    installed?.dispose();
    installed = undefined;
    window.addEventListener('pageshow', installSelectSheets, { once: true }); // if the browser restores the page
  };
  // Each installation registers this listener again, and onHide() does the same for `pageshow`.
  // Both run once, or they would pile up each time the page is left and restored.
  window.addEventListener('pagehide', onHide, { once: true });
}

export function bindSelectSheets({
  page = document,
  app = nativeApp,
}: {
  page?: Document;
  app?: Pick<typeof nativeApp, 'addListener'>;
} = {}): { dispose(): void } {
  /** The sheets of all replaced selects, by the wrapper around the select. */
  const sheets = new Map<Element | null, SelectSheetEntry>();
  // A select is found only while its parent is its wrapper. One that other code has moved counts
  // as having no sheet, although its old sheet is still in the map.
  const sheetOf = (select: HTMLSelectElement) => sheets.get(select.parentElement);
  const keyboard = createListKeyboard();
  let openedSheet: SelectSheetEntry | undefined;
  let sheetCount = 0;
  // Tells apart two openings of the same sheet, which `openedSheet` alone cannot.
  let openingCount = 0;
  let backButton: ListenerHandle | undefined;

  function addSheetTo(select: HTMLSelectElement): void {
    // Callers may pass a select twice or one that has left the page again since it was reported.
    // Wrapping a select is itself reported as an added node, and ends here.
    if (sheetOf(select) || !isSingleChoice(select) || !select.isConnected) return;
    const sheet = buildSelectSheet(select, ++sheetCount);
    const onSelectChange = () => refreshSheet(sheet);
    const listeners = new AbortController();
    // Read before the attributes are overwritten below. Null means that the attribute was absent,
    // so restoring removes it instead of setting an empty one.
    const originalAttributes = ['tabindex', 'aria-hidden'].map((name) => [name, select.getAttribute(name)] as const);
    sheet.restoreSteps.push(
      watchAssignments(select, 'value', onSelectChange),
      watchAssignments(select, 'selectedIndex', onSelectChange),
      () => listeners.abort(),
      () => {
        for (const [name, value] of originalAttributes) {
          if (value === null) select.removeAttribute(name);
          else select.setAttribute(name, value);
        }
      },
    );
    sheets.set(sheet.wrapper, sheet);

    // The wrapper has to take its place next to the select before the select moves into it, or the
    // position would be lost.
    select.before(sheet.wrapper);
    sheet.wrapper.prepend(select);
    select.classList.add('app-select-native');
    select.tabIndex = -1;
    select.setAttribute('aria-hidden', 'true');
    // The dialog does not disappear with the elements around the select, so removeSheet() must
    // take it out.
    page.body.append(sheet.dialog);
    bindSelect(sheet, listeners.signal);
    bindDialog(sheet);
    watchOptionSelection(sheet);
    refreshSheet(sheet);
  }

  function bindSelect(sheet: SelectSheetEntry, signal: AbortSignal): void {
    const { select, trigger } = sheet;
    const onSelectChange = () => refreshSheet(sheet);
    trigger.addEventListener('click', (event) => {
      event.preventDefault();
      toggleSheet(sheet);
    });
    trigger.addEventListener('keydown', (event) => {
      // Enter and Space need no entry, because a button turns them into a click.
      const initialFocus = OPENING_KEYS[event.key];
      if (!initialFocus) return;
      event.preventDefault();
      toggleSheet(sheet, initialFocus);
    });
    // The select outlives its sheet, so its listeners need the signal to end. Those on the trigger
    // and the dialog go with these elements.
    select.addEventListener(
      'click', // also caused by a tap on the label
      (event) => {
        event.preventDefault();
        event.stopPropagation();
        toggleSheet(sheet);
      },
      { signal },
    );
    select.addEventListener('input', onSelectChange, { signal });
    select.addEventListener('change', onSelectChange, { signal });
    select.addEventListener(
      'invalid',
      (event) => {
        // Keeps the browser from showing its own message; the sheet opens instead.
        event.preventDefault();
        if (openedSheet) return; // a form sends one event per missing field: open only the first
        trigger.focus({ preventScroll: true });
        toggleSheet(sheet);
      },
      { signal },
    );
  }

  function bindDialog(sheet: SelectSheetEntry): void {
    const { dialog, list, search } = sheet;
    const closeThisSheet = () => {
      // Events can still come from a sheet that is sliding out, and must not close another one
      // that has opened since.
      if (openedSheet === sheet) closeSheet();
    };
    dialog.addEventListener('click', (event) => {
      const target = event.target as Element;
      // A click on the backdrop has the dialog itself as its target, while one on the content has
      // an element inside it.
      if (target === dialog || target.closest('.app-dropdown-dismiss')) closeThisSheet();
    });
    dialog.addEventListener('cancel', (event) => {
      // Escape would close the dialog at once; without the default action, it stays open for the
      // closing animation.
      event.preventDefault();
      closeThisSheet();
    });
    dialog.addEventListener('close', () => {
      // Also cleans up if other code has closed the dialog, unless it has been opened again since.
      if (!dialog.open) closeThisSheet();
    });
    list.addEventListener('click', (event) => {
      const row = (event.target as Element).closest('.app-dropdown-option');
      if (!row || openedSheet !== sheet) return;
      const option = sheet.rows.get(row);
      if (option) chooseOption(sheet, option);
      else {
        sheet.showsAllOptions = true;
        // The focused button has no option and is replaced by the rendering, so the focus goes to
        // the selected option.
        renderOpenSheet(sheet);
      }
    });
    list.addEventListener('keydown', (event) => {
      if (openedSheet !== sheet) return;
      if (event.key === 'Tab') closeSheet();
      else if (!keyboard.handleKey(sheet, event)) return;
      // Tab gets here too: the sheet gives the focus back to the trigger, and the browser must not
      // move it further.
      event.preventDefault();
    });
    if (!search) return;
    const { field, clear } = search;
    field.addEventListener('input', () => {
      clear.hidden = field.value === '';
      renderOpenSheet(sheet);
    });
    field.addEventListener('keydown', (event) => {
      // While an input method is composing text, the arrow keys belong to its list of candidates.
      if (event.key !== 'ArrowDown' || event.isComposing) return;
      event.preventDefault();
      focusFirstRow(sheet);
    });
    clear.addEventListener('click', () => {
      field.value = '';
      // Setting `value` sends no event, so this one runs the listener above, which hides the
      // button and renders the list without a query.
      field.dispatchEvent(new Event('input', { bubbles: true }));
      // Comes last, because the rendering may have moved the focus to an option.
      field.focus();
    });
  }

  // Matches the watchers to the current options, and can be called again after every change. If A
  // and B were watched and the select now has B and C, A is released, C is added and B keeps its
  // single watcher.
  function watchOptionSelection(sheet: SelectSheetEntry): void {
    const { select, stopWatchingByOption } = sheet;
    const currentOptions = new Set(select.options);
    for (const [option, stopWatching] of stopWatchingByOption) {
      if (currentOptions.has(option)) continue;
      stopWatching();
      stopWatchingByOption.delete(option);
    }
    for (const option of currentOptions) {
      if (stopWatchingByOption.has(option)) continue;
      const stopWatching = watchAssignments(option, 'selected', () => refreshSheet(sheet));
      stopWatchingByOption.set(option, stopWatching);
    }
  }

  // Sends no events, so scripts can change the select without setting off their own listeners. An
  // open sheet is rendered again, or closed without moving the focus if its select can no longer
  // be used.
  function refreshSheet(sheet: SelectSheetEntry): void {
    const { select, wrapper, trigger, value, dialog, heading, list } = sheet;
    const chosen = select.options[select.selectedIndex];
    const label = labelOfSelect(select);
    // Without a selection, `selectedIndex` is -1 and `chosen` is undefined. The prompt then
    // appears, as it does for an empty label.
    value.textContent = (chosen && optionLabel(chosen)) || '請選擇';
    trigger.disabled = select.matches(':disabled');
    // The search starts above the wrapper. From the wrapper itself it would find the `hidden` that
    // was set here earlier, and the control would never appear again.
    const hidden = select.hidden || Boolean(wrapper.parentElement?.closest('[hidden]'));
    if (wrapper.hidden !== hidden) wrapper.hidden = hidden; // an equal value would trigger the observer again
    trigger.setAttribute('aria-label', `${label}：${value.textContent}`);
    trigger.setAttribute('aria-required', String(select.required));
    dialog.setAttribute('aria-label', label);
    heading.textContent = label;
    list.setAttribute('aria-label', label);
    if (openedSheet !== sheet) return;
    if (isUsable(sheet)) renderOpenSheet(sheet);
    else closeSheet({ focusTrigger: false });
  }

  function renderOpenSheet(sheet: SelectSheetEntry): void {
    const { select, search } = sheet;
    // Must be read before renderOptions(), which replaces the focused row. The index then finds
    // the new row of the same option.
    const focused = focusedIndex(sheet);
    renderOptions(sheet);
    fitSheetToViewport(sheet);
    // While the user types a query, the focus stays in the field.
    if (search && page.activeElement === search.field) return;
    focusOption(sheet, focused ?? select.selectedIndex);
  }

  function chooseOption(sheet: SelectSheetEntry, option: HTMLOptionElement): void {
    const { select } = sheet;
    // The select may have changed since the row was rendered, so the choice is checked again.
    if (!isUsable(sheet) || !isSelectable(option) || !select.contains(option)) return;
    const isNewChoice = select.selectedIndex !== option.index;
    if (isNewChoice) select.selectedIndex = option.index;
    // The sheet closes before the events are sent. A listener can then open another sheet, which a
    // later closeSheet() would close again.
    closeSheet();
    if (isNewChoice) {
      // Setting the index by script sends no events, so both are sent here, in the order of a
      // native select.
      select.dispatchEvent(new Event('input', { bubbles: true }));
      select.dispatchEvent(new Event('change', { bubbles: true }));
    }
    // Picks up what the listeners of these events have done to the select.
    refreshSheet(sheet);
  }

  function toggleSheet(sheet: SelectSheetEntry, initialFocus: InitialFocus = 'selected'): void {
    if (!isUsable(sheet)) return;
    if (openedSheet === sheet) closeSheet();
    else openSheet(sheet, initialFocus);
  }

  function openSheet(sheet: SelectSheetEntry, initialFocus: InitialFocus): void {
    // Also ends the closing animation of this same sheet, so that showModal() starts from a closed
    // dialog.
    closeImmediately();
    refreshSheet(sheet);
    const { select, trigger, dialog, search } = sheet;
    // Each opening starts with the short list and no query. renderOptions() reads both, so they
    // are reset before it.
    sheet.showsAllOptions = false;
    if (search) {
      search.field.value = '';
      search.clear.hidden = true;
    }
    // Set after refreshSheet(), which would otherwise treat the sheet as open, then render it and
    // move the focus while the dialog is still closed.
    openedSheet = sheet;
    trigger.setAttribute('aria-expanded', 'true');
    renderOptions(sheet);
    fitSheetToViewport(sheet);
    dialog.showModal();
    dialog.dataset['appDropdownState'] = 'open';
    animateSheet(sheet, OFF_SCREEN, IN_PLACE, () => undefined);
    // `rows` keeps the order of the options. With the enabled indexes 0, 1 and 2 and a disabled 4,
    // the last selectable one is 2. The focus can move there only now that the dialog is shown.
    const last = [...sheet.rows.values()].findLast(isSelectable);
    focusOption(sheet, initialFocus === 'end' && last ? last.index : select.selectedIndex);
    // On the home page, the back button already closes any open dialog.
    if (!page.documentElement.classList.contains('app-tabs-home')) void closeOnBackButton(sheet);
  }

  // The handle arrives later, when the sheet may be closed or open again. If opening 1 is closed
  // and opening 2 begins before the first handle arrives, the counts 1 and 2 differ, so the first
  // handle is removed and only the second is stored.
  async function closeOnBackButton(sheet: SelectSheetEntry): Promise<void> {
    const opening = ++openingCount;
    const isSameOpening = () => openedSheet === sheet && openingCount === opening;
    try {
      const handle = await app.addListener('backButton', () => {
        if (isSameOpening()) closeSheet();
      });
      if (isSameOpening()) backButton = handle;
      else await handle.remove();
    } catch {
      // Without the native bridge, the sheet still closes by its button, the backdrop and Escape.
    }
  }

  // Does nothing if no sheet is open. The shared state is cleared at once, and finishClosing()
  // does the rest after the animation, or directly if there is nothing to animate.
  function closeSheet({ focusTrigger = true, immediately = false } = {}): void {
    const sheet = openedSheet;
    if (!sheet) return;
    // Cleared before the animation, so that a second call returns early and a new sheet can open
    // in the meantime.
    openedSheet = undefined;
    keyboard.resetTypeAhead();
    backButton?.remove().catch(() => undefined); // fails only without the native app, which then sends no events
    backButton = undefined;
    const { dialog, panel, trigger } = sheet;
    trigger.setAttribute('aria-expanded', 'false');
    if (immediately || !dialog.open) {
      finishClosing(sheet, { focusTrigger });
      return;
    }
    // A sheet that is closed while still sliding in starts from where it is, and does not jump.
    const from = currentTransform(panel);
    dialog.dataset['appDropdownState'] = 'closing';
    animateSheet(sheet, from, OFF_SCREEN, () => finishClosing(sheet, { focusTrigger }));
  }

  // removeSheet() also calls this for sheets that are already closed, so the steps must work
  // without an open dialog.
  function finishClosing(sheet: SelectSheetEntry, { focusTrigger }: { focusTrigger: boolean }): void {
    const { dialog, trigger } = sheet;
    cancelSheetMotion(sheet);
    delete dialog.dataset['appDropdownState'];
    if (dialog.open) dialog.close();
    // If another sheet has opened during the animation, the focus belongs there.
    if (focusTrigger && !openedSheet && isUsable(sheet)) trigger.focus({ preventScroll: true });
  }

  /** Closes the open sheet, and any whose closing animation still runs, without an animation. */
  function closeImmediately(): void {
    closeSheet({ focusTrigger: false, immediately: true });
    // A sheet in its closing animation is no longer `openedSheet`, so it is found by its dialog,
    // which is still open.
    for (const sheet of sheets.values()) if (sheet.dialog.open) finishClosing(sheet, { focusTrigger: false });
  }

  /** Removes a sheet, and restores the original select. */
  function removeSheet(sheet: SelectSheetEntry): void {
    const { select, wrapper, dialog, restoreSteps, stopWatchingByOption } = sheet;
    if (openedSheet === sheet) closeSheet({ focusTrigger: false, immediately: true });
    else finishClosing(sheet, { focusTrigger: false }); // its closing animation may still run
    dialog.remove();
    for (const step of [...restoreSteps, ...stopWatchingByOption.values()]) step();
    select.classList.remove('app-select-native');
    unwrapSelect(sheet);
    sheets.delete(wrapper);
  }

  /** Removes the sheets of selects that other code has removed from the page or moved out of their wrappers. */
  function removeSheetsOfMovedSelects(): void {
    for (const sheet of [...sheets.values()]) {
      if (!sheet.select.isConnected || sheet.select.parentElement !== sheet.wrapper) removeSheet(sheet);
    }
  }

  // A change inside a select, such as the text of an option, counts for that select. A `hidden`
  // set on a form counts for all selects in it. The set makes many records of one select a single
  // update.
  function findChangedSelects(records: readonly MutationRecord[]): Set<HTMLSelectElement> {
    const changedSelects = new Set<HTMLSelectElement>();
    for (const { target, attributeName } of records) {
      // For changed text the target is a text node, which has no closest().
      const element = target instanceof Element ? target : target.parentElement;
      const closestSelect = element?.closest('select');
      if (closestSelect) changedSelects.add(closestSelect);
      else if (element && attributeName && INHERITED_ATTRIBUTES.includes(attributeName)) {
        for (const select of element.getElementsByTagName('select')) changedSelects.add(select);
      }
    }
    return changedSelects;
  }

  // Follows a select whose `multiple` or `size` changes: it gains a sheet when it becomes
  // single-choice and loses it when it no longer is.
  function updateSheetOf(select: HTMLSelectElement): void {
    const sheet = sheetOf(select);
    if (!sheet) addSheetTo(select);
    else if (!isSingleChoice(select)) removeSheet(sheet);
    else {
      watchOptionSelection(sheet);
      refreshSheet(sheet);
    }
  }

  function onMutations(records: readonly MutationRecord[]): void {
    // A moved select is reported as removed and added. Its old sheet must go first, because
    // removing it later would strip the class and attributes that the new sheet has just set.
    if (records.some(({ removedNodes }) => removedNodes.length > 0)) removeSheetsOfMovedSelects();
    for (const { addedNodes } of records)
      for (const node of addedNodes) for (const select of selectsIn(node)) addSheetTo(select);
    for (const select of findChangedSelects(records)) updateSheetOf(select);
  }

  function refitSheet(): void {
    if (!openedSheet) return;
    // A resize can also hide the select through the page's styles, and its sheet then closes.
    if (isUsable(openedSheet)) fitSheetToViewport(openedSheet);
    else closeSheet({ focusTrigger: false });
  }

  const observer = new MutationObserver(onMutations);
  const listeners = new AbortController();
  const { signal } = listeners;
  for (const select of selectsIn(page.body)) addSheetTo(select);
  // Starts after the first pass, so that wrapping the existing selects is not reported.
  observer.observe(page.body, {
    subtree: true,
    childList: true,
    characterData: true,
    attributeFilter: WATCHED_ATTRIBUTES,
  });
  // A reset changes the selects without an assignment or an event on them, so the watchers miss it
  // and all sheets are refreshed in the next frame.
  page.addEventListener(
    'reset', // fires before the form resets its values
    () => requestAnimationFrame(() => sheets.forEach(refreshSheet)),
    { signal, capture: true },
  );
  page.addEventListener('airport-home-page-change', closeImmediately, { signal });
  const closeIfHidden = (isVisible: boolean) => {
    if (!isVisible) closeImmediately();
  };
  onVisibilityChange(closeIfHidden, signal, page);
  window.addEventListener('resize', refitSheet, { signal });
  window.visualViewport?.addEventListener('resize', refitSheet, { signal });
  window.visualViewport?.addEventListener('scroll', refitSheet, { signal });

  return {
    dispose() {
      closeImmediately();
      // Must come before the sheets are removed. Otherwise the observer would see the selects
      // return to the page and wrap them again.
      observer.disconnect();
      listeners.abort();
      for (const sheet of [...sheets.values()]) removeSheet(sheet);
    },
  };
}

/** Puts a select back in place of its wrapper, unless other code has moved the select or removed both. */
function unwrapSelect({ select, wrapper }: SelectSheetEntry): void {
  // Both are read before anything moves. A select that is no longer in the wrapper stays where
  // other code has put it, and only the wrapper goes.
  const wasSelectMoved = select.parentElement !== wrapper;
  const isWrapperDetached = wrapper.parentNode === null;
  if (wasSelectMoved) wrapper.remove();
  else if (isWrapperDetached)
    select.remove(); // takes it out of the wrapper, so that other code can insert it again without one
  else wrapper.replaceWith(select);
}

/**
 * A `size` above 1 shows the options as a list in the page, so there is no menu to replace.
 */
const isSingleChoice = (select: HTMLSelectElement): boolean => !select.multiple && !(select.size > 1);

/**
 * Besides the attributes, this checks that the wrapper has a box, which it lacks if styles hide it
 * or an element around it.
 */
const isUsable = ({ select, wrapper }: SelectSheetEntry): boolean =>
  select.isConnected &&
  !select.matches(':disabled') &&
  !select.closest('[hidden], [inert]') &&
  wrapper.getClientRects().length > 0;

/** Returns a copy, because getElementsByTagName() is live and callers move the selects. */
function selectsIn(node: Node): HTMLSelectElement[] {
  if (node instanceof HTMLSelectElement) return [node];
  return node instanceof Element ? [...node.getElementsByTagName('select')] : [];
}
