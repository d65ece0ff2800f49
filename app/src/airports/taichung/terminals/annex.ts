import { BoxGeometry, Group, Matrix4 } from 'three';
import { evenlySpaced, type Polyline, segmentsOf } from '../../../core/plan';
import { lerpPoint, type Point } from '../../../scene/blocks/geometry/merged-shapes';
import { BOTH_SIDES } from '../../../scene/blocks/geometry/scene-objects';
import { planUphillRoad } from '../forecourt/elevated-course';
import { isOnCarriageway } from '../forecourt/layout';
import { type ForecourtLayout, layoutForecourt } from '../forecourt/outlines';
import { planEntrancePlatform } from '../forecourt/platform';
import { addInstances, createSheet, placementMatrix, type Sheet, toPlanPoint } from '../sheets';
import { annexEndX, canopyCentreZs, type TerminalParameters } from './appearance';
import { addLobbyWalls, outlineLobby } from './lobby';
import type { TerminalBuild } from './terminal-build';

/** Shares of the annex's height. */
const LEVEL_SHARES = { underside: 0.64, sill: 0.7, lintel: 0.78 };
/**
 * Where the window band on the road side changes between wall and glass, as shares of its length from the outer end. It
 * starts with wall.
 */
const ROAD_SIDE_CUTS = [0, 0.14, 0.32, 0.6, 0.82, 1];
/**
 * Each outline of the annex has four edges, in this order: apron side, the two sides of the pointed front, road side.
 * `roadSideIndex` is the index of the last.
 */
const EDGES = { count: 4, roadSideIndex: 3 };
const MULLIONS = { panes: 5, thickness: 0.09, outM: 0.015 };
const CANOPY = {
  widthShare: 0.74,
  thickness: 0.2,
  postAt: 0.65,
  post: 0.28,
  brace: 0.12,
  braceDropM: 0.8,
  braceReach: 0.4,
};
/** The columns stand in a row along the annex. `shiftsM` moves each of them along the row. */
const LEANING_COLUMNS = { size: 0.7, leanM: 2.3, fromAnnexM: 1.3, fromRowEndsM: 4, shiftsM: [0, 0, 6, 0] };

/**
 * Adds the annex at the hall's end wall. This lower building has a pointed front and leans outwards above a lobby and
 * an open arcade.
 */
export function addAnnex(build: TerminalBuild): void {
  const { root, parameters, materials, walls } = build;
  const { annex_height_m: height, annex_clearance_m: clearance } = parameters;
  const outlines = outlineAnnex(parameters);
  const { upperTop, lintel, sill, upperBottom, lowerTop, lowerBottom } = outlines;
  for (let edge = 0; edge < EDGES.count; edge++) {
    addWallPart(walls.wall, lintel, upperTop, edge);
    addWallPart(walls.wall, upperBottom, sill, edge);
    addWallPart(walls.wall, lowerBottom, lowerTop, edge);
    if (edge !== EDGES.roadSideIndex) addWallPart(walls.wall, sill, lintel, edge);
  }
  addRoadSideWindows(build, outlines);

  const lobby = outlineLobby(parameters);
  const [apronSide, apronEnd, roadEnd, roadSide] = lobby;
  const wallX = parameters.length_m / 2;
  /** The areas where the lobby is wider than the block above it. */
  const wedges = [
    [apronSide, apronEnd, [wallX, apronEnd[1]]],
    [[wallX, roadEnd[1]], roadEnd, roadSide],
  ] satisfies Polyline[];
  const forecourt = layoutForecourt(parameters);
  const roof = createSheet(root, 'Estimated lower projecting annex roof', materials.annexRoof);
  roof.addHorizontalFace(upperTop.map(toPlanPoint), height);
  for (const wedge of wedges) roof.addHorizontalFace(wedge, clearance);
  roof.finish();
  const soffit = createSheet(root, 'Estimated open-annex soffit', materials.wall);
  soffit.addHorizontalFace([...upperBottom, ...lowerTop.toReversed()].map(toPlanPoint), lowerTop[0][1], 'down');
  soffit.addHorizontalFace(lowerBottom.map(toPlanPoint), clearance, 'down');
  for (const wedge of wedges) soffit.addHorizontalFace(wedge, clearance, 'down');
  soffit.finish();
  addLobbyWalls(build, lobby, planUphillRoad(parameters, forecourt, planEntrancePlatform(parameters)));
  addCanopies(build, forecourt);
  addLeaningColumns(build);
  root.userData.annexMassing = {
    estimated: true,
    upperTop: upperTop.map(toPlanPoint),
    upperBottom: upperBottom.map(toPlanPoint),
    lowerTop: lowerTop.map(toPlanPoint),
    lowerBottom: lowerBottom.map(toPlanPoint),
    upperUnderside: lowerTop[0][1],
    lowerUnderside: clearance,
  };
  root.userData.arcade = { openingHeight: clearance, depth: parameters.annex_arcade_depth_m, estimated: true };
}

type AnnexOutlines = ReturnType<typeof outlineAnnex>;

/**
 * Returns the annex's outlines at different heights. Each starts at the hall's end wall, runs around the pointed front
 * and ends at the wall again.
 */
