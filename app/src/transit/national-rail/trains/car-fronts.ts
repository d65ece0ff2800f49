import { MathUtils } from 'three';
import { buildCarEndStrip, roofProfileHeight } from '../../kit/trains/car-shell';
import { BOTH_SIDES, type CarPainter } from './car-painter';
import { BODY_BOTTOM_M, type NationalTrainSpec, type Span, TRAIN_COLOURS } from './catalogue';

/** Distances of the painted layers above the body, from the lowest to the topmost, metres. */
const LIFTS = [0.03, 0.05, 0.07, 0.085];
const LAMP_COLOURS = { head: 0xffebac, tail: 0xf0444a };
const EMU_LAMP_COLOURS = { head: 0xffedb2, tail: 0xee3035 };

/** Paints the nose of a 700T. The front cab has white headlights, and the rear one red lights. */
export function paintHighSpeedFront(car: CarPainter, { stripe }: NationalTrainSpec, isFrontCab: boolean): void {
  paintHighSpeedWindscreen(car);
  for (const side of BOTH_SIDES) paintHighSpeedLamps(car, side, isFrontCab);
  paintNoseTip(car, stripe);
}

function paintHighSpeedWindscreen(car: CarPainter): void {
  // Shares of the car's width. `along` goes from 0 at the lower end to 1 at the upper one.
  const frameWidthShare = (along: number) => 0.49 + 0.29 * Math.abs(Math.sin(Math.PI * along)) ** 0.65 + 0.03 * along;
  const glassWidthShare = (along: number) => 0.56 + 0.1 * Math.sin(Math.PI * along);
  car.roofBand(3.24, 6.69, frameWidthShare, LIFTS[0], 0x202d36);
  car.roofBand(4.31, 6.26, glassWidthShare, LIFTS[1], TRAIN_COLOURS.windscreen);
}

/**
 * Paints two lamps on a dark panel. In the leading cab, both shine white. In the rear cab, only the outer one shines,
 * in red.
 */
function paintHighSpeedLamps(car: CarPainter, side: number, isFrontCab: boolean): void {
  const lamp = { x: 3.81, z: 0.54, halfGap: 0.14, radius: 0.115, bulbRadius: 0.086, stretch: 1.82 };
  car.roofPanel(lamp.x, side * lamp.z, 0.73, 0.58, 0.045, 0x4d6069);
  car.roofPanel(lamp.x, side * lamp.z, 0.65, 0.49, 0.06, 0x26343c);
  for (const outward of BOTH_SIDES) {
    const z = side * (lamp.z + outward * lamp.halfGap);
    car.roofDisc(lamp.x, z, [lamp.radius * lamp.stretch, lamp.radius], LIFTS[2], 0x75818a);
    const isOuter = outward > 0;
    if (!isFrontCab && !isOuter) continue;
    const bulbRadii = [lamp.bulbRadius * lamp.stretch, lamp.bulbRadius] as const;
    car.roofDisc(lamp.x, z, bulbRadii, LIFTS[3], isFrontCab ? LAMP_COLOURS.head : LAMP_COLOURS.tail, 'lights');
  }
}

/** Paints the upright tip of the nose: the skirt, and the stripe above it. */
function paintNoseTip(car: CarPainter, stripe: number): void {
  const { width, shoulder, roof } = car.sectionAt(0);
  const face = { z0: -width, z1: width, topAt: (z: number) => roofProfileHeight(z, width, shoulder, roof) };
  car.add(buildCarEndStrip({ ...face, y0: BODY_BOTTOM_M, y1: 0.785, xAt: () => -0.012 }), TRAIN_COLOURS.skirt);
  car.add(buildCarEndStrip({ ...face, y0: 0.78, y1: 1.12, xAt: () => -0.018 }), stripe);
}

/** Paints the front of a conventional train, with white lights for the front cab and red ones for the rear cab. */
export function paintEmuFront(car: CarPainter, spec: NationalTrainSpec, isFrontCab: boolean): void {
  paintEmuWindscreen(car, spec);
  for (const side of BOTH_SIDES) {
    for (const lamps of [spec.lamps, spec.upperLamps]) if (lamps) paintEmuLamp(car, lamps, side, isFrontCab);
    addCabSideWindow(car, spec, side);
  }
}

function paintEmuWindscreen(car: CarPainter, { glass, frameFrom }: NationalTrainSpec): void {
  const [glassFrom, glassTo, glassShare] = glass!;
  const widthShare = (along: number) => glassShare * (0.73 + 0.27 * Math.sin((Math.PI * along) / 2));
  car.roofBand(frameFrom!, glassTo + 0.14, (along) => widthShare(along) + 0.035, LIFTS[0], TRAIN_COLOURS.darkFrame);
  car.roofBand(glassFrom + 0.12, glassTo, (along) => widthShare(along) - 0.025, LIFTS[2], TRAIN_COLOURS.windscreen);
}

function paintEmuLamp(car: CarPainter, [from, to, share]: Span, side: number, isFrontCab: boolean): void {
  const x = MathUtils.lerp(from, to, 0.5);
  const { width } = car.sectionAt(x);
  const colour = isFrontCab ? EMU_LAMP_COLOURS.head : EMU_LAMP_COLOURS.tail;
  car.roofDisc(x, side * share * width, [(to - from) / 2, 0.07 * width], 0.11, colour, 'lights');
}

function addCabSideWindow(car: CarPainter, { sections }: NationalTrainSpec, side: number): void {
  const noseEnd = sections.at(-1)![0];
  const x = noseEnd - 0.38;
  car.box([0.61, 0.55, 0.06], [x, 2.64, side * car.sectionAt(x).width], TRAIN_COLOURS.glass);
}
