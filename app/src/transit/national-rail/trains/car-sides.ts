import { MathUtils } from 'three';
import { smoothstep } from '../../../core/plan';
import { BOTH_SIDES, type CarPainter } from './car-painter';
import { BODY_BOTTOM_M, type NationalTrainSpec, type NationalTrainType, TRAIN_COLOURS } from './catalogue';

/** The straight part of a car's side behind its nose, in metres from the front end. */
type StraightSide = { from: number; to: number; hasCab: boolean };

/** Heights of the stripe, the skirt and the dark band above the stripe on the high-speed train. */
const HIGH_SPEED = { stripeTop: 1.79, stripeBottom: 1.32, skirtTop: 0.87, darkBandHeight: 0.105 };
/**
 * The stripe on the nose of the high-speed train. Its top rises from the tip on, over `risingShare` of the nose's
 * length.
 */
const HIGH_SPEED_NOSE = { stripeBottom: 0.78, stripeTopAtTip: 1.12, risingShare: 0.64 };
/**
 * Behind the nose of the high-speed train, the bottom of the stripe rises, and the dark band above the stripe gets
 * taller. Distances from the end of the nose.
 */
const BEHIND_NOSE_M = { toStripeRise: 1.48, toHorizontalStripe: 3.47, toFullDarkBand: 1.4 };
const SIDE_LAYOUTS = {
  '700T': { doors: 2, doorM: 0.95, windowPitchM: 1.35, paneWidthShare: 0.7, paneHeightM: 0.67 },
  EMU900: { doors: 3, doorM: 1.48, windowPitchM: 1.58, paneWidthShare: 0.8, paneHeightM: 0.76 },
  EMU3000: { doors: 2, doorM: 0.95, windowPitchM: 1.35, paneWidthShare: 0.8, paneHeightM: 0.76 },
} satisfies Record<NationalTrainType, object>;
const DOOR = { fromEndM: 1.05, toWindowM: 1.08, y: 1.98 };
const WINDOW_Y = 2.58;
/**
 * Distances from the body to the painted layers, in metres. Higher layers cover lower ones. On the high-speed train,
 * the `livery` covers the doors. On the other trains, the doors cover the `stripe`.
 */
const LAYER_OFFSET_M = { stripe: 0.012, frame: 0.024, leaf: 0.036, livery: 0.048, pane: 0.05 };
const CURVED_STEPS = 24;
/**
 * The stripe on the EMU900's nose. It begins `frontX` metres from the tip, with the heights `atNose`. Where the
 * straight side of the car begins, it has the heights `atSide`.
 */
const EMU900_NOSE_STRIPE = { frontX: 0.28, atNose: { bottom: 1.32, top: 1.69 }, atSide: { bottom: 1.51, top: 1.7 } };

export function paintEmuLivery(
  car: CarPainter,
  type: NationalTrainType,
  { stripe: stripeColour }: NationalTrainSpec,
  { from, to, hasCab }: StraightSide,
): void {
  const stripeY = type === 'EMU900' ? 1.6 : 3.07;
  car.sideBand(from, to, () => [stripeY - 0.09, stripeY + 0.09], LAYER_OFFSET_M.stripe, stripeColour);
  if (type !== 'EMU900' || !hasCab) return;
  const noseEnd = from;
  const { frontX, atNose, atSide } = EMU900_NOSE_STRIPE;
  const bottomAt = (x: number) => MathUtils.mapLinear(x, frontX, noseEnd, atNose.bottom, atSide.bottom);
  const topAt = (x: number) => MathUtils.mapLinear(x, frontX, noseEnd, atNose.top, atSide.top);
  car.sideBand(frontX, noseEnd, (x) => [bottomAt(x), topAt(x)], 0.03, stripeColour, CURVED_STEPS);
}

export function paintHighSpeedLivery(
  car: CarPainter,
  { stripe: stripeColour }: NationalTrainSpec,
  { from, to, hasCab }: StraightSide,
): void {
  const { stripeTop, stripeBottom, skirtTop, darkBandHeight } = HIGH_SPEED;
  const horizontalFromX = hasCab ? from + BEHIND_NOSE_M.toHorizontalStripe : from;
  const paintHorizontalBand = (bottom: number, top: number, colour: number) =>
    car.sideBand(horizontalFromX, to, () => [bottom, top], LAYER_OFFSET_M.livery, colour);
  paintHorizontalBand(stripeBottom, stripeTop, stripeColour);
  paintHorizontalBand(stripeTop, stripeTop + darkBandHeight, TRAIN_COLOURS.darkBand);
  paintHorizontalBand(BODY_BOTTOM_M, skirtTop, TRAIN_COLOURS.skirt);
  if (!hasCab) return;
  paintBehindNose(car, stripeColour, from, horizontalFromX);
  paintNoseSides(car, stripeColour, from);
}

