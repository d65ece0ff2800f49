import { Group, MathUtils, type Mesh, type MeshStandardMaterial, type Object3D, type SpotLight, Vector3 } from 'three';
import {
  createSoftLights,
  type SoftLightOptions,
  type SoftLightSource,
  type SoftLights,
} from '../scene/blocks/lights/soft-lights';
import { updateMatricesOnlyWhileVisible } from '../scene/contracts/frozen-matrices';
import type { Triple } from './airframe/build';
import { type FuselageStation, roofAt } from './airframe/fuselage-loft';
import { aircraftTails } from './airframe/tails';
import { bellyAt } from './airframe/underside';
import { jetTipHeightAboveRoot, TURBOPROP_TIP_ABOVE_ROOT_M, type WingPlan, wingAt } from './airframe/wings';
import { createRigStore, disableMatrixUpdates, getOrCreateState } from './animation-rigs';
import { type GearLeg, isNoseLeg } from './gear/layout';
import { animateLandingGear, type GearStep } from './gear/motion';
import type { AircraftFamily } from './types/families';
import { estimatedWingTipX } from './types/planforms';
import { type AircraftProfile, groundYFor } from './types/profiles';

/** Positions of the lamps on an aircraft type. Metres, model frame. */
type LightLayout = { landing: Triple[]; taxi: Triple[]; beacons: Triple[]; isAtr: boolean };
/** The beam of a lamp. Models have no spotlights of their own: `assignSpotlights` gives them some of the scene's. */
type Beam = { from: Vector3; to: Vector3; look: BeamLook; isOn: boolean };
type AircraftLightRig = {
  root: Group;
  nav: SoftLights;
  beacon: SoftLights;
  strobe: SoftLights;
  landing: SoftLights;
  taxi: SoftLights;
  landingBeams: Beam[];
  taxiBeams: Beam[];
  tailBeams: Beam[];
  layout: LightLayout;
  fin: Mesh | null;
  cockpitMaterial: MeshStandardMaterial;
  cabinMaterial: MeshStandardMaterial | null;
  phase: number; // offset within the flash cycle, 0 … 1. Depends on the size, so that not all aircraft flash together
  isLitForNight: boolean | null; // whether cabin and cockpit were last lit for the night
};

/**
 * Stored as `lightingState` in a model's userData. Always an estimate, because aircraft do not report which lights are
 * on.
 */
export type LightingState = {
  landing: boolean;
  taxi: boolean;
  beacon: boolean;
  night: boolean;
  cabin: boolean;
  estimated: true;
};

export type AircraftLightState = {
  enabled?: boolean;
  night?: boolean;
  ground?: boolean;
  /** Speed over the ground, km/h. */
  speed?: number;
  /** Metres above the ground. */
  height?: number;
  /** Whether the aircraft is known from the schedule only. */
  inferred?: boolean;
  /** Time in seconds, from any clock that runs steadily. */
  time?: number;
  /** Whether the lamps cast real light on their surroundings. */
  project?: boolean;
  engineRunning?: boolean;
  /** Text that describes the ground movement. */
  phase?: string;
  /** State of the ground crew that leaves the aircraft after its pushback. Missing at other times. */
  groundDispatch?: object | null;
};

const rigs = createRigStore<AircraftLightRig>('airport.aircraftLights');

const MIN_MOVING_KMH = 4;
const MIN_RUNWAY_KMH = 65; // an aircraft that is faster on the ground is landing or taking off, not taxiing
const MAX_LANDING_LIGHTS_M = 3050; // 10,000 ft
const MAX_ATR_TAXI_LIGHTS_M = 200;
/** The engines run if `phase` contains one of these words. */
const RUNNING_PHASES = ['後推', '推出', '啟動', '滑行', '跑道前等待', '出發放行'];
const FLASH_TIMING_S = { cycleS: 1.2, beacon: 0.14, strobe: [0.055, 0.15, 0.205] };
const COLORS = {
  left: 0xff3029,
  right: 0x22ff73,
  tail: 0xfff4e7,
  beacon: 0xff241d,
  strobe: 0xffffff,
  landing: 0xfff4dc,
  taxi: 0xfff2d5,
  beam: 0xfff3dd,
  tailBeam: 0xfff4e5,
};
const GLOW_LOOK = {
  cockpit: { color: 0xabc3bd, intensity: 0.095 },
  cabin: { day: 0x182c40, night: 0xffe7bd, color: 0xffdfa8, intensity: 0.95 },
  fin: { lit: 0.04, unlit: 0.12 }, // weaker while the tail beams light the fin
};
const LAMP_OFFSET_M = 0.1; // distance ahead of the wing's leading edge
const SKIN_OFFSET_M = { beacon: 0.2, taxi: 0.1 };
const SIDES = [-1, 1] as const;

