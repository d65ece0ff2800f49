// The train of the red and orange lines. Its length and width are published. Everything else is estimated.
import type { Group, Object3D } from 'three';
import { DATA_PAGES } from '../../core/sources';
import { namedGroup } from '../kit/network/track-parts';
import {
  BOTH_SIDES,
  type CarParts,
  createCarMaterial,
  createCarParts,
  createLampMaterial,
} from '../kit/trains/car-parts';
import { BOGIE_INSET_M } from '../kit/trains/car-poses';
import { buildCarEndPolygon, buildCarEndStrip, buildCarShell, roofProfileHeight } from '../kit/trains/car-shell';
import { type CityTrainKind, type CityTrainModel, createCityTrain } from '../kit/trains/city-train';

/**
 * With a gap of 0, the car lengths must add up to `length`: 21.945 + 21.56 + 21.945 = 65.45. The
 * freeze covers the outer object but not the `cars` array inside it.
 */
export const kaohsiungMetroTrainSpec = Object.freeze({
  cars: [21.945, 21.56, 21.945],
  length: 65.45,
  gap: 0,
  width: 3.15,
  height: 3.75,
  dimensionStatus: 'operator-handout-index-reference-original-not-verified',
  heightStatus: 'visual-estimate',
  carCountSource: DATA_PAGES.kaohsiungMetro,
  dimensionSource: DATA_PAGES.kaohsiungMetro,
});

/**
 * `width` is half of the train's 3.15 m, because the sides are placed at plus and minus this
 * value.
 */
const SECTION = { width: 1.575, shoulder: 3.19, roof: 3.74 };
const STEEL = 0xcbd1ce;
const GREEN = 0x37b5a1;
const DARK_GLASS = 0x183a40;

const createPaints = () => ({
  steel: createCarMaterial('steel', STEEL, { metalness: 0.55, roughness: 0.45 }),
  green: createCarMaterial('green', GREEN, { roughness: 0.5 }),
  roof: createCarMaterial('roof', 0xe0e4df, { roughness: 0.75 }),
  dark: createCarMaterial('dark', 0x293638, { roughness: 0.65 }),
  glass: createCarMaterial('glass', DARK_GLASS, { emissive: 0xffdd9c, emissiveIntensity: 0, roughness: 0.25 }),
  windscreen: createCarMaterial('windscreen', 0x57747d, { roughness: 0.23, metalness: 0.15 }),
  head: createLampMaterial('head-light', 0xfff1c4),
  tail: createLampMaterial('tail-light', 0xff4e42),
  lamp: createLampMaterial('cabin-lamp', 0xffe7b6),
});
type Paints = ReturnType<typeof createPaints>;
/**
 * The role decides on cab and lamps: `first` gets head lights, `last` gets tail lights, and
 * `trailer` has no cab.
 */
type CarRole = 'first' | 'trailer' | 'last';

/**
 * The entry in `nightLamps` is the same name that the lamp material and its part carry, so these
 * names should be changed together.
 */
const METRO_TRAIN: CityTrainKind = {
  key: 'metro:kaohsiung',
  spec: kaohsiungMetroTrainSpec,
  look: { width: 3.15, height: 3.75, body: STEEL, stripe: GREEN },
  windows: { dark: DARK_GLASS, lit: 0xffe3af, glow: 1 },
  nightLamps: ['cabin-lamp'],
  buildTemplate() {
    const { cars, length } = kaohsiungMetroTrainSpec;
    const paints = createPaints();
    const root = namedGroup('高捷三節列車 · 模型展示', { modelOnly: true, trainId: null, serviceDate: null, length });
    // The order of the roles must match that of `cars`, since the index picks the length: the
    // trailer gets the middle one, 21.56 m.
    return root.add(...(['first', 'trailer', 'last'] as const).map((role, i) => buildCar(cars[i], role, paints)));
  },
};

export const buildKaohsiungMetroTrainModel = (): CityTrainModel => createCityTrain(METRO_TRAIN);

/**
 * Builds one car around its own middle, with x along the train. A cab goes to the positive end for
 * both `first` and `last`, so the two differ in their lamps and not in their direction.
 */
