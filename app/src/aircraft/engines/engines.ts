import {
  BoxGeometry,
  type BufferGeometry,
  CircleGeometry,
  ConeGeometry,
  MathUtils,
  SphereGeometry,
  TorusGeometry,
} from 'three';
import type { AirframeBuild, Triple } from '../airframe/build';
import { createExtrudedPlate } from '../airframe/extruded-plate';
import type { Side } from '../airframe/skin-surfaces';
import { type WingStation, wingAt, wingRootHeight } from '../airframe/wings';
import { type AircraftProfile, isMilitary } from '../types/profiles';
import { addJetFanRotor, addPropellerRotor } from './fans';
import { buildNacelleShell, NACELLE, type NacelleRing, type NacelleShell } from './nacelle-shell';
import { buildThrustReverser } from './reversers';

/** The centre of a nacelle, and the section of the wing above it. */
export type EnginePosition = { x: number; y: number; z: number; wing: Omit<WingStation, 'z'> };

/** Distance from a nacelle's centre to its intake lip or propeller, as a share of its length. */
const NACELLE_FRONT_SHARE = 0.54;
/**
 * Tail of the cowling behind a turboprop's nacelle, as rings [distance from the nacelle, radius]. Distances are shares
 * of the tail's length, and radii are shares of the nacelle's radius.
 */
const COWLING_TAIL_RINGS = [
  [1, 0],
  [0.7, 0.25],
  [0.35, 0.47],
] as const;
const COWLING_TAIL_LENGTH = 1.2; // as a multiple of the nacelle's radius
// The front of a turboprop's nacelle ends in a ring that is hidden in the spinner: `overlapM` ahead of the spinner's
// base, and with `coveredRadiusShare` of the spinner's radius.
const SPINNER = { radiusM: 0.27, lengthM: 0.65, aheadM: 0.22, overlapM: 0.02, coveredRadiusShare: 0.9 };
const NARROWING_TO_SPINNER = 0.3; // of a turboprop's nacelle: 0 = not at all, 1 = down to the radius of the spinner
const FLAT_BOTTOM_SHARE = 0.72; // distance of a flattened nacelle's bottom from its axis, as a share of its radius
/**
 * Dark disc around the exhaust cone that hides the empty inside of the nacelle. Shares of the nacelle's length and
 * radius.
 */
const NOZZLE = { x: -0.45, radius: 0.7 };
const BLADES = 12;
const CHEVRONS = 14;
const PROPELLER = { radiusM: 1.965, blades: 6, aheadM: 0.25, rimPoints: 32 };
const TURN_FORWARD = Math.PI / 2; // rotation about y that turns a flat shape towards the nose

export function enginePositionsFor({ profile, planform, wingPlan }: AirframeBuild, side: Side): EnginePosition[] {
  const length = nacelleLengthFor(profile);
  const noseX = profile.length / 2;
  return planform.engines.map(([station, z]) => {
    const wing = wingAt(wingPlan, z);
    return {
      x: noseX - station - NACELLE_FRONT_SHARE * length,
      y: engineHeightFor(profile, wing.y),
      z: side * z,
      wing,
    };
  });
}

function nacelleLengthFor(profile: AircraftProfile): number {
  const { nacelleLength, engine: engineRadius, rearEngines } = profile;
  if (nacelleLength !== undefined) return nacelleLength;
  if (isMilitary(profile)) return 5.2 * engineRadius;
  return (rearEngines ? 3.9 : 3.15) * engineRadius;
}

function engineHeightFor(profile: AircraftProfile, wingY: number): number {
  const { engineY, engine: engineRadius, width, rearEngines, turboprop } = profile;
  if (engineY !== undefined) return engineY;
  if (rearEngines) return 0.2 * width;
  return turboprop ? wingRootHeight(profile) - 0.96 * engineRadius : wingY - 1.05 * engineRadius;
}

/** Adds nacelle, thrust reverser, fan or propeller, and pylon. */
export function addEngine(build: AirframeBuild, engine: EnginePosition): void {
  addNacelle(build, engine);
  if (build.profile.turboprop) {
    addPropeller(build, engine);
  } else {
    addJetParts(build, engine);
    addPylon(build, engine);
  }
}

