import { CylinderGeometry, Group, type Matrix4, MeshStandardMaterial, type Object3D } from 'three';
import { isPlanPoint, type PlanLine, type PlanPoint, planLinesOf } from '../../../core/plan';
import type { Point } from '../../../scene/blocks/geometry/merged-shapes';
import { surfaceLayerHeights } from '../../../scene/blocks/geometry/surface-geometry';
import { addInstancedMesh, boxInstanceMatrix, UNIT_BOX } from '../kit/instances';
import { type KaohsiungMaterials, plainMaterial } from '../materials';
import { type KaohsiungBridge, VISUAL_ESTIMATE } from '../scene-data';
import { type EnclosedBridge, isEnclosed } from './enclosed-bridge';

// Metres, estimated from photographs.
const GROUND_Y = surfaceLayerHeights.apron;
const LOWEST_SUPPORTED_M = 1.5;
const SAME_SUPPORT_M = 1;
const CROSS_BEAM = { wider: 0.12, height: 0.28, depth: 0.85 };
const FIXED = { footing: 1.6, footingHeight: 0.24, column: 0.62 };
const MOBILE = { shortestSegment: 0.1, maxBack: 2.4, shareBack: 0.3 };
const CHASSIS = { wider: 0.65, height: 0.24, depth: 1, y: GROUND_Y + 0.6 };
const PISTON = { footY: GROUND_Y + 0.72, side: 0.24, sleeve: 0.42, sleeveShare: 0.6, asideShare: 0.32 };
const WHEEL = { radius: 0.32, width: 0.24, outside: 0.16, sides: 12 };

type Members = Record<'fixed' | 'mobile' | 'pistons' | 'chassis' | 'wheels', Matrix4[]>;
/** A unit shape in the frame of a support: x runs across the bridge, z along it. */
type Placer = (centre: Point, size: Point) => Matrix4;

/** A column under each bend of a bridge, and a wheeled lift near its end. */
export function buildBridgeGroundSupports(
  parent: Object3D,
  bridges: readonly KaohsiungBridge[],
  { building }: KaohsiungMaterials,
): Group {
  const members: Members = { fixed: [], mobile: [], pistons: [], chassis: [], wheels: [] };
  const [fixedPositions, mobilePositions]: PlanPoint[][] = [[], []];
  for (const bridge of bridges.filter(isEnclosed)) {
    const { points, base_height: base } = bridge;
    if (base <= LOWEST_SUPPORTED_M || points.length < 2 || !points.every(isPlanPoint)) continue;
    const segments = planLinesOf(points);
    const last = segments.pop()!;
    segments.forEach((arriving, i) => {
      if (claim(fixedPositions, points[i + 1])) addFixed(members, placerAt(points[i + 1], arriving), bridge);
    });
    if (last.length < MOBILE.shortestSegment) continue;
    const place = last.toWorld(last.length - Math.min(MOBILE.maxBack, MOBILE.shareBack * last.length));
    if (claim(mobilePositions, place)) addMobile(members, placerAt(place, last), bridge);
  }

  const group = new Group();
  const steel = new MeshStandardMaterial({ color: 0x737d80, roughness: 0.6, metalness: 0.45 });
  const wheel = new CylinderGeometry(1, 1, 1, WHEEL.sides).rotateZ(Math.PI / 2);
  const fixed = addInstancedMesh(group, 'bridge-support-frames', UNIT_BOX, building, members.fixed);
  addInstancedMesh(group, 'bridge-mobile-frames', UNIT_BOX, building, members.mobile);
  addInstancedMesh(group, 'bridge-lift-pistons', UNIT_BOX, steel, members.pistons);
  addInstancedMesh(group, 'bridge-wheel-chassis', UNIT_BOX, plainMaterial(0xd5ae3e, 0.85), members.chassis);
  addInstancedMesh(group, 'bridge-support-wheels', wheel, plainMaterial(0x282c2d, 1), members.wheels);
  for (const mesh of group.children) {
    if (mesh !== fixed) mesh.userData.boardingBridgeStaticEnd = true; // the moving ends bring their own wheels
  }
  group.name = 'bridge-ground-supports';
  group.userData = {
    status: VISUAL_ESTIMATE,
    basis: 'Official KHH bridge replacement photos 1/2; author-estimated support placement and dimensions',
    gateAssignment: 'unknown',
    fixedPositions,
    mobilePositions,
  };
  if (group.children.length > 0) parent.add(group);
  return group;
}

/** Adds the place to the list, unless a support stands there already. */
function claim(taken: PlanPoint[], place: PlanPoint): boolean {
  if (taken.some(([x, z]) => Math.hypot(x - place[0], z - place[1]) <= SAME_SUPPORT_M)) return false;
  taken.push(place);
  return true;
}

function placerAt([x, z]: PlanPoint, { ux, uz }: PlanLine): Placer {
  const frame = boxInstanceMatrix(x, 0, z, 1, 1, 1, Math.atan2(ux, uz));
  return (centre, size) => boxInstanceMatrix(...centre, ...size).premultiply(frame);
}

const post = (place: Placer, across: number, foot: number, top: number, side: number) =>
  place([across, (foot + top) / 2, 0], [side, top - foot, side]);

const crossBeam = (place: Placer, { width, base_height: base }: EnclosedBridge) =>
  place([0, base - CROSS_BEAM.height / 2, 0], [width + CROSS_BEAM.wider, CROSS_BEAM.height, CROSS_BEAM.depth]);

function addFixed({ fixed }: Members, place: Placer, bridge: EnclosedBridge): void {
  const footingTop = GROUND_Y + FIXED.footingHeight;
  fixed.push(
    post(place, 0, GROUND_Y, footingTop, FIXED.footing),
    post(place, 0, footingTop, bridge.base_height - CROSS_BEAM.height, FIXED.column),
    crossBeam(place, bridge),
  );
}

function addMobile({ mobile, pistons, chassis, wheels }: Members, place: Placer, bridge: EnclosedBridge): void {
  const { width } = bridge;
  const top = bridge.base_height - CROSS_BEAM.height;
  const sleeveTop = PISTON.footY + PISTON.sleeveShare * (top - PISTON.footY);
  chassis.push(place([0, CHASSIS.y, 0], [width + CHASSIS.wider, CHASSIS.height, CHASSIS.depth]));
  mobile.push(crossBeam(place, bridge));
  for (const side of [-1, 1]) {
    const across = side * PISTON.asideShare * width;
    pistons.push(post(place, across, PISTON.footY, top, PISTON.side));
    mobile.push(post(place, across, PISTON.footY, sleeveTop, PISTON.sleeve));
    for (const along of [-WHEEL.radius, WHEEL.radius]) {
      const hub: Point = [side * (width / 2 + WHEEL.outside), GROUND_Y + WHEEL.radius, along];
      wheels.push(place(hub, [WHEEL.width, WHEEL.radius, WHEEL.radius]));
    }
  }
}
