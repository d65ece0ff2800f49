import { Group, type Material, MathUtils, Mesh, type Object3D } from 'three';
import { animationStep, createRigStore, disableMatrixUpdates } from '../animation-rigs';
import type { AircraftPose } from '../motion/aircraft-pose';
import type { AircraftFamily } from '../types/families';
import type { AircraftProfile } from '../types/profiles';
import type { EnginePosition } from './engines';
import type { NacelleShell } from './nacelle-shell';
import {
  createCascadeSleeve,
  createCascadeVanes,
  createPivotDoor,
  createPivotDoorOpenings,
  createTargetReverserDoor,
  createVaneMaterial,
  SHELL_HINGE,
} from './reverser-shapes';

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
const INBOARD_SHARE = 0.2; // share of the span: on an A380, only the engines nearer to the fuselage have reversers

/**
 * Returns the kind of thrust reverser of a type. This is the only difference between the engines of a family's types.
 */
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

/** Adds the thrust reverser of an engine. Returns whether it includes the aft part of the nacelle. */
export function buildThrustReverser(model: Group, reverser: ReverserEngine): boolean {
  const { model: designator, family, profile, engine, length, material, castShadow = true } = reverser;
  const kind = reverserKindFor(designator, family);
  if (kind === 'propeller') return false;
  if (family === 'A380' && Math.abs(engine.z) >= INBOARD_SHARE * profile.span) return false;

  const root = new Group();
  root.name = `Thrust reverser · ${kind}`;
  root.userData.aircraftReverser = kind;
  root.position.set(engine.x, engine.y, engine.z);
  model.add(root);
  const { parts } = getOrCreateRig(model, kind);
  const createPart = (shape: Mesh['geometry'], partMaterial = material) => {
    const mesh = new Mesh(shape, partMaterial);
    mesh.castShadow = castShadow;
    return mesh;
  };

  if (kind === 'cascade') {
    const sleeve = createPart(createCascadeSleeve(reverser));
    const grille = createPart(createCascadeVanes(reverser), createVaneMaterial());
    grille.name = 'Exposed cascade vanes';
    grille.visible = false;
    root.add(sleeve, grille);
    parts.push({ kind, sleeve, grille, travel: 0.36 * length });
  } else if (kind === 'pivot') {
    const openings = createPart(createPivotDoorOpenings(reverser), createVaneMaterial());
    openings.castShadow = false;
    openings.visible = false;
    root.add(openings);
    for (let k = 0; k < 4; k++) {
      const holder = new Group();
      holder.rotation.x = (k * Math.PI) / 2;
      const hinge = new Group();
      hinge.position.set(SHELL_HINGE.x * length, SHELL_HINGE.radius * profile.engine, 0);
      hinge.add(createPart(createPivotDoor(reverser, k)));
      holder.add(hinge);
      root.add(holder);
      parts.push({ kind, hinge, openings });
    }
  } else {
    for (const side of [1, -1] as const) {
      const hinge = new Group();
      const stowedX = SHELL_HINGE.x * length;
      hinge.position.x = stowedX;
      const door = createPart(createTargetReverserDoor(reverser, side));
      door.name = 'Passport target door · stowed contour';
      hinge.add(door);
      root.add(hinge);
      parts.push({ kind, hinge, side, stowedX, travel: 0.2 * length });
    }
  }
  root.traverse(disableMatrixUpdates);
  return kind !== 'pivot';
}

/**
 * Returns what is stored about a model's reversers, and creates it if necessary. A turboprop has no moving reverser
 * parts, because its propeller blades turn instead.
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
  const { lastObserved: isLastKnownPosition, inferredGround: isTaxiingSimulated } = pose;
  const { inferredArrival: isArrivalSimulated, modelLanding: isLandingSimulated } = pose;
  if (!pose.ground || isLastKnownPosition || isTaxiingSimulated || !(pose.speed > MIN_SPEED_KMH)) return false;
  const isTouchdownKnown = pose.touchdownVerified || (isLandingSimulated && pose.touchdownEstimated);
  if (isArrivalSimulated && !isTouchdownKnown) return false;
  const currentTime = pose.attitudeTime ?? pose.time;
  const sinceTouchdownS = currentTime - (pose.touchdownAt ?? Number.NaN);
  return sinceTouchdownS >= DEPLOYED_S.from && sinceTouchdownS < DEPLOYED_S.until;
}

/** Moves the reversers to a position between stowed (0) and deployed (1). */
export function setThrustReverserAmount(model: Object3D, newAmount: number): ReverserState {
  const { userData } = model;
  const rig = getOrCreateRig(model);
  const amount = Number.isFinite(newAmount) ? MathUtils.clamp(newAmount, 0, 1) : 0;
  const existingState = userData.reverserState as ReverserState | undefined;
  if (existingState && amount === rig.amount) return existingState;
  rig.amount = amount;
  for (const part of rig.parts) moveReverserPart(part, amount);

  const state = existingState ?? (userData.reverserState = { estimated: true, kind: rig.kind } as ReverserState);
  state.amount = amount;
  state.active = amount > 0.01;
  if (userData.profile?.turboprop) userData.propellerReverse = amount;
  return state;
}

function moveReverserPart(part: ReverserPart, amount: number): void {
  if (part.kind === 'cascade') {
    part.sleeve.position.x = -part.travel * amount;
    part.sleeve.updateMatrix();
    part.grille.visible = amount > MIN_VISIBLE_AMOUNT;
    return;
  }
  const { hinge } = part;
  if (part.kind === 'pivot') {
    hinge.rotation.z = amount * PIVOT_OPEN_ANGLE;
    part.openings.visible = amount > MIN_VISIBLE_AMOUNT;
  } else {
    hinge.rotation.z = part.side * amount * TARGET_OPEN_ANGLE;
    hinge.position.x = part.stowedX - part.travel * amount;
  }
  hinge.updateMatrix();
}
