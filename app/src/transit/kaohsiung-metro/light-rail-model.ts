// The tram of the circular line. Its length, width and number of modules are published. Everything else is estimated.
import type { Object3D } from 'three';
import { TRANSPORT_PAGES } from '../../core/sources';
import { namedGroup } from '../kit/network/track-parts';
import {
  BOTH_SIDES,
  type CarParts,
  createCarMaterial,
  createCarParts,
  createLampMaterial,
} from '../kit/trains/car-parts';
import { buildCarEndPolygon, buildCarShell } from '../kit/trains/car-shell';
import { type CityTrainKind, type CityTrainModel, createCityTrain } from '../kit/trains/city-train';

/**
 * Points across and up the front of the tram, in metres. A negative z is the left half.
 */
type Outline = [z: number, y: number][];

const TRAM = { length: 34.16, width: 2.65, modules: 5 };
/**
 * 34.16 m divided by 5 gives 6.832 m for each module.
 */
const MODULE_M = TRAM.length / TRAM.modules;
/**
 * Leaves 0.18 m free between the bodies of two neighbours: (6.832 - 0.18) / 2 = 3.326 m from the
 * middle to the end.
 */
const HALF_BODY_LENGTH_M = (MODULE_M - 0.18) / 2;
/**
 * `width` is half the body's width here, 1.325 m, unlike in `TRAM`. The same holds for `NOSE`.
 */
const SECTION = { width: TRAM.width / 2, roof: 3.26, shoulder: 2.84 };
const NOSE = { width: 1.16, roof: 3.17, shoulder: 2.84 };
const LAMP_Z = 1;
const WHITE = 0xe0e7df;
const GREEN = 0x236b57;
const GLASS = 0x203d40;

// Outlines of parts on the nose. Only their left halves, because they are symmetrical.
const FRAME: Outline = [
  [-0.88, 1.38],
  [-1.06, 1.5],
  [-1.1, 2.63],
  [-0.98, 3.02],
  [-0.72, 3.1],
];
/**
 * Lies inside the outline of `FRAME` on all sides, so a dark rim remains visible around the glass.
 */
const WINDSCREEN: Outline = [
  [-0.84, 1.46],
  [-0.99, 1.55],
  [-1.03, 2.61],
  [-0.92, 2.96],
  [-0.7, 3.03],
];
const MASK: Outline = [
  [-0.89, 1.02],
  [-0.96, 1.31],
  [-1.13, 1.4],
  [-1.07, 0.84],
  [-0.75, 0.73],
];

/**
 * Called once per template, so all five modules share the same materials.
 */
const createPaints = () => ({
  steel: createCarMaterial('steel', WHITE, { roughness: 0.65 }),
  green: createCarMaterial('green', GREEN, { roughness: 0.55 }),
  glass: createCarMaterial('glass', GLASS, { emissive: 0xffe0b0, emissiveIntensity: 0 }),
  windscreen: createCarMaterial('windscreen', 0x22383c, { roughness: 0.22 }),
  dark: createCarMaterial('dark', 0x354147),
  head: createLampMaterial('head-light', 0xffeed2),
  tail: createLampMaterial('tail-light', 0xff5252),
});
type Paints = ReturnType<typeof createPaints>;

/**
 * The gap is 0 because the module lengths already contain the space for the bellows and add up to
 * the full 34.16 m.
 */
const LIGHT_RAIL: CityTrainKind = {
  key: 'metro:kaohsiung-light-rail',
  spec: { length: TRAM.length, cars: new Array(TRAM.modules).fill(MODULE_M), gap: 0 },
  look: { width: TRAM.width, height: SECTION.roof, body: WHITE, stripe: GREEN },
  windows: { dark: GLASS, lit: GLASS, glow: 0.8 },
  buildTemplate() {
    const paints = createPaints();
    return namedGroup('高雄五節輕軌 · 時刻表推估', {
      modelOnly: true,
      trainId: null,
      length: TRAM.length,
      width: TRAM.width,
      accuracy: 'Official total length/width/5modules; equal module lengths and CAF-style exterior estimated',
      source: TRANSPORT_PAGES.kaohsiungLightRail,
    }).add(...Array.from({ length: TRAM.modules }, (_, index) => buildModule(index, paints)));
  },
};

export const buildKaohsiungLightRailModel = (): CityTrainModel => createCityTrain(LIGHT_RAIL);

/**
 * Builds a module around its own middle, with x along the tram. The modules with index 0 and 4
 * have a cab, and both have it at the positive end. The bellows then goes to the other end alone,
 * whereas a middle module has one at both ends.
 */
