/*
 * Builds ridges on the concourse wings, the wall between the first two wings, and the name signs,
 * in one group. x and z are the records' u and v, so the runway lies towards smaller z, and "in
 * front of" a wall means subtracting from z. `buildTerminalPhotoExterior` checks the records, then
 * hands the same materials and beam batch to the helpers. Each helper adds its solids at once but
 * leaves its bars in the batch, which is finished last. Flat panes list their corners so that they
 * face −z.
 */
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

// Metres and shares, estimated from photographs. `fromWall` is the distance in front of a wall, towards the runway.
const RIDGE = { halfWidthShare: 0.133, belowCrown: 0.26, riseShare: 0.78, skirt: 0.7, pieces: 28 };
/**
 * The spine's front is 0.19 + 0.32 / 2 = 0.35 m in front of the wing's end. The trim, at 0.38 m,
 * clears it by 3 cm.
 */
const SPINE = { fromWall: 0.19, thickness: 0.32, foot: 1.8, trimFromWall: 0.38, postFoot: 2, post: 0.13 };
const DIAMOND = { y: 9.6, reachShare: 0.79 };
const PORTHOLE = { y: 5.3, radius: 0.62, sides: 16, offsetShare: 0.56 };
const WALL_FROM_CONNECTOR_M = 0.48;
/**
 * `spring` is where the straight sides end. From there each upper corner curves inwards by
 * `corner` to reach `top`, with `bend` as the height of the curve's control point.
 */
const BAY = { halfWidthShare: 0.124, foot: 1, spring: 18.8, bend: 22.5, top: 24.1, corner: 3.4, depth: 10 };
/**
 * The negative `fromWall` sets the box back, but its thickness brings its front to 0.04 m before
 * the wall line. The triangles at 0.08 m and the ground windows at 0.13 m therefore stay visible.
 */
const SHOULDER = { height: 12, y: 6.4, thickness: 0.32, fromWall: -0.12, bayWidth: 6.4 };
const SHOULDER_TRIANGLE = { halfWidthShare: 0.39, footY: 7.3, apexY: 12, fromWall: 0.08 };
/**
 * A strip of glass that runs up the barrel roof. `angle` is a position on the roof's arch: 0 at its foot, π/2 at its
 * top.
 */
const ROOF_STRIP = {
  pieces: 5,
  fromRoof: 0.17,
  foot: { angle: 0.1, halfWidth: 0.32 },
  head: { angle: 1.09, halfWidth: 0.84 },
};
/**
 * The outer windows reach 2 × 0.382 + 0.174 = 0.938 of the bay's half width, so the five fit
 * inside it. A window is 0.348 wide at a pitch of 0.382, which leaves a narrow gap between
 * neighbours.
 */
const TALL_WINDOW = {
  pitchShare: 0.382,
  halfWidthShare: 0.174,
  footY: 8.2,
  apexYs: [18.7, 18.7, 20.7, 18.7, 18.7],
  fromWall: 0.13,
};
const TALL_BARS = { heightShares: [0.28, 0.54, 0.76], section: 0.12, upright: 0.1, belowApex: 0.2, fromWall: 0.18 };
const GROUND_WINDOW = {
  pitch: 4,
  halfWidth: 1.45,
  footY: 1.2,
  topY: 5.1,
  fromWall: 0.13,
  mullionFromWall: 0.16,
  mullion: 0.1,
};

type Exterior = { group: Object3D; beams: BeamBatch; cladding: Material; glazing: Material };

/**
 * Builds the name signs, and the terminal's side towards the runway as photographs show it. Their materials are not
 * shared with other parts, and don't glow at night.
 */
