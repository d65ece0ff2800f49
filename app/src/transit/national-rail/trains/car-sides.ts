import { MathUtils } from 'three';
import { smoothstep } from '../../../core/plan';
import { BOTH_SIDES, type CarPainter } from './car-painter';
import { BODY_BOTTOM_M, type NationalTrainSpec, type NationalTrainType, TRAIN_COLOURS } from './catalogue';

/** The straight part of a car's side behind its nose, in metres from the front end. */
type SideRun = { from: number; to: number; cab: boolean };

const HIGH_SPEED = { stripeTop: 1.79, stripeBottom: 1.32, noseStripeBottom: 0.78, skirtTop: 0.87, darkBand: 0.105 };
const SIDE_LAYOUTS = {
  '700T': { doors: 2, doorM: 0.95, pitchM: 1.35, paneShare: 0.7, paneHeightM: 0.67 },
  EMU900: { doors: 3, doorM: 1.48, pitchM: 1.58, paneShare: 0.8, paneHeightM: 0.76 },
  EMU3000: { doors: 2, doorM: 0.95, pitchM: 1.35, paneShare: 0.8, paneHeightM: 0.76 },
} satisfies Record<NationalTrainType, object>;
const DOOR = { fromEndM: 1.05, toWindowM: 1.08, y: 1.98 };
const WINDOW_Y = 2.58;
/**
 * Distances from the body to the painted layers, in metres. Higher layers cover lower ones. On the high-speed train,
 * the `livery` covers the doors. On the other trains, the doors cover the `stripe`.
 */
const LIFT = { stripe: 0.012, frame: 0.024, leaf: 0.036, livery: 0.048, pane: 0.05 };
const CURVED_STEPS = 24;
/** Heights of the EMU900's stripe at the tip of its nose, and where the straight side begins. */
const EMU900_NOSE_STRIPE = { fromX: 0.28, atNose: { bottom: 1.32, top: 1.69 }, atSide: { bottom: 1.51, top: 1.7 } };

export function paintEmuLivery(car: CarPainter, type: NationalTrainType, { stripe }: NationalTrainSpec, run: SideRun) {
  const stripeY = type === 'EMU900' ? 1.6 : 3.07;
  car.sideBand(run.from, run.to, () => [stripeY - 0.09, stripeY + 0.09], LIFT.stripe, stripe);
  if (type !== 'EMU900' || !run.cab) return;
  const { fromX, atNose, atSide } = EMU900_NOSE_STRIPE;
  const bottomAt = (x: number) => MathUtils.mapLinear(x, fromX, run.from, atNose.bottom, atSide.bottom);
  const topAt = (x: number) => MathUtils.mapLinear(x, fromX, run.from, atNose.top, atSide.top);
  car.sideBand(fromX, run.from, (x) => [bottomAt(x), topAt(x)], 0.03, stripe, CURVED_STEPS);
}

export function paintHighSpeedLivery(car: CarPainter, { stripe }: NationalTrainSpec, { from, to, cab }: SideRun): void {
  const { stripeTop, stripeBottom, skirtTop, darkBand } = HIGH_SPEED;
  const straightFrom = cab ? from + 3.47 : from;
  const paintBand = (bottom: number, top: number, colour: number) =>
    car.sideBand(straightFrom, to, () => [bottom, top], LIFT.livery, colour);
  paintBand(stripeBottom, stripeTop, stripe);
  paintBand(stripeTop, stripeTop + darkBand, TRAIN_COLOURS.darkBand);
  paintBand(BODY_BOTTOM_M, skirtTop, TRAIN_COLOURS.skirt);
  if (!cab) return;
  paintBehindNose(car, stripe, from, straightFrom);
  paintNoseSides(car, stripe, from);
}

