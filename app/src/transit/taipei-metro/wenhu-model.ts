// The rubber-tyred train of the Wenhu line. The length, width and height of its cars are published. Everything else is
// estimated.
import {
  BufferGeometry,
  Float32BufferAttribute,
  type Material,
  type Object3D,
  RingGeometry,
  ShapeGeometry,
  ShapeUtils,
  type Vector2,
} from 'three';
import { toCreasedNormals } from 'three/addons/utils/BufferGeometryUtils.js';
import { rangeInclusive } from '../../core/plan';
import { namedGroup } from '../kit/network/track-parts';
import {
  BOTH_SIDES,
  type CarParts,
  createCarMaterial,
  createCarParts,
  createLampMaterial,
  roundedRectShape,
} from '../kit/trains/car-parts';
import { type CityTrainKind, type CityTrainModel, createCityTrain } from '../kit/trains/city-train';

const CAR = { length: 13.78, gap: 0.12, width: 2.54, height: 3.53 };
/** For each car: +1 if it has a cab at its +x end, −1 if at its −x end, 0 without a cab. */
const CAB_SIDES = [1, 0, 0, -1];
/**
 * One gap is counted per car: 4 × (13.78 + 0.12) = 55.6 m. The demonstration loop adds half of
 * this to a station's distance, so that the middle of the train stops there.
 */
export const WENHU_TRAIN_M = CAB_SIDES.length * (CAR.length + CAR.gap);
/**
 * The body reaches from 2.06 − 1.415 = 0.645 m to 3.475 m above the running surface.
 */
const BODY = { height: 2.83, middle: 2.06, corner: 0.24 };
/** A cross-section of the body: its position along the car, and its shares of the full width and height. */
type CrossSection = { x: number; widthShare: number; heightShare: number };
const PLAIN_CAR: readonly CrossSection[] = [
  { x: -6.65, widthShare: 1, heightShare: 1 },
  { x: 6.65, widthShare: 1, heightShare: 1 },
];
/**
 * Sections must be listed by rising x, because the winding of the triangles depends on it. The
 * taper starts at 6.2, where the 12.4 m long side bands end.
 */
const CAB_CAR: readonly CrossSection[] = [
  { x: -6.65, widthShare: 1, heightShare: 1 },
  { x: 6.2, widthShare: 1, heightShare: 1 },
  { x: 6.6, widthShare: 0.95, heightShare: 0.98 },
  { x: 6.85, widthShare: 0.88, heightShare: 0.92 },
];
/**
 * This is 0.02 m in front of the last cross-section at 6.85, so that parts on the cab's face do
 * not coincide with the body.
 */
const CAB_X = 6.87;
const DOORS = [-3.2, 3.2];
/**
 * The window frames are 1.52 m wide and clear the 1.58 m door frames: around the door at 3.2,
 * which takes up 2.41 to 3.99, they end at 2.03 and start again at 4.51.
 */
const WINDOWS = [-5.27, -1.27, 1.27, 5.27];
const WHITE = 0xeceeea;
const BLUE = 0x1f6fb8;
const DARK_GLASS = 0x172d38;

const createPaints = () => ({
  body: createCarMaterial('body', WHITE, { roughness: 0.45, metalness: 0.1 }),
  metal: createCarMaterial('metal', 0xa9b2b6, { roughness: 0.5, metalness: 0.4 }),
  blue: createCarMaterial('blue', BLUE, { roughness: 0.4 }),
  green: createCarMaterial('green', 0x3fa55a, { roughness: 0.4 }),
  dark: createCarMaterial('dark', 0x1d2327, { roughness: 0.8 }),
  glass: createCarMaterial('glass', DARK_GLASS, { roughness: 0.2, emissive: 0xffe6b2, emissiveIntensity: 0 }),
  head: createLampMaterial('head-light', 0xfff6dc),
  tail: createLampMaterial('tail-light', 0xff3b36),
});
type Paints = ReturnType<typeof createPaints>;
type Panel = { x: number; y: number; width: number; height: number; radius?: number };

/**
 * The names in `nightLamps` must match those given to the lamp materials in `createPaints`.
 * `isLastCarBuiltReversed` goes with the −1 that ends `CAB_SIDES`.
 */
const WENHU_TRAIN: CityTrainKind = {
  key: 'metro:wenhu',
  spec: { cars: CAB_SIDES.map(() => CAR.length), gap: CAR.gap, length: WENHU_TRAIN_M, isLastCarBuiltReversed: true },
  look: { width: CAR.width, height: CAR.height, body: WHITE, stripe: BLUE },
  windows: { dark: DARK_GLASS, lit: 0xffe6b2, glow: 0.8 },
  nightLamps: ['head-light', 'tail-light'],
  buildTemplate() {
    // All four cars share one set of materials.
    const paints = createPaints();
    return namedGroup('文湖線列車').add(...CAB_SIDES.map((cab, i) => buildCar(i + 1, cab, paints)));
  },
};

