import { MathUtils, Vector3 } from 'three';
import { serviceHeadline } from '../kit/cards/identity';
import { directionSign, type RunningDirection, type TrackPoint } from '../kit/network-data';
import type { TrackPath } from '../kit/track-path';
import { placeTrain } from '../kit/trains/car-poses';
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
// duration of a run whose speed rises and falls smoothly up to 16 m/s, which is 1.5 times the average
const SECONDS_PER_M = 1.5 / 16;
const MAX_STEP_S = 0.1;
const { length: TRAIN_M } = kaohsiungMetroTrainSpec;

/** Returns the state of a train that stands at R4, runs to the next station, stops there and then leaves the scene. */
function sampleDemonstrationRun(
  track: TrackPath,
  direction: RunningDirection,
  time: number,
  into: DemonstrationRunState = { head: 0, phase: '', total: 0, finished: false, target: '', modelOnly: true },
): DemonstrationRunState | null {
  const { target, atTarget } = RUNS[direction];
  const sign = directionSign(direction);
  const startHead = (track.anchor('R4') ?? Number.NaN) + (sign * TRAIN_M) / 2;
  const stopHead = (track.anchor(target) ?? Number.NaN) + (sign * TRAIN_M) / 2;
  if (!(time >= 0 && time < Infinity && (stopHead - startHead) * sign > 0)) return null;
  const exitHead = sign > 0 ? track.length + TRAIN_M : -TRAIN_M;
  const arrivesAt = DWELL_S + Math.abs(stopHead - startHead) * SECONDS_PER_M;
  const departsAt = arrivesAt + DWELL_S;
  into.total = departsAt + Math.abs(exitHead - stopHead) * SECONDS_PER_M;
  into.target = target;
  into.finished = time >= into.total;
  into.head =
    startHead +
    (stopHead - startHead) * MathUtils.smoothstep(time, DWELL_S, arrivesAt) +
    (exitHead - stopHead) * MathUtils.smoothstep(time, departsAt, into.total);
  if (time < arrivesAt) into.phase = time < DWELL_S ? 'R4 停站展示' : '行駛展示';
  else if (time < departsAt) into.phase = atTarget;
  else into.phase = into.finished ? '展示結束' : '離開場景展示';
  return into;
}

/** Controls two demonstration trains that depart from R4 in opposite directions. Ends when both have left the scene. */
export function createDemonstration({ network, trains, labels, isNight, onSelect }: TrainOptions) {
  const pair: DemonstrationTrain[] = [];
  const trainPresence = { inScene: false, underground: false };
  const point: TrackPoint = [0, 0, 0];
  let isOn = false;
  let time = 0;

  function createTrain(direction: RunningDirection): DemonstrationTrain {
    const id = `KHH-DEMO-${direction}`;
    const { destination } = RUNS[direction];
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
      state: null,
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

  function placeDemonstrationCars(train: DemonstrationTrain): void {
    const { direction, model, ghost } = train;
    const track = network.paths.get(direction)!;
    const state = (train.state = sampleDemonstrationRun(track, direction, time, train.state ?? undefined));
    train.visible = isOn && network.visible && network.lineVisible('R') && state?.finished === false;
    if (state && train.visible) {
      const centre = state.head - (directionSign(direction) * TRAIN_M) / 2;
      train.visible = placeTrain(model!, ghost, track, centre, direction, trainPresence).inScene;
      train.position.fromArray(track.sample(centre, point)).setY(Math.max(0, point[1]) + ABOVE_TRAIN_M);
      setTrainLights(train, isNight() || trainPresence.underground);
    }
    setTrainVisible(train, train.visible, network.xray);
  }

  const isFinished = ({ state }: DemonstrationTrain) => state?.finished !== false;

  function update(dt: number): void {
    if (isOn) time += MathUtils.clamp(dt, 0, MAX_STEP_S) || 0;
    pair.forEach(placeDemonstrationCars);
    if (pair.every(isFinished)) isOn = false;
  }

  return {
    pair,
    update,
    get isOn() {
      return isOn;
    },
    setOn(on: boolean): void {
      isOn = on;
      if (on) time = 0;
      if (on && pair.length === 0) pair.push(createTrain('S'), createTrain('N'));
      update(0);
    },
    destroy: () => pair.forEach(disposeTrain),
  };
}

export type Demonstration = ReturnType<typeof createDemonstration>;
