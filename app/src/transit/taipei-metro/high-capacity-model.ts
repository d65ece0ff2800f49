// The six-car train of Taipei's high-capacity lines. All dimensions are estimated.
import type { Material, Object3D } from 'three';
import { namedGroup } from '../kit/network/track-parts';
import {
  BOTH_SIDES,
  type CarParts,
  createCarMaterial,
  createCarParts,
  createLampMaterial,
} from '../kit/trains/car-parts';
import { buildCarEndStrip, buildCarShell, roofProfileHeight } from '../kit/trains/car-shell';
import { type CityTrainKind, type CityTrainModel, createCityTrain } from '../kit/trains/city-train';

const CAR_M = 22.8;
/**
 * The body is 22.4 m long in a car length of 22.8 m, which leaves 0.4 m between the bodies of
 * neighbouring cars for the gangways.
 */
const HALF_BODY_LENGTH_M = 11.2;
/** For each car: +1 if it has a cab at its +x end, −1 if at its −x end, 0 without a cab. */
const CAB_SIDES = [1, 0, 0, 0, 0, -1];
/**
 * Metres. `width` is half the width, measured from the centre line, so the car is 3.1 m wide. The
 * other two are heights.
 */
const SECTION = { width: 1.55, shoulder: 3.13, roof: 3.64 };
const SILVER = 0xc6ccd0;
const BLUE = 0x1768b3;
const DARK_GLASS = 0x29404d;

/**
 * One set of paints serves all cars of the template. The glass has an emissive colour but an
 * intensity of 0, so it starts unlit.
 */
const createPaints = () => ({
  silver: createCarMaterial('silver', SILVER, { roughness: 0.42, metalness: 0.5 }),
  blue: createCarMaterial('blue', BLUE, { roughness: 0.4 }),
  dark: createCarMaterial('dark', 0x22282d, { roughness: 0.75 }),
  glass: createCarMaterial('glass', DARK_GLASS, { roughness: 0.2, emissive: 0xffe1b1, emissiveIntensity: 0 }),
  head: createLampMaterial('head-light', 0xfff6dc),
  tail: createLampMaterial('tail-light', 0xff3b36),
});
type Paints = ReturnType<typeof createPaints>;

/**
 * The gap is 0 because the car length already includes the space between the bodies: six cars of
 * 22.8 m make 136.8 m. The last entry of `CAB_SIDES` is −1, so that car is built with its cab at
 * the −x end, as `isLastCarBuiltReversed` states.
 */
const HIGH_CAPACITY_TRAIN: CityTrainKind = {
  key: 'metro:taipei',
  spec: { cars: CAB_SIDES.map(() => CAR_M), gap: 0, length: CAB_SIDES.length * CAR_M, isLastCarBuiltReversed: true },
  look: { width: 2 * SECTION.width, height: SECTION.roof, body: SILVER, stripe: BLUE },
  windows: { dark: DARK_GLASS, lit: 0xffe1b1, glow: 0.8 },
  buildTemplate() {
    const paints = createPaints();
    // The four cars without a cab are alike, so one is built and cloned. Clones are needed because
    // an object can have only one parent, and they share geometry and materials with the original.
    const middle = buildCar(0, paints);
    return namedGroup('高運量列車').add(...CAB_SIDES.map((cab) => (cab ? buildCar(cab, paints) : middle.clone())));
  },
};

export const buildHighCapacityTrain = (): CityTrainModel => createCityTrain(HIGH_CAPACITY_TRAIN);

/**
 * `cabSide` is an entry of `CAB_SIDES`; 0 gives a car with gangways at both ends.
 */
function buildCar(cabSide: number, paints: Paints): Object3D {
  const { silver, blue, dark, glass } = paints;
  const car = namedGroup(
    'High-capacity car',
    cabSide ? { cabLayout: 'windscreen-opaque-emergency-door-windscreen' } : {},
  );
  const parts = createCarParts(car);
  const shell = buildCarShell(
    BOTH_SIDES.map((end) => ({ x: end * HALF_BODY_LENGTH_M, ...SECTION })),
    { bottom: 0.65 },
  );
  parts.add('body', silver, shell.body);
  parts.add('roof', silver, shell.roof);
  parts.box('underframe', dark, [21, 0.5, 2.2], [0, 0.55, 0]);
  // `side` serves twice: as the side wall along z for bands, windows and doors, and as the end
  // along x for the gangway.
  for (const side of BOTH_SIDES) {
    const z = side * SECTION.width;
    // The box is centred on the wall, so half of its thickness, 0.02 m, stands out.
    parts.box('blue-band', blue, [22, 0.3, 0.04], [0, 1.3, z]);
    for (const x of [-8, -3, 3, 8]) parts.box('window', glass, [1.35, 1.2, 0.04], [x, 2.5, z]);
    for (const x of [-5.5, 0, 5.5]) {
      parts.box('door-glass', glass, [2.2, 1.08, 0.04], [x, 2.5, z]);
      // Seams are thicker than the glass and so stay visible over it. A door at x = 5.5 gets them
      // at 4.35, 5.5 and 6.65.
      for (const edge of [-1.15, 0, 1.15]) parts.box('door-seam', dark, [0.04, 2.1, 0.07], [x + edge, 2.05, z]);
    }
    // The end with a cab gets no gangway. The box reaches from 11.0 to 11.4 m, half the car
    // length, so it meets the gangway of the next car.
    if (side !== cabSide) parts.box('gangway', dark, [0.4, 2.3, 1.9], [side * HALF_BODY_LENGTH_M, 2, 0]);
  }
  if (cabSide) addCab(parts, cabSide, paints);
  // Must follow `addCab`, which adds its parts to the same collection.
  parts.finish();
  return car;
}