/** Returns the positions of the landing lamps, taxi lamps and beacons of a type. */
function aircraftLightLayout(
  profile: AircraftProfile,
  family: AircraftFamily,
  legs: readonly GearLeg[],
  fuselageSections: readonly FuselageStation[],
): LightLayout {
  const { length, width, turboprop } = profile;
  const groundY = groundYFor(profile);
  const bodyRadius = width / 2;
  const bellyX = 0.03 * length;
  const bellyBeacon: Triple = [bellyX, bellyAt(profile, fuselageSections, bellyX) - SKIN_OFFSET_M.beacon, 0];
  const noseX = legs.find(isNoseLeg)?.x ?? 0.34 * length;
  const mainX = legs.find((leg) => !isNoseLeg(leg))?.x ?? -0.08 * length;
  if (family === 'ATR72') {
    return {
      landing: SIDES.map((side) => [mainX + 0.105 * length, -0.55 * bodyRadius, side * 1.18 * bodyRadius]),
      taxi: SIDES.map((side) => [noseX + 0.15, groundY + 0.8, side * 0.18]),
      beacons: [finBeaconPosition(profile, family), bellyBeacon],
      isAtr: true,
    };
  }
  const taxiX = noseX + 0.2; // in front of the nose strut
  return {
    landing: SIDES.map((side) => [
      0.085 * length,
      (turboprop ? 0.9 : -0.48) * bodyRadius + 0.15,
      side * 1.42 * bodyRadius,
    ]),
    taxi: [[taxiX, Math.min(groundY + 1.5, bellyAt(profile, fuselageSections, taxiX) - SKIN_OFFSET_M.taxi), 0]],
    beacons: [[0, roofAt(fuselageSections, 0) + SKIN_OFFSET_M.beacon, 0], bellyBeacon],
    isAtr: false,
  };
}

function finBeaconPosition({ length }: AircraftProfile, family: AircraftFamily): Triple {
  const [, [leadingFromNose, y], [trailingFromNose]] = aircraftTails[family].fin;
  return [length / 2 - (leadingFromNose + trailingFromNose) / 2, y + SKIN_OFFSET_M.beacon, 0];
}

/** Adds the lights to a model. Reads `gearLayout` and `wingPlan` from its userData, and finds its fin by name. */
export function buildAircraftLights(
  model: Group,
  profile: AircraftProfile,
  family: AircraftFamily,
  cockpitMaterial: MeshStandardMaterial,
  cabinMaterial: MeshStandardMaterial | null,
  { rings }: { rings: readonly FuselageStation[] },
): void {
  const { gearLayout = [] } = model.userData;
  const wingPlan: WingPlan | undefined = model.userData.wingPlan;
  const layout = aircraftLightLayout(profile, family, gearLayout, rings);
  const root = new Group();
  root.name = 'Aircraft operational lighting';
  root.userData.runtimeLighting = true;
  const addSoftLights = (name: string, sources: SoftLightSource[], options: SoftLightOptions) => {
    const lights = createSoftLights(sources, options);
    lights.name = name;
    updateMatricesOnlyWhileVisible(lights);
    root.add(lights);
    return lights;
  };

  const rightWingTip = wingPlan?.tip ?? estimateWingTip(profile, family);
  const [tailX, , , tailY] = rings[0];
  const tail: Triple = [tailX - 0.03, tailY, 0];
  const { taxi, beacons } = layout;
  const areHiddenInWing = wingPlan !== undefined && !layout.isAtr;
  const landing = areHiddenInWing ? layout.landing.map((lamp) => moveOutOfWing(lamp, wingPlan)) : layout.landing;
  const beaconLights = beacons.map((position) => ({ position, color: COLORS.beacon }));
  rigs.attach(model, {
    root,
    nav: addSoftLights('Navigation lights', navigationLights(rightWingTip, tail), {
      size: 2.3,
      minPixels: 4,
      maxPixels: 12,
    }),
    beacon: addSoftLights('Anti-collision beacons', beaconLights, { size: 3, minPixels: 3, maxPixels: 15 }),
    strobe: addSoftLights('Strobes', strobeLights(rightWingTip, tail), { size: 3.6, minPixels: 3, maxPixels: 16 }),
    landing: addSoftLights('Landing lamps', forwardLights(landing, COLORS.landing), {
      size: 4,
      minPixels: 6,
      maxPixels: 18,
    }),
    taxi: addSoftLights('Taxi and takeoff lamps', forwardLights(taxi, COLORS.taxi), {
      size: 2,
      minPixels: 2,
      maxPixels: 12,
    }),
    landingBeams: landing.map((lamp) => createLandingBeam(lamp, layout.isAtr)),
    taxiBeams: taxi.map(createTaxiBeam),
    tailBeams: SIDES.map((side) => createTailBeam(profile, layout, side)),
    layout,
    fin: (model.getObjectByName('Airline vertical tail') as Mesh | undefined) ?? null,
    cockpitMaterial,
    cabinMaterial,
    phase: (0.071 * profile.length + 0.037 * profile.span) % 1,
    isLitForNight: null,
  });
  root.traverse(disableMatrixUpdates);
  model.add(root);
  updateAircraftLights(model, { inferred: true });
}

