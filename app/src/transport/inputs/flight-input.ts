/*
 * Puts a tab bar and a flight search panel before the page's existing airport controls and ties
 * them to the transport state. A submit starts a search whose responses are merged as they arrive
 * and drawn as buttons; a click on a button hands the flight at the same index in `foundFlights`
 * to `onChoose`. `pendingSearch` identifies the search whose outcome may still be shown, and
 * editing a field, changing tabs or choosing a flight ends it. `reset` fills the fields, while
 * `sync` derives from the state which parts are visible.
 */
import { isCalendarDate, parseTaipeiTime } from '../../core/taipei-time';
import { escapeHtml } from '../../core/text';
import { type FlightLookupResult, normalizeFlightCode } from '../../flights/schedule-payload';
import type { JourneyFlightItem } from '../../journeys/journey-state';
import { formatTransitClock } from '../../journeys/transit/clock';
import { loadingPlaceholder } from '../../runtime/page/loading-placeholder';
import { morphHTML } from '../../runtime/page/morph-html';
import { setText } from '../../runtime/page/page-utilities';
import { bindTabList } from '../../runtime/page/tab-list';
import { appFetch } from '../../runtime/requests/app-fetch';
import { currentRuntime } from '../../runtime/runtime-object';
import { transportAirports } from '../guide/access-guide';
import { type InputMode, isOpenedFromFlight, type TransportState } from '../page/state';
import { attachCalendarPicker, taipeiToday } from './calendar-picker';
import { type FlightQuery, lookupFlightAcrossAirports, mergeFlightLookups } from './flight-lookup';

const AIRPORTS = Object.keys(transportAirports);
/**
 * Limits the whole search. Each airport request also has the shorter default limit of
 * `lookupFlightAcrossAirports`, because `search` passes no `timeoutMs`.
 */
const SEARCH_TIMEOUT_MS = 40_000;
const SEARCH_PROMPT = '請搜尋您輸入的班號與日期。';

const MARKUP = `<div class="direction-tabs segmented app-transport-input-tabs" role="tablist" aria-label="交通資料輸入方式">
<button type="button" role="tab" id="app-transport-tab-flight" aria-controls="app-transport-flight-input" data-transport-input-mode="flight">航班帶入</button>
<button type="button" role="tab" id="app-transport-tab-manual" aria-controls="app-transport-manual-input" data-transport-input-mode="manual">選擇機場</button></div>
<section id="app-transport-flight-input" role="tabpanel" aria-labelledby="app-transport-tab-flight"><form class="app-transport-flight-form">
<label class="app-transport-field"><span>航班號碼</span><input id="app-transport-flight-code" type="search" placeholder="例如 BR857" maxlength="12" autocomplete="off" autocapitalize="characters" spellcheck="false" enterkeyhint="search" aria-describedby="app-transport-lookup-status"></label>
<label class="app-transport-field"><span>航班日期</span><input id="app-transport-flight-date" type="date"></label>
<button type="submit" class="primary">搜尋航班</button></form>
<p id="app-transport-lookup-status" class="app-setting-note" role="status" aria-live="polite"></p><div id="app-transport-lookup-results"></div></section>`;

export type FlightInputCapture = { code: string; date: string };

export type FlightInputOptions = {
  getState(): TransportState | null;
  render(): void;
  onChoose(item: JourneyFlightItem): void;
  /** Called when the user switches to the other input tab, before the switch is applied. */
  onModeChange(from: InputMode, to: InputMode): void;
  /** Called when the user changes the flight number or the date, so that the chosen flight is no longer valid. */
  onInvalidate(): void;
};

/**
 * `index` is the flight's position in `foundFlights`. `onResultClick` reads it back from the data
 * attribute, so the markup must be drawn from that same array.
 */
function resultMarkup({ flight }: JourneyFlightItem, index: number, { code, date }: FlightQuery): string {
  const { airlineTailBadge, chineseAirlineName } = currentRuntime() ?? {};
  const airlineName = chineseAirlineName?.(flight) || flight.airline;
  const time = formatTransitClock(parseTaipeiTime(flight.scheduled)) || flight.scheduled_clock || '時間未提供';
  // Empty facts are dropped before joining, so a flight without a place name or code shows "date ·
  // 出發 08:30" with no separator left at the end.
  const facts = [
    date,
    `${flight.kind === 'arrival' ? '抵達' : '出發'} ${time}`,
    flight.other_name || flight.other,
  ].filter(Boolean);
  return (
    `<button type="button" class="app-transport-flight-result" data-transport-flight-result="${index}">` +
    `<strong>${escapeHtml(`${flight.code || code} · ${transportAirports[flight.airport]!.name}`)}</strong>` +
    `<span>${airlineTailBadge?.(flight) ?? ''}${escapeHtml(airlineName)}</span>` +
    `<small>${escapeHtml(facts.join(' · '))}</small></button>`
  );
}

