import { asRecord } from '../../core/readers';
import { escapeHtml } from '../../core/text';
import {
  type GpsOrigin,
  gpsOrigin,
  type JourneyOrigin,
  type PlaceResult,
  sanitizePlaces,
} from '../../journeys/routes/places';
import type { TransitStation } from '../../journeys/transit/responses';
import type { PositionFix } from '../../runtime/location/device-location';
import { ctaIcon } from '../../runtime/page/page-utilities';
import { locateButtonMarkup, roundUpAccuracy, skeletonMarkup } from './markup';
import { type PlaceSearch, QUERY_LENGTH } from './place-search';

export type OriginPickerOptions = {
  searchPlace?: PlaceSearch | undefined;
  /**
   * Called when the current origin is no longer valid, even if the new one is not known yet. Routes from the old origin
   * must be removed.
   */
  onInvalidate?(): void;
  onChange?(origin: JourneyOrigin | null): void;
  onRender?(): void;
  /** Whether the picker is shown and the page visible. */
  isActive?(): boolean;
};

export type OriginPicker = ReturnType<typeof createOriginPicker>;

type State = {
  query: string;
  origin: JourneyOrigin | null;
  results: PlaceResult[];
  /** The running search, or null. The results of all other searches are ignored. */
  currentSearch: object | null;
  /** Whether the picker waits for the user's position. */
  locating: boolean;
  /** A text that is shown instead of the usual status. Empty if there is none. */
  message: string;
};

export type ChosenOrigin = Partial<Pick<State, 'origin' | 'query'>>;

const EMPTY: State = { query: '', origin: null, results: [], currentSearch: null, locating: false, message: '' };

/**
 * Whether the position was measured too long ago to be used as the origin. `gpsOrigin` returns null for such positions.
 */
const isExpired = (origin: GpsOrigin): boolean => gpsOrigin({ coords: origin, timestamp: origin.timestamp }) === null;

let pickerCount = 0;

/**
 * Lets the user choose where the trip starts: at their position, a place or a station. A new position does not replace
 * a place or station that the user has chosen.
 */
