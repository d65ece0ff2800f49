/*
 * Builds the façade from a list of bay edges, and the coach station from fixed outlines and
 * repeated cross frames and stops. Positions along z are measured from the middle, and the two
 * ends share one outline that is mirrored by a sign. The boundary line `kerbX` ties the lay-by,
 * its paint, the road lettering and the stop signs together, so a change to it moves them all. The
 * station adds its own materials to the shared tools before any part is built, and its signs share
 * one lettering atlas. Flat layers lie at slightly different heights so that they do not flicker
 * where they overlap.
 */
import type { Material } from 'three';
import { distance, lerpPlanPoint, type PlanPoint, segmentsOf } from '../../../../core/plan';
import type { FaceOutline, Point } from '../../../../scene/blocks/geometry/merged-shapes';
import { BOTH_SIDES } from '../../../../scene/blocks/geometry/scene-objects';
import type { Side } from './layout';
import { createLetteringAtlas, findGlyphInAtlas, LETTERING } from './lettering';
import { createMaterials, type MaterialEntry } from './materials';
import type { T2Tools } from './tools';

// Terminal 2's façade towards car park 3, and the coach station at the foot of that façade.

const STATION_MATERIALS = {
  asphalt: { name: 'P3 公車停靠區柏油', color: 0x4d535a },
  tiles: { name: 'P3 外列灰綠面磚', color: 0x819995 },
  soffit: { name: 'P3 木格柵簷底', color: 0x795a46 },
  signBlue: { name: 'P3 月台藍牌', color: 0x193564 },
  laneYellow: { name: 'P3 公車道黃漆', color: 0xe2b84a },
  hedge: { name: 'P3 外側綠籬', color: 0x607246 },
  skylight: {
    name: 'P3 公車站採光玻璃',
    color: 0x8db8c8,
    look: {
      roughness: 0.21,
      metalness: 0.09,
      transparent: true,
      opacity: 0.38,
      depthWrite: false,
      forceSinglePass: true,
    },
  },
} satisfies Record<string, MaterialEntry>;
/**
 * The material names come from the keys of `STATION_MATERIALS`, so a misspelt one fails to
 * compile.
 */
type StationTools = T2Tools & { station: ReturnType<typeof createMaterials<keyof typeof STATION_MATERIALS>> };

/**
 * Edges of the façade's bays in ascending order: ten edges make nine bays.
 */
const BAYS_Z = [-85, -65, -47, -29, -9.7, 9.7, 29, 47, 65, 85];
/**
 * Rows count upwards from 0. Glazed bays leave out rows 2 to 4, where the tall window goes.
 */
const PANEL_ROWS = { clad: [0, 1, 2, 3, 4, 5], glazed: [0, 1, 5] };

/** The lay-by in which coaches stop, between the platform and the carriageway. It narrows towards both ends. */
const LAY_BY = { halfLength: 85, taperFrom: 74, depth: 3.35 };
/** Returns the x of the boundary between the lay-by and the carriageway. */
const kerbX = (z: number): number => 87.62 + 0.00624 * z;
/**
 * Evaluated when the module loads, so `kerbX` and `LAY_BY` must be defined above. The platform
 * side is 3.35 m from the boundary: at z = -74 it lies at 87.16 - 3.35 = 83.81.
 */
const LAY_BY_OUTLINE: FaceOutline = [
  [kerbX(-LAY_BY.halfLength), -LAY_BY.halfLength],
  [kerbX(-LAY_BY.taperFrom) - LAY_BY.depth, -LAY_BY.taperFrom],
  [kerbX(LAY_BY.taperFrom) - LAY_BY.depth, LAY_BY.taperFrom],
  [kerbX(LAY_BY.halfLength), LAY_BY.halfLength],
];
/**
 * Reuses the lay-by's points in the same order, so that the platform's edge follows the lay-by
 * without a gap or an overlap.
 */
const PLATFORM: FaceOutline = [[62, -LAY_BY.halfLength], ...LAY_BY_OUTLINE, [62, LAY_BY.halfLength]];
/** The paved strip beyond the carriageway. */
const OUTER_STRIP: FaceOutline = [
  [94.34, -85],
  [107.24, -85],
  [106.08, 85],
  [95.4, 85],
];
const STOP_COUNT = 10;
/**
 * Stop numbers start at 1. Stop 1 is at z = -72 and stop 10 at z = 72, both within the part of the
 * lay-by that has its full depth.
 */
