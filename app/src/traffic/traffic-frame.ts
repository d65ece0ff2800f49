import type { Object3D } from 'three';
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
import type { GroundPartners } from './fleet/ground-partners';
import { flightFootprint, type GroundTraffic, isModelledOnGround } from './fleet/ground-traffic';
import type { AircraftLighting } from './fleet/lighting';
import { type AircraftPoses, type PoseFrame, placeModel, rememberPose } from './fleet/poses';
import type { PositionMarkers } from './fleet/position-markers';
import type { ShownAircraft } from './fleet/shown-aircraft';
import type { TrafficAircraft } from './fleet/traffic-aircraft';

const REFRESH_MS = 1000;
/** How long after its last report a hidden aircraft is removed. */
const REMOVED_AFTER_S = { fading: 300, vanishing: 120 };

/** A larger difference between the scene's time and the page clock means that a server has corrected that clock. */
const MAX_OFFSET_S = 10;

/**
 * The time that the scene shows. It is 30 s behind the page clock, so that aircraft can move from one known position to
 * the next. It follows a steady clock, because counting frames would let a slow page fall further and further behind.
 */
export function createShownTime(now: () => number) {
  const clock = createDelayedRenderClock(OBSERVATION_DISPLAY_DELAY);
  let time: number | null = null;
  return {
    /** Seconds. */
    current: () => time ?? now() - OBSERVATION_DISPLAY_DELAY,
    advance(wallSeconds: number): number {
      const offsetS = time === null ? 0 : now() - OBSERVATION_DISPLAY_DELAY - time;
      // otherwise the scene would wait for the clock, or catch up for an hour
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
type ShownTime = ReturnType<typeof createShownTime>;

type TrafficFrameOptions = {
  group: Object3D;
  retainLastSeen: boolean;
  /** Page clock, seconds. */
  now(): number;
  shownTime: ShownTime;
  /** A steady clock, milliseconds. */
  wallClock(): number;
  fleet: AircraftFleet;
  shown: ShownAircraft;
  poses: AircraftPoses;
  markers: PositionMarkers;
  labels: FlightLabels;
  lighting: AircraftLighting;
  airflow: LandingAirflow;
  partners: GroundPartners;
  groundTraffic: GroundTraffic;
  continuation: GroundContinuation | null;
  isNight(): boolean;
  /** Whether aircraft without recent reports may be removed, which also closes their cards. */
  canRemoveAircraft(): boolean;
  /** Functions that update lists and labels, called once a second. */
  refreshers: readonly (() => void)[];
  /** Updates the parked aircraft. Also called once a second, but in slices, because it takes long. */
  syncStandsInSlices(): SlicedBuild<void>;
  /** The same, with frames drawn between the slices. */
  syncStands(): Promise<void>;
};

/**
 * What the caller of `update` does outside of it. With `services`, it updates the ground services. `betweenFrames` runs
 * a step after the frame, because the step would delay it.
 */
export type DoneByCaller = { services: boolean; betweenFrames(step: () => void): void };

/** Creates the functions that update all aircraft in each frame. The order of their steps matters. */
export function createTrafficFrame({
  group,
  retainLastSeen,
  now,
  shownTime,
  wallClock,
  fleet,
  shown,
  poses,
  markers,
  labels,
  lighting,
  airflow,
  partners: { occupancy, standLayout, lifecycle, arrivals, parking, services },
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
  /** Seconds since the previous frame, on the render clock. */
  let elapsedS = 0;

  // Reused in every frame, so that a frame allocates nothing
  const orderedFlights: TrafficAircraft[] = [];
  const allAircraft: ServicedAircraft[] = [];
  const frame: PoseFrame = { now: 0, time: 0, dt: 0, allAircraft };
  const lightingFrame = { dt: 0, wallSeconds: 0 };
  const visible = { visible: false };
  const airflowState = { lost: (aircraft: object) => (aircraft as TrafficAircraft).visibility.lost, night: false };

  /**
   * Lists all aircraft. Simulated ones come after observed ones, because they give way to them. The lists are
   * overwritten instead of emptied first, so that they keep their memory.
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
    const pose = poses.poseOf(aircraft, frame);
    const isShown = shown.isShown(aircraft);
    aircraft.object.visible = isShown;
    if (!isShown) {
      labels.hide(aircraft.label);
      if (frame.now - aircraft.observed_at >= removedAfterS && canRemoveAircraft()) fleet.removeFlight(aircraft);
      return;
    }
    if (!pose) {
      // Its position is not known yet. It stays where it was drawn last, or hidden if it never was.
      aircraft.object.visible = aircraft.renderState !== undefined;
      return;
    }
    rememberPose(aircraft, pose, frame.time);
    if (pose.recoveryUnaligned) markers.refreshPositionMarker(aircraft);
    if (!wasDrawn || !updateRelocationFade(aircraft, aircraft.object, pose, frame.time, elapsedS))
      placeModel(aircraft, pose);
  }

  function updateOpacity(aircraft: TrafficAircraft): void {
    const { lost, opacity } = shown.visibilityOf(aircraft);
    const share = relocationOpacity(aircraft, frame.time);
    labels.fade(aircraft.label, opacity * share);
    setLastPositionGhost(aircraft.object, lost || aircraft.relocatedAt !== undefined, opacity * share);
  }

  /** Ends simulations that would move an aircraft into a reported one. */
  function endConflictingSimulations(): void {
    let observed: readonly Footprint[] | undefined;
    for (const aircraft of flights.values()) {
      if (!isModelledOnGround(aircraft)) continue;
      observed ??= groundTraffic.observedLayouts();
      if (!standLayout.clear(flightFootprint(aircraft), observed)) endSimulation(aircraft);
    }
    for (const aircraft of flights.values())
      if (aircraft.apronConflictStamp !== undefined) markers.refreshPositionMarker(aircraft);
    parking.reconcile?.(groundTraffic.occupiedLayouts());
  }

  function endSimulation(aircraft: TrafficAircraft): void {
    const lastPose = lifecycle.end(aircraft, frame.time) ?? arrivals.end(aircraft, frame.now);
    if (!lastPose) return;
    aircraft.renderState = lastPose;
    aircraft.apronConflictStamp = aircraft.observed_at;
  }

  function updateServices(): void {
    listAircraft();
    services.update(allAircraft, now());
  }

  function update(dt: number, doneByCaller?: DoneByCaller): void {
    const wallMs = wallClock();
    lightingFrame.dt = frame.dt = dt;
    lightingFrame.wallSeconds = wallMs / 1000;
    frame.now = now();
    const time = shownTime.advance(lightingFrame.wallSeconds);
    elapsedS = time - frame.time;
    frame.time = time;
    group.userData['shownTime'] = time; // read by tests and `npm run watch`
    visible.visible = group.visible && isPageVisible();
    continuation?.beginFrame(visible);

    listAircraft();
    for (const aircraft of orderedFlights) moveAircraft(aircraft);
    parking.update(frame.now, parked.size > 0 ? groundTraffic.occupiedLayouts() : undefined);
    if (wallMs - refreshedAt > REFRESH_MS) {
      refreshedAt = wallMs;
      if (doneByCaller) syncStands().catch((cause) => doneByCaller.betweenFrames(() => throwError(cause)));
      else finishNow(syncStandsInSlices());
      for (const refresher of refreshers) doneByCaller ? doneByCaller.betweenFrames(refresher) : refresher();
    }
    listAircraft(); // some aircraft may have been removed, others parked
    if (!doneByCaller?.services) services.update(allAircraft, frame.now);

    for (const aircraft of flights.values()) updateOpacity(aircraft);
    lighting.chooseNearest(flights.values(), parked.values());
    for (const aircraft of flights.values()) lighting.updateFlight(aircraft, lightingFrame);
    airflowState.night = isNight();
    airflow.update(orderedFlights, dt, airflowState);
    if (occupancy) endConflictingSimulations();
    for (const aircraft of parked.values()) lighting.updateParked(aircraft, frame.now, lightingFrame);
    lighting.updateBeams();
  }

  return { update, updateServices };
}

/** Throws the error in a step after the frame. The page's frame loop reports it there, and continues. */
function throwError(cause: unknown): never {
  throw cause;
}

const isSimulated = ({ runwayLifecycle, arrivalPlan }: TrafficAircraft): boolean =>
  Boolean(runwayLifecycle || arrivalPlan);
