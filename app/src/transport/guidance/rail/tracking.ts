import { haversineMeters } from '../../../flights/geo-helpers';
import type { NextStationEstimator } from '../../../journeys/guidance/next-station';
import { type GuidanceNotices, noticeTexts } from '../../../journeys/guidance/notices';
import {
  isReliableObservation,
  type ProgressDetector,
  type ProgressTarget,
} from '../../../journeys/guidance/progress-detector';
import { observeRidingEvidence } from '../../../journeys/guidance/riding-evidence';
import type { GuidancePhase, GuidanceState, LocationEvidenceStatus } from '../../../journeys/guidance/state';
import type { TransitLeg } from '../../../journeys/transit/responses';
import type {
  AppGeolocation,
  LocationSettings,
  PositionFailure,
  PositionFix,
} from '../../../runtime/location/device-location';
import { isPageVisible } from '../../../runtime/page/page-visibility';
import { pageNow } from '../../../runtime/requests/page-clock';
import { announceReliablePosition, WATCH_OPTIONS, withPageClockTime } from '../common';
import { AT_STOP_RADIUS_M } from '../planned-way';
import { createWhereaboutsEstimator, type DisplayedJourney, type Whereabouts } from '../whereabouts';
import { describeStationAccess, recordAccessPosition } from './access';
import { rememberProgressForGpsLoss } from './ride-progress';
import {
  boardingStop,
  currentLegOf,
  currentWalkOf,
  discardPositionsOnTrack,
  isTracking,
  legEndsOf,
  legKeyOf,
  plannedRides,
  type RailTrip,
  trackOf,
} from './trip';

/**
 * Tells the arrival detector whether the traveller walks, waits or rides in each phase. In phases with null, the
 * guidance does not watch the traveller's position at all.
 */
const DETECTOR_MODES: Readonly<Record<GuidancePhase, string | null>> = {
  approach: 'walk',
  waiting: 'wait',
  riding: 'metro',
  transfer: 'transfer',
  walking: null,
  complete: null,
};
/** The card is drawn again after the traveller has moved this far. */
const MIN_REDRAW_M = { onWayToStation: 10, onTrain: 50 };
const PERMISSION_DENIED = 1;

export type TrackingOptions = {
  settings: LocationSettings;
  geolocation: AppGeolocation;
  arrivalDetector: ProgressDetector;
  stationEstimator: NextStationEstimator;
  notices: GuidanceNotices;
  getTrip(): RailTrip | null;
  startWaitingAtStation(): void;
  /** Called when positions show that the traveller is on another part of the trip than the guidance displays. */
  onWhereaboutsChange(trip: RailTrip, newWhereabouts: Whereabouts): void;
  saveAndRedraw(): void;
  onTrackingStopped(): void;
};

export type Tracking = ReturnType<typeof createTracking>;

function canTrack({ state }: RailTrip): boolean {
  const isPositionNeeded = DETECTOR_MODES[state.phase] !== null;
  return isPositionNeeded && isPageVisible();
}

/**
 * Whether the traveller's progress can be detected by GPS. This needs the stations of the current walk, or the track of
 * the current ride.
 */
const canDetectProgress = (trip: RailTrip): boolean => currentWalkOf(trip) !== null || trackOf(trip) !== null;

const displayedJourneyOf = (trip: RailTrip): DisplayedJourney => ({
  planIdentity: trip, // the plan of a metro trip never changes
  createPlannedRides: () => plannedRides(trip),
  legIndex: trip.legIndex,
  isRiding: trip.state.phase === 'riding',
});

/**
 * Returns what the arrival detector observes: a walk, wait or ride, and the stops where it begins and ends. Null if
 * there is nothing to observe, or if a stop is unknown.
 */
function findSectionToObserve(trip: RailTrip): ProgressTarget | null {
  const { phase } = trip.state;
  const detectorMode = DETECTOR_MODES[phase];
  const ends = currentWalkOf(trip) ?? legEndsOf(trip);
  if (detectorMode === null || ends === null) return null;
  return { key: `${trip.legIndex}:${phase}`, mode: detectorMode, from: ends.from, to: ends.to };
}

/** Returns why the traveller can't be tracked with this position, or undefined if they can. */
function findTrackingObstacle(trip: RailTrip, fix: PositionFix): LocationEvidenceStatus | undefined {
  if (fix.coords.accuracyAuthorization === 'reduced') return 'approximate';
  return canDetectProgress(trip) ? undefined : 'route-unavailable';
}

