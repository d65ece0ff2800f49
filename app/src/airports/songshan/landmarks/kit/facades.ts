import { range } from '../../../../core/plan';
import { BOTH_SIDES } from '../../../../scene/blocks/geometry/scene-objects';
import type { Surface } from './palette';
import { countDivisions, type EdgeFrame, edgeFrame, indices, type Ring, wallsLongerThan } from './rings';
import { AS_BODY, AS_DETAIL, type LandmarkShapeBuilder } from './shape-builder';

/** Distance of glazing from the wall behind it. */
const GLAZING_OFFSET_M = 0.11;

type Span = readonly [from: number, to: number];

/**
 * Adds an upright panel at a distance of `out` from a wall. `shares` are its two sides as shares of the wall's length,
 * `heights` its bottom and top.
 */
export function addPanel(
  builder: LandmarkShapeBuilder,
  surface: Surface,
  edge: EdgeFrame,
  shares: Span,
  heights: Span,
  out: number,
  isDetail = true,
): void {
  const rows = heights.map((y) => shares.map((share) => edge.atShare(share, y, out)));
  builder.sheet(surface, rows, isDetail);
}

/**
 * Returns the two sides of a panel on a wall, as shares of the wall's length. The panel is `width` metres wide, and its
 * middle is `along` metres from the wall's middle.
 */
export const wallSpan = ({ length }: EdgeFrame, along: number, width: number): Span => [
  0.5 + (along - width / 2) / length,
  0.5 + (along + width / 2) / length,
];

/** Adds an upright bar at a distance of `out` from a wall. */
export function addPost(
  builder: LandmarkShapeBuilder,
  surface: Surface,
  edge: EdgeFrame,
  share: number,
  [bottom, top]: Span,
  out: number,
  thickness: number,
  isDetail = true,
): void {
  builder.bar(surface, edge.atShare(share, bottom, out), edge.atShare(share, top, out), thickness, isDetail);
}

/** Adds a disc on a wall, such as a porthole or a clock face. */
export function addDisc(
  builder: LandmarkShapeBuilder,
  surface: Surface,
  edge: EdgeFrame,
  y: number,
  radius: number,
  out: number,
): void {
  const sides = 20;
  const angles = indices(sides).map((k) => (2 * Math.PI * k) / sides);
  builder.cap(
    surface,
    angles.map((angle) => edge.point(radius * Math.cos(angle), y + radius * Math.sin(angle), out)),
  );
}

/** Adds a pane with an arched top: half an ellipse that begins at the height `archFootY` and rises by `rise`. */
export function addArchedPane(
  builder: LandmarkShapeBuilder,
  surface: Surface,
  edge: EdgeFrame,
  pane: { along: number; width: number; sillY: number; archFootY: number; rise: number; slices: number; out: number },
): void {
  const { along, width, sillY, archFootY, rise, slices, out } = pane;
  const angles = indices(slices + 1).map((k) => (Math.PI * k) / slices);
  const pointAbove = (angle: number, height: number) => edge.point(along - (Math.cos(angle) * width) / 2, height, out);
  const sill = angles.map((angle) => pointAbove(angle, sillY));
  const arch = angles.map((angle) => pointAbove(angle, archFootY + rise * Math.sin(angle)));
  builder.sheet(surface, [sill, arch], AS_DETAIL);
}

export type WindowBandOptions = {
  glass?: Surface;
  frame?: Surface | null;
  /** How much further than usual the windows stand out from the wall, metres. */
  inset?: number;
  /** Width of a bay, metres. */
  bay?: number;
  /** Share of each bay that is glazed. */
  opening?: number;
  detail?: boolean;
  /** Leaves out walls that are parallel to neither axis of the frame. */
  straightOnly?: boolean;
};

export function addWindowBand(
  builder: LandmarkShapeBuilder,
  ring: Ring,
  y: number,
  height: number,
  options: WindowBandOptions = {},
): void {
  const {
    glass = 'glass',
    frame = 'silver',
    inset: additionalOut = 0,
    bay: bayWidthM = 4,
    opening: glazedShare = 0.79,
    detail: isDetail = true,
    straightOnly = false,
  } = options;
  const out = GLAZING_OFFSET_M + additionalOut;
  const heights: Span = [y, y + height];
  for (const edge of wallsLongerThan(ring, 1.15)) {
    const [dx, dz] = [edge.to[0] - edge.from[0], edge.to[1] - edge.from[1]];
    const isOblique = Math.abs(dx) > 0.01 && Math.abs(dz) > 0.01;
    if (straightOnly && isOblique) continue;
    const count = countDivisions(edge.length, bayWidthM);
    for (const k of indices(count)) {
      const [middle, halfWidth] = [(k + 0.5) / count, glazedShare / 2 / count];
      addPanel(builder, glass, edge, [middle - halfWidth, middle + halfWidth], heights, out, isDetail);
      if (frame) addPost(builder, frame, edge, middle, heights, 1.23 * out, 0.17, isDetail);
    }
  }
}

