import type { Object3D } from 'three';
import type { AircraftModel } from '../../../aircraft/aircraft-model';
import { createDepartureMotion } from '../../../aircraft/motion/ground/departure-motion';
import type { DeparturePlan } from '../../../aircraft/motion/ground/departure-segments';
import { type GroundPose, serviceActorFootprint } from '../../../aircraft/motion/ground/pushback-crew';
import { createTaxiMotion } from '../../../aircraft/motion/ground/taxi-motion';
import { aircraftFootprint, type Footprint } from '../../../aircraft/placement/footprints';
import { aircraftFootprintOf } from '../../../aircraft/placement/model-placement';
import type { PlanPoint } from '../../../core/plan';
import type { KaohsiungServiceKind } from '../../services/service-clearance';
import { followTowPose, groundPoseOf, offsetPose, type TowPose } from '../../vehicles/motion';
import { placeAircraft } from '../estimate-aircraft';
import type { GroundMotionSample, GroundSampler } from '../hand-over/continuation-planning';
import type { KaohsiungStandLayout } from '../layout/stand-layout';
import type { KaohsiungArrivalRoutes } from '../routes/arrival-routes';
import type { KaohsiungDepartureRoutes } from '../routes/departure-routes';
import { type KaohsiungGroundCycle, TOWING } from './cycle-file';
import { bendTugExitPath, cyclePathsOf, type ServicePath, sampleServicePath } from './service-paths';
import { type GroundCycleStage, STAGE_DURATION_S, STAGE_VEHICLE, stageAfter, WAIT_REASONS } from './stages';
import type { createTurnaroundCrew } from './turnaround-crew';

export type TurnaroundRoutes = {
  layout: Pick<KaohsiungStandLayout, 'clear'>;
  approaches: Pick<KaohsiungArrivalRoutes, 'locate' | 'clear' | 'paved'>;
  departures: Pick<KaohsiungDepartureRoutes, 'locate' | 'clear'>;
};

type TurnaroundOptions = TurnaroundRoutes & {
  cycle: KaohsiungGroundCycle;
  aircraft: AircraftModel;
  crew: ReturnType<typeof createTurnaroundCrew>;
  root: Object3D;
  /** Returns the footprints of all aircraft and vehicles on the apron that are not part of the turnaround. */
  getObstacles(): readonly Footprint[];
};

/**
 * The marshaller stands `aheadOfNoseM` metres ahead of the nose, and appears when the aircraft is `guidesFromM` away.
 */
const MARSHAL = { aheadOfNoseM: 9, guidesFromM: 85 };
const HALF_TURN = Math.PI;
const TRIP = { speedMps: 1.2, minDurationS: 4 };
/**
 * A vehicle that drives away follows its fixed path until `beforeEnd` seconds before the end, but for at least
 * `minOnPath` seconds. From there, a route search leads it away.
 */
const LEAVES_FIXED_PATH_S = { beforeEnd: 3, minOnPath: 5 };

const tripDurationS = ({ length }: ServicePath): number => Math.max(TRIP.minDurationS, length / TRIP.speedMps);

/**
 * Plays the simulated turnaround of one aircraft again and again, stage by stage. A stage waits while something is in
 * the way.
 */
