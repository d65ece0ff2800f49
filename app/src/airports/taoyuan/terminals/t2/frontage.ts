import { ExtrudeGeometry, FrontSide, Group, MathUtils, type Object3D, Shape, Vector2 } from 'three';
import {
  createMergedShapes,
  type FaceMapping,
  type FaceOutline,
  type MergedShapes,
} from '../../../../scene/blocks/geometry/merged-shapes';
import { BOTH_SIDES } from '../../../../scene/blocks/geometry/scene-objects';
import type { DistanceFlags } from '../../../../scene/contracts/drawing';
import { p4AnnexLayout } from '../terminal-frames';
import type { Side } from './layout';
import { createMaterials, type MaterialEntry } from './materials';

const PALETTE = {
  wall: { color: 0xd7dbd7 },
  glass: { color: 0x3d6468, night: { nightGlow: 0.2, glazingNightGlow: 0.2 } },
  roof: { color: 0x99aaa2 },
  frame: { color: 0xc2cbc6 },
  curb: { color: 0xb5b9b5 },
  soil: { color: 0x55664e },
  wood: { color: 0xb49c76 },
  paint: { color: 0xece9dc },
  bollard: { color: 0xd9a543 },
  slopedWall: { color: 0x56777f, name: 'P4 藍灰斜牆' },
  upperPanels: { color: 0x78899e, name: 'P4 上層分格面板' },
  gridLines: { color: 0x515f6c },
  endTerrace: { color: 0x8e8980, name: 'P4 端部退台' },
} satisfies Record<string, MaterialEntry>;

type Materials = ReturnType<typeof createMaterials<keyof typeof PALETTE>>;
type FrontageTools = MergedShapes & { mats: Materials };

const [CENTRE_X, CENTRE_Z] = p4AnnexLayout.frontageCenter;
const DEPTH_M = p4AnnexLayout.frontageDepth;
const END_LEAN = 3.2 / 8.65; // how far the end faces lean back per metre of height

/** Returns the z at a distance from the building's centre towards one of its two ends, which mirror each other. */
const zFromCentre = (endSign: Side, distanceFromCentre: number): number => CENTRE_Z + endSign * distanceFromCentre;

/** The pavilion at each end. It begins at `startDistance` from the building's centre. */
const PAVILION = { height: 8.65, startDistance: 52.8, halfLengthAtFoot: DEPTH_M / 2, width: 14, endWidth: 11.6 };
const UPPER_STOREY = { middleX: CENTRE_X - 0.55, width: 9, footY: 7.5, topY: 16.3, halfLengthAtFoot: 56 };
// Distances from the building's centre to its end faces at the height `y`. These faces lean inwards.
const pavilionHalfLengthAt = (y: number): number => PAVILION.halfLengthAtFoot - END_LEAN * y;
const upperStoreyHalfLengthAt = (y: number): number =>
  UPPER_STOREY.halfLengthAtFoot - END_LEAN * (y - UPPER_STOREY.footY);

/** The lanes of the roads below the extension wings. They are 4 m wide and counted from `startZ`. */
const LANES_BELOW_WINGS = [
  { startZ: -146.5, islandZ: -128.5, hatchedLanes: [0, 3] },
  { startZ: 110.5, islandZ: 124.5, hatchedLanes: [4, 7] },
];
const LANE_M = 4;
const DETAILS_VISIBLE_M = 2500;

/**
 * Builds the long building in front of car park 4, the planted median in front of the terminal, and the lanes below the
 * terminal's wings.
 */
export function buildT2Frontage(root: Object3D): void {
  const group = new Group();
  group.name = 'T2 · P4 transverse frontage and arrival median';
  group.userData = {
    estimated: true,
    frontageBlock: {
      center: p4AnnexLayout.frontageCenter,
      size: [14, 16.42, DEPTH_M],
      endShape: 'stepped-clad-pavilions',
    },
    arrivalLanes: { outer: 3, inner: 4, p4Approaches: 3 },
    staticGeometry: true,
  };
  root.add(group);
  const tools = { ...createMergedShapes(group), mats: createMaterials(PALETTE, FrontSide) };
  buildMiddlePart(tools);
  for (const endSign of BOTH_SIDES) {
    buildPavilion(tools, endSign);
    buildUpperStorey(tools, endSign);
  }
  buildArrivalMedian(tools);
  buildArrivalRoadCeiling(tools);
  buildLanesBelowWings(tools);
  const { frame, curb, soil, wood, paint, bollard, gridLines } = tools.mats;
  const detailMaterials = new Set<unknown>([frame, curb, soil, wood, paint, bollard, gridLines]);
  for (const mesh of tools.finish()) {
    if (detailMaterials.has(mesh.material))
      Object.assign(mesh.userData, { maxCameraDistance: DETAILS_VISIBLE_M } satisfies DistanceFlags);
  }
}

