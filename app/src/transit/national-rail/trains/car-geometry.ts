import type { BufferGeometry } from 'three';
import { buildCarShell, type CarSection } from '../../kit/trains/car-shell';
import { paintEmuFront, paintHighSpeedFront } from './car-fronts';
import { createCarPainter } from './car-painter';
import { paintDoorsAndWindows, paintEmuLivery, paintHighSpeedLivery } from './car-sides';
import {
  BODY_BOTTOM_M,
  type NationalTrainSpec,
  type NationalTrainType,
  nationalTrainCatalogue,
  TRAIN_COLOURS,
} from './catalogue';

type NationalCarGeometry = { body: BufferGeometry; lights: BufferGeometry | undefined; windows: BufferGeometry };

const GAP_M = 0.45;
const BOGIE_FROM_END_M = 3.4;
/** Cache of the built cars. All trains share them, so they are never disposed of. */
const builtCars = new Map<string, NationalCarGeometry>();

function sectionsOf({ width, roof, sections }: NationalTrainSpec, cab: boolean, length: number): CarSection[] {
  const full = (x: number) => ({ x, width, shoulder: roof - 0.48, roof });
  const chamfered = (x: number) => ({ x, width: width - 0.06, shoulder: roof - 0.53, roof: roof - 0.05 });
  const front = cab
    ? sections.map(([x, width, shoulder, roof]) => ({ x, width, shoulder, roof }))
    : [chamfered(0), full(0.25)];
  return [...front, full(length - 0.2), chamfered(length)];
}

/** Builds a car with vertex colours. Its middle is at the origin, and its nose points towards −x. */
export function buildNationalCarGeometry(
  type: NationalTrainType,
  cab: boolean,
  isFrontCab: boolean,
): NationalCarGeometry {
  const key = [type, cab, isFrontCab].join();
  const cachedGeometry = builtCars.get(key);
  if (cachedGeometry) return cachedGeometry;

  const spec = nationalTrainCatalogue[type];
  const length = (cab ? spec.cab : spec.car) - GAP_M;
  const sections = sectionsOf(spec, cab, length);
  const car = createCarPainter(sections);
  for (const shape of Object.values(buildCarShell(sections, { bottom: BODY_BOTTOM_M, segments: 24 })))
    car.add(shape, spec.body);

  const run = { from: cab ? spec.sections.at(-1)![0] : 0.35, to: length - 0.55, cab };
  if (type === '700T') {
    if (cab) paintHighSpeedFront(car, spec, isFrontCab);
    paintHighSpeedLivery(car, spec, run);
  } else {
    if (cab) paintEmuFront(car, spec, isFrontCab);
    paintEmuLivery(car, type, spec, run);
  }
  paintDoorsAndWindows(car, type, spec, run);
  for (const x of [BOGIE_FROM_END_M, length - BOGIE_FROM_END_M])
    car.box([2.65, 0.82, 2.36], [x, 0.52, 0], TRAIN_COLOURS.bogie);
  car.box([0.19, 2.24, 2.33], [length + 0.095, 1.85, 0], TRAIN_COLOURS.darkFrame);

  // The front and the rear cab differ only in their lights.
  const otherEnd = builtCars.get([type, cab, !isFrontCab].join());
  const geometry = { ...car.finish(length), ...(otherEnd && { body: otherEnd.body, windows: otherEnd.windows }) };
  builtCars.set(key, geometry);
  return geometry;
}
