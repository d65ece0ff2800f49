import {
  BoxGeometry,
  type BufferGeometry,
  CylinderGeometry,
  DoubleSide,
  Group,
  type Material,
  Mesh,
  MeshStandardMaterial,
  Vector3,
} from 'three';
import type { SlicedBuild } from '../../scene/blocks/geometry/sliced-build';
import type { Triple } from '../airframe/build';
import type { FuselageStation } from '../airframe/fuselage-loft';
import { createUndersideLookup, type UndersideLookup, type WingLookup } from '../airframe/underside';
import { disableMatrixUpdates } from '../animation-rigs';
import type { AircraftFamily } from '../types/families';
import type { AircraftProfile } from '../types/profiles';
import { bayDoorPanel, clipGearBays, type GearBay, gearWellGeometry } from './bays';
import type { GearLeg } from './layout';
import { createWheels, type DoorPlan, type GearAirframe, type LegPlan, planDoors, planLeg } from './legs';
import { type GearRig, gearRigs, poseLandingGear, type RigDoor, type RigLeg } from './motion';

type GearMaterials = { metal: Material; rubber: Material; door: Material };

/** The geometries of a landing gear, which all models of a type share. */
type GearShape = {
  legs: LegShape[];
  bays: GearBay[];
  wells: BufferGeometry | null; // ceilings and walls of the bays
};
type LegShape = {
  plan: LegPlan;
  metal: BufferGeometry;
  rubber: BufferGeometry;
  noseStrutDoor: BufferGeometry | null;
  doors: DoorShape[];
};
type DoorShape = { plan: DoorPlan; panel: BufferGeometry; hinge: Triple };

/** The gear of each type, stored by the list of fuselage sections, which all models of a type share. */
const shapes = new WeakMap<readonly FuselageStation[], GearShape>();
// Cylinders of unit height, which are stretched from the airframe down to the wheels. They are drawn upside down, so
// the second radius is that of the upper end.
const STRUT = new CylinderGeometry(0.075, 0.105, 1, 10);
const BRACE = new CylinderGeometry(0.045, 0.045, 1, 8);
for (const rod of [STRUT, BRACE]) rod.clearGroups(); // one material for the side and both ends
const HINGE_DROP_M = 0.015;
const WELL_COLOR = 0x293138;

/**
 * Adds legs, doors and wells to a model, with the gear down. Stores the bays that must be cut out of the model's skin
 * in its userData. Yields, because the first gear of a type takes as long as several frames.
 */
export function* buildLandingGearInSlices(
  model: Group,
  profile: AircraftProfile,
  family: AircraftFamily,
  legs: readonly GearLeg[],
  wingAt: WingLookup,
  materials: GearMaterials,
  { rings }: { rings: readonly FuselageStation[] },
): SlicedBuild<Group> {
  let shape = shapes.get(rings);
  if (!shape) {
    const undersideAt = createUndersideLookup(profile, family, legs, rings, wingAt);
    shape = yield* createGearShape(legs, { profile, family, undersideAt, wingAt });
    shapes.set(rings, shape);
  }
  const root = new Group();
  root.name = 'Landing gear';
  const rigLegs: RigLeg[] = [];
  const rigDoors: RigDoor[] = [];
  shape.legs.forEach((legShape, i) => {
    const leg = addLeg(root, legShape, i, materials);
    rigLegs.push(leg);
    rigDoors.push(...addDoors(root, legShape.doors, leg, materials.door));
  });
  if (shape.wells) root.add(createWellMesh(shape.wells));
  root.traverse(disableMatrixUpdates);
  model.add(root);

  gearRigs.attach(model, {
    root,
    legs: rigLegs,
    doors: rigDoors,
    bays: shape.bays,
    hasCenter: legs.some((leg) => leg.center),
    fixed: Boolean(profile.fixedGear),
    amount: 1,
    target: 1,
    lastTime: null,
    lastHeight: null,
    airborneFor: 0,
    poseAmount: null,
    lastPose: null,
  } satisfies GearRig);
  model.userData.gear = root;
  model.userData.gearBays = shape.bays;
  poseLandingGear(model, 1);
  return root;
}

function* createGearShape(legs: readonly GearLeg[], airframe: GearAirframe): SlicedBuild<GearShape> {
  const plans = legs.map((leg, i) => planLeg(leg, i, airframe));
  const legShapes: LegShape[] = [];
  for (const [i, plan] of plans.entries()) {
    const alreadyCoveredBays = plans.slice(0, i).flatMap(baysOf);
    const doors = planDoors(plan, airframe).map((door) =>
      createDoorShape(door, alreadyCoveredBays, airframe.undersideAt),
    );
    const noseStrutDoor = plan.nose && plan.bay ? createNoseStrutDoor(plan.leg) : null;
    legShapes.push({ plan, ...createWheels(plan.leg), noseStrutDoor, doors });
    yield;
  }
  const bays = plans.flatMap(baysOf);
  return { legs: legShapes, bays, wells: bays.length > 0 ? gearWellGeometry(bays, airframe.undersideAt) : null };
}

