import { BoxGeometry, Group, Matrix4 } from 'three';
import { evenlySpaced, type Polyline, segmentsOf } from '../../../core/plan';
import { lerpPoint, type Point } from '../../../scene/blocks/geometry/merged-shapes';
import { planUphillRoad } from '../forecourt/elevated-course';
import { isOnCarriageway } from '../forecourt/layout';
import { type ForecourtLayout, layoutForecourt } from '../forecourt/outlines';
import { planEntrancePlatform } from '../forecourt/platform';
import { addInstances, createSheet, placementMatrix, type Sheet, toPlanPoint } from '../sheets';
import { annexEnd, canopyLines } from './appearance';
import { addLobbyWalls, outlineLobby } from './lobby';
import type { TerminalBuild } from './terminal-build';

/** Shares of the annex's height. */
const LEVELS = { underside: 0.64, sill: 0.7, lintel: 0.78 };
/**
 * Ends of the wall and glass panels, in turn, in the window band towards the road. Shares of its length from the outer
 * end.
 */
const ROAD_SIDE_CUTS = [0, 0.14, 0.32, 0.6, 0.82, 1];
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
const PIERS = { size: 0.7, leanM: 2.3, outsideM: 1.3, insetM: 4, shiftsM: [0, 0, 6, 0] };

/**
 * Adds the annex at the hall's end wall. This lower building has a pointed front and leans outwards above a lobby and
 * an open arcade.
 */
export function addAnnex(build: TerminalBuild): void {
  const { root, parameters, materials, walls } = build;
  const { annex_height_m: height, annex_clearance_m: clearance, annex_z_offset_m: middle } = parameters;
  const [wallX, endX, half] = [parameters.length_m / 2, annexEnd(parameters), parameters.annex_width_m / 2];
  const prowOutline = (halfWidth: number, end: number, y: number): Point[] => [
    [wallX, y, middle - halfWidth],
    [end, y, middle - halfWidth],
    [end + parameters.annex_point_depth_m, y, middle],
    [end, y, middle + halfWidth],
    [wallX, y, middle + halfWidth],
  ];
  const underside = LEVELS.underside * height;
  const upperBottom = prowOutline(half - 1, endX, underside);
  const upperTop = prowOutline(half, endX + parameters.annex_upper_overhang_m, height);
  const lowerTop = prowOutline(half - 3, endX - parameters.annex_lower_setback_m, underside);
  const lowerBottom = prowOutline(half - 4, endX - parameters.annex_lower_setback_m - 1.5, clearance);
  const upperOutline = (level: number) =>
    upperBottom.map((corner, i) => lerpPoint(corner, upperTop[i], (level - LEVELS.underside) / (1 - LEVELS.underside)));
  const [sill, lintel] = [upperOutline(LEVELS.sill), upperOutline(LEVELS.lintel)];

  const addFace = (sheet: Sheet, bottom: Point[], top: Point[], edge: number, from = 0, to = 1) => {
    const edgePoint = (line: Point[], t: number) => lerpPoint(line[edge], line[edge + 1], t);
    sheet.quad(edgePoint(bottom, from), edgePoint(top, from), edgePoint(top, to), edgePoint(bottom, to));
  };
  const ROAD_SIDE = 3;
  for (let edge = 0; edge <= ROAD_SIDE; edge++) {
    addFace(walls.wall, lintel, upperTop, edge);
    addFace(walls.wall, upperBottom, sill, edge);
    addFace(walls.wall, lowerBottom, lowerTop, edge);
    if (edge !== ROAD_SIDE) addFace(walls.wall, sill, lintel, edge);
  }
  segmentsOf(ROAD_SIDE_CUTS).forEach(([from, to], piece) => {
    const isGlass = piece % 2 === 1;
    addFace(isGlass ? walls.annexGlazing : walls.wall, sill, lintel, ROAD_SIDE, from, to);
    for (const pane of isGlass ? evenlySpaced(0, 1, MULLIONS.panes).slice(1, -1) : []) {
      const [a, b] = [sill, lintel].map((line): Point => {
        const [x, y, z] = lerpPoint(line[ROAD_SIDE], line[ROAD_SIDE + 1], from + (to - from) * pane);
        return [x, y, z + MULLIONS.outM];
      });
      build.members.push({ a, b, thickness: MULLIONS.thickness });
    }
  });

  const lobby = outlineLobby(parameters);
  const [apronSide, apronEnd, roadEnd, roadSide] = lobby;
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
  soffit.addHorizontalFace([...upperBottom, ...[...lowerTop].reverse()].map(toPlanPoint), underside, 'down');
  soffit.addHorizontalFace(lowerBottom.map(toPlanPoint), clearance, 'down');
  for (const wedge of wedges) soffit.addHorizontalFace(wedge, clearance, 'down');
  soffit.finish();
  addLobbyWalls(build, lobby, planUphillRoad(parameters, forecourt, planEntrancePlatform(parameters)));
  addCanopies(build, forecourt);
  addPiers(build);
  root.userData.annexMassing = {
    estimated: true,
    upperTop: upperTop.map(toPlanPoint),
    upperBottom: upperBottom.map(toPlanPoint),
    lowerTop: lowerTop.map(toPlanPoint),
    lowerBottom: lowerBottom.map(toPlanPoint),
    upperUnderside: underside,
    lowerUnderside: clearance,
  };
  root.userData.arcade = { openingHeight: clearance, depth: parameters.annex_arcade_depth_m, estimated: true };
}

