import { MathUtils } from 'three';
import { segmentsOf } from '../../../../core/plan';
import type { FaceMapping, FaceOutline, Point } from '../../../../scene/blocks/geometry/merged-shapes';
import { BOTH_SIDES } from '../../../../scene/blocks/geometry/scene-objects';
import {
  leanAt,
  type Side,
  TOWARDS_CAR_PARK_3,
  TOWARDS_CAR_PARK_4,
  WING_END,
  wingFacade,
  wingInnerEndAt,
} from './layout';
import { createMaterials, type MaterialEntry } from './materials';
import { rectangle, type T2Tools } from './tools';
import { buildWingAnnex } from './wing-annex';
import { buildWingLiftFacade } from './wing-lifts';

// The two extension wings of Terminal 2. Positions in a wing are (x, along): "along" is the distance along z from the
// wing's centre, positive away from the main body.

const WING_MATERIALS = {
  shaftGlass: {
    name: '景觀電梯透明井道玻璃',
    color: 0x78b4bd,
    look: { roughness: 0.22, transparent: true, opacity: 0.29, depthWrite: false },
  },
  liftFrame: { name: '景觀電梯灰鋁框', color: 0x84999e, look: { metalness: 0.22 } },
  departureGlass: { name: '出境層直立玻璃', color: 0x477480, look: { roughness: 0.32 } },
  darkSurface: { name: '窗後陰影與門洞底面', color: 0x20363c },
  backing: { name: '金框斜窗藍灰背襯', color: 0x657985 },
} satisfies Record<string, MaterialEntry>;

export type WingTools = T2Tools & {
  wing: ReturnType<typeof createMaterials<keyof typeof WING_MATERIALS>>;
  /** Adds green glass and a grey pane behind it, 0.35 m away along x in the direction `behind`. */
  addDoubleGlass(outline: FaceOutline, mapping: FaceMapping, behind: Side): void;
};

const WING_CENTRE_Z = 140;
const HALF_DEPTH_M = 30;
const HALF_WIDTH_M = 53;
const PODIUM_TOP = 5.3;
const BACKING_M = 0.35;
// The wing's inner end at the façade towards car park 3, in metres from the wing's centre. Inward is negative.
const INNER_END_ALONG = -29;

type PortalKind = 'road-through' | 'apm-recess' | 'apm-track';
type Portal = { from: number; to: number; clearHeight: number; xRange: readonly [number, number] };

/** Passages through the podium at ground level. The road's lanes lie differently in the two wings. */
const PORTALS: Record<
  PortalKind,
  { ranges: Record<Side, readonly [from: number, to: number]> } & Omit<Portal, 'from' | 'to'>
> = {
  'road-through': {
    ranges: { [-1]: [-146.5, -114.5], 1: [110.5, 142.5] },
    clearHeight: PODIUM_TOP,
    xRange: [-HALF_WIDTH_M, HALF_WIDTH_M],
  },
  'apm-recess': { ranges: { [-1]: [-165, -158], 1: [158, 165] }, clearHeight: 3.2, xRange: [-HALF_WIDTH_M, -48.5] },
  'apm-track': {
    ranges: { [-1]: [-166.6, -156.4], 1: [156.4, 166.6] },
    clearHeight: PODIUM_TOP,
    xRange: [-20, HALF_WIDTH_M],
  },
};

/**
 * x of the boundaries between the podium's blocks. The people mover's track ends at −20. The third boundary lies 2 cm
 * beyond that, so that the wall there does not stand in the track.
 */
const PODIUM_CUTS_X = [-HALF_WIDTH_M, -48.5, -20.02, HALF_WIDTH_M];

export type ObservationFacade = { x: number; inwardTopInset: number; vertices: Point[] };
export type PodiumPortal = Portal & { side: Side; kind: PortalKind };

