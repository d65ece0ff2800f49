import { CircleGeometry, type Group, type Material, MathUtils, type Object3D, Shape } from 'three';
import { evenlySpaced, segmentsOf } from '../../../core/plan';
import type { FaceOutline, Point } from '../../../scene/blocks/geometry/merged-shapes';
import { BOTH_SIDES } from '../../../scene/blocks/geometry/scene-objects';
import { type BeamBatch, createBeamBatch } from '../kit/instances';
import { addSolid, quadCorners, triangleGeometry } from '../kit/meshes';
import { extrudeAlongZ, faceAtZ, halfEllipse } from '../kit/profiles';
import { createPlainMaterial } from '../materials';
import type { KaohsiungFeature } from '../scene-data';
import { barrelSection } from './connector-barrel';
import { addAlignedBox, addFrameGroup } from './detail-frame';
import type { HallDimensions } from './hall-dimensions';
import { addNameSigns } from './name-signs';
import type { ConcourseWing, ConnectorDimensions } from './records';

// Metres and shares, estimated from photographs. `out` is the distance in front of a wall, towards the runway.
const RIDGE = { halfWidthShare: 0.133, belowCrown: 0.26, riseShare: 0.78, skirt: 0.7, pieces: 28 };
const SPINE = { out: 0.19, thickness: 0.32, foot: 1.8, trimOut: 0.38, postFoot: 2, post: 0.13 };
const DIAMOND = { y: 9.6, reachShare: 0.79 };
const PORTHOLE = { y: 5.3, radius: 0.62, sides: 16, offsetShare: 0.56 };
const WALL_OUT_M = 0.48;
const BAY = { halfWidthShare: 0.124, foot: 1, spring: 18.8, bend: 22.5, top: 24.1, corner: 3.4, depth: 10 };
const SHOULDER = { height: 12, y: 6.4, thickness: 0.32, out: -0.12, bayWidth: 6.4 };
const SHOULDER_TRIANGLE = { halfWidthShare: 0.39, foot: 7.3, apex: 12, out: 0.08 };
/** A strip of glass that runs up the barrel roof. The angles are those of the roof's arch. */
const ROOF_STRIP = {
  pieces: 5,
  out: 0.17,
  foot: { angle: 0.1, halfWidth: 0.32 },
  head: { angle: 1.09, halfWidth: 0.84 },
};
const TALL_WINDOW = {
  pitchShare: 0.382,
  halfWidthShare: 0.174,
  foot: 8.2,
  apexes: [18.7, 18.7, 20.7, 18.7, 18.7],
  out: 0.13,
};
const TALL_BARS = { at: [0.28, 0.54, 0.76], section: 0.12, upright: 0.1, belowApex: 0.2, out: 0.18 };
const GROUND_WINDOW = { pitch: 4, halfWidth: 1.45, foot: 1.2, head: 5.1, out: 0.13, mullionOut: 0.16, mullion: 0.1 };

type Exterior = { group: Object3D; beams: BeamBatch; cladding: Material; glazing: Material };

/**
 * Builds the terminal's side towards the runway after photographs, and the name signs. No material is shared with other
 * parts, and none glows at night.
 */
export function buildTerminalPhotoExterior(
  parent: Object3D,
  { concourse_detail: concourse }: KaohsiungFeature,
  connector: ConnectorDimensions | undefined,
  dimensions: HallDimensions | undefined,
): Group | undefined {
  if (!concourse || !connector || !dimensions?.revision) return undefined;
  const group = addFrameGroup(parent, 'international-terminal-photo-exterior', concourse.frame);
  const beams = createBeamBatch(group, createPlainMaterial(0x7f9293, 0.82));
  const airsideExterior = {
    group,
    beams,
    cladding: createPlainMaterial(0xd4d4c8, 0.82),
    glazing: createPlainMaterial(0x294553, 0.36),
  };
  for (const wing of concourse.wings) addRoofRidge(airsideExterior, wing);
  const [westWing, eastWing] = concourse.wings;
  const airsideWallV = Math.min(connector.v_min, dimensions.detail.connector_glazing.v) - WALL_OUT_M;
  if (eastWing) addWallBetweenWings(airsideExterior, westWing.u_max, eastWing.u_min, airsideWallV, connector);
  addNameSigns(group, beams, dimensions.detail, dimensions.revision);
  beams.finish('exterior-mullions-and-sign-mounts');
  return group;
}

