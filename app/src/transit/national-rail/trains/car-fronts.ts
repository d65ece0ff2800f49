import { MathUtils } from 'three';
import { buildCarEndStrip, roofProfileHeight } from '../../kit/trains/car-shell';
import { BOTH_SIDES, type CarPainter } from './car-painter';
import { BODY_BOTTOM_M, type NationalTrainSpec, type NationalTrainType, TRAIN_COLOURS } from './catalogue';

/** Distances of the painted layers above the body, from the lowest to the topmost, metres. */
const LIFTS = [0.03, 0.05, 0.07, 0.085];
const EMU900_UPPER_LAMPS = [1.47, 1.66, 0.46]; // start, end and distance from the middle, like `lamps` in the catalogue

/**
 * Paints the nose of a 700T. `lit` is true for the leading cab with white headlights, and false for the rear one with
 * red lights.
 */
export function paintHighSpeedFront(car: CarPainter, { stripe }: NationalTrainSpec, lit: boolean): void {
  const frameWidthShare = (u: number) => 0.49 + 0.29 * Math.abs(Math.sin(Math.PI * u)) ** 0.65 + 0.03 * u;
  const windscreenWidthShare = (u: number) => 0.56 + 0.1 * Math.sin(Math.PI * u);
  car.roofBand(3.24, 6.69, frameWidthShare, LIFTS[0], 0x202d36);
  car.roofBand(4.31, 6.26, windscreenWidthShare, LIFTS[1], TRAIN_COLOURS.windscreen);
  const lamp = { x: 3.81, z: 0.54, halfGap: 0.14, radius: 0.115, bulbRadius: 0.086, stretch: 1.82 };
  for (const side of BOTH_SIDES) {
    car.roofPanel(lamp.x, side * lamp.z, 0.73, 0.58, 0.045, 0x4d6069);
    car.roofPanel(lamp.x, side * lamp.z, 0.65, 0.49, 0.06, 0x26343c);
    for (const outward of BOTH_SIDES) {
      const z = side * (lamp.z + outward * lamp.halfGap);
      car.roofDisc(lamp.x, z, [lamp.radius * lamp.stretch, lamp.radius], LIFTS[2], 0x75818a);
      if (!lit && outward < 0) continue;
      const bulbRadii = [lamp.bulbRadius * lamp.stretch, lamp.bulbRadius] as const;
      car.roofDisc(lamp.x, z, bulbRadii, LIFTS[3], lit ? 0xffebac : 0xf0444a, 'lights');
    }
  }
  const { width, shoulder, roof } = car.sectionAt(0);
  const face = { z0: -width, z1: width, topAt: (z: number) => roofProfileHeight(z, width, shoulder, roof) };
  car.add(buildCarEndStrip({ ...face, y0: BODY_BOTTOM_M, y1: 0.785, xAt: () => -0.012 }), TRAIN_COLOURS.skirt);
  car.add(buildCarEndStrip({ ...face, y0: 0.78, y1: 1.12, xAt: () => -0.018 }), stripe);
}

export function paintEmuFront(car: CarPainter, type: NationalTrainType, spec: NationalTrainSpec, lit: boolean): void {
  const [glassFrom, glassTo, glassShare] = spec.glass!;
  const glassWidthShare = (u: number) => glassShare * (0.73 + 0.27 * Math.sin((Math.PI * u) / 2));
  const frameFrom = type === 'EMU900' ? 0.18 : glassFrom - 0.2;
  car.roofBand(frameFrom, glassTo + 0.14, (u) => glassWidthShare(u) + 0.035, LIFTS[0], TRAIN_COLOURS.darkFrame);
  car.roofBand(glassFrom + 0.12, glassTo, (u) => glassWidthShare(u) - 0.025, LIFTS[2], TRAIN_COLOURS.windscreen);

  const lampSpans = type === 'EMU900' ? [spec.lamps!, EMU900_UPPER_LAMPS] : [spec.lamps!];
  const noseEnd = spec.sections.at(-1)![0];
  for (const side of BOTH_SIDES) {
    for (const [from, to, share] of lampSpans) {
      const x = MathUtils.lerp(from, to, 0.5);
      const { width } = car.sectionAt(x);
      car.roofDisc(x, side * share * width, [(to - from) / 2, 0.07 * width], 0.11, lit ? 0xffedb2 : 0xee3035, 'lights');
    }
    const x = noseEnd - 0.38;
    car.box([0.61, 0.55, 0.06], [x, 2.64, side * car.sectionAt(x).width], TRAIN_COLOURS.glass);
  }
}
