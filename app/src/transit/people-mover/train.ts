import { Group } from 'three';
import { useBundledGeometry } from '../../runtime/packages/vehicle-geometry';
import { createMergedShapes, type MergedShapes } from '../../scene/blocks/geometry/merged-shapes';
import type { TrackPoint } from '../kit/network-data';
import type { SampledPath } from '../kit/track-path';
import type { TrainModel } from '../kit/trains/train-model';
import { GUIDEWAY_OFFSET_M, pointBesidePath } from './guideway';
import { apmMaterials } from './materials';

const CAR_M = 10;
const CAR_PITCH_M = 10.4;
const CAR_OFFSETS_M = [-CAR_PITCH_M / 2, CAR_PITCH_M / 2];
const SIDES = [-1, 1];
const WINDOWS_X = [-3.6, -1.8, 0, 1.8, 3.6];
const DOORS_X = [-1.8, 1.8];

/** Builds a train of two identical cars, each with a front at both ends. The x axis runs along the train. */
export function buildApmTrain(): TrainModel {
  const root = new Group();
  root.name = 'APM white-blue two-car illustrative train';
  const car = buildCar();
  const cars = CAR_OFFSETS_M.map((offset) => car.clone().translateX(offset));
  const gangway = new Group();
  const shapes = createMergedShapes(gangway);
  shapes.box(0.6, 2.15, 2.1, 0, 2.1, 0, apmMaterials.dark);
  shapes.finish();
  useBundledGeometry(root.add(...cars, gangway), 'apm:skytrain');
  const look = {
    width: 2.8,
    height: 3.75,
    body: apmMaterials.white.color.getHex(),
    stripe: apmMaterials.blue.color.getHex(),
  };
  return { root, cars, spec: { cars: [CAR_M, CAR_M], length: CAR_M + CAR_PITCH_M }, look };
}

function buildCar(): Group {
  const car = new Group();
  const shapes = createMergedShapes(car);
  // Keep this order: the file with the prebuilt vehicle models stores the parts in the order in which their materials
  // are first used here.
  addUnderframe(shapes);
  addShell(shapes);
  addStripes(shapes);
  addRoof(shapes);
  for (const end of SIDES) {
    addFront(shapes, end);
    addBogie(shapes, end);
    addAirConditioner(shapes, end);
  }
  for (const side of SIDES) {
    for (const x of WINDOWS_X) shapes.box(1.45, 1.25, 0.06, x, 2.85, side * 1.42, apmMaterials.cabin);
    for (const x of DOORS_X) addDoorFrame(shapes, x, side);
  }
  shapes.finish();
  return car;
}

const addUnderframe = ({ box }: MergedShapes): void => box(9.7, 0.7, 2.65, 0, 0.65, 0, apmMaterials.dark);

const addShell = ({ box }: MergedShapes): void => box(CAR_M, 2.9, 2.8, 0, 2.3, 0, apmMaterials.white);
const addRoof = ({ box }: MergedShapes): void => box(7.8, 0.13, 2.55, 0, 3.82, 0, apmMaterials.steel);

/** Adds the blue stripe below the windows, and the line above them. */
function addStripes({ box }: MergedShapes): void {
  box(10.04, 0.65, 2.84, 0, 1.35, 0, apmMaterials.blue);
  box(9.9, 0.12, 2.86, 0, 3.2, 0, apmMaterials.blue);
}

function addFront({ box }: MergedShapes, end: number): void {
  const { blue, glass, light } = apmMaterials;
  box(0.08, 1.65, 2.45, end * 5.02, 2.9, 0, glass);
  box(0.1, 0.7, 2.45, end * 5.03, 1.4, 0, blue);
  for (const side of SIDES) box(0.1, 0.13, 0.4, end * 5.04, 1.9, side * 0.88, light);
}

const addBogie = ({ box }: MergedShapes, end: number): void =>
  box(1.8, 0.5, 2.5, end * 3.2, 0.25, 0, apmMaterials.dark);

const addAirConditioner = ({ box }: MergedShapes, end: number): void =>
  box(1.5, 0.4, 1.9, end * 3.2, 3.95, 0, apmMaterials.blue);

/** Adds the vertical edges and the middle gap of a door, and the bar above it. */
function addDoorFrame({ box }: MergedShapes, x: number, side: number): void {
  const z = side * 1.44;
  for (const edge of [-0.8, 0, 0.8]) box(0.05, 2.55, 0.06, x + edge, 2.275, z, apmMaterials.steel);
  box(1.65, 0.05, 0.06, x, 3.55, z, apmMaterials.steel);
}

// Reused, so that frames allocate no memory.
const middle: TrackPoint = [0, 0, 0];
const behind: TrackPoint = [0, 0, 0];
const ahead: TrackPoint = [0, 0, 0];

const writeGuidewayPoint = (path: SampledPath, distance: number, into: TrackPoint): TrackPoint =>
  pointBesidePath(path, distance, GUIDEWAY_OFFSET_M, 0, into);

/**
 * Places a train on its guideway, which lies to the right of the route's line, facing increasing distance. The train
 * stays on this side when it runs back.
 */
export function placeApmTrain({ root }: TrainModel, path: SampledPath, distance: number): void {
  root.position.fromArray(writeGuidewayPoint(path, distance, middle));
  for (let i = 0; i < root.children.length; i++) {
    const part = root.children[i];
    // The parts are the cars, followed by the gangway, which is in the middle and so has no offset.
    const partDistance = distance + (CAR_OFFSETS_M[i] ?? 0);
    part.position.fromArray(writeGuidewayPoint(path, partDistance, middle)).sub(root.position);
    writeGuidewayPoint(path, partDistance - 2, behind);
    writeGuidewayPoint(path, partDistance + 2, ahead);
    const dx = ahead[0] - behind[0];
    const dz = ahead[2] - behind[2];
    part.rotation.set(0, -Math.atan2(dz, dx), Math.atan2(ahead[1] - behind[1], Math.sqrt(dx * dx + dz * dz)), 'YXZ');
  }
}
