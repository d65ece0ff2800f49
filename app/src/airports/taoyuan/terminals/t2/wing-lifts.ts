/*
 * Draws one wing's façade on the −x side as a stretch of solid panel, a gap filled by the lift
 * shaft, and leaning glass. The entry function turns metres along the façade into world z and
 * hands that conversion to the helpers, so the same numbers serve either wing, mirrored by `side`.
 * The leaning parts take their x from the façade mapping passed in, while the shaft, the lifts and
 * the floor behind the glass stand upright at fixed x values. Smaller x is further outward
 * throughout.
 */
import type { FaceMapping, FaceOutline, Point } from '../../../../scene/blocks/geometry/merged-shapes';
import { BOTH_SIDES } from '../../../../scene/blocks/geometry/scene-objects';
import { type Side, TOWARDS_CAR_PARK_3, wingFacade, wingInnerEndAt, wingOuterEndAt } from './layout';
import type { WingTools } from './wings';

const { footAtCarPark4: FOOT, shaftFoot: SHAFT_FOOT, top: TOP } = wingFacade;
/** The lift shaft in the façade. `from` and `to` are metres along the façade, measured from the wing's centre. */
const LIFT_SHAFT = { from: -22, to: -9, glassX: -56.28, frameX: -56.35, goldFrameX: -56.5, roofX: -55.3, backX: -53.2 };
/**
 * Centres of three equal bays of the shaft: 13 m / 3 = 4.333 m apart around the middle at −15.5.
 * Changing the shaft's ends means recalculating these.
 */
const LIFTS_ALONG = [-19.833, -15.5, -11.167];

/**
 * Builds the side of a wing that faces car park 4: a solid panel, three panoramic lifts in a glass shaft, and leaning
 * glass in a gold frame.
 */
export function buildWingLiftFacade(tools: WingTools, wingZ: number, side: Side, facade: FaceMapping): void {
  const { box, addDoubleGlass, mappedPolygon, strut, mats, wing } = tools;
  // Box sizes along z stay positive for both values of `side`; only centres and end points go
  // through this conversion.
  const zAt = (along: number) => wingZ + side * along;
  const facadeXAt = (y: number) => facade(0, y)[0]; // the same all along the wing
  const pointOnFacade: FaceMapping = (along, y) => [facadeXAt(y), y, zAt(along)];
  const pointInFrontOfFacade: FaceMapping = (along, y) => [facadeXAt(y) - 0.16, y, zAt(along)];

  // Stops at the shaft's near edge, and the glass below starts at its far edge, which leaves −22
  // to −9 free for the shaft.
  const solidPanel: FaceOutline = [
    [wingInnerEndAt(FOOT), FOOT],
    [wingInnerEndAt(TOP), TOP],
    [LIFT_SHAFT.from, TOP],
    [LIFT_SHAFT.from, FOOT],
  ];
  mappedPolygon(solidPanel, pointOnFacade, mats.podium);

  const glass: FaceOutline = [
    [LIFT_SHAFT.to, FOOT],
    [wingOuterEndAt(FOOT), FOOT],
    [wingOuterEndAt(TOP), TOP],
    [LIFT_SHAFT.to, TOP],
  ];
  addDoubleGlass(glass, pointOnFacade, TOWARDS_CAR_PARK_3);
  for (const quarter of [1, 2, 3]) {
    const y = FOOT + ((TOP - FOOT) * quarter) / 4;
    strut(pointOnFacade(LIFT_SHAFT.to, y), pointOnFacade(wingOuterEndAt(y), y), 0.12, mats.frame);
  }
  for (let along = -11; along < wingOuterEndAt(FOOT); along += 2.65) {
    // Share of the diagonal bar that would lie in the lift shaft. The bar begins at the shaft's edge instead.
    const shareWithinShaft = Math.max(0, (LIFT_SHAFT.to - along) / 3);
    // The first bar, from −11, has a share of 2/3, so it starts at −9 and two thirds of the way
    // up. The next, from −8.35, has a share of 0 and starts at the foot.
    const barStart = pointOnFacade(along + 3 * shareWithinShaft, FOOT + (TOP - FOOT) * shareWithinShaft);
    strut(barStart, pointOnFacade(along + 3, TOP), 0.14, mats.frame);
  }

  buildLifts(tools, zAt);
  buildLiftShaft(tools, zAt);

  // The floor runs from −9 to 23, so its middle is 7 and the literal length 32 below must match
  // that range. The glass reaches up to 13.27, exactly the underside of the slab.
  const levelMiddle = (LIFT_SHAFT.to + 23) / 2;
  box(2.9, 0.18, 32, -54.5, 13.36, zAt(levelMiddle), mats.podium);
  box(0.15, 4.42, 32, -53.32, 11.06, zAt(levelMiddle), wing.departureGlass);
  for (let along = LIFT_SHAFT.to; along <= 23; along += 2) box(0.12, 4.42, 0.09, -53.45, 11.06, zAt(along), mats.steel);

  addGoldFrame(tools, pointInFrontOfFacade, zAt);

  const fasciaTop = 25.42;
  const fascia: FaceOutline = [
    [wingInnerEndAt(TOP), TOP],
    [wingOuterEndAt(TOP), TOP],
    [wingOuterEndAt(TOP), fasciaTop],
    [-28, fasciaTop],
  ];
  // Tilts the fascia: its lower edge follows the façade at `TOP`, and every other height lands on
  // x = −55. The exact comparison works because the outline uses `TOP` itself.
  mappedPolygon(fascia, (along, y) => (y === TOP ? pointOnFacade(along, y) : [-55, y, zAt(along)]), mats.steel);
}

