import { Group, Mesh } from 'three';
import { segmentsOf } from '../../../../core/plan';
import type { Point } from '../../../../scene/blocks/geometry/merged-shapes';
import { addGroup, BOTH_SIDES } from '../../../../scene/blocks/geometry/scene-objects';
import type { SlicedBuild } from '../../../../scene/blocks/geometry/sliced-build';
import type { DistanceFlags } from '../../../../scene/contracts/drawing';
import { buildCoachStation, buildFacadeTowardsCarPark3 } from './coach-station';
import { buildT2Frontage } from './frontage';
import {
  facadeHeightOnSide,
  leanAt,
  type Side,
  SLOPE_TOP_Y,
  slopingFacadeX,
  TOWARDS_CAR_PARK_3,
  TOWARDS_CAR_PARK_4,
  t2Layout,
  wingFacade,
  wingOuterEndAt,
} from './layout';
import { createT2Materials } from './materials';
import { buildCarPark4Annex, buildCarPark4Link, p4Link } from './p4-annex';
import { buildDepartureDeck, buildFacadeTowardsCarPark4, entrancePlatform } from './p4-face';
import { createT2Tools, rectangle, type T2Tools } from './tools';
import { buildT2Wings } from './wings';

/** Material names of signs, paint and frames, which are hidden from afar. */
const DETAIL_MATERIALS = new Set([
  'P3 月台藍牌',
  'P3 月台及路面字樣',
  'P3 公車道黃漆',
  'P3 木格柵簷底',
  'P3 外側綠籬',
  'P3 公車站採光玻璃',
  'P4 入口木色包板',
  'P4 車道外緣紅欄杆',
  '天窗凹槽',
  '玻璃白色網架',
  '景觀電梯灰鋁框',
  '景觀電梯透明井道玻璃',
  '金框斜窗藍灰背襯',
  '窗後陰影與門洞底面',
]);
const DETAILS_VISIBLE_M = 2500;
const MAIN_FACADE_HALF_LENGTH = 85;
/** Half the width of the arms of the terminal's cross-shaped plan, and of the extension wings at their ends. */
const [ARM_HALF_WIDTH, WING_HALF_WIDTH] = [62, 56];
/** The skylights in each quarter of the upper roof. Their widths grow towards the middle. */
const UPPER_SKYLIGHTS = { count: 6, shortest: 5, growth: 2.8, outerX: 33, outerZ: 40, spacing: 3.6, depth: 1.65 };

export type T2Terminal = { root: Group; original: Group; expansion: Group };

/** Builds Terminal 2 in its own coordinates, from fixed dimensions. */
export function* buildT2TerminalInSlices(): SlicedBuild<T2Terminal> {
  const root = new Group();
  root.name = 'T2 · 寬十字屋頂、折收鋼構與落地 APM 站';
  const original = addGroup(root, '原主體 · 肥十字屋頂');
  const expansion = addGroup(root, '兩側擴建翼樓');
  const mats = createT2Materials();
  const body = createT2Tools(original, mats);
  const wings = createT2Tools(expansion, mats);

  buildMainRoof(body);
  buildUpperRoof(body);
  yield;
  buildUpperGlassRing(body);
  yield;
  const supports: FacadeSupport[] = [];
  for (const side of BOTH_SIDES) {
    buildSlopingFacade(body, side);
    supports.push(...buildSlopingFacadeSupports(body, side));
    yield;
  }
  for (const endSign of BOTH_SIDES) buildCrossArm(body, endSign);
  yield;
  buildFacadeTowardsCarPark3(body);
  yield;
  buildCoachStation(body);
  yield;
  buildFacadeTowardsCarPark4(body);
  buildDepartureDeck(body);
  yield;
  buildSideRoofTrusses(body);
  const { observationFacades, podiumPortals } = buildT2Wings(wings);
  yield;
  buildEndBlock(body);
  buildCarPark4Annex(body);
  buildCarPark4Link(body);
  yield;
  body.finish();
  yield;
  wings.finish();
  buildT2Frontage(root);

  Object.assign(root.userData, {
    terminalId: 'T2',
    supports,
    observationFacades,
    podiumPortals,
    originalRoof: t2Layout.originalRoof,
    p4Link,
    entrancePlatform,
    estimated: true,
    architecture: '三視圖確認重建：45度玻璃外罩、9+1天窗、P4低連接層、落地APM車站；南北觀景台側面玻璃上緣外傾',
  });
  root.traverse((object) => {
    if (!(object instanceof Mesh)) return;
    object.userData.featureId = 'T2';
    if (DETAIL_MATERIALS.has(object.name))
      Object.assign(object.userData, { maxCameraDistance: DETAILS_VISIBLE_M } satisfies DistanceFlags);
  });
  return { root, original, expansion };
}