const coachStopZ = (stopNumber: number): number => -72 + 16 * (stopNumber - 1);
/**
 * Ascending order matters: `buildCrossFrame` fills the 20 m up to the next beam and treats the
 * last entry as the end of the row.
 */
const CROSS_FRAMES_Z = [-80, -60, -40, -20, 0, 20, 40, 60, 80];

/** Outline of the paved area at each end of the station, as [x, |z|]. */
const END_PAVING: FaceOutline = [
  [62, 85],
  [107, 85],
  [107, 91],
  [98, 101],
  [92, 110],
  [80, 106],
  [62, 101],
];
/** Outline of the terrace at each end of the station, as [x, |z|]. */
const CORNER_TERRACE: FaceOutline = [
  [75.7, 65],
  [81.1, 65],
  [82.5, 67],
  [82.5, 79.3],
  [80.3, 82],
  [75.7, 82],
];

export function buildFacadeTowardsCarPark3({ box, mappedPolygon, mats }: T2Tools): void {
  box(0.55, 13.4, 169.5, 73.4, 6.7, 0, mats.backWall);
  box(0.55, 12, 169.5, 71.3, 19.3, 0, mats.backWall);
  for (const endSign of BOTH_SIDES) {
    const side: FaceOutline = [
      [62, 0],
      [76.1, 0],
      [76.1, 13],
      [71.4, 25.3],
      [62, 25.3],
    ];
    // The end faces stand 0.05 m beyond the back walls, which end at 84.75, so the surfaces do not
    // coincide.
    mappedPolygon(side, (x, y) => [x, y, endSign * 84.8], mats.panels);
  }
  // The first edge is skipped because each bay is built from its end. In the shortened list, index
  // `i` is then the bay's start in `BAYS_Z`.
  BAYS_Z.slice(1).forEach((end, i) => {
    const start = BAYS_Z[i];
    const width = end - start;
    const z = (start + end) / 2;
    box(0.14, 3.4, width - 0.7, 74.95, 2, z, mats.windowBand);
    box(0.13, 0.14, width - 0.7, 75.1, 2.8, z, mats.steel);
    for (let k = 0; k < 4; k++) box(0.18, 3.55, 0.13, 75.1, 1.95, start + ((k + 0.5) * width) / 4, mats.steel);
    box(1.3, 0.33, width, 75.55, 3.88, z, mats.base);
    // Even bays are glazed, so the façade both begins and ends with a glazed bay.
    const glazed = i % 2 === 0;
    for (const row of glazed ? PANEL_ROWS.glazed : PANEL_ROWS.clad) {
      box(0.14, 1.43, width - 0.68, 75.92, 4.79 + 1.52 * row, z, mats.panels);
    }
    if (!glazed) return;
    // Fills the height of the three omitted rows exactly: from 7.83 - 0.715 = 7.115 to 10.87 +
    // 0.715 = 11.585.
    box(0.14, 4.47, width - 0.68, 75.45, 9.35, z, mats.windowBand);
    for (const third of [1, 2]) box(0.14, 4.47, 0.12, 75.58, 9.35, start + (third * width) / 3, mats.steel);
  });
  for (const z of BAYS_Z) box(0.88, 13.3, 0.68, 76, 6.65, z, mats.base);
}

export function buildCoachStation(t2Tools: T2Tools): void {
  const tools = { ...t2Tools, station: createMaterials(STATION_MATERIALS) };
  buildPaving(tools);
  buildCanopies(tools);
  for (const z of CROSS_FRAMES_Z) buildCrossFrame(tools, z);
  for (const endSign of BOTH_SIDES) buildCornerTerrace(tools, endSign);

  const addLetteringPlane = createLetteringPlaneAdder(tools);
  // The outermost beams end at z = ±80.75 and their steel strips at about ±80.77. At ±80.79 the
  // signs lie just in front of both.
  addLetteringPlane(LETTERING.heightLimit, 1.44, 1.44, 'approach', 90, 6.21, -80.79);
  addLetteringPlane(LETTERING.heightLimit, 1.44, 1.44, 'exit', 90, 6.21, 80.79);
  for (let stop = 1; stop <= STOP_COUNT; stop++) buildCoachStop(tools, addLetteringPlane, stop);
  for (const z of [-55, 5, 57]) {
    const [layByX, firstLaneX, secondLaneX] = [kerbX(z) - 1.64, kerbX(z) + 1.8, kerbX(z) + 5.42];
    LETTERING.busOnly.forEach((glyph, k) => {
      // The first glyph lies farthest ahead and the others follow towards the driver, so the
      // column reads from top to bottom. For z = 5 they lie at 11.9, 9.66 and so on. The step of
      // 2.24 leaves 0.01 m between glyphs.
      addLetteringPlane(glyph, 1.32, 2.23, 'road', layByX, 0.12, z + 6.9 - 2.24 * k);
    });
    LETTERING.noDoubleParking.forEach((glyph, k) => {
      addLetteringPlane(glyph, 1.32, 2.23, 'road', firstLaneX, 0.12, z + 6.9 - 2.24 * k);
    });
    for (const laneX of [firstLaneX, secondLaneX]) tools.addRoadArrow(laneX, 0.113, z + 12, 1);
  }
}

