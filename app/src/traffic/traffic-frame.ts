import type { Object3D } from 'three';
import type { AircraftPose } from '../aircraft/motion/aircraft-pose';
import type { LandingAirflow } from '../aircraft/motion/runway/landing-airflow';
import { setLastPositionGhost } from '../aircraft/motion/track/last-position-ghost';
import { relocationOpacity, updateRelocationFade } from '../aircraft/motion/track/relocation';
import { createDelayedRenderClock, OBSERVATION_DISPLAY_DELAY } from '../aircraft/motion/track/render-clock';
import type { Footprint } from '../aircraft/placement/footprints';
import type { GroundContinuation } from '../ground/kaohsiung/hand-over/ground-continuation';
import type { ServicedAircraft } from '../ground/services/serviced-aircraft';
import { isPageVisible } from '../runtime/page/page-visibility';
import { finishNow, type SlicedBuild } from '../scene/blocks/geometry/sliced-build';
import type { AircraftFleet } from './fleet/aircraft-fleet';
import type { FlightLabels } from './fleet/flight-labels';
import type { GroundOperations } from './fleet/ground-operations';
import { flightFootprint, type GroundTraffic, isSimulatedOnGround } from './fleet/ground-traffic';
import type { AircraftLighting } from './fleet/lighting';
import { type AircraftPoses, type PoseFrame, placeModel, rememberPose } from './fleet/poses';
import type { PositionMarkers } from './fleet/position-markers';
import type { ShownAircraft } from './fleet/shown-aircraft';
import type { TrafficAircraft } from './fleet/traffic-aircraft';

const REFRESH_MS = 1000;
/**
 * Hidden aircraft are removed this long after their last report. The longer time is for airports where aircraft fade
 * out after their reports have ended.
 */
const REMOVED_AFTER_S = { fading: 300, vanishing: 120 };

/**
 * The scene's time should stay 30 s behind the page clock. If it is off by more than this, a server has corrected the
 * page clock, and the scene's time jumps.
 */
const MAX_DRIFT_S = 10;

/**
 * Creates the clock for the time that the scene shows. It is 30 s behind the page clock, so that aircraft can move
 * between known positions. It advances with real time, not with the number of frames. Otherwise a slow page would fall
 * further and further behind.
 */
export function createResettingRenderClock(now: () => number) {
  const clock = createDelayedRenderClock(OBSERVATION_DISPLAY_DELAY);
  let time: number | null = null;
  return {
    /** Seconds. */
    current: () => time ?? now() - OBSERVATION_DISPLAY_DELAY,
    advance(monotonicS: number): number {
      const driftS = time === null ? 0 : now() - OBSERVATION_DISPLAY_DELAY - time;
      // The page clock was corrected. Without this jump, the scene would stand still or run too fast for a long time.
      if (Math.abs(driftS) > MAX_DRIFT_S) clock.reset();
      time = clock.advance(now(), monotonicS);
      return time;
    },
    /** Forgets the scene's time. The next frame then shows the time that is 30 s behind the page clock. */
    reset(): void {
      time = null;
      clock.reset();
    },
  };
}
type RenderClock = ReturnType<typeof createResettingRenderClock>;

type TrafficFrameOptions = {
  group: Object3D;
  retainLastSeen: boolean;
  /** The page clock: the server's time, Unix seconds. */
  now(): number;
  renderClock: RenderClock;
  /** Milliseconds, as from `performance.now()`. Never jumps when the page clock is corrected. */
  monotonicClock(): number;
  fleet: AircraftFleet;
  shownAircraft: ShownAircraft;
  poses: AircraftPoses;
  markers: PositionMarkers;
  labels: FlightLabels;
  lighting: AircraftLighting;
  airflow: LandingAirflow;
  groundOperations: GroundOperations;
  groundTraffic: GroundTraffic;
  taxiSimulation: GroundContinuation | null;
  isNight(): boolean;
  /** Whether aircraft without recent reports may be removed. Removing an aircraft also closes its card. */
  canRemoveAircraft(): boolean;
  /** Functions that update lists and labels. Called once a second. */
  refreshers: readonly (() => void)[];
  /** Updates the aircraft at the stands in small steps. The caller runs the steps. */
  syncStandsInSlices(): SlicedBuild<void>;
  /** Runs all these steps, and lets the browser draw frames in between. */
  syncStands(): Promise<void>;
};

