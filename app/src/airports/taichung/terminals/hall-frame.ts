/*
 * Works out the hall's columns, end truss, ribs and purlins as straight members, each with two end
 * points and a thickness. Nothing is drawn here: the members are pushed onto the list of the
 * shared build, which has to be turned into meshes after this has run. Their upper points are
 * derived from the roof shape, so the frame follows the roof when its parameters change.
 */
import { evenlySpaced, segmentsOf } from '../../../core/plan';
import type { Point } from '../../../scene/blocks/geometry/merged-shapes';
import { atHeight, lowerPoint, toPlanPoint } from '../sheets';
import { APRON_SIDE, PART_END, PART_START, ROAD_SIDE, type RoofShape } from './roof-shape';
import type { TerminalBuild } from './terminal-build';

// Metres, estimated by eye.
const THICKNESS = {
  column: 0.4,
  topChord: 0.32,
  bottomChord: 0.36,
  diagonal: 0.27,
  strut: 0.5,
  rib: 0.14,
  purlin: 0.12,
};
const END_BAYS = 8;
const TRUSS = { bays: 5, belowRoof: 0.6, depth: 5.5, overAnnex: 0.45, strutsAt: [1, 3, 4] };
const RIBS = { share: 0.985, innerDrop: 0.18, outerDrop: 0.4, purlinsAt: [0.35, 0.7] };

/** Adds the columns of the facades, and the open truss with its ribs that carries the overhanging end of the roof. */
export function addHallFrame({ parameters, members }: TerminalBuild, roofShape: RoofShape): void {
  const { underside, endWallX } = roofShape;
  const roofEndPoint = (across: number) => roofShape.roofPoint('afterStep', PART_END, across);
  const addMember = (a: Point, b: Point, thickness: number) => members.push({ a, b, thickness });
  const addColumn = (top: Point, foot = 0) => addMember(atHeight(toPlanPoint(top), foot), top, THICKNESS.column);

  // Rounding up keeps the spacing at or below `column_spacing_m`: a length of 100 with a spacing
  // of 9 gives 12 bays of about 8.33.
  for (const share of evenlySpaced(0, 1, Math.ceil(parameters.length_m / parameters.column_spacing_m))) {
    for (const across of [APRON_SIDE, ROAD_SIDE]) addColumn(roofShape.facadeTopAlong(share, across));
  }
  // The slice drops both ends of the row, across 0 and 1, which leaves seven columns for each end.
  for (const across of evenlySpaced(0, 1, END_BAYS).slice(1, -1)) {
    addColumn(roofShape.facadeTop('beforeStep', PART_START, across));
    const top = roofShape.endWallTop(across);
    // Above the annex a column stands on the annex's height instead of running through it to the
    // ground.
    addColumn(top, roofShape.isOverAnnex(top[2]) ? parameters.annex_height_m : 0);
  }

  const joints = evenlySpaced(0, 1, TRUSS.bays).map((across) => {
    const top = lowerPoint(roofEndPoint(across), TRUSS.belowRoof);
    // The lower limit keeps the bottom chord clear of the annex. With a top at 14 and an annex of
    // 9, the full depth would give 8.5, so 9.45 is used.
    const bottomY = Math.max(top[1] - TRUSS.depth, parameters.annex_height_m + TRUSS.overAnnex);
    return { top, bottom: atHeight(toPlanPoint(top), bottomY) };
  });
  segmentsOf(joints).forEach(([from, to], bay) => {
    addMember(from.top, to.top, THICKNESS.topChord);
    addMember(from.bottom, to.bottom, THICKNESS.bottomChord);
    // Alternating the direction makes one continuous zigzag: bay 0 ends at the top of joint 1,
    // where bay 1 starts.
    if (bay % 2 === 0) addMember(from.bottom, to.top, THICKNESS.diagonal);
    else addMember(from.top, to.bottom, THICKNESS.diagonal);
    // `bay` is also the index of the joint at `from`. The strut keeps that joint's z, so it runs
    // straight out from the end wall.
    if (TRUSS.strutsAt.includes(bay))
      addMember([endWallX, parameters.annex_height_m, from.bottom[2]], from.bottom, THICKNESS.strut);
  });

  // Draws the ribs in from the roof's side edges: shares 0 and 1 become 0.0075 and 0.9925.
  const ribPositions = evenlySpaced(0, 1, parameters.width_segments).map((share) => 0.5 + (share - 0.5) * RIBS.share);
  /** Returns a point of a rib, which leads from the end wall (`share` 0) to the end of the roof (1). */
  function ribPoint(across: number, share: number): Point {
    const [roofEndX, , z] = roofEndPoint(across);
    const x = endWallX + (roofEndX - endWallX) * share;
    return [x, underside(x, across) - RIBS.innerDrop, z];
  }
  for (const across of ribPositions) {
    const outerEnd = lowerPoint(roofEndPoint(across), RIBS.outerDrop);
    addMember(ribPoint(across, 0), outerEnd, THICKNESS.rib);
  }
  for (const share of RIBS.purlinsAt) {
    for (const [from, to] of segmentsOf(ribPositions)) {
      addMember(ribPoint(from, share), ribPoint(to, share), THICKNESS.purlin);
    }
  }
}