// Return the z of a wing's inner end, which faces the terminal's middle, at the height `y`: at its corner towards car
// park 4 or car park 3. The two corners lean differently.
const wingEndZAtCarPark4 = (y: number): number => 85.81 + wingOuterEndAt(y); // parallel to the wing's outer end
function wingEndZAtCarPark3(y: number): number {
  const [footZ, leanPerMetre] = [111, 0.28];
  const heightAboveFoot = Math.min(y, wingFacade.top) - wingFacade.footAtCarPark3;
  return footZ + leanPerMetre * heightAboveFoot;
}

function buildMainRoof({ addSkylitRoofSlab }: T2Tools): void {
  const {
    originalRoof: outline,
    shoulderHeight: roofY,
    shoulderWindowSize: [width, depth],
    shoulderWindowX: skylightX,
    shoulderWindowCount: skylightCount,
  } = t2Layout;
  const [firstZ, spacing] = [-64, 16];
  const skylightsTowardsCarPark4 = Array.from({ length: skylightCount.p4 }, (_, k) =>
    rectangle(-skylightX, firstZ + spacing * k, width, depth),
  );
  const skylightTowardsCarPark3 = rectangle(58.7, 0, 8, depth);
  addSkylitRoofSlab(outline, roofY, [...skylightsTowardsCarPark4, skylightTowardsCarPark3]);
}

function buildUpperRoof({ addSkylitRoofSlab }: T2Tools): void {
  // skylights that become longer towards the middle form a stepped triangle in each quarter
  const { count, shortest, growth, outerX, outerZ, spacing, depth } = UPPER_SKYLIGHTS;
  const skylights = BOTH_SIDES.flatMap((sideX) =>
    BOTH_SIDES.flatMap((sideZ) =>
      Array.from({ length: count }, (_, k) => {
        const width = shortest + growth * k;
        return rectangle(sideX * (outerX - width / 2), sideZ * (outerZ - spacing * k), width, depth);
      }),
    ),
  );
  const [x, z] = t2Layout.centralRooflight;
  const centralSkylight = rectangle(x, z, 5.5, 7);
  const [roofWidth, roofDepth] = t2Layout.upperRoof;
  addSkylitRoofSlab(rectangle(0, 0, roofWidth, roofDepth), t2Layout.roofHeight, [...skylights, centralSkylight]);
}

/** Adds the ring of glass between the two roofs: four slopes of 45 degrees that meet at the corners. */
function buildUpperGlassRing({ addLatticeGlass, mats }: T2Tools): void {
  const [foot, top] = [26.3, 33.5];
  const slopeOutline = (halfFootWidth: number): [number, number][] => {
    const halfTopWidth = halfFootWidth - (top - foot);
    return [
      [-halfFootWidth, foot],
      [halfFootWidth, foot],
      [halfTopWidth, top],
      [-halfTopWidth, top],
    ];
  };
  const [halfX, halfZ] = [53.2, 67.2];
  for (const side of BOTH_SIDES) {
    addLatticeGlass(slopeOutline(halfZ), (z, y, offset) => [side * (halfX - (y - foot) + offset), y, z], mats.upper);
    addLatticeGlass(slopeOutline(halfX), (x, y, offset) => [x, y, side * (halfZ - (y - foot) + offset)], mats.upper);
  }
}

/** Adds the long glass façade, which slopes outward at 45 degrees and has a zigzag lower edge. */
function buildSlopingFacade({ addLatticeGlass }: T2Tools, side: Side): void {
  const zigzagEdge = t2Layout.toothProfile.map(([z, y]): [number, number] => [z, facadeHeightOnSide(side, y)]);
  const [[, foot]] = zigzagEdge;
  // The façade is longer at its foot than at its top, because the façades beside it slope outward, too.
  const topZ = MAIN_FACADE_HALF_LENGTH;
  const footZ = MAIN_FACADE_HALF_LENGTH + SLOPE_TOP_Y - foot;
  addLatticeGlass(
    [[-topZ, SLOPE_TOP_Y], [topZ, SLOPE_TOP_Y], [footZ, foot], ...zigzagEdge.toReversed(), [-footZ, foot]],
    (z, y, offset) => [side * (slopingFacadeX(side, y) + offset), y, z],
  );
}

type FacadeSupport = { paths: Point[][]; base: Point };