export function createTurnaround(options: TurnaroundOptions) {
  const { cycle, aircraft, crew, root, layout, approaches, departures, getObstacles } = options;
  const { model } = cycle;
  const { length } = aircraft.userData.profile;
  const { vehicles, towBar } = crew;
  const paths = cyclePathsOf(cycle);
  const parkedPose: GroundPose = {
    point: [cycle.arrival.layout.center[0], cycle.arrival.layout.center[1]],
    yaw: cycle.arrival.layout.yaw,
  };
  const state = {
    stage: 'arrival' as GroundCycleStage,
    round: 0,
    blocked: false,
    /** Text that explains why the stage waits. Null while it does not wait. */
    status: null as string | null,
    sample: null as GroundMotionSample | null,
  };
  let stageClockS = 0;
  let arrivalMotion: GroundSampler;
  let departureMotion: GroundSampler;
  /** Where the tug is while it pushes the aircraft. Null before the pushback. */
  let pushingTugPose: TowPose | null = null;

  const noseGearOf = (pose: GroundPose): PlanPoint => offsetPose(pose, TOWING.noseGear * length).point;
  const marshalPoseAheadOf = (aircraftPose: GroundPose): GroundPose =>
    offsetPose(aircraftPose, length / 2 + MARSHAL.aheadOfNoseM, 0, HALF_TURN);

  /** Returns where the tug will be when the aircraft has been pushed to a pose. Moves nothing. */
  function tugPoseAfterPushTo(aircraftPose: GroundPose): TowPose {
    const { tugDistance, tugFacingOffset } = TOWING;
    return followTowPose(pushingTugPose, noseGearOf(aircraftPose), aircraftPose.yaw, tugDistance, tugFacingOffset);
  }

  function enterStage(stage: GroundCycleStage): void {
    state.stage = stage;
    stageClockS = 0;
    setWaitReason(null);
  }

  const enterNextStage = () => enterStage(stageAfter(state.stage));

  /** Null means that the stage does not wait. */
  function setWaitReason(reason: string | null): void {
    state.blocked = reason !== null;
    state.status = reason;
  }

  /** Whether the aircraft can be at a pose. During the pushback, the tug must fit there, too. */
  function isDepartureClear(type: string, point: PlanPoint, yaw: number, occupied: readonly Footprint[]): boolean {
    if (!departures.clear(type, point, yaw, occupied)) return false;
    if (state.stage !== 'pushback') return true;
    const pushedAircraft = aircraftFootprint(type, point, [Math.cos(yaw), -Math.sin(yaw)]);
    return crew.canStandAt('tug', tugPoseAfterPushTo({ point, yaw }), [...occupied, pushedAircraft]);
  }

  /** Starts the next turnaround as soon as all vehicles of the last one have left. */
  function start(): void {
    state.sample = null;
    if (crew.isAnyLeaving()) {
      waitUntilCrewHasLeft();
      return;
    }
    state.round++;
    enterStage('arrival');
    pushingTugPose = null;
    createMotions();
    placeActorsAtStart();
  }

  /** In the stage "recycle", `step` calls `start` again when the last vehicle has left. */
  function waitUntilCrewHasLeft(): void {
    aircraft.visible = false;
    crew.hide();
    enterStage('recycle');
  }

  function createMotions(): void {
    arrivalMotion = createTaxiMotion({ ...cycle.arrival, model }, approaches);
    departureMotion = createDepartureMotion({ ...cycle.departure, model } as DeparturePlan, {
      locate: departures.locate,
      clear: isDepartureClear,
      serviceClear: (actor, occupied) => layout.clear(serviceActorFootprint(actor), occupied),
      dispatchOptions: () => ({ ...TOWING, tugStart: groundPoseOf(vehicles.tug) }),
    });
  }

  function placeActorsAtStart(): void {
    const { point, yaw } = approaches.locate(cycle.arrival, 0);
    placeAircraft(aircraft, point, yaw);
    aircraft.visible = true;
    crew.placeAt('fuel', paths.fuelIn.stations[0]);
    crew.placeAt('baggage', paths.baggageIn.stations[0]);
    crew.placeAt('tug', paths.tugIn.stations[0]);
    crew.hide(); // each vehicle appears when its stage begins
  }

  /** Moves the aircraft by one step. The aircraft waits until its fuel truck and baggage train are out of its way. */
  function moveAircraft(motion: GroundSampler, dt: number, reasonIfBlocked: string): GroundMotionSample {
    const isTruckOrTrain = (kind: KaohsiungServiceKind) => kind === 'fuel' || kind === 'baggage';
    const leavingVehicles = crew.visibleFootprints((kind) => isTruckOrTrain(kind) && crew.isLeaving(kind));
    const obstacles = leavingVehicles.length ? [...getObstacles(), ...leavingVehicles] : getObstacles();
    const sample = motion.sample(dt, obstacles);
    state.sample = sample;
    placeAircraft(aircraft, sample.point, sample.yaw);
    setWaitReason(sample.blocked ? reasonIfBlocked : null);
    return sample;
  }

  /** Moves a vehicle by one step along its path. The vehicle waits while something is in its way. */
  function moveVehicle(kind: KaohsiungServiceKind, path: ServicePath, dt: number): void {
    if (crew.isLeaving(kind)) {
      setWaitReason(WAIT_REASONS.crewReturning);
      return;
    }
    const pose = sampleServicePath(path, (stageClockS + dt) / tripDurationS(path));
    const occupied = [
      ...getObstacles(),
      aircraftFootprintOf(aircraft),
      ...crew.visibleFootprints((other) => other !== kind),
    ];
    if (!crew.canStandAt(kind, pose, occupied)) {
      setWaitReason(WAIT_REASONS.vehicle);
      return;
    }
    setWaitReason(null);
    stageClockS += dt;
    crew.placeAt(kind, pose);
  }

  function driveToAircraft(kind: KaohsiungServiceKind, path: ServicePath, dt: number): void {
    moveVehicle(kind, path, dt);
    if (stageClockS >= tripDurationS(path)) enterNextStage();
  }

  /** Moves a vehicle by one step along its fixed path. Sends it away near the end of the path. */
  function driveFromAircraft(kind: KaohsiungServiceKind, path: ServicePath, dt: number): void {
    moveVehicle(kind, path, dt);
    const { beforeEnd, minOnPath } = LEAVES_FIXED_PATH_S;
    const leavesPathAfterS = Math.max(minOnPath, tripDurationS(path) - beforeEnd);
    if (stageClockS < leavesPathAfterS) return;
    crew.sendAway(kind);
    enterNextStage();
  }

  /** Lets time pass in a stage of fixed duration. Returns whether the stage is over. */
  function advanceClock(stage: keyof typeof STAGE_DURATION_S, dt: number): boolean {
    setWaitReason(null);
    stageClockS += dt;
    return stageClockS >= STAGE_DURATION_S[stage];
  }

  function workBesideAircraft(stage: keyof typeof STAGE_DURATION_S, dt: number): void {
    const isOver = advanceClock(stage, dt);
    if (isOver) enterNextStage();
  }

  /** Functions that move the aircraft, the vehicles and the marshaller by one step, for each stage. */
  const MOVE_ACTORS: Record<Exclude<GroundCycleStage, 'gap' | 'recycle'>, (dt: number) => void> = {
    arrival(dt) {
      const { remaining, parked } = moveAircraft(arrivalMotion, dt, WAIT_REASONS.arrival);
      const marshalPose = marshalPoseAheadOf(parkedPose);
      const isGuiding = remaining < MARSHAL.guidesFromM && crew.canStandAt('marshal', marshalPose, getObstacles());
      crew.placeAt('marshal', marshalPose, isGuiding);
      if (!parked) return;
      crew.sendAway('marshal');
      enterNextStage();
    },
    fuelIn: (dt) => driveToAircraft('fuel', paths.fuelIn, dt),
    fuelWork: (dt) => workBesideAircraft('fuelWork', dt),
    fuelOut: (dt) => driveFromAircraft('fuel', paths.fuelOut, dt),
    baggageIn: (dt) => driveToAircraft('baggage', paths.baggageIn, dt),
    baggageWork: (dt) => workBesideAircraft('baggageWork', dt),
    baggageOut: (dt) => driveFromAircraft('baggage', paths.baggageOut, dt),
    tugIn: (dt) => driveToAircraft('tug', paths.tugIn, dt),
    hook(dt) {
      towBar.visible = true;
      workBesideAircraft('hook', dt);
    },
    pushback(dt) {
      const { pushStopped } = moveAircraft(departureMotion, dt, WAIT_REASONS.departure);
      const aircraftPose = groundPoseOf(aircraft);
      pushingTugPose = tugPoseAfterPushTo(aircraftPose);
      crew.placeAt('marshal', marshalPoseAheadOf(aircraftPose));
      crew.placeAt('tug', pushingTugPose);
      towBar.visible = true;
      if (!pushStopped) return;
      paths.tugOut = bendTugExitPath(cycle, pushingTugPose);
      enterNextStage();
    },
    tugOut(dt) {
      const { groundDispatch, reverse } = moveAircraft(departureMotion, dt, WAIT_REASONS.dispatch);
      state.status = groundDispatch?.label ?? WAIT_REASONS.dispatch;
      towBar.visible = groundDispatch?.coupled ?? false;
      if (!reverse && groundDispatch?.cleared) enterNextStage();
    },
    taxi(dt) {
      const { finished } = moveAircraft(departureMotion, dt, WAIT_REASONS.departure);
      if (finished) enterNextStage();
    },
    hold(dt) {
      const isOver = advanceClock('hold', dt);
      if (!isOver) return;
      aircraft.visible = false;
      enterNextStage();
    },
  };

  /**
   * Hides the aircraft, or the vehicle of a stage, while something else stands at its place. Returns why the stage must
   * wait, or null.
   */
  function hideIfPlaceIsTaken(stage: GroundCycleStage): string | null {
    const obstacles = getObstacles();
    const isAircraftFree = layout.clear(aircraftFootprintOf(aircraft), obstacles);
    root.visible = isAircraftFree;
    if (!isAircraftFree) return WAIT_REASONS.aircraftCovered;
    const kind = STAGE_VEHICLE[stage];
    const hasStageBegun = stageClockS > 0;
    if (!kind || !hasStageBegun) return null;
    const isVehicleFree = layout.clear(crew.footprintOf(kind), obstacles);
    vehicles[kind].visible = isVehicleFree;
    return isVehicleFree ? null : WAIT_REASONS.vehicleCovered;
  }

  function step(dt: number): void {
    const { stage } = state;
    const isBetweenTurnarounds = stage === 'gap' || stage === 'recycle';
    if (isBetweenTurnarounds) {
      const isReadyForNext = stage === 'gap' ? advanceClock('gap', dt) : !crew.isAnyLeaving();
      if (isReadyForNext) start();
      return;
    }
    if (stage === 'pushback' && crew.isLeaving('marshal')) {
      setWaitReason(WAIT_REASONS.crewReturning);
      return;
    }
    const reasonToWait = hideIfPlaceIsTaken(stage);
    if (reasonToWait) {
      setWaitReason(reasonToWait);
      return;
    }
    MOVE_ACTORS[stage](dt);
    if (state.sample?.groundDispatch) crew.followDispatch(state.sample.groundDispatch);
  }

  return { state, paths, start, step, noseGear: () => noseGearOf(groundPoseOf(aircraft)) };
}