// ── Saving positions ──

function discardAllPositions({ state }: RailTrip): void {
  state.accessPosition = null;
  discardPositionsOnTrack(state);
}

function updateStationAccess({ state }: RailTrip, leg: TransitLeg, fix: PositionFix): void {
  recordAccessPosition(state, fix, leg);
  const isDistanceKnown = describeStationAccess(state, leg).distance !== null;
  state.locationStatus = isDistanceKnown ? 'available' : 'weak';
}

/**
 * Clears the status "off-route" while the traveller waits at the station. The station's entrance may be away from the
 * track.
 */
function clearOffRouteStatusAtStation({ state }: RailTrip, leg: TransitLeg, fix: PositionFix): void {
  const isWaitingOffRoute = state.phase === 'waiting' && state.locationStatus === 'off-route';
  const station = boardingStop(leg);
  if (!isWaitingOffRoute || !station) return;
  const isAtStation = haversineMeters(station, fix.coords) <= AT_STOP_RADIUS_M;
  if (isAtStation) state.locationStatus = 'available';
}

// ── Redrawing the card ──

/** The part of the guidance card that depends on the traveller's position. Unknown distances are null. */
type CardContent = Pick<GuidanceState, 'locationStatus' | 'direction'> & {
  mayHaveBoarded: boolean;
  hasPassedExitStop: boolean;
  /** Null except on the way to the first train. */
  distanceToStationM: number | null;
  /** Null except on a train. */
  distanceAlongTrackM: number | null;
};

function cardContentOf(trip: RailTrip): CardContent {
  const { phase, locationStatus, direction, candidate: mayHaveBoarded, lastPosition } = trip.state;
  const isOnWayToStation = phase === 'approach';
  const isOnTrain = phase === 'riding';
  return {
    locationStatus,
    direction,
    mayHaveBoarded,
    hasPassedExitStop: trip.overshot,
    distanceToStationM: isOnWayToStation ? describeStationAccess(trip.state, currentLegOf(trip)).distance : null,
    distanceAlongTrackM: isOnTrain && lastPosition ? lastPosition.progress : null,
  };
}

function hasMoved(previousM: number | null, currentM: number | null, minMovementM: number): boolean {
  if (previousM === null || currentM === null) return previousM !== currentM;
  return Math.abs(currentM - previousM) >= minMovementM;
}

/** Whether the card must be drawn again. Small movements don't count, because they happen every second. */
const hasVisibleChange = (previous: CardContent, current: CardContent): boolean =>
  current.locationStatus !== previous.locationStatus ||
  current.direction !== previous.direction ||
  current.mayHaveBoarded !== previous.mayHaveBoarded ||
  current.hasPassedExitStop !== previous.hasPassedExitStop ||
  hasMoved(previous.distanceToStationM, current.distanceToStationM, MIN_REDRAW_M.onWayToStation) ||
  hasMoved(previous.distanceAlongTrackM, current.distanceAlongTrackM, MIN_REDRAW_M.onTrain);

