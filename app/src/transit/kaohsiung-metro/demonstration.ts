import { MathUtils, Vector3 } from 'three';
import { serviceHeadline } from '../kit/cards/identity';
import { distanceSign, type RunningDirection, type TrackPoint } from '../kit/network-data';
import type { TrackPath } from '../kit/track-path';
import { placeTrainCars } from '../kit/trains/car-poses';
import {
  addTrainModel,
  disposeTrain,
  setTrainLights,
  setTrainVisible,
  type TrainWithModel,
} from '../kit/trains/city-train';
import { buildKaohsiungMetroTrainModel, kaohsiungMetroTrainSpec } from './metro-train-model';
import { ABOVE_TRAIN_M, type TrainOptions } from './timetable-trains';

/** `head` is the distance of the train's leading end along its track, `total` the duration of the run in seconds. */
type DemonstrationRunState = {
  head: number;
  phase: string;
  total: number;
  finished: boolean;
  target: string;
  modelOnly: true;
};

export type DemonstrationTrain = TrainWithModel & {
  kind: 'demonstration';
  id: string;
  direction: RunningDirection;
  destination: string;
  report: { service_type: 'kaohsiung-demo'; line: 'R'; vehicle_no: string; model_only: true };
  phases: readonly RunPhase[];
  /** Null if the track does not allow a run. */
  state: DemonstrationRunState | null;
  position: Vector3;
  visible: boolean;
  label?: HTMLElement;
};

const RUNS = {
  S: { target: 'R3', destination: '小港', atTarget: 'R3 停站展示' },
  N: { target: 'R4A', destination: '草衙', atTarget: 'R4A 停站展示' },
};
const DWELL_S = 18;
// Average of a run. The speed rises smoothly to 16 m/s and falls again, so its average is 16 / 1.5 m/s.
const SECONDS_PER_M = 1.5 / 16;
const MAX_STEP_S = 0.1;
const AIRPORT_STATION = 'R4';
const { length: TRAIN_M } = kaohsiungMetroTrainSpec;

/**
 * Part of a run in which the train stands, or runs to the next place. `fromM` and `toM` are distances of its front
 * along the track.
 */
type RunPhase = { text: string; fromM: number; toM: number; startsAt: number; endsAt: number };

/**
 * Plans the run of a train that stands at R4, runs to the next station, stops there and then leaves the scene. Empty if
 * the track does not lead to that station.
 */
function planDemonstrationRun(track: TrackPath, direction: RunningDirection): RunPhase[] {
  const { target, atTarget } = RUNS[direction];
  const sign = distanceSign(direction);
  const stationDistance = (station: string) => track.anchor(station) ?? Number.NaN;
  const frontAt = (station: string) => stationDistance(station) + (sign * TRAIN_M) / 2;
  const startM = frontAt(AIRPORT_STATION);
  const stopM = frontAt(target);
  const isTargetAhead = (stopM - startM) * sign > 0;
  if (!isTargetAhead) return [];
  const exitM = sign > 0 ? track.length + TRAIN_M : -TRAIN_M;

  const phases: RunPhase[] = [];
  function addPhase(text: string, fromM: number, toM: number): void {
    const durationS = fromM === toM ? DWELL_S : Math.abs(toM - fromM) * SECONDS_PER_M;
    const startsAt = phases.at(-1)?.endsAt ?? 0;
    phases.push({ text, fromM, toM, startsAt, endsAt: startsAt + durationS });
  }
  addPhase('R4 停站展示', startM, startM);
  addPhase('行駛展示', startM, stopM);
  addPhase(atTarget, stopM, stopM);
  addPhase('離開場景展示', stopM, exitM);
  return phases;
}

/** Writes the state of a run after `time` seconds into `state`. */
function sampleDemonstrationRun(phases: readonly RunPhase[], time: number, state: DemonstrationRunState): void {
  let index = 0;
  while (index < phases.length - 1 && time >= phases[index].endsAt) index++;
  const { text, fromM, toM, startsAt, endsAt } = phases[index];
  state.total = phases[phases.length - 1].endsAt;
  state.finished = time >= state.total;
  state.head = fromM + (toM - fromM) * MathUtils.smoothstep(time, startsAt, endsAt);
  state.phase = state.finished ? '展示結束' : text;
}

/** Controls two demonstration trains that depart from R4 in opposite directions. Ends when both have left the scene. */
export function createTrainDemonstration({ network, trains, labels, isNight, onSelect }: TrainOptions) {
  const demonstrationTrains: DemonstrationTrain[] = [];
  const reusedPresence = { inScene: false, underground: false };
  const point: TrackPoint = [0, 0, 0];
  let isOn = false;
  let time = 0;

  function createTrain(direction: RunningDirection): DemonstrationTrain {
    const id = `KHH-DEMO-${direction}`;
    const { destination, target } = RUNS[direction];
    const phases = planDemonstrationRun(network.paths.get(direction)!, direction);
    const state: DemonstrationRunState = {
      head: 0,
      phase: '',
      total: 0,
      finished: false,
      target,
      modelOnly: true,
    };
    const report = {
      service_type: 'kaohsiung-demo',
      line: 'R',
      vehicle_no: `往${destination}方向`,
      model_only: true,
    } as const;
    const train: DemonstrationTrain = {
      kind: 'demonstration',
      id,
      direction,
      destination,
      report,
      phases,
      state: phases.length > 0 ? state : null,
      position: new Vector3(),
      visible: false,
    };
    addTrainModel(train, id, buildKaohsiungMetroTrainModel());
    train.label = labels.addTrain(
      { id, line: 'R', position: train.position, onPress: () => onSelect(id) },
      serviceHeadline(destination),
      train,
    ).element;
    trains.set(id, train);
    return train;
  }

  const isFinished = ({ state }: DemonstrationTrain) => !state || state.finished;

  function placeDemonstrationCars(train: DemonstrationTrain): void {
    const { direction, model, ghost: xrayModel, phases, state } = train;
    const track = network.paths.get(direction)!;
    if (state) sampleDemonstrationRun(phases, time, state);
    const isRunning = isOn && !isFinished(train);
    const isLineShown = network.visible && network.lineVisible('R');
    let isInScene = false;
    if (state && isRunning && isLineShown) {
      const centre = state.head - (distanceSign(direction) * TRAIN_M) / 2;
      const { inScene, underground } = placeTrainCars(model!, xrayModel, track, centre, direction, reusedPresence);
      isInScene = inScene;
      train.position.fromArray(track.sample(centre, point)).setY(Math.max(0, point[1]) + ABOVE_TRAIN_M);
      setTrainLights(train, isNight() || underground);
    }
    train.visible = isInScene;
    setTrainVisible(train, isInScene, network.xray);
  }

  function update(dt: number): void {
    if (isOn && !Number.isNaN(dt)) time += MathUtils.clamp(dt, 0, MAX_STEP_S);
    demonstrationTrains.forEach(placeDemonstrationCars);
    if (demonstrationTrains.every(isFinished)) isOn = false;
  }

  return {
    trains: demonstrationTrains,
    update,
    get isOn() {
      return isOn;
    },
    setOn(on: boolean): void {
      isOn = on;
      if (on) time = 0;
      if (on && demonstrationTrains.length === 0) demonstrationTrains.push(createTrain('S'), createTrain('N'));
      update(0);
    },
    destroy: () => demonstrationTrains.forEach(disposeTrain),
  };
}

export type Demonstration = ReturnType<typeof createTrainDemonstration>;
