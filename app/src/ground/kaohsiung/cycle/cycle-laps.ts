import type { Object3D } from 'three';
import type { AircraftModel } from '../../../aircraft/aircraft-model';
import { createDepartureMotion } from '../../../aircraft/motion/ground/departure-motion';
import type { DeparturePlan } from '../../../aircraft/motion/ground/departure-segments';
import { type GroundPose, serviceActorFootprint } from '../../../aircraft/motion/ground/pushback-crew';
import { createTaxiMotion } from '../../../aircraft/motion/ground/taxi-motion';
import { aircraftFootprint, type Footprint } from '../../../aircraft/placement/footprints';
import { aircraftFootprintOf } from '../../../aircraft/placement/model-placement';
import type { PlanPoint } from '../../../core/plan';
import { followTowPose, groundPoseOf, offsetPose, type TowPose } from '../../vehicles/motion';
import { placeAircraft } from '../estimate-aircraft';
import type { GroundMotionSample, GroundSampler } from '../hand-over/continuation-planning';
import type { KaohsiungStandLayout } from '../layout/stand-layout';
import type { KaohsiungArrivalRoutes } from '../routes/arrival-routes';
import type { KaohsiungDepartureRoutes } from '../routes/departure-routes';
import type { createCycleCrew } from './cycle-crew';
import { type KaohsiungGroundCycle, TOWING } from './cycle-file';
import { type CyclePaths, cyclePathsOf, sampleServicePath, tugExitPathFrom } from './service-paths';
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
  getOthers(): readonly Footprint[];
};

const MARSHAL = { beforeNoseM: 9, guidesFromM: 85 };
const TRIP = { speedMps: 1.2, minDurationS: 4 };
/**
 * When a departing vehicle begins to search for its way out: at least `earliest` seconds after it set out, and
 * `beforeEnd` seconds before it reaches the end of its lane.
 */
const WITHDRAWS_S = { earliest: 5, beforeEnd: 3 };

/**
 * Plays the simulated turnaround of one aircraft again and again, stage by stage. A stage waits while something is in
 * the way.
 */
