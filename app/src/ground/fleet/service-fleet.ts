import { type Camera, Group, type Object3D } from 'three';
import type { GroundPose } from '../../aircraft/motion/ground/pushback-crew';
import { clampTimeStep, wrapAngle } from '../../aircraft/motion/motion-units';
import { distance } from '../../core/plan';
import { updateMatricesOnlyWhileVisible } from '../../scene/contracts/frozen-matrices';
import { type AircraftExtent, distanceToAircraft } from '../routing/aircraft-clearance';
import { copyBaggageTrainState, resetBaggageTrain, serviceClearance } from '../vehicles/baggage-train';
import { flashServiceBeacons } from '../vehicles/beacons';
import { APRON_HEIGHT_M, SERVICE_KINDS, SERVICES_VISIBLE_WITHIN_M, type ServiceModelName } from '../vehicles/kinds';
import { createMaterialFade } from '../vehicles/material-fade';
import { applyGroundPose, copyGroundPose, createGroundPose, groundPoseOf, stepCountIn } from '../vehicles/motion';
import { createBridgeOcclusionTest } from './bridge-occlusion';
import { createFleetJourneys, type JourneyOptions, releaseJobModel } from './fleet-journeys';
import { type FleetUnit, type FleetUnitState, isUnderWay, isWaiting, MARGIN, recordPoseIfMoved } from './fleet-unit';
import type { FleetBay, FleetSites, WorkingKind } from './sites';
import { advanceSearches, FADE_S, GIVES_UP_S } from './withdrawal';
import { CLEAR_M as WITHDRAWN_M } from './withdrawal-moves';

export type FleetRequest = {
  /** Identifies the aircraft that requests the vehicle. */
  key: string;
  kind: WorkingKind;
  target: GroundPose;
  reference: Object3D;
  profile: AircraftExtent;
  /** Jobs with smaller numbers are served first. */
  priority?: number;
  /** Seconds until the work is to begin. The vehicle arrives earlier, and waits. */
  dueInS?: number | undefined;
};

/** A vehicle's work at one aircraft. */
type FleetJob = Required<Omit<FleetRequest, 'dueInS'>> & {
  /** The job model: it belongs to the aircraft, and is drawn there during the work instead of the fleet model. */
  source: Object3D;
  zone: string | undefined;
  /** When the job begins to wait for a vehicle. Before that, no vehicle may set out for it. */
  queuedAt: number;
  /** Whether `request` has been called for the job in this frame. Otherwise the job ends. */
  requested: boolean;
  /** Whether the work may begin now. */
  isDue: boolean;
  unit: FleetUnit | null;
  completed: boolean;
};

export type ServiceFleet = ReturnType<typeof createServiceFleet>;

type ServiceFleetOptions = Pick<JourneyOptions, 'canMove' | 'canPoint' | 'clock'> &
  Partial<Pick<JourneyOptions, 'getObstacleVersion' | 'aircraftPaths' | 'isOccluded'>> & {
    group: Object3D;
    camera?: Camera;
    sites: Pick<FleetSites, 'bays' | 'portals'>;
    createModel(name: ServiceModelName): Object3D;
  };

/** A vehicle gives up a job after this many failures on its way there. */
const MAX_FAILURES = 2;
/** Time after which a job that was given up may be assigned again. */
const TRIES_AGAIN_S = 60;
/** How long a vehicle works at an aircraft. Tugs work until the aircraft no longer requests them. */
const WORK_S = { fuel: 180, baggage: 120 };
/** Poses that differ less than this count as the same. */
const SAME_POSE = { m: 0.02, rad: 0.01 };
/** An aircraft may only move when its fuel truck and baggage train are this far away from it. */
const CLEAR_M = 2;
/** Minimum distance between a tug and the last aircraft that it served, before the tug may take its next job. */
const CLEAR_OF_LAST_AIRCRAFT_M = WITHDRAWN_M + 3;
/** Tugs also serve stands at neighbouring piers, if these are not farther than this from the tug's bay. */
const LENDS_TUG_M = 450;
/**
 * Average speed towards the target, measured in a straight line. Vehicles drive faster, but their paths around the
 * piers are two or three times as long.
 */