/** Adds the two storeys between the pavilions. */
function buildMiddlePart({ box, mats }: FrontageTools): void {
  box(14, 7.1, 106, CENTRE_X, 3.55, CENTRE_Z, mats.wall);
  box(15, 0.4, 107, CENTRE_X, 7.3, CENTRE_Z, mats.roof);
  for (const side of BOTH_SIDES) {
    const x = CENTRE_X + side * 7.08;
    for (const y of [2, 5.65]) box(0.13, 1.65, 103, x, y, CENTRE_Z, mats.glass);
    for (let k = 0; k < 22; k++) box(0.18, 6.8, 0.12, x, 3.5, -44 + 4.5 * k, mats.frame);
    for (const y of [0.4, 3.8, 6.7]) box(0.2, 0.35, 106, x, y, CENTRE_Z, mats.wall);
  }
}

/**
 * Adds the pavilion at one end of the building. It narrows outward, and its end face leans back and has panel cladding.
 */
function buildPavilion({ box, hexahedron, mappedQuad, mats }: FrontageTools, endSign: Side): void {
  const { height, startDistance, width, endWidth } = PAVILION;
  // Both x and z are mirrored for the other end. If only z were, the faces there would be inside out.
  const pointAt = (metresFromAxis: number, y: number, distanceFromCentre: number) =>
    [CENTRE_X + endSign * metresFromAxis, y, zFromCentre(endSign, distanceFromCentre)] as const;

  // Each share is 0 or 1, for the corners of the body.
  hexahedron((shareOfWidth, shareOfHeight, shareOfLength) => {
    const y = shareOfHeight * height;
    const widthThere = MathUtils.lerp(width, endWidth, shareOfLength);
    const distanceThere = MathUtils.lerp(startDistance, pavilionHalfLengthAt(y), shareOfLength);
    return pointAt((shareOfWidth - 0.5) * widthThere, y, distanceThere);
  }, mats.slopedWall);

  const terraceEnd = pavilionHalfLengthAt(height);
  const terraceWidthAt = (distanceFromCentre: number) =>
    MathUtils.lerp(width, endWidth, (distanceFromCentre - startDistance) / (terraceEnd - startDistance));
  const terrace: FaceMapping = (distanceFromCentre, shareOfWidth) =>
    pointAt(shareOfWidth * terraceWidthAt(distanceFromCentre), height + 0.035, distanceFromCentre);
  mappedQuad(terrace, startDistance, terraceEnd, -0.5, 0.5, mats.endTerrace);
  const edgeLineStart = 53;
  for (const side of BOTH_SIDES) {
    const terraceEdgeLine: FaceMapping = (distanceFromCentre, metresFromLine) =>
      pointAt(side * 0.48 * terraceWidthAt(distanceFromCentre) + metresFromLine, height + 0.075, distanceFromCentre);
    mappedQuad(terraceEdgeLine, edgeLineStart, terraceEnd, -0.015, 0.015, mats.frame);
  }

  const endFace: FaceMapping = (shareOfWidth, y) =>
    pointAt(shareOfWidth * endWidth, y, pavilionHalfLengthAt(y) + 0.025);
  for (let k = 1; k <= 7; k++) {
    mappedQuad(endFace, k / 8 - 0.501, k / 8 - 0.499, 0.1, 8.57, mats.gridLines);
    mappedQuad(endFace, -0.498, 0.498, 1.15 * k - 0.014, 1.15 * k + 0.014, mats.gridLines);
  }

  for (const side of BOTH_SIDES) {
    const x = CENTRE_X + side * 7.12;
    box(0.16, 2.5, 7, x, 5.2, zFromCentre(endSign, 49.2), mats.roof);
    for (let k = 0; k < 7; k++) box(0.2, 0.08, 7, x, 4.2 + 0.35 * k, zFromCentre(endSign, 49.2), mats.frame);
  }
}