/** What the caller of `update` does itself. */
export type CallersWork = {
  /** Whether the caller updates the ground services. */
  services: boolean;
  /** Runs a function after the frame, so that the frame is not delayed. */
  betweenFrames(step: () => void): void;
};

/** Creates the functions that update all aircraft in each frame. The order of their steps matters. */
export function createTrafficFrame({
  group,
  retainLastSeen,
  now,
  renderClock,
  monotonicClock,
  fleet,
  shownAircraft: { isShown, visibilityOf },
  poses,
  markers,
  labels,
  lighting,
  airflow,
  groundOperations: {
    occupancy,
    standLayout: { clear: isClear },
    runwaySimulation,
    arrivals,
    parking,
    services,
  },
  groundTraffic,
  taxiSimulation,
  isNight,
  canRemoveAircraft,
  refreshers,
  syncStandsInSlices,
  syncStands,
}: TrafficFrameOptions) {
  const { flights } = fleet;
  const { parked } = parking;
  const removedAfterS = retainLastSeen ? REMOVED_AFTER_S.fading : REMOVED_AFTER_S.vanishing;
  let refreshedAt = 0;
  /** Seconds between the previous frame and this one, in the scene's time. */
  let elapsedS = 0;

  // These records are reused in every frame, so that a frame allocates nothing.
  const orderedFlights: TrafficAircraft[] = [];
  const allAircraft: ServicedAircraft[] = [];
  const frame: PoseFrame = { now: 0, renderTime: 0, dt: 0, allAircraft };
  const lightingFrame = { dt: 0, monotonicS: 0 };
  const visible = { visible: false };
  const airflowState = { lost: (aircraft: object) => (aircraft as TrafficAircraft).visibility.lost, night: false };

  /**
   * Lists all aircraft. Simulated ones come last, because they give way to observed ones. The lists are overwritten
   * without emptying them first, so that no memory is allocated again.
   */
  function listAircraft(): void {
    let count = 0;
    for (const aircraft of flights.values()) if (!isSimulated(aircraft)) orderedFlights[count++] = aircraft;
    for (const aircraft of flights.values()) if (isSimulated(aircraft)) orderedFlights[count++] = aircraft;
    orderedFlights.length = count;
    for (let index = 0; index < count; index += 1) allAircraft[index] = orderedFlights[index];
    for (const aircraft of parked.values()) allAircraft[count++] = aircraft;
    allAircraft.length = count;
  }

  function moveAircraft(aircraft: TrafficAircraft): void {
    const wasDrawn = aircraft.object.visible && aircraft.renderState !== undefined;
    const pose = poses.advanceAircraft(aircraft, frame);
    if (!isShown(aircraft)) {
      hideOrRemove(aircraft);
      return;
    }
    if (pose) rememberPose(aircraft, pose, frame.renderTime);
    aircraft.object.visible = aircraft.renderState !== undefined; // hidden until its first pose is known
    if (pose) moveOrFadeTo(pose, aircraft, wasDrawn);
  }

  function hideOrRemove(aircraft: TrafficAircraft): void {
    aircraft.object.visible = false;
    labels.hide(aircraft.label);
    const isOutdated = frame.now - aircraft.observed_at >= removedAfterS;
    if (isOutdated && canRemoveAircraft()) fleet.removeFlight(aircraft);
  }

  function moveOrFadeTo(pose: AircraftPose, aircraft: TrafficAircraft, wasDrawn: boolean): void {
    const { recoveryUnaligned: isFarFromReport } = pose;
    if (isFarFromReport) markers.refreshPositionMarker(aircraft);
    // an aircraft that is far from its new pose fades out in its old place, instead of jumping
    const isFadingOut = wasDrawn && updateRelocationFade(aircraft, aircraft.object, pose, frame.renderTime, elapsedS);
    if (!isFadingOut) placeModel(aircraft, pose);
  }

  function updateOpacity(aircraft: TrafficAircraft): void {
    const { lost: haveReportsEnded, opacity: opacityWithoutReports } = visibilityOf(aircraft);
    const opacity = opacityWithoutReports * relocationOpacity(aircraft, frame.renderTime);
    const isFadingToNewPosition = aircraft.relocatedAt !== undefined;
    const isTranslucent = haveReportsEnded || isFadingToNewPosition;
    labels.fade(aircraft.label, opacity);
    setLastPositionGhost(aircraft.object, isTranslucent, opacity);
  }

  /** Makes simulated and parked aircraft give way to reported ones. */
  function clearWayForReportedAircraft(): void {
    endConflictingSimulations();
    refreshMarkersOfConflictingAircraft();
    parking.reconcile?.(groundTraffic.occupiedFootprints());
  }

  function refreshMarkersOfConflictingAircraft(): void {
    for (const aircraft of flights.values()) {
      const overlapsReportedAircraft = aircraft.apronConflictStamp !== undefined;
      if (overlapsReportedAircraft) markers.refreshPositionMarker(aircraft);
    }
  }

  function endConflictingSimulations(): void {
    let observed: readonly Footprint[] | undefined;
    for (const aircraft of flights.values()) {
      if (!isSimulatedOnGround(aircraft)) continue;
      observed ??= groundTraffic.reportedGroundFootprints();
      if (!isClear(flightFootprint(aircraft), observed)) endConflictingSimulation(aircraft);
    }
  }

  function endConflictingSimulation(aircraft: TrafficAircraft): void {
    // Simulated landings and take-offs follow the scene's time, arrivals at a stand the page clock.
    const lastPose = runwaySimulation.end(aircraft, frame.renderTime) ?? arrivals.end(aircraft, frame.now);
    if (!lastPose) return;
    aircraft.renderState = lastPose;
    aircraft.apronConflictStamp = aircraft.observed_at; // draws a marker instead of the model until the next report
  }

  /** Updates stands, lists and labels, which need not change in every frame. */
  function refresh(): void {
    finishNow(syncStandsInSlices());
    for (const refresher of refreshers) refresher();
  }

  /** Does the same as `refresh`, but after the frame, so that the frame is not delayed. */
  function refreshAfterFrame(betweenFrames: CallersWork['betweenFrames']): void {
    syncStands().catch((cause) => betweenFrames(() => throwError(cause)));
    for (const refresher of refreshers) betweenFrames(refresher);
  }

  function updateServices(): void {
    listAircraft();
    services?.update(allAircraft, now());
  }

  function update(dt: number, doneByCaller?: CallersWork): void {
    const monotonicMs = monotonicClock();
    lightingFrame.dt = dt;
    lightingFrame.monotonicS = monotonicMs / 1000;
    frame.dt = dt;
    frame.now = now();
    const time = renderClock.advance(lightingFrame.monotonicS);
    elapsedS = time - frame.renderTime;
    frame.renderTime = time;
    group.userData['renderTime'] = time; // read by tests and `npm run watch`
    visible.visible = group.visible && isPageVisible();
    taxiSimulation?.beginFrame(visible);

    listAircraft();
    for (const aircraft of orderedFlights) moveAircraft(aircraft);
    parking.update(frame.now, parked.size > 0 ? groundTraffic.occupiedFootprints() : undefined);
    if (monotonicMs - refreshedAt > REFRESH_MS) {
      refreshedAt = monotonicMs;
      if (doneByCaller) refreshAfterFrame(doneByCaller.betweenFrames);
      else refresh();
    }
    listAircraft(); // again, because aircraft may have been removed or parked
    if (!doneByCaller?.services) services?.update(allAircraft, frame.now);

    for (const aircraft of flights.values()) updateOpacity(aircraft);
    lighting.chooseAircraftWithBeams(flights.values(), parked.values());
    for (const aircraft of flights.values()) lighting.updateFlight(aircraft, lightingFrame);
    airflowState.night = isNight();
    airflow.update(orderedFlights, dt, airflowState);
    if (occupancy) clearWayForReportedAircraft();
    for (const aircraft of parked.values()) lighting.updateParked(aircraft, frame.now, lightingFrame);
    lighting.updateBeams();
  }

  return { update, updateServices };
}

/**
 * Rethrows an error of background work. Runs as a step between two frames, where the frame loop reports errors and
 * continues.
 */
function throwError(cause: unknown): never {
  throw cause;
}

const isSimulated = ({ runwayLifecycle, arrivalPlan }: TrafficAircraft): boolean =>
  Boolean(runwayLifecycle || arrivalPlan);
