/*
 * Builds the geometry of a single car by adding painted parts to a shell and merging them into
 * body, windows and lights. The same cross-sections feed the shell and the painter, so the paint
 * follows the body's curves. Coordinates start at the car's front end until the final step moves
 * its middle to the origin.
 */
import type { BufferGeometry } from 'three';
import { buildCarShell, type CarSection } from '../../kit/trains/car-shell';
import { paintEmuNose, paintHighSpeedNose } from './car-fronts';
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

/**
 * The sections must run in order of rising x, because the painter interpolates between neighbours.
 * A car without a cab widens by 0.06 m on each side over its first 0.25 m, and every car narrows
 * again over its last 0.2 m.
 */
function sectionsOf(spec: NationalTrainSpec, hasCab: boolean, length: number): CarSection[] {
  const { width, roof, sections: noseSections } = spec;
  const fullSectionAt = (x: number) => ({ x, width, shoulder: roof - 0.48, roof });
  const endSectionAt = (x: number) => ({ x, width: width - 0.06, shoulder: roof - 0.53, roof: roof - 0.05 });
  const front = hasCab
    ? noseSections.map(([x, noseWidth, shoulder, noseRoof]) => ({ x, width: noseWidth, shoulder, roof: noseRoof }))
    : [endSectionAt(0), fullSectionAt(0.25)];
  return [...front, fullSectionAt(length - 0.2), endSectionAt(length)];
}

/** Builds a car with vertex colours. Its middle is at the origin, and its nose points towards −x. */
export function buildNationalCarGeometry(
  type: NationalTrainType,
  hasCab: boolean,
  isLeadingCab: boolean,
): NationalCarGeometry {
  const key = [type, hasCab, isLeadingCab].join();
  const cachedGeometry = builtCars.get(key);
  if (cachedGeometry) return cachedGeometry;

  const spec = nationalTrainCatalogue[type];
  // Catalogue lengths include the gap, so the 27 m cab car of the 700T gets a shell of 26.55 m.
  const length = (hasCab ? spec.cab : spec.car) - GAP_M;
  const sections = sectionsOf(spec, hasCab, length);
  const car = createCarPainter(sections);
  for (const shape of Object.values(buildCarShell(sections, { bottom: BODY_BOTTOM_M, segments: 24 })))
    car.add(shape, spec.body);

  const straightSide = { from: hasCab ? spec.sections.at(-1)![0] : 0.35, to: length - 0.55, hasCab };
  if (type === '700T') {
    if (hasCab) paintHighSpeedNose(car, spec, isLeadingCab);
    paintHighSpeedLivery(car, spec, straightSide);
  } else {
    if (hasCab) paintEmuNose(car, spec, isLeadingCab);
    paintEmuLivery(car, type, spec, straightSide);
  }
  paintDoorsAndWindows(car, type, spec, straightSide);
  for (const x of [BOGIE_FROM_END_M, length - BOGIE_FROM_END_M])
    car.box([2.65, 0.82, 2.36], [x, 0.52, 0], TRAIN_COLOURS.bogie);
  // Begins where the shell ends and reaches 0.19 m into the 0.45 m gap.
  car.box([0.19, 2.24, 2.33], [length + 0.095, 1.85, 0], TRAIN_COLOURS.darkFrame);

  // The leading and the rear cab differ only in their lights.
  const otherEnd = builtCars.get([type, hasCab, !isLeadingCab].join());
  // The cab built second takes over the body and windows of the first, so both share these objects
  // and only `lights` is its own.
  const geometry = { ...car.finish(length), ...(otherEnd && { body: otherEnd.body, windows: otherEnd.windows }) };
  builtCars.set(key, geometry);
  return geometry;
}
