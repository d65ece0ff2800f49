import { escapeHtml } from '../../core/text';
import type { TransitCatalog } from '../../journeys/transit/responses';
import { stationOptionsMarkup } from '../../journeys/transit/station-options';
import { morphHTML } from '../../runtime/page/morph-html';
import { setText } from '../../runtime/page/page-utilities';
import { elementFromMarkup, fillSelect, setHidden } from '../page/elements';
import { locateButtonMarkup, skeletonMarkup } from './markup';
import type { OriginPicker } from './origin-picker';
import type { PlanButton, PlannerState, RailPlannerContext, StationField, ValidatedField } from './planner-types';

export type StationCardView = {
  context: RailPlannerContext;
  airportStation: string;
  canPlanFromHere: boolean;
  showsOriginPicker: boolean;
  plansCombinedTransport: boolean;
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
export function createStationCard(state: PlannerState, origin: OriginPicker, terminal?: HTMLSelectElement) {
  const element = elementFromMarkup('<section class="app-transport-card app-rail-station-card"></section>');
  const heading = elementFromMarkup('<div class="app-transport-origin-heading"></div>');
  const loadingSkeleton = elementFromMarkup(skeletonMarkup('正在讀取捷運資料'));
  const originHost = elementFromMarkup('<div></div>');
  const fields = elementFromMarkup('<div class="app-rail-fields"></div>');
  const readOnlyStation = elementFromMarkup('<div class="app-rail-anchor"></div>');
  const boardingDetails = elementFromMarkup<HTMLDetailsElement>(
    '<details data-rail-origin-edit><summary></summary></details>',
  );
  const summary = boardingDetails.firstElementChild!;
  const stationFields = { boarding: createStationField('上車站'), destination: createStationField('目的站') };
  const selects = {
    boarding: stationFields.boarding.querySelector('select')!,
    destination: stationFields.destination.querySelector('select')!,
  };
  const selectsByField: Record<ValidatedField, HTMLSelectElement | undefined> = { ...selects, terminal };
  const airportField = elementFromMarkup<HTMLInputElement>('<input type="hidden" data-rail-airport>');
  const status = elementFromMarkup('<p class="app-setting-note" role="status"></p>');
  const actions = elementFromMarkup(
    '<div class="app-transport-actions"><button type="button" class="primary" data-rail-action="plan"></button></div>',
  );
  const planButton = actions.querySelector('button')!;
  const switches = elementFromMarkup('<div class="app-transport-actions"></div>');
  const notPlannableNote = elementFromMarkup(
    '<p class="app-setting-note">目前車站可查看下一班車，從此站規劃路線尚待服務更新。</p>',
  );
  const validation = elementFromMarkup('<p data-rail-validation role="alert"></p>');
  const message = elementFromMarkup('<p class="app-setting-note" data-rail-message role="status"></p>');
  const reload = elementFromMarkup(
    '<div class="app-transport-actions"><button type="button" class="button" data-rail-action="reload">重新讀取捷運資料</button></div>',
  );
  selects.destination.toggleAttribute('data-rail-station', true);

  function drawOrigin(): void {
    morphHTML(originHost, origin.markup({ locating: state.locating }));
    const field = originHost.querySelector('input')!;
    if (field.value !== field.defaultValue) field.value = field.defaultValue;
  }

  function drawSelect(field: StationField, catalog: TransitCatalog, emptyLabel: string): void {
    const { boarding, nearby } = state;
    const stations = field === 'boarding' ? catalog.stations : catalog.stations.filter(({ id }) => id !== boarding);
    const options = stationOptionsMarkup({ ...catalog, stations, nearbyStationIds: nearby }, boarding, state[field]);
    const isSelectedStationOffered = stations.some(({ id }) => id === state[field]);
    fillSelect(
      selects[field],
      `<option value="">${emptyLabel}</option>${options}`,
      isSelectedStationOffered ? state[field] : '',
    );
  }

  function markInvalidField(): void {
    for (const [field, select] of Object.entries(selectsByField))
      if (state.validation?.field === field) select?.setAttribute('aria-invalid', 'true');
      else select?.removeAttribute('aria-invalid');
  }

  function drawReadOnlyStation(name: string | undefined): Element {
    morphHTML(
      readOnlyStation,
      `<small>上車站</small><strong>${escapeHtml(name ?? '請先選擇航廈或車站')}</strong><button type="button" class="app-location-text" data-rail-action="change-anchor">變更</button>`,
    );
    return readOnlyStation;
  }

  /** Shows the suggested station as text. A click on it opens the select. */
  function drawSuggestedStation(name: string | undefined): Element {
    const label = state.isBoardingStationFixed ? '上車站' : '建議上車站';
    setText(summary, name ? `${label}：${name} · 變更` : '選擇上車站');
    setChildren(boardingDetails, [summary, stationFields.boarding]);
    return boardingDetails;
  }

  function drawBoardingField({ mode, simplifyStations }: RailPlannerContext, catalog: TransitCatalog): Element {
    const name = catalog.stations.find(({ id }) => id === state.boarding)?.name;
    const isLeavingAirport = mode === 'from';
    if (isLeavingAirport && simplifyStations && !state.isBoardingFieldOpen) return drawReadOnlyStation(name);
    selects.boarding.toggleAttribute('data-rail-boarding', isLeavingAirport);
    selects.boarding.toggleAttribute('data-rail-station', mode === 'to');
    drawSelect('boarding', catalog, '請選擇上車站');
    return isLeavingAirport ? stationFields.boarding : drawSuggestedStation(name);
  }

  function draw({
    context,
    airportStation,
    canPlanFromHere,
    showsOriginPicker,
    plansCombinedTransport,
    switchMarkup,
  }: StationCardView): void {
    const { catalog, busy, loadingCatalog } = state;
    const hasStations = catalog !== null && !plansCombinedTransport;
    const isLeaving = context.mode === 'from';
    if (showsOriginPicker) drawOrigin();
    else morphHTML(heading, `<h3>規劃搭車路線</h3>${locateButtonMarkup(state.locating)}`);
    if (catalog && isLeaving) drawSelect('destination', catalog, '未選擇，查看各方向列車');
    airportField.value = airportStation;
    setText(status, showsOriginPicker ? '' : state.locationStatus || '尚未使用目前位置，可定位帶入或手動選擇上車站。');
    morphHTML(switches, catalog && !isLeaving ? switchMarkup : '');
    setText(validation, state.validation?.message ?? '');
    setHidden(validation, !state.validation);
    markInvalidField();
    setText(message, state.message);

    setChildren(fields, [
      hasStations && drawBoardingField(context, catalog),
      hasStations && (isLeaving ? stationFields.destination : airportField),
      status,
      actions,
      switches,
      state.boarding !== '' && !canPlanFromHere && notPlannableNote,
    ]);
    setChildren(element, [
      !showsOriginPicker && heading,
      (busy || loadingCatalog) && loadingSkeleton,
      showsOriginPicker && originHost,
      (catalog !== null || plansCombinedTransport) && fields,
      validation,
      message,
      !catalog && !busy && !loadingCatalog && !plansCombinedTransport && reload,
    ]);
  }

  return {
    element,
    selects,
    draw,
    /**
     * Removes the error message and the mark on the invalid field. The terminal's field stays visible without the
     * planner, so its mark must be removed even then.
     */
    forgetValidation(): void {
      state.validation = null;
      markInvalidField();
    },
    /** Updates the plan button in the card or in the footer. */
    drawPlanButton({ label, disabled, waiting }: PlanButton): void {
      setText(planButton, label);
      if (planButton.disabled !== disabled) planButton.disabled = disabled;
      if (planButton.dataset.journeyWaiting !== String(waiting)) planButton.dataset.journeyWaiting = String(waiting);
    },
    drawOriginStatus: () => setText(originHost.querySelector('[data-origin-status]'), origin.status),
    /** Scrolls to the origin and to the search results below it. */
    showOrigin: () => originHost.scrollIntoView?.({ block: 'nearest' }),
    /** Scrolls to the message, which may be out of sight when the user presses the plan button. */
    showMessage: () => [validation, message].find((line) => line.textContent)?.scrollIntoView?.({ block: 'nearest' }),
    /** Focuses the field that the error message refers to. */
    focus(field: ValidatedField): void {
      if (field === 'boarding') boardingDetails.open = true;
      const select = selectsByField[field];
      // Wait a moment, because a new select gets its menu button later.
      queueMicrotask(() =>
        (select?.closest('label')?.querySelector<HTMLElement>('.app-select-trigger') ?? select)?.focus(),
      );
      validation.scrollIntoView?.({ block: 'nearest' });
    },
  };
}