export function buildT2Wings(tools: T2Tools): {
  observationFacades: ObservationFacade[];
  podiumPortals: PodiumPortal[];
} {
  const wing = createMaterials(WING_MATERIALS);
  const addDoubleGlass: WingTools['addDoubleGlass'] = (outline, mapping, behind) => {
    tools.mappedPolygon(outline, mapping, tools.mats.green);
    const backing: FaceMapping = (u, v) => {
      const [x, y, z] = mapping(u, v);
      return [x + behind * BACKING_M, y, z];
    };
    tools.mappedPolygon(outline, backing, wing.backing);
  };
  const wingTools = { ...tools, wing, addDoubleGlass };

  const observationFacades: ObservationFacade[] = [];
  const podiumPortals: PodiumPortal[] = [];
  for (const side of BOTH_SIDES) {
    const portals = Object.entries(PORTALS).map(([kind, { ranges, clearHeight, xRange }]): PodiumPortal => {
      const [from, to] = ranges[side];
      return { side, from, to, clearHeight, xRange, kind: kind as PortalKind };
    });
    podiumPortals.push(...portals);
    observationFacades.push(
      buildLongSide(wingTools, side, TOWARDS_CAR_PARK_4),
      buildLongSide(wingTools, side, TOWARDS_CAR_PARK_3),
    );
    for (const endSign of BOTH_SIDES) buildEndWall(wingTools, side, endSign);
    buildRoof(wingTools, side);
    buildPodium(wingTools, side, portals);
    buildStoreysAndWalls(wingTools, side);
    buildWingAnnex(wingTools, WING_CENTRE_Z * side, side, PORTALS['road-through'].ranges[side]);
  }
  return { observationFacades, podiumPortals };
}

/** Builds a long façade of the observation level, which leans inward. */
function buildLongSide(tools: WingTools, side: Side, face: Side): ObservationFacade {
  const { addDoubleGlass, rail, strut, mats } = tools;
  const { top, leanAtTop, footAtCarPark3, footAtCarPark4 } = wingFacade;
  const foot = face === TOWARDS_CAR_PARK_4 ? footAtCarPark4 : footAtCarPark3;
  const centreZ = WING_CENTRE_Z * side;
  const outline: FaceOutline = [
    [INNER_END_ALONG, foot],
    [23, foot],
    [29, top],
    [INNER_END_ALONG, top],
  ];
  const mapping: FaceMapping = (along, y) => {
    const lean = leanAt(y, foot);
    const scaleAlong = 1 + lean / INNER_END_ALONG; // moves the façade's inner end inward by `lean`, too
    return [face * (56 - lean), y, centreZ + side * along * scaleAlong];
  };
  const vertices = outline.map(([along, y]) => mapping(along, y));

  if (face === TOWARDS_CAR_PARK_4) buildWingLiftFacade(tools, centreZ, side, mapping);
  else {
    addDoubleGlass(outline, mapping, -1);
    for (const y of [19.8, 21.5, 23.2]) {
      const slantedEdge = 23 + ((y - foot) * 6) / (top - foot);
      strut(mapping(-28.8, y), mapping(slantedEdge, y), 0.12, mats.frame);
    }
    for (let k = 0; k < 11; k++) {
      const along = -26 + 4.6 * k;
      strut(mapping(along, foot), mapping(along + 3.5, top), 0.14, mats.frame);
    }
    rail([...vertices, vertices[0]], 0.35, mats.gold);
  }
  return { x: face * 56, inwardTopInset: leanAtTop, vertices };
}

const END_WALL = { halfWidth: 56, descendsFromX: -11, descentLengthM: 20 };

const outerEndWallAt = (shareOfHeight: number): number => MathUtils.lerp(WING_END.foot, WING_END.top, shareOfHeight);

/**
 * Returns the position of a wing's inner end wall at the height `y`, in metres from the wing's centre. The wall runs
 * obliquely from the façade towards car park 3 (`shareTowardsCarPark4` is 0) to the one towards car park 4 (1). `lean`
 * is how far these façades lean inward at this height.
 */
function innerEndWallAt(y: number, lean: number, shareTowardsCarPark4: number): number {
  const endTowardsCarPark3 = INNER_END_ALONG + lean;
  const endTowardsCarPark4 = wingInnerEndAt(y);
  return MathUtils.lerp(endTowardsCarPark3, endTowardsCarPark4, shareTowardsCarPark4);
}

