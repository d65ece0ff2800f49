/*
 * Turns the paths of enclosed bridges into instanced ground supports. A first pass over the
 * bridges collects positions and part matrices, and only then is one instanced mesh requested for
 * each list in `SupportParts`, so the matrices must be complete before the meshes are made. Each
 * support has a matrix of its own at height 0 with a scale of 1, and its parts are placed relative
 * to it, so their sizes and heights stay in metres. The two position lists are shared by all
 * bridges of a call and also end up in the group's `userData`.
 */
import { CylinderGeometry, Group, type Matrix4, MeshStandardMaterial, type Object3D } from 'three';
import { isPlanPoint, type PlanLine, type PlanPoint, planLinesOfSegments } from '../../../core/plan';
import type { Point } from '../../../scene/blocks/geometry/merged-shapes';
import { BOTH_SIDES } from '../../../scene/blocks/geometry/scene-objects';
import { surfaceLayerHeights } from '../../../scene/blocks/geometry/surface-geometry';
import { addInstancedMesh, boxInstanceMatrix, UNIT_BOX } from '../kit/instances';
import { createPlainMaterial, type KaohsiungMaterials } from '../materials';
import { type KaohsiungBridge, VISUAL_ESTIMATE } from '../scene-data';
import { type EnclosedBridge, isDrawableEnclosedBridge } from './enclosed-bridge';

const GROUND_Y = surfaceLayerHeights.apron;
// Sizes of the supports, estimated from photographs. All but the shares are metres.
const MIN_SUPPORTED_Y = 1.5;
const MIN_SUPPORT_SPACING_M = 1;
const CROSS_BEAM = { extraWidth: 0.12, height: 0.28, depth: 0.85 };
const FIXED = { footing: 1.6, footingHeight: 0.24, column: 0.62 };
const MOBILE = { minSegment: 0.1, maxSetback: 2.4, setbackShare: 0.3 };
const CHASSIS = { extraWidth: 0.65, height: 0.24, depth: 1, y: GROUND_Y + 0.6 };
/**
 * `footY` equals the top of the chassis, whose centre is 0.6 above the ground and whose half
 * height is 0.12. Change it together with `CHASSIS`, or the pistons float above the chassis or
 * sink into it.
 */
const PISTON = { footY: GROUND_Y + 0.72, thickness: 0.24, sleeve: 0.42, sleeveShare: 0.6, offsetShare: 0.32 };
const WHEEL = { radius: 0.32, width: 0.24, wallDistance: 0.16, sides: 12 };

type SupportParts = Record<'fixedFrames' | 'mobileFrames' | 'pistons' | 'chassis' | 'wheels', Matrix4[]>;

/** Builds a column below each bend of a bridge, and a support on wheels near its end. */
export function buildBridgeGroundSupports(
  parent: Object3D,
  bridges: readonly KaohsiungBridge[],
  { building }: KaohsiungMaterials,
): Group {
  const parts: SupportParts = { fixedFrames: [], mobileFrames: [], pistons: [], chassis: [], wheels: [] };
  // Fixed and mobile supports are compared only with their own kind, so a mobile one may stand
  // close to a fixed one. Where bridges share a bend, the first bridge in the list determines the
  // support's height, width and direction.
  const [fixedPositions, mobilePositions]: PlanPoint[][] = [[], []];
  for (const bridge of bridges.filter(isDrawableEnclosedBridge)) {
    const { points, base_height: base } = bridge;
    // The height limit also keeps the posts from getting a negative length: at a base of 1.5 the
    // pistons end at 1.22, still above their foot if the apron lies near 0. Two points or more
    // guarantee the last segment that is popped below.
    if (base <= MIN_SUPPORTED_Y || points.length < 2 || !points.every(isPlanPoint)) continue;
    const segments = planLinesOfSegments(points);
    const lastSegment = segments.pop()!;
    // With the last segment removed, the ends of the others are exactly the bends. A support takes
    // the direction of the segment that leads to its bend. A bridge of two points has no bend and
    // gets only a mobile support.
    segments.forEach((segment, i) => {
      if (addPositionIfFree(fixedPositions, points[i + 1]))
        addFixedSupport(parts, createSupportMatrix(points[i + 1], segment), bridge);
    });
    // Short segments use the share, so that the support stays on the segment: 5 m gives 1.5 m from
    // the end. From 8 m on, the maximum of 2.4 m applies.
    const distanceFromEnd = Math.min(MOBILE.maxSetback, MOBILE.setbackShare * lastSegment.length);
    const position = lastSegment.toWorld(lastSegment.length - distanceFromEnd);
    if (addPositionIfFree(mobilePositions, position))
      addMobileSupport(parts, createSupportMatrix(position, lastSegment), bridge);
  }

  const group = new Group();
  const steel = new MeshStandardMaterial({ color: 0x737d80, roughness: 0.6, metalness: 0.45 });
  // The cylinder's axis is turned from y to x, across the bridge. Radius and length are 1, so an
  // instance is scaled by its radius, not its diameter.
  const wheel = new CylinderGeometry(1, 1, 1, WHEEL.sides).rotateZ(Math.PI / 2);
  const fixedFrames = addInstancedMesh(group, 'bridge-support-frames', UNIT_BOX, building, parts.fixedFrames);
  addInstancedMesh(group, 'bridge-mobile-frames', UNIT_BOX, building, parts.mobileFrames);
  addInstancedMesh(group, 'bridge-lift-pistons', UNIT_BOX, steel, parts.pistons);
  addInstancedMesh(group, 'bridge-wheel-chassis', UNIT_BOX, createPlainMaterial(0xd5ae3e, 0.85), parts.chassis);
  addInstancedMesh(group, 'bridge-support-wheels', wheel, createPlainMaterial(0x282c2d, 1), parts.wheels);
  for (const mesh of group.children) {
    // movable boarding bridges hide the meshes with this flag, and have wheels of their own
    if (mesh !== fixedFrames) mesh.userData.boardingBridgeStaticEnd = true;
  }
  group.name = 'bridge-ground-supports';
  group.userData = {
    status: VISUAL_ESTIMATE,
    basis: 'Official KHH bridge replacement photos 1/2; author-estimated support placement and dimensions',
    gateAssignment: 'unknown',
    fixedPositions,
    mobilePositions,
  };
  // The group is returned even when it is empty and has no parent.
  if (group.children.length > 0) parent.add(group);
  return group;
}