/**
 * Adds the raised ridge on a pier's roof. At the pier's end it continues downwards as a spine with a diamond-shaped
 * window and two portholes.
 */
function addRoofRidge({ group, beams, cladding, glazing }: Exterior, wing: ConcourseWing): void {
  const { name, u_min, u_max, v_min, v_max } = wing;
  const [u, halfWidth] = [(u_min + u_max) / 2, RIDGE.halfWidthShare * (u_max - u_min)];
  const [left, right] = [u - halfWidth, u + halfWidth];
  const springY = wing.eaves_height + wing.roof_rise - RIDGE.belowCrown;
  const arch = halfEllipse(u, halfWidth, springY, RIDGE.riseShare * halfWidth).outline(RIDGE.pieces);
  const ridgeFoot = springY - RIDGE.skirt;
  const ridge = extrudeAlongZ([[left, ridgeFoot], ...arch, [right, ridgeFoot]], v_min, v_max - v_min);
  addSolid(group, `raised-longitudinal-ridge-${name}`, ridge, cladding);
  const spineSize: Point = [2 * halfWidth, springY - SPINE.foot, SPINE.thickness];
  const spineCentre: Point = [u, (springY + SPINE.foot) / 2, v_min - SPINE.out];
  addAlignedBox(group, `ridge-end-spine-${name}`, spineSize, spineCentre, cladding);

  const [windowV, halfDiagonal] = [v_min - SPINE.trimOut, DIAMOND.reachShare * halfWidth];
  const diamond: FaceOutline = [
    [u - halfDiagonal, DIAMOND.y],
    [u, DIAMOND.y - halfDiagonal],
    [u + halfDiagonal, DIAMOND.y],
    [u, DIAMOND.y + halfDiagonal],
  ];
  addSolid(group, `wing-diamond-${name}`, faceAtZ(diamond, windowV, -1), glazing);
  for (const sign of BOTH_SIDES) {
    const postU = u + sign * halfWidth;
    beams.beam([postU, SPINE.postFoot, windowV], [postU, springY, windowV], SPINE.post);
    const disc = new CircleGeometry(PORTHOLE.radius, PORTHOLE.sides).rotateY(Math.PI);
    const porthole = addSolid(group, `end-porthole-${name}${sign}`, disc, glazing);
    porthole.position.set(u + sign * PORTHOLE.offsetShare * halfWidth, PORTHOLE.y, windowV);
  }
}

