import { type Camera, Frustum, Matrix4, Sphere, Vector3 } from 'three';
import type { MetroTrainReport } from '../kit/airport-line/report';
import type { TransitLabel } from '../kit/cards/labels';
import type { GuidedMotionState } from '../kit/guided-motion';
import type { TrackPoint } from '../kit/network-data';
import type { TaipeiArrivalEstimate } from '../kit/next-trains';
import type { TrackPath } from '../kit/track-path';
import { placeTrainCars } from '../kit/trains/car-poses';
import {
  addTrainModel,
  type CityTrainModel,
  disposeTrain,
  setTrainLights,
  setTrainVisible,
  type TrainWithModel,
} from '../kit/trains/city-train';
import type { TaipeiLabels } from './labels';

type TrainEntry = TrainWithModel & {
  id: string;
  direction: string;
  position: Vector3;
  visible: boolean;
  underground: boolean;
  label: HTMLElement;
  mapLabel: TransitLabel;
  motion: GuidedMotionState | undefined;
  /** Identifies the trip. When it changes, the train jumps to its new position. */
  motionKey: string;
  buildModel(): CityTrainModel;
};
type Report = { line: string; vehicle_no: string };

export type EstimatedTrain = TrainEntry & {
  kind: 'estimate';
  report: Report;
  /** The arrival estimate from which the train's position is computed. */
  entry: TaipeiArrivalEstimate;
  path: TrackPath | undefined;
};
export type DemonstrationTrain = TrainEntry & { kind: 'demonstration'; report: Report; destination: string };
export type AirportLineTrain = TrainEntry & { kind: 'taoyuan-a1'; report: MetroTrainReport; path: TrackPath };
export type TaipeiTrain = EstimatedTrain | DemonstrationTrain | AirportLineTrain;

const ABOVE_TRAIN_M = 6;
// A train's cars are drawn up to `withinM` from the camera, if a sphere around its label is in view. The sphere's
// radius `aroundM` is the length of a train and a margin, so that no car is missing when the camera turns quickly.
const VISIBLE = { withinM: 9000, aroundM: 260 };
const MAX_BUILDS_PER_FRAME = 2;

type TrainEntryOptions = { camera: Camera; labels: TaipeiLabels; onPress(id: string): void };

/**
 * Manages the trains of Taipei's metro and of the airport line, and the demonstration trains. Cars of trains out of
 * view are neither built nor moved.
 */
export function createTrainEntries({ camera, labels, onPress }: TrainEntryOptions) {
  const trains = new Map<string, TaipeiTrain>();
  const frustum = new Frustum();
  const projection = new Matrix4();
  const trainSphere = new Sphere(new Vector3(), VISIBLE.aroundM);
  const point: TrackPoint = [0, 0, 0];
  const trainPresence = { inScene: false, underground: false };
  let night = false;
  let remainingBuilds = 0;

  function isInView({ position }: TrainEntry): boolean {
    trainSphere.center.copy(position);
    return position.distanceTo(camera.position) < VISIBLE.withinM && frustum.intersectsSphere(trainSphere);
  }

  return {
    trains,
    /** Creates the fields that all trains share. The caller adds the others and puts the train into `trains`. */
    createEntry(id: string, line: string, direction: string, buildModel: () => CityTrainModel): TrainEntry {
      const mapLabel = labels.createTrainLabel(line, () => onPress(id));
      const state = { position: new Vector3(), visible: false, underground: false, motion: undefined, motionKey: '' };
      return { id, direction, buildModel, mapLabel, label: mapLabel.element, ...state };
    },
    remove(train: TaipeiTrain): void {
      trains.delete(train.id);
      train.label.remove();
      disposeTrain(train);
    },
    beginFrame(isNight: boolean): void {
      night = isNight;
      remainingBuilds = MAX_BUILDS_PER_FRAME;
      frustum.setFromProjectionMatrix(projection.multiplyMatrices(camera.projectionMatrix, camera.matrixWorldInverse));
    },
    hide(train: TrainEntry): void {
      train.visible = false;
      setTrainVisible(train, false);
    },
    /** Shows a train. `centre` is the distance of its middle along the path, `labelAt` that of its label. */
    show(train: TrainEntry, path: TrackPath, centre: number, labelAt = centre): void {
      train.visible = true;
      train.position.fromArray(path.sample(labelAt, point)).setY(Math.max(0, point[1]) + ABOVE_TRAIN_M);
      train.underground = path.isUnderground(centre);
      const isTrainInView = isInView(train);
      if (isTrainInView && !train.model && remainingBuilds > 0) {
        remainingBuilds--;
        addTrainModel(train, train.id, train.buildModel());
      }
      if (isTrainInView && train.model) {
        const { model, ghost, direction } = train;
        train.underground = placeTrainCars(model, ghost, path, centre, direction, trainPresence).underground;
        setTrainLights(train, night || train.underground);
      }
      setTrainVisible(train, isTrainInView, train.underground);
    },
  };
}

export type TrainEntries = ReturnType<typeof createTrainEntries>;
