import {
  BoxGeometry,
  type BufferGeometry,
  CylinderGeometry,
  Float32BufferAttribute,
  Group,
  Mesh,
  type Object3D,
  SphereGeometry,
  Vector3,
} from 'three';
import { mergeGeometries } from 'three/addons/utils/BufferGeometryUtils.js';
import { SERVICE_MATERIALS, type ServiceMaterial } from './materials';
import type { CrewMotion } from './motion';
import { addPieces } from './vehicle-shapes';

// ── The figure's shape: it faces +x, and at rest both arms point straight up ──

/**
 * Adds the shapes of a marshaller to an empty model, and returns the model. The simplified figure has no eye shield and
 * no elbows.
 */
export function buildCrewFigure(figure: Group, detail: 'detailed' | 'simplified'): Group {
  const isDetailed = detail === 'detailed';
  addPieces(figure, ({ add, box }) => {
    box('orange', [0.38, 0.58, 0.28], [0, 1.08, 0]); // vest
    box('lime', [0.4, 0.15, 0.3], [0, 1.2, 0]); // belt
    add('skin', new SphereGeometry(0.15, 10, 8), [0, 1.58, 0]);
    box('yellow', [0.35, 0.09, 0.34], [0, 1.7, 0]); // cap
    if (isDetailed) box('slate', [0.035, 0.045, 0.18], [0.143, 1.61, 0]); // eye shield
  });
  const buildArm = isDetailed ? buildArmWithElbow : buildStiffArm;
  for (const side of [-1, 1]) figure.add(buildLeg(side), buildArm(side));
  return figure;
}

function buildLeg(side: number): Group {
  const leg = buildJoint(0.8, 0.12 * side, { legSign: side, runtimeArticulation: true });
  const trousers = withVertexColor(new BoxGeometry(0.17, 0.6, 0.17).translate(0, -0.3, 0), 'slate');
  const shoe = withVertexColor(new BoxGeometry(0.3, 0.13, 0.2).translate(0.06, -0.66, 0), 'rubber');
  return leg.add(createBodyPart(mergeGeometries([trousers, shoe]), 'mixed'));
}

function buildStiffArm(side: number): Group {
  const arm = createBodyPart(new BoxGeometry(0.12, 0.55, 0.12).translate(0, 0.24, 0), 'orange');
  return buildShoulder(side).add(arm, buildWand(0.7));
}

function buildArmWithElbow(side: number): Group {
  const upperArm = createBodyPart(new BoxGeometry(0.12, 0.28, 0.12).translate(0, 0.14, 0), 'orange');
  const sleeve = withVertexColor(new BoxGeometry(0.1, 0.23, 0.1).translate(0, 0.115, 0), 'orange');
  const hand = withVertexColor(new SphereGeometry(0.065, 8, 6).translate(0, 0.27, 0), 'skin');
  const forearm = createBodyPart(mergeGeometries([sleeve, hand]), 'mixed');
  const elbow = buildJoint(0.28, 0, { crewElbow: true }).add(forearm, buildWand(0.45));
  return buildShoulder(side).add(upperArm, elbow);
}

const buildShoulder = (side: number): Group => buildJoint(1.3, 0.24 * side, { sign: side, runtimeArticulation: true });

function buildWand(height: number): Mesh {
  const wand = createBodyPart(new CylinderGeometry(0.035, 0.035, 0.42, 6), 'lime');
  wand.userData.crewWand = true;
  wand.position.y = height;
  return wand;
}

function buildJoint(y: number, z: number, userData: Record<string, unknown>): Group {
  const group = new Group();
  group.position.set(0, y, z);
  group.userData = userData;
  return group;
}

function createBodyPart(shape: BufferGeometry, material: ServiceMaterial): Mesh {
  const mesh = new Mesh(shape, SERVICE_MATERIALS[material]);
  mesh.castShadow = true;
  mesh.receiveShadow = true;
  return mesh;
}

function withVertexColor(shape: BufferGeometry, material: ServiceMaterial): BufferGeometry {
  const rgb = SERVICE_MATERIALS[material].color.toArray();
  const colors = Array.from({ length: shape.attributes.position.count }, () => rgb).flat();
  return shape.setAttribute('color', new Float32BufferAttribute(colors, 3));
}

// ── The figure's movements ──

export type CrewGesture = Partial<Pick<CrewMotion, 'distance' | 'walkingSpeed' | 'speed' | 'signal'>>;

/**
 * Maximum distance and time between two updates of a walking figure. If it has moved farther, it was placed elsewhere
 * and did not walk. After a longer time, its speed cannot be measured.
 */