/** Returns the red light at the left wing tip, the green one at the right wing tip, and the white one at the tail. */
function navigationLights(rightWingTip: Triple, tail: Triple): SoftLightSource[] {
  const [x, y, z] = rightWingTip;
  return [
    { position: [x, y + 0.13, -z], color: COLORS.left, direction: [0.4, 0, -1] },
    { position: [x, y + 0.13, z], color: COLORS.right, direction: [0.4, 0, 1] },
    { position: tail, color: COLORS.tail, direction: [-1, 0, 0] },
  ];
}

/** Returns the strobes at the front of the wing tips and at the tail. Further back, a winglet would hide them. */
function strobeLights(rightWingTip: Triple, [tailX, tailY, tailZ]: Triple): SoftLightSource[] {
  const [x, y, z] = rightWingTip;
  return [
    { position: [x, y + 0.13, -z], color: COLORS.strobe },
    { position: [x, y + 0.13, z], color: COLORS.strobe },
    { position: [tailX - 0.05, tailY, tailZ], color: COLORS.strobe },
  ];
}

const forwardLights = (positions: readonly Triple[], color: number): SoftLightSource[] =>
  positions.map((position) => ({ position, color, direction: [1, 0, 0] }));

type BeamLook = { color: number; intensity: number; distance: number; angle: number; penumbra: number };
const LANDING_BEAM: BeamLook = { color: COLORS.beam, intensity: 4200, distance: 210, angle: 0.19, penumbra: 0.8 };
const TAXI_BEAM: BeamLook = { color: COLORS.beam, intensity: 1400, distance: 100, angle: 0.25, penumbra: 0.8 };

const createBeam = (from: Triple, to: Triple, look: BeamLook): Beam => ({
  from: new Vector3(...from),
  to: new Vector3(...to),
  look,
  isOn: false,
});

/** Returns a beam that is aimed downwards and outwards, so that it misses the aircraft's own nose. */
function createLandingBeam([x, y, z]: Triple, isAtr: boolean): Beam {
  const [dropM, outwardM] = isAtr ? [18, 7] : [12, 18];
  const look = isAtr ? { ...LANDING_BEAM, angle: 0.12 } : LANDING_BEAM;
  const target: Triple = [x + 0.85 * look.distance, y - dropM, z + Math.sign(z) * outwardM];
  return createBeam([x, y, z], target, look);
}

const createTaxiBeam = ([x, y, z]: Triple): Beam =>
  createBeam([x, y, z], [x + 0.85 * TAXI_BEAM.distance, y - 4, z], TAXI_BEAM);

/** Moves a lamp that would be hidden inside the wing to the front of its leading edge. */
function moveOutOfWing([x, y, z]: Triple, plan: WingPlan): Triple {
  const { leading, y: wingY } = wingAt(plan, Math.abs(z));
  return x < leading + LAMP_OFFSET_M ? [leading + LAMP_OFFSET_M, wingY, z] : [x, y, z];
}

/** Returns the beam that shines from the tailplane on the airline's logo on the fin. */
function createTailBeam(profile: AircraftProfile, { isAtr }: LightLayout, side: 1 | -1): Beam {
  const { length, width, height } = profile;
  const finTipY = groundYFor(profile) + height;
  const tailplaneY = isAtr ? 0.76 * finTipY - 0.15 : 0.125 * width; // the ATR 72 has its tailplane on top of the fin
  const lampPosition: Triple = [-0.36 * length, tailplaneY, side * 0.6 * width];
  const logoPosition: Triple = [-0.435 * length, 0.62 * finTipY, side * 0.08];
  const look = { color: COLORS.tailBeam, intensity: 45, distance: 1.8 * height, angle: 0.68, penumbra: 0.85 };
  return createBeam(lampPosition, logoPosition, look);
}