export function createOriginPicker({
  searchPlace,
  onInvalidate: removeOldRoutes = () => undefined,
  onChange = () => undefined,
  onRender: redraw = () => undefined,
  isActive = () => true,
}: OriginPickerOptions) {
  const id = `app-transport-origin-${++pickerCount}`;
  let state = EMPTY;

  const isPlaceSearchAvailable = () => searchPlace !== undefined && searchPlace.available !== false;
  const fieldText = () => (state.origin?.kind === 'gps' ? state.origin.name : state.query);

  /** Returns the chosen origin. Returns null if it is a position that was measured too long ago. */
  function getValidOrigin(): JourneyOrigin | null {
    const { origin } = state;
    return origin?.kind === 'gps' && isExpired(origin) ? null : origin;
  }

  function describeStatus(): string {
    const { message, locating, origin, query } = state;
    if (message) return message;
    if (locating) return '正在定位…';
    if (!origin) return query.trim() ? '請搜尋並選擇地點' : '尚未取得目前位置，可定位或搜尋地點';
    if (origin.kind === 'place') return '已確認出發地';
    if (!getValidOrigin()) return '位置已過期，請更新定位';
    return origin.planningApproximate
      ? `已使用目前位置 · 定位範圍約 ${roundUpAccuracy(origin.accuracy)} 公尺`
      : '已使用目前位置';
  }

  function changeState(changes: Partial<State>): void {
    state = { ...state, ...changes };
    redraw();
  }

  function setOrigin(origin: JourneyOrigin | null, query: string): void {
    state = { ...EMPTY, origin, query };
    removeOldRoutes();
    onChange(origin);
    redraw();
  }

  async function search(): Promise<void> {
    if (!isPlaceSearchAvailable() || !isActive()) return;
    const query = state.query.trim();
    if (query.length < QUERY_LENGTH.min) return changeState({ message: '請輸入至少兩個字的地址或地點。' });
    const thisSearch = {};
    changeState({ currentSearch: thisSearch, locating: false, message: '', results: [] });
    const { results, message } = await findPlaces(query);
    const isOutdated = state.currentSearch !== thisSearch;
    if (isOutdated) return;
    if (isActive()) changeState({ currentSearch: null, results, message });
    else changeState({ currentSearch: null });
  }

  /** Returns the places that match the query, and a message that tells the user what to do next. */
  async function findPlaces(query: string): Promise<Pick<State, 'results' | 'message'>> {
    try {
      const results = sanitizePlaces(await searchPlace!(query));
      const isFound = results.length > 0;
      return {
        results,
        message: isFound ? '請選擇一個地點以確認位置。' : '找不到地點，請修改搜尋文字或使用目前位置。',
      };
    } catch (error) {
      return { results: [], message: String(asRecord(error).message || '地點暫時無法搜尋。') };
    }
  }

  /**
   * Returns the markup of the origin picker. The text field is always at the same position in the markup, so that a
   * redraw keeps the element and the user can continue typing.
   */
  function markup({ locating: isWatchingPosition = false } = {}): string {
    const enabled = isPlaceSearchAvailable();
    const results = state.results.map(
      ({ name, address }, index) =>
        `<button type="button" class="app-origin-result" data-rail-action="choose-origin" data-index="${index}"><strong>${escapeHtml(name)}</strong><small>${escapeHtml(address)}</small></button>`,
    );
    const searchButton = `<button type="button" class="button" data-rail-action="search-origin" aria-label="搜尋地點"${state.currentSearch ? ' disabled' : ''}>${ctaIcon('search')}</button>`;
    return [
      `<section class="app-transport-origin"><div class="app-transport-origin-heading"><label for="${id}">出發地</label>${locateButtonMarkup(isWatchingPosition)}</div>`,
      `<div class="app-transport-origin-search"><input id="${id}" type="search" data-rail-origin-query maxlength="${QUERY_LENGTH.max}" autocomplete="off" enterkeyhint="search" aria-describedby="${id}-status" placeholder="搜尋地址或地標" value="${escapeHtml(fieldText())}"${enabled ? '' : ' readonly'}>${enabled ? searchButton : ''}</div>`,
      state.currentSearch ? skeletonMarkup('正在搜尋地點') : '',
      ...results,
      `<p id="${id}-status" class="app-setting-note" data-origin-status role="status">${escapeHtml(describeStatus())}</p>`,
      enabled ? '' : '<p class="app-setting-note">地點搜尋暫時無法使用，可定位或選擇車站。</p>',
      '</section>',
    ].join('');
  }

  return {
    get enabled() {
      return isPlaceSearchAvailable();
    },
    get value() {
      return getValidOrigin();
    },
    /** Whether there is an origin, even if it is a position that was measured too long ago. */
    get hasOrigin() {
      return state.origin !== null;
    },
    /** Whether the origin is a position that was measured too long ago. */
    get isPositionExpired() {
      return state.origin !== null && getValidOrigin() === null;
    },
    get query() {
      return state.query;
    },
    get status() {
      return describeStatus();
    },
    markup,
    search,
    input: (text: string) => setOrigin(null, text.slice(0, QUERY_LENGTH.max)),
    choose(index: number): void {
      const place = state.results[index];
      if (place) setOrigin({ ...place }, place.name);
    },
    /** Uses the station as origin. Returns false if its name or position is unknown. */
    selectStation(station: TransitStation): boolean {
      const [place] = sanitizePlaces({ places: [{ ...station, id: `station:${station.id}` }] });
      if (!place) return false;
      setOrigin({ ...place, stationId: station.id }, place.name);
      return true;
    },
    /**
     * Clears the picker before the user's position is requested. If the user has entered an origin, this keeps it and
     * returns false, unless they have pressed the location button (`explicit`).
     */
    beginLocation({ explicit: isRequestedByUser = false } = {}): boolean {
      const hasEnteredOrigin = state.query.trim() !== '' || state.origin?.kind === 'place';
      if (hasEnteredOrigin && !isRequestedByUser) return false;
      state = { ...EMPTY, locating: true };
      removeOldRoutes();
      redraw();
      return true;
    },
    locationFailed(message: string): void {
      const origin = state.origin?.kind === 'gps' ? null : state.origin;
      const isSignalWeak = message.startsWith('定位訊號不足');
      const shownMessage = isSignalWeak ? '定位訊號較弱，請重試或搜尋地點' : message;
      state = { ...state, origin, locating: false, message: shownMessage };
    },
    /**
     * Uses the position as origin. Returns false if the position is too old, too inaccurate or not in Taiwan, or if the
     * user has entered another origin.
     */
    fix(position: PositionFix): boolean {
      const hasEnteredOrigin = state.query !== '' && state.origin?.kind !== 'gps';
      if (hasEnteredOrigin) return false;
      const origin = gpsOrigin(position);
      if (!origin) return false;
      state = { ...state, origin, locating: false, message: '' };
      return true;
    },
    /**
     * The origin that the user has entered, which `reset` can restore. The user's position is not included, because it
     * would soon be outdated.
     */
    get chosen(): ChosenOrigin {
      const { origin, query } = state;
      return origin?.kind === 'gps' ? {} : { origin, query };
    },
    reset(chosen: ChosenOrigin = {}): void {
      state = { ...EMPTY, ...chosen };
    },
    pause(): void {
      let { message } = state;
      // The old message asks the user to choose one of the search results, which are removed below.
      if (state.results.length > 0) message = '';
      if (state.locating) message = '定位已暫停，請返回後更新位置。';
      state = { ...state, currentSearch: null, results: [], locating: false, message };
    },
  };
}