/** Directions of a sign's text and of its top. */
const SIGN_AXES = {
  road: { right: [-1, 0, 0], up: [0, 0, 1] }, // lies on the ground and is read by drivers heading towards +z
  approach: { right: [-1, 0, 0], up: [0, 1, 0] }, // faces −z
  kerb: { right: [0, 0, -1], up: [0, 1, 0] }, // faces +x
  exit: { right: [1, 0, 0], up: [0, 1, 0] }, // faces +z
} satisfies Record<string, { right: Point; up: Point }>;

type AddLetteringPlane = (
  glyph: number,
  width: number,
  height: number,
  kind: keyof typeof SIGN_AXES,
  x: number,
  y: number,
  z: number,
) => void;

function createLetteringPlaneAdder({ quad }: T2Tools): AddLetteringPlane {
  const atlas = createLetteringAtlas();
  // Without an atlas the signs are left out, and callers can go on calling the returned function
  // without a check.
  if (!atlas) return () => {};
  const { lettering } = createMaterials({
    lettering: {
      name: 'P3 月台及路面字樣',
      color: 0xffffff,
      look: { map: atlas, transparent: true, alphaTest: 0.18, depthWrite: false },
    },
  });
  return function addLetteringPlane(glyph, width, height, kind, x, y, z) {
    const { right, up } = SIGN_AXES[kind];
    // Takes fractions of the sign's size, measured from its centre. For a road glyph of 1.32 by
    // 2.23 m, (0.5, 0.5) gives x - 0.66 and z + 1.115.
    const corner = (across: number, above: number): Point => [
      x + right[0] * across * width + up[0] * above * height,
      y + right[1] * across * width + up[1] * above * height,
      z + right[2] * across * width + up[2] * above * height,
    ];
    // Runs counter-clockwise as the reader sees it, from the bottom left, so the face points
    // towards the reader. The glyph's place in the atlas is passed along with this order.
    const corners = [corner(-0.5, -0.5), corner(0.5, -0.5), corner(0.5, 0.5), corner(-0.5, 0.5)] as const;
    quad(...corners, lettering, findGlyphInAtlas(glyph));
  };
}

function buildPaving(tools: StationTools): void {
  const { mappedPolygon, mats, station } = tools;
  const addFlatArea = (outline: FaceOutline, y: number, material: Material) =>
    mappedPolygon(outline, (x, z) => [x, y, z], material);
  for (const endSign of BOTH_SIDES) mappedPolygon(END_PAVING, (x, z) => [x, 0.045, endSign * z], station.asphalt);
  addFlatArea(PLATFORM, 0.18, mats.base);
  addFlatArea(LAY_BY_OUTLINE, 0.07, station.asphalt);
  addFlatArea(OUTER_STRIP, 0.13, mats.base);

  const halfLineWidth = 0.08;
  for (const [[startX, startZ], [endX, endZ]] of segmentsOf(LAY_BY_OUTLINE)) {
    // The line is widened along x only, which is enough because the long sides and the tapers run
    // mostly along z.
    const line: FaceOutline = [
      [startX - halfLineWidth, startZ],
      [startX + halfLineWidth, startZ],
      [endX + halfLineWidth, endZ],
      [endX - halfLineWidth, endZ],
    ];
    addFlatArea(line, 0.104, station.laneYellow);
  }
  paintLayByHatching(tools);
}