export function createCycleLaps(options: CycleLapsOptions) {
  const { cycle, aircraft, crew, root, layout, approaches, departures, getOthers } = options;
  const { model } = cycle;
  const { length } = aircraft.userData.profile;
  const { vehicles, towBar } = crew;
  const paths = cyclePathsOf(cycle);
  const parked: GroundPose = {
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
  let clock = 0;
  let arrival: GroundSampler;
  let departure: GroundSampler;
  let tow: TowPose | null = null;

  const noseGearOf = (pose: GroundPose): PlanPoint => offsetPose(pose, TOWING.noseGear * length).point;
  const marshalPoseAheadOfNose = (pose: GroundPose) => offsetPose(pose, length / 2 + MARSHAL.beforeNoseM, 0, Math.PI);
  const tugFor = (pose: GroundPose) =>
    followTowPose(tow, noseGearOf(pose), pose.yaw, TOWING.tugDistance, TOWING.tugFacingOffset);

  function enterStage(stage: GroundCycleStage = stageAfter(state.stage)): void {
    state.stage = stage;
    clock = 0;
    setWaiting(null);
  }

  function setWaiting(status: string | null): void {
    state.blocked = status !== null;
    state.status = status;
  }

  /** Whether the aircraft can be at a pose. During the pushback, the tug must fit there, too. */
  function isDepartureClear(type: string, point: PlanPoint, yaw: number, occupied: readonly Footprint[]): boolean {
    if (!departures.clear(type, point, yaw, occupied)) return false;
    if (state.stage !== 'pushback') return true;
    const own = aircraftFootprint(type, point, [Math.cos(yaw), -Math.sin(yaw)]);
    return crew.fitsAt('tug', tugFor({ point, yaw }), [...occupied, own]);
  }

  function startLap(): void {
    state.sample = null;
    const isCrewStillLeaving = crew.retirement.records.size > 0;
    if (isCrewStillLeaving) {
      aircraft.visible = false;
      crew.hide();
      enterStage('recycle');
      return;
    }
    state.round++;
    enterStage('arrival');
    tow = null;
    arrival = createTaxiMotion({ ...cycle.arrival, model }, approaches);
    departure = createDepartureMotion({ ...cycle.departure, model } as DeparturePlan, {
      locate: departures.locate,
      clear: isDepartureClear,
      serviceClear: (actor, occupied) => layout.clear(serviceActorFootprint(actor), occupied),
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
    const leaving = crew.footprints((kind) => crew.isLeaving(kind) && (kind === 'fuel' || kind === 'baggage'));
    const sample = motion.sample(dt, leaving.length ? [...getOthers(), ...leaving] : getOthers());
    state.sample = sample;
    placeAircraft(aircraft, sample.point, sample.yaw);
    setWaiting(sample.blocked ? blockedStatus : null);
    return sample;
  }

  function driveTrip(stage: keyof CyclePaths, dt: number): void {
    const kind = STAGE_VEHICLE[stage]!;
    if (crew.isLeaving(kind)) {
      setWaiting(WAITS.crewReturning);
      return;
    }
    const path = paths[stage];
    const seconds = Math.max(TRIP.minDurationS, path.length / TRIP.speedMps);
    const pose = sampleServicePath(path, (clock + dt) / seconds);
    const occupied = [...getOthers(), aircraftFootprintOf(aircraft), ...crew.footprints((other) => other !== kind)];
    if (!crew.fitsAt(kind, pose, occupied)) {
      setWaiting(WAITS.vehicle);
      return;
    }
    setWaiting(null);
    clock += dt;
    crew.placeAt(kind, pose);
    const isLeavingAircraft = stage.endsWith('Out');
    const withdrawsAfterS = Math.max(WITHDRAWS_S.earliest, seconds - WITHDRAWS_S.beforeEnd);
    const stageEndsAfterS = isLeavingAircraft ? withdrawsAfterS : seconds;
    if (clock < stageEndsAfterS) return;
    if (isLeavingAircraft) crew.withdraw(kind);
    enterStage();
  }

  function advanceClock(stage: keyof typeof STAGE_S, dt: number): boolean {
    setWaiting(null);
    clock += dt;
    return clock >= STAGE_S[stage];
  }

  const WORK: Record<Exclude<GroundCycleStage, 'gap' | 'recycle'>, (dt: number) => void> = {
    arrival(dt) {
      const sample = moveAircraft(arrival, dt, WAITS.arrival);
      const place = marshalPoseAheadOfNose(parked);
      crew.placeAt(
        'marshal',
        place,
        sample.remaining < MARSHAL.guidesFromM && crew.fitsAt('marshal', place, getOthers()),
      );
      if (!sample.parked) return;
      crew.withdraw('marshal');
      enterStage();
    },
    fuelIn: (dt) => driveTrip('fuelIn', dt),
    fuelWork: (dt) => advanceClock('fuelWork', dt) && enterStage(),
    fuelOut: (dt) => driveTrip('fuelOut', dt),
    baggageIn: (dt) => driveTrip('baggageIn', dt),
    baggageWork: (dt) => advanceClock('baggageWork', dt) && enterStage(),
    baggageOut: (dt) => driveTrip('baggageOut', dt),
    tugIn: (dt) => driveTrip('tugIn', dt),
    hook(dt) {
      towBar.visible = true;
      if (advanceClock('hook', dt)) enterStage();
    },
    pushback(dt) {
      const { pushStopped } = moveAircraft(departure, dt, WAITS.departure);
      const pose = groundPoseOf(aircraft);
      tow = tugFor(pose);
      crew.placeAt('marshal', marshalPoseAheadOfNose(pose));
      crew.placeAt('tug', tow);
      towBar.visible = true;
      if (!pushStopped) return;
      paths.tugOut = tugExitPathFrom(cycle, tow);
      enterStage();
    },
    tugOut(dt) {
      const { groundDispatch, reverse } = moveAircraft(departure, dt, WAITS.dispatch);
      state.status = groundDispatch?.label ?? WAITS.dispatch;
      towBar.visible = groundDispatch?.coupled ?? false;
      if (!reverse && groundDispatch?.cleared) enterStage();
    },
    taxi: (dt) => moveAircraft(departure, dt, WAITS.departure).finished && enterStage(),
    hold(dt) {
      if (!advanceClock('hold', dt)) return;
      aircraft.visible = false;
      enterStage();
    },
  };

  function step(dt: number): void {
    const { stage } = state;
    if (stage === 'recycle') {
      const haveAllVehiclesLeft = crew.retirement.records.size === 0;
      if (haveAllVehiclesLeft) startLap();
      return;
    }
    if (stage === 'gap') {
      const isPauseOver = advanceClock('gap', dt);
      if (isPauseOver) startLap();
      return;
    }
    if (stage === 'pushback' && crew.isLeaving('marshal')) {
      setWaiting(WAITS.crewReturning);
      return;
    }

    const others = getOthers();
    root.visible = layout.clear(aircraftFootprintOf(aircraft), others);
    if (!root.visible) {
      setWaiting(WAITS.aircraftCovered);
      return;
    }
    const kind = STAGE_VEHICLE[stage];
    const hasStageBegun = clock > 0;
    if (kind && hasStageBegun) {
      vehicles[kind].visible = layout.clear(crew.footprintOf(kind), others);
      if (!vehicles[kind].visible) {
        setWaiting(WAITS.vehicleCovered);
        return;
      }
    }
    WORK[stage](dt);
    if (state.sample?.groundDispatch) crew.follow(state.sample.groundDispatch);
  }

  return { state, paths, startLap, step, noseGear: () => noseGearOf(groundPoseOf(aircraft)) };
}
