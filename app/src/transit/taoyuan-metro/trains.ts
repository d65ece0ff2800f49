import { type Camera, Group, type Object3D, Vector3 } from 'three';
import {
  type AirportMrtType,
  isTrainReportValid,
  type MetroReport,
  type MetroTrainReport,
  segmentAt,
  type TrainSegment,
} from '../kit/airport-line/report';
import { trainLabelText } from '../kit/airport-line/report-texts';
import {
  estimateTrainPosition,
  stepAirportMrtTrain,
  type TrainEstimate,
  type TrainProgress,
} from '../kit/airport-line/train-estimate';
import { createAirportMrtTrain } from '../kit/airport-line/train-models';
import { applyRailIdentity } from '../kit/cards/identity';
import { createTransitLabel, type TransitLabel } from '../kit/cards/labels';
import { type GuidedMotionState, guidedMotionProfiles, sampleWithSpeed } from '../kit/guided-motion';
import type { BuiltMetroNetwork } from '../kit/network/metro-network';
import { distanceSign, type TrackPoint } from '../kit/network-data';
import type { TrackPath } from '../kit/track-path';
import { placeTrainCars } from '../kit/trains/car-poses';
import { createTrainDisplay } from '../kit/trains/train-display';
import { cloneOpaqueGhost, type GhostMaterials, setTrainCabinLights } from '../kit/trains/train-model';
import type { MetroFeed } from './feed';

export type TrainFilter = 'all' | AirportMrtType;

export type AirportMrtTrain = {
  report: MetroTrainReport;
  model: ReturnType<typeof createAirportMrtTrain>;
  ghost: Object3D;
  ghostMaterials: GhostMaterials;
  label: HTMLElement;
  mapLabel: TransitLabel;
  position: Vector3;
  /** Null while the train's position is unknown. */
  estimate: TrainEstimate | null;
  motion: GuidedMotionState | undefined;
  /** Identifies the trip. When it changes, the train jumps to its new position. */
  motionKey: string;
  visible: boolean;
  inScene: boolean;
  underground: boolean;
  cabinLit: boolean;
  isValid: boolean;
  /** Seconds since the train was last moved. */
  sinceMovedS: number;
};

type TrainSetOptions = {
  network: BuiltMetroNetwork;
  camera: Camera;
  onPress(id: string): void;
};

export type TrainFrame = { feed: MetroFeed; now: number; dt: number; night: boolean; filter: TrainFilter };

const LABEL = { aboveRailsM: 6, offsetY: -11 };
/**
 * Trains need not be moved in a frame while their movement stays below this share of their distance from the camera.
 * The share corresponds to about one pixel of the screen.
 */
const MAX_UNSEEN_MOVE = 2.5e-4;
/**
 * Maximum time between two moves of a train. One step of its motion covers at most this time, so a train that is moved
 * less often would fall behind.
 */
const MAX_UNMOVED_S = 0.25;