/** Paints slanted stripes where the lay-by narrows towards both ends. */
function paintLayByHatching({ quad, station }: StationTools): void {
  const { halfLength, taperFrom, depth } = LAY_BY;
  for (const endSign of BOTH_SIDES) {
    for (let stripe = 1; stripe <= 7; stripe++) {
      const distance = taperFrom + 1.26 * stripe; // from the middle of the lay-by
      const carriagewayX = kerbX(endSign * distance);
      // The lay-by's width falls evenly from its full depth at 74 m to 0 at 85 m. The first
      // stripe, at 75.26 m, starts 9.74 / 11 × 3.35 = 2.97 m from the carriageway.
      const platformX = carriagewayX - ((halfLength - distance) / (halfLength - taperFrom)) * depth;
      const endX = carriagewayX - 0.12;
      // A stripe needs more width than the 0.12 m kept free at the carriageway; otherwise its
      // corners would swap sides. The seventh, at 82.82 m, still has 0.66 m.
      if (endX <= platformX) continue;
      const pointAt = (x: number, distanceThere: number): Point => [x, 0.103, endSign * distanceThere];
      // The carriageway end lies 0.54 m farther out than the platform end, which gives the slant.
      // `endSign` mirrors it at the other end.
      quad(
        pointAt(platformX, distance - 0.11),
        pointAt(platformX, distance + 0.11),
        pointAt(endX, distance + 0.65),
        pointAt(endX, distance + 0.43),
        station.laneYellow,
      );
    }
  }
}

function buildCanopies({ box, mats, station }: StationTools): void {
  for (const { x, width, slats } of [
    { x: 79.72, width: 8.65, slats: 20 },
    { x: 97.95, width: 4.7, slats: 11 },
  ]) {
    box(width, 0.42, 162, x, 5.67, 0, mats.panels);
    box(width, 0.08, 162, x, 5.42, 0, station.soffit);
    const firstSlat = x - width / 2 + 0.28;
    // Slats reach slightly into the soffit above, so no gap shows. In the wide canopy they run
    // from x = 75.68 to 83.85, just inside its edge at 84.05.
    for (let k = 0; k < slats; k++) box(0.038, 0.035, 162, firstSlat + 0.43 * k, 5.37, 0, mats.backWall);
  }
}

/** Adds a beam across the coach lane, and the skylight, timber panel and planter between it and the next beam. */
function buildCrossFrame({ box, quad, mats, station }: StationTools, z: number): void {
  // Spans x = 75.4 to 100.3, from the outer edge of one canopy to that of the other.
  box(24.9, 1.63, 1.5, 87.85, 6.2, z, mats.panels);
  for (const x of [86.3, 93.1]) {
    box(0.48, 0.16, 0.58, x, 5.31, z, mats.base);
    box(0.27, 0.03, 0.31, x, 5.218, z, mats.roof);
  }
  for (const side of BOTH_SIDES) {
    // The beam's face is at 0.75 m, so the thin strips lie just in front of it and stay visible.
    const faceZ = z + side * 0.765;
    box(24.85, 0.035, 0.016, 87.85, 6.24, faceZ, mats.steel);
    for (let k = 0; k < 9; k++) box(0.033, 1.6, 0.016, 77.6 + 2.55 * k, 6.2, faceZ, mats.steel);
  }
  box(1.25, 6.88, 2.1, 98.7, 3.57, z, station.tiles);
  for (const y of [1.2, 2.4, 3.6, 4.8, 6]) box(1.29, 0.05, 2.14, 98.7, y, z, mats.base);
  // The last beam has no neighbour to span to. The return comes after the beam and its pier, which
  // every frame needs.
  if (z === CROSS_FRAMES_Z[CROSS_FRAMES_Z.length - 1]) return;

  // The depth is the 20 m between beams less their thickness of 1.5 m, and the width closes the
  // gap between the two canopies. Change these together with the beams or canopies.
  const [skylightX, skylightWidth, skylightDepth] = [89.82, 11.6, 18.5];
  box(skylightWidth, 0.2, 4, skylightX, 5.71, z + 7.5, station.soffit);
  for (let k = 0; k < 14; k++) box(skylightWidth, 0.026, 0.035, skylightX, 5.6, z + 5.6 + 0.29 * k, mats.backWall);
  const middle = z + 10;
  const [minX, maxX] = [skylightX - skylightWidth / 2, skylightX + skylightWidth / 2];
  const [minZ, maxZ] = [middle - skylightDepth / 2, middle + skylightDepth / 2];
  const paneY = 6.995;
  quad([minX, paneY, maxZ], [maxX, paneY, maxZ], [maxX, paneY, minZ], [minX, paneY, minZ], station.skylight);
  for (const x of [84.04, 86.7, 89.82, 92.9, 95.6]) box(0.11, 0.15, skylightDepth, x, 6.92, middle, mats.steel);
  for (let k = 1; k <= 3; k++) {
    // Divides the skylight into four equal parts, starting from the beam's face at z + 0.75.
    box(skylightWidth, 0.15, 0.11, skylightX, 6.92, z + 0.75 + (skylightDepth * k) / 4, mats.steel);
  }
  box(1.3, 0.34, 11.4, 101.1, 0.31, middle, mats.base);
  box(1.03, 0.49, 11.1, 101.1, 0.67, middle, station.hedge);
}

