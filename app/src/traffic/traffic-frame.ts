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
 * The scene's time should follow the page clock. If it differs by more than this, the page clock was corrected by a
 * server, and the scene's time jumps.
 */
const MAX_OFFSET_S = 10;

/**
 * Creates the clock for the time that the scene shows. It is 30 s behind the page clock, so that aircraft can move
 * between known positions. It follows a steady clock: if it counted frames, a slow page would fall further and further
 * behind.
 */
export function createRenderClock(now: () => number) {
  const clock = createDelayedRenderClock(OBSERVATION_DISPLAY_DELAY);
  let time: number | null = null;
  return {
    /** Seconds. */
    current: () => time ?? now() - OBSERVATION_DISPLAY_DELAY,
    advance(wallSeconds: number): number {
      const offsetS = time === null ? 0 : now() - OBSERVATION_DISPLAY_DELAY - time;
      // The page clock was corrected. Without this jump, the scene would stand still or run too fast for a long time.
      if (Math.abs(offsetS) > MAX_OFFSET_S) clock.reset();
      time = clock.advance(now(), wallSeconds);
      return time;
    },
    /** The next frame starts with the full delay again. */
    reset(): void {
      time = null;
      clock.reset();
    },
  };
}
type RenderClock = ReturnType<typeof createRenderClock>;

type TrafficFrameOptions = {
  group: Object3D;
  retainLastSeen: boolean;
  /** The page clock: the server's time, Unix seconds. */
  now(): number;
  renderClock: RenderClock;
  /** A clock that is never corrected, milliseconds. */
  wallClock(): number;
  fleet: AircraftFleet;
  shown: ShownAircraft;
  poses: AircraftPoses;
  markers: PositionMarkers;
  labels: FlightLabels;
  lighting: AircraftLighting;
  airflow: LandingAirflow;
  groundOperations: GroundOperations;
  groundTraffic: GroundTraffic;
  continuation: GroundContinuation | null;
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
  wallClock,
  fleet,
  shown,
  poses,
  markers,
  labels,
  lighting,
  airflow,
  groundOperations: { occupancy, standLayout, lifecycle, arrivals, parking, services },
  groundTraffic,
  continuation,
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
  const frame: PoseFrame = { pageTime: 0, renderTime: 0, dt: 0, allAircraft };
  const lightingFrame = { dt: 0, wallSeconds: 0 };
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
    if (!shown.isShown(aircraft)) {
      hideOrRemove(aircraft);
      return;
    }
    if (pose) rememberPose(aircraft, pose, frame.renderTime);
    aircraft.object.visible = aircraft.renderState !== undefined; // hidden until its first pose is known
    if (pose) drawAt(pose, aircraft, wasDrawn);
  }

  function hideOrRemove(aircraft: TrafficAircraft): void {
    aircraft.object.visible = false;
    labels.hide(aircraft.label);
    const isOutdated = frame.pageTime - aircraft.observed_at >= removedAfterS;
    if (isOutdated && canRemoveAircraft()) fleet.removeFlight(aircraft);
  }

  function drawAt(pose: AircraftPose, aircraft: TrafficAircraft, wasDrawn: boolean): void {
    const { recoveryUnaligned: isFarFromReport } = pose;
    if (isFarFromReport) markers.refreshPositionMarker(aircraft);
    // an aircraft that is far from its new pose fades out in its old place, instead of jumping
    const isFadingOut = wasDrawn && updateRelocationFade(aircraft, aircraft.object, pose, frame.renderTime, elapsedS);
    if (!isFadingOut) placeModel(aircraft, pose);
  }

  function updateOpacity(aircraft: TrafficAircraft): void {
    const { lost, opacity } = shown.visibilityOf(aircraft);
    const share = relocationOpacity(aircraft, frame.renderTime);
    labels.fade(aircraft.label, opacity * share);
    setLastPositionGhost(aircraft.object, lost || aircraft.relocatedAt !== undefined, opacity * share);
  }

  /** Makes simulated and parked aircraft give way to reported ones. */
  function clearWayForReportedAircraft(): void {
    endConflictingSimulations();
    for (const aircraft of flights.values()) {
      const overlapsReportedAircraft = aircraft.apronConflictStamp !== undefined;
      if (overlapsReportedAircraft) markers.refreshPositionMarker(aircraft);
    }
    parking.reconcile?.(groundTraffic.occupiedFootprints());
  }

  function endConflictingSimulations(): void {
    let observed: readonly Footprint[] | undefined;
    for (const aircraft of flights.values()) {
      if (!isSimulatedOnGround(aircraft)) continue;
      observed ??= groundTraffic.reportedGroundFootprints();
      if (!standLayout.clear(flightFootprint(aircraft), observed)) endSimulation(aircraft);
    }
  }

  function endSimulation(aircraft: TrafficAircraft): void {
    const lastPose = lifecycle.end(aircraft, frame.renderTime) ?? arrivals.end(aircraft, frame.pageTime);
    if (!lastPose) return;
    aircraft.renderState = lastPose;
    aircraft.apronConflictStamp = aircraft.observed_at; // until a newer report arrives, a marker is shown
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
    const wallMs = wallClock();
    lightingFrame.dt = dt;
    lightingFrame.wallSeconds = wallMs / 1000;
    frame.dt = dt;
    frame.pageTime = now();
    const time = renderClock.advance(lightingFrame.wallSeconds);
    elapsedS = time - frame.renderTime;
    frame.renderTime = time;
    group.userData['renderTime'] = time; // read by tests and `npm run watch`
    visible.visible = group.visible && isPageVisible();
    continuation?.beginFrame(visible);

    listAircraft();
    for (const aircraft of orderedFlights) moveAircraft(aircraft);
    parking.update(frame.pageTime, parked.size > 0 ? groundTraffic.occupiedFootprints() : undefined);
    if (wallMs - refreshedAt > REFRESH_MS) {
      refreshedAt = wallMs;
      if (doneByCaller) refreshAfterFrame(doneByCaller.betweenFrames);
      else refresh();
    }
    listAircraft(); // again, because aircraft may have been removed or parked
    if (!doneByCaller?.services) services?.update(allAircraft, frame.pageTime);

    for (const aircraft of flights.values()) updateOpacity(aircraft);
    lighting.chooseNearest(flights.values(), parked.values());
    for (const aircraft of flights.values()) lighting.updateFlight(aircraft, lightingFrame);
    airflowState.night = isNight();
    airflow.update(orderedFlights, dt, airflowState);
    if (occupancy) clearWayForReportedAircraft();
    for (const aircraft of parked.values()) lighting.updateParked(aircraft, frame.pageTime, lightingFrame);
    lighting.updateBeams();
  }

  return { update, updateServices };
}

/** Called after the frame, so that the page's frame loop reports the error and goes on. */
function throwError(cause: unknown): never {
  throw cause;
}

const isSimulated = ({ runwayLifecycle, arrivalPlan }: TrafficAircraft): boolean =>
  Boolean(runwayLifecycle || arrivalPlan);
