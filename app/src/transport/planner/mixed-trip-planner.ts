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

/** An unreadable time (NaN) counts as expired. */
const isExpired = ({ expires_at }: JourneyPreview): boolean => !(parseTransitTime(expires_at) > pageNow());

const NO_HTTP_STATUS = 0;
const describeError = (error: unknown): string => messageOf(error, journeyErrorMessage(NO_HTTP_STATUS));

/**
 * Returns how many seconds the app must wait before its next request, according to the server. 0 if the error does not
 * say so.
 */
function retryDelaySecondsOf(error: unknown): number {
  const { retryAfter } = asRecord(error);
  return isFiniteNumber(retryAfter) ? retryAfter : 0;
}

const switchButton = (action: string, label: string): string =>
  `<button type="button" class="button" data-rail-action="${action}">${label}</button>`;

/**
 * Returns a new record of how often an expired trip was planned again automatically. It is replaced each time the user
 * plans a trip. `nextAt` is the earliest time for the next attempt, `hasSucceeded` whether one has found a valid trip.
 */
const noAttemptsYet = () => ({ count: 0, nextAt: 0, hasSucceeded: false });

/**
 * Plans trips to the terminal by several means of public transport. The user must agree before the place where the trip
 * starts is sent to the server. The server responds with a journey that has several alternatives, of which one is
 * selected.
 */