/** Estimates the position of the right wing tip, for a model without a wing plan. */
function estimateWingTip(profile: AircraftProfile, family: AircraftFamily): Triple {
  const { length, width, span, turboprop } = profile;
  if (turboprop) return [-0.05 * length, 0.45 * width + TURBOPROP_TIP_ABOVE_ROOT_M, span / 2];
  return [estimatedWingTipX(profile, family), -0.24 * width + jetTipHeightAboveRoot(profile, family), span / 2];
}

/** Updates the lights and the landing gear of a model for one frame. */
export function updateAircraftLights(model: Object3D, state: AircraftLightState = {}): void {
  if (model.userData.profile) moveLandingGear(model, state);
  const rig = rigs.of(model);
  if (rig) updateLights(model, rig, state);
}

function updateLights(model: Object3D, rig: AircraftLightRig, state: AircraftLightState): void {
  const { enabled = true, project: castsBeams = false } = state;
  const lighting = updateLightingState(model, rig, state);
  const { night, landing, taxi } = lighting;
  rig.root.visible = enabled;
  updateLamps(rig, lighting, state);

  const areBeamsOn = night && castsBeams;
  switchBeams(rig.landingBeams, areBeamsOn && landing);
  switchBeams(rig.taxiBeams, areBeamsOn && taxi);
  switchBeams(rig.tailBeams, areBeamsOn);
  if (rig.fin) lightFin(rig.fin, night, areBeamsOn);
  if (rig.isLitForNight !== night) lightCabin(rig, night);
}

/** Updates the lamps themselves. Their beams are separate. */
function updateLamps(rig: AircraftLightRig, lighting: LightingState, state: AircraftLightState): void {
  const { ground: isOnGround = true, speed = 0, inferred: isKnownFromScheduleOnly = false, time = 0 } = state;
  const { night } = lighting;
  setLights(rig.nav, !isKnownFromScheduleOnly || night, night ? 2 : 0.7);
  rig.nav.material.uniforms.minPixels.value = night ? 4 : 2;
  setLights(rig.landing, lighting.landing, night ? 2 : 1);
  setLights(rig.taxi, lighting.taxi, night ? 2 : 1);

  const cycleTime = MathUtils.euclideanModulo(time + rig.phase, FLASH_TIMING_S.cycleS);
  setLights(rig.beacon, lighting.beacon && cycleTime < FLASH_TIMING_S.beacon, night ? 2.2 : 1.3);
  const isOnRunwayOrAirborne = !isOnGround || speed > MIN_RUNWAY_KMH;
  rig.strobe.visible = isInOperation(state) && isOnRunwayOrAirborne && isStrobeFlashing(cycleTime);
}

const gearStep: GearStep = {}; // one object for all aircraft and frames, to spare allocations

function moveLandingGear(model: Object3D, { ground = true, height = 0, time = 0 }: AircraftLightState): void {
  gearStep.ground = ground;
  gearStep.height = height;
  gearStep.time = time;
  gearStep.occluded = model.userData.modelOccluded === true;
  animateLandingGear(model, gearStep);
}

/** Decides which lights are on, and stores that in the model's userData. */
function updateLightingState(
  model: Object3D,
  { layout: { isAtr }, cabinMaterial }: AircraftLightRig,
  state: AircraftLightState,
): LightingState {
  const { enabled = true, night = false } = state;
  const lighting = getOrCreateState<LightingState>(model, 'lightingState');
  lighting.landing = isInOperation(state) && usesLandingLights(state);
  lighting.taxi = isInOperation(state) && usesTaxiLights(state, isAtr);
  lighting.beacon = enabled && areEnginesRunning(state);
  lighting.night = enabled && night;
  lighting.cabin = lighting.night && cabinMaterial !== null;
  lighting.estimated = true;
  return lighting;
}

/** Returns whether an aircraft flies or taxis. One that is known from the schedule only is parked. */
function isInOperation({ enabled = true, inferred = false, ground = true, speed = 0 }: AircraftLightState): boolean {
  return enabled && !inferred && (!ground || speed > MIN_MOVING_KMH);
}

function usesLandingLights({ ground: isOnGround = true, speed = 0, height = 0 }: AircraftLightState): boolean {
  return isOnGround ? speed > MIN_RUNWAY_KMH : height < MAX_LANDING_LIGHTS_M;
}

function usesTaxiLights(state: AircraftLightState, isAtr: boolean): boolean {
  const { ground: isOnGround = true, height = 0 } = state;
  if (isOnGround) return isAtr || !usesLandingLights(state);
  return isAtr && height < MAX_ATR_TAXI_LIGHTS_M;
}