export function buildTerminalPhotoExterior(
  parent: Object3D,
  { concourse_detail: concourse }: KaohsiungFeature,
  connector: ConnectorDimensions | undefined,
  dimensions: HallDimensions | undefined,
): Group | undefined {
  // Leaves before the group is made, so `parent` gets no empty group. The name signs are left out
  // too in that case.
  if (!concourse || !connector || !dimensions?.revision) return undefined;
  const { detail, revision: facade } = dimensions;
  // The connector and the signs are placed in the concourse's frame as well, so their records have
  // to use the same origin and axes.
  const group = addFrameGroup(parent, 'international-terminal-photo-exterior', concourse.frame);
  const beams = createBeamBatch(group, createPlainMaterial(0x7f9293, 0.82));
  const airsideExterior = {
    group,
    beams,
    cladding: createPlainMaterial(0xd4d4c8, 0.82),
    glazing: createPlainMaterial(0x294553, 0.36),
  };
  for (const wing of concourse.wings) addRoofRidge(airsideExterior, wing);
  // Relies on the order of the list: the western wing first, the eastern second. Further wings
  // would get a ridge, but no wall.
  const [westWing, eastWing] = concourse.wings;
  // The smaller v is nearer the runway, so the wall stands in front of both the connector and its
  // glazing. With 100 and 99.5, it is at 99.02.
  const airsideWallZ = Math.min(connector.v_min, detail.connector_glazing.v) - WALL_FROM_CONNECTOR_M;
  if (eastWing) addWallBetweenWings(airsideExterior, westWing.u_max, eastWing.u_min, airsideWallZ, connector);
  addNameSigns(group, beams, detail, facade);
  // Must follow the ridges, the wall and the signs, because they all add beams to this batch.
  beams.finish('exterior-mullions-and-sign-mounts');
  return group;
}

/**
 * Adds the raised ridge on the roof of a concourse wing. At the wing's end it continues downwards as a spine with a
 * diamond-shaped window and two portholes.
 */
function addRoofRidge({ group, beams, cladding, glazing }: Exterior, wing: ConcourseWing): void {
  const { name, u_min, u_max, v_min, v_max } = wing;
  const [x, halfWidth] = [(u_min + u_max) / 2, RIDGE.halfWidthShare * (u_max - u_min)];
  const [left, right] = [x - halfWidth, x + halfWidth];
  // The ridge's arch starts slightly below the crown of the wing's roof, and its sides go down
  // another 0.7 m. This closes the gap where the roof curves away from the crown.
  const springY = wing.eaves_height + wing.roof_rise - RIDGE.belowCrown;
  const arch = halfEllipse(x, halfWidth, springY, RIDGE.riseShare * halfWidth).outline(RIDGE.pieces);
  const ridgeFoot = springY - RIDGE.skirt;
  const ridge = extrudeAlongZ([[left, ridgeFoot], ...arch, [right, ridgeFoot]], v_min, v_max - v_min);
  addSolid(group, `raised-longitudinal-ridge-${name}`, ridge, cladding);
  const spineSize: Point = [2 * halfWidth, springY - SPINE.foot, SPINE.thickness];
  const spineCentre: Point = [x, (springY + SPINE.foot) / 2, v_min - SPINE.fromWall];
  addAlignedBox(group, `ridge-end-spine-${name}`, spineSize, spineCentre, cladding);

  // The diamond scales with the ridge. A half width of 4 m gives a half diagonal of 3.16 m, so it
  // reaches from y = 6.44 to 12.76.
  const [windowZ, halfDiagonal] = [v_min - SPINE.trimFromWall, DIAMOND.reachShare * halfWidth];
  const diamond: FaceOutline = [
    [x - halfDiagonal, DIAMOND.y],
    [x, DIAMOND.y - halfDiagonal],
    [x + halfDiagonal, DIAMOND.y],
    [x, DIAMOND.y + halfDiagonal],
  ];
  addSolid(group, `wing-diamond-${name}`, faceAtZ(diamond, windowZ, -1), glazing);
  for (const sign of BOTH_SIDES) {
    const postX = x + sign * halfWidth;
    beams.beam([postX, SPINE.postFoot, windowZ], [postX, springY, windowZ], SPINE.post);
    // A circle faces +z at first, so half a turn points it at the runway. Turning the geometry
    // leaves the mesh free to be just moved into place.
    const disc = new CircleGeometry(PORTHOLE.radius, PORTHOLE.sides).rotateY(Math.PI);
    const porthole = addSolid(group, `end-porthole-${name}${sign}`, disc, glazing);
    porthole.position.set(x + sign * PORTHOLE.offsetShare * halfWidth, PORTHOLE.y, windowZ);
  }
}

