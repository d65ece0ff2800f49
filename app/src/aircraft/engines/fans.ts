import {
  BufferAttribute,
  type BufferGeometry,
  CircleGeometry,
  DoubleSide,
  Group,
  type Material,
  MathUtils,
  Mesh,
  MeshBasicMaterial,
  type MeshStandardMaterial,
  type Object3D,
  PlaneGeometry,
  SphereGeometry,
} from 'three';
import { mergeGeometries } from 'three/addons/utils/BufferGeometryUtils.js';
import { updateMatricesOnlyWhileVisible } from '../../scene/contracts/frozen-matrices';
import type { Triple } from '../airframe/build';
import { animationStep, createRigStore, disableMatrixUpdates, getOrCreateState } from '../animation-rigs';

type FanRig = { root: Group; rotors: Mesh[]; speed: number; stoppedS: number };
type Propeller = { rotor: Group; disc: Mesh<BufferGeometry, MeshBasicMaterial>; bladePivots: Object3D[] };
type PropellerRig = { rotors: Propeller[]; speed: number; stoppedS: number; pitch: number };

/** Stored as `engineFanState` in a model's userData. */
export type EngineFanState = { running: boolean; angularSpeed: number; estimated: true; engines: number };
/** Stored as `propellerState` in a model's userData. */
export type PropellerState = { running: boolean; angularSpeed: number };

export type AircraftEngineState = {
  ground?: boolean;
  /** Speed over the ground, km/h. */
  speed?: number;
  onApron?: boolean;
  /** Whether the aircraft is parked according to the schedule, with no departure under way. */
  inferredParked?: boolean;
  engineRunning?: boolean;
  paused?: boolean;
  /** Seconds since the previous frame. */
  dt?: number;
};

const fanRigs = createRigStore<FanRig>('airport.aircraftEngineFans');
const propellerRigs = createRigStore<PropellerRig>('airport.aircraftPropellers');

const MIN_MOVING_KMH = 1;
const FAN_BLADES = 12;
/**
 * A blade of a jet engine, in shares of the engine's radius. `depthM` and `aheadM` are metres along the engine's axis:
 * the rotating blades lie ahead of the fixed ones.
 */
const FAN_BLADE = {
  innerRadius: 0.13,
  outerRadius: 0.79,
  rootWidth: 0.12,
  tipWidth: 0.3,
  sweep: -0.14,
  depthM: 0.06,
  aheadM: 0.05,
  steps: 4,
};
// Speeds in rad/s, far below the real ones: on a screen, faster blades would seem to stand still or turn backwards.
const FAN = { airborne: 12, idle: 6, perTakeoffSpeed: 8, takeoffKmh: 150, spinUp: 1.5, spinDown: 0.7, stopped: 0.02 };
/** How long the fans keep turning after the aircraft has stopped on an apron. */
const FAN_OVERRUN_S = 30;
const MAX_FAN_TURN = 0.18; // radians in one frame
const PROPELLER = { running: 24, spinUp: 3, spinDown: 2, stopped: 0.05, blurredFrom: 4, blur: 0.12 };
const PROPELLER_OVERRUN_S = 3;
const PITCH_DEG = { forward: 25, reverseTravel: 48 };
const BLUR_COLOR = 0x7d8b93;

/** Blade geometries by their dimensions and colours. All models of a type share them. */
const bladeShapes = new Map<string, BufferGeometry>();

function cachedShape(key: string, create: () => BufferGeometry): BufferGeometry {
  const shape = bladeShapes.get(key) ?? create();
  bladeShapes.set(key, shape);
  return shape;
}

/**
 * Adds the rotating blades of a jet engine. `bladeRadiusShare` is how far they reach, as a share of the engine's
 * radius.
 */
export function addJetFanRotor(
  model: Group,
  position: Triple,
  engineRadius: number,
  material: Material,
  bladeRadiusShare = FAN_BLADE.outerRadius,
): Mesh {
  const rig = fanRigs.of(model) ?? createFanRig(model);
  const rotor = new Mesh(
    cachedShape(`fan ${engineRadius} ${bladeRadiusShare}`, () => createFanBlades(engineRadius, bladeRadiusShare)),
    material,
  );
  rotor.name = 'Jet engine rotating fan';
  rotor.userData.aircraftEngineFan = true;
  rotor.position.set(...position);
  disableMatrixUpdates(rotor);
  rig.root.add(rotor);
  rig.rotors.push(rotor);
  return rotor;
}

function createFanRig(model: Group): FanRig {
  const root = new Group();
  root.name = 'Operating jet engine fans';
  updateMatricesOnlyWhileVisible(root);
  root.userData.runtimeEngineFans = true;
  model.add(root);
  return fanRigs.attach(model, { root, rotors: [], speed: 0, stoppedS: 0 });
}

