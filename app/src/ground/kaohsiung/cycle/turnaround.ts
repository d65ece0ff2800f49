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
import { bendTugExitPath, type ServicePath, sampleServicePath, turnaroundPathsOf } from './service-paths';
import { type GroundCycleStage, STAGE_DURATION_S, STAGE_VEHICLE, stageAfter, WAIT_REASONS } from './stages';
import type { createTurnaroundActors } from './turnaround-actors';

export type TurnaroundRoutes = {
  layout: Pick<KaohsiungStandLayout, 'clear'>;
  approaches: Pick<KaohsiungArrivalRoutes, 'locate' | 'clear' | 'paved'>;
  departures: Pick<KaohsiungDepartureRoutes, 'locate' | 'clear'>;
};

type TurnaroundOptions = TurnaroundRoutes & {
  cycle: KaohsiungGroundCycle;
  aircraft: AircraftModel;
  actors: ReturnType<typeof createTurnaroundActors>;
  root: Object3D;
  /** Returns the footprints of all aircraft and vehicles on the apron that are not part of the turnaround. */
  getObstacles(): readonly Footprint[];
};

/** The stages without those in which the page waits for the next turnaround. */
type TurnaroundStage = Exclude<GroundCycleStage, 'gap' | 'recycle'>;

/**
 * The marshaller stands `aheadOfNoseM` metres ahead of the nose, and appears when the aircraft is `guidesFromM` away.
 */
const MARSHAL = { aheadOfNoseM: 9, guidesFromM: 85 };
const HALF_TURN = Math.PI;
const TRIP = { speedMps: 1.2, minDurationS: 4 };
/**
 * A vehicle leaves the aircraft on a fixed path, for at least `minFixedPathS` seconds. A route search takes over
 * `handOverBeforeEndS` seconds before the end of this path, so that the vehicle does not stop there.
 */
const EXIT_TIMING = { minFixedPathS: 5, handOverBeforeEndS: 3 };

const tripDurationS = ({ length }: ServicePath): number => Math.max(TRIP.minDurationS, length / TRIP.speedMps);

/**
 * Plays the simulated turnaround of one aircraft again and again, stage by stage. A stage waits while something is in
 * the way.
 */
