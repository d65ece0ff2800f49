import { type BufferGeometry, Group, type Material, MathUtils, Mesh, type Object3D } from 'three';
import { animationStep, createRigStore, disableMatrixUpdates, getOrCreateState } from '../animation-rigs';
import type { AircraftPose } from '../motion/aircraft-pose';
import type { AircraftFamily } from '../types/families';
import type { AircraftProfile } from '../types/profiles';
import type { EnginePosition } from './engines';
import type { NacelleShell } from './nacelle-shell';
import {
  createReverserDoorOpenings,
  createReverserPivotDoor,
  createReverserSleeve,
  createReverserTargetDoor,
  createReverserVanes,
  createVaneMaterial,
  SHELL_HINGE,
} from './reverser-shapes';

/**
 * How an engine reverses its thrust: by the pitch of its propeller blades, by four doors that swing outwards (pivot),
 * by two doors that close behind its nozzle (target), or through a grille under its sliding cowling (cascade).
 */
type ReverserKind = 'propeller' | 'pivot' | 'target' | 'cascade';

type ReverserPart =
  | { kind: 'cascade'; sleeve: Object3D; grille: Object3D; travel: number }
  | { kind: 'pivot'; hinge: Object3D; openings: Object3D }
  | { kind: 'target'; hinge: Object3D; side: 1 | -1; stowedX: number; travel: number };
type ReverserRig = { parts: ReverserPart[]; amount: number; kind: ReverserKind };

/**
 * Stored as `reverserState` in a model's userData. Always an estimate, because aircraft do not report their thrust
 * reversers.
 */
export type ReverserState = {
  amount: number; // 0 stowed … 1 deployed
  estimated: true;
  kind: ReverserKind;
  active: boolean;
};

const rigs = createRigStore<ReverserRig>('airport.aircraftReversers');

const DEPLOY_S = 1.3;
const STOW_S = 1;
const DEPLOYED_S = { from: 0.4, until: 45 }; // seconds after touchdown in which reversers are deployed
const MIN_SPEED_KMH = 65;
const MIN_VISIBLE_AMOUNT = 0.015;
const PIVOT_OPEN_ANGLE = 0.3 * Math.PI;
const TARGET_OPEN_ANGLE = 0.36 * Math.PI;
const INBOARD_SHARE = 0.2; // of the span; on an A380, only engines closer to the centre line than this have reversers

/** Returns the kind of thrust reverser of a type. Apart from this, the engines of a family's types are the same. */
export function reverserKindFor(designator: string, family: AircraftFamily): ReverserKind {
  const text = designator.toUpperCase();
  if (family === 'ATR72' || family === 'C130' || family === 'DHC6') return 'propeller';
  if (family === 'Unknown') return 'pivot';
  if (family === 'Global' || text.startsWith('B732')) return 'target';
  if (family === 'A320') return /^A(20N|21N|320N|321N)/.test(text) ? 'cascade' : 'pivot';
  if (family === 'A330') return /^A33[89]/.test(text) ? 'cascade' : 'pivot';
  return 'cascade';
}

type ReverserEngine = {
  model: string; // type designator
  family: AircraftFamily;
  profile: AircraftProfile;
  engine: EnginePosition;
  length: number; // of the nacelle
  shell: NacelleShell;
  material: Material;
  castShadow?: boolean;
};

/** Adds the thrust reverser of an engine, if it has one. Returns whether this replaces the aft part of the nacelle. */
export function buildThrustReverser(model: Group, reverser: ReverserEngine): boolean {
  const { model: designator, family, profile, engine } = reverser;
  const kind = reverserKindFor(designator, family);
  const isOuterEngine = Math.abs(engine.z) >= INBOARD_SHARE * profile.span;
  const hasReverserParts = kind !== 'propeller' && !(family === 'A380' && isOuterEngine);
  if (hasReverserParts) addReverserParts(model, kind, reverser);
  const replacesAftPartOfNacelle = hasReverserParts && kind !== 'pivot'; // pivot doors lie on top of a complete nacelle
  return replacesAftPartOfNacelle;
}

function addReverserParts(model: Group, kind: keyof typeof PART_BUILDERS, reverser: ReverserEngine): void {
  const { engine } = reverser;
  const root = new Group();
  root.name = `Thrust reverser · ${kind}`;
  root.userData.aircraftReverser = kind;
  root.position.set(engine.x, engine.y, engine.z);
  model.add(root);
  const parts = PART_BUILDERS[kind](root, reverser);
  getOrCreateRig(model, kind).parts.push(...parts);
  root.traverse(disableMatrixUpdates);
}

/** Functions that add the parts of a reverser to its group, and return those that move. */
const PART_BUILDERS = { cascade: addCascade, pivot: addPivotDoors, target: addTargetDoors };

function addCascade(root: Group, reverser: ReverserEngine): ReverserPart[] {
  const sleeve = createPart(createReverserSleeve(reverser), reverser);
  const grille = createPart(createReverserVanes(reverser), reverser, createVaneMaterial());
  grille.name = 'Exposed cascade vanes';
  grille.visible = false;
  root.add(sleeve, grille);
  return [{ kind: 'cascade', sleeve, grille, travel: 0.36 * reverser.length }];
}