/**
 * Adds the supports of the sloping façade. Its lower edge is a zigzag. From the two corners of each lowest part, steel
 * legs lead down to a common base.
 */
function buildSlopingFacadeSupports({ box, rail, strut, mats }: T2Tools, side: Side): FacadeSupport[] {
  const cornerY = facadeHeightOnSide(side, Math.min(...t2Layout.toothProfile.map(([, y]) => y)));
  const cornerX = side * slopingFacadeX(side, cornerY);
  const baseX = cornerX - side * (side === TOWARDS_CAR_PARK_4 ? 1.65 : 2.4);
  return findLowestEdgeParts().map(([startZ, endZ]) => {
    const z = (startZ + endZ) / 2;
    const base: Point = [baseX, 0.325, z];
    box(side === TOWARDS_CAR_PARK_4 ? 2.35 : 5, 0.65, 5, ...base, mats.base);
    const foot: Point = [baseX, 0.7, z];
    const planLeg = (cornerZ: number): { corner: Point; knee: Point } => ({
      corner: [cornerX, cornerY, cornerZ],
      knee: [(cornerX + baseX) / 2, 3.3, z + 1.1 * Math.sign(cornerZ - z)],
    });
    const [leg, otherLeg] = [planLeg(startZ), planLeg(endZ)];
    const paths = [leg, otherLeg].map(({ corner, knee }) => [corner, knee, foot]);
    for (const path of paths) rail(path, 0.22, mats.steel);
    strut(leg.knee, otherLeg.knee, 0.14, mats.steel);
    strut(leg.corner, otherLeg.knee, 0.1, mats.steel);
    strut(otherLeg.corner, leg.knee, 0.1, mats.steel);
    return { paths, base };
  });
}

/** Returns the parts of the façade's zigzag lower edge that are lowest, as ranges of z. */
function findLowestEdgeParts(): [startZ: number, endZ: number][] {
  const { toothProfile } = t2Layout;
  const bottom = Math.min(...toothProfile.map(([, y]) => y));
  return segmentsOf(toothProfile).flatMap(([[startZ, startY], [endZ, endY]]) =>
    startY === bottom && endY === bottom ? [[startZ, endZ]] : [],
  );
}

/**
 * The terminal is cross-shaped in plan. Adds the arm towards one of its wings, with glass above and a solid podium
 * below.
 */
function buildCrossArm(tools: T2Tools, endSign: Side): void {
  const { box, mappedPolygon, mats } = tools;
  mappedPolygon(
    [
      [-56, 13],
      [62, 13],
      [62, SLOPE_TOP_Y],
      [-54.096, SLOPE_TOP_Y],
      [-54.096, 24.9],
      [-56, 13.45],
    ],
    (x, y) => [x, y, endSign * 111],
    mats.green,
  );
  for (const side of BOTH_SIDES) buildArmCorner(tools, side, endSign);
  box(121, 2.7, 0.15, 0, 7.4, endSign * 111.1, mats.green);
  if (endSign === 1) box(124, 12.6, 26, 0, 6.3, 98, mats.podium);
  else buildDriveway(tools);

  const slopeFoot = facadeHeightOnSide(TOWARDS_CAR_PARK_3, 13);
  mappedPolygon(
    [
      [85, 13],
      [111, 13],
      [111, slopeFoot],
      [85, slopeFoot],
    ],
    (z, y) => [ARM_HALF_WIDTH, y, endSign * z],
    mats.green,
  );
  box(0.16, 0.65, 26, 62.08, 16.85, endSign * 98, mats.dark);
}