/** Adds the wall between the two wings. It runs from x = `west` to x = `east` at z = `wallZ`. */
function addWallBetweenWings(
  { group, beams, cladding, glazing }: Exterior,
  west: number,
  east: number,
  wallZ: number,
  connector: ConnectorDimensions,
): void {
  // With wings at x = 0 and 100, the bay has a half width of 12.4 m and reaches from 37.6 to 62.4.
  // The shoulders fill the rest on both sides.
  const [middle, half] = [(west + east) / 2, BAY.halfWidthShare * (east - west)];
  const [left, right] = [middle - half, middle + half];
  // The outline runs from the left foot round to the left spring, and the shape closes the last
  // side itself. The half width must exceed `corner`, or the top edge would run backwards; that
  // takes a gap of over 27.4 m between the wings.
  const bay = new Shape()
    .moveTo(left, BAY.foot)
    .lineTo(right, BAY.foot)
    .lineTo(right, BAY.spring)
    .quadraticCurveTo(right, BAY.bend, right - BAY.corner, BAY.top)
    .lineTo(left + BAY.corner, BAY.top)
    .quadraticCurveTo(left, BAY.bend, left, BAY.spring);
  addSolid(group, 'airside-raised-central-bay', extrudeAlongZ(bay, wallZ, BAY.depth), cladding);

  const tallWindows = listTallWindows(middle, half);
  const groundWindows = listGroundWindows(west, east);
  addTallWindowBars(beams, tallWindows, wallZ);
  addGroundWindowMullions(beams, groundWindows, wallZ);
  // Collects the corners of all the wall's glass, including the roof strips added below, so that
  // it becomes one mesh.
  const panes = [
    ...tallWindows.flatMap((window) => triangleCorners(window, wallZ - TALL_WINDOW.fromWall)),
    ...groundWindows.flatMap((middleX) => groundWindowCorners(middleX, wallZ - GROUND_WINDOW.fromWall)),
  ];
  for (const [from, to] of [
    [west, left],
    [right, east],
  ]) {
    const centre: Point = [(from + to) / 2, SHOULDER.y, wallZ - SHOULDER.fromWall];
    addAlignedBox(group, 'airside-shoulder', [to - from, SHOULDER.height, SHOULDER.thickness], centre, cladding);
    const { halfWidthShare, footY, apexY, fromWall } = SHOULDER_TRIANGLE;
    // Rounding keeps the bays close to 6.4 m: a shoulder of 37.6 m gets 6 bays of 6.27 m. Each bay
    // has one triangle and, above it, one roof strip.
    for (const [a, b] of segmentsOf(evenlySpaced(from, to, Math.round((to - from) / SHOULDER.bayWidth)))) {
      const middleX = (a + b) / 2;
      const triangle = { middleX, halfWidth: halfWidthShare * (b - a), footY, apexY };
      panes.push(...triangleCorners(triangle, wallZ - fromWall), ...roofStripCorners(middleX, connector));
    }
  }
  addSolid(group, 'runway-side-glazing', triangleGeometry(panes), glazing);
}

type TriangularWindow = Record<'middleX' | 'halfWidth' | 'footY' | 'apexY', number>;

/**
 * Right foot, left foot, apex is clockwise as seen from +z, so the front of the triangle faces the
 * runway. Swapping two corners would turn it round.
 */
const triangleCorners = ({ middleX, halfWidth, footY, apexY }: TriangularWindow, z: number): Point[] => [
  [middleX + halfWidth, footY, z],
  [middleX - halfWidth, footY, z],
  [middleX, apexY, z],
];