function buildModule(index: number, paints: Paints): Object3D {
  const { steel, green, glass, dark } = paints;
  const hasCab = index === 0 || index === TRAM.modules - 1;
  const module = namedGroup(`Light-rail module ${index + 1}`, { length: MODULE_M });
  const parts = createCarParts(module);
  // A cab module keeps the full section up to 0.65 m before its end and narrows to the nose from
  // there.
  const front = hasCab
    ? [
        { x: HALF_BODY_LENGTH_M - 0.65, ...SECTION },
        { x: HALF_BODY_LENGTH_M, ...NOSE },
      ]
    : [{ x: HALF_BODY_LENGTH_M, ...SECTION }];
  const shell = buildCarShell([{ x: -HALF_BODY_LENGTH_M, ...SECTION }, ...front], { bottom: 0.55 });
  parts.add('body', steel, shell.body);
  parts.add('roof', steel, shell.roof);
  parts.box('roof-unit', dark, [MODULE_M - 0.9, 0.15, 1.9], [0, 3.3, 0]);
  const nose = hasCab ? 0.65 : 0; // keeps the straight band off the narrower nose
  // Shortened by the nose and moved back by half of it, the band of a cab module runs from -3.341
  // to 2.691 m, so it stops about where the narrowing starts at 2.676 m. Its width of 2.67 m
  // stands out 0.01 m on each side of the body.
  parts.box('green-band', green, [MODULE_M - 0.15 - nose, 0.32, 2.67], [-nose / 2, 1.04, 0]);
  parts.box('underframe', dark, [MODULE_M - 0.8, 0.35, 1.9], [0, 0.4, 0]);
  for (const end of hasCab ? [-1] : BOTH_SIDES)
    parts.box('bellows', dark, [0.3, 2.4, 2.3], [end * HALF_BODY_LENGTH_M, 1.8, 0]);
  for (const side of BOTH_SIDES) {
    const z = side * SECTION.width;
    parts.box('window-band', glass, [MODULE_M - (hasCab ? 1.5 : 1), 0.95, 0.04], [0, 2.12, z]);
    // Doors are on the modules with index 0, 2 and 4. The others have just the window band.
    if (index % 2 === 1) continue;
    parts.box('door', green, [1.3, 2, 0.08], [-0.9, 1.55, z]);
    // The glass is thicker than the door, 0.12 against 0.08 m, so it shows on the door's surface.
    // The two panes are centred at -1.21 and -0.59 m.
    for (const leaf of BOTH_SIDES) parts.box('door-window', glass, [0.5, 0.91, 0.12], [-0.9 + leaf * 0.31, 2, z]);
  }
  if (hasCab) addCab(parts, index === 0, paints);
  parts.finish();
  return module;
}

function addCab(parts: CarParts, isLeadingCab: boolean, { green, windscreen, dark, head, tail }: Paints): void {
  // Completes a left half with its mirror image. The mirrored points are reversed so that the
  // outline goes up one side and down the other without crossing itself: `FRAME` starts at z =
  // -0.88 and ends at 0.88, both at height 1.38.
  const buildMirroredPanel = (left: Outline, protrusion: number) =>
    buildCarEndPolygon(
      [...left, ...left.map(([z, y]): [number, number] => [-z, y]).reverse()],
      () => HALF_BODY_LENGTH_M + protrusion,
    );
  // Each panel stands out a little further than the one before, from 0.07 to 0.09 m, so that
  // overlapping faces don't lie in the same plane.
  parts.add('cab-frame', dark, buildMirroredPanel(FRAME, 0.07));
  parts.add('windscreen', windscreen, buildMirroredPanel(WINDSCREEN, 0.085));
  parts.add('cab-mask', green, buildMirroredPanel(MASK, 0.09));
  parts.box('cab-pillar', dark, [0.025, 0.57, 0.035], [HALF_BODY_LENGTH_M + 0.1, 1.85, -0.43]);
  for (const z of [-LAMP_Z, LAMP_Z]) {
    // Both lamps exist on both cabs, but one of each pair is dark: the leading cab lights the
    // upper one as a head light, the other cab the lower one as a tail light.
    parts.disc('lamp', isLeadingCab ? head : dark, 0.064, [HALF_BODY_LENGTH_M + 0.12, 1.28, z]);
    parts.disc('lamp', isLeadingCab ? dark : tail, 0.064, [HALF_BODY_LENGTH_M + 0.12, 1.1, z]);
  }
}