/** Returns all blades of a fan. */
function createFanBlades(engineRadius: number, bladeRadiusShare: number): BufferGeometry {
  const blade = new PlaneGeometry(1, 1, 1, FAN_BLADE.steps);
  const { position } = blade.attributes;
  for (let i = 0; i < position.count; i++) {
    const across = position.getX(i);
    const lengthShare = position.getY(i) + 0.5;
    position.setXYZ(i, ...fanBladePoint(across, lengthShare, engineRadius, bladeRadiusShare));
  }
  blade.computeVertexNormals();
  return mergeGeometries(
    Array.from({ length: FAN_BLADES }, (_, k) => blade.clone().rotateX((k / FAN_BLADES) * 2 * Math.PI)),
  );
}

/**
 * Returns a point of a blade that points up. The blade is curved and widens outwards. `across` runs from -0.5 to 0.5
 * over its width, and `lengthShare` from 0 at its root to 1 at its tip.
 */
function fanBladePoint(
  across: number,
  lengthShare: number,
  engineRadius: number,
  bladeRadiusShare: number,
): [x: number, y: number, z: number] {
  const { innerRadius, rootWidth, tipWidth, sweep, depthM, aheadM } = FAN_BLADE;
  const width = MathUtils.lerp(rootWidth, tipWidth, lengthShare);
  return [
    aheadM + across * depthM,
    MathUtils.lerp(innerRadius, bladeRadiusShare, lengthShare) * engineRadius,
    (across * width + sweep * lengthShare ** 2) * engineRadius,
  ];
}

export function addPropellerRotor(
  model: Group,
  position: Triple,
  radius: number,
  { blade, tip, bladeCount = 6 }: { blade: MeshStandardMaterial; tip: MeshStandardMaterial; bladeCount?: number },
): void {
  const rotor = new Group();
  rotor.name = `${bladeCount}-blade propeller`;
  rotor.userData.aircraftPropeller = true;
  rotor.userData.bladeCount = bladeCount;
  rotor.position.set(...position);

  // The colours of blade and tip are stored in the geometry, so that each blade takes one draw call.
  const bladeMaterial = blade.clone();
  bladeMaterial.color.set(0xffffff);
  bladeMaterial.vertexColors = true;
  const shape = cachedShape(`blade ${radius} ${blade.color.getHex()} ${tip.color.getHex()}`, () =>
    createPropellerBlade(radius, blade, tip),
  );
  const bladePivots = Array.from({ length: bladeCount }, (_, k) => {
    const holder = new Group();
    holder.rotation.x = (k / bladeCount) * 2 * Math.PI;
    const bladePivot = new Group();
    bladePivot.name = 'Variable pitch blade';
    bladePivot.rotation.y = MathUtils.degToRad(PITCH_DEG.forward);
    bladePivot.add(new Mesh(shape, bladeMaterial));
    holder.add(bladePivot);
    rotor.add(holder);
    return bladePivot;
  });

  const disc = new Mesh(
    cachedShape(`disc ${radius}`, () => new CircleGeometry(radius, 48).rotateY(Math.PI / 2)),
    new MeshBasicMaterial({
      color: BLUR_COLOR,
      side: DoubleSide,
      forceSinglePass: true, // both sides look the same
      transparent: true,
      opacity: 0,
      depthWrite: false,
    }),
  );
  disc.name = 'Propeller motion blur';
  disc.visible = false;
  rotor.add(disc);
  rotor.traverse(disableMatrixUpdates);
  model.add(rotor);

  const rig =
    propellerRigs.of(model) ??
    propellerRigs.attach(model, { rotors: [], speed: 0, stoppedS: 0, pitch: PITCH_DEG.forward });
  rig.rotors.push({ rotor, disc, bladePivots });
}

function createPropellerBlade(radius: number, blade: MeshStandardMaterial, tip: MeshStandardMaterial): BufferGeometry {
  const createEllipsoid = (
    segments: [number, number],
    scale: Triple,
    distance: number,
    { color }: MeshStandardMaterial,
  ) => {
    const shape = new SphereGeometry(1, ...segments).scale(...scale).translate(0, distance, 0);
    const colors = new Float32Array(shape.attributes.position.count * 3);
    for (let i = 0; i < colors.length; i += 3) color.toArray(colors, i);
    return shape.setAttribute('color', new BufferAttribute(colors, 3));
  };
  return mergeGeometries([
    createEllipsoid([8, 6], [0.08, 0.48 * radius, 0.13], 0.54 * radius, blade),
    createEllipsoid([8, 6], [0.035, 0.12, 0.14], 0.94 * radius, tip),
  ]);
}