/** Adds the glass where the sloping façade turns the corner and continues on the long side of the wing. */
function buildArmCorner({ addLatticeGlass, mappedPolygon, mats }: T2Tools, side: Side, endSign: Side): void {
  const foot = facadeHeightOnSide(side, 13);
  const mainFacadeZAt = (y: number) => MAIN_FACADE_HALF_LENGTH + SLOPE_TOP_Y - y;
  const isTowardsCarPark4 = side === TOWARDS_CAR_PARK_4;
  const wingFoot = isTowardsCarPark4 ? wingFacade.footAtCarPark4 : wingFacade.footAtCarPark3;
  const wingEndZAt = isTowardsCarPark4 ? wingEndZAtCarPark4 : wingEndZAtCarPark3;
  const wingSideXAt = (y: number) => WING_HALF_WIDTH - leanAt(y, wingFoot);
  // The wing's faces bend at these heights. On the side of car park 3, the sloping façade hides the wing's foot.
  const levels = isTowardsCarPark4
    ? [foot, wingFoot, wingFacade.top, SLOPE_TOP_Y]
    : [foot, wingFacade.top, SLOPE_TOP_Y];

  addLatticeGlass(
    [
      [ARM_HALF_WIDTH, SLOPE_TOP_Y],
      [slopingFacadeX(side, SLOPE_TOP_Y), SLOPE_TOP_Y],
      [slopingFacadeX(side, foot), foot],
      [ARM_HALF_WIDTH, foot],
    ],
    (x, y, offset) => [side * x, y, endSign * (mainFacadeZAt(y) + offset)],
  );
  addLatticeGlass(
    [
      [mainFacadeZAt(foot), foot],
      [mainFacadeZAt(SLOPE_TOP_Y), SLOPE_TOP_Y],
      ...levels.map((y): [number, number] => [wingEndZAt(y), y]).reverse(),
    ],
    (z, y, offset) => [side * (ARM_HALF_WIDTH + offset), y, endSign * z],
  );
  levels.slice(1).forEach((top, i) => {
    const bottom = levels[i];
    const face: [number, number][] = [
      [wingSideXAt(bottom), bottom],
      [ARM_HALF_WIDTH, bottom],
      [ARM_HALF_WIDTH, top],
      [wingSideXAt(top), top],
    ];
    if (top === SLOPE_TOP_Y) mappedPolygon(face, (x, y) => [side * x, y, endSign * wingEndZAt(y)], mats.steel);
    else addLatticeGlass(face, (x, y, offset) => [side * x, y, endSign * (wingEndZAt(y) + offset)]);
  });
  const stripEnd = wingEndZAt(SLOPE_TOP_Y);
  mappedPolygon(
    [
      [54, 111],
      [ARM_HALF_WIDTH, 111],
      [ARM_HALF_WIDTH, stripEnd],
      [54, stripEnd],
    ],
    (x, z) => [side * x, SLOPE_TOP_Y, endSign * z],
    mats.roof,
  );
}

/** Adds the lower floors of one arm of the cross-shaped terminal, the arm towards −z. A road passes through them. */
function buildDriveway(tools: T2Tools): void {
  const { slab, box, mappedPolygon, mats } = tools;
  const [armZ, outerWallZ] = [-98, -110.65];
  box(124, 7.3, 26, 0, 8.95, armZ, mats.podium);
  box(124, 5.3, 0.7, 0, 2.65, outerWallZ, mats.podium);
  const kerb: [number, number][] = [
    [62, -100.9],
    [-51, -100.9],
    [-62, -92],
  ];
  slab([...kerb, [-62, -85], [62, -85]], 0, 5.3, mats.podium);
  mappedPolygon([[-62, -110.3], [62, -110.3], ...kerb], (x, z) => [x, 0.045, z], mats.road);
  addWindowsAboveDriveway(tools);
}

function addWindowsAboveDriveway({ box, mats }: T2Tools): void {
  for (const y of [7, 10.1]) {
    box(0.16, 1.65, 25.5, 62.08, y, -98, mats.green);
    for (let z = -108; z <= -86; z += 3.4) box(0.2, 1.65, 0.12, 62.12, y, z, mats.steel);
  }
  box(0.25, 0.32, 25.5, 62.1, 5.46, -98, mats.frame);
}

/** Adds the roof trusses under the skylights on the side of car park 4. They are visible from the departures deck. */
function buildSideRoofTrusses({ rail, strut, mats }: T2Tools): void {
  const [lowY, highY] = [23.9, 25.18];
  const [outerX, middleX, innerX] = [-73.1, -t2Layout.shoulderWindowX, -58.6];
  for (const x of [outerX, middleX, innerX]) strut([x, lowY, -72], [x, lowY, 72], 0.075, mats.steel);
  for (let z = -72; z <= 72; z += 16) {
    strut([outerX, lowY, z], [innerX, lowY, z], 0.14, mats.steel);
    strut([outerX, highY, z], [innerX, highY, z], 0.12, mats.steel);
    const zigzag = Array.from({ length: 8 }, (_, k): Point => {
      return [outerX + ((innerX - outerX) * k) / 7, k % 2 === 0 ? lowY : highY, z];
    });
    rail(zigzag, 0.09, mats.steel);
  }
}

/** Adds the block beyond the −z wing. */
function buildEndBlock({ box, mats }: T2Tools): void {
  const z = -172.4;
  box(106, 12.6, 5.2, 0, 6.3, z, mats.podium);
  box(106, 0.5, 5.2, 0, 17.75, z, mats.roof);
  for (const side of BOTH_SIDES) box(0.16, 4.5, 5.2, side * 53, 15.1, z, mats.green);
}