function addNacelle(build: AirframeBuild, engine: EnginePosition): void {
  const { model, designator, family, profile, materials, parts, castsShadow } = build;
  const length = nacelleLengthFor(profile);
  const radius = profile.engine;
  const floorY = profile.flatEngine ? -FLAT_BOTTOM_SHARE * radius : undefined;
  // The reverser's sleeve is built with this function, too. It continues the nacelle, and must have the same flattened
  // bottom.
  const buildShell: NacelleShell = (rows, segments) => buildNacelleShell(rows, segments, floorY);
  const material = materials.body;
  const doesReverserReplaceAftPart = buildThrustReverser(model, {
    model: designator,
    family,
    profile,
    engine,
    length,
    shell: buildShell,
    material,
    castShadow: castsShadow,
  });

  const position = [engine.x, engine.y, engine.z] as const;
  const rings = profile.turboprop ? turbopropNacelleRings(profile) : nacelleRings(profile, doesReverserReplaceAftPart);
  parts.add('body', () => buildShell(rings), { position });

  if (isMilitary(profile)) addChinIntake(build, engine);
}

/** Adds the air intake below the propeller of a C-130's engine, in a box under the nacelle. */
function addChinIntake({ profile, parts }: AirframeBuild, { x, y, z }: EnginePosition): void {
  const length = nacelleLengthFor(profile);
  const radius = profile.engine;
  parts.add('secondary', () => new BoxGeometry(0.52 * length, 0.38, 0.75), {
    position: [x + 0.1, y - 0.95 * radius, z],
  });
  parts.add('rubber', () => new BoxGeometry(0.12, 0.27, 0.59), {
    position: [x + NACELLE_FRONT_SHARE * length - 0.04, y - 0.9 * radius, z],
  });
}

/** Returns the rings of a nacelle from aft to front. Some thrust reversers replace its aft part. */
function nacelleRings(profile: AircraftProfile, doesReverserReplaceAftPart: boolean): NacelleRing[] {
  const length = nacelleLengthFor(profile);
  const radius = profile.engine;
  const aftShares = doesReverserReplaceAftPart ? NACELLE.sleeveJoint : NACELLE.aft;
  return [...aftShares, ...NACELLE.front].map(([x, vertical, lateral]) => [
    x * length,
    vertical * radius,
    lateral * radius,
  ]);
}

/** Returns the rings of a turboprop's nacelle from aft to front. It is closed at both ends. */
function turbopropNacelleRings(profile: AircraftProfile): NacelleRing[] {
  return [...cowlingTailRings(profile), ...nacelleRings(profile, false), ...ringsTowardsSpinner(profile)];
}

const roundRing = (x: number, radius: number): NacelleRing => [x, radius, radius];

function cowlingTailRings(profile: AircraftProfile): NacelleRing[] {
  const aftX = -0.5 * nacelleLengthFor(profile);
  const radius = profile.engine;
  return COWLING_TAIL_RINGS.map(([distanceShare, radiusShare]) =>
    roundRing(aftX - COWLING_TAIL_LENGTH * distanceShare * radius, radiusShare * radius),
  );
}

/** Returns the rings that narrow from the front of a turboprop's nacelle to the spinner, which covers the last one. */
function ringsTowardsSpinner(profile: AircraftProfile): NacelleRing[] {
  const [, jetIntakeRadiusShare] = NACELLE.front.at(-1)!;
  const jetIntakeRadius = jetIntakeRadiusShare * profile.engine;
  const frontX = NACELLE_FRONT_SHARE * nacelleLengthFor(profile);
  const frontRadius = MathUtils.lerp(jetIntakeRadius, SPINNER.radiusM, NARROWING_TO_SPINNER);
  const spinnerBaseX = frontX + PROPELLER.aheadM + SPINNER.aheadM - SPINNER.lengthM / 2;
  const coveredRing = roundRing(spinnerBaseX + SPINNER.overlapM, SPINNER.coveredRadiusShare * SPINNER.radiusM);
  return [roundRing(frontX, frontRadius), coveredRing];
}