function outlineAnnex(parameters: TerminalParameters) {
  const { annex_height_m: height, annex_clearance_m: clearance, annex_z_offset_m: middle } = parameters;
  const [wallX, endX, halfWidth] = [parameters.length_m / 2, annexEndX(parameters), parameters.annex_width_m / 2];
  const outlineAt = (y: number, half: number, sideEndX: number): Point[] => [
    [wallX, y, middle - half],
    [sideEndX, y, middle - half],
    [sideEndX + parameters.annex_point_depth_m, y, middle],
    [sideEndX, y, middle + half],
    [wallX, y, middle + half],
  ];
  const underside = LEVEL_SHARES.underside * height;
  const lowerEndX = endX - parameters.annex_lower_setback_m;
  const upperBottom = outlineAt(underside, halfWidth - 1, endX);
  const upperTop = outlineAt(height, halfWidth, endX + parameters.annex_upper_overhang_m);
  const upperOutline = (level: number) => {
    const share = (level - LEVEL_SHARES.underside) / (1 - LEVEL_SHARES.underside);
    return upperBottom.map((corner, i) => lerpPoint(corner, upperTop[i], share));
  };
  return {
    upperTop,
    lintel: upperOutline(LEVEL_SHARES.lintel),
    sill: upperOutline(LEVEL_SHARES.sill),
    upperBottom,
    lowerTop: outlineAt(underside, halfWidth - 3, lowerEndX),
    lowerBottom: outlineAt(clearance, halfWidth - 4, lowerEndX - 1.5),
  };
}

/**
 * Adds a part of the wall that joins edge number `edge` of the bottom outline to the same edge of the top one. `from`
 * and `to` are shares of the edge's length.
 */
function addWallPart(
  sheet: Sheet,
  bottom: readonly Point[],
  top: readonly Point[],
  edge: number,
  from = 0,
  to = 1,
): void {
  const pointAt = (outline: readonly Point[], share: number) => lerpPoint(outline[edge], outline[edge + 1], share);
  sheet.quad(pointAt(bottom, from), pointAt(top, from), pointAt(top, to), pointAt(bottom, to));
}

/** Adds the window band on the road side, with mullions in front of its glass. */
function addRoadSideWindows({ walls, members }: TerminalBuild, { sill, lintel }: AnnexOutlines): void {
  const { roadSideIndex } = EDGES;
  segmentsOf(ROAD_SIDE_CUTS).forEach(([from, to], i) => {
    const isGlass = i % 2 === 1; // wall and glass alternate
    addWallPart(isGlass ? walls.annexGlazing : walls.wall, sill, lintel, roadSideIndex, from, to);
    if (!isGlass) return;
    for (const mullionShare of evenlySpaced(from, to, MULLIONS.panes).slice(1, -1)) {
      const [a, b] = [sill, lintel].map((outline): Point => {
        const [x, y, z] = lerpPoint(outline[roadSideIndex], outline[roadSideIndex + 1], mullionShare);
        return [x, y, z + MULLIONS.outM];
      });
      members.push({ a, b, thickness: MULLIONS.thickness });
    }
  });
}

/** Adds a row of canopies, each on one post with two braces. Those whose post would stand in a lane are left out. */
function addCanopies(
  { root, parameters, materials, members, braces }: TerminalBuild,
  forecourt: ForecourtLayout,
): void {
  const { canopy_depth_m: depth, canopy_height_m: height } = parameters;
  const postX = annexEndX(parameters) + CANOPY.postAt * depth;
  const canopyZs = canopyCentreZs(parameters).filter((z) => !isOnCarriageway(forecourt, [postX, z]));
  const width = (CANOPY.widthShare * parameters.annex_width_m) / parameters.canopy_count;
  const [halfWidth, cornerCut] = [width / 2, Math.min(0.9, 0.25 * width, 0.2 * depth)];
  // biome-ignore format: round the outline
  const outline: Polyline = [
    [0, cornerCut - halfWidth], [cornerCut, -halfWidth],
    [depth - cornerCut, -halfWidth], [depth, cornerCut - halfWidth],
    [depth, halfWidth - cornerCut], [depth - cornerCut, halfWidth],
    [cornerCut, halfWidth], [0, halfWidth - cornerCut],
  ];
  const canopy = createSheet(new Group(), '', materials.portico); // only its geometry is used
  canopy.slab(outline, 0, CANOPY.thickness);
  const matrices = canopyZs.map((z) => placementMatrix([annexEndX(parameters), height, z]));
  addInstances(root, 'Estimated entrance canopy', canopy.finish().geometry, materials.portico, matrices);

  for (const z of canopyZs) {
    members.push({ a: [postX, 0, z], b: [postX, height, z], thickness: CANOPY.post });
    for (const side of BOTH_SIDES) {
      const tip: Point = [postX, height, z + side * CANOPY.braceReach * width];
      braces.push({ a: [postX, height - CANOPY.braceDropM, z], b: tip, thickness: CANOPY.brace });
    }
  }
}

/** Adds the columns on the road side. They stand outside the upper block and lean inwards, up to its underside. */
function addLeaningColumns({ root, parameters, materials }: TerminalBuild): void {
  const { size, leanM, fromAnnexM, fromRowEndsM, shiftsM } = LEANING_COLUMNS;
  const height = LEVEL_SHARES.underside * parameters.annex_height_m;
  // The shape itself is sheared, because a sheared instance matrix would distort its normals.
  const shear = new Matrix4().makeShear(0, 0, 0, -leanM / height, 0, 0);
  const shape = new BoxGeometry(size, height, size).translate(0, height / 2, 0).applyMatrix4(shear);
  const firstX = parameters.length_m / 2 + fromRowEndsM;
  const lastX = annexEndX(parameters) - parameters.annex_point_depth_m - fromRowEndsM;
  const z = parameters.annex_z_offset_m + parameters.annex_width_m / 2 + fromAnnexM;
  const matrices = shiftsM.map((shift, i) =>
    placementMatrix([firstX + ((lastX - firstX) * i) / (shiftsM.length - 1) + shift, 0, z]),
  );
  addInstances(root, 'Estimated open-annex piers', shape, materials.frame, matrices);
}