/** Paints the sides of the high-speed train's nose. The top of the stripe rises from the tip. */
function paintNoseSides(car: CarPainter, stripeColour: number, noseEnd: number): void {
  const { stripeBottom, stripeTopAtTip, risingShare } = HIGH_SPEED_NOSE;
  const stripeTopAt = (x: number) =>
    MathUtils.lerp(stripeTopAtTip, HIGH_SPEED.stripeTop, Math.min(1, x / (risingShare * noseEnd)));
  const paintBand = (edgesAt: (x: number) => [bottom: number, top: number], colour: number) =>
    car.sideBand(0, noseEnd, edgesAt, LAYER_OFFSET_M.livery, colour, CURVED_STEPS);
  paintBand(() => [BODY_BOTTOM_M, stripeBottom], TRAIN_COLOURS.skirt);
  paintBand((x) => [stripeBottom, stripeTopAt(x)], stripeColour);
}

/**
 * Paints the sides of the high-speed train just behind its nose, where the bottom of the stripe still rises. From
 * `horizontalFromX` on, the stripe is horizontal.
 */
function paintBehindNose(car: CarPainter, stripeColour: number, noseEnd: number, horizontalFromX: number): void {
  const { stripeTop, stripeBottom, darkBandHeight } = HIGH_SPEED;
  const { toStripeRise, toFullDarkBand } = BEHIND_NOSE_M;
  const stripeBottomAt = (x: number) =>
    MathUtils.lerp(HIGH_SPEED_NOSE.stripeBottom, stripeBottom, smoothstep(noseEnd + toStripeRise, horizontalFromX, x));
  const darkBandTopAt = (x: number) => stripeTop + darkBandHeight * smoothstep(noseEnd, noseEnd + toFullDarkBand, x);
  const paintBand = (edgesAt: (x: number) => [bottom: number, top: number], colour: number) =>
    car.sideBand(noseEnd, horizontalFromX, edgesAt, LAYER_OFFSET_M.livery, colour, CURVED_STEPS);
  paintBand((x) => [stripeBottomAt(x), stripeTop], stripeColour);
  paintBand((x) => [stripeTop, darkBandTopAt(x)], TRAIN_COLOURS.darkBand);
  paintBand((x) => [BODY_BOTTOM_M, stripeBottomAt(x)], TRAIN_COLOURS.skirt);
}

export function paintDoorsAndWindows(
  car: CarPainter,
  type: NationalTrainType,
  spec: NationalTrainSpec,
  { from, to }: StraightSide,
): void {
  const { doors, doorM, windowPitchM, paneWidthShare, paneHeightM } = SIDE_LAYOUTS[type];
  const doorsAt = Array.from({ length: doors }, (_, door) =>
    MathUtils.lerp(from + DOOR.fromEndM, to - DOOR.fromEndM, door / (doors - 1)),
  );
  const { glass, darkFrame, doorFrame } = TRAIN_COLOURS;
  for (const side of BOTH_SIDES) {
    for (const [door, x] of doorsAt.entries()) {
      car.sidePanel({ x, y: DOOR.y, width: doorM, height: 2.3 }, side, LAYER_OFFSET_M.frame, doorFrame);
      car.sidePanel({ x, y: DOOR.y, width: doorM - 0.09, height: 2.21 }, side, LAYER_OFFSET_M.leaf, spec.body);
      car.sidePanel({ x, y: 2.51, width: doorM - 0.26, height: 0.69 }, side, LAYER_OFFSET_M.pane, glass, 'windows');
      if (type === 'EMU900') car.sidePanel({ x, y: DOOR.y, width: 0.035, height: 2.21 }, side, 0.06, darkFrame);
      if (door === doors - 1) continue;

      const span = doorsAt[door + 1] - x - 2 * DOOR.toWindowM;
      const count = Math.max(1, Math.round(span / windowPitchM));
      const width = (span / count) * paneWidthShare;
      for (let window = 0; window < count; window++) {
        const place = { x: x + DOOR.toWindowM + ((window + 0.5) * span) / count, y: WINDOW_Y };
        car.sidePanel(
          { ...place, width: width + 0.08, height: paneHeightM + 0.09, radius: 0.14 },
          side,
          LAYER_OFFSET_M.frame,
          darkFrame,
        );
        car.sidePanel(
          { ...place, width, height: paneHeightM, radius: 0.12 },
          side,
          LAYER_OFFSET_M.pane,
          glass,
          'windows',
        );
      }
    }
    if (type !== '700T') continue;
    const sign = { x: side < 0 ? doorsAt[0] + 1.73 : doorsAt[doors - 1] - 1.73, y: 3.21 };
    car.sidePanel({ ...sign, width: 0.55, height: 0.22 }, side, LAYER_OFFSET_M.frame, doorFrame);
    car.sidePanel({ ...sign, width: 0.49, height: 0.165 }, side, LAYER_OFFSET_M.leaf, 0x202a30);
  }
}