export const buildWenhuTrain = (): CityTrainModel => createCityTrain(WENHU_TRAIN);

/** Builds a car's body by sweeping a rounded cross-section along it. It narrows towards a cab. */
function buildWenhuCarBody(cabSide: number): BufferGeometry {
  // The last point is dropped because `ringTriangles` joins each ring's end to its start. A
  // repeated first point would add a strip without width.
  const outline = roundedRectShape(CAR.width, BODY.height, BODY.corner).getPoints(5).slice(0, -1);
  const crossSections = crossSectionsOf(cabSide);
  // The outline's x becomes the car's z, and its y is scaled around the middle of the body. At the
  // front section, a half width of 1.27 shrinks to 1.27 × 0.88 ≈ 1.12 m.
  const positions = crossSections.flatMap(({ x, widthShare, heightShare }) =>
    outline.flatMap((point) => [x, BODY.middle + point.y * heightShare, point.x * widthShare]),
  );
  const ringCount = crossSections.length;
  const index = [...ringTriangles(outline.length, ringCount), ...endTriangles(outline, ringCount)];
  const body = new BufferGeometry().setAttribute('position', new Float32BufferAttribute(positions, 3)).setIndex(index);
  // Edges that turn by less than 0.8 radians, about 46°, are shaded smoothly. The sharper edges
  // around the end caps stay crisp.
  return toCreasedNormals(body, 0.8);
}

/** Returns the cross-sections of a car with a cab at its +x end (1), at its −x end (−1) or without one (0). */
function crossSectionsOf(cabSide: number): readonly CrossSection[] {
  if (cabSide === 0) return PLAIN_CAR;
  if (cabSide > 0) return CAB_CAR;
  // Mirroring turns the order of x around, so the list is reversed to rise again: −6.85, −6.6,
  // −6.2, 6.65. Without this, the body's faces would point inwards. `map` has made a new array, so
  // `CAB_CAR` is not changed.
  return CAB_CAR.map((section) => ({ ...section, x: -section.x })).reverse();
}

/** Returns the vertex indices of the triangles that cap both ends of a tube made of `ringCount` rings of points. */
function endTriangles(outline: Vector2[], ringCount: number): number[] {
  const lastRingStart = outline.length * (ringCount - 1);
  // Both caps use the same triangles, offset to the last ring for the second one. There b and c
  // are swapped, so that this cap faces the opposite way.
  return ShapeUtils.triangulateShape(outline, []).flatMap(([a, b, c]) => [
    ...[a, b, c],
    ...[lastRingStart + a, lastRingStart + c, lastRingStart + b],
  ]);
}

/** Returns the triangles between rings of points that follow each other in a list. Every ring has `ringSize` points. */
function ringTriangles(ringSize: number, ringCount: number): number[] {
  const index: number[] = [];
  // The last ring is left out, as each point is joined to the ring after its own.
  for (let here = 0; here < ringSize * (ringCount - 1); here++) {
    const isLastOfRing = here % ringSize === ringSize - 1;
    // The last point of a ring wraps to the first. With rings of 4, point 3 has 0 as its neighbour
    // and yields the triangles 3, 4, 0 and 3, 7, 4.
    const next = isLastOfRing ? here + 1 - ringSize : here + 1;
    index.push(here, next + ringSize, next, here, here + ringSize, next + ringSize);
  }
  return index;
}

/**
 * Makes a new geometry on every call, which callers rely on: they rotate and move it in place.
 */
const roundedPanel = (width: number, height: number, radius: number) =>
  new ShapeGeometry(roundedRectShape(width, height, radius), 3);

function buildCar(number: number, cabSide: number, paints: Paints): Object3D {
  const { body, metal, dark } = paints;
  const car = namedGroup(`Wenhu car ${number}`, {
    doors: 2 * DOORS.length,
    windows: 2 * WINDOWS.length,
    cab: cabSide !== 0,
  });
  const parts = createCarParts(car);
  parts.add('body', body, buildWenhuCarBody(cabSide));
  parts.box('roof-skin', metal, [11.3, 0.17, 2.12], [0, 3.53, 0]);
  parts.box('roof-equipment', metal, [3.3, 0.16, 1.55], [-1.5, 3.69, 0]);
  parts.box('underframe', dark, [10.8, 0.4, 1.92], [0, 0.6, 0]);
  for (const side of BOTH_SIDES) addSide(parts, side, paints);
  // Each end gets either a cab or a gangway. A car with `cabSide` 0 matches neither end and gets
  // two gangways.
  for (const end of BOTH_SIDES) {
    if (end === cabSide) {
      addCab(parts, end, paints);
      continue;
    }
    // The gangway starts at 6.73 − 0.105 = 6.625, slightly inside the body that ends at 6.65, so
    // no slit shows between them.
    parts.box('gangway', dark, [0.21, 2.3, 1.72], [end * 6.73, 1.95, 0]);
    // The bellows stand at 6.66, 6.725, 6.79 and 6.855. They are a little taller and wider than
    // the gangway, so they show as ribs.
    for (const x of rangeInclusive(6.66, 6.86, 0.065))
      parts.box('bellows', dark, [0.025, 2.34, 1.79], [end * x, 1.95, 0]);
  }
  parts.finish();
  return car;
}