const TRAVEL_MPS = 1;

const isSamePose = (a: GroundPose, b: GroundPose): boolean =>
  distance(a.point, b.point) <= SAME_POSE.m && Math.abs(wrapAngle(a.yaw - b.yaw)) <= SAME_POSE.rad;

const sceneOf = (part: Object3D): Object3D => (part.parent ? sceneOf(part.parent) : part);

/** Creates the vehicles of a shared fleet. They wait in bays, drive to aircraft that request them, and drive home. */
export function createServiceFleet({
  group,
  camera,
  sites,
  createModel,
  getObstacleVersion = () => '',
  isOccluded = createBridgeOcclusionTest(sceneOf(group), camera),
  ...tests
}: ServiceFleetOptions) {
  const root = new Group();
  root.name = '共用地勤車隊 · 待命／派遣／返場';
  root.position.y = APRON_HEIGHT_M;
  root.userData.runtimeOverlay = true;
  group.add(root);
  const units = sites.bays.map(createUnit);
  const jobs = new Map<Object3D, FleetJob>();
  let now = 0;
  /**
   * Whether tugs are placed at their aircraft at once, without driving there. True for some seconds after the page was
   * in the background, until all aircraft are drawn again.
   */
  let mayTugsJumpToTarget = false;
  const journeys = createFleetJourneys({
    ...tests,
    units,
    portals: sites.portals,
    now: () => now,
    getObstacleVersion,
    isOccluded,
  });
  const pose = createGroundPose();
  const beaconOptions = { enabled: true };

  function createUnit(home: FleetBay, created: number): FleetUnit {
    const { id, kind } = home;
    const object = createModel(SERVICE_KINDS[kind].model);
    object.name += ` · fleet ${id}`;
    object.userData.serviceFleetId = id;
    object.visible = false;
    applyGroundPose(object, home);
    resetBaggageTrain(object);
    // The vehicle is in a group of its own, which is hidden while the camera is far away. The vehicle's `visible`
    // cannot be used for that, because it says whether the vehicle is on the apron.
    const vehicleGroup = new Group().add(object);
    updateMatricesOnlyWhileVisible(vehicleGroup);
    root.add(vehicleGroup);
    return {
      id,
      kind,
      home,
      object,
      actor: object,
      state: 'unplaced',
      stateAt: 0,
      source: null,
      reference: null,
      profile: null,
      target: home,
      speed: 0,
      search: null,
      route: null,
      routeIndex: 0,
      retryAt: 0,
      blocked: 0,
      lastMovedAtS: 0,
      used: 0,
      created,
    };
  }

  function addJob(jobModel: Object3D, { dueInS = 0, ...request }: FleetRequest): FleetJob {
    const distanceToTarget = ({ point }: FleetBay) => distance(point, request.target.point);
    const baysByDistance = sites.bays
      .filter(({ kind }) => kind === request.kind)
      .sort((a, b) => distanceToTarget(a) - distanceToTarget(b));
    const nearestBay = baysByDistance.at(0);
    const drivingS = nearestBay ? distanceToTarget(nearestBay) / TRAVEL_MPS : 0;
    const mayStartAt = now + Math.max(0, dueInS - drivingS);
    const job: FleetJob = {
      ...request,
      priority: request.priority ?? 0,
      target: copyGroundPose(request.target),
      source: jobModel,
      zone: nearestBay?.zone,
      queuedAt: mayStartAt,
      requested: true,
      isDue: false,
      unit: null,
      completed: false,
    };
    jobs.set(jobModel, job);
    return job;
  }

  function addOrContinueJob(jobModel: Object3D, request: FleetRequest): void {
    const job = jobs.get(jobModel) ?? addJob(jobModel, request);
    updateJob(job, request);
    if (job.unit) continueJob(job, job.unit);
  }

  function updateJob(job: FleetJob, request: FleetRequest): void {
    const { target, reference: aircraft, profile, priority = 0, dueInS = 0 } = request;
    job.requested = true;
    job.isDue = dueInS === 0;
    copyGroundPose(target, job.target);
    job.reference = aircraft;
    job.profile = profile;
    job.priority = priority;
  }

  /**
   * Lets a vehicle that has arrived begin its work. If its place at the aircraft has changed meanwhile, sends the
   * vehicle to the new place. A vehicle on its way is only sent there if it finds no path to the old place.
   */
  function continueJob(job: FleetJob, unit: FleetUnit): void {
    unit.reference = job.reference; // the model of the aircraft may have been replaced
    unit.profile = job.profile;
    if (unit.state === 'arrived' && job.isDue) {
      const isAtTarget = isSamePose(groundPoseOf(unit.object), job.target);
      if (isAtTarget) startWork(unit, job);
      else journeys.sendTo(unit, job.target, 'inbound');
      return;
    }
    const hasFoundNoPath = unit.state === 'inbound' && Boolean(unit.failures);
    const hasTargetChanged = !isSamePose(unit.target, job.target);
    if (hasFoundNoPath && hasTargetChanged) journeys.sendTo(unit, job.target, 'inbound');
  }

  const isWorkInProgress = (jobModel: Object3D): boolean => jobs.get(jobModel)?.unit?.state === 'working';

  /** Returns the vehicle that is on its way to a job, or null. */
  function vehicleOnItsWayTo(jobModel: Object3D): FleetUnit | null {
    const unit = jobs.get(jobModel)?.unit;
    return unit?.state === 'inbound' ? unit : null;
  }

  function startWork(unit: FleetUnit, { source: jobModel }: FleetJob): void {
    showJobModel(unit, jobModel);
    unit.state = 'working';
    unit.stateAt = now;
    unit.workingAt = now;
    unit.used++;
  }

  /** Draws the job model instead of the vehicle's fleet model, at the same place. */
  function showJobModel(unit: FleetUnit, jobModel: Object3D): void {
    const { object: fleetModel } = unit;
    const currentPose = groundPoseOf(fleetModel);
    applyGroundPose(jobModel, currentPose);
    copyBaggageTrainState(fleetModel, jobModel, currentPose);
    jobModel.visible = true;
    fleetModel.visible = false;
    unit.actor = jobModel;
  }

  /**
   * Removes a job and sends its vehicle home. A job that is already completed is kept, so that the aircraft does not
   * get a second vehicle. Only its model is hidden. With `evenIfCompleted`, such a job is removed, too.
   */
  function releaseJob(jobModel: Object3D, evenIfCompleted = false): void {
    const job = jobs.get(jobModel);
    if (!job) return;
    const isKept = job.completed && !evenIfCompleted;
    if (isKept) jobModel.visible = false;
    else removeJob(job);
  }

  /** Removes a job from the list, and sends its vehicle home. */
  function removeJob(job: FleetJob): void {
    jobs.delete(job.source);
    if (job.unit) journeys.returnHome(job.unit);
  }

  function completeJob(job: FleetJob, unit: FleetUnit): void {
    job.completed = true;
    job.unit = null;
    journeys.returnHome(unit);
  }

  /** Gives up a job for a while, because its vehicle finds no path. The vehicle can then serve other aircraft. */
  function postponeJob(job: FleetJob, unit: FleetUnit): void {
    const mayStartAt = now + TRIES_AGAIN_S;
    job.unit = null;
    job.queuedAt = mayStartAt;
    moveToEndOfList(job);
    journeys.returnHome(unit);
  }

  function moveToEndOfList(job: FleetJob): void {
    jobs.delete(job.source);
    jobs.set(job.source, job);
  }

  /** Ends the jobs that are finished or no longer requested, and postpones those that their vehicle cannot reach. */
  function endOrPostponeJobs(): void {
    for (const job of jobs.values()) {
      const { unit } = job;
      if (!job.requested) removeJob(job);
      else if (unit && isWorkDone(unit)) completeJob(job, unit);
      else if (unit && hasFoundNoPathToJob(unit)) postponeJob(job, unit);
    }
  }

  /** Whether a fuel truck or baggage train has worked long enough. */
  function isWorkDone({ kind, state, workingAt: startedAt = now }: FleetUnit): boolean {
    const endsByItself = kind === 'fuel' || kind === 'baggage';
    return endsByItself && state === 'working' && now - startedAt >= WORK_S[kind];
  }

  /** Whether a vehicle has failed too often on its way to a job. Tugs never give up. */
  const hasFoundNoPathToJob = ({ kind, state, failures = 0 }: FleetUnit): boolean =>
    kind !== 'tug' && state !== 'working' && failures >= MAX_FAILURES;

  /** Whether a vehicle can take a job now. Most vehicles must first return to their bays. */
  function canTakeJob(unit: FleetUnit): boolean {
    const { state, kind, portal: hidingPlace } = unit;
    if (state === 'standby') return true;
    if (state === 'stored') return isOccluded(unit, hidingPlace!); // the user must not see the vehicle appear
    return state === 'returning' && kind === 'tug' && canTugTakeJobOnWayHome(unit);
  }

  /** Whether a tug on its way home can take a job. It must first be far enough from its last aircraft. */
  function canTugTakeJobOnWayHome(tug: FleetUnit): boolean {
    // When the page becomes visible again, some aircraft are only drawn after some seconds. Their tugs are sent home
    // meanwhile, because no aircraft requests them. Each must turn back as soon as its aircraft appears.
    if (mayTugsJumpToTarget) return true;
    const { retreat, object, reference: lastAircraft, profile: lastAircraftSize } = tug;
    const isLettingOthersPass = retreat !== undefined;
    if (isLettingOthersPass) return false;
    if (!lastAircraftSize) return true; // the tug has served no aircraft yet
    const metresFromLastAircraft = distanceToAircraft(groundPoseOf(object, pose).point, lastAircraft, lastAircraftSize);
    return metresFromLastAircraft > CLEAR_OF_LAST_AIRCRAFT_M;
  }

  /** Whether a vehicle is of the right kind for a job, and its bay is near enough. */
  function isSuitedFor({ kind, home }: FleetUnit, job: FleetJob): boolean {
    if (kind !== job.kind) return false;
    const isFromSameZone = home.zone === job.zone;
    const canBeLent = kind === 'tug' && distance(home.point, job.target.point) < LENDS_TUG_M;
    return isFromSameZone || canBeLent;
  }

  function nearestFreeUnit(job: FleetJob): FleetUnit | undefined {
    let nearest: FleetUnit | undefined;
    let minDistanceM = Infinity;
    for (const unit of units) {
      if (!isSuitedFor(unit, job) || !canTakeJob(unit)) continue;
      const distanceM = distance(groundPoseOf(unit.object, pose).point, job.target.point);
      if (distanceM >= minDistanceM) continue;
      nearest = unit;
      minDistanceM = distanceM;
    }
    return nearest;
  }

  /**
   * Returns the most urgent job for which a vehicle is free. Of equally urgent jobs, returns the one that has been in
   * the list for the longest time.
   */
  function nextJob(): FleetJob | undefined {
    let mostUrgent: FleetJob | undefined;
    for (const job of jobs.values()) {
      const { queuedAt: mayStartAt } = job;
      const needsVehicleNow = !job.unit && !job.completed && now >= mayStartAt;
      const isMoreUrgent = job.priority < (mostUrgent?.priority ?? Infinity);
      if (needsVehicleNow && isMoreUrgent && nearestFreeUnit(job)) mostUrgent = job;
    }
    return mostUrgent;
  }

  /** Sends free vehicles to the jobs that need one now, to the most urgent job first. */
  function assignJobs(): void {
    for (let job = nextJob(); job; job = nextJob()) assignJob(job, nearestFreeUnit(job)!);
  }

  function assignJob(job: FleetJob, unit: FleetUnit): void {
    const { source: jobModel, reference: aircraft, profile, target, kind } = job;
    job.unit = unit;
    unit.source = jobModel;
    jobModel.userData.serviceFleetId = unit.id;
    unit.reference = aircraft;
    unit.profile = profile;
    forgetHidingPlace(unit);
    journeys.sendTo(unit, target, 'inbound');
    if (kind === 'tug' && mayTugsJumpToTarget) placeAtTargetIfFree(unit, job);
  }

  function forgetHidingPlace(unit: FleetUnit): void {
    unit.portal = undefined;
    unit.portalRetryAt = undefined;
  }

  /**
   * Places a tug at its aircraft at once, instead of letting it drive there. Used after the page was in the background,
   * because the aircraft may be about to leave.
   */
  function placeAtTargetIfFree(tug: FleetUnit, job: FleetJob): void {
    const { target, isDue } = job;
    const isTargetFree = tests.canMove(target.point, target.yaw, tug, MARGIN.wide);
    if (!isTargetFree) return;
    applyGroundPose(tug.object, target);
    tug.state = 'arrived';
    tug.history = undefined; // the tug has not driven here, so it cannot retrace its path
    // The pushback may already have begun, so the tug must be at work in this same frame.
    if (isDue) startWork(tug, job);
  }

  const isNearCamera = ({ actor: drawnModel }: FleetUnit): boolean =>
    !camera || camera.position.distanceTo(drawnModel.position) < SERVICES_VISIBLE_WITHIN_M;

  function updateVisibility(unit: FleetUnit): void {
    const { object: fleetModel, actor: drawnModel, state } = unit;
    const isFleetModelDrawn = drawnModel === fleetModel; // during the work, the job model is drawn instead
    if (isFleetModelDrawn) fleetModel.visible = state !== 'stored' && state !== 'unplaced';
    const vehicleGroup = fleetModel.parent!;
    vehicleGroup.visible = isNearCamera(unit);
  }

  function flashBeacons(unit: FleetUnit, isLightingOn: boolean): void {
    const isPatrolCar = unit.kind === 'patrol';
    const hasBeacons = isPatrolCar || unit.kind === 'tug';
    if (!hasBeacons || !isNearCamera(unit)) return;
    beaconOptions.enabled = isLightingOn && (isPatrolCar || !isWaiting(unit));
    flashServiceBeacons(unit.actor, now, beaconOptions);
  }

  function showVehiclesInFreeBays(): void {
    for (const unit of units) {
      if (unit.state !== 'unplaced') continue;
      const isBayFree = tests.canMove(unit.home.point, unit.home.yaw, unit, MARGIN.usual);
      if (!isBayFree) continue;
      unit.state = 'standby';
      unit.object.visible = true;
    }
  }

  /** Moves all vehicles by one frame. Returns the number of iterations that were reserved for path searches. */
  function update(
    dt: number,
    options?: { now?: number; routingBudget?: number; lighting?: boolean; isAfterPause?: boolean },
  ): number {
    now = options?.now ?? now;
    mayTugsJumpToTarget = options?.isAfterPause ?? false;
    endOrPostponeJobs();
    showVehiclesInFreeBays();
    assignJobs();
    updateRoutes();
    const searchIterations = advanceSearches(dt, journeys.advanceSearch, options?.routingBudget);
    driveVehicles(dt);
    for (const unit of units) {
      updateVehicleWithoutRoute(unit);
      updateVisibility(unit);
      flashBeacons(unit, options?.lighting ?? true);
    }
    return searchIterations;
  }

  /** Checks the routes of all vehicles that are under way, and fades those that have been stuck for minutes. */
  function updateRoutes(): void {
    for (const unit of units) {
      if (!isUnderWay(unit)) continue;
      const stuckForS = now - unit.lastMovedAtS;
      const hasFadedOut = stuckForS - GIVES_UP_S >= FADE_S;
      if (hasFadedOut) freeJobAndResetToBay(unit);
      else {
        updateFade(unit, stuckForS);
        journeys.updateRoute(unit);
      }
    }
  }

  function updateVehicleWithoutRoute(unit: FleetUnit): void {
    if (unit.state === 'working') recordPoseIfMoved(unit);
    else if (unit.state === 'at-portal') journeys.removeOnceOutOfSight(unit);
    else if (unit.state === 'standby') journeys.sendToHidingPlaceIfSpare(unit);
  }

  /** Drives all vehicles for `dt` seconds, in short steps of equal length. */
  function driveVehicles(dt: number): void {
    const seconds = clampTimeStep(dt, 1);
    const stepCount = stepCountIn(seconds);
    for (let step = 0; step < stepCount; step++) {
      for (const unit of units) journeys.drive(unit, seconds / stepCount);
    }
  }

  /** Whether the fuel trucks and baggage trains that served an aircraft have left enough room for it to move. */
  function isClearOfServiceVehicles(aircraft: Object3D): boolean {
    for (const unit of units) {
      const { kind, reference: servedAircraft, profile } = unit;
      if (servedAircraft !== aircraft || !profile || isWaiting(unit)) continue;
      if (kind !== 'fuel' && kind !== 'baggage') continue;
      if (metresFromAircraft(unit.actor, kind, aircraft, profile) < CLEAR_M) return false;
    }
    return true;
  }

  function metresFromAircraft(
    vehicle: Object3D,
    kind: 'fuel' | 'baggage',
    aircraft: Object3D,
    profile: AircraftExtent,
  ): number {
    if (kind === 'baggage') return serviceClearance(vehicle, kind, aircraft, profile);
    return distanceToAircraft(groundPoseOf(vehicle, pose).point, aircraft, profile) - SERVICE_KINDS.fuel.front;
  }

  const jobOf = (unit: FleetUnit): FleetJob | undefined => (unit.source ? jobs.get(unit.source) : undefined);

  /** Moves a vehicle to its bay at once. If it had a job, another vehicle can take that job. */
  function freeJobAndResetToBay(unit: FleetUnit): void {
    const job = jobOf(unit);
    if (job) job.unit = null;
    endFade(unit);
    journeys.resetToBay(unit);
  }

  function endFade(unit: FleetUnit): void {
    unit.fade?.dispose();
    unit.fade = undefined;
  }

  function updateFade(unit: FleetUnit, stuckForS: number): void {
    if (stuckForS < GIVES_UP_S) {
      endFade(unit);
      return;
    }
    const fadingForS = stuckForS - GIVES_UP_S;
    unit.fade ??= createMaterialFade(unit.object);
    unit.fade.set(1 - fadingForS / FADE_S);
  }

  /**
   * Called when drawing continues after a pause, for example when the page was in the background. Moves every vehicle
   * that was under way to its bay, because something may now stand on its path. Also ends all work, except that of
   * tugs, which stay with their aircraft.
   */
  function endWorkAndReturnUnitsToBays(): void {
    for (const unit of units) {
      const staysAtAircraft = unit.kind === 'tug';
      const mustEndWork = unit.state === 'working' && !staysAtAircraft;
      const isOnJourney = isUnderWay(unit) || unit.state === 'at-portal';
      if (!mustEndWork && !isOnJourney) continue;
      const job = jobOf(unit);
      if (job && mustEndWork) job.completed = true;
      freeJobAndResetToBay(unit);
    }
  }

  return {
    root,
    units,
    jobs,
    resume: endWorkAndReturnUnitsToBays,
    /**
     * Begins a frame. Every job that is still needed must be requested again before `update`, because `update` ends all
     * others.
     */
    begin(time: number): void {
      now = time;
      for (const job of jobs.values()) job.requested = false;
    },
    /**
     * Requests a vehicle for an aircraft. Must be called again in every frame, as long as the vehicle is needed.
     * Returns true while the vehicle works at the aircraft.
     */
    request(jobModel: Object3D, request: FleetRequest): boolean {
      addOrContinueJob(jobModel, request);
      return isWorkInProgress(jobModel);
    },
    vehicleOnItsWayTo,
    release: releaseJob,
    ready: isWorkInProgress,
    clearFor: isClearOfServiceVehicles,
    update,
    get stats() {
      const all = [...jobs.values()];
      const states: Partial<Record<FleetUnitState, number>> = {};
      for (const { state } of units) states[state] = (states[state] ?? 0) + 1;
      return {
        capacity: units.length,
        total: units.length,
        visible: units.filter(({ actor }) => actor.visible).length,
        queued: all.filter(({ unit, completed }) => !unit && !completed).length,
        completed: all.filter(({ completed }) => completed).length,
        reuses: units.reduce((sum, { used }) => sum + Math.max(0, used - 1), 0),
        states,
      };
    },
    dispose(): void {
      units.forEach(releaseJobModel);
      jobs.clear();
      root.removeFromParent();
    },
  };
}
