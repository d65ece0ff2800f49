/*
 * Builds each boarding bridge as a chain of sloping tunnels that ends in a cabin on wheels. Floor
 * heights are first spread along the whole line, then each stretch gets its tunnel and, at its
 * start, a rotunda. Tunnels and cabins are modelled around their own origin with x pointing
 * towards the aircraft, and their group is then moved and turned into place. The set of rotundas
 * is shared by all bridges of a call.
 */
import { CylinderGeometry, type Material, Mesh, type Object3D } from 'three';
import { distance, distancesAlong, type PlanPoint, range } from '../../../core/plan';
import { bridgeSegmentKey } from '../../../scene/blocks/airfield/bridge-keys';
import { addGroup, BOTH_SIDES } from '../../../scene/blocks/geometry/scene-objects';
import type { BridgeLine } from '../../../scene/contracts/scene-data';
import { box, type SongshanBuildTools } from '../build-tools';
import type { SongshanMaterials } from '../palette';

const DEFAULT_FLOOR_M = { terminal: 4.4, cabin: 3.8 };
const MIN_SEGMENT_M = 0.1;
const MIN_FRAMED_LENGTH_M = 10;

/**
 * Builds the boarding bridges in their rest position. While a movable bridge is shown, its code makes the last tunnel
 * and the cabin built here invisible. It finds them by their `userData`.
 */
export function buildSongshanBoardingBridges(
  gates: Object3D,
  bridges: readonly BridgeLine[],
  { mats }: Pick<SongshanBuildTools, 'mats'>,
): void {
  // Bridges that start or bend at the same place share one rotunda, which belongs to the group of
  // the first of them.
  const rotundas = new Set<string>();
  for (const bridge of bridges) {
    const { id, points, floor_height = DEFAULT_FLOOR_M.terminal, end_floor_height = DEFAULT_FLOOR_M.cabin } = bridge;
    if (points.length < 2) continue;
    const group = addGroup(gates, `Songshan boarding bridge ${id}`);
    Object.assign(group.userData, { bridgeId: id, floorHeight: floor_height, endFloorHeight: end_floor_height });
    const distances = distancesAlong(points);
    // If all points coincide the length is 0, and the 1 avoids dividing 0 by 0 below.
    const length = distances[points.length - 1] || 1;
    // The floor changes evenly with the distance covered, not per point. From 4.4 m to 3.8 m over
    // 30 m, a corner after 10 m lies at 4.2 m.
    const floorHeights = distances.map((along) => floor_height + ((end_floor_height - floor_height) * along) / length);

    for (let i = 1; i < points.length; i++) {
      addTunnel(group, points[i - 1], points[i], floorHeights[i - 1], floorHeights[i], mats);
      // Rounds to half metres, so (10.1, 5.2) and (10.2, 5.1) both become "20,10". Close points on
      // two sides of a rounding limit still get separate rotundas.
      const rotundaKey = points[i - 1].map((metres) => Math.round(metres * 2)).join();
      if (!rotundas.has(rotundaKey)) addRotunda(group, points[i - 1], floorHeights[i - 1], mats);
      rotundas.add(rotundaKey);
    }
    const cabin = addGroup(group);
    const [previous, last] = points.slice(-2);
    cabin.position.set(last[0], end_floor_height, last[1]);
    cabin.rotation.y = yawBetween(previous, last);
    cabin.userData.boardingBridgeStaticCabin = id;
    addCabinParts(cabin, end_floor_height, mats);
  }
}

/**
 * Negative because a positive turn about y leads from +x towards -z. A line towards +z gives -90
 * degrees.
 */
const yawBetween = (from: PlanPoint, to: PlanPoint) => -Math.atan2(to[1] - from[1], to[0] - from[0]);

