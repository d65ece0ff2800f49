import { MathUtils } from 'three';
import { buildCarEndStrip, roofProfileHeight } from '../../kit/trains/car-shell';
import { BOTH_SIDES, type CarPainter } from './car-painter';
import { BODY_BOTTOM_M, type NationalTrainSpec, type Span, TRAIN_COLOURS } from './catalogue';

/** Distances from the body to the painted layers, in metres. Higher layers cover lower ones. */
const LAYER_OFFSET_M = { frame: 0.03, highSpeedGlass: 0.05, emuGlass: 0.07, lampRim: 0.07, bulb: 0.085, emuLamp: 0.11 };
const LAMP_COLOURS = { head: 0xffebac, tail: 0xf0444a };
const EMU_LAMP_COLOURS = { head: 0xffedb2, tail: 0xee3035 };

/** Paints the nose of a 700T. In the leading cab, its lights are white, and in the rear cab red. */
export function paintHighSpeedNose(
  car: CarPainter,
  { stripe: stripeColour }: NationalTrainSpec,
  isLeadingCab: boolean,
): void {
  paintHighSpeedWindscreen(car);
  for (const side of BOTH_SIDES) paintHighSpeedLamps(car, side, isLeadingCab);
  paintNoseTip(car, stripeColour);
}

function paintHighSpeedWindscreen(car: CarPainter): void {
  // Shares of the car's width. `along` goes from 0 at the lower end to 1 at the upper one.
  const frameWidthShareAt = (along: number) => 0.49 + 0.29 * Math.abs(Math.sin(Math.PI * along)) ** 0.65 + 0.03 * along;
  const glassWidthShareAt = (along: number) => 0.56 + 0.1 * Math.sin(Math.PI * along);
  car.noseBand(3.24, 6.69, frameWidthShareAt, LAYER_OFFSET_M.frame, 0x202d36);
  car.noseBand(4.31, 6.26, glassWidthShareAt, LAYER_OFFSET_M.highSpeedGlass, TRAIN_COLOURS.windscreen);
}

/**
 * Paints two lamps on a dark panel. In the leading cab, both shine white. In the rear cab, only the outer one shines,
 * in red.
 */
function paintHighSpeedLamps(car: CarPainter, side: number, isLeadingCab: boolean): void {
  const lamp = { x: 3.81, z: 0.54, halfGap: 0.14, radius: 0.115, bulbRadius: 0.086, stretch: 1.82 };
  car.nosePanel(lamp.x, side * lamp.z, 0.73, 0.58, 0.045, 0x4d6069);
  car.nosePanel(lamp.x, side * lamp.z, 0.65, 0.49, 0.06, 0x26343c);
  for (const outward of BOTH_SIDES) {
    const z = side * (lamp.z + outward * lamp.halfGap);
    car.noseDisc(lamp.x, z, [lamp.radius * lamp.stretch, lamp.radius], LAYER_OFFSET_M.lampRim, 0x75818a);
    const isOuter = outward > 0;
    if (!isLeadingCab && !isOuter) continue;
    const bulbRadii = [lamp.bulbRadius * lamp.stretch, lamp.bulbRadius] as const;
    const bulbColour = isLeadingCab ? LAMP_COLOURS.head : LAMP_COLOURS.tail;
    car.noseDisc(lamp.x, z, bulbRadii, LAYER_OFFSET_M.bulb, bulbColour, 'lights');
  }
}

/** Paints the upright tip of the nose: the skirt, and the stripe above it. */
function paintNoseTip(car: CarPainter, stripeColour: number): void {
  const { halfWidth, shoulder, roof } = car.sectionAt(0);
  const topAt = (z: number) => roofProfileHeight(z, halfWidth, shoulder, roof);
  const wholeWidth = { z0: -halfWidth, z1: halfWidth, topAt };
  const skirt = buildCarEndStrip({ ...wholeWidth, y0: BODY_BOTTOM_M, y1: 0.785, xAt: () => -0.012 });
  const stripe = buildCarEndStrip({ ...wholeWidth, y0: 0.78, y1: 1.12, xAt: () => -0.018 });
  car.add(skirt, TRAIN_COLOURS.skirt);
  car.add(stripe, stripeColour);
}

/** Paints the nose of a conventional train. In the leading cab, its lights are white, and in the rear cab red. */
export function paintEmuNose(car: CarPainter, spec: NationalTrainSpec, isLeadingCab: boolean): void {
  paintEmuWindscreen(car, spec);
  for (const side of BOTH_SIDES) {
    for (const lamps of [spec.lamps, spec.upperLamps]) if (lamps) paintEmuLamp(car, lamps, side, isLeadingCab);
    addCabSideWindow(car, spec, side);
  }
}

function paintEmuWindscreen(car: CarPainter, { glass, frameFrom }: NationalTrainSpec): void {
  const [glassFrom, glassTo, maxWidthShare] = glass!;
  const widthShareAt = (along: number) => maxWidthShare * (0.73 + 0.27 * Math.sin((Math.PI * along) / 2));
  const frameWidthShareAt = (along: number) => widthShareAt(along) + 0.035;
  const glassWidthShareAt = (along: number) => widthShareAt(along) - 0.025;
  car.noseBand(frameFrom!, glassTo + 0.14, frameWidthShareAt, LAYER_OFFSET_M.frame, TRAIN_COLOURS.darkFrame);
  car.noseBand(glassFrom + 0.12, glassTo, glassWidthShareAt, LAYER_OFFSET_M.emuGlass, TRAIN_COLOURS.windscreen);
}

function paintEmuLamp(car: CarPainter, [from, to, shareOfHalfWidth]: Span, side: number, isLeadingCab: boolean): void {
  const x = MathUtils.lerp(from, to, 0.5);
  const { halfWidth } = car.sectionAt(x);
  const z = side * shareOfHalfWidth * halfWidth;
  const colour = isLeadingCab ? EMU_LAMP_COLOURS.head : EMU_LAMP_COLOURS.tail;
  car.noseDisc(x, z, [(to - from) / 2, 0.07 * halfWidth], LAYER_OFFSET_M.emuLamp, colour, 'lights');
}

function addCabSideWindow(car: CarPainter, { sections: noseSections }: NationalTrainSpec, side: number): void {
  const noseEnd = noseSections.at(-1)![0];
  const x = noseEnd - 0.38;
  const { halfWidth } = car.sectionAt(x);
  car.box([0.61, 0.55, 0.06], [x, 2.64, side * halfWidth], TRAIN_COLOURS.glass);
}
