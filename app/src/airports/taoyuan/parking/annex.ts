import type { Material, Object3D } from 'three';
import { type PlanPoint, type Polyline, pointInPolygon } from '../../../core/plan';
import type { ParkingAnnex, ParkingArea } from '../../../scene/contracts/scene-data';
import type { BuildOperations } from '../build-operations';
import { paletteMaterial } from '../palette';
import { createShrub } from '../roads/shrubs';
import { sceneToTerminal } from '../terminals/terminal-frames';
import { inCoachParking } from './coach-parking';

// Positions and sizes in scene metres, all estimated.
const STRIPS = { x: [-250, -205, -160], z: [-62, -17, 28, 73], width: 28, depth: 3.2, height: 0.15, y: 0.08 };
const TREES = { fromStripCentre: 9, trunkWidth: 0.6, trunkHeight: 3, crownSize: 2.4, crownY: 4 };
const CLEARANCE_M = { building: 8, link: 5, frontage: 2 };
/** Up to this x in Terminal 3's coordinates, the ground belongs to the terminal's construction site. */
const T3_SIDE_MAX_X = 456;

/**
 * Returns a test for positions where cars can't park, in a car park with an annex: at the annex, its link to the
 * terminal, the frontage building or a planted strip, and on the construction site of Terminal 3.
 */
export function createParkingObstacleTest(
  annex: ParkingAnnex,
  plantedStripCentres: Polyline,
): (x: number, z: number) => boolean {
  const building = resolveCenter(annex.center, annex.local_center);
  const link = resolveCenter(annex.link_center, annex.local_link_center);
  const { frontage_bar: frontage } = annex;

  // These two take points in Terminal 2's coordinates.
  const isAtAnnex = (t2Point: PlanPoint) =>
    isWithin(t2Point, building, annex.width, annex.depth, CLEARANCE_M.building) ||
    isWithin(t2Point, link, annex.link_width, annex.link_depth, CLEARANCE_M.link);
  const isAtFrontage = (t2Point: PlanPoint) =>
    frontage !== undefined &&
    isWithin(t2Point, frontage.local_center, frontage.width, frontage.depth, CLEARANCE_M.frontage);

  return (sceneX, sceneZ) => {
    const [t3X] = sceneToTerminal('T3', sceneX, sceneZ);
    const isOnT3Side = t3X < T3_SIDE_MAX_X;
    if (isOnT3Side) return true;
    const t2Point = sceneToTerminal('T2', sceneX, sceneZ);
    if (isAtFrontage(t2Point) || isAtAnnex(t2Point)) return true;
    return plantedStripCentres.some((centre) => isWithin([sceneX, sceneZ], centre, STRIPS.width, STRIPS.depth, 0));
  };
}

const resolveCenter = (scene: PlanPoint | undefined, local: ParkingAnnex['local_center']): PlanPoint =>
  local ?? (scene ? sceneToTerminal('T2', ...scene) : [Number.NaN, Number.NaN]);

/** Whether a point lies in a rectangle or less than `clearance` metres beside it. */
const isWithin = ([x, z]: PlanPoint, center: PlanPoint, width: number, depth: number, clearance: number): boolean =>
  Math.abs(x - center[0]) < width / 2 + clearance && Math.abs(z - center[1]) < depth / 2 + clearance;

/** Plants green strips with two trees each. Returns their centres. */
export function plantParkingStrips(
  parent: Object3D,
  parking: ParkingArea,
  { polygon, batchBox }: Pick<BuildOperations, 'polygon' | 'batchBox'>,
): PlanPoint[] {
  const green = paletteMaterial(0x63724f, { roughness: 0.9 });
  const bark = paletteMaterial(0xc3c8cc, { roughness: 0.9 });
  const stripCentres = STRIPS.x
    .flatMap((x) => STRIPS.z.map((z): PlanPoint => [x, z]))
    .filter((centre) => pointInPolygon(parking.points, ...centre) && !inCoachParking(parking, centre));
  for (const [x, z] of stripCentres) {
    const [dx, dz] = [STRIPS.width / 2, STRIPS.depth / 2];
    const outline: PlanPoint[] = [
      [x - dx, z - dz],
      [x + dx, z - dz],
      [x + dx, z + dz],
      [x - dx, z + dz],
    ];
    parent.add(polygon(outline, green, STRIPS.height, STRIPS.y));
    for (const treeX of [x - TREES.fromStripCentre, x + TREES.fromStripCentre])
      plantTree(parent, treeX, z, green, bark, batchBox);
  }
  return stripCentres;
}

function plantTree(
  parent: Object3D,
  x: number,
  z: number,
  green: Material,
  bark: Material,
  batchBox: BuildOperations['batchBox'],
): void {
  const { trunkWidth, trunkHeight, crownSize, crownY } = TREES;
  batchBox(parent, trunkWidth, trunkHeight, trunkWidth, bark, x, trunkHeight / 2, z);
  const seed = x + z; // gives each tree a different crown
  const crown = createShrub(crownSize, green, seed);
  crown.position.set(x, crownY, z);
  parent.add(crown);
}