function addTunnel(
  parent: Object3D,
  from: PlanPoint,
  to: PlanPoint,
  fromY: number,
  toY: number,
  mats: SongshanMaterials,
) {
  const horizontalLength = distance(from, to);
  // So short a stretch has no dependable direction.
  if (horizontalLength < MIN_SEGMENT_M) return;
  const tunnel = addGroup(parent);
  tunnel.position.set((from[0] + to[0]) / 2, (fromY + toY) / 2, (from[1] + to[1]) / 2);
  // With this order the tunnel is first tilted about its own z axis and then turned about the
  // vertical, so the slope follows its direction.
  tunnel.rotation.set(0, yawBetween(from, to), Math.atan2(toY - fromY, horizontalLength), 'YZX');
  tunnel.userData.boardingSegment = bridgeSegmentKey(from, to);

  const { white } = mats;
  // The length along the slope, so that tilted tunnels still meet at their corners.
  const length = Math.hypot(horizontalLength, toY - fromY);
  const framesX = length > MIN_FRAMED_LENGTH_M ? [-0.1 * length, 0.15 * length] : [];
  box(tunnel, length, 0.25, 2.7, mats.dark, 0, 0, 0);
  box(tunnel, length, 0.22, 2.95, white, 0, 2.6, 0);
  for (const x of framesX) box(tunnel, 0.22, 0.17, 2.95, white, x, 2.65, 0);
  for (const side of BOTH_SIDES) {
    box(tunnel, length, 0.65, 0.13, white, 0, 0.42, side * 1.27);
    box(tunnel, length, 1.65, 0.1, mats.glass, 0, 1.57, side * 1.27);
    for (const x of range(-length / 2 + 0.4, length / 2, 1.7))
      box(tunnel, 0.09, 1.8, 0.12, white, x, 1.55, side * 1.33);
    for (const x of framesX) box(tunnel, 0.22, 2.8, 0.17, white, x, 1.3, side * 1.4);
  }
}

function addCylinder(parent: Object3D, shape: CylinderGeometry, material: Material, x: number, y: number, z: number) {
  const mesh = new Mesh(shape, material);
  mesh.position.set(x, y, z);
  mesh.castShadow = true;
  parent.add(mesh);
}

function addRotunda(parent: Object3D, [x, z]: PlanPoint, floor: number, mats: SongshanMaterials): void {
  addCylinder(parent, new CylinderGeometry(1.52, 1.52, 2.85, 16), mats.white, x, floor + 1.3, z);
  addCylinder(parent, new CylinderGeometry(1.6, 1.6, 0.18, 16), mats.roof, x, floor + 2.8, z);
  // The column is as tall as the floor is high and centred at half of that, so it stands on y = 0.
  addCylinder(parent, new CylinderGeometry(0.25, 0.32, floor, 8), mats.dark, x, floor / 2, z);
}

function addCabinParts(cabin: Object3D, heightAboveApron: number, mats: SongshanMaterials): void {
  addCabinShell(cabin, mats);
  addBellows(cabin, mats.dark);
  // The cabin's origin is at its floor, so the apron lies below it at a negative height. For a
  // floor at 3.8 m the wheel centres are at -3.4, and their radius of 0.4 m just reaches the
  // ground.
  addUndercarriage(cabin, -heightAboveApron, mats.dark);
}

function addCabinShell(cabin: Object3D, { dark, roof, glass }: SongshanMaterials): void {
  const [length, width] = [2.7, 3.5];
  const [floorY, windowY, roofY] = [0, 1.35, 2.65];
  box(cabin, length, 0.3, width, dark, 0, floorY, 0);
  box(cabin, length, 0.25, width, roof, 0, roofY, 0);
  for (const side of BOTH_SIDES) box(cabin, length, 2.3, 0.16, glass, 0, windowY, side * 1.65);
}

/** Adds the folds of the bellows that close the gap between the cabin and the aircraft. */
function addBellows(cabin: Object3D, material: Material): void {
  for (let fold = 0; fold < 7; fold++) {
    // The folds start just beyond the cabin's front face at 1.35 m. They are 0.09 m thick and 0.14
    // m apart, which leaves gaps of 0.05 m.
    const x = 1.4 + 0.14 * fold;
    box(cabin, 0.09, 0.15, 3.2, material, x, 2.46, 0);
    for (const side of BOTH_SIDES) box(cabin, 0.09, 2.45, 0.16, material, x, 1.25, side * 1.52);
  }
}

function addUndercarriage(cabin: Object3D, apronY: number, material: Material): void {
  box(cabin, 2.2, 0.65, 1.2, material, -0.45, apronY + 0.5, 0);
  for (const side of BOTH_SIDES) {
    // Turns the cylinder's axis from y to z, across the cabin, so that the wheel stands upright.
    const wheel = new CylinderGeometry(0.4, 0.4, 0.22, 12).rotateX(Math.PI / 2);
    addCylinder(cabin, wheel, material, -0.4, apronY + 0.4, side * 0.8);
  }
}
