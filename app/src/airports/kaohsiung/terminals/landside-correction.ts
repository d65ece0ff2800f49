/*
 * Builds the road side of a hall: first the upper hall in one of two shapes, then a clad panel
 * with triangular windows for each facade region, and last the frames of the front glazing. One
 * beam batch collects the frames of the windows and the glazing, and is also handed to the arched
 * hall, so it may be finished only after all of them. Coordinates are those of the terminal, with
 * x along the front and z towards the road.
 */
import { type Group, type Object3D, Shape } from 'three';
import { evenlySpaced, planLine, segmentsOf } from '../../../core/plan';
import type { FaceOutline, Point } from '../../../scene/blocks/geometry/merged-shapes';
import { addGroup } from '../../../scene/blocks/geometry/scene-objects';
import { type BeamBatch, createBeamBatch } from '../kit/instances';
import { addSolid } from '../kit/meshes';
import { addBeamsAround, evenlySpacedWithMaxGap, extrudeAlongZ, faceAtZ } from '../kit/profiles';
import type { KaohsiungMaterials } from '../materials';
import { buildArchedUpperHall } from './arched-upper-hall';
import { frontageEnds, type HallDetail, ROUNDED_FRONT, rearRoofV } from './hall-dimensions';
import { terminalGlass } from './materials';
import type { FacadeDimensions, FacadeRegion } from './records';
import { buildHallShoulderRoofs, buildRoundedNoseUpperHall } from './rounded-nose';

// Metres. `fromWall` is the distance from the wall that carries the part.
const CLADDING = { thickness: 0.3, cornerWidth: 5, cornerHeight: 4 };
/**
 * The cladding is centred on the wall and ends 0.15 in front of it, so the pane at 0.19 clears it
 * and the frame at 0.27 lies in front of the pane. A bay must be wider than twice `bayEndGap`, 4
 * m, or the triangle's lower corners would change places.
 */
const WINDOW = { bayEndGap: 2, fromWall: 0.19, frameFromWall: 0.27 };
const FRONTAGE_FRAME = { fromWall: 0.26, spacing: 6, post: 0.2, rail: 0.18 };

/** Builds the hall's side towards the road as photographs show it. `hall` must be a group in terminal coordinates. */
export function buildLandsidePhotoCorrection(
  hall: Object3D,
  detail: HallDetail,
  facade: FacadeDimensions,
  materials: KaohsiungMaterials,
): Group {
  const group = addGroup(hall, 'landside-photo-correction');
  const frames = createBeamBatch(group, materials.building);
  if (facade.upper_profile === ROUNDED_FRONT) {
    // The body's rear moves back to the roof's edge, so the mapped value is kept as
    // `skylight_front_v`. Without it, `hallSkylightRects` would fall back to the moved rear and
    // get a front edge behind the rear one.
    const body = { ...detail, upper_v_min: rearRoofV(detail), skylight_front_v: detail.upper_v_min };
    buildRoundedNoseUpperHall(group, body, facade, materials);
    buildHallShoulderRoofs(group, detail, facade, materials);
  } else {
    buildArchedUpperHall(group, frames, detail, facade, materials);
  }

  // Counts across all regions, which keeps the panes' names unique.
  let windows = 0;
  for (const region of facade.regions) {
    const { side, v: z } = region;
    const panel = extrudeAlongZ(claddingOutline(region), z - CLADDING.thickness / 2, CLADDING.thickness);
    addSolid(group, `side-cladding-${side}`, panel, materials.roof);
    for (const triangle of windowTriangles(region)) {
      const pane = faceAtZ(triangle, z + WINDOW.fromWall, 1);
      addSolid(group, `landside-triangle-${windows++}`, pane, terminalGlass(materials)).userData.side = side;
      const corners = triangle.map(([x, y]): Point => [x, y, z + WINDOW.frameFromWall]);
      addBeamsAround(frames, corners, facade.frame_width);
    }
  }
  addFrontageFrames(frames, detail);
  frames.finish('landside-frames-and-louvers');
  return group;
}

function claddingOutline({ side, u_min, u_max, bottom, top }: FacadeRegion): Shape {
  // Lets one outline serve both sides by mirroring it. For a left region from 0 to 20, the top
  // edge stops at x = 5 and curves down to x = 0, 4 m below the top; for a right region from 60 to
  // 80 it stops at 75 and curves down at 80.
  const [outer, inner] = side === 'left' ? [u_min, u_max] : [u_max, u_min];
  return new Shape()
    .moveTo(outer, bottom)
    .lineTo(inner, bottom)
    .lineTo(inner, top)
    .lineTo(outer + Math.sign(inner - outer) * CLADDING.cornerWidth, top)
    .quadraticCurveTo(outer, top, outer, top - CLADDING.cornerHeight);
}

function windowTriangles({ u_min, u_max, count, window_bottom, window_top }: FacadeRegion): FaceOutline[] {
  // A region from 0 to 30 with a count of 3 has bays of 10 m; the first triangle stands on 2 to 8
  // and peaks at 5.
  return segmentsOf(evenlySpaced(u_min, u_max, count)).map(([left, right]) => [
    [left + WINDOW.bayEndGap, window_bottom],
    [right - WINDOW.bayEndGap, window_bottom],
    [(left + right) / 2, window_top],
  ]);
}

function addFrontageFrames(frames: BeamBatch, detail: HallDetail): void {
  const { fromWall, spacing, post, rail } = FRONTAGE_FRAME;
  // The shift in front of the wall is made along the scene's z, before the ends are converted to
  // terminal coordinates.
  const [west, east] = frontageEnds(detail, fromWall);
  const { length, toWorld } = planLine(west, east);
  function frontPoint(along: number, height: number): Point {
    const [x, z] = toWorld(along);
    return [x, height, z];
  }
  for (const { bottom, top } of detail.frontage_glazing) {
    for (const along of evenlySpacedWithMaxGap(0, length, spacing))
      frames.beam(frontPoint(along, bottom), frontPoint(along, top), post);
    for (const height of [bottom, top]) frames.beam(frontPoint(0, height), frontPoint(length, height), rail);
  }
}
