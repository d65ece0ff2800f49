import { Group, Mesh } from 'three';
import { segmentsOf } from '../../../../core/plan';
import type { Point } from '../../../../scene/blocks/geometry/merged-shapes';
import { addGroup, BOTH_SIDES } from '../../../../scene/blocks/geometry/scene-objects';
import type { SlicedBuild } from '../../../../scene/blocks/geometry/sliced-build';
import type { DistanceFlags } from '../../../../scene/contracts/drawing';
import { buildCoachStation, buildFacadeTowardsP3 } from './coach-station';
import { buildT2Frontage } from './frontage';
import {
  endFaceDistance,
  leanAt,
  type Side,
  SLOPE_TOP_Y,
  scaleFacadeHeight,
  slopingFacadeX,
  TOWARDS_P3,
  TOWARDS_P4,
  t2Layout,
  wingFacade,
} from './layout';
import { createT2Materials } from './materials';
import { buildP4Annex, buildP4Link, p4Link } from './p4-annex';
import { buildDepartureDeck, buildFacadeTowardsP4, entrancePlatform } from './p4-face';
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
  for (const side of BOTH_SIDES) buildCrossArm(body, side);
  yield;
  buildFacadeTowardsP3(body);
  yield;
  buildCoachStation(body);
  yield;
  buildFacadeTowardsP4(body);
  buildDepartureDeck(body);
  yield;
  buildShoulderTrusses(body);
  const { observationFacades, podiumPortals } = buildT2Wings(wings);
  yield;
  buildEndBlock(body);
  buildP4Annex(body);
  buildP4Link(body);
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

/** Returns the z of a wing's inner end face on the P4 side. The face is parallel to the wing's outer end. */
const p4WingEndZ = (y: number): number => 85.81 + endFaceDistance(y);

/** Returns the z of a wing's inner end face on the P3 side. It leans towards the wing by 0.28 m per metre of height. */
function p3WingEndZ(y: number): number {
  const heightAboveFoot = Math.min(y, wingFacade.top) - wingFacade.footP3;
  return 111 + 0.28 * heightAboveFoot;
}

function buildMainRoof({ addSkylitRoofSlab }: T2Tools): void {
  const {
    originalRoof: outline,
    shoulderHeight: top,
    shoulderWindowSize,
    shoulderWindowX,
    shoulderWindowCount,
  } = t2Layout;
  const [width, depth] = shoulderWindowSize;
  const skylightsTowardsP4 = Array.from({ length: shoulderWindowCount.p4 }, (_, k) =>
    rectangle(-shoulderWindowX, -64 + 16 * k, width, depth),
  );
  const skylightTowardsP3 = rectangle(58.7, 0, 8, depth);
  addSkylitRoofSlab(outline, top, [...skylightsTowardsP4, skylightTowardsP3]);
}

function buildUpperRoof({ addSkylitRoofSlab }: T2Tools): void {
  // strips that become longer towards the middle form a stepped triangle in each quarter
  const strips = BOTH_SIDES.flatMap((sideX) =>
    BOTH_SIDES.flatMap((sideZ) =>
      Array.from({ length: 6 }, (_, k) => {
        const width = 5 + 2.8 * k;
        return rectangle(sideX * (33 - width / 2), sideZ * (40 - 3.6 * k), width, 1.65);
      }),
    ),
  );
  const [x, z] = t2Layout.centralRooflight;
  const [width, depth] = t2Layout.upperRoof;
  addSkylitRoofSlab(rectangle(0, 0, width, depth), t2Layout.roofHeight, [...strips, rectangle(x, z, 5.5, 7)]);
}

/** Adds the ring of glass between the two roofs: four slopes of 45 degrees that meet at the corners. */
function buildUpperGlassRing({ addLatticeGlass, mats }: T2Tools): void {
  const [foot, top] = [26.3, 33.5];
  const slopeOutline = (halfWidth: number): [number, number][] => [
    [-halfWidth, foot],
    [halfWidth, foot],
    [halfWidth - (top - foot), top],
    [-(halfWidth - (top - foot)), top],
  ];
  const [halfX, halfZ] = [53.2, 67.2];
  for (const side of BOTH_SIDES) {
    addLatticeGlass(slopeOutline(halfZ), (z, y, offset) => [side * (halfX - (y - foot) + offset), y, z], mats.upper);
    addLatticeGlass(slopeOutline(halfX), (x, y, offset) => [x, y, side * (halfZ - (y - foot) + offset)], mats.upper);
  }
}