export function createMixedTripPlanner(host: MixedTripPlannerHost): MixedTripPlanner {
  const { options, journeyProvider, state, originPicker, locator, departureBoard, render } = host;
  const { canResumeMixed = () => false } = options;
  let journey: JourneyPreview | null = null;
  let selectedIndex = 0;
  let isRailChosen = false;
  let hasUserApproved = false;
  let automaticPlanAttempts = noAttemptsYet();

  /** Whether the server can plan the current trip with several means of transport. */
  function isMixedTripPossible(): boolean {
    const context = host.getContext();
    return context !== undefined && canPlanMixedTrip(context, options.getJourneyCapabilities?.());
  }

  const isMixedPlanningOn = () => isMixedTripPossible() && !isRailChosen;

  /** Returns for how many seconds the user must wait until the server accepts the next request. */
  function getCooldownS(): number {
    const { remaining: cooldownS } = journeyProvider;
    return isMixedPlanningOn() ? cooldownS : 0;
  }

  const isBusy = () => state.isPlanning || journeyProvider.inFlight;

  function showValidation(message: string): void {
    state.validation = { message };
    render();
  }

  // ── Planning ──

  /** Begins a new planning. The returned signal is aborted when this planning is cancelled. */
  function removeRoutesAndBeginPlanning(): AbortSignal {
    const signal = host.beginPlanning();
    journey = null;
    state.plan = null;
    // Only the departure board is stopped. The location watch continues, so that the position is still recent when the
    // user has agreed to send it to the server.
    departureBoard.stop();
    render();
    return signal;
  }

  /** Asks the server for trips from the chosen origin. Rejects if the planning is cancelled. */
  async function requestJourney(signal: AbortSignal): Promise<JourneyPreview> {
    if (originPicker.isPositionExpired) await locator.renewOrigin(signal);
    // If this planning was cancelled, leave now: a newer planning may already use the locator, which is stopped below.
    signal.throwIfAborted();
    locator.stop();
    const origin = originPicker.value;
    if (!origin) throw new Error('目前位置已過期，請更新位置後重新規劃。');
    const { airport, journeyDestination } = host.getContext()!;
    const request = buildJourneyRequest({ origin, destination: journeyDestination!, airport });
    const newJourney = await journeyProvider.preview(request, { signal });
    signal.throwIfAborted();
    return newJourney;
  }

  /**
   * Like `requestJourney`, but first asks the user whether the start of the trip may be sent to the server. Returns
   * null if they refuse, or if they have left the page.
   */
  async function requestJourneyWithConsent(signal: AbortSignal): Promise<JourneyPreview | null> {
    const answer = await options.confirmJourney?.();
    signal.throwIfAborted();
    if (answer?.approved !== true || !host.isVisible()) return null;
    hasUserApproved = true;
    return requestJourney(signal);
  }

  function acceptJourney(newJourney: JourneyPreview): void {
    journey = newJourney;
    selectedIndex = 0;
    if (newJourney.alternatives.length === 0)
      state.validation = { message: '目前沒有符合出發時間的混合交通方案，請修改出發地後重試。' };
  }

  /** Called when the user presses the plan button. */
  async function plan(): Promise<void> {
    if (!originPicker.value) {
      showValidation('請使用目前位置，或搜尋並選定出發地。');
      host.scrollToMessage();
      return;
    }
    if (isBusy() || getCooldownS() > 0) {
      render();
      return;
    }
    automaticPlanAttempts = noAttemptsYet();
    const signal = removeRoutesAndBeginPlanning();
    try {
      const newJourney = await requestJourneyWithConsent(signal);
      if (newJourney) acceptJourney(newJourney);
    } catch (error) {
      if (signal.aborted) return;
      state.validation = { message: describeError(error) };
    }
    state.isPlanning = false;
    render();
    if (journey?.alternatives.length) options.onPlan?.(journey);
    else host.scrollToMessage();
  }

  // ── Expired trips ──

  function canPlanAutomatically(): boolean {
    const { count, nextAt, hasSucceeded } = automaticPlanAttempts;
    const hasAttemptsLeft = !hasSucceeded && count < AUTOMATIC_PLANNING.maxAttempts;
    if (!hasAttemptsLeft || pageNow() < nextAt) return false;
    if (isBusy() || getCooldownS() > 0) return false;
    return hasUserApproved && originPicker.hasOrigin && host.getView() === 'routes';
  }

  function postponeNextAttempt(intervalS: number): void {
    automaticPlanAttempts.nextAt = pageNow() + Math.max(AUTOMATIC_PLANNING.minIntervalS, intervalS) * 1000;
  }

  /** Plans an expired trip again. If that fails, shows the expired trip again. */
  async function replaceExpiredJourney(expiredJourney: JourneyPreview, expiredIndex: number): Promise<void> {
    automaticPlanAttempts.count += 1;
    postponeNextAttempt(AUTOMATIC_PLANNING.minIntervalS);
    const signal = removeRoutesAndBeginPlanning();
    try {
      const newJourney = await requestJourney(signal);
      acceptJourney(newJourney);
      automaticPlanAttempts.hasSucceeded = !isExpired(newJourney);
    } catch (error) {
      if (signal.aborted) return;
      state.validation = { message: describeError(error) };
      journey = expiredJourney;
      selectedIndex = expiredIndex;
      postponeNextAttempt(retryDelaySecondsOf(error));
    }
    state.isPlanning = false;
    render();
    // While there were no routes, the page may have gone back to the input fields. `onPlan` makes it show the new
    // routes, or the expired ones if the planning has failed.
    const isAutomatic = true;
    if (journey?.alternatives.length) options.onPlan?.(journey, isAutomatic);
  }

  function replanIfExpired(): void {
    if (!journey || !isExpired(journey)) return;
    const canResumeGuidance = canResumeMixed(journey, selectedIndex);
    if (canResumeGuidance) return;
    if (canPlanAutomatically()) void replaceExpiredJourney(journey, selectedIndex);
    else if (state.validation?.message !== EXPIRED_TEXT) showValidation(EXPIRED_TEXT);
  }

  // ── Alternatives ──

  function selectAlternative(index: number): void {
    if (!journey?.alternatives[index]) return;
    selectedIndex = index;
    options.onSelect?.();
    render();
  }

  function startGuidance(index: number): void {
    if (!journey?.alternatives[index]) return;
    selectedIndex = index;
    const canResumeGuidance = canResumeMixed(journey, index);
    if (isExpired(journey) && !canResumeGuidance) {
      showValidation(EXPIRED_TEXT);
      return;
    }
    locator.stop();
    departureBoard.stop();
    options.onStartMixed?.({ data: journey, index });
  }

  return {
    get isInUse() {
      return isMixedPlanningOn();
    },
    get hasJourney() {
      return journey !== null;
    },
    get planButton() {
      const cooldownS = getCooldownS();
      if (cooldownS > 0) return { label: `${cooldownS} 秒後重新規劃`, disabled: true, isCoolingDown: true };
      return createPlanButton(isBusy());
    },
    switchMarkup() {
      if (!isMixedTripPossible()) return '';
      return isRailChosen
        ? switchButton('use-public', '查詢混合大眾運輸')
        : switchButton('use-rail', '改用捷運站到站規劃');
    },
    resultsMarkup() {
      if (!journey) return '';
      const { validation } = state;
      const alert = validation ? `<p data-rail-validation role="alert">${escapeHtml(validation.message)}</p>` : '';
      const continuing = canResumeMixed(journey, selectedIndex);
      return alert + journeyAlternativesMarkup(journey, selectedIndex, { continuing });
    },
    mapView: () => journey && journeyMapSections(journey, selectedIndex),
    plan,
    selectAlternative,
    startGuidance,
    replanIfExpired,
    dropJourney(): void {
      journey = null;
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
      journey = null;
      isRailChosen = wasRailChosen;
      hasUserApproved = false;
      automaticPlanAttempts = noAttemptsYet();
    },
    async replanJourney({ signal, hasConsent = false, ...wish }) {
      const context = host.getContext();
      const isSameTrip = wish.airport === context?.airport && wish.destination.id === context.journeyDestination?.id;
      const hasApprovedTrip = hasConsent || (hasUserApproved && isSameTrip);
      if (!hasApprovedTrip) throw new Error('請先確認本趟交通規劃。');
      return journeyProvider.preview(buildJourneyRequest(wish), { signal });
    },
    adoptJourney(newJourney, index): void {
      journey = newJourney;
      selectedIndex = index;
      state.plan = null;
      state.validation = null;
      render();
    },
  };
}
