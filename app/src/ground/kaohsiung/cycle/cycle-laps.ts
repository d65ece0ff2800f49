/*
 * Plays the turnaround as a state machine: `step` hands each time step to the work of the current
 * stage, which moves on when its own condition is met. The aircraft follows two motion samplers,
 * one for the arrival and one for the departure, while vehicles follow fixed paths driven by
 * `clock`. `startLap` must run before the first `step`, because it creates the samplers; later
 * laps start from within `step`, after the pause. `state` and `paths` are shared with the caller
 * and changed in place.
 */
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
import type { createCycleCrew } from './cycle-crew';
import { type KaohsiungGroundCycle, TOWING } from './cycle-file';
import { cyclePathsOf, type ServicePath, sampleServicePath, tugExitPathFrom } from './service-paths';
import { type GroundCycleStage, STAGE_S, STAGE_VEHICLE, stageAfter, WAITS } from './stages';

export type CycleGround = {
  layout: Pick<KaohsiungStandLayout, 'clear'>;
  approaches: Pick<KaohsiungArrivalRoutes, 'locate' | 'clear' | 'paved'>;
  departures: Pick<KaohsiungDepartureRoutes, 'locate' | 'clear'>;
};

type CycleLapsOptions = CycleGround & {
  cycle: KaohsiungGroundCycle;
  aircraft: AircraftModel;
  crew: ReturnType<typeof createCycleCrew>;
  root: Object3D;
  /**
   * Called anew for each check, so the list may differ from one step to the next.
   */
  getOthers(): readonly Footprint[];
};

/** The marshaller stands `aheadOfNoseM` metres ahead of the nose, and appears when the aircraft is `guidesFromM` away. */
const MARSHAL = { aheadOfNoseM: 9, guidesFromM: 85 };
/**
 * This is the average speed over a trip. `sampleServicePath` eases with a smoothstep, whose
 * steepest slope is 1.5, so a vehicle reaches 1.8 m/s halfway.
 */
const TRIP = { speedMps: 1.2, minDurationS: 4 };
/**
 * A vehicle that drives away along its lane starts to search for a way out `beforeEnd` seconds before the end of the
 * lane, but never in the first `earliest` seconds of the drive.
 */
const SEARCHES_WAY_OUT_S = { earliest: 5, beforeEnd: 3 };

/**
 * A path of 30 m takes 25 s. One of 3 m would take 2.5 s and is stretched to 4 s. The minimum also
 * keeps the duration above zero for a path without length, as `moveVehicle` divides by it.
 */
const tripDurationS = ({ length }: ServicePath): number => Math.max(TRIP.minDurationS, length / TRIP.speedMps);

/**
 * Plays the simulated turnaround of one aircraft again and again, stage by stage. A stage waits while something is in
 * the way.
 */