function areEnginesRunning(state: AircraftLightState): boolean {
  const { engineRunning, ground: isOnGround = true, speed = 0, groundDispatch, phase = '' } = state;
  if (engineRunning !== undefined) return engineRunning;
  const isMoving = !isOnGround || speed > MIN_MOVING_KMH;
  const hasBeenPushedBack = Boolean(groundDispatch); // the engines are started during the pushback
  return isMoving || hasBeenPushedBack || isRunningPhase(phase);
}

function isRunningPhase(phase: string): boolean {
  for (const words of RUNNING_PHASES) if (phase.includes(words)) return true;
  return false;
}

/** Returns whether the strobes are lit at a time within the flash cycle. They flash twice in each. */
function isStrobeFlashing(cycleTime: number): boolean {
  const [firstEnd, secondStart, secondEnd] = FLASH_TIMING_S.strobe;
  return cycleTime < firstEnd || (cycleTime > secondStart && cycleTime < secondEnd);
}

function setLights(lights: SoftLights, visible: boolean, brightness: number): void {
  lights.visible = visible;
  lights.material.uniforms.brightness.value = brightness;
}

function switchBeams(beams: readonly Beam[], on: boolean): void {
  for (const beam of beams) beam.isOn = on;
}

/**
 * Moves the scene's spotlights to those beams of a model that are switched on, beginning with the spotlight at
 * `firstFreeIndex`. Returns the index of the first spotlight that is still free.
 */
export function assignSpotlights(model: Object3D, spotlights: readonly SpotLight[], firstFreeIndex: number): number {
  const rig = rigs.of(model);
  if (!rig) return firstFreeIndex;
  model.updateWorldMatrix(true, false);
  let freeIndex = assignSpotlightsToBeams(model, rig.landingBeams, spotlights, firstFreeIndex);
  freeIndex = assignSpotlightsToBeams(model, rig.taxiBeams, spotlights, freeIndex);
  freeIndex = assignSpotlightsToBeams(model, rig.tailBeams, spotlights, freeIndex);
  return freeIndex;
}

function assignSpotlightsToBeams(
  model: Object3D,
  beams: readonly Beam[],
  spotlights: readonly SpotLight[],
  freeIndex: number,
): number {
  for (const { from, to, look, isOn } of beams) {
    if (!isOn || freeIndex >= spotlights.length) continue;
    const light = spotlights[freeIndex++];
    light.color.set(look.color);
    light.intensity = look.intensity;
    light.distance = look.distance;
    light.angle = look.angle;
    light.penumbra = look.penumbra;
    light.position.copy(from).applyMatrix4(model.matrixWorld);
    light.target.position.copy(to).applyMatrix4(model.matrixWorld);
  }
  return freeIndex;
}

function lightFin(fin: Mesh, isNight: boolean, isLitByBeams: boolean): void {
  const { material } = fin;
  if (Array.isArray(material)) {
    for (const face of material) lightFinFace(face as MeshStandardMaterial, fin, isNight, isLitByBeams);
  } else {
    lightFinFace(material as MeshStandardMaterial, fin, isNight, isLitByBeams);
  }
}

/** Lets a face of the fin glow at night if it shows artwork, or if the whole fin has the airline's colour. */
function lightFinFace(face: MeshStandardMaterial, fin: Mesh, isNight: boolean, isLitByBeams: boolean): void {
  const hasArtwork = face.map !== null;
  const hasSingleColour: boolean = fin.userData.monochrome;
  const glows = isNight && (hasArtwork || hasSingleColour);
  const glowIntensity = isLitByBeams ? GLOW_LOOK.fin.lit : GLOW_LOOK.fin.unlit;
  face.emissive.copy(face.color);
  face.emissiveIntensity = glows ? glowIntensity : 0;
}

function lightCabin(rig: AircraftLightRig, isNight: boolean): void {
  const { cockpitMaterial: cockpit, cabinMaterial: cabin } = rig;
  rig.isLitForNight = isNight;
  cockpit.emissive.set(GLOW_LOOK.cockpit.color);
  cockpit.emissiveIntensity = isNight ? GLOW_LOOK.cockpit.intensity : 0;
  if (!cabin) return;
  cabin.color.set(isNight ? GLOW_LOOK.cabin.night : GLOW_LOOK.cabin.day);
  cabin.emissive.set(GLOW_LOOK.cabin.color);
  cabin.emissiveIntensity = isNight ? GLOW_LOOK.cabin.intensity : 0;
}
