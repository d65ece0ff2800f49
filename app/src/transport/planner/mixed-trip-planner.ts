import { asRecord, isFiniteNumber } from '../../core/readers';
import { escapeHtml } from '../../core/text';
import { journeyAlternativesMarkup, journeyMapSections } from '../../journeys/routes/journey-cards';
import { buildJourneyRequest, journeyErrorMessage } from '../../journeys/routes/journey-client';
import type { JourneyPreview } from '../../journeys/routes/journey-responses';
import { parseTransitTime } from '../../journeys/transit/clock';
import { pageNow } from '../../runtime/requests/page-clock';
import { createPlanButton } from './markup';
import type { MixedTripPlanner, MixedTripPlannerHost } from './planner-types';
import { canPlanMixedTrip, messageOf } from './trip';

/** Limits how often an expired trip is planned again automatically. */
const AUTOMATIC_PLANNING = { maxAttempts: 2, minIntervalS: 60 };
const EXPIRED_TEXT = '路線已過期，請重新規劃。';

const isExpired = ({ expires_at }: JourneyPreview): boolean => !(parseTransitTime(expires_at) > pageNow());

const describeError = (error: unknown): string => messageOf(error, journeyErrorMessage(0));

const switchButton = (action: string, label: string): string =>
  `<button type="button" class="button" data-rail-action="${action}">${label}</button>`;

/** Counts the automatic attempts since the user last planned. `nextAt` is the earliest time for the next one. */
const createAttempts = () => ({ count: 0, nextAt: 0, hasSucceeded: false });

/**
 * Plans trips to the terminal by several means of public transport. The user must agree before the start is sent to the
 * server. The server's response is called a preview. It has several alternatives, of which one is selected.
 */