/** Adds the set-back upper storey at one end of the building, between two fins and below a roof slab. */
function buildUpperStorey(tools: FrontageTools, endSign: Side): void {
  const { box, mappedQuad, mats } = tools;
  const { middleX, width, footY, topY } = UPPER_STOREY;
  const body: FaceOutline = [
    [46, footY],
    [upperStoreyHalfLengthAt(footY), footY],
    [upperStoreyHalfLengthAt(topY), topY],
    [48, topY],
  ];
  addExtrudedSideView(tools, endSign, body, middleX, width);

  const createFaceMapping =
    (metresInFront: number): FaceMapping =>
    (shareOfWidth, y) => [
      middleX + endSign * shareOfWidth * width,
      y,
      zFromCentre(endSign, upperStoreyHalfLengthAt(y) + metresInFront),
    ];
  mappedQuad(createFaceMapping(0.035), -0.5, 0.5, footY, topY, mats.upperPanels);
  const grid = createFaceMapping(0.065);
  for (let k = 0; k <= 4; k++) {
    const middle = k / 4 - 0.5;
    mappedQuad(grid, Math.max(-0.5, middle - 0.006), Math.min(0.5, middle + 0.006), footY, topY, mats.gridLines);
  }
  for (let k = 0; k <= 8; k++) {
    const y = footY + 1.1 * k;
    mappedQuad(grid, -0.5, 0.5, Math.max(footY, y - 0.045), Math.min(topY, y + 0.045), mats.gridLines);
  }

  const finTop = 16.42;
  const fin: FaceOutline = [
    [upperStoreyHalfLengthAt(footY) + 0.1 - 1.15, footY],
    [upperStoreyHalfLengthAt(footY) + 0.1, footY],
    [upperStoreyHalfLengthAt(finTop) + 0.1, finTop],
    [upperStoreyHalfLengthAt(finTop) + 0.1 - 1.15, finTop],
  ];
  for (const x of [CENTRE_X - 5.2, CENTRE_X + 4.1]) addExtrudedSideView(tools, endSign, fin, x, 0.32);
  box(9.7, 0.28, 5.8, middleX, 16.44, zFromCentre(endSign, upperStoreyHalfLengthAt(topY) - 2.5), mats.wall);
}

/**
 * Adds a solid at one end of the building. `sideView` is its outline as [distance from the building's centre, y], and
 * `x` the middle of its thickness.
 */
function addExtrudedSideView(
  { add, mats }: FrontageTools,
  endSign: Side,
  sideView: FaceOutline,
  x: number,
  thickness: number,
): void {
  const shape = new Shape(sideView.map(([distance, y]) => new Vector2(zFromCentre(endSign, distance), y)));
  const solid = new ExtrudeGeometry(shape, { depth: thickness, bevelEnabled: false });
  add(solid.rotateY(-Math.PI / 2).translate(x + thickness / 2, 0, 0), mats.wall);
}

function buildArrivalMedian({ box, column, mats }: FrontageTools): void {
  const x = -94.7;
  box(6.5, 0.2, 110, x, 0.1, 6.5, mats.curb);
  for (const z of [-48.5, 61.5]) column(x, 0, z, 0.2, 3.25, 3.25, 14, mats.curb);
  for (const z of [-30, 6, 42]) box(3.2, 0.35, 9, x, 0.35, z, mats.soil);
}

/** Adds a wooden ceiling above the arrivals road, with the columns and beams that carry it. */
function buildArrivalRoadCeiling({ box, column, mats }: FrontageTools): void {
  for (const z of [-37, -17, 3, 23, 43]) {
    column(-92.2, 0, z, 7.7, 0.55, 0.62, 12, mats.wall);
    box(14.5, 0.35, 0.8, -85.2, 7.85, z, mats.curb);
  }
  box(14.3, 0.08, 164, -85.2, 7.62, 3, mats.wood);
}

function buildLanesBelowWings({ box, column, mats }: FrontageTools): void {
  const addWoodenCeiling = (startZ: number) => box(106, 0.08, 32, 0, 5.18, startZ + 16, mats.wood);
  for (const { startZ, islandZ, hatchedLanes } of LANES_BELOW_WINGS) {
    box(98, 0.22, 3.3, 0, 0.11, islandZ, mats.curb);
    for (const side of BOTH_SIDES) column(side * 49, 0, islandZ, 0.22, 1.65, 1.65, 14, mats.curb);
    addWoodenCeiling(startZ);
    for (const lane of hatchedLanes) {
      const z = startZ + LANE_M * (lane + 0.5);
      for (let x = -52; x <= 50; x += 3) box(4.8, 0.035, 0.13, x, 0.115, z, mats.paint, Math.PI / 4);
      for (let x = -49; x <= 49; x += 6) column(x, 0, z + 1.7, 0.75, 0.07, 0.1, 6, mats.bollard);
    }
  }
}