function buildCornerTerrace({ box, mappedPolygon, quad, strut, mats }: StationTools, endSign: Side): void {
  const [top, parapetFoot, lean] = [8.4, 7.67, 0.36];
  mappedPolygon(CORNER_TERRACE, (x, z) => [x, top, endSign * z], mats.base);
  // `inward` moves a point towards smaller x only, whichever end is built; `endSign` affects z
  // alone.
  const terracePoint = ([x, z]: PlanPoint, y: number, inward = 0): Point => [x - inward, y, endSign * z];
  for (const [from, to] of segmentsOf(CORNER_TERRACE)) {
    // The parapet's foot is set back by 0.36 m from its top edge, so the panels lean outwards as
    // they rise.
    const [footFrom, footTo] = [terracePoint(from, parapetFoot, lean), terracePoint(to, parapetFoot, lean)];
    quad(footFrom, footTo, terracePoint(to, top), terracePoint(from, top), mats.panels);
    for (const railY of [8.82, 9.27]) strut(terracePoint(from, railY), terracePoint(to, railY), 0.048, mats.redRail);
    // Rounding up keeps posts at most 2.8 m apart: a side of 12.3 m gets 5, every 2.46 m. The loop
    // leaves out the end point, where the next side puts its first post.
    const posts = Math.ceil(distance(from, to) / 2.8);
    for (let post = 0; post < posts; post++) {
      const [x, z] = lerpPlanPoint(from, to, post / posts);
      box(0.11, 1.02, 0.11, x, 8.9, endSign * z, mats.steel);
    }
  }
}

function buildCoachStop(tools: StationTools, addLetteringPlane: AddLetteringPlane, stopNumber: number): void {
  const z = coachStopZ(stopNumber);
  // The platform's edge is 3.35 m from the boundary, so the sign's centre stands 0.75 m behind it
  // and follows its slant.
  const signX = kerbX(z) - 4.1;
  addDoorFrame(tools, z);
  addPlatformColumn(tools, z - 5);
  addCoachStopSign(tools, addLetteringPlane, stopNumber, signX, z);
  for (const fromSign of [-7, -5, 4, 6]) addBollard(tools, signX + 0.21, z + fromSign);
}

function addDoorFrame({ box, mats }: StationTools, z: number): void {
  const x = 75.62;
  // The posts' outer faces are 2 m from the middle, flush with the ends of the 4 m lintel.
  for (const side of BOTH_SIDES) box(0.83, 3.8, 0.3, x, 2.04, z + side * 1.85, mats.wood);
  box(0.83, 0.48, 4, x, 3.72, z, mats.wood);
}

function addPlatformColumn({ column, mats }: StationTools, z: number): void {
  // Stands on the platform at 0.18 and reaches 5.45, inside the canopy's soffit, so no gap shows
  // at the top.
  column(77.5, 0.18, z, 5.27, 0.55, 0.55, 12, mats.podium);
}

/** Adds a blue sign with the stop's number on two sides. */
function addCoachStopSign(
  { box, station }: StationTools,
  addLetteringPlane: AddLetteringPlane,
  stopNumber: number,
  x: number,
  z: number,
): void {
  const numberY = 3.04;
  // The box rises from the platform at 0.18 to 3.63. The numbers sit about 0.01 m in front of its
  // faces towards −z and +x, as they would flicker if flush.
  box(0.55, 3.45, 0.82, x, 1.905, z, station.signBlue);
  addLetteringPlane(LETTERING.stop(stopNumber), 0.53, 0.86, 'approach', x, numberY, z - 0.419);
  addLetteringPlane(LETTERING.stop(stopNumber), 0.77, 0.86, 'kerb', x + 0.285, numberY, z);
}

/** Adds a steel bollard with a red band at its top. */
function addBollard({ column, mats }: StationTools, x: number, z: number): void {
  column(x, 0.18, z, 0.85, 0.082, 0.082, 8, mats.steel);
  // The band is 3 mm wider in radius than the post, so the steel does not cover it.
  column(x, 0.85, z, 0.11, 0.085, 0.085, 8, mats.redRail);
}
