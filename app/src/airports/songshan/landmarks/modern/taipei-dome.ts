import { range, rangeInclusive } from '../../../../core/plan';
import type { Point } from '../../../../scene/blocks/geometry/merged-shapes';
import {
  AS_DETAIL,
  addMullionGrid,
  addPanel,
  addPost,
  addWindowBand,
  countDivisions,
  type EdgeFrame,
  ellipseRing,
  type FootprintFrame,
  indices,
  type LandmarkModel,
  type LandmarkShapeBuilder,
  type Ring,
  raiseRow,
  ringAtHeight,
  roundedRectRing,
  type Surface,
  scaleRing,
  shiftRing,
  wallsOf,
} from '../kit';

const SHELL = { rings: 33, points: 96, rimY: 13.15, riseM: 50.85, frontRiseM: 2.9 };
/** How far the top is shifted from the middle, as shares of the dome's width and depth. */
const TOP_SHIFT = { x: 0.055, z: -0.028 };
const FRONT_WIDENING = 0.035;
const SEAM_SHARE = 0.021; // width of a seam as a share of the distance between the rows above and below it
type Row = readonly Point[];
const [LOW_OFFICES, HIGH_OFFICES] = [
  { height: 17.4, floors: 4 },
  { height: 25, floors: 5 },
];

/** The site's first outline is the ballpark, the others are the office blocks beside it. */
export const taipeiDome: LandmarkModel = (builder, frame, outlineIndex) => {
  if (outlineIndex === 0) return addBallpark(builder, frame);
  const offices = outlineIndex === 2 ? HIGH_OFFICES : LOW_OFFICES;
  addOffices(builder, frame.ring, offices);
  if (outlineIndex !== 1) return;
  const roofBox = shiftRing(roundedRectRing(134, 21, 5), -17, 15);
  builder.prism('curtainBlue', roofBox, offices.height + 0.43, 5.65);
  addMullionGrid(builder, roofBox, offices.height + 0.46, 5.57, { rows: 2, bays: 2.5, glass: 'silver' });
  builder.prism('roofSteel', roofBox, offices.height + 6.08, 0.32);
};

function addBallpark(builder: LandmarkShapeBuilder, { ring, width: w, depth: d }: FootprintFrame): void {
  builder.prism('concrete', ring, 0, 2.8);
  const drum = ellipseRing(0.99 * w, 0.992 * d, SHELL.points);
  builder.prism('darkGlass', scaleRing(drum, 0.986), 2.8, 11.4);
  addWindowBand(builder, scaleRing(drum, 0.988), 4.1, 5.8, { bay: 3.8 });

  const rows = createShellRows(w, d);
  builder.loft('titanium', rows);
  builder.cap('titanium', rows.at(-1)!);
  // closes the gap below the raised part of the rim
  builder.loft('titanium', [ringAtHeight(drum, 13.15, 0.98), rows[0]]);
  for (const k of rangeInclusive(2, 28, 2)) addSeam(builder, rows[k], rows[k - 1], rows[k + 1]);
  for (const x of [-0.246 * w, 0.246 * w]) {
    builder.block('darkGlass', 0.23 * w, 7.4, 0.58, x, 1.4, 0.426 * d);
    builder.block('titanium', 0.28 * w, 0.75, 5.6, x, 8.4, 0.446 * d);
  }
}

/** Adds a thin band around the dome, along a row of its shell. */
function addSeam(builder: LandmarkShapeBuilder, row: Row, rowBelow: Row, rowAbove: Row): void {
  const outerEdge = raiseRow(row, 0.075);
  const innerEdge = outerEdge.map(([x, y, z], i): Point => {
    const [belowX, , belowZ] = rowBelow[i];
    const [aboveX, , aboveZ] = rowAbove[i];
    return [x + SEAM_SHARE * (aboveX - belowX), y, z + SEAM_SHARE * (aboveZ - belowZ)];
  });
  builder.loft('titaniumSeam', [outerEdge, innerEdge], AS_DETAIL);
}

/**
 * Returns the cross-sections of the dome, from the rim up. The rim is higher at the front, and the top is shifted
 * towards +x and −z.
 */
function createShellRows(width: number, depth: number): Point[][] {
  const circle = ellipseRing(2, 2, SHELL.points);
  return indices(SHELL.rings).map((ring) => {
    const radius = Math.cos(((ring / SHELL.rings) * Math.PI) / 2); // 1 at the rim, almost 0 at the top
    const height = shellHeightAt(radius);
    const [shiftX, shiftZ] = [(1 - radius) * TOP_SHIFT.x * width, (1 - radius) * TOP_SHIFT.z * depth];
    return circle.map(([right, front]) => {
      const x = (right * radius * width * (1 + FRONT_WIDENING * front)) / 2;
      const frontRise = SHELL.frontRiseM * front * radius;
      const z = (front * radius * depth) / 2;
      return [x + shiftX, height + frontRise, z + shiftZ];
    });
  });
}

/** The exponents make the shell steep at the rim and flat at the top. */
const shellHeightAt = (radius: number): number => SHELL.rimY + SHELL.riseM * (1 - radius ** 2.08) ** 0.55;

/** Varies the panes as if by chance, but always in the same way. */
function choosePaneSurface(face: number, panel: number): Surface {
  const choice = (11 * face + 5 * panel) % 23;
  if (choice === 0 || choice === 8) return 'curtainRose';
  return choice < 16 ? 'curtainLight' : 'glass';
}

function addOffices(builder: LandmarkShapeBuilder, ring: Ring, { height, floors }: typeof LOW_OFFICES): void {
  builder.prism('curtainBlue', ring, 0, height);
  builder.prism('roofSteel', ring, height, 0.44);
  const storey = (height - 4.65) / floors;
  for (const [index, face] of wallsOf(ring).entries()) {
    if (face.length < 0.25) continue;
    addPanel(builder, 'darkGlass', face, [0, 1], [0.45, 3.96], 0.078);
    for (const y of indices(floors + 1).map((k) => 4.2 + k * storey))
      addPanel(builder, 'silver', face, [0, 1], [y, y + 0.13], 0.14);
    const count = countDivisions(face.length, 2.25);
    const isFront = face.normal[1] > 0.5;
    for (const k of indices(count)) {
      addPost(builder, 'silver', face, k / count, [4.3, height - 0.45], 0.12, 0.105);
      for (const y of indices(floors).map((floor) => 4.36 + floor * storey)) {
        addPanel(
          builder,
          choosePaneSurface(index, k),
          face,
          [(k + 0.03) / count, (k + 0.97) / count],
          [y, y + storey - 0.22],
          0.078,
        );
      }
    }
    if (isFront) addGlassCanopy(builder, face, count);
  }
}

/** Adds the canopy along a front wall. It stands on a post in front of every third pane. */
function addGlassCanopy(builder: LandmarkShapeBuilder, face: EdgeFrame, paneCount: number): void {
  const lineAlongFace = (y: number, out: number) => [face.atShare(0, y, out), face.atShare(1, y, out)];
  builder.loft('greenGlass', [lineAlongFace(4.27, 1.95), lineAlongFace(4.43, 0)], AS_DETAIL);
  builder.rail('silver', lineAlongFace(4.26, 1.95), 0.13);
  for (const pane of range(0, paneCount, 3))
    builder.block('silver', 0.23, 3.85, 0.23, ...face.atShare((pane + 0.5) / paneCount, 0.3, 1.8), AS_DETAIL);
}