export function createTurnaround(options: TurnaroundOptions) {
  const { cycle, aircraft, actors, root, layout, approaches, departures, getObstacles } = options;
  const { model } = cycle;
  const { length } = aircraft.userData.profile;
  const { models, towBar } = actors;
  const paths = turnaroundPathsOf(cycle);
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

  const noseGearOf = (pose: GroundPose): PlanPoint => offsetPose(pose, TOWING.noseGearShareOfLength * length).point;
  const marshalPoseAheadOf = (aircraftPose: GroundPose): GroundPose =>
    offsetPose(aircraftPose, length / 2 + MARSHAL.aheadOfNoseM, 0, HALF_TURN);

  /** Returns where the tug is when it has pushed the aircraft to a pose. */
  function tugPoseFor(pushedAircraft: GroundPose, previousTugPose: TowPose | null): TowPose {
    const { tugDistance, tugFacingOffset } = TOWING;
    const noseGear = noseGearOf(pushedAircraft);
    return followTowPose(previousTugPose, noseGear, pushedAircraft.yaw, tugDistance, tugFacingOffset);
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
    const tugPose = tugPoseFor({ point, yaw }, pushingTugPose);
    return actors.canStandAt('tug', tugPose, [...occupied, pushedAircraft]);
  }

  /** Starts the next turnaround, or waits in the stage "recycle" until all vehicles of the last one have left. */
  function startNextRoundOnceActorsLeft(): void {
    state.sample = null;
    if (actors.isAnyLeaving()) {
      aircraft.visible = false;
      actors.hide();
      enterStage('recycle'); // `step` calls this function again when the last vehicle has left
      return;
    }
    state.round++;
    enterStage('arrival');
    pushingTugPose = null;
    createMotions();
    placeAircraftAndActorsAtStart();
  }

  function createMotions(): void {
    arrivalMotion = createTaxiMotion({ ...cycle.arrival, model }, approaches);
    departureMotion = createDepartureMotion({ ...cycle.departure, model } as DeparturePlan, {
      locate: departures.locate,
      clear: isDepartureClear,
      // `serviceClear` and `dispatchOptions` are for the tug and the crew, which leave the aircraft after the pushback.
      serviceClear: (actor, occupied) => layout.clear(serviceActorFootprint(actor), occupied),
      dispatchOptions: () => ({ ...TOWING, tugStart: groundPoseOf(models.tug) }),
    });
  }

  function placeAircraftAndActorsAtStart(): void {
    const { point, yaw } = approaches.locate(cycle.arrival, 0);
    placeAircraft(aircraft, point, yaw);
    aircraft.visible = true;
    actors.placeAt('fuel', paths.fuelIn.stations[0]);
    actors.placeAt('baggage', paths.baggageIn.stations[0]);
    actors.placeAt('tug', paths.tugIn.stations[0]);
    actors.hide(); // each vehicle appears when its stage begins
  }

  /** Moves the aircraft by one step. The aircraft waits until its fuel truck and baggage train are out of its way. */
  function moveAircraft(motion: GroundSampler, dt: number, reasonIfBlocked: string): GroundMotionSample {
    const isTruckOrTrain = (kind: KaohsiungServiceKind) => kind === 'fuel' || kind === 'baggage';
    const leavingVehicles = actors.visibleFootprints((kind) => isTruckOrTrain(kind) && actors.isLeaving(kind));
    const obstacles = leavingVehicles.length ? [...getObstacles(), ...leavingVehicles] : getObstacles();
    const sample = motion.sample(dt, obstacles);
    state.sample = sample;
    placeAircraft(aircraft, sample.point, sample.yaw);
    setWaitReason(sample.blocked ? reasonIfBlocked : null);
    return sample;
  }

  /** Moves a vehicle by one step along its path. The vehicle waits while something is in its way. */
  function moveVehicle(kind: KaohsiungServiceKind, path: ServicePath, dt: number): void {
    if (actors.isLeaving(kind)) {
      setWaitReason(WAIT_REASONS.actorsStillLeaving);
      return;
    }
    const pose = sampleServicePath(path, (stageClockS + dt) / tripDurationS(path));
    const occupied = [
      ...getObstacles(),
      aircraftFootprintOf(aircraft),
      ...actors.visibleFootprints((other) => other !== kind),
    ];
    if (!actors.canStandAt(kind, pose, occupied)) {
      setWaitReason(WAIT_REASONS.vehicle);
      return;
    }
    setWaitReason(null);
    stageClockS += dt;
    actors.placeAt(kind, pose);
  }

  function driveToAircraft(kind: KaohsiungServiceKind, path: ServicePath, dt: number): void {
    moveVehicle(kind, path, dt);
    if (stageClockS >= tripDurationS(path)) enterNextStage();
  }

  /**
   * Moves a vehicle by one step along its fixed path away from the aircraft. Shortly before the end of this path, the
   * vehicle starts to search for a route of its own.
   */
  function driveFromAircraft(kind: KaohsiungServiceKind, path: ServicePath, dt: number): void {
    moveVehicle(kind, path, dt);
    const { minFixedPathS, handOverBeforeEndS } = EXIT_TIMING;
    const routeSearchTakesOverAtS = Math.max(minFixedPathS, tripDurationS(path) - handOverBeforeEndS);
    if (stageClockS < routeSearchTakesOverAtS) return;
    actors.sendAway(kind);
    enterNextStage();
  }

  function passTime(dt: number): void {
    setWaitReason(null);
    stageClockS += dt;
  }

  const isStageOver = (stage: keyof typeof STAGE_DURATION_S) => stageClockS >= STAGE_DURATION_S[stage];

  function waitForEndOfStage(stage: 'fuelWork' | 'baggageWork' | 'hook', dt: number): void {
    passTime(dt);
    if (isStageOver(stage)) enterNextStage();
  }

  /** Functions that move the aircraft, the vehicles and the marshaller by one step, for each stage. */
  const MOVE_IN_STAGE: Record<TurnaroundStage, (dt: number) => void> = {
    arrival(dt) {
      const { remaining, parked } = moveAircraft(arrivalMotion, dt, WAIT_REASONS.arrival);
      const marshalPose = marshalPoseAheadOf(parkedPose);
      const isGuiding = remaining < MARSHAL.guidesFromM && actors.canStandAt('marshal', marshalPose, getObstacles());
      actors.placeAt('marshal', marshalPose, isGuiding);
      if (!parked) return;
      actors.sendAway('marshal');
      enterNextStage();
    },
    fuelIn: (dt) => driveToAircraft('fuel', paths.fuelIn, dt),
    fuelWork: (dt) => waitForEndOfStage('fuelWork', dt),
    fuelOut: (dt) => driveFromAircraft('fuel', paths.fuelOut, dt),
    baggageIn: (dt) => driveToAircraft('baggage', paths.baggageIn, dt),
    baggageWork: (dt) => waitForEndOfStage('baggageWork', dt),
    baggageOut: (dt) => driveFromAircraft('baggage', paths.baggageOut, dt),
    tugIn: (dt) => driveToAircraft('tug', paths.tugIn, dt),
    hook(dt) {
      towBar.visible = true;
      waitForEndOfStage('hook', dt);
    },
    pushback(dt) {
      const { pushStopped } = moveAircraft(departureMotion, dt, WAIT_REASONS.departure);
      const aircraftPose = groundPoseOf(aircraft);
      pushingTugPose = tugPoseFor(aircraftPose, pushingTugPose);
      actors.placeAt('marshal', marshalPoseAheadOf(aircraftPose));
      actors.placeAt('tug', pushingTugPose);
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
      passTime(dt);
      if (!isStageOver('hold')) return;
      aircraft.visible = false;
      enterNextStage();
    },
  };

  /** Whether a footprint is free of all aircraft and vehicles that are not part of the turnaround. */
  const isPlaceFree = (footprint: Footprint) => layout.clear(footprint, getObstacles());

  /** Moves everything by one step. Hides the aircraft, or the vehicle at work, while its place is taken. */
  function moveWithinStage(stage: TurnaroundStage, dt: number): void {
    if (stage === 'pushback' && actors.isLeaving('marshal')) {
      setWaitReason(WAIT_REASONS.actorsStillLeaving);
      return;
    }
    root.visible = isPlaceFree(aircraftFootprintOf(aircraft));
    if (!root.visible) {
      setWaitReason(WAIT_REASONS.aircraftPlaceTaken);
      return;
    }
    const vehicleKind = STAGE_VEHICLE[stage];
    const hasStageBegun = stageClockS > 0; // until then, the vehicle is not shown, even if its place is free
    if (vehicleKind && hasStageBegun) {
      const isVehicleFree = isPlaceFree(actors.footprintOf(vehicleKind));
      models[vehicleKind].visible = isVehicleFree;
      if (!isVehicleFree) {
        setWaitReason(WAIT_REASONS.vehiclePlaceTaken);
        return;
      }
    }
    MOVE_IN_STAGE[stage](dt);
    const crewAfterPushback = state.sample?.groundDispatch;
    if (crewAfterPushback) actors.moveTugAndMarshal(crewAfterPushback);
  }

  function step(dt: number): void {
    switch (state.stage) {
      case 'gap': // a short pause
        passTime(dt);
        if (isStageOver('gap')) startNextRoundOnceActorsLeft();
        break;
      case 'recycle': // the vehicles of the last turnaround are still leaving
        if (!actors.isAnyLeaving()) startNextRoundOnceActorsLeft();
        break;
      default:
        moveWithinStage(state.stage, dt);
    }
  }

  return {
    state,
    paths,
    start: startNextRoundOnceActorsLeft,
    step,
    noseGear: () => noseGearOf(groundPoseOf(aircraft)),
    /** Returns the signal that the marshaller gives after the pushback. */
    marshalGesture: () => state.sample?.groundDispatch?.actors.marshal,
  };
}