/** Adds upright mullions and horizontal rails to all walls of a building. */
export function addMullionGrid(
  builder: LandmarkShapeBuilder,
  ring: Ring,
  y: number,
  height: number,
  options: { rows: number; glass?: Surface; trim?: Surface; bays?: number },
): void {
  const { rows, glass: mullionSurface = 'glass', trim: railSurface = 'silver', bays: bayWidthM = 4.5 } = options;
  const rowHeight = height / rows;
  const railThickness = Math.min(0.65, 0.15 * rowHeight);
  const mullionHeights: Span = [y + 0.22, y + height - 0.22];
  for (const wall of wallsLongerThan(ring, 0.3)) {
    for (let row = 1; row < rows; row++) {
      const railY = y + row * rowHeight;
      const [start, end] = [wall.atShare(0, railY, GLAZING_OFFSET_M), wall.atShare(1, railY, GLAZING_OFFSET_M)];
      builder.bar(railSurface, start, end, railThickness);
    }
    const bayCount = countDivisions(wall.length, bayWidthM);
    for (const bay of indices(bayCount))
      addPost(builder, mullionSurface, wall, bay / bayCount, mullionHeights, GLAZING_OFFSET_M, 0.3);
  }
}

/**
 * Adds a glazed storey or tower. Its mullions and rails have the surface `trim`, and `bays` is the width of a bay in
 * metres.
 */
export function addCurtainPrism(
  builder: LandmarkShapeBuilder,
  ring: Ring,
  y: number,
  height: number,
  options: { material?: Surface; trim?: Surface; rows: number; bays?: number },
): void {
  const { material: wallSurface = 'glass', trim: railSurface = 'silver', ...grid } = options;
  const mullionSurface = railSurface;
  builder.prism(wallSurface, ring, y, height);
  addMullionGrid(builder, ring, y, height, { ...grid, trim: railSurface, glass: mullionSurface });
}

/** Adds rows of windows to the front and back of a block, which face ±z. */
export function addWindowRows(
  builder: LandmarkShapeBuilder,
  width: number,
  depth: number,
  y: number,
  rows: number,
  rowHeight: number,
  options: { count?: number; x?: number; z?: number; glass?: Surface; arch?: boolean } = {},
): void {
  const { count = 9, x = 0, z = 0, glass = 'darkGlass', arch = false } = options;
  const spacing = width / (count + 1);
  const paneWidth = 0.64 * spacing;
  for (const side of BOTH_SIDES) {
    const faceZ = z + side * (depth / 2 + (arch ? 0.037 : 0.04));
    for (const k of indices(count)) {
      const middle = x + spacing * (k + 1) - width / 2;
      for (const row of indices(rows)) {
        const sill = y + row * rowHeight;
        const paneHeight = (arch ? 0.43 : 0.64) * rowHeight;
        builder.block(glass, paneWidth, paneHeight, arch ? 0.08 : 0.12, middle, sill, faceZ, AS_DETAIL);
        if (!arch) continue;
        const face = edgeFrame([middle + side, faceZ], [middle - side, faceZ]);
        addArchedTop(builder, glass, face, paneWidth, sill + paneHeight);
      }
    }
  }
}

/** Adds the arched top of a window that stands in the middle of a wall. */
function addArchedTop(
  builder: LandmarkShapeBuilder,
  glass: Surface,
  edge: EdgeFrame,
  width: number,
  archFootY: number,
): void {
  const arch = { along: 0, width, sillY: archFootY, archFootY, rise: 0.28 * width, slices: 7, out: 0.04 };
  addArchedPane(builder, glass, edge, arch);
}

/** Adds the darker courses and the upright joints of a tiled wall. */
export function addTileJoints(builder: LandmarkShapeBuilder, ring: Ring, top: number, base = 0): void {
  for (const wall of wallsLongerThan(ring, 1.5)) {
    addDarkerCourses(builder, wall, top, base);
    addUprightJoints(builder, wall, top, base);
  }
}

const TILE_OFFSET_M = 0.06; // distance of courses and joints from the wall
const DARKER_COURSE = { firstM: 2.7, spacingM: 7.1, heightM: 2.3 };

function addDarkerCourses(builder: LandmarkShapeBuilder, wall: EdgeFrame, top: number, base: number): void {
  const { firstM, spacingM, heightM } = DARKER_COURSE;
  for (const y of range(base + firstM, top - 0.6, spacingM))
    addPanel(builder, 'roseTrim', wall, [0, 1], [y, Math.min(top, y + heightM)], TILE_OFFSET_M, AS_BODY);
}

function addUprightJoints(builder: LandmarkShapeBuilder, wall: EdgeFrame, top: number, base: number): void {
  const count = Math.ceil(wall.length / 3.1);
  for (let k = 1; k < count; k++)
    addPost(builder, 'tileJoint', wall, k / count, [base + 0.15, top - 0.15], TILE_OFFSET_M, 0.07);
}