export function createCycleLaps(options: CycleLapsOptions) {
  const { cycle, aircraft, crew, root, layout, approaches, departures, getOthers } = options;
  const { model } = cycle;
  const { length } = aircraft.userData.profile;
  const { vehicles, towBar } = crew;
  // `tugOut` is replaced at the end of each pushback, so read it from this object when it is
  // needed instead of keeping a copy.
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
  // Seconds of progress in the current stage. It stands still while a vehicle is blocked, and it
  // stays 0 in the stages that a motion sampler drives.
  let clock = 0;
  let arrival: GroundSampler;
  let departure: GroundSampler;
  // The last pose of the coupled tug, from which the next one is derived. It is null from the
  // start of a lap until the first step of the pushback.
  let tow: TowPose | null = null;

  const noseGearOf = (pose: GroundPose): PlanPoint => offsetPose(pose, TOWING.noseGear * length).point;
  // Poses refer to the aircraft's middle, so half the length comes on top: for an aircraft of 40
  // m, the marshaller stands 20 + 9 = 29 m ahead of it.
  const marshalPoseFor = (aircraftPose: GroundPose) =>
    offsetPose(aircraftPose, length / 2 + MARSHAL.aheadOfNoseM, 0, Math.PI);
  /** Returns the pose to which the tug, now at `tow`, comes when the aircraft moves to a pose. */
  const tugPoseFor = (aircraftPose: GroundPose) =>
    followTowPose(tow, noseGearOf(aircraftPose), aircraftPose.yaw, TOWING.tugDistance, TOWING.tugFacingOffset);

  // Time by which the previous stage ran over is dropped, so each stage counts from 0.
  function enterStage(stage: GroundCycleStage): void {
    state.stage = stage;
    clock = 0;
    setWaiting(null);
  }

  const enterNextStage = () => enterStage(stageAfter(state.stage));

  // Keeps the flag and the text in step. `tugOut` overwrites the text afterwards, so there a text
  // can be shown although nothing is blocked.
  function setWaiting(status: string | null): void {
    state.blocked = status !== null;
    state.status = status;
  }

  /** Whether the aircraft can be at a pose. During the pushback, the tug must fit there, too. */
  function isDepartureClear(type: string, point: PlanPoint, yaw: number, occupied: readonly Footprint[]): boolean {
    if (!departures.clear(type, point, yaw, occupied)) return false;
    // The stage is read at the time of the check, because the same sampler later drives the taxi,
    // when the tug is no longer coupled.
    if (state.stage !== 'pushback') return true;
    // The tug is tested against the aircraft at the pose in question, not where it stands now. The
    // direction has a minus because of the scene's axes: yaw 0 gives [1, 0], a quarter turn gives
    // [0, -1].
    const own = aircraftFootprint(type, point, [Math.cos(yaw), -Math.sin(yaw)]);
    return crew.fitsAt('tug', tugPoseFor({ point, yaw }), [...occupied, own]);
  }

  // Starts a lap, or goes to "recycle" while some of the crew is still leaving, since the new lap
  // needs the same vehicles. `step` then calls this again once they are gone, and only the lap
  // that really starts raises `round`.
  function startLap(): void {
    state.sample = null;
    if (crew.isAnyLeaving()) {
      aircraft.visible = false;
      crew.hide();
      enterStage('recycle');
      return;
    }
    state.round++;
    enterStage('arrival');
    tow = null;
    // The samplers keep their progress between calls, so each lap needs new ones.
    arrival = createTaxiMotion({ ...cycle.arrival, model }, approaches);
    departure = createDepartureMotion({ ...cycle.departure, model } as DeparturePlan, {
      locate: departures.locate,
      clear: isDepartureClear,
      serviceClear: (actor, occupied) => layout.clear(serviceActorFootprint(actor), occupied),
      // A function, so that the tug's pose is read when it is asked for. At this point of the lap
      // the tug is not yet at the aircraft.
      dispatchOptions: () => ({ ...TOWING, tugStart: groundPoseOf(vehicles.tug) }),
    });
    const { point, yaw } = approaches.locate(cycle.arrival, 0);
    placeAircraft(aircraft, point, yaw);
    aircraft.visible = true;
    crew.hide();
    crew.placeAt('fuel', paths.fuelIn.stations[0], false);
    crew.placeAt('baggage', paths.baggageIn.stations[0], false);
    crew.placeAt('tug', paths.tugIn.stations[0], false);
  }

  /** Moves the aircraft by one step. The aircraft waits until its fuel truck and baggage train are out of its way. */
  function moveAircraft(motion: GroundSampler, dt: number, blockedStatus: string): GroundMotionSample {
    // Only these two kinds hold up the aircraft here. A marshaller or tug that is leaving is not
    // added to the obstacles.
    const leaving = crew.footprints((kind) => crew.isLeaving(kind) && (kind === 'fuel' || kind === 'baggage'));
    const sample = motion.sample(dt, leaving.length ? [...getOthers(), ...leaving] : getOthers());
    state.sample = sample;
    placeAircraft(aircraft, sample.point, sample.yaw);
    setWaiting(sample.blocked ? blockedStatus : null);
    return sample;
  }

  /** Moves a vehicle by one step along its path. The vehicle waits while something is in its way. */
  function moveVehicle(kind: KaohsiungServiceKind, path: ServicePath, dt: number): void {
    // A vehicle that is still withdrawing cannot be driven along a path at the same time, so the
    // stage waits for it.
    if (crew.isLeaving(kind)) {
      setWaiting(WAITS.crewReturning);
      return;
    }
    // Tries the pose one step ahead. `clock` advances only if the vehicle fits there, so a blocked
    // vehicle stays where it is and later goes on from the same point.
    const pose = sampleServicePath(path, (clock + dt) / tripDurationS(path));
    // The vehicle's own footprint is left out, as it would otherwise block itself.
    const occupied = [...getOthers(), aircraftFootprintOf(aircraft), ...crew.footprints((other) => other !== kind)];
    if (!crew.fitsAt(kind, pose, occupied)) {
      setWaiting(WAITS.vehicle);
      return;
    }
    setWaiting(null);
    clock += dt;
    crew.placeAt(kind, pose);
  }

  function driveToAircraft(kind: KaohsiungServiceKind, path: ServicePath, dt: number): void {
    moveVehicle(kind, path, dt);
    // The last step may overshoot the duration. This does no harm, because the smoothstep holds
    // the vehicle at the end of its path.
    if (clock >= tripDurationS(path)) enterNextStage();
  }

  function driveAway(kind: KaohsiungServiceKind, path: ServicePath, dt: number): void {
    moveVehicle(kind, path, dt);
    const { earliest, beforeEnd } = SEARCHES_WAY_OUT_S;
    // On a lane of 30 m, which takes 25 s, the search starts after 22 s. A lane of 3 m takes 4 s,
    // so the vehicle stands at its end until 5 s have passed.
    if (clock < Math.max(earliest, tripDurationS(path) - beforeEnd)) return;
    // From here on the withdrawal moves the vehicle, and the next stage begins while it is still
    // on its way out.
    crew.withdraw(kind);
    enterNextStage();
  }

  /** Lets time pass in a stage of fixed duration. Returns whether the stage is over. */
  function advanceClock(stage: keyof typeof STAGE_S, dt: number): boolean {
    setWaiting(null);
    clock += dt;
    return clock >= STAGE_S[stage];
  }

  function workBesideAircraft(stage: keyof typeof STAGE_S, dt: number): void {
    const isOver = advanceClock(stage, dt);
    if (isOver) enterNextStage();
  }

  // "gap" and "recycle" are missing because `step` handles them itself, before it checks whether
  // the aircraft is covered. The type demands an entry for each other stage.
  const WORK: Record<Exclude<GroundCycleStage, 'gap' | 'recycle'>, (dt: number) => void> = {
    arrival(dt) {
      const { remaining, parked } = moveAircraft(arrival, dt, WAITS.arrival);
      // Taken from the parked pose, so the marshaller waits at the stand while the aircraft
      // approaches.
      const marshalPose = marshalPoseFor(parkedPose);
      const isGuiding = remaining < MARSHAL.guidesFromM && crew.fitsAt('marshal', marshalPose, getOthers());
      crew.placeAt('marshal', marshalPose, isGuiding);
      if (!parked) return;
      crew.withdraw('marshal');
      enterNextStage();
    },
    fuelIn: (dt) => driveToAircraft('fuel', paths.fuelIn, dt),
    fuelWork: (dt) => workBesideAircraft('fuelWork', dt),
    fuelOut: (dt) => driveAway('fuel', paths.fuelOut, dt),
    baggageIn: (dt) => driveToAircraft('baggage', paths.baggageIn, dt),
    baggageWork: (dt) => workBesideAircraft('baggageWork', dt),
    baggageOut: (dt) => driveAway('baggage', paths.baggageOut, dt),
    tugIn: (dt) => driveToAircraft('tug', paths.tugIn, dt),
    hook(dt) {
      towBar.visible = true;
      workBesideAircraft('hook', dt);
    },
    pushback(dt) {
      const { pushStopped } = moveAircraft(departure, dt, WAITS.departure);
      const pose = groundPoseOf(aircraft);
      // Must follow the aircraft's move and happen once per step: the new tug pose depends on both
      // the new aircraft pose and the previous `tow`.
      tow = tugPoseFor(pose);
      crew.placeAt('marshal', marshalPoseFor(pose));
      crew.placeAt('tug', tow);
      towBar.visible = true;
      if (!pushStopped) return;
      // The tug was led by the aircraft and may have stopped beside the planned start of its exit
      // path, so the path is bent to begin at its real pose.
      paths.tugOut = tugExitPathFrom(cycle, tow);
      enterNextStage();
    },
    tugOut(dt) {
      // The departure sampler goes on from the pushback and supplies the state of the ground crew.
      // Without a `groundDispatch`, the tow bar is hidden and the stage does not end.
      const { groundDispatch, reverse } = moveAircraft(departure, dt, WAITS.dispatch);
      state.status = groundDispatch?.label ?? WAITS.dispatch;
      towBar.visible = groundDispatch?.coupled ?? false;
      if (!reverse && groundDispatch?.cleared) enterNextStage();
    },
    taxi(dt) {
      const { finished } = moveAircraft(departure, dt, WAITS.departure);
      if (finished) enterNextStage();
    },
    hold(dt) {
      const isOver = advanceClock('hold', dt);
      if (!isOver) return;
      aircraft.visible = false;
      enterNextStage();
    },
  };

  function step(dt: number): void {
    const { stage } = state;
    if (stage === 'recycle') {
      if (!crew.isAnyLeaving()) startLap();
      return;
    }
    if (stage === 'gap') {
      const isPauseOver = advanceClock('gap', dt);
      if (isPauseOver) startLap();
      return;
    }
    // The pushback places the marshaller in every step, so it cannot begin before the withdrawal
    // that followed the arrival is over.
    if (stage === 'pushback' && crew.isLeaving('marshal')) {
      setWaiting(WAITS.crewReturning);
      return;
    }

    const others = getOthers();
    // Hides the whole turnaround while another footprint covers the aircraft. No stage work is
    // done meanwhile, so it later resumes where it stopped.
    root.visible = layout.clear(aircraftFootprintOf(aircraft), others);
    if (!root.visible) {
      setWaiting(WAITS.aircraftCovered);
      return;
    }
    const kind = STAGE_VEHICLE[stage];
    // Before the first progress of a stage, the vehicle is not tested here; `moveVehicle` decides
    // whether it can set off.
    const hasStageBegun = clock > 0;
    if (kind && hasStageBegun) {
      vehicles[kind].visible = layout.clear(crew.footprintOf(kind), others);
      if (!vehicles[kind].visible) {
        setWaiting(WAITS.vehicleCovered);
        return;
      }
    }
    WORK[stage](dt);
    // Comes after the stage's work, to use the sample of this step. Stages that do not move the
    // aircraft keep the last sample, until `startLap` clears it.
    if (state.sample?.groundDispatch) crew.follow(state.sample.groundDispatch);
  }

  return { state, paths, startLap, step, noseGear: () => noseGearOf(groundPoseOf(aircraft)) };
}