function addPropeller(build: AirframeBuild, engine: EnginePosition): void {
  const { model, family, profile, materials, parts } = build;
  const { propellerRadius: radius = PROPELLER.radiusM, propellerBlades: bladeCount = PROPELLER.blades } = profile;
  const { x, y, z } = engine;
  const propellerX = propellerXFor(profile, engine);
  addPropellerRotor(model, [propellerX, y, z], radius, {
    blade: materials.rubber,
    tip: materials.secondary,
    bladeCount,
  });
  parts.add('metal', () => new ConeGeometry(SPINNER.radiusM, SPINNER.lengthM, 16), {
    position: [propellerX + SPINNER.aheadM, y, z],
    rotation: [0, 0, -Math.PI / 2],
  });
  if (family !== 'DHC6') addWingFairing(parts, [x, wingRootHeight(profile) - 0.2, z]);
}

function propellerXFor(profile: AircraftProfile, engine: EnginePosition): number {
  return engine.x + NACELLE_FRONT_SHARE * nacelleLengthFor(profile) + PROPELLER.aheadM;
}

/** Returns points around the circle that the propeller's blade tips describe. */
export function propellerRimPoints(profile: AircraftProfile, engine: EnginePosition): Triple[] {
  const { propellerRadius: radius = PROPELLER.radiusM } = profile;
  const propellerX = propellerXFor(profile, engine);
  return Array.from({ length: PROPELLER.rimPoints }, (_, k): Triple => {
    const angle = (k / PROPELLER.rimPoints) * 2 * Math.PI;
    return [propellerX, engine.y + radius * Math.cos(angle), engine.z + radius * Math.sin(angle)];
  });
}

function addJetParts(build: AirframeBuild, engine: EnginePosition): void {
  addIntake(build, engine);
  addFixedVanes(build, engine);
  addFan(build, engine);
  addExhaust(build, engine);
  if (build.profile.chevrons) addChevrons(build, engine);
}

/** Adds the metal lip of the intake, and a dark disc behind the fan. */
function addIntake({ profile, parts }: AirframeBuild, { x, y, z }: EnginePosition): void {
  const radius = profile.engine;
  const frontX = x + NACELLE_FRONT_SHARE * nacelleLengthFor(profile);
  const floorY = profile.flatEngine ? -FLAT_BOTTOM_SHARE * radius : -Infinity;
  const rotation = [0, TURN_FORWARD, 0] as const;
  const lipRadius = 0.86 * radius;
  const createLip = () => liftBottomToFloor(new TorusGeometry(lipRadius, 0.075 * radius, 6, 24), lipRadius, floorY);
  parts.add('metal', createLip, { position: [frontX - 0.03, y, z], rotation });
  const discRadius = 0.81 * radius;
  const createDisc = () => liftBottomToFloor(new CircleGeometry(discRadius, 24), discRadius, floorY);
  parts.add('fanFace', createDisc, { position: [frontX - 0.2, y, z], rotation });
}

/** Adds the blades behind the fan, which do not rotate. */
function addFixedVanes({ profile, parts }: AirframeBuild, { x, y, z }: EnginePosition): void {
  const radius = profile.engine;
  const frontX = x + NACELLE_FRONT_SHARE * nacelleLengthFor(profile);
  for (let k = 0; k < BLADES; k++) {
    const angle = (k / BLADES) * 2 * Math.PI;
    const distance = 0.42 * radius;
    parts.add('metal', () => new BoxGeometry(0.07, 0.59 * radius, 0.08 * radius), {
      position: [frontX - 0.17, y + distance * Math.cos(angle), z + distance * Math.sin(angle)],
      rotation: [angle, 0, 0],
    });
  }
}

/** Adds the rotating blades and the spinner. */
function addFan({ model, profile, materials, parts }: AirframeBuild, { x, y, z }: EnginePosition): void {
  const { engine: engineRadius, flatEngine: hasFlatBottom } = profile;
  const frontX = x + NACELLE_FRONT_SHARE * nacelleLengthFor(profile);
  const bladeRadiusShare = hasFlatBottom ? FLAT_BOTTOM_SHARE : undefined; // otherwise the usual one
  addJetFanRotor(model, [frontX - 0.15, y, z], engineRadius, materials.metal, bladeRadiusShare);
  parts.add('metal', () => new SphereGeometry(1, 10, 6), {
    position: [frontX - 0.08, y, z],
    scale: [0.3 * engineRadius, 0.22 * engineRadius, 0.22 * engineRadius],
  });
}

