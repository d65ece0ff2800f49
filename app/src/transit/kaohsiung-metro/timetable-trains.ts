/*
 * Moves trains along the lines at the positions that the timetable implies. `update` is meant to
 * be called repeatedly: when a new second begins it brings the list of trains up to date, then it
 * moves each train and shows a model for those near the camera. `running` holds the timetable
 * trains only, while the shared `trains` map also contains those of the demonstration, so both
 * have to be changed together. A train keeps its object, label and model for as long as its id
 * stays among the estimates.
 */
import { type Camera, type Object3D, Vector3 } from 'three';
import type { GroundHeight } from '../../scene/contracts/scene-model';
import { kaohsiungTerminusName, serviceHeadline } from '../kit/cards/identity';
import { type GuidedMotionState, guidedMotionProfiles, stepTimedRun } from '../kit/guided-motion';
import type { RunningDirection, TrackPoint } from '../kit/network-data';
import { placeTrainCars, type RunningPath } from '../kit/trains/car-poses';
import {
  addTrainModel,
  disposeTrain,
  setTrainLights,
  setTrainVisible,
  type TrainWithModel,
} from '../kit/trains/city-train';
import { type KaohsiungAlignment, offsetTrackSampler } from './alignments';
import type { DemonstrationTrain } from './demonstration';
import type { KaohsiungLabels } from './labels';
import { buildKaohsiungLightRailModel } from './light-rail-model';
import { buildKaohsiungMetroTrainModel } from './metro-train-model';
import type { KaohsiungMetroNetwork } from './network';
import { type KaohsiungLine, type KaohsiungMetroData, kaohsiungLineNames, TRACK_OFFSET_M } from './rail-data';
import {
  advanceEstimate,
  estimateKaohsiungTrains,
  type KaohsiungTimetable,
  type TimetableTrainEstimate,
} from './timetable';

export type TimetableTrain = TrainWithModel & {
  kind: 'timetable';
  id: string;
  report: { service_type: 'kaohsiung-timetable'; line: KaohsiungLine; vehicle_no: string; service_date: string };
  /**
   * The estimate with which the train was created. It is advanced in place, and later estimates
   * with the same id don't replace it.
   */
  state: TimetableTrainEstimate;
  /** Name of the terminus, or of a tram's next stop. */
  destination: string;
  track: RunningPath;
  /**
   * Undefined before the first move and after `resume`, in which case the next step starts afresh.
   */
  motion: GuidedMotionState | undefined;
  position: Vector3;
  visible: boolean;
  label?: HTMLElement;
  mapLabel?: ReturnType<KaohsiungLabels['addTrain']>;
};
export type KaohsiungTrain = TimetableTrain | DemonstrationTrain;

export type TrainOptions = {
  network: KaohsiungMetroNetwork;
  /**
   * All trains of the layer: those that run by the timetable, and those of the demonstration that the user can switch
   * on.
   */
  trains: Map<string, KaohsiungTrain>;
  labels: KaohsiungLabels;
  isNight(): boolean;
  onSelect(id: string): void;
};
type TimetableTrainOptions = TrainOptions & {
  data: KaohsiungMetroData;
  timetable: KaohsiungTimetable | null;
  camera: Camera;
  terrainHeight: GroundHeight;
};

export const ABOVE_TRAIN_M = 8;
const MODEL_WITHIN_M = 3500;
/**
 * A track counts as underground only if it is more than this far below the terrain. With the
 * terrain at 10 m, a track at 9.5 m is still above ground, and one at 9.3 m is not.
 */
const MIN_DEPTH_M = 0.6;
/**
 * Passed as the direction of all trains. "S" means towards increasing distances. That is true for both directions of a
 * line, because each has its own track, whose distances increase as its trains run.
 */
const FORWARDS: RunningDirection = 'S';

/** Keeps a tram's modules level where the track slopes. */
function levelCars(cars: readonly Object3D[]): void {
  for (let i = 0; i < cars.length; i++) cars[i].rotation.z = 0;
}

function createDirectionTrack(
  alignment: KaohsiungAlignment,
  direction: number,
  terrainHeight: GroundHeight,
): RunningPath {
  const isReversed = direction === 1;
  const isLightRail = alignment.line === 'C';
  const sampler = offsetTrackSampler(alignment, isReversed, TRACK_OFFSET_M[alignment.line]);
  const probe: TrackPoint = [0, 0, 0];
  return {
    ...sampler,
    visible_range: [-Infinity, Infinity], // at a terminus, half of the train stands beyond the end of the track
    // `sample` has to run first, because it fills `probe`, from which the terrain's height is then
    // looked up. The light rail is never treated as underground.
    isUnderground: (distance) =>
      !isLightRail && sampler.sample(distance, probe)[1] < terrainHeight(probe[0], probe[2]) - MIN_DEPTH_M,
  };
}

/**
 * Shows the trains that are under way according to the timetable. Returns null without a timetable or the city's lines.
 */