/** Adds the wall between the piers. It lies in the plane v = `wallV`, from u = `west` to u = `east`. */
function addWallBetweenWings(
  { group, beams, cladding, glazing }: Exterior,
  west: number,
  east: number,
  wallV: number,
  connector: ConnectorDimensions,
): void {
  const [middle, half] = [(west + east) / 2, BAY.halfWidthShare * (east - west)];
  const [left, right] = [middle - half, middle + half];
  const bay = new Shape()
    .moveTo(left, BAY.foot)
    .lineTo(right, BAY.foot)
    .lineTo(right, BAY.spring)
    .quadraticCurveTo(right, BAY.bend, right - BAY.corner, BAY.top)
    .lineTo(left + BAY.corner, BAY.top)
    .quadraticCurveTo(left, BAY.bend, left, BAY.spring);
  addSolid(group, 'airside-raised-central-bay', extrudeAlongZ(bay, wallV, BAY.depth), cladding);

  const panes = [...buildTallWindows(beams, middle, half, wallV), ...buildGroundWindows(beams, west, east, wallV)];
  for (const [from, to] of [
    [west, left],
    [right, east],
  ]) {
    const centre: Point = [(from + to) / 2, SHOULDER.y, wallV - SHOULDER.out];
    addAlignedBox(group, 'airside-shoulder', [to - from, SHOULDER.height, SHOULDER.thickness], centre, cladding);
    const { halfWidthShare, foot, apex, out } = SHOULDER_TRIANGLE;
    for (const [a, b] of segmentsOf(evenlySpaced(from, to, Math.round((to - from) / SHOULDER.bayWidth)))) {
      const u = (a + b) / 2;
      panes.push(
        ...triangleCorners(u, halfWidthShare * (b - a), foot, apex, wallV - out),
        ...roofStripCorners(u, connector),
      );
    }
  }
  addSolid(group, 'runway-side-glazing', triangleGeometry(panes), glazing);
}

const triangleCorners = (middle: number, halfWidth: number, foot: number, apex: number, v: number): Point[] => [
  [middle + halfWidth, foot, v],
  [middle - halfWidth, foot, v],
  [middle, apex, v],
];

/** Returns the corners of a strip of glass that follows the curve of the barrel roof and widens towards the top. */
function roofStripCorners(u: number, connector: ConnectorDimensions): Point[] {
  const { pieces, out, foot, head } = ROOF_STRIP;
  const roof = barrelSection(connector);
  const crossLines = evenlySpaced(0, 1, pieces).map((share) => {
    const [v, y] = roof.pointAt(MathUtils.lerp(foot.angle, head.angle, share));
    const halfWidth = MathUtils.lerp(foot.halfWidth, head.halfWidth, share);
    return { left: [u - halfWidth, y, v - out], right: [u + halfWidth, y, v - out] } as const;
  });
  return segmentsOf(crossLines).flatMap(([low, high]) => quadCorners(low.right, low.left, high.left, high.right));
}

/** Returns the corners of the triangular windows in the raised central bay, and adds their bars. */
function buildTallWindows(beams: BeamBatch, middle: number, bayHalfWidth: number, wallV: number): Point[] {
  const { pitchShare, halfWidthShare, foot, apexes, out } = TALL_WINDOW;
  const halfWidth = halfWidthShare * bayHalfWidth;
  const barV = wallV - TALL_BARS.out;
  return apexes.flatMap((apex, i) => {
    const u = middle + pitchShare * bayHalfWidth * (i - (apexes.length - 1) / 2);
    for (const share of TALL_BARS.at) {
      const [y, halfLength] = [foot + share * (apex - foot), halfWidth * (1 - share)];
      beams.beam([u - halfLength, y, barV], [u + halfLength, y, barV], TALL_BARS.section);
    }
    beams.beam([u, foot, barV], [u, apex - TALL_BARS.belowApex, barV], TALL_BARS.upright);
    return triangleCorners(u, halfWidth, foot, apex, wallV - out);
  });
}

/** Returns the corners of the windows on the ground floor, and adds their mullions. */
function buildGroundWindows(beams: BeamBatch, west: number, east: number, wallV: number): Point[] {
  const { pitch, halfWidth, foot, head, out, mullionOut, mullion } = GROUND_WINDOW;
  const bays = segmentsOf(evenlySpaced(west, east, Math.floor((east - west) / pitch)));
  return bays.flatMap(([bayWest, bayEast]) => {
    const middle = (bayWest + bayEast) / 2;
    const [left, right] = [middle - halfWidth, middle + halfWidth];
    const [paneV, mullionV] = [wallV - out, wallV - mullionOut];
    beams.beam([middle, foot, mullionV], [middle, head, mullionV], mullion);
    return quadCorners([right, foot, paneV], [left, foot, paneV], [left, head, paneV], [right, head, paneV]);
  });
}