/** Adds the long glass façade, which slopes outward at 45 degrees and has a zigzag lower edge. */
function buildSlopingFacade({ addLatticeGlass }: T2Tools, side: Side): void {
  const lowerEdge = t2Layout.toothProfile.map(([z, y]): [number, number] => [z, scaleFacadeHeight(side, y)]);
  const [[, foot]] = lowerEdge;
  // The façade is longer at its foot than at its top, because the façades beside it slope outward, too.
  const [topZ, footZ] = [MAIN_FACADE_HALF_LENGTH, MAIN_FACADE_HALF_LENGTH + SLOPE_TOP_Y - foot];
  addLatticeGlass(
    [[-topZ, SLOPE_TOP_Y], [topZ, SLOPE_TOP_Y], [footZ, foot], ...lowerEdge.toReversed(), [-footZ, foot]],
    (z, y, offset) => [side * (slopingFacadeX(side, y) + offset), y, z],
  );
}

type FacadeSupport = { paths: Point[][]; base: Point };

/**
 * Adds the supports of the sloping façade. Below each of its teeth, two steel legs fold inward from the corners to one
 * low base.
 */
function buildSlopingFacadeSupports({ box, rail, strut, mats }: T2Tools, side: Side): FacadeSupport[] {
  const tipY = scaleFacadeHeight(side, Math.min(...t2Layout.toothProfile.map(([, y]) => y)));
  const tipX = side * slopingFacadeX(side, tipY);
  const baseX = tipX - side * (side === TOWARDS_P4 ? 1.65 : 2.4);
  return findToothTips().map(([startZ, endZ]) => {
    const z = (startZ + endZ) / 2;
    const base: Point = [baseX, 0.325, z];
    box(side === TOWARDS_P4 ? 2.35 : 5, 0.65, 5, ...base, mats.base);
    const foot: Point = [baseX, 0.7, z];
    const planLeg = (tipZ: number): { tip: Point; knee: Point } => ({
      tip: [tipX, tipY, tipZ],
      knee: [(tipX + baseX) / 2, 3.3, z + 1.1 * Math.sign(tipZ - z)],
    });
    const [leg, otherLeg] = [planLeg(startZ), planLeg(endZ)];
    const paths = [leg, otherLeg].map(({ tip, knee }) => [tip, knee, foot]);
    for (const path of paths) rail(path, 0.22, mats.steel);
    strut(leg.knee, otherLeg.knee, 0.14, mats.steel);
    strut(leg.tip, otherLeg.knee, 0.1, mats.steel);
    strut(otherLeg.tip, leg.knee, 0.1, mats.steel);
    return { paths, base };
  });
}

/** Returns where the teeth of the façade's lower edge are lowest, as ranges of z. */
function findToothTips(): [startZ: number, endZ: number][] {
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
function buildCrossArm(tools: T2Tools, end: Side): void {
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
    (x, y) => [x, y, end * 111],
    mats.green,
  );
  for (const side of BOTH_SIDES) buildArmCorner(tools, side, end);
  box(121, 2.7, 0.15, 0, 7.4, end * 111.1, mats.green);
  if (end === 1) box(124, 12.6, 26, 0, 6.3, 98, mats.podium);
  else buildDriveway(tools);

  const slopeFoot = scaleFacadeHeight(TOWARDS_P3, 13);
  mappedPolygon(
    [
      [85, 13],
      [111, 13],
      [111, slopeFoot],
      [85, slopeFoot],
    ],
    (z, y) => [62, y, end * z],
    mats.green,
  );
  box(0.16, 0.65, 26, 62.08, 16.85, end * 98, mats.dark);
}