const END_WALL_PANELS: Record<'inner' | 'outer', readonly { from: number; to: number; top: number }[]> = {
  inner: [
    { from: -56, to: -31, top: 24.9 },
    { from: -31, to: -11, top: 24.9 },
    { from: -11, to: 56, top: 24.9 },
  ],
  outer: [
    { from: -56, to: -31, top: 24.9 },
    { from: -31, to: -11, top: 24.9 },
    { from: -11, to: 19, top: 23.5 },
    { from: 19, to: 56, top: 24.9 },
  ],
};

/**
 * Builds the glass wall at one end of a wing's upper storey. The outer one leans outward. Towards car park 4, the
 * wall's lower edge slopes down, because the façade there reaches further down than the opposite one.
 */
function buildEndWall({ mappedPolygon, strut, mats }: WingTools, side: Side, endSign: Side): void {
  const { footAtCarPark3: foot, footAtCarPark4, top: facadeTop } = wingFacade;
  const isOuter = endSign === 1;
  /** Bends a flat panel. Its sides lean inward, and its foot descends towards car park 4. */
  const mapping: FaceMapping = (x, y) => {
    const shareOfHeight = (y - foot) / (facadeTop - foot);
    const shareTowardsCarPark4 = MathUtils.clamp((END_WALL.descendsFromX - x) / END_WALL.descentLengthM, 0, 1);
    const descent = (foot - footAtCarPark4) * shareTowardsCarPark4 * (1 - shareOfHeight);
    const lean = leanAt(y, foot);
    const bentX = x * (1 - lean / END_WALL.halfWidth);
    const bentY = y - descent;
    const endFromCentre = isOuter ? outerEndWallAt(shareOfHeight) : innerEndWallAt(bentY, lean, shareTowardsCarPark4);
    return [bentX, bentY, side * (WING_CENTRE_Z + endFromCentre)];
  };
  for (const { from, to, top } of END_WALL_PANELS[isOuter ? 'outer' : 'inner']) {
    const panel: FaceOutline = [
      [from, foot],
      [to, foot],
      [to, top],
      [from, top],
    ];
    mappedPolygon(panel, mapping, mats.green);
    if (!isOuter) continue;
    for (const y of [19.8, 21.5, 23.2]) strut(mapping(from, y), mapping(to, y), 0.12, mats.frame);
    for (let x = from + 4.6; x < to; x += 4.6) strut(mapping(x, foot), mapping(x, top), 0.14, mats.frame);
  }
}

function buildRoof({ addSkylitRoofSlab, box, strut, mats }: WingTools, side: Side): void {
  const zAt = (along: number) => side * (WING_CENTRE_Z + along);
  const outline: FaceOutline = [
    [-55, zAt(-28)],
    [55, zAt(-28)],
    [55, zAt(28)],
    [-50, zAt(28)],
    [-55, zAt(WING_END.top)], // the corner is cut off
  ];
  const skylight = rectangle(0, zAt(0), 16, 14);
  const unglazedOpening = side === -1 ? rectangle(4, -165, 30, 5) : rectangle(1, 164, 30, 6);
  addSkylitRoofSlab(outline, 25.7, [skylight], [unglazedOpening]);
  for (let x = -7.5; x <= 7.5; x++) box(0.18, 0.12, 14, x, 25.1, zAt(0), mats.frame);

  const trimY = 25.6;
  box(0.5, 0.65, 56, 55, trimY, zAt(0), mats.gold);
  box(0.5, 0.42, 55.096, -55, trimY, zAt((WING_END.top - 28) / 2), mats.gold);
  strut([-55, trimY, zAt(WING_END.top)], [-50, trimY, zAt(28)], 0.22, mats.gold);
  box(110, 0.65, 0.5, 0, trimY, zAt(-28), mats.gold);
  const trimBesideOpening = [
    [-50, -12],
    [20, 55],
  ];
  for (const [fromX, toX] of trimBesideOpening) {
    box(toX - fromX, 0.65, 0.5, (fromX + toX) / 2, trimY, zAt(28), mats.gold);
  }
}

