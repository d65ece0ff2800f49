import { type Group, type Object3D, Shape } from 'three';
import { evenlySpaced, planLine, segmentsOf } from '../../../core/plan';
import type { FaceOutline, Point } from '../../../scene/blocks/geometry/merged-shapes';
import { addGroup } from '../../../scene/blocks/geometry/scene-objects';
import { type BeamBatch, createBeamBatch } from '../kit/instances';
import { addSolid } from '../kit/meshes';
import { addBeamsAround, evenlySpacedAtMost, extrudeAlongZ, faceAtZ } from '../kit/profiles';
import type { KaohsiungMaterials } from '../materials';
import { buildArchedUpperHall } from './arched-upper-hall';
import { frontageEnds, type HallDetail, ROUNDED_FRONT, rearRoofV } from './hall-dimensions';
import { terminalGlass } from './materials';
import type { FacadeDimensions, FacadeRegion } from './records';
import { buildHallShoulderRoofs, buildRoundedNoseUpperHall } from './rounded-nose';

// Metres. `out` is measured from the wall that carries the part.
const CLADDING = { thickness: 0.3, cornerWidth: 5, cornerHeight: 4 };
const WINDOW = { bayEndGap: 2, out: 0.19, frameOut: 0.27 };
const FRONTAGE_FRAME = { out: 0.26, spacing: 6, post: 0.2, rail: 0.18 };

/**
 * Builds the hall's side towards the road as photographs show it. `hall` must be a group with (u, height, v)
 * coordinates.
 */
export function buildLandsidePhotoCorrection(
  hall: Object3D,
  detail: HallDetail,
  revision: FacadeDimensions,
  materials: KaohsiungMaterials,
): Group {
  const group = addGroup(hall, 'landside-photo-correction');
  const frames = createBeamBatch(group, materials.building);
  if (revision.upper_profile === ROUNDED_FRONT) {
    const body = { ...detail, upper_v_min: rearRoofV(detail), skylight_front_v: detail.upper_v_min };
    buildRoundedNoseUpperHall(group, body, revision, materials);
    buildHallShoulderRoofs(group, detail, revision, materials);
  } else {
    buildArchedUpperHall(group, frames, detail, revision, materials);
  }

  let windows = 0;
  for (const region of revision.regions) {
    const { side, v } = region;
    const panel = extrudeAlongZ(claddingOutline(region), v - CLADDING.thickness / 2, CLADDING.thickness);
    addSolid(group, `side-cladding-${side}`, panel, materials.roof);
    for (const triangle of windowTriangles(region)) {
      const pane = faceAtZ(triangle, v + WINDOW.out, 1);
      addSolid(group, `landside-triangle-${windows++}`, pane, terminalGlass(materials)).userData.side = side;
      const corners = triangle.map(([u, y]): Point => [u, y, v + WINDOW.frameOut]);
      addBeamsAround(frames, corners, revision.frame_width);
    }
  }
  addFrontageFrames(frames, detail);
  frames.finish('landside-frames-and-louvers');
  return group;
}

function claddingOutline({ side, u_min, u_max, bottom, top }: FacadeRegion): Shape {
  const [outer, inner] = side === 'left' ? [u_min, u_max] : [u_max, u_min];
  return new Shape()
    .moveTo(outer, bottom)
    .lineTo(inner, bottom)
    .lineTo(inner, top)
    .lineTo(outer + Math.sign(inner - outer) * CLADDING.cornerWidth, top)
    .quadraticCurveTo(outer, top, outer, top - CLADDING.cornerHeight);
}

function windowTriangles({ u_min, u_max, count, window_bottom, window_top }: FacadeRegion): FaceOutline[] {
  return segmentsOf(evenlySpaced(u_min, u_max, count)).map(([left, right]) => [
    [left + WINDOW.bayEndGap, window_bottom],
    [right - WINDOW.bayEndGap, window_bottom],
    [(left + right) / 2, window_top],
  ]);
}

function addFrontageFrames(frames: BeamBatch, detail: HallDetail): void {
  const { out, spacing, post, rail } = FRONTAGE_FRAME;
  const [west, east] = frontageEnds(detail, out);
  const { length, toWorld } = planLine(west, east);
  function frontPoint(along: number, height: number): Point {
    const [u, v] = toWorld(along);
    return [u, height, v];
  }
  for (const { bottom, top } of detail.frontage_glazing) {
    for (const along of evenlySpacedAtMost(0, length, spacing))
      frames.beam(frontPoint(along, bottom), frontPoint(along, top), post);
    for (const height of [bottom, top]) frames.beam(frontPoint(0, height), frontPoint(length, height), rail);
  }
}
