import { escapeHtml } from '../../core/text';
import type { TransitCatalog } from '../../journeys/transit/responses';
import { stationOptionsMarkup } from '../../journeys/transit/station-options';
import { morphHTML } from '../../runtime/page/morph-html';
import { setText } from '../../runtime/page/page-utilities';
import { elementFromMarkup, fillSelect, setHidden } from '../page/elements';
import { locateButtonMarkup, skeletonMarkup } from './markup';
import type { OriginPicker } from './origin-picker';
import type { PlanButton, PlannerState, RailPlannerContext, StationField, ValidatedField } from './planner-types';
import { airportStationIdOf, canPlanFromBoardingStation, findStation, isTripToAirport } from './trip';

export type StationCardOptions = {
  showsOriginPicker: boolean;
  /** Whether the planner is switched to mixed trips. For these, the user chooses no stations. */
  isMixedTrip: boolean;
  /** Markup of the button that switches between mixed trips and rail trips. */
  switchMarkup: string;
};

/**
 * Replaces the parent's children. Children that are already in the right place are not moved, because they would lose
 * the focus.
 */
export function setChildren(parent: Element, wanted: readonly (Element | false | null | undefined)[]): void {
  const children = wanted.filter((child) => child instanceof Element);
  for (const child of [...parent.children]) if (!children.includes(child)) child.remove();
  for (const [index, child] of children.entries())
    if (parent.children[index] !== child) parent.insertBefore(child, parent.children[index] ?? null);
}

const createStationField = (label: string) =>
  elementFromMarkup(
    `<label class="app-transport-field"><span>${label}</span><select aria-label="${label}" data-station-search data-station-curated></select></label>`,
  );

export type StationCard = ReturnType<typeof createStationCard>;

/**
 * Creates the card with the origin, the stations and the plan button. The controls are created only once, because the
 * card is redrawn while the user types.
 */