function addSide(parts: CarParts, side: number, { body, metal, blue, green, dark, glass }: Paints): void {
  /** Panels with a higher `layer` cover those with a lower one. */
  function panel(part: string, paint: Material, { x, y, width, height, radius = 0.005 }: Panel, layer: number): void {
    // A flat shape faces +z, so panels on the other side are turned by half a turn to face
    // outwards.
    const shape = roundedPanel(width, height, radius).rotateY(side < 0 ? Math.PI : 0);
    // Each layer lies 0.015 m further out, which keeps overlapping panels from flickering. Layer 4
    // is at 1.27 + 0.06 = 1.33 m from the middle.
    parts.add(part, paint, shape.translate(x, y, side * (CAR.width / 2 + 0.015 * layer)));
  }
  function bands(width: number, x: number, layer: number): void {
    panel('blue-band', blue, { x, y: 1.03, width, height: 0.53 }, layer);
    panel('green-line', green, { x, y: 1.57, width, height: 0.055 }, layer);
  }
  bands(12.4, 0, 1);
  panel('metal-line', metal, { x: 0, y: 0.75, width: 12.4, height: 0.045 }, 2);
  for (const x of DOORS) {
    panel('door-frame', dark, { x, y: 1.9, width: 1.58, height: 2.26, radius: 0.06 }, 2);
    // Leaves of 0.74 m, centred 0.38 m to each side, leave 0.02 m between them, where the dark
    // frame shows as a seam.
    for (const leafX of [x - 0.38, x + 0.38]) {
      panel('door-leaf', body, { x: leafX, y: 1.9, width: 0.74, height: 2.2, radius: 0.03 }, 3);
      // The leaves cover the bands along the car, so the bands are repeated on top of them.
      bands(0.74, leafX, 4);
      panel('door-window', glass, { x: leafX, y: 2.33, width: 0.54, height: 1.12, radius: 0.07 }, 4);
    }
  }
  for (const x of WINDOWS) {
    panel('window-frame', dark, { x, y: 2.45, width: 1.52, height: 1.16, radius: 0.09 }, 1);
    panel('window', glass, { x, y: 2.45, width: 1.39, height: 1.04, radius: 0.07 }, 2);
  }
  for (const bogie of [-4.35, 4.35]) {
    parts.box('bogie-frame', metal, [1.72, 0.29, 0.12], [bogie, 0.42, side * 1.15]);
    for (const axle of [-0.5, 0.5]) parts.wheel('tyre', dark, 0.35, 0.28, [bogie + axle, 0.4, side * 0.94]);
  }
}

function addCab(parts: CarParts, end: number, { metal, blue, green, dark, glass, head, tail }: Paints): void {
  // Turns a flat shape by a quarter turn to face out of the given end, then moves it onto the
  // cab's face.
  const onFace = (shape: BufferGeometry, y: number) => shape.rotateY((end * Math.PI) / 2).translate(end * CAB_X, y, 0);
  parts.add('cab-glass', glass, onFace(roundedPanel(1.96, 1.3, 0.19), 2.6));
  parts.add('blue-band', blue, onFace(roundedPanel(2.2, 0.53, 0.1), 1.08));
  parts.add('green-line', green, onFace(roundedPanel(2.2, 0.055, 0.01), 1.57));
  parts.add('emblem', blue, onFace(new RingGeometry(0.07, 0.12, 16), 1.78));
  for (const z of [-0.78, -0.43, 0.43, 0.78]) {
    parts.disc('lamp-housing', dark, 0.11, [end * CAB_X, 1.78, z]);
    // The lamp colour depends on the end alone: the cab at +x has headlights, the one at −x tail
    // lights. The lamp sits 0.02 m in front of its housing, which would otherwise hide it.
    parts.disc('lamp', end > 0 ? head : tail, 0.075, [end * (CAB_X + 0.02), 1.78, z]);
  }
  parts.box('wiper', dark, [0.03, 0.7, 0.03], [end * (CAB_X + 0.02), 2.3, 0.25]);
  parts.box('apron', metal, [0.3, 0.36, 2], [end * 6.68, 0.6, 0]);
  parts.box('coupler', dark, [0.4, 0.2, 0.34], [end * 6.9, 0.58, 0]);
}