/** Adds a row of canopies, each on one post with two braces. Those whose post would stand in a lane are left out. */
function addCanopies(
  { root, parameters, materials, members, braces }: TerminalBuild,
  forecourt: ForecourtLayout,
): void {
  const { canopy_depth_m: depth, canopy_height_m: height } = parameters;
  const x = annexEnd(parameters) + CANOPY.postAt * depth;
  const canopyZ = canopyLines(parameters).filter((z) => !isOnCarriageway(forecourt, [x, z]));
  const width = (CANOPY.widthShare * parameters.annex_width_m) / parameters.canopy_count;
  const [half, corner] = [width / 2, Math.min(0.9, 0.25 * width, 0.2 * depth)];
  const slab = createSheet(new Group(), '', materials.portico);
  // biome-ignore format: round the outline
  slab.slab([[0, corner - half], [corner, -half], [depth - corner, -half], [depth, corner - half], [depth, half - corner], [depth - corner, half], [corner, half], [0, half - corner]], 0, CANOPY.thickness);
  const matrices = canopyZ.map((z) => placementMatrix([annexEnd(parameters), height, z]));
  addInstances(root, 'Estimated entrance canopy', slab.finish().geometry, materials.portico, matrices);

  for (const z of canopyZ) {
    members.push({ a: [x, 0, z], b: [x, height, z], thickness: CANOPY.post });
    for (const side of [-1, 1]) {
      const tip: Point = [x, height, z + side * CANOPY.braceReach * width];
      braces.push({ a: [x, height - CANOPY.braceDropM, z], b: tip, thickness: CANOPY.brace });
    }
  }
}

/** Adds piers that lean inwards to the upper block's edge on the road side. */
function addPiers({ root, parameters, materials }: TerminalBuild): void {
  const { size, leanM, outsideM, insetM, shiftsM } = PIERS;
  const height = LEVELS.underside * parameters.annex_height_m;
  // The shape itself is sheared, because a sheared instance matrix would distort its normals.
  const shear = new Matrix4().makeShear(0, 0, 0, -leanM / height, 0, 0);
  const shape = new BoxGeometry(size, height, size).translate(0, height / 2, 0).applyMatrix4(shear);
  const [first, last] = [
    parameters.length_m / 2 + insetM,
    annexEnd(parameters) - parameters.annex_point_depth_m - insetM,
  ];
  const z = parameters.annex_z_offset_m + parameters.annex_width_m / 2 + outsideM;
  const matrices = shiftsM.map((shift, i) =>
    placementMatrix([first + ((last - first) * i) / (shiftsM.length - 1) + shift, 0, z]),
  );
  addInstances(root, 'Estimated open-annex piers', shape, materials.frame, matrices);
}