/** Watches the traveller's position, if they allow it. Detects their progress on the trip and updates the guidance. */
export function createTracking({
  settings,
  geolocation,
  arrivalDetector,
  stationEstimator,
  notices,
  getTrip,
  startWaitingAtStation,
  onWhereaboutsChange,
  saveAndRedraw,
  onTrackingStopped,
}: TrackingOptions) {
  const whereaboutsEstimator = createWhereaboutsEstimator();
  const notifyIfSignalStaysWeak = notices.weak;
  /** The running location watch. Its `id` is unknown until `watchPosition()` has returned. */
  let watch: { id?: number } | undefined;
  /**
   * Identifies the latest question to the user whether tracking may start. Undefined if they have switched tracking off
   * after being asked, so that a late answer is ignored.
   */
  let consentQuestion: object | undefined;
  /** What the card showed when it was last redrawn because of a new position. */
  let lastContent: CardContent | undefined;

  function stopTracking(trip: RailTrip, status: LocationEvidenceStatus): void {
    if (watch?.id !== undefined) geolocation.clearWatch(watch.id);
    watch = undefined;
    arrivalDetector.interrupt();
    onTrackingStopped();
    discardAllPositions(trip);
    trip.isAskingForConsent = false;
    trip.state.automatic = false;
    trip.state.locationStatus = status;
  }

  /** Stops tracking until the user switches it on again. */
  function switchOffTracking(trip: RailTrip): void {
    consentQuestion = undefined; // a late answer must not start tracking again
    trip.consent = 'paused';
    trip.shouldResumeTracking = false;
    stopTracking(trip, 'off');
    saveAndRedraw();
  }

  function showStatus({ state }: RailTrip, status: LocationEvidenceStatus): void {
    state.locationStatus = status;
    saveAndRedraw();
  }

  // ── Positions ──

  /**
   * Updates whether the traveller has missed their stop, and warns them if they have. Returns whether they have just
   * arrived at the end of the current walk or ride.
   */
  function updateLegProgress(trip: RailTrip, fix: PositionFix): boolean {
    const section = findSectionToObserve(trip);
    if (!section) return false;
    const observation = arrivalDetector.observe(fix, section);
    if (isReliableObservation(observation)) {
      trip.lastReliableFixAt = fix.timestamp;
      announceReliablePosition();
    }
    const { action, overshot: hasPassedExitStop } = observation;
    trip.overshot = hasPassedExitStop;
    if (hasPassedExitStop)
      notices.emit('overshot', legKeyOf(trip), noticeTexts.overshot(currentLegOf(trip).alighting_name));
    return action === 'arrive';
  }

  function notifyWalkFinished(trip: RailTrip): void {
    const key = legKeyOf(trip);
    const stationName = currentLegOf(trip).boarding_name;
    if (trip.state.phase === 'approach') notices.emit('walk-station', key, noticeTexts.nearStation(stationName));
    else notices.emit('walk-transfer', key, noticeTexts.transferWalkFinished());
  }

  /** Returns the part of the trip to which the guidance must change. Null if no change is needed. */
  function detectWhereaboutsChange(trip: RailTrip, fix: PositionFix): Whereabouts | null {
    const whereabouts = whereaboutsEstimator.detectChange(displayedJourneyOf(trip), fix, pageNow());
    if (!whereabouts) return null;
    const hasGotOffAtWrongStop = trip.overshot && whereabouts.stage === 'gotOff';
    // In both cases, the plan no longer fits. The guidance stays on the planned ride, and the card shows a warning.
    if (hasGotOffAtWrongStop || whereabouts.stage === 'inUnplannedVehicle') return null;
    return whereabouts;
  }

  /** Saves a position that does not move the trip to another phase. */
  function savePosition(trip: RailTrip, fix: PositionFix): void {
    const leg = currentLegOf(trip);
    if (trip.state.phase === 'approach') {
      updateStationAccess(trip, leg, fix);
      return;
    }
    observeRidingEvidence(trip.state, fix, trackOf(trip)); // saves the position as `lastPosition` if it is on the track
    const wasPositionSaved = trip.state.lastPosition?.stamp === fix.timestamp;
    if (wasPositionSaved) rememberProgressForGpsLoss(trip, stationEstimator);
    clearOffRouteStatusAtStation(trip, leg, fix);
  }

  /** Redraws the card if the latest position changes what it shows. */
  function redrawCardIfChanged(trip: RailTrip, statusBeforeFix: LocationEvidenceStatus): void {
    const content = cardContentOf(trip);
    // The card may have been redrawn with another status since `lastContent` was stored, so the status before this
    // position is compared, too.
    const hasFixChangedStatus = content.locationStatus !== statusBeforeFix;
    const mustRedraw = !lastContent || hasFixChangedStatus || hasVisibleChange(lastContent, content);
    if (!mustRedraw) return;
    lastContent = content;
    saveAndRedraw();
  }

  function followTraveller(trip: RailTrip, fix: PositionFix): void {
    const { phase, locationStatus: statusBeforeFix } = trip.state;
    notifyIfSignalStaysWeak(statusBeforeFix === 'weak', legKeyOf(trip));
    if (phase === 'riding') stationEstimator.observePosition(currentLegOf(trip), fix);

    const hasArrived = updateLegProgress(trip, fix);
    const hasFinishedWalk = hasArrived && phase !== 'riding'; // the whereabouts estimator detects the end of a ride
    if (hasFinishedWalk) notifyWalkFinished(trip);

    const newWhereabouts = detectWhereaboutsChange(trip, fix);
    if (newWhereabouts) {
      onWhereaboutsChange(trip, newWhereabouts);
    } else if (hasFinishedWalk) {
      startWaitingAtStation();
    } else {
      savePosition(trip, fix);
      redrawCardIfChanged(trip, statusBeforeFix);
    }
  }

  function onFix(trip: RailTrip, fix: PositionFix): void {
    const obstacle = findTrackingObstacle(trip, fix);
    if (obstacle) {
      stopTracking(trip, obstacle);
      saveAndRedraw();
      return;
    }
    followTraveller(trip, fix);
  }

  /**
   * Marks the next train as boarded if the last positions show that the traveller was leaving the station in it. Call
   * this when no more positions arrive.
   */
  function assumeBoardedIfLeavingStop(trip: RailTrip): void {
    if (!isTracking(trip)) return;
    const newWhereabouts = whereaboutsEstimator.detectDepartureFromLastPositions(displayedJourneyOf(trip));
    if (newWhereabouts) onWhereaboutsChange(trip, newWhereabouts);
  }

  /** Shows that there is no position. The location watch continues, because the signal may come back. */
  function onPositionError(trip: RailTrip, { code }: PositionFailure): void {
    assumeBoardedIfLeavingStop(trip); // the signal may be lost because the train has entered a tunnel
    discardAllPositions(trip);
    showStatus(trip, code === PERMISSION_DENIED ? 'denied' : 'weak');
  }

  // ── Starting ──

  /** Call this only with the user's consent. While the page is hidden, tracking is paused. */
  function startTracking(trip: RailTrip): void {
    trip.consent = 'allowed';
    trip.shouldResumeTracking = true;
    if (!canTrack(trip)) {
      showStatus(trip, 'paused');
      return;
    }
    const thisWatch: { id?: number } = {};
    watch = thisWatch;
    trip.state.automatic = true;
    trip.state.locationStatus = 'locating';
    thisWatch.id = geolocation.watchPosition(
      (fix) => {
        if (watch === thisWatch) onFix(trip, withPageClockTime(fix));
      },
      (failure) => {
        if (watch === thisWatch) onPositionError(trip, failure);
      },
      WATCH_OPTIONS,
    );
    saveAndRedraw();
  }

  /** Starts the location watch again if the user has already agreed to it. */
  function restartIfAllowed(trip: RailTrip): void {
    const isAllowed = trip.consent === 'allowed' && settings.state.enabled;
    const isAlreadyStarting = isTracking(trip) || trip.isAskingForConsent;
    if (!isAllowed || isAlreadyStarting) return;
    if (canDetectProgress(trip)) startTracking(trip);
    else showStatus(trip, 'route-unavailable');
  }

  /** Asks the user for permission, and then starts the location watch. */
  async function startWithConsent(trip: RailTrip): Promise<void> {
    if (trip.isAskingForConsent) return;
    if (!canDetectProgress(trip)) {
      showStatus(trip, 'route-unavailable');
      return;
    }
    const thisQuestion = {};
    consentQuestion = thisQuestion;
    trip.isAskingForConsent = true;
    saveAndRedraw();
    const isGranted = await settings.requestGuidanceTracking().catch(() => false);
    const isOutdated = getTrip() !== trip || consentQuestion !== thisQuestion;
    if (isOutdated) return;
    trip.isAskingForConsent = false;
    if (!isGranted) {
      trip.consent = 'declined';
      showStatus(trip, 'off');
    } else if (!isTracking(trip)) startTracking(trip);
  }

  /** Switches tracking on or off, as the user has asked with a button. */
  function toggleTracking(trip: RailTrip): void {
    if (isTracking(trip)) switchOffTracking(trip);
    else void startWithConsent(trip);
  }

  /** Starts tracking again after a pause. Asks for permission only if `requestConsent` is true. */
  function resume(trip: RailTrip, requestConsent: boolean): void {
    const canResume = trip.shouldResumeTracking && settings.state.enabled && canTrack(trip);
    if (canResume) {
      trip.shouldResumeTracking = false;
      restartIfAllowed(trip);
    } else if (requestConsent && trip.consent === 'unasked') {
      void startWithConsent(trip);
    }
    saveAndRedraw();
  }

  const unsubscribe = settings.subscribe(({ enabled }) => {
    const trip = getTrip();
    if (!enabled && trip && isTracking(trip)) switchOffTracking(trip);
  });

  return {
    stopTracking,
    restartIfAllowed,
    startWithConsent,
    toggleTracking,
    resume,
    assumeBoardedIfLeavingStop,
    forgetMovement: whereaboutsEstimator.forgetMovement,
    dispose: unsubscribe,
  };
}
