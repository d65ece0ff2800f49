/*
 * Lays out coach bays in rows, paints their lines and puts coaches in some of them. Bays are
 * planned in the coordinates of a terminal, and their group is placed in that terminal's frame, so
 * points are converted to scene metres only for the caller's rules. `inCoachParking` goes the
 * other way and converts a scene point to the terminal's frame, so that other builders can keep
 * the reserved area free.
 */
import { type BufferGeometry, ExtrudeGeometry, Group, MathUtils, Mesh, type Object3D, Shape } from 'three';
import { offsetPoint, type PlanPoint, type Polyline } from '../../../core/plan';
import { mergeAndDispose } from '../../../scene/blocks/geometry/join-geometries';
import { createMergedShapes } from '../../../scene/blocks/geometry/merged-shapes';
import { buildRibbonGeometry } from '../../../scene/blocks/geometry/surface-geometry';
import type { CoachParkingLayout, ParkingArea } from '../../../scene/contracts/scene-data';
import { createParkedCoaches, type ParkedCoach } from '../../../transit/buses/parked-coaches';
import { paletteMaterial } from '../palette';
import { placeInTerminalFrame, sceneToTerminal, terminalToScene } from '../terminals/terminal-frames';

/** Car park 3, in front of Terminal 2. It is reserved for coaches. */
export const CAR_PARK_3_ID = 'PARK-395947062';
/**
 * Used when the data has no layout for car park 3. Rows are 23 m apart and bays 13.5 m long, which
 * leaves lanes of 9.5 m. From 121 to 193 at a pitch of 4.2, a row has up to 18 bays, the last at
 * 192.4.
 */
const CAR_PARK_3_LAYOUT: Omit<CoachParkingLayout, 'local_bounds'> = {
  frame: 'T2',
  row_z: [-67, -44, -21, 2, 25, 48, 71, 94],
  first_x: 121,
  last_x: 193,
  pitch: 4.2,
  angle_degrees: 90,
  bay_length: 13.5,
  bay_width: 3.65,
  accuracy: '範圍依停車場圖資，車格與停放車輛依 P3 照片示意',
};
const BAY_LINE = { width: 0.16, y: 0.078, color: 0xe8e5d9 };
const COACH_Y = 0.065;
const COACH_PAINTS = [0x466984, 0x944f57, 0xb29a65];
/**
 * Columns count from 0, and the same ones are occupied in every row.
 */
const CAR_PARK_4_OCCUPIED_BAYS = new Set([1, 5, 10]);

// In Terminal 2's coordinates, estimated from photographs.
const SHELTER = {
  color: 0xc1b9a9,
  x: 122,
  length: 15,
  eavesY: 4.65,
  halfDepth: 2,
  rise: 2, // height of the curve's control point, which is twice that of the arch
  thickness: 0.12,
  roofsZ: [-85.4, -81.4],
  beamsZ: [-87.2, -79.6],
  postsX: [122.8, 129.5, 136.2],
};

/**
 * Both tests take scene metres, unlike the bays, which are in the terminal's coordinates.
 */
type BayRules = {
  insideParking(x: number, z: number): boolean;
  closeToRoad(x: number, z: number): boolean;
};
/**
 * `direction` is a unit vector towards the open end of the bay, and x and z are its centre.
 */
type Bay = { corners: Polyline; x: number; z: number; direction: PlanPoint };

/** Whether a position in scene metres is reserved for coaches. */
export function inCoachParking({ coachParking }: ParkingArea, [sceneX, sceneZ]: Readonly<PlanPoint>): boolean {
  // Only a layout from the data reserves ground. The built-in one for car park 3 has no bounds and
  // isn't consulted here.
  if (!coachParking) return false;
  const [minX, maxX, minZ, maxZ] = coachParking.local_bounds;
  const [x, z] = sceneToTerminal(coachParking.frame, sceneX, sceneZ);
  return x >= minX && x <= maxX && z >= minZ && z <= maxZ;
}

/**
 * Adds the coach bays of a car park, with coaches in some of them. Returns undefined if the car park has no coach bays.
 */