/** Adds the gold frame in front of the façade. It runs along the foot, around the lift shaft, and up both ends. */
function addGoldFrame(
  { rail, strut, mats }: WingTools,
  pointInFrontOfFacade: FaceMapping,
  zAt: (along: number) => number,
): void {
  const pointOnLiftShaft = (along: number): Point => [LIFT_SHAFT.goldFrameX, FOOT, zAt(along)];
  const innerFoot = pointInFrontOfFacade(wingInnerEndAt(FOOT), FOOT);
  const footAndOuterEnd = [
    innerFoot,
    pointInFrontOfFacade(LIFT_SHAFT.from, FOOT),
    pointOnLiftShaft(LIFT_SHAFT.from),
    pointOnLiftShaft(LIFT_SHAFT.to),
    pointInFrontOfFacade(LIFT_SHAFT.to, FOOT),
    pointInFrontOfFacade(wingOuterEndAt(FOOT), FOOT),
    pointInFrontOfFacade(wingOuterEndAt(TOP), TOP),
  ];
  rail(footAndOuterEnd, 0.23, mats.gold);
  // The rail above already starts at the inner foot and ends at the outer top, so the inner end
  // needs its own bar from that shared corner.
  strut(innerFoot, pointInFrontOfFacade(wingInnerEndAt(TOP), TOP), 0.23, mats.gold);
}

function buildLifts({ box, mats, wing }: WingTools, zAt: (along: number) => number): void {
  const height = TOP - SHAFT_FOOT;
  const middle = (LIFT_SHAFT.from + LIFT_SHAFT.to) / 2;
  box(0.15, height, LIFT_SHAFT.to - LIFT_SHAFT.from, -53.22, SHAFT_FOOT + height / 2, zAt(middle), mats.dark);
  const addGuideRail = (along: number) =>
    box(0.13, height, 0.11, -54.2, SHAFT_FOOT + height / 2, zAt(along), wing.liftFrame);
  const addCabin = (z: number) => {
    box(1.55, 2.35, 2.65, -54.35, 20.5, z, wing.liftFrame);
    // Sits slightly proud of the cabin's front face at x = −55.125, so the pane is not buried in
    // the body.
    box(0.08, 1.42, 2.27, -55.15, 20.62, z, wing.departureGlass);
    for (const y of [19.35, 21.65]) box(1.7, 0.15, 2.82, -54.35, y, z, mats.frame);
  };
  const addRope = (along: number) => {
    // Rises from the cabin's top band to 22.57. The thinner upper piece starts at 22.6 and ends
    // inside the shaft's roof at 24.9.
    box(0.1, 0.86, 0.1, -54.8, 22.14, zAt(along), mats.frame);
    box(0.06, 2.3, 0.06, -54.8, 23.75, zAt(along), mats.steel);
  };
  for (const along of LIFTS_ALONG) {
    for (const side of BOTH_SIDES) addGuideRail(along + side * 1.1);
    addCabin(zAt(along));
    for (const side of BOTH_SIDES) addRope(along + side * 0.86);
    // Covers heights 22.51 to 22.67 and so hides the small gap between the two rope pieces.
    box(0.3, 0.16, 1.98, -54.8, 22.59, zAt(along), wing.liftFrame); // connects the ropes
  }
}

function buildLiftShaft({ box, quad, mats, wing }: WingTools, zAt: (along: number) => number): void {
  const { from, to, glassX, frameX, roofX, backX } = LIFT_SHAFT;
  const height = TOP - SHAFT_FOOT;
  const y = SHAFT_FOOT + height / 2;
  const middle = (from + to) / 2;
  const corner = (along: number, cornerY: number): Point => [glassX, cornerY, zAt(along)];
  quad(corner(from, SHAFT_FOOT), corner(to, SHAFT_FOOT), corner(to, TOP), corner(from, TOP), wing.shaftGlass);
  for (const along of [from, to]) box(backX - glassX, height, 0.1, (glassX + backX) / 2, y, zAt(along), wing.liftFrame);
  // Seven posts divide the shaft into six parts, so every second post stands in front of a lift's
  // centre.
  for (let k = 0; k <= 6; k++) box(0.13, height, 0.1, frameX, y, zAt(from + ((to - from) * k) / 6), wing.liftFrame);
  for (const barY of [11.3, 15.4, 17.8, 19.55, 21.35, 23.1, 24.65]) {
    box(0.13, 0.1, to - from, frameX, barY, zAt(middle), wing.liftFrame);
  }
  // Overhangs the 13 m shaft by 0.25 m at each end; the cap above it overhangs by 0.4 m.
  box(2.65, 0.57, 13.5, roofX, 24.98, zAt(middle), mats.dark);
  box(2.85, 0.12, 13.8, roofX, 25.3, zAt(middle), wing.liftFrame);
}