/** Paints the sides of a 700T's nose. The top of the stripe rises from the tip. */
function paintNoseSides(car: CarPainter, stripe: number, noseEnd: number): void {
  const { stripeTop, noseStripeBottom } = HIGH_SPEED;
  const stripeTopAt = (x: number) => MathUtils.lerp(1.12, stripeTop, Math.min(1, x / (0.64 * noseEnd)));
  const paintBand = (edges: (x: number) => [number, number], colour: number) =>
    car.sideBand(0, noseEnd, edges, LIFT.livery, colour, CURVED_STEPS);
  paintBand(() => [BODY_BOTTOM_M, noseStripeBottom], TRAIN_COLOURS.skirt);
  paintBand((x) => [noseStripeBottom, stripeTopAt(x)], stripe);
}

/** Paints the sides between a 700T's nose and its straight part. The bottom of the stripe rises there. */
function paintBehindNose(car: CarPainter, stripe: number, noseEnd: number, straightFrom: number): void {
  const { stripeTop, stripeBottom, noseStripeBottom, darkBand } = HIGH_SPEED;
  const stripeBottomAt = (x: number) =>
    MathUtils.lerp(noseStripeBottom, stripeBottom, smoothstep(noseEnd + 1.48, straightFrom, x));
  const darkBandTopAt = (x: number) => stripeTop + darkBand * smoothstep(noseEnd, noseEnd + 1.4, x);
  const paintBand = (edges: (x: number) => [number, number], colour: number) =>
    car.sideBand(noseEnd, straightFrom, edges, LIFT.livery, colour, CURVED_STEPS);
  paintBand((x) => [stripeBottomAt(x), stripeTop], stripe);
  paintBand((x) => [stripeTop, darkBandTopAt(x)], TRAIN_COLOURS.darkBand);
  paintBand((x) => [BODY_BOTTOM_M, stripeBottomAt(x)], TRAIN_COLOURS.skirt);
}

export function paintDoorsAndWindows(car: CarPainter, type: NationalTrainType, spec: NationalTrainSpec, run: SideRun) {
  const { doors, doorM, pitchM, paneShare, paneHeightM } = SIDE_LAYOUTS[type];
  const doorsAt = Array.from({ length: doors }, (_, door) =>
    MathUtils.lerp(run.from + DOOR.fromEndM, run.to - DOOR.fromEndM, door / (doors - 1)),
  );
  const { glass, darkFrame, doorFrame } = TRAIN_COLOURS;
  for (const side of BOTH_SIDES) {
    for (const [door, x] of doorsAt.entries()) {
      car.sidePanel({ x, y: DOOR.y, width: doorM, height: 2.3 }, side, LIFT.frame, doorFrame);
      car.sidePanel({ x, y: DOOR.y, width: doorM - 0.09, height: 2.21 }, side, LIFT.leaf, spec.body);
      car.sidePanel({ x, y: 2.51, width: doorM - 0.26, height: 0.69 }, side, LIFT.pane, glass, 'windows');
      if (type === 'EMU900') car.sidePanel({ x, y: DOOR.y, width: 0.035, height: 2.21 }, side, 0.06, darkFrame);
      if (door === doors - 1) continue;

      const span = doorsAt[door + 1] - x - 2 * DOOR.toWindowM;
      const count = Math.max(1, Math.round(span / pitchM));
      const width = (span / count) * paneShare;
      for (let window = 0; window < count; window++) {
        const place = { x: x + DOOR.toWindowM + ((window + 0.5) * span) / count, y: WINDOW_Y };
        car.sidePanel(
          { ...place, width: width + 0.08, height: paneHeightM + 0.09, radius: 0.14 },
          side,
          LIFT.frame,
          darkFrame,
        );
        car.sidePanel({ ...place, width, height: paneHeightM, radius: 0.12 }, side, LIFT.pane, glass, 'windows');
      }
    }
    if (type !== '700T') continue;
    const sign = { x: side < 0 ? doorsAt[0] + 1.73 : doorsAt[doors - 1] - 1.73, y: 3.21 };
    car.sidePanel({ ...sign, width: 0.55, height: 0.22 }, side, LIFT.frame, doorFrame);
    car.sidePanel({ ...sign, width: 0.49, height: 0.165 }, side, LIFT.leaf, 0x202a30);
  }
}
