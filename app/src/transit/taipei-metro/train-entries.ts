import { type Camera, Frustum, Matrix4, Sphere, Vector3 } from 'three';
import type { MetroTrainReport } from '../kit/airport-line/report';
import type { TransitLabel } from '../kit/cards/labels';
import type { GuidedMotionState } from '../kit/guided-motion';
import type { TrackPoint } from '../kit/network-data';
import type { TaipeiArrivalEstimate } from '../kit/next-trains';
import type { TrackPath } from '../kit/track-path';
import { placeTrain } from '../kit/trains/car-poses';
import {
  addTrainModel,
  type CityTrainModel,
  disposeTrain,
  setTrainLights,
  setTrainVisible,
  type TrainWithModel,
} from '../kit/trains/city-train';
import type { TaipeiLabels } from './labels';

type Entry = TrainWithModel & {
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

export type EstimatedTrain = Entry & {
  kind: 'estimate';
  report: Report;
  entry: TaipeiArrivalEstimate;
  path: TrackPath | undefined;
};
export type DemonstrationTrain = Entry & { kind: 'demonstration'; report: Report; destination: string };
export type AirportLineTrain = Entry & { kind: 'taoyuan-a1'; report: MetroTrainReport; path: TrackPath };
export type TaipeiTrain = EstimatedTrain | DemonstrationTrain | AirportLineTrain;

const ABOVE_TRAIN_M = 6;
// Radius around the label. Covers a whole train, and how far the camera turns within a frame.
const SEEN = { withinM: 9000, aroundM: 260 };
const NEW_MODELS_A_FRAME = 2;

type TrainEntryOptions = { camera: Camera; labels: TaipeiLabels; onPress(id: string): void };

/** Manages the trains of all three kinds. Cars of trains out of view are neither built nor moved. */
export function createTrainEntries({ camera, labels, onPress }: TrainEntryOptions) {
  const trains = new Map<string, TaipeiTrain>();
  const view = new Frustum();
  const projection = new Matrix4();
  const around = new Sphere(new Vector3(), SEEN.aroundM);
  const point: TrackPoint = [0, 0, 0];
  const sighting = { inScene: false, underground: false };
  let night = false;
  let mayBuild = 0;

  function isInSight({ position }: Entry): boolean {
    around.center.copy(position);
    return position.distanceTo(camera.position) < SEEN.withinM && view.intersectsSphere(around);
  }

  return {
    trains,
    /** Creates the fields that all trains share. The caller adds the others and puts the train into `trains`. */
    create(id: string, line: string, direction: string, buildModel: () => CityTrainModel): Entry {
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
      mayBuild = NEW_MODELS_A_FRAME;
      view.setFromProjectionMatrix(projection.multiplyMatrices(camera.projectionMatrix, camera.matrixWorldInverse));
    },
    hide(train: Entry): void {
      train.visible = false;
      setTrainVisible(train, false);
    },
    /** Shows a train. `centre` is the distance of its middle along the path, `anchor` that of its label. */
    show(train: Entry, path: TrackPath, centre: number, anchor: number): void {
      train.visible = true;
      train.position.fromArray(path.sample(anchor, point)).setY(Math.max(0, point[1]) + ABOVE_TRAIN_M);
      train.underground = path.isUnderground(centre);
      const isSeen = isInSight(train);
      if (isSeen && !train.model && mayBuild-- > 0) addTrainModel(train, train.id, train.buildModel());
      if (isSeen && train.model) {
        train.underground = placeTrain(train.model, train.ghost, path, centre, train.direction, sighting).underground;
        setTrainLights(train, night || train.underground);
      }
      setTrainVisible(train, isSeen, train.underground);
    },
  };
}

export type TrainEntries = ReturnType<typeof createTrainEntries>;