function addExhaust({ profile, parts }: AirframeBuild, { x, y, z }: EnginePosition): void {
  const length = nacelleLengthFor(profile);
  const radius = profile.engine;
  parts.add('metal', () => new ConeGeometry(0.45 * radius, 0.4 * length, 16), {
    position: [x - 0.54 * length, y, z],
    rotation: [0, 0, Math.PI / 2],
  });
  parts.add('fanFace', () => new CircleGeometry(NOZZLE.radius * radius, 24), {
    position: [x + NOZZLE.x * length, y, z],
    rotation: [0, -TURN_FORWARD, 0],
  });
}

/** Adds the serrated edge of the exhaust nozzle. */
function addChevrons({ profile, parts }: AirframeBuild, { x, y, z }: EnginePosition): void {
  const length = nacelleLengthFor(profile);
  const radius = profile.engine;
  const pointOnNozzle = (along: number, radiusShare: number, angle: number): Triple => [
    x + along * length,
    y + radiusShare * radius * Math.cos(angle),
    z + radiusShare * radius * Math.sin(angle),
  ];
  for (let k = 0; k < CHEVRONS; k++) {
    const angle = (k / CHEVRONS) * 2 * Math.PI;
    const outline = [
      pointOnNozzle(-0.4, 0.7, angle),
      pointOnNozzle(-0.58, 0.6, angle + 0.1),
      pointOnNozzle(-0.4, 0.7, angle + 0.2),
    ];
    parts.add('body', () => createExtrudedPlate(outline, 0.04));
  }
}

/** Adds a fairing between a cowling and the wing above it: 1.9 m long, 0.5 m high and 0.4 m wide, with sloping ends. */
function addWingFairing(parts: AirframeBuild['parts'], [x, y, z]: Triple): void {
  const outline: Triple[] = [
    [x + 0.95, y - 0.25, z],
    [x + 0.45, y + 0.25, z],
    [x - 0.7, y + 0.25, z],
    [x - 0.95, y - 0.25, z],
  ];
  parts.add('secondary', () => createExtrudedPlate(outline, 0.4, 'z'));
}

/**
 * Flattens the bottom of a disc or a torus. Where its rim (of a torus, the centre line) lies below `floorY`, it is
 * lifted to that height, and the surface around it by the same distance. So a torus does not get thinner.
 */
function liftBottomToFloor(shape: BufferGeometry, rimRadius: number, floorY: number): BufferGeometry {
  const { position } = shape.attributes;
  for (let i = 0; i < position.count; i++) {
    const [x, y] = [position.getX(i), position.getY(i)];
    const distance = Math.hypot(x, y) || 1;
    const rimY = (rimRadius * y) / distance; // height of the rim at the point nearest to this vertex
    const rimLift = floorY - rimY;
    if (y < 0 && rimLift > 0) position.setY(i, y + rimLift);
  }
  return shape;
}

function addPylon({ profile, parts }: AirframeBuild, { x, y, z, wing }: EnginePosition): void {
  const length = nacelleLengthFor(profile);
  const radius = profile.engine;
  if (profile.rearEngines) {
    const skinZ = 0.77 * (profile.width / 2);
    const position = [x, y, (Math.sign(z) * (skinZ + Math.abs(z))) / 2] as const;
    parts.add('secondary', () => new BoxGeometry(0.5 * length, 0.2, Math.abs(z) - skinZ), { position });
    return;
  }
  const pylonZ = z - 0.14;
  const outline: Triple[] = [
    [x - 0.2 * length, y + 0.45 * radius, pylonZ],
    [x + 0.27 * length, y + 0.7 * radius, pylonZ],
    [wing.leading - 0.25, wing.y, pylonZ],
    [wing.leading - 0.5 * length, wing.y, pylonZ],
  ];
  parts.add('secondary', () => createExtrudedPlate(outline, 0.28, 'z'));
}