export function addCoachBays(parent: Object3D, parking: ParkingArea, rules: BayRules): Group | undefined {
  const isCarPark3 = parking.id === CAR_PARK_3_ID;
  const layout = parking.coachParking ?? (isCarPark3 ? CAR_PARK_3_LAYOUT : undefined);
  if (!layout) return undefined;
  const group = placeInTerminalFrame(new Group(), layout.frame);
  group.name = isCarPark3 ? 'P3 coach parking' : 'P4 touring coach bays';
  group.userData.accuracy = layout.accuracy;
  parent.add(group);
  // Updates the world matrices of the group and its ancestors now, rather than at the next render.
  group.updateWorldMatrix(true, false);

  const lines: BufferGeometry[] = [];
  const coaches: ParkedCoach[] = [];
  layout.row_z.forEach((z, row) => {
    // Columns are counted even where a bay is left out, so an obstacle doesn't shift the coaches
    // in the rest of the row.
    for (let column = 0; layout.first_x + column * layout.pitch <= layout.last_x; column++) {
      const bay = planBay(layout, row, layout.first_x + column * layout.pitch, z);
      if (!isFree(bay, layout, rules)) continue;
      lines.push(buildRibbonGeometry(bay.corners, BAY_LINE.width, BAY_LINE.y));
      // Row 0 has its coach in column 4, row 1 in column 16 (7 + 16 = 23, and 23 % 19 = 4) and row
      // 2 in column 9.
      const hasCoachInCarPark3 = (7 * row + column) % 19 === 4; // one bay in 19, spread irregularly
      const hasCoach = isCarPark3 ? hasCoachInCarPark3 : CAR_PARK_4_OCCUPIED_BAYS.has(column);
      if (!hasCoach) continue;
      const color = COACH_PAINTS[(row + column) % COACH_PAINTS.length];
      // A yaw of 0 faces +z, hence x before z in `atan2`. At 90 degrees, even rows get about 0 and
      // odd rows about π.
      coaches.push({ x: bay.x, y: COACH_Y, z, yaw: Math.atan2(bay.direction[0], bay.direction[1]), color });
    }
  });
  // If no bay is free, there is nothing to merge, but the group is still returned.
  if (lines.length > 0) {
    group.add(new Mesh(mergeAndDispose(lines), paletteMaterial(BAY_LINE.color, { roughness: 1 })));
  }
  createParkedCoaches(group, coaches);
  if (isCarPark3) addP3ArchedShelter(group);
  return group;
}

/**
 * Plans one bay. Its direction alternates from row to row. The painted line is open at the end through which coaches
 * leave.
 */
function planBay(layout: Omit<CoachParkingLayout, 'local_bounds'>, row: number, x: number, z: number): Bay {
  const isEvenRow = row % 2 === 0;
  const angle = MathUtils.degToRad(isEvenRow ? layout.angle_degrees : -layout.angle_degrees);
  const direction: PlanPoint = [Math.cos(angle), Math.sin(angle)];
  const corner = (along: number, across: number) =>
    offsetPoint([x, z], direction, (along * layout.bay_length) / 2, (across * layout.bay_width) / 2);
  // The list starts and ends at the front corners, so no line joins them. A bay at x = 121, z =
  // -67 with an angle of 90 degrees runs from z = -73.75 to -60.25 and is open at -60.25. The next
  // row is turned round and opens towards it, so the two share a lane.
  return { corners: [corner(1, -1), corner(-1, -1), corner(-1, 1), corner(1, 1)], x, z, direction };
}

/**
 * All four corners must be inside the car park, but only the centre is tested against roads.
 */
function isFree({ corners, x, z }: Bay, { frame }: { frame: CoachParkingLayout['frame'] }, rules: BayRules): boolean {
  return (
    corners.every((corner) => rules.insideParking(...terminalToScene(frame, ...corner))) &&
    !rules.closeToRoad(...terminalToScene(frame, x, z))
  );
}

/** Adds the shelter for waiting passengers: two arched roofs on beams and posts. */
function addP3ArchedShelter(coachGroup: Object3D): void {
  const { color, x, length, eavesY, halfDepth, rise, thickness, roofsZ, beamsZ, postsX } = SHELTER;
  const material = paletteMaterial(color, { roughness: 0.85 });
  const shapes = createMergedShapes(coachGroup);
  // The lower curve is the upper one moved down by the thickness. With a control point at 2, the
  // arch rises 1 m above the eaves.
  const section = new Shape()
    .moveTo(-halfDepth, 0)
    .quadraticCurveTo(0, rise, halfDepth, 0)
    .lineTo(halfDepth, -thickness)
    .quadraticCurveTo(0, rise - thickness, -halfDepth, -thickness);
  for (const z of roofsZ) {
    const roof = new ExtrudeGeometry(section, { depth: length, bevelEnabled: false, curveSegments: 10 });
    // Extrusion runs along z, and the quarter turn lays it along x, from 122 to 137. Each roof is
    // 4 m deep and their centres are 4 m apart, so they meet at z = -83.4.
    shapes.add(roof.rotateY(Math.PI / 2).translate(x, eavesY, z), material);
  }
  for (const z of beamsZ) {
    // The beam is centred under the 15 m roof and sticks out 0.1 m at each end. Its top is at
    // about the height of the eaves, and the posts reach up into it.
    shapes.box(15.2, 0.23, 0.28, 129.5, 4.54, z, material);
    for (const postX of postsX) shapes.box(0.32, 4.45, 0.32, postX, 2.32, z, material);
  }
  for (const mesh of shapes.finish()) mesh.name = 'P3 twin arched shelter';
}