/** Manages the trains of the last report, with their models and labels. */
export function createTrainSet({ network, camera, onPress }: TrainSetOptions) {
  const trains = new Map<string, AirportMrtTrain>();
  const group = new Group();
  group.name = 'Official MRT trains · estimated positions';
  network.root.add(group);
  const display = createTrainDisplay({ parent: group, xrayParent: network.ghostTrains, camera });
  /** The values of `trains` as an array, because iterating over an array allocates no memory. */
  let trainList: AirportMrtTrain[] = [];

  function createTrain(report: MetroTrainReport): AirportMrtTrain {
    const model = createAirportMrtTrain(report.vehicle_type);
    model.root.userData['metroTrain'] = report.id;
    const ghostMaterials: GhostMaterials = new Map();
    const ghost = cloneOpaqueGhost(model.root, { materials: ghostMaterials });
    setTrainCabinLights(ghost, true);
    const mapLabel = createTransitLabel({
      className: 'metro-train',
      camera,
      offsetY: LABEL.offsetY,
      onPress: () => onPress(report.id),
    });
    return {
      report,
      model,
      ghost,
      ghostMaterials,
      label: applyRailIdentity(mapLabel.element, 'taoyuan', 'A'),
      mapLabel,
      position: new Vector3(),
      estimate: null,
      motion: undefined,
      motionKey: '',
      visible: false,
      inScene: false,
      underground: false,
      cabinLit: false,
      isValid: false,
      sinceMovedS: MAX_UNMOVED_S,
    };
  }

  function addTrain(report: MetroTrainReport): AirportMrtTrain {
    const train = createTrain(report);
    trains.set(report.id, train);
    return train;
  }

  function remove(id: string, train: AirportMrtTrain): void {
    trains.delete(id);
    display.remove(train);
    train.label.remove();
    for (const material of train.ghostMaterials.values()) material.dispose();
    train.model.dispose?.();
  }

  function updateTrain(report: MetroTrainReport, now: number): void {
    const train = trains.get(report.id) ?? addTrain(report);
    if (train.report.observed_at > report.observed_at) return;
    train.report = report;
    train.motionKey = `${report.direction}/${report.sequence}/${report.trip_id}`;
    train.label.textContent = trainLabelText(report, now);
    train.label.classList.remove('commuter', 'express');
    train.label.classList.add(report.service_type);
  }

  function applyReport({ trains: reports }: MetroReport, now: number): void {
    const types = new Map(reports.map(({ id, vehicle_type }) => [id, vehicle_type]));
    for (const [id, train] of trains) {
      const hasGoneOrChangedType = types.get(id) !== train.report.vehicle_type;
      if (hasGoneOrChangedType) remove(id, train);
    }
    for (const report of reports) updateTrain(report, now);
    trainList = [...trains.values()];
  }

  const estimateWithSpeed = createPositionEstimator(network.paths);
  const motionTarget = { distance: 0, speed: 0, active: true, sign: 1, key: '', now: 0, end: 0 };
  const point: TrackPoint = [0, 0, 0];

  /** Moves a train. Returns whether a part of it is on the drawn part of the line. */
  function moveTrain(train: AirportMrtTrain, { now, night }: TrainFrame): boolean {
    const { report, model } = train;
    const path = network.paths.get(report.direction);
    const sample = estimateWithSpeed(report, now);
    if (!path || !sample) {
      train.estimate = null;
      return false;
    }
    motionTarget.distance = sample.distance;
    motionTarget.speed = sample.speed;
    motionTarget.active = train.isValid;
    motionTarget.sign = distanceSign(report.direction);
    motionTarget.key = train.motionKey;
    motionTarget.now = now;
    motionTarget.end = motionTarget.sign > 0 ? path.length : 0;
    train.motion = stepAirportMrtTrain(train.motion, motionTarget, train.sinceMovedS, report, path);
    const { distance, correcting } = train.motion;
    const estimate = (train.estimate ??= { ...sample });
    estimate.distance = sample.distance;
    estimate.next = sample.next;
    estimate.state = correcting ? '位置推估 · 漸進校正' : sample.state;

    placeTrainCars(model, train.ghost, path, distance, report.direction, train);
    const isLit = night || train.underground;
    if (isLit !== train.cabinLit) setTrainCabinLights(model, isLit);
    train.cabinLit = isLit;
    train.position.fromArray(path.sample(distance, point)).setY(Math.max(0, point[1]) + LABEL.aboveRailsM);
    return train.inScene;
  }

  /** Whether a train can stay where it is in this frame, because its movement would not be visible. */
  function canSkipMove({ inScene, position, sinceMovedS }: AirportMrtTrain, dt: number): boolean {
    const mustMove = sinceMovedS + dt >= MAX_UNMOVED_S;
    if (mustMove) return false;
    if (!inScene) return true;
    const maxMoveM = sinceMovedS * guidedMotionProfiles.airportRail.maxSpeed;
    const unseenMoveM = MAX_UNSEEN_MOVE * position.distanceTo(camera.position);
    return maxMoveM < unseenMoveM;
  }

  function update(frame: TrainFrame): void {
    const { feed, now, dt, filter } = frame;
    for (let i = 0; i < trainList.length; i++) {
      const train = trainList[i];
      train.sinceMovedS += dt;
      if (!canSkipMove(train, dt)) {
        train.isValid = isTrainReportValid(train.report, feed.report, now, feed.receivedAt);
        train.inScene = moveTrain(train, frame);
        train.sinceMovedS = 0;
      }
      const isWanted = network.visible && (filter === 'all' || filter === train.report.service_type);
      train.visible = train.inScene && train.isValid && isWanted;
      train.model.root.visible = train.ghost.visible = train.visible;
    }
  }

  /**
   * Moves all trains straight to their estimated positions in the next frame. Called when the page becomes visible
   * again.
   */
  function resume(): void {
    for (const train of trainList) {
      train.motion = undefined;
      train.sinceMovedS = MAX_UNMOVED_S; // so that the next frame moves it
    }
  }

  function draw(): void {
    trainList.forEach(display.queueTrain);
    display.drawQueuedTrains();
  }

  function placeLabels(show: boolean): void {
    for (let i = 0; i < trainList.length; i++) {
      const { mapLabel, position, visible, underground } = trainList[i];
      mapLabel.place(position, show && visible && (!underground || network.xray));
    }
  }

  return {
    trains,
    applyReport,
    update,
    resume,
    draw,
    placeLabels,
    pickables: () => display.preparePickables(trainList, network.xray),
  };
}

/** Returns a function that estimates a train's position and speed. It returns the same record each time. */
function createPositionEstimator(paths: ReadonlyMap<string, TrackPath>) {
  const reusedSegment: TrainSegment = ['', ''];
  const reusedProgress: TrainProgress = { segment: reusedSegment, timeline: [], observed_at: 0, direction: 'S' };
  const reusedEstimate = { distance: 0, state: '', next: '', speed: 0 };

  function estimateAt(report: MetroTrainReport, time: number): TrainEstimate | null {
    const track = paths.get(report.direction);
    const segment = segmentAt(report, time, reusedSegment);
    if (!track || !segment) return null;
    reusedProgress.segment = segment;
    reusedProgress.timeline = report.timeline;
    reusedProgress.observed_at = report.observed_at;
    reusedProgress.direction = report.direction;
    return estimateTrainPosition(reusedProgress, track, time, reusedEstimate);
  }
  return (report: MetroTrainReport, now: number) =>
    sampleWithSpeed(estimateAt, report, now, distanceSign(report.direction));
}