function buildCar(length: number, role: CarRole, paints: Paints): Object3D {
  const { steel, roof, dark } = paints;
  const hasCab = role !== 'trailer';
  const car = namedGroup(hasCab ? 'DM 駕駛動力車示意' : 'T 拖車示意', {
    length,
    bodyWidth: 3.15,
    sideDoors: 8,
    detailAccuracy: 'visual-estimate',
  });
  const parts = createCarParts(car);
  // The body ends 0.1 m short of the car's length at each end, which leaves 0.2 m between two
  // coupled bodies.
  const body = length - 0.2;
  const shell = buildCarShell(
    BOTH_SIDES.map((end) => ({ x: (end * body) / 2, ...SECTION })),
    { bottom: 1.1 },
  );
  parts.add('body', steel, shell.body);
  parts.add('roof', roof, shell.roof);
  parts.box('underframe', dark, [body - 1, 0.4, 2.3], [0, 0.88, 0]);
  for (const end of BOTH_SIDES) {
    parts.box('air-conditioner', roof, [3.1, 0.1, 1.9], [end * 4.2, 3.8, 0]);
    for (const z of [-0.75, 0.75]) parts.box('air-conditioner', roof, [2.8, 0.12, 0.1], [end * 4.2, 3.72, z]);
    parts.box('coupler', dark, [0.1, 0.18, 0.32], [end * (body / 2 + 0.05), 0.9, 0]);
    // The trailer's gangway is 0.2 m long and fills the whole space to the next body. The cab cars
    // add none, as it would lie in the same place.
    if (!hasCab) parts.box('gangway', dark, [0.2, 2, 1.4], [end * (body / 2 + 0.1), 2.15, 0]);
  }
  for (const side of BOTH_SIDES) addSide(parts, body, side, hasCab, paints);
  if (hasCab) addCab(parts, body / 2, role, paints);
  parts.finish();
  // The bogies are groups of their own and are placed by the full car length, not by the shorter
  // body.
  return car.add(...BOTH_SIDES.map((end) => buildBogie(end * (length / 2 - BOGIE_INSET_M), paints)));
}

/**
 * Adds everything on one side of the car. A panel is a box centred on the side's surface and twice
 * as thick as `outM`, so half of it is hidden in the body. Where panels overlap, the one with the
 * larger `outM` is seen.
 */
function addSide(
  parts: CarParts,
  body: number,
  side: number,
  hasCab: boolean,
  { steel, green, dark, glass, lamp }: Paints,
): void {
  /** Adds a panel that stands out of the side by `outM`. */
  const panel = (
    part: string,
    paint: Paints[keyof Paints],
    { x, y, width, height }: { x: number; y: number; width: number; height: number },
    outM: number,
  ) => parts.box(part, paint, [width, height, 2 * outM], [x, y, side * SECTION.width]);
  // The band of a cab car is shorter and moved back by 0.45 m. It ends 0.1 m before the rear of
  // the body and 1 m before the front. Without a cab, 0.1 m stays free at both ends.
  const bandLength = body - (hasCab ? 1.1 : 0.2);
  panel('green-band', green, { x: hasCab ? -0.45 : 0, y: 1.48, width: bandLength, height: 0.28 }, 0.02);
  // Four doors on each side make the 8 of `sideDoors`. The depths grow from the dark surround at
  // 0.03 m over the leaves at 0.045 m to the middle seam and the glass at 0.06 m, so each layer
  // covers the one beneath.
  for (const x of [-7.5, -2.5, 2.5, 7.5]) {
    panel('door-seam', dark, { x, y: 2.13, width: 1.53, height: 2.04 }, 0.03);
    panel('doors', steel, { x, y: 2.12, width: 1.45, height: 2 }, 0.045);
    panel('door-seam', dark, { x, y: 2.12, width: 0.03, height: 2 }, 0.06);
    for (const leaf of BOTH_SIDES)
      panel('door-windows', glass, { x: x + leaf * 0.36, y: 2.5, width: 0.5, height: 0.86 }, 0.06);
  }
  // Centred between neighbouring doors: the window at -5 reaches from -6.125 to -3.875 m, clear of
  // the door surrounds that end at -6.735 and begin at -3.265 m.
  for (const x of [-5, 0, 5]) panel('passenger-windows', glass, { x, y: 2.55, width: 2.25, height: 1.02 }, 0.03);
  if (hasCab) panel('cab-side-window', glass, { x: body / 2 - 1.2, y: 2.58, width: 0.85, height: 0.92 }, 0.03);
  panel('cabin-lamp', lamp, { x: 0, y: 3.13, width: body - 2, height: 0.06 }, 0.07);
}