export function createStationCard(state: PlannerState, originPicker: OriginPicker, terminal?: HTMLSelectElement) {
  const element = elementFromMarkup('<section class="app-transport-card app-rail-station-card"></section>');
  const heading = elementFromMarkup('<div class="app-transport-origin-heading"></div>');
  const loadingSkeleton = elementFromMarkup(skeletonMarkup('正在讀取捷運資料'));
  const originHost = elementFromMarkup('<div></div>');
  const fields = elementFromMarkup('<div class="app-rail-fields"></div>');
  const boardingText = elementFromMarkup('<div class="app-rail-anchor"></div>');
  const boardingDetails = elementFromMarkup<HTMLDetailsElement>(
    '<details data-rail-origin-edit><summary></summary></details>',
  );
  const boardingSummary = boardingDetails.firstElementChild!;
  const stationFields = { boarding: createStationField('上車站'), destination: createStationField('目的站') };
  const selects = {
    boarding: stationFields.boarding.querySelector('select')!,
    destination: stationFields.destination.querySelector('select')!,
  };
  const selectsByField: Record<ValidatedField, HTMLSelectElement | undefined> = { ...selects, terminal };
  const airportField = elementFromMarkup<HTMLInputElement>('<input type="hidden" data-rail-airport>');
  const statusLine = elementFromMarkup('<p class="app-setting-note" role="status"></p>');
  const actions = elementFromMarkup(
    '<div class="app-transport-actions"><button type="button" class="primary" data-rail-action="plan"></button></div>',
  );
  const planButton = actions.querySelector('button')!;
  const switches = elementFromMarkup('<div class="app-transport-actions"></div>');
  const unsuitableStationNote = elementFromMarkup(
    '<p class="app-setting-note">目前車站可查看下一班車，從此站規劃路線尚待服務更新。</p>',
  );
  const validationLine = elementFromMarkup('<p data-rail-validation role="alert"></p>');
  const messageLine = elementFromMarkup('<p class="app-setting-note" data-rail-message role="status"></p>');
  const reload = elementFromMarkup(
    '<div class="app-transport-actions"><button type="button" class="button" data-rail-action="reload">重新讀取捷運資料</button></div>',
  );
  selects.destination.toggleAttribute('data-rail-station', true);

  function drawOrigin(): void {
    morphHTML(originHost, originPicker.markup({ locating: state.isWatchingPosition }));
    const field = originHost.querySelector('input')!;
    if (field.value !== field.defaultValue) field.value = field.defaultValue;
  }

  function drawSelect(field: StationField, catalog: TransitCatalog, emptyLabel: string): void {
    const { boarding, nearby } = state;
    const stations = field === 'boarding' ? catalog.stations : catalog.stations.filter(({ id }) => id !== boarding);
    const isOffered = stations.some(({ id }) => id === state[field]);
    const selected = isOffered ? state[field] : '';
    const options = stationOptionsMarkup({ ...catalog, stations, nearbyStationIds: nearby }, boarding, selected);
    fillSelect(selects[field], `<option value="">${emptyLabel}</option>${options}`, selected);
  }

  function markInvalidField(): void {
    for (const [field, select] of Object.entries(selectsByField)) {
      const isInvalid = state.validation?.field === field;
      if (isInvalid) select?.setAttribute('aria-invalid', 'true');
      else select?.removeAttribute('aria-invalid');
    }
  }

  const getBoardingStationName = () => findStation(state, state.boarding)?.name;

  /** Returns the boarding station as text, with a button that shows the select instead. */
  function drawBoardingText(): Element {
    const stationName = getBoardingStationName() ?? '請先選擇航廈或車站';
    morphHTML(
      boardingText,
      `<small>上車站</small><strong>${escapeHtml(stationName)}</strong><button type="button" class="app-location-text" data-rail-action="change-anchor">變更</button>`,
    );
    return boardingText;
  }

  function drawBoardingSelect(context: RailPlannerContext, catalog: TransitCatalog): Element {
    // `data-rail-station` marks the select for the station that is not at the airport: the boarding station of trips to
    // the airport, the destination of trips from the airport.
    const isBoardingAtAirport = !isTripToAirport(context);
    selects.boarding.toggleAttribute('data-rail-station', !isBoardingAtAirport);
    selects.boarding.toggleAttribute('data-rail-boarding', isBoardingAtAirport);
    drawSelect('boarding', catalog, '請選擇上車站');
    return stationFields.boarding;
  }

  /** Returns the boarding station's select, which opens when the user clicks on the station's name. */
  function drawCollapsibleBoardingSelect(context: RailPlannerContext, catalog: TransitCatalog): Element {
    const stationName = getBoardingStationName();
    const label = state.isBoardingStationFixed ? '上車站' : '建議上車站';
    setText(boardingSummary, stationName ? `${label}：${stationName} · 變更` : '選擇上車站');
    setChildren(boardingDetails, [boardingSummary, drawBoardingSelect(context, catalog)]);
    return boardingDetails;
  }

  function drawBoardingStation(context: RailPlannerContext, catalog: TransitCatalog): Element {
    if (isTripToAirport(context)) return drawCollapsibleBoardingSelect(context, catalog);
    const isShownAsText = context.simplifyStations && !state.isBoardingFieldOpen;
    return isShownAsText ? drawBoardingText() : drawBoardingSelect(context, catalog);
  }

  /**
   * Returns the fields for both stations. Trips to the airport always end at its station, so the field for that one is
   * hidden.
   */
  function drawStations(context: RailPlannerContext, catalog: TransitCatalog): Element[] {
    const boardingStation = drawBoardingStation(context, catalog);
    if (isTripToAirport(context)) {
      airportField.value = airportStationIdOf(context, state);
      return [boardingStation, airportField];
    }
    drawSelect('destination', catalog, '未選擇，查看各方向列車');
    return [boardingStation, stationFields.destination];
  }

  function draw(
    context: RailPlannerContext,
    { showsOriginPicker, isMixedTrip, switchMarkup }: StationCardOptions,
  ): void {
    const { catalog, validation, locationStatus } = state;
    const isLoading = state.isPlanning || state.loadingCatalog;
    const canPlan = catalog !== null || isMixedTrip;
    const hasUnsuitableBoardingStation = state.boarding !== '' && !canPlanFromBoardingStation(context, state);

    if (showsOriginPicker) drawOrigin();
    else morphHTML(heading, `<h3>規劃搭車路線</h3>${locateButtonMarkup(state.isWatchingPosition)}`);
    const statusText = locationStatus || '尚未使用目前位置，可定位帶入或手動選擇上車站。';
    setText(statusLine, showsOriginPicker ? '' : statusText); // the origin picker has a status of its own
    morphHTML(switches, catalog && isTripToAirport(context) ? switchMarkup : '');
    setText(validationLine, validation?.message ?? '');
    setHidden(validationLine, !validation);
    markInvalidField();
    setText(messageLine, state.catalogError || state.planMessage);

    const stations = catalog && !isMixedTrip ? drawStations(context, catalog) : [];
    setChildren(fields, [
      ...stations,
      statusLine,
      actions,
      switches,
      hasUnsuitableBoardingStation && unsuitableStationNote,
    ]);
    setChildren(element, [
      !showsOriginPicker && heading,
      isLoading && loadingSkeleton,
      showsOriginPicker && originHost,
      canPlan && fields,
      validationLine,
      messageLine,
      !canPlan && !isLoading && reload,
    ]);
  }

  return {
    element,
    selects,
    draw,
    /**
     * Removes the error message and the mark on the invalid field. Also works while the planner is hidden, because the
     * select for the terminal is outside the planner and stays visible.
     */
    clearValidationMessage(): void {
      state.validation = null;
      markInvalidField();
    },
    /** Updates the plan button, also if it has been moved from the card to the page's footer. */
    drawPlanButton({ label, disabled, isCoolingDown }: PlanButton): void {
      setText(planButton, label);
      if (planButton.disabled !== disabled) planButton.disabled = disabled;
      if (planButton.dataset.journeyWaiting !== String(isCoolingDown))
        planButton.dataset.journeyWaiting = String(isCoolingDown);
    },
    drawOriginStatus: () => setText(originHost.querySelector('[data-origin-status]'), originPicker.status),
    /** Scrolls to the origin and to the search results below it. */
    showOrigin: () => originHost.scrollIntoView?.({ block: 'nearest' }),
    /** Scrolls to the message, which may be out of sight when the user presses the plan button. */
    scrollToMessage: () =>
      [validationLine, messageLine].find((line) => line.textContent)?.scrollIntoView?.({ block: 'nearest' }),
    /** Focuses the field that the error message refers to. */
    focus(field: ValidatedField): void {
      if (field === 'boarding') boardingDetails.open = true;
      const select = selectsByField[field];
      // Wait a moment, because a new select gets its menu button later.
      queueMicrotask(() => {
        const menuButton = select?.closest('label')?.querySelector<HTMLElement>('.app-select-trigger');
        (menuButton ?? select)?.focus();
      });
      validationLine.scrollIntoView?.({ block: 'nearest' });
    },
  };
}