export type FlightInput = ReturnType<typeof createFlightInput>;

/**
 * Creates the page's two input tabs. In one, the user searches for a flight at all four airports. In the other, the
 * user chooses the airport.
 */
export function createFlightInput(
  page: HTMLElement,
  { getState, render, onChoose, onModeChange, onInvalidate }: FlightInputOptions,
) {
  const find = <Found extends HTMLElement>(selector: string) => page.querySelector<Found>(selector)!;
  const controls = find('.app-transport-controls');
  // The markup must be inserted before the lookups below, which assume that their elements exist.
  // The ids given to `controls` complete the `aria-controls` and `aria-labelledby` pairs of the
  // manual tab.
  controls.insertAdjacentHTML('beforebegin', MARKUP);
  controls.id = 'app-transport-manual-input';
  controls.setAttribute('role', 'tabpanel');
  controls.setAttribute('aria-labelledby', 'app-transport-tab-manual');
  const tabList = find('.app-transport-input-tabs');
  const tabs = [...tabList.querySelectorAll('button')];
  const panel = find('#app-transport-flight-input');
  const codeField = find<HTMLInputElement>('#app-transport-flight-code');
  const dateField = find<HTMLInputElement>('#app-transport-flight-date');
  const submitButton = find<HTMLButtonElement>('.app-transport-flight-form [type="submit"]');
  const statusLine = find('#app-transport-lookup-status');
  const results = find('#app-transport-lookup-results');
  const calendar = attachCalendarPicker(dateField);
  // Set only while a search runs. Comparing it with a search's own controller tells whether that
  // search is still the current one.
  let pendingSearch: AbortController | undefined;
  let foundFlights: JourneyFlightItem[] = [];

  // Stops the search but keeps flights that were already found, with their status text. Only a
  // search without any flight yet gets the prompt, since its progress text would otherwise stay on
  // screen.
  function cancelSearch(): void {
    // This must be read before `endSearch`, which clears `pendingSearch`.
    const isLoadingShown = pendingSearch !== undefined && foundFlights.length === 0;
    if (isLoadingShown) setText(statusLine, SEARCH_PROMPT);
    endSearch();
  }

  // Serves both cancelled and completed searches; aborting after completion has no effect. It
  // removes the loading rows but leaves result buttons in place.
  function endSearch(): void {
    pendingSearch?.abort();
    pendingSearch = undefined;
    submitButton.disabled = false;
    results.removeAttribute('aria-busy');
    results.querySelector('.app-skeleton-list')?.remove();
  }

  // Ends the running search first, so that its late responses cannot refill the list emptied here.
  function resetResults(text: string): void {
    endSearch();
    foundFlights = [];
    results.replaceChildren();
    setText(statusLine, text);
  }

  function showLoading(): void {
    submitButton.disabled = true;
    results.setAttribute('aria-busy', 'true');
    results.innerHTML = loadingPlaceholder('rows', 2, '正在搜尋航班');
  }

  /** Shows the flights of all responses that have arrived. */
  function showResults(
    payloads: readonly FlightLookupResult[],
    query: FlightQuery,
    { isFinished }: { isFinished: boolean },
  ): void {
    const merged = mergeFlightLookups(payloads, { requestedAirportCount: AIRPORTS.length, isFinished });
    foundFlights = merged.items;
    morphHTML(results, foundFlights.map((item, index) => resultMarkup(item, index, query)).join(''));
    setText(statusLine, merged.status);
  }

  // Leaves earlier results in place when the input is incomplete. Otherwise it shows partial
  // results after each response and a final status once all airports have answered or failed.
  async function search(): Promise<void> {
    const code = normalizeFlightCode(codeField.value);
    const date = dateField.value;
    const state = getState();
    const isSearchOffered = state !== null && !isOpenedFromFlight(state);
    if (!isSearchOffered || !code || !isCalendarDate(date)) {
      setText(statusLine, '請輸入完整航班號碼與日期。');
      return;
    }
    // The reset must come before `showLoading` and the new `pendingSearch`, because `endSearch`
    // enables the button, removes the loading rows and clears `pendingSearch`.
    resetResults('正在查詢機場班表…');
    showLoading();
    const thisSearch = new AbortController();
    pendingSearch = thisSearch;
    const isCurrent = () => pendingSearch === thisSearch;
    // The timeout aborts the requests but does not clear `pendingSearch`. The search therefore
    // stays current, and the responses received so far are shown as its finished result.
    const timeout = setTimeout(() => thisSearch.abort(), SEARCH_TIMEOUT_MS);
    const query = { code, date };
    const payloads: FlightLookupResult[] = [];
    try {
      await lookupFlightAcrossAirports({
        ...query,
        airports: AIRPORTS,
        fetcher: appFetch,
        signal: thisSearch.signal,
        // No `isCurrent` check is needed here: `endSearch` aborts the signal, and the lookup does
        // not call `onResult` after that.
        onResult({ payload }) {
          // A failed airport adds no payload but still redraws. If it is the first to answer, the
          // loading rows give way to the text about the other airports.
          if (payload) payloads.push(payload);
          showResults(payloads, query, { isFinished: false });
        },
      });
      if (isCurrent()) showResults(payloads, query, { isFinished: true });
    } catch (cause) {
      console.error('The flight lookup failed', cause);
      if (isCurrent()) resetResults('班表暫時無法取得，請稍後重試或改用手動選擇。');
    }
    // Runs after success and failure alike, even for a replaced search, so that no timer is left.
    // The check below keeps an old search from ending a newer one.
    clearTimeout(timeout);
    if (isCurrent()) endSearch();
  }

  // Runs on each keystroke in the code field, so results never stay beside a number or date they
  // were not searched for.
  function onEdit(): void {
    resetResults(SEARCH_PROMPT);
    onInvalidate();
  }

  function onTabSelected(tab: HTMLElement): void {
    const state = getState();
    if (!state) return;
    const mode = tab.dataset.transportInputMode as InputMode;
    if (mode !== state.inputMode) {
      cancelSearch();
      onModeChange(state.inputMode, mode);
      state.inputMode = mode;
    }
    // Render even if the tab was already selected. The click has just made the tab's panel visible, and `render` hides
    // the flight search again if a flight is chosen.
    render();
  }

  function onResultClick(event: MouseEvent): void {
    const button = (event.target as Element).closest<HTMLElement>('[data-transport-flight-result]');
    // A click between the buttons gives no item and is ignored.
    const item = button ? foundFlights[Number(button.dataset.transportFlightResult)] : undefined;
    if (!item) return;
    // Stops the remaining airports from changing the list after the choice. `foundFlights` is
    // kept, so `reselect` can offer the same flights again.
    cancelSearch();
    results.hidden = true;
    onChoose(item);
  }

  const showTab = bindTabList(tabs, onTabSelected);
  codeField.addEventListener('input', onEdit);
  dateField.addEventListener('change', onEdit);
  panel.addEventListener('submit', (event) => {
    event.preventDefault();
    // The disabled button doubles as the sign of a running search, so a second submit does not
    // restart it.
    if (!submitButton.disabled) void search();
  });
  results.addEventListener('click', onResultClick);

  // Falls back to today in Taipei for a missing or invalid date. Setting the value in code fires
  // no `change` event, so `onEdit` does not run and the calendar must be synced by hand.
  function setDate(date: unknown): void {
    dateField.value = isCalendarDate(date) ? date : taipeiToday();
    calendar.sync();
  }

  return {
    sync(state: TransportState & { guidanceVisible?: boolean }): void {
      // Fills in today on the first call, when the date field is still empty, and keeps a valid
      // date that the user entered.
      if (!isCalendarDate(dateField.value)) setDate(undefined);
      const isGuidanceShown = Boolean(state.entry && state.guidanceVisible);
      const areInputsShown = !isOpenedFromFlight(state) && !isGuidanceShown;
      const isFlightTabShown = areInputsShown && state.inputMode === 'flight';
      const hasFlight = Boolean(state.item);
      const selectedTab = tabs.find((tab) => tab.dataset.transportInputMode === state.inputMode)!;
      if (selectedTab.getAttribute('aria-selected') !== 'true') showTab(selectedTab);
      if (!isFlightTabShown) calendar.cancel();
      tabList.hidden = !areInputsShown;
      // With the flight tab selected and a flight chosen, the tab bar stays visible while the
      // search form is hidden.
      panel.hidden = !isFlightTabShown || hasFlight;
      results.hidden = hasFlight;
      if (hasFlight) setText(statusLine, '已帶入航班，交通資訊依下方卡片顯示。');
    },
    // A missing capture empties the code and sets today's date. `onInvalidate` is not called, so
    // the chosen flight in the state is left to the caller.
    reset(capture?: Partial<FlightInputCapture> | null): void {
      resetResults('輸入班號與日期，搜尋目前提供的四座台灣機場班表。');
      codeField.value = capture?.code ?? '';
      setDate(capture?.date);
    },
    cancel: cancelSearch,
    // The callback runs first, so the status text set below replaces any text that a `sync` during
    // the callback has written. `foundFlights` is empty if the flight was not chosen from a search
    // since the last reset.
    reselect(): void {
      onInvalidate();
      results.hidden = false;
      setText(statusLine, foundFlights.length ? '請重新選擇航班。' : '請搜尋您的航班。');
      codeField.focus();
    },
    capture: (): FlightInputCapture => ({ code: codeField.value, date: dateField.value }),
    // The search is aborted before its elements are removed. `controls` belongs to the page and
    // stays, with the id and role it was given.
    dispose(): void {
      calendar.dispose();
      cancelSearch();
      tabList.remove();
      panel.remove();
    },
  };
}
