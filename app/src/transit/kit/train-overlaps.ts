import { Vector3 } from 'three';
import type { MetroTrain } from './metro-layer';
import type { TrackPoint } from './network-data';
import { createTrackOccupancy } from './trains/track-occupancy';
import type { TrainModel } from './trains/train-model';

const WIDTH_M = { lightRail: 2.7, metro: 3.18 };
const LIGHT_RAIL_LINE = 'C';
const DEFAULT_CAR_M = 14;

/**
 * Returns a function that hides trains which overlap another one, because estimated positions may coincide. Trains that
 * were visible in the previous frame have priority. Call the function after every update.
 */
export function createTrainOverlapCuller(): (trains: ReadonlyMap<string, MetroTrain>) => void {
  const occupancy = createTrackOccupancy();
  const centreLine = createTrainCentreLine();
  const lastVisibleFrame = new WeakMap<MetroTrain, number>();
  /** The visible trains of this frame. Only the first `count` entries are valid. */
  const visibleTrains: MetroTrain[] = [];
  let count = 0;
  let frame = 0;

  function collectIfVisible(train: MetroTrain): void {
    if (train.visible && train.model?.root.visible) visibleTrains[count++] = train;
  }

  /** Whether no other train is near enough to overlap. Most trains are alone and skip the exact test. */
  function isFarFromOthers(train: MetroTrain): boolean {
    for (let i = 0; i < count; i++) {
      const other = visibleTrains[i];
      if (other === train) continue;
      const bothLengths = train.model!.spec.length + other.model!.spec.length;
      if (other.position.distanceToSquared(train.position) < bothLengths * bothLengths) return false;
    }
    return true;
  }

  function reservePlaceOrHide(train: MetroTrain, id: string): void {
    const { model, ghost, report } = train;
    if (!train.visible || !model?.root.visible) return;
    if (!isFarFromOthers(train)) {
      const hasVisibleCars = centreLine.traceVisibleCars(model);
      if (!hasVisibleCars) return;
      const width = report?.line === LIGHT_RAIL_LINE ? WIDTH_M.lightRail : WIDTH_M.metro;
      const isOverlapping = !occupancy.reservePath(id, centreLine, width);
      if (isOverlapping) {
        train.visible = false;
        model.root.visible = false;
        if (ghost) ghost.visible = false;
        return;
      }
    }
    lastVisibleFrame.set(train, frame);
  }

  function checkFormerlyVisible(train: MetroTrain, id: string): void {
    if (lastVisibleFrame.get(train) === frame - 1) reservePlaceOrHide(train, id);
  }

  function checkNewlyVisible(train: MetroTrain, id: string): void {
    if (lastVisibleFrame.get(train) !== frame) reservePlaceOrHide(train, id);
  }

  return (trains) => {
    frame++;
    occupancy.clear();
    count = 0;
    trains.forEach(collectIfVisible);
    trains.forEach(checkFormerlyVisible);
    trains.forEach(checkNewlyVisible);
  };
}

const horizontalDistance = (a: Vector3, b: Vector3): number => Math.sqrt((a.x - b.x) ** 2 + (a.z - b.z) ** 2);

/** Creates a path through a train's visible cars, from front to rear. Call `sample` with ascending distances only. */
function createTrainCentreLine() {
  const points: Vector3[] = [];
  const distances: number[] = [];
  const rearwards = new Vector3();
  const along = new Vector3();
  const sampledPoint = new Vector3();
  let count = 0;
  let cursor = 0;

  /** Adds the point that lies `offset` metres from the middle of a car, in the direction of the train's rear. */
  function addPoint(carMiddle: Vector3, towardsRear: Vector3, offset: number): void {
    points[count] ??= new Vector3();
    const point = points[count].copy(carMiddle).addScaledVector(towardsRear, offset);
    if (count > 0) centreLine.length += horizontalDistance(points[count - 1], point);
    distances[count] = centreLine.length;
    count++;
  }

  const centreLine = {
    length: 0,
    /** Computes the line through the visible cars of a train. Returns false if there are none. */
    traceVisibleCars({ cars, spec }: TrainModel): boolean {
      centreLine.length = 0;
      count = 0;
      cursor = 0;
      for (let i = 0; i < cars.length; i++) {
        const car = cars[i];
        if (!car.visible) continue;
        // Hidden cars keep an old position, so the direction follows from visible neighbours only.
        const before = i > 0 && cars[i - 1].visible ? cars[i - 1] : car;
        const after = before === car && cars[i + 1]?.visible ? cars[i + 1] : car;
        const horizontalM = horizontalDistance(before.position, after.position);
        rearwards.subVectors(after.position, before.position);
        // Use the car's own heading. In curves, the direction to its neighbour would put its ends over the next track.
        along.set(Math.cos(car.rotation.y), 0, -Math.sin(car.rotation.y));
        if (along.dot(rearwards) < 0) along.negate();
        rearwards.copy(along).setY(horizontalM > 0 ? (after.position.y - before.position.y) / horizontalM : 0);
        const length: number = spec.cars[i] ?? car.userData['length'] ?? (horizontalM || DEFAULT_CAR_M);
        addPoint(car.position, rearwards, -length / 2);
        addPoint(car.position, rearwards, 0);
        addPoint(car.position, rearwards, length / 2);
      }
      return count > 0;
    },
    sample(distance: number, into: TrackPoint = [0, 0, 0]): TrackPoint {
      while (cursor < count - 2 && distances[cursor + 1] < distance) cursor++;
      const share = (distance - distances[cursor]) / (distances[cursor + 1] - distances[cursor] || 1);
      return sampledPoint.lerpVectors(points[cursor], points[cursor + 1], share).toArray(into);
    },
  };
  return centreLine;
}