function addPivotDoors(root: Group, reverser: ReverserEngine): ReverserPart[] {
  const openings = createPart(createReverserDoorOpenings(reverser), reverser, createVaneMaterial());
  openings.castShadow = false;
  openings.visible = false;
  root.add(openings);
  return [0, 1, 2, 3].map((quarterTurns) => {
    const holder = new Group();
    holder.rotation.x = (quarterTurns * Math.PI) / 2;
    const hinge = new Group();
    hinge.position.set(SHELL_HINGE.x * reverser.length, SHELL_HINGE.radius * reverser.profile.engine, 0);
    const isAtSide = quarterTurns % 2 === 1;
    hinge.add(createPart(createReverserPivotDoor(reverser, isAtSide), reverser));
    holder.add(hinge);
    root.add(holder);
    return { kind: 'pivot', hinge, openings };
  });
}

function addTargetDoors(root: Group, reverser: ReverserEngine): ReverserPart[] {
  const stowedX = SHELL_HINGE.x * reverser.length;
  const slideDistance = 0.2 * reverser.length;
  return ([1, -1] as const).map((side) => {
    const hinge = new Group();
    hinge.position.x = stowedX;
    const door = createPart(createReverserTargetDoor(reverser, side), reverser);
    door.name = 'Passport target door · stowed contour'; // Passport is the engine of the Global 7500
    hinge.add(door);
    root.add(hinge);
    return { kind: 'target', hinge, side, stowedX, travel: slideDistance };
  });
}

function createPart(shape: BufferGeometry, { material, castShadow = true }: ReverserEngine, ownMaterial?: Material) {
  const mesh = new Mesh(shape, ownMaterial ?? material);
  mesh.castShadow = castShadow;
  return mesh;
}

/**
 * Returns the stored state of a model's reversers, and creates it if necessary. That of a turboprop has no parts,
 * because it reverses its thrust by the pitch of its propeller blades.
 */
function getOrCreateRig(model: Object3D, kind?: ReverserKind): ReverserRig {
  const known = rigs.of(model);
  if (known) return known;
  const { model: designator, family } = model.userData;
  return rigs.attach(model, { parts: [], amount: 0, kind: kind ?? reverserKindFor(designator, family) });
}

/**
 * Advances the reversers by one frame. They deploy after a touchdown that was observed or modelled, and stow when the
 * aircraft has slowed down.
 */
export function updateThrustReversers(
  model: Object3D,
  pose: AircraftPose,
  options: { dt?: number; lost?: boolean; goAround?: boolean } = {},
): ReverserState {
  const { dt = 0, lost: isSignalLost = false, goAround: isGoingAround = false } = options;
  const { amount } = getOrCreateRig(model);
  const step = animationStep(dt);
  const isDeploying = !isSignalLost && !isGoingAround && isReverseThrustExpected(pose);
  return setThrustReverserAmount(model, amount + (isDeploying ? step / DEPLOY_S : -step / STOW_S));
}

function isReverseThrustExpected(pose: AircraftPose): boolean {
  const isFast = pose.speed > MIN_SPEED_KMH;
  if (!pose.ground || !isFast || !isTouchdownTimeKnown(pose)) return false;
  const currentTime = pose.attitudeTime ?? pose.time;
  const sinceTouchdownS = currentTime - (pose.touchdownAt ?? Number.NaN);
  return sinceTouchdownS >= DEPLOYED_S.from && sinceTouchdownS < DEPLOYED_S.until;
}

/**
 * Returns whether the touchdown was reported, or drawn as part of a simulated landing. Otherwise its time is only a
 * guess.
 */
function isTouchdownTimeKnown(pose: AircraftPose): boolean {
  const isNoLongerReported = pose.lastObserved || pose.inferredGround;
  if (isNoLongerReported) return false;
  const isTouchdownReported = !pose.inferredArrival || pose.touchdownVerified === true;
  const isTouchdownSimulated = pose.modelLanding === true && pose.touchdownEstimated === true;
  return isTouchdownReported || isTouchdownSimulated;
}

/** Moves the reversers to a position between stowed (0) and deployed (1). */
export function setThrustReverserAmount(model: Object3D, newAmount: number): ReverserState {
  const rig = getOrCreateRig(model);
  const amount = Number.isFinite(newAmount) ? MathUtils.clamp(newAmount, 0, 1) : 0;
  const state = getOrCreateState<ReverserState>(model, 'reverserState');
  if (state.amount === amount) return state;
  rig.amount = amount;
  for (const part of rig.parts) moveReverserPart(part, amount);

  state.amount = amount;
  state.estimated = true;
  state.kind = rig.kind;
  state.active = amount > 0.01;
  if (model.userData.profile?.turboprop) model.userData.propellerReverse = amount;
  return state;
}

function moveReverserPart(part: ReverserPart, amount: number): void {
  switch (part.kind) {
    case 'cascade':
      part.sleeve.position.x = -part.travel * amount;
      part.sleeve.updateMatrix();
      part.grille.visible = amount > MIN_VISIBLE_AMOUNT;
      break;
    case 'pivot':
      part.hinge.rotation.z = amount * PIVOT_OPEN_ANGLE;
      part.hinge.updateMatrix();
      part.openings.visible = amount > MIN_VISIBLE_AMOUNT;
      break;
    case 'target':
      part.hinge.rotation.z = part.side * amount * TARGET_OPEN_ANGLE;
      part.hinge.position.x = part.stowedX - part.travel * amount;
      part.hinge.updateMatrix();
      break;
  }
}