/** Returns the points of a curve across the front that rises from `lowestY` in the middle to both sides. */
const smilingCurve = (lowestY: number): [z: number, y: number][] =>
  Array.from({ length: 21 }, (_, i) => {
    // Runs from -1 to 1 in 21 points. A curve with a lowest height of 1.77 is at 1.77 in the
    // middle and at 1.96 on both sides, 1.55 m out.
    const towardsSide = i / 10 - 1;
    return [1.55 * towardsSide, lowestY + 0.19 * towardsSide ** 2];
  });

function addCab(
  parts: CarParts,
  end: number,
  role: CarRole,
  { steel, green, dark, windscreen, head, tail }: Paints,
): void {
  // Stays 0.02 m below the roof's outline, which limits the top of the strips towards the rounded
  // corners.
  const roofYAt = (z: number) => roofProfileHeight(z, SECTION.width, SECTION.shoulder, SECTION.roof) - 0.02;
  /** Builds a strip across the whole front, `outM` metres in front of the body. */
  const strip = ({ fromY, toY, halfWidth, outM }: Record<'fromY' | 'toY' | 'halfWidth' | 'outM', number>) =>
    buildCarEndStrip({ y0: fromY, y1: toY, z0: -halfWidth, z1: halfWidth, xAt: () => end + outM, topAt: roofYAt });
  // The layers of the front overlap, so each stands further out than the last: brow 0.06, mask
  // 0.07, belt 0.075, white band 0.085 and windscreen 0.095 m. The mask, for example, covers the
  // brow between heights 3.17 and 3.34.
  parts.add('cab-brow', green, strip({ fromY: 3.17, toY: 3.72, halfWidth: 1.56, outM: 0.06 }));
  parts.add('cab-mask', dark, strip({ fromY: 1.86, toY: 3.34, halfWidth: 1.49, outM: 0.07 }));
  parts.add('cab-belt', green, strip({ fromY: 1.4, toY: 1.83, halfWidth: 1.55, outM: 0.075 }));
  // The upper curve is reversed so that the two join to a closed outline, 0.08 m high throughout.
  const whiteBand = [...smilingCurve(1.77), ...smilingCurve(1.85).reverse()];
  parts.add(
    'cab-white-band',
    steel,
    buildCarEndPolygon(whiteBand, () => end + 0.085),
  );
  for (const side of BOTH_SIDES) {
    const corners = [
      [side * 0.62, 1.96],
      [side * 0.62, 3.27],
      [side * 1.39, 3.12],
      [side * 1.39, 2.08],
    ] as const;
    parts.add(
      'windscreen',
      windscreen,
      buildCarEndPolygon(corners, () => end + 0.095),
    );
    parts.box('wiper', dark, [0.03, 0.6, 0.03], [end + 0.11, 2.36, side * 0.91]);
    // Each side has an inner and an outer lamp. The first car lights the inner ones, the last car
    // the outer ones, and the rest stay dark.
    parts.disc('lamp-housing', role === 'first' ? head : dark, 0.105, [end + 0.1, 1.56, side * 0.96]);
    parts.disc('lamp-housing', role === 'last' ? tail : dark, 0.105, [end + 0.1, 1.56, side * 1.24]);
    parts.box('escape-door-frame', dark, [0.03, 2.3, 0.04], [end + 0.1, 2.31, side * 0.55]);
  }
  // The two crossbars close the frame: they lie at the ends of the uprights, which reach from 1.16
  // to 3.46 m, and their 1.14 m equals the distance between the uprights' outer edges.
  for (const y of [1.18, 3.44]) parts.box('escape-door-frame', dark, [0.03, 0.04, 1.14], [end + 0.1, y, 0]);
  parts.box('destination-display', dark, [0.03, 0.17, 0.6], [end + 0.11, 2.96, -1]);
  parts.box('door-handle', steel, [0.04, 0.2, 0.04], [end + 0.11, 2.15, 0.4]);
}

/**
 * The group is moved to `x`, so its parts are placed around the bogie's own middle. The axles are
 * 2.3 m apart, and the wheel centres 1.435 m across.
 */
function buildBogie(x: number, { dark }: Paints): Group {
  const bogie = namedGroup('轉向架示意', { bogie: x });
  bogie.position.x = x;
  const parts = createCarParts(bogie);
  parts.box('frame', dark, [2.6, 0.3, 1.6], [0, 0.64, 0]);
  for (const axle of [-1.15, 1.15])
    for (const side of BOTH_SIDES) parts.wheel('wheel', dark, 0.425, 0.14, [axle, 0.525, side * 0.7175]);
  parts.finish();
  return bogie;
}