export function createMixedTripPlanner(host: MixedTripPlannerHost): MixedTripPlanner {
  const { options, journeyProvider, state, originPicker, locator, departureBoard, render } = host;
  const { canResumeMixed = () => false } = options;
  let preview: JourneyPreview | null = null;
  let selectedIndex = 0;
  let isRailChosen = false;
  let hasUserApproved = false;
  let attempts = createAttempts();

  function isAvailable(): boolean {
    const context = host.getContext();
    return context !== undefined && canPlanMixedTrip(context, options.getJourneyCapabilities?.());
  }

  const isInUse = () => isAvailable() && !isRailChosen;
  /** Returns for how many seconds the server accepts no further request. */
  const getCooldownS = () => (isInUse() ? journeyProvider.remaining : 0);
  const isBusy = () => state.isPlanning || journeyProvider.inFlight;

  function showValidation(message: string): void {
    state.validation = { message };
    render();
  }

  // ── Planning ──

  /** Removes the previous routes. The returned signal is aborted when this planning is cancelled. */
  function beginPlanning(): AbortSignal {
    const signal = host.beginPlanning();
    preview = null;
    state.plan = null;
    // The location watch continues, so that the position is still recent when the user has agreed.
    departureBoard.stop();
    render();
    return signal;
  }

  /** Sends the trip to the server. Rejects if the planning is cancelled. */
  async function requestPreview(signal: AbortSignal): Promise<JourneyPreview> {
    if (originPicker.isPositionExpired) await locator.renewOrigin(signal);
    signal.throwIfAborted(); // the locator may already work for another trip
    locator.stop();
    const origin = originPicker.value;
    if (!origin) throw new Error('目前位置已過期，請更新位置後重新規劃。');
    const { airport, journeyDestination } = host.getContext()!;
    const request = buildJourneyRequest({ origin, destination: journeyDestination!, airport });
    const newPreview = await journeyProvider.preview(request, { signal });
    signal.throwIfAborted();
    return newPreview;
  }

  /** Like `requestPreview`, but asks the user first. Returns null if the user does not agree. */
  async function requestPreviewWithConsent(signal: AbortSignal): Promise<JourneyPreview | null> {
    const answer = await options.confirmJourney?.();
    signal.throwIfAborted();
    if (answer?.approved !== true || !host.isVisible()) return null;
    hasUserApproved = true;
    return requestPreview(signal);
  }

  function acceptPreview(newPreview: JourneyPreview): void {
    preview = newPreview;
    selectedIndex = 0;
    if (newPreview.alternatives.length === 0)
      state.validation = { message: '目前沒有符合出發時間的混合交通方案，請修改出發地後重試。' };
  }

  /** Called when the user presses the plan button. */
  async function plan(): Promise<void> {
    if (!originPicker.value) {
      showValidation('請使用目前位置，或搜尋並選定出發地。');
      host.showMessage();
      return;
    }
    if (isBusy() || getCooldownS() > 0) return render();
    attempts = createAttempts();
    const signal = beginPlanning();
    try {
      const newPreview = await requestPreviewWithConsent(signal);
      if (newPreview) acceptPreview(newPreview);
    } catch (error) {
      if (signal.aborted) return;
      state.validation = { message: describeError(error) };
    }
    state.isPlanning = false;
    render();
    if (preview?.alternatives.length) options.onPlan?.(preview, false);
    else host.showMessage();
  }

  // ── Expired trips ──

  function canPlanAutomatically(): boolean {
    const hasAttemptsLeft = !attempts.hasSucceeded && attempts.count < AUTOMATIC_PLANNING.maxAttempts;
    if (!hasAttemptsLeft || pageNow() < attempts.nextAt) return false;
    if (isBusy() || getCooldownS() > 0) return false;
    return hasUserApproved && originPicker.hasOrigin && host.getView() === 'routes';
  }

  /** Plans an expired trip again. If that fails, shows the expired trip again. */
  async function replaceExpiredPreview(expiredPreview: JourneyPreview, expiredIndex: number): Promise<void> {
    attempts.count += 1;
    attempts.nextAt = pageNow() + AUTOMATIC_PLANNING.minIntervalS * 1000;
    const signal = beginPlanning();
    try {
      const newPreview = await requestPreview(signal);
      acceptPreview(newPreview);
      attempts.hasSucceeded = !isExpired(newPreview);
    } catch (error) {
      if (signal.aborted) return;
      state.validation = { message: describeError(error) };
      preview = expiredPreview;
      selectedIndex = expiredIndex;
      const { retryAfter } = asRecord(error);
      const serverIntervalS = isFiniteNumber(retryAfter) ? retryAfter : 0;
      attempts.nextAt = pageNow() + Math.max(AUTOMATIC_PLANNING.minIntervalS, serverIntervalS) * 1000;
    }
    state.isPlanning = false;
    render();
    // The page may have left its list of routes while there were none, so it is asked to show them again.
    if (preview?.alternatives.length) options.onPlan?.(preview, true);
  }

  function handleExpiry(): void {
    if (!preview || !isExpired(preview)) return;
    const isGuidanceRunning = canResumeMixed(preview, selectedIndex);
    if (isGuidanceRunning) return;
    if (canPlanAutomatically()) void replaceExpiredPreview(preview, selectedIndex);
    else if (state.validation?.message !== EXPIRED_TEXT) showValidation(EXPIRED_TEXT);
  }

  // ── Alternatives ──

  function selectAlternative(index: number): void {
    if (!preview?.alternatives[index]) return;
    selectedIndex = index;
    options.onSelect?.();
    render();
  }

  function startGuidance(index: number): void {
    if (!preview?.alternatives[index]) return;
    selectedIndex = index;
    const isGuidanceRunning = canResumeMixed(preview, index);
    if (isExpired(preview) && !isGuidanceRunning) {
      showValidation(EXPIRED_TEXT);
      return;
    }
    locator.stop();
    departureBoard.stop();
    options.onStartMixed?.({ data: preview, index });
  }

  return {
    get isInUse() {
      return isInUse();
    },
    get hasPreview() {
      return preview !== null;
    },
    get planButton() {
      const cooldownS = getCooldownS();
      if (cooldownS > 0) return { label: `${cooldownS} 秒後重新規劃`, disabled: true, waiting: true };
      return createPlanButton(isBusy());
    },
    switchMarkup() {
      if (!isAvailable()) return '';
      return isRailChosen
        ? switchButton('use-public', '查詢混合大眾運輸')
        : switchButton('use-rail', '改用捷運站到站規劃');
    },
    resultsMarkup() {
      if (!preview) return '';
      const { validation } = state;
      const alert = validation ? `<p data-rail-validation role="alert">${escapeHtml(validation.message)}</p>` : '';
      const continuing = canResumeMixed(preview, selectedIndex);
      return alert + journeyAlternativesMarkup(preview, selectedIndex, { continuing });
    },
    mapView: () => preview && journeyMapSections(preview, selectedIndex),
    plan,
    selectAlternative,
    startGuidance,
    handleExpiry,
    dropPreview(): void {
      preview = null;
    },
    get isRailChosen() {
      return isRailChosen;
    },
    chooseRail(isChosen): void {
      isRailChosen = isChosen;
      host.discardPlan();
      render();
      departureBoard.reload();
    },
    reset(wasRailChosen = false): void {
      preview = null;
      isRailChosen = wasRailChosen;
      hasUserApproved = false;
      attempts = createAttempts();
    },
    async replanJourney({ signal, hasConsent = false, ...wish }) {
      const context = host.getContext();
      const isSameTrip = wish.airport === context?.airport && wish.destination.id === context.journeyDestination?.id;
      const hasApprovedTrip = hasConsent || (hasUserApproved && isSameTrip);
      if (!hasApprovedTrip) throw new Error('請先確認本趟交通規劃。');
      return journeyProvider.preview(buildJourneyRequest(wish), { signal });
    },
    adoptJourney(newPreview, index): void {
      preview = newPreview;
      selectedIndex = index;
      state.plan = null;
      state.validation = null;
      render();
    },
  };
}