/** Returns the corners of a strip of glass that follows the curve of the barrel roof and widens towards the top. */
function roofStripCorners(middleX: number, connector: ConnectorDimensions): Point[] {
  const { pieces, fromRoof, foot, head } = ROOF_STRIP;
  const roof = barrelSection(connector);
  // Five pieces need six cross lines. At share 0.4 the angle is 0.496 and the half width 0.528 m.
  // The strip ends at 1.09, short of the roof's top at π/2.
  const crossLines = evenlySpaced(0, 1, pieces).map((share) => {
    const [z, y] = roof.pointAt(MathUtils.lerp(foot.angle, head.angle, share));
    const halfWidth = MathUtils.lerp(foot.halfWidth, head.halfWidth, share);
    return { left: [middleX - halfWidth, y, z - fromRoof], right: [middleX + halfWidth, y, z - fromRoof] } as const;
  });
  return segmentsOf(crossLines).flatMap(([low, high]) => quadCorners(low.right, low.left, high.left, high.right));
}

/** Returns the triangular windows in the raised central bay. */
function listTallWindows(bayMiddleX: number, bayHalfWidth: number): TriangularWindow[] {
  const { pitchShare, halfWidthShare, footY, apexYs } = TALL_WINDOW;
  // The offsets are symmetrical: −2, −1, 0, 1 and 2 pitches for five windows. The length of
  // `apexYs` sets their number, so a longer list needs a smaller pitch to stay within the bay.
  return apexYs.map((apexY, i) => ({
    middleX: bayMiddleX + pitchShare * bayHalfWidth * (i - (apexYs.length - 1) / 2),
    halfWidth: halfWidthShare * bayHalfWidth,
    footY,
    apexY,
  }));
}

function addTallWindowBars({ beam }: BeamBatch, windows: readonly TriangularWindow[], wallZ: number): void {
  const z = wallZ - TALL_BARS.fromWall;
  for (const { middleX, halfWidth, footY, apexY } of windows) {
    for (const share of TALL_BARS.heightShares) {
      // The triangle narrows evenly towards its apex, so a bar at share 0.54 has 0.46 of the width
      // at the foot. For an apex at 18.7 it lies at 8.2 + 0.54 × 10.5 = 13.87.
      const [y, halfLength] = [footY + share * (apexY - footY), halfWidth * (1 - share)];
      beam([middleX - halfLength, y, z], [middleX + halfLength, y, z], TALL_BARS.section);
    }
    // Stops just below the apex, where the pane is hardly wider than the bar.
    beam([middleX, footY, z], [middleX, apexY - TALL_BARS.belowApex, z], TALL_BARS.upright);
  }
}

/** Returns the x in the middle of each window on the ground floor. */
function listGroundWindows(west: number, east: number): number[] {
  // Rounding down makes each bay at least 4 m wide, so 98 m gives 24 bays of 4.08 m. Windows of
  // 2.9 m then have at least 1.1 m of wall between them.
  const bays = segmentsOf(evenlySpaced(west, east, Math.floor((east - west) / GROUND_WINDOW.pitch)));
  return bays.map(([bayWest, bayEast]) => (bayWest + bayEast) / 2);
}

function groundWindowCorners(middleX: number, z: number): Point[] {
  const { halfWidth, footY, topY } = GROUND_WINDOW;
  const [left, right] = [middleX - halfWidth, middleX + halfWidth];
  return quadCorners([right, footY, z], [left, footY, z], [left, topY, z], [right, topY, z]);
}

/**
 * The mullions use the same middles as the panes, and stand 3 cm in front of the glass.
 */
function addGroundWindowMullions({ beam }: BeamBatch, windowMiddles: readonly number[], wallZ: number): void {
  const { footY, topY, mullionFromWall, mullion } = GROUND_WINDOW;
  const z = wallZ - mullionFromWall;
  for (const x of windowMiddles) beam([x, footY, z], [x, topY, z], mullion);
}