/** Adds the glass where the sloping façade turns the corner and continues on the long side of the wing. */
function buildArmCorner({ addLatticeGlass, mappedPolygon, mats }: T2Tools, side: Side, end: Side): void {
  const foot = scaleFacadeHeight(side, 13);
  const mainFacadeZAt = (y: number) => MAIN_FACADE_HALF_LENGTH + SLOPE_TOP_Y - y;
  const isTowardsP4 = side === TOWARDS_P4;
  const wingFoot = isTowardsP4 ? wingFacade.footP4 : wingFacade.footP3;
  const wingEndZAt = isTowardsP4 ? p4WingEndZ : p3WingEndZ;
  const wingSideXAt = (y: number) => 56 - leanAt(y, wingFoot);
  // The wing's faces bend at these heights. Towards P3, the wing's foot is hidden below that of the sloping façade.
  const levels = isTowardsP4 ? [foot, wingFoot, wingFacade.top, SLOPE_TOP_Y] : [foot, wingFacade.top, SLOPE_TOP_Y];

  addLatticeGlass(
    [
      [62, SLOPE_TOP_Y],
      [slopingFacadeX(side, SLOPE_TOP_Y), SLOPE_TOP_Y],
      [slopingFacadeX(side, foot), foot],
      [62, foot],
    ],
    (x, y, offset) => [side * x, y, end * (mainFacadeZAt(y) + offset)],
  );
  addLatticeGlass(
    [
      [mainFacadeZAt(foot), foot],
      [mainFacadeZAt(SLOPE_TOP_Y), SLOPE_TOP_Y],
      ...levels.map((y): [number, number] => [wingEndZAt(y), y]).reverse(),
    ],
    (z, y, offset) => [side * (62 + offset), y, end * z],
  );
  levels.slice(1).forEach((top, i) => {
    const bottom = levels[i];
    const face: [number, number][] = [
      [wingSideXAt(bottom), bottom],
      [62, bottom],
      [62, top],
      [wingSideXAt(top), top],
    ];
    if (top === SLOPE_TOP_Y) mappedPolygon(face, (x, y) => [side * x, y, end * wingEndZAt(y)], mats.steel);
    else addLatticeGlass(face, (x, y, offset) => [side * x, y, end * (wingEndZAt(y) + offset)]);
  });
  const stripEnd = wingEndZAt(SLOPE_TOP_Y);
  mappedPolygon(
    [
      [54, 111],
      [62, 111],
      [62, stripEnd],
      [54, stripEnd],
    ],
    (x, z) => [side * x, SLOPE_TOP_Y, end * z],
    mats.roof,
  );
}

/** Adds the arm's lower part on the −z side, with a road passing through it. */
function buildDriveway({ slab, box, mappedPolygon, mats }: T2Tools): void {
  box(124, 7.3, 26, 0, 8.95, -98, mats.podium);
  box(124, 5.3, 0.7, 0, 2.65, -110.65, mats.podium);
  const kerb: [number, number][] = [
    [62, -100.9],
    [-51, -100.9],
    [-62, -92],
  ];
  slab([...kerb, [-62, -85], [62, -85]], 0, 5.3, mats.podium);
  mappedPolygon([[-62, -110.3], [62, -110.3], ...kerb], (x, z) => [x, 0.045, z], mats.road);
  for (const y of [7, 10.1]) {
    box(0.16, 1.65, 25.5, 62.08, y, -98, mats.green);
    for (let z = -108; z <= -86; z += 3.4) box(0.2, 1.65, 0.12, 62.12, y, z, mats.steel);
  }
  box(0.25, 0.32, 25.5, 62.1, 5.46, -98, mats.frame);
}

/** Adds roof trusses, which are visible from the departures deck through the skylights on the P4 side. */
function buildShoulderTrusses({ rail, strut, mats }: T2Tools): void {
  const [low, high] = [23.9, 25.18];
  const [outer, inner] = [-73.1, -58.6];
  for (const x of [outer, -t2Layout.shoulderWindowX, inner]) strut([x, low, -72], [x, low, 72], 0.075, mats.steel);
  for (let z = -72; z <= 72; z += 16) {
    strut([outer, low, z], [inner, low, z], 0.14, mats.steel);
    strut([outer, high, z], [inner, high, z], 0.12, mats.steel);
    const zigzag = Array.from({ length: 8 }, (_, k): Point => {
      return [outer + ((inner - outer) * k) / 7, k % 2 === 0 ? low : high, z];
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