const MAX_BETWEEN_UPDATES = { m: 5, s: 2 };
const WALKS_FROM_MPS = 0.08;
const PACE_M = 0.65;
const SWING_RAD = { leg: 0.42, arm: 0.3 };
const WAVE = { middleRad: 0.6, swingRad: 0.45, radPerS: 2.4 };
const SALUTE = { arm: [1.15, 0, -0.15], elbowRad: -2.25 };
const HANGING = Math.PI;
const RIGHT = 1;
const NO_GESTURE: CrewGesture = {};

/** Where and when a figure was last animated, whether it walked then, and how far it has walked in total. */
type Walk = { x: number; z: number; time: number; isWalking: boolean; distance: number };
const walks = new WeakMap<Object3D, Walk>();
const place = new Vector3();

/**
 * Moves the arms and legs of a figure. A walking figure swings them. A standing one waves two wands, or puts the wands
 * away and gives the signal in `motion`.
 */
export function animateCrewFigure(figure: Object3D, motion: CrewGesture = NO_GESTURE, time = 0): void {
  const { isWalking, distance } = updateWalk(figure, motion, time);
  const swing = isWalking ? Math.sin((distance * Math.PI) / PACE_M) : 0; // −1 to 1
  const { signal } = motion;
  const holdsWands = signal === undefined; // signals are given with bare hands
  for (const part of figure.children) {
    const { legSign: legSide, sign: armSide } = part.userData; // −1 left, 1 right
    if (legSide) part.rotation.z = swing * legSide * SWING_RAD.leg;
    if (!armSide) continue;
    if (isWalking) part.rotation.set(0, 0, HANGING - swing * armSide * SWING_RAD.arm);
    else poseStandingArm(part, armSide, signal, time);
    const isSaluting = !isWalking && signal === 'salute' && armSide === RIGHT;
    poseForearm(part, isSaluting ? SALUTE.elbowRad : 0, holdsWands);
  }
}

/** Turns an arm of a standing figure at the shoulder. */
function poseStandingArm(arm: Object3D, side: number, signal: CrewGesture['signal'], time: number): void {
  if (signal === 'hold') {
    arm.rotation.set(0, 0, HANGING + (side * Math.PI) / 4);
  } else if (signal === 'salute') {
    if (side === RIGHT) arm.rotation.set(SALUTE.arm[0], SALUTE.arm[1], SALUTE.arm[2]);
    else arm.rotation.set(0, 0, HANGING);
  } else {
    const waveRad = WAVE.middleRad + WAVE.swingRad * Math.sin(WAVE.radPerS * time);
    arm.rotation.set(side * waveRad, 0, 0);
  }
}

/** Updates whether a figure walks, and how far it has walked. */
function updateWalk(figure: Object3D, motion: CrewGesture, time: number): Walk {
  const { x, z } = figure.getWorldPosition(place);
  let walk = walks.get(figure);
  if (!walk) {
    walk = { x, z, time, isWalking: false, distance: 0 };
    walks.set(figure, walk);
  }
  const movedM = Math.hypot(x - walk.x, z - walk.z);
  const walkedM = movedM < MAX_BETWEEN_UPDATES.m ? movedM : 0;
  walk.isWalking = walkingSpeedOf(motion, walkedM, time - walk.time) > WALKS_FROM_MPS;
  walk.distance = motion.distance ?? walk.distance + walkedM;
  walk.x = x;
  walk.z = z;
  walk.time = time;
  return walk;
}

/**
 * Returns how fast a figure walks, m/s. If its motion does not say that, the speed is measured since the last update.
 */
function walkingSpeedOf(
  { walkingSpeed: actualSpeed, speed: wantedSpeed = 0 }: CrewGesture,
  walkedM: number,
  elapsedS: number,
): number {
  if (actualSpeed !== undefined) return actualSpeed;
  const isMeasurable = elapsedS > 0 && elapsedS < MAX_BETWEEN_UPDATES.s;
  return isMeasurable ? walkedM / elapsedS : wantedSpeed;
}

/** Bends the elbow of an arm, and shows or hides the wand in its hand. Looks for both in all parts of the arm. */
function poseForearm(armPart: Object3D, elbowRad: number, holdsWand: boolean): void {
  if (armPart.userData.crewElbow) armPart.rotation.x = elbowRad;
  if (armPart.userData.crewWand) armPart.visible = holdsWand;
  for (const child of armPart.children) poseForearm(child, elbowRad, holdsWand);
}