export function createKaohsiungTimetableTrains({
  data,
  timetable,
  network,
  trains,
  labels,
  camera,
  terrainHeight,
  isNight,
  onSelect,
}: TimetableTrainOptions) {
  if (!data.regional || !network.alignments) return null;
  // The key is the line followed by the direction, such as "R0" or "C1". `createTrain` looks
  // tracks up in the same form.
  const paths = new Map<string, RunningPath>(
    Object.values(network.alignments).flatMap((alignment) =>
      [0, 1].map(
        (direction) => [alignment.line + direction, createDirectionTrack(alignment, direction, terrainHeight)] as const,
      ),
    ),
  );
  let running: TimetableTrain[] = [];
  let enabled = true;
  /**
   * Second for which `running` was last computed. Trips begin and end on whole seconds, so the list changes at most
   * once a second.
   */
  let lastListUpdateS = Number.NaN;

  function createTrain(estimate: TimetableTrainEstimate): TimetableTrain {
    const { id, line, direction, serviceDay } = estimate;
    const train: TimetableTrain = {
      kind: 'timetable',
      id,
      report: {
        service_type: 'kaohsiung-timetable',
        line,
        vehicle_no: `${kaohsiungLineNames[line]} · 時刻表推估`,
        service_date: serviceDay,
      },
      state: estimate,
      destination: '',
      track: paths.get(line + direction)!,
      motion: undefined,
      position: new Vector3(),
      visible: false,
    };
    // The label receives the train's own position vector, which `moveTrain` rewrites in place, so
    // the vector must not be exchanged for another.
    train.mapLabel = labels.addTrain({ id, line, position: train.position, onPress: () => onSelect(id) }, '', train);
    train.label = train.mapLabel.element;
    trains.set(id, train);
    return train;
  }

  // Matches the trains to the estimates by id. Known trains are reused, which preserves their
  // motion and model, and new ones are created. Those no longer listed lose their label, their
  // model and their entry in `trains`, so an empty list removes all timetable trains.
  function updateTrainList(estimates: TimetableTrainEstimate[]): void {
    const previousTrains = running;
    running = [];
    for (const estimate of estimates) {
      const train = (trains.get(estimate.id) as TimetableTrain | undefined) ?? createTrain(estimate);
      const destination = kaohsiungTerminusName(estimate, data.stations);
      if (destination !== train.destination) train.mapLabel?.setLabelText(serviceHeadline(destination));
      train.destination = destination;
      running.push(train);
    }
    for (const train of previousTrains.filter((previous) => !running.includes(previous))) {
      train.mapLabel?.remove();
      disposeTrain(train);
      trains.delete(train.id);
    }
  }

  // These three objects are reused for all trains, to avoid creating new ones at each update.
  // Their contents are valid only until the next train is handled.
  const motionTarget = { distance: 0, speed: 0, key: '', now: 0, end: 0 };
  const point: TrackPoint = [0, 0, 0];
  const reusedPresence = { inScene: false, underground: false };

  function moveTrain(train: TimetableTrain, now: number, dt: number): void {
    const { id, state, track } = train;
    // The estimate is advanced first, because the target below is copied from it.
    advanceEstimate(state, now);
    motionTarget.distance = state.distance;
    motionTarget.speed = state.estimatedSpeed;
    motionTarget.key = id;
    motionTarget.now = now;
    motionTarget.end = state.run.endDistance;
    const profile = state.line === 'C' ? guidedMotionProfiles.lightRail : guidedMotionProfiles.metro;
    train.motion = stepTimedRun(train.motion, motionTarget, dt, profile, state.run.lengthM, state.run.durationS);
    // While the motion is being corrected, this text takes the place of the phase in the panel's
    // row.
    if (train.motion.correcting) state.phase = '時刻表推估 · 漸進校正';
    // The point lies 8 m above the track, or above height 0 if the track is lower. A track at 5 m
    // gives 13 m, and one at -15 m gives 8 m.
    train.position.fromArray(track.sample(train.motion.distance, point)).setY(Math.max(0, point[1]) + ABOVE_TRAIN_M);
    train.visible = network.visible && network.lineVisible(state.line);
  }

  // Must follow `moveTrain`, which sets the motion used here. The model is built the first time
  // the train is shown, so trains that stay far away never need one.
  function showTrain(train: TimetableTrain): void {
    const isTram = train.state.line === 'C';
    if (!train.model)
      addTrainModel(train, train.id, isTram ? buildKaohsiungLightRailModel() : buildKaohsiungMetroTrainModel());
    const { ghost: xrayModel, track } = train;
    const model = train.model!;
    const { distance } = train.motion!;
    const { underground } = placeTrainCars(model, xrayModel, track, distance, FORWARDS, reusedPresence);
    if (isTram) levelCars(model.cars);
    // Underground, the lights are on during the day as well.
    setTrainLights(train, isNight() || underground);
    setTrainVisible(train, true, network.xray && !isTram);
  }

  function update(now: number, dt = 0): void {
    // NaN equals nothing, so the first call always computes the list. After that, calls at 100.2
    // and 100.9 share one list, and 101.0 brings a new one.
    if (enabled && Math.floor(now) !== lastListUpdateS) {
      lastListUpdateS = Math.floor(now);
      updateTrainList(estimateKaohsiungTrains(timetable, now));
    }
    for (let i = 0; i < running.length; i++) {
      const train = running[i];
      moveTrain(train, now, dt);
      if (train.visible && train.position.distanceTo(camera.position) <= MODEL_WITHIN_M) showTrain(train);
      else setTrainVisible(train, false);
    }
  }

  /**
   * Moves all trains straight to their positions by timetable in the next frame. Called when the page becomes visible
   * again.
   */
  function resume(): void {
    for (const train of running) train.motion = undefined;
  }

  function setEnabled(on: boolean): void {
    enabled = on;
    // Makes the next update compute the list at once, even if the trains are switched off and on
    // again within the same second.
    lastListUpdateS = Number.NaN;
    if (!on) updateTrainList([]);
  }

  return {
    paths,
    update,
    resume,
    setEnabled,
    destroy: () => setEnabled(false),
    get enabled() {
      return enabled;
    },
    get count() {
      // Counts trains whose line is shown, including those too far from the camera to have a
      // visible model.
      return running.filter(({ visible }) => visible).length;
    },
  };
}

export type KaohsiungTimetableTrains = NonNullable<ReturnType<typeof createKaohsiungTimetableTrains>>;