/** Adds a position to the list, unless there is already a support near it. Returns whether it was added. */
function addPositionIfFree(positions: PlanPoint[], position: PlanPoint): boolean {
  // The limit is inclusive: a position exactly 1 m from an earlier one is refused.
  if (positions.some(([x, z]) => Math.hypot(x - position[0], z - position[1]) <= MIN_SUPPORT_SPACING_M)) return false;
  positions.push(position);
  return true;
}

/** Returns the matrix of a support at a point, turned into the direction of the bridge there. */
const createSupportMatrix = ([x, z]: PlanPoint, { ux, uz }: PlanLine): Matrix4 =>
  boxInstanceMatrix(x, 0, z, 1, 1, 1, Math.atan2(ux, uz));

/** Returns the matrix of a part. Its centre and size are relative to the support: x across the bridge, z along it. */
const createPartMatrix = (support: Matrix4, centre: Point, size: Point): Matrix4 =>
  boxInstanceMatrix(...centre, ...size).premultiply(support);

/**
 * `foot` and `top` are heights in the scene, and `top` must be greater. A foot at 0.72 and a top
 * at 3.72 give a post 3 m high, centred at 2.22.
 */
const createPostMatrix = (support: Matrix4, across: number, foot: number, top: number, thickness: number) =>
  createPartMatrix(support, [across, (foot + top) / 2, 0], [thickness, top - foot, thickness]);

/**
 * The top of the beam touches the underside of the bridge. With a base of 4 it reaches from 3.72
 * to 4, and posts therefore end at the base minus the beam's height.
 */
const createCrossBeamMatrix = (support: Matrix4, { width, base_height: base }: EnclosedBridge) =>
  createPartMatrix(
    support,
    [0, base - CROSS_BEAM.height / 2, 0],
    [width + CROSS_BEAM.extraWidth, CROSS_BEAM.height, CROSS_BEAM.depth],
  );

function addFixedSupport({ fixedFrames }: SupportParts, support: Matrix4, bridge: EnclosedBridge): void {
  const footingTop = GROUND_Y + FIXED.footingHeight;
  fixedFrames.push(
    createPostMatrix(support, 0, GROUND_Y, footingTop, FIXED.footing),
    createPostMatrix(support, 0, footingTop, bridge.base_height - CROSS_BEAM.height, FIXED.column),
    createCrossBeamMatrix(support, bridge),
  );
}

function addMobileSupport(
  { mobileFrames, pistons, chassis, wheels }: SupportParts,
  support: Matrix4,
  bridge: EnclosedBridge,
): void {
  const { width } = bridge;
  const top = bridge.base_height - CROSS_BEAM.height;
  // The thicker sleeve covers the lower 60% of a piston. With a base of 4 and the ground at 0, the
  // piston runs from 0.72 to 3.72 and its sleeve ends at 2.52.
  const sleeveTop = PISTON.footY + PISTON.sleeveShare * (top - PISTON.footY);
  chassis.push(
    createPartMatrix(support, [0, CHASSIS.y, 0], [width + CHASSIS.extraWidth, CHASSIS.height, CHASSIS.depth]),
  );
  mobileFrames.push(createCrossBeamMatrix(support, bridge));
  for (const side of BOTH_SIDES) {
    const across = side * PISTON.offsetShare * width;
    pistons.push(createPostMatrix(support, across, PISTON.footY, top, PISTON.thickness));
    mobileFrames.push(createPostMatrix(support, across, PISTON.footY, sleeveTop, PISTON.sleeve));
    // Offsets of one radius make the two wheels of a side touch below the middle of the support.
    for (const along of [-WHEEL.radius, WHEEL.radius]) {
      // The hub is one radius above the ground, so the wheel rests on the apron. For a bridge 3 m
      // wide, it is 1.66 m from the centre line.
      const hub: Point = [side * (width / 2 + WHEEL.wallDistance), GROUND_Y + WHEEL.radius, along];
      wheels.push(createPartMatrix(support, hub, [WHEEL.width, WHEEL.radius, WHEEL.radius]));
    }
  }
}