const baysOf = ({ bay, strutBay }: LegPlan): GearBay[] => [bay, strutBay].filter((one) => one !== null);

/** Returns the door that is fixed to a nose strut. It is built for a strut of height 1, and stretched with it. */
function createNoseStrutDoor({ radius }: GearLeg): BufferGeometry {
  const noseStrutDoor = new BoxGeometry(0.035, 0.3, 1.25 * radius).translate(-0.12, -0.35, 0);
  noseStrutDoor.clearGroups();
  return noseStrutDoor;
}

/**
 * Builds a gear door. The doors of legs under the fuselage leave out the bays in `alreadyCoveredBays`, which have doors
 * of their own.
 */
function createDoorShape(
  plan: DoorPlan,
  alreadyCoveredBays: readonly GearBay[],
  undersideAt: UndersideLookup,
): DoorShape {
  const hinge = hingePosition(plan, undersideAt);
  const fullPanel = bayDoorPanel(plan.coveredArea, undersideAt);
  const panel = plan.kind === 'body' ? clipGearBays(fullPanel, alreadyCoveredBays) : fullPanel;
  return { plan, panel: panel.translate(-hinge[0], -hinge[1], -hinge[2]), hinge };
}

function hingePosition({ coveredArea: area, side }: DoorPlan, undersideAt: UndersideLookup): Triple {
  const z = side > 0 ? area.z1 : area.z0;
  return [(area.x0 + area.x1) / 2, highestUndersideBetween(area, z, undersideAt) - HINGE_DROP_M, z];
}

function highestUndersideBetween(
  { x0, x1 }: { x0: number; x1: number },
  z: number,
  undersideAt: UndersideLookup,
): number {
  let highest = -Infinity;
  for (let i = 0; i <= 8; i++) highest = Math.max(highest, undersideAt(x0 + ((x1 - x0) * i) / 8, z));
  return highest;
}

function addLeg(root: Group, shape: LegShape, i: number, { metal, rubber, door }: GearMaterials): RigLeg {
  const { plan, noseStrutDoor } = shape;
  const bogie = new Group();
  bogie.name = plan.nose ? 'Nose wheel assembly' : `Main wheel assembly ${i}`;
  const steering = new Group();
  steering.name = plan.nose ? 'Nose steering pivot' : 'Fixed main axle';
  steering.userData.gearSteering = plan.nose;
  steering.add(createPart(shape.metal, metal), createPart(shape.rubber, rubber));
  bogie.add(steering);
  const strut = createPart(STRUT, metal, 'Gear strut');
  if (noseStrutDoor) strut.add(createPart(noseStrutDoor, door, 'Nose strut door'));
  root.add(bogie, strut);
  const brace = plan.braceTop && createPart(BRACE, metal, 'Drag brace');
  if (brace) root.add(brace);
  return { ...plan, bogie, steering, strut, brace };
}

/** Adds the doors of a leg. Each section of a folding door hangs on the previous one, all other doors on the gear. */
function addDoors(root: Group, doors: readonly DoorShape[], leg: RigLeg, material: Material): RigDoor[] {
  const gear = { group: root, position: new Vector3() };
  let previousDoor = gear;
  const rigDoors: RigDoor[] = [];
  for (const { plan, panel, hinge: hingePoint } of doors) {
    const hangsOnPreviousDoor = plan.section !== undefined && plan.section > 0;
    const parent = hangsOnPreviousDoor ? previousDoor : gear;
    const position = new Vector3(...hingePoint);
    const hinge = new Group();
    hinge.position.subVectors(position, parent.position);
    hinge.add(createPart(panel, material, doorName(plan)));
    parent.group.add(hinge);
    previousDoor = { group: hinge, position };
    const { kind, side, bay, angle, section } = plan;
    rigDoors.push({ hinge, kind, side, bay, leg, angle, section });
  }
  return rigDoors;
}

function doorName({ kind, section = 0 }: DoorPlan): string {
  if (kind === 'atr-fold') return `ATR folding bay door ${section + 1}`;
  return kind === 'strut' ? 'Attached strut door' : 'Wheel bay door';
}

function createWellMesh(shape: BufferGeometry): Mesh {
  const wells = new Mesh(shape, new MeshStandardMaterial({ color: WELL_COLOR, roughness: 1, side: DoubleSide }));
  wells.name = 'Recessed gear wells';
  return wells;
}

function createPart(shape: BufferGeometry, material: Material, name = ''): Mesh {
  const mesh = new Mesh(shape, material);
  mesh.name = name;
  mesh.castShadow = true;
  return mesh;
}