/** Turns fans and propellers by one frame. Their speed approaches the one that the aircraft's state suggests. */
export function updateAircraftEngines(model: Object3D, state: AircraftEngineState = {}): void {
  const fans = fanRigs.of(model);
  if (fans && !state.paused) updateFans(model, fans, state);
  const propellers = propellerRigs.of(model);
  if (propellers) updatePropellers(model, propellers, state);
}

type EngineRig = { speed: number; stoppedS: number };

function updateFans(model: Object3D, rig: FanRig, state: AircraftEngineState): void {
  const step = animationStep(state.dt ?? 0);
  countStoppedTime(rig, state, step);
  const isRunning = areFansRunning(rig, state);
  easeRotorSpeed(rig, isRunning ? runningFanSpeed(state) : 0, step, FAN);
  const angle = Math.min(MAX_FAN_TURN, rig.speed * step);
  if (angle > 0 && rig.root.visible) for (const rotor of rig.rotors) rotateRotor(rotor, angle);

  const fanState = getOrCreateState<EngineFanState>(model, 'engineFanState');
  fanState.running = isRunning;
  fanState.angularSpeed = rig.speed;
  fanState.estimated = true;
  fanState.engines = rig.rotors.length;
}

function areFansRunning({ stoppedS }: FanRig, state: AircraftEngineState): boolean {
  const { ground: isOnGround = false, engineRunning, inferredParked: isParkedBySchedule = false } = state;
  if (!isOnGround) return true;
  if (engineRunning !== undefined) return engineRunning;
  return !isParkedBySchedule && stoppedS < FAN_OVERRUN_S;
}

function runningFanSpeed(state: AircraftEngineState): number {
  if (!state.ground) return FAN.airborne;
  return FAN.idle + FAN.perTakeoffSpeed * Math.min(1, groundSpeedOf(state) / FAN.takeoffKmh);
}

/** Returns the speed over the ground in km/h, or 0 if it is unknown. */
const groundSpeedOf = ({ speed }: AircraftEngineState): number => Math.max(0, speed || 0);

function updatePropellers(model: Object3D, rig: PropellerRig, state: AircraftEngineState): void {
  const step = animationStep(state.dt ?? 0);
  countStoppedTime(rig, state, step);
  const isRunning = !state.inferredParked && rig.stoppedS < PROPELLER_OVERRUN_S;
  easeRotorSpeed(rig, isRunning ? PROPELLER.running : 0, step, PROPELLER);
  const angle = rig.speed * step;
  for (const { rotor, disc } of rig.rotors) {
    if (angle > 0) rotateRotor(rotor, angle);
    disc.visible = rig.speed > PROPELLER.blurredFrom;
    disc.material.opacity = PROPELLER.blur * Math.min(1, rig.speed / PROPELLER.running);
  }
  const reverseThrust: number = model.userData.propellerReverse ?? 0;
  setBladePitch(rig, PITCH_DEG.forward - PITCH_DEG.reverseTravel * reverseThrust);

  const propellerState = getOrCreateState<PropellerState>(model, 'propellerState');
  propellerState.running = isRunning;
  propellerState.angularSpeed = rig.speed;
}

function setBladePitch(rig: PropellerRig, pitchDeg: number): void {
  if (rig.pitch === pitchDeg) return;
  rig.pitch = pitchDeg;
  for (const { bladePivots } of rig.rotors) {
    for (const blade of bladePivots) {
      blade.rotation.y = MathUtils.degToRad(pitchDeg);
      blade.updateMatrix();
    }
  }
}

/** Counts for how long the aircraft has stood on an apron. */
function countStoppedTime(rig: EngineRig, state: AircraftEngineState, step: number): void {
  const isStopped = state.ground && state.onApron && groundSpeedOf(state) < MIN_MOVING_KMH;
  rig.stoppedS = isStopped ? rig.stoppedS + step : 0;
}

type Inertia = { spinUp: number; spinDown: number; stopped: number };

function easeRotorSpeed(
  rig: EngineRig,
  targetSpeed: number,
  step: number,
  { spinUp, spinDown, stopped }: Inertia,
): void {
  rig.speed += (targetSpeed - rig.speed) * (1 - Math.exp(-step * (targetSpeed > 0 ? spinUp : spinDown)));
  if (targetSpeed === 0 && rig.speed < stopped) rig.speed = 0;
}

function rotateRotor(rotor: Object3D, angle: number): void {
  rotor.rotation.x = (rotor.rotation.x + angle) % (2 * Math.PI);
  rotor.updateMatrix();
}