/**
 * Parts on the front are layered by `outM`: the windscreen's frame at 0.04, its glass at 0.06 and
 * the wiper at 0.08. Different depths keep overlapping faces from flickering. `end` mirrors the x
 * positions, so one description serves both cabs.
 */
function addCab(parts: CarParts, end: number, { silver, blue, dark, glass, head, tail }: Paints): void {
  /** Adds a panel to the front. `outM` is how far it stands out of the body. */
  const onFace = (
    part: string,
    paint: Material,
    { y, z = 0, width, height }: { y: number; z?: number; width: number; height: number },
    outM: number,
  ) => parts.box(part, paint, [2 * outM, height, width], [end * HALF_BODY_LENGTH_M, y, z]);
  // Stays 4 cm below the roof's profile, so the panel does not poke through the roof.
  const roofYAt = (z: number) => roofProfileHeight(z, SECTION.width, SECTION.shoulder, SECTION.roof) - 0.04;
  const endPanel = buildCarEndStrip({
    y0: 0.8,
    y1: SECTION.roof,
    z0: -1.5,
    z1: 1.5,
    // Lies 2 cm in front of the end of the body, and behind the parts that `onFace` adds.
    xAt: () => HALF_BODY_LENGTH_M + 0.02,
    topAt: roofYAt,
  });
  // The panel is built for the +x end. Half a turn about y brings it to the −x end, and it still
  // fits because it reaches equally far to both sides.
  parts.add('end-panel', silver, endPanel.rotateY(end < 0 ? Math.PI : 0));
  onFace('blue-band', blue, { y: 1.39, width: 3.04, height: 0.5 }, 0.04);
  for (const side of BOTH_SIDES) {
    // Each frame spans from 0.49 to 1.47 m off the centre, which leaves room for the emergency
    // door's frame, 0.44 m to each side.
    onFace('windscreen-frame', dark, { y: 2.5, z: side * 0.98, width: 0.98, height: 1.26 }, 0.04);
    onFace('windscreen', glass, { y: 2.5, z: side * 0.98, width: 0.84, height: 1.12 }, 0.06);
    onFace('wiper', dark, { y: 2.22, z: side * 0.85, width: 0.03, height: 0.6 }, 0.08);
    onFace('lamp-housing', dark, { y: 1.39, z: side * 1.01, width: 0.68, height: 0.28 }, 0.06);
    // Both cabs have the same four lamp positions. At the +x end the inner pair gets the head
    // light paint and the outer pair is silver; at the −x end the outer pair gets the tail light
    // paint and the inner pair is silver.
    parts.disc('lamp', end > 0 ? head : silver, 0.1, [end * (HALF_BODY_LENGTH_M + 0.08), 1.39, side * 0.83]);
    parts.disc('lamp', end < 0 ? tail : silver, 0.08, [end * (HALF_BODY_LENGTH_M + 0.08), 1.39, side * 1.19]);
    const z = side * SECTION.width;
    // Frame, door and window grow thicker in this order, so each one shows in front of the one
    // before.
    parts.box('cab-door-frame', dark, [0.8, 2.06, 0.06], [end * 10.2, 2.05, z]);
    parts.box('cab-door', silver, [0.72, 2, 0.09], [end * 10.2, 2.05, z]);
    parts.box('cab-door-window', glass, [0.5, 0.85, 0.12], [end * 10.2, 2.52, z]);
  }
  onFace('emergency-door-frame', dark, { y: 2.1, width: 0.88, height: 2.26 }, 0.06);
  onFace('emergency-door', silver, { y: 2.1, width: 0.8, height: 2.18 }, 0.08);
  onFace('emergency-door-window', dark, { y: 2.9, width: 0.5, height: 0.3 }, 0.1);
  // Repeats the band across the emergency door, whose panel at 0.08 covers the wide band at 0.04.
  onFace('blue-band', blue, { y: 1.39, width: 0.8, height: 0.5 }, 0.1);
  onFace('door-handle', dark, { y: 2, z: 0.3, width: 0.04, height: 0.2 }, 0.11);
  onFace('step', dark, { y: 0.97, width: 0.9, height: 0.06 }, 0.2);
  onFace('bumper', dark, { y: 0.78, width: 2.8, height: 0.2 }, 0.14);
  onFace('coupler', dark, { y: 0.55, width: 0.36, height: 0.22 }, 0.42);
}