/** Builds the ground floor as blocks between the passages. */
function buildPodium({ box, mats }: WingTools, side: Side, portals: readonly PodiumPortal[]): void {
  const centreZ = WING_CENTRE_Z * side;
  const findPortalAt = (x: number, z: number) =>
    portals.find(({ from, to, xRange }) => z > from && z < to && x > xRange[0] && x < xRange[1]);
  const addGlassAtBackOfRecess = (fromZ: number, toZ: number) =>
    box(0.1, 2.7, toZ - fromZ, -48.56, 1.6, (fromZ + toZ) / 2, mats.green);
  const portalEndsZ = portals.flatMap(({ from, to }) => [from, to]);
  const cutsZ = [centreZ - HALF_DEPTH_M, centreZ + HALF_DEPTH_M, ...portalEndsZ].sort((one, other) => one - other);
  for (const [fromZ, toZ] of segmentsOf(cutsZ)) {
    if (toZ - fromZ < 0.01) continue;
    for (const [fromX, toX] of segmentsOf(PODIUM_CUTS_X)) {
      const [x, z] = [(fromX + toX) / 2, (fromZ + toZ) / 2];
      const portal = findPortalAt(x, z);
      const bottom = portal?.clearHeight ?? 0;
      if (bottom >= PODIUM_TOP) continue;
      box(toX - fromX, PODIUM_TOP - bottom, toZ - fromZ, x, (bottom + PODIUM_TOP) / 2, z, mats.podium);
      // The recess beside the people mover is the only portal that ends below the podium's top.
      if (portal) addGlassAtBackOfRecess(fromZ, toZ);
    }
  }
}

function buildStoreysAndWalls(tools: WingTools, side: Side): void {
  const { box, mats } = tools;
  const zAt = (along: number) => side * (WING_CENTRE_Z + along);
  box(106, 3, 60, 0, 6.8, zAt(0), mats.podium);
  for (const floorY of [8.5, 13.2, 17.7]) box(106, 0.4, 60, 0, floorY, zAt(0), mats.roof);
  addWallTowardsCarPark3(tools, zAt);
  addWallTowardsCarPark4(tools, zAt);

  for (const endSign of BOTH_SIDES) {
    box(106, 9.2, 0.4, 0, 13.1, zAt(endSign * HALF_DEPTH_M), mats.podium);
    box(100, 2.5, 0.15, 0, 15.1, zAt(endSign * (HALF_DEPTH_M + 0.28)), mats.green);
  }
}

/** Adds two rows of windows between solid bands. */
function addWallTowardsCarPark3({ box, mats }: WingTools, zAt: (along: number) => number): void {
  for (const y of [10.8, 15.3]) box(0.16, 3.2, 59, HALF_WIDTH_M, y, zAt(0), mats.green);
  for (const y of [8.9, 12.9, 17.2]) box(0.25, 0.9, 60, HALF_WIDTH_M, y, zAt(0), mats.podium);
}

/**
 * Adds the wall towards car park 4 on both sides of the lifts' façade: glass towards the wing's inner end, and a solid
 * panel with a dark recess towards the outer end.
 */
function addWallTowardsCarPark4({ box, mats, wing }: WingTools, zAt: (along: number) => number): void {
  const [innerGlassZ, outerPanelZ] = [zAt(-25.75), zAt(26.5)];
  box(0.16, 4.6, 7.5, -HALF_WIDTH_M, 11.15, innerGlassZ, mats.green);
  box(0.18, 4.6, 7, -HALF_WIDTH_M, 11.15, outerPanelZ, mats.podium);
  box(0.08, 1.1, 5.8, -53.12, 11.35, outerPanelZ, wing.darkSurface);
  box(0.25, 0.9, 60, -HALF_WIDTH_M, 8.65, zAt(0), mats.podium);
}
