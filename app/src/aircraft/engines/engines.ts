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
import { extrudedPlate } from '../airframe/extruded-plate';
import type { Side } from '../airframe/skin-surfaces';
import { type WingStation, wingAt, wingRootHeight } from '../airframe/wings';
import type { AircraftProfile } from '../types/profiles';
import { addJetFanRotor, addPropellerRotor } from './fans';
import { NACELLE, type NacelleRow, type NacelleShell, nacelleShell } from './nacelle-shell';
import { buildThrustReverser } from './reversers';

/** The centre of a nacelle, and the section of the wing above it. */
export type EnginePosition = { x: number; y: number; z: number; wing: Omit<WingStation, 'z'> };

const FRONT = 0.54; // distance from the nacelle's centre to its intake lip or propeller, as a share of its length
/**
 * Rear end of a turboprop's cowling. Each ring is [distance behind the nacelle, as a share of 1.2 radii; share of the
 * radius].
 */
const COWLING_TAIL = [
  [1, 0],
  [0.7, 0.25],
  [0.35, 0.47],
] as const;
const SPINNER = { radiusM: 0.27, lengthM: 0.65, aheadM: 0.22 };
const FLAT_BOTTOM = -0.72; // lowest point of a flattened nacelle, as a share of its radius
/**
 * Dark disc around the exhaust cone that hides the empty inside of the nacelle. Shares of the nacelle's length and
 * radius.
 */
const NOZZLE = { x: -0.45, radius: 0.7 };
const BLADES = 12;
const CHEVRONS = 14;
const PROPELLER = { radiusM: 1.965, blades: 6, aheadM: 0.25, rimPoints: 32 };
const FORWARD = Math.PI / 2; // rotation about y that turns a flat shape towards the nose

export function enginePositionsFor({ profile, planform, wingPlan }: AirframeBuild, side: Side): EnginePosition[] {
  const length = nacelleLength(profile);
  return planform.engines.map(([d, z]) => {
    const wing = wingAt(wingPlan, z);
    return { x: profile.length / 2 - d - FRONT * length, y: engineHeight(profile, wing.y), z: side * z, wing };
  });
}

function nacelleLength({ nacelleLength, engine, cargo, rearEngines }: AircraftProfile): number {
  return nacelleLength ?? engine * (cargo ? 5.2 : rearEngines ? 3.9 : 3.15);
}

function engineHeight(profile: AircraftProfile, wingY: number): number {
  const { engineY, engine, width, rearEngines, turboprop } = profile;
  if (engineY !== undefined) return engineY;
  if (rearEngines) return 0.2 * width;
  return turboprop ? wingRootHeight(profile) - 0.96 * engine : wingY - 1.05 * engine;
}

/**
 * Adds nacelle, thrust reverser, fan or propeller, and pylon. Returns the rim of the propeller disc, empty for a jet.
 */
export function addEngine(build: AirframeBuild, engine: EnginePosition): Triple[] {
  addNacelle(build, engine);
  if (build.profile.turboprop) return addPropeller(build, engine);
  addJet(build, engine);
  addPylon(build, engine);
  return [];
}

function addNacelle(build: AirframeBuild, engine: EnginePosition): void {
  const { model, designator, family, profile, materials, parts, inferred } = build;
  const length = nacelleLength(profile);
  const radius = profile.engine;
  const floor = profile.flatEngine ? FLAT_BOTTOM * radius : undefined;
  // Also builds the reverser's sleeve, which continues the nacelle and must have the same flattened bottom.
  const shell: NacelleShell = (rows, segments) => nacelleShell(rows, segments, floor);
  const material = materials.body;
  const hasOwnAft = buildThrustReverser(model, {
    model: designator,
    family,
    profile,
    engine,
    length,
    shell,
    material,
    castShadow: !inferred,
  });

  const position = [engine.x, engine.y, engine.z] as const;
  parts.add('body', () => shell(nacelleRows(profile, hasOwnAft)), { position });

  if (!profile.cargo) return;
  const [x, y, z] = position;
  parts.add('secondary', () => new BoxGeometry(0.52 * length, 0.38, 0.75), {
    position: [x + 0.1, y - 0.95 * radius, z],
  });
  parts.add('rubber', () => new BoxGeometry(0.12, 0.27, 0.59), {
    position: [x + FRONT * length - 0.04, y - 0.9 * radius, z],
  });
}

function nacelleRows(profile: AircraftProfile, hasOwnAft: boolean): NacelleRow[] {
  const length = nacelleLength(profile);
  const radius = profile.engine;
  const shares = [...(hasOwnAft ? NACELLE.behindFront : NACELLE.aft), ...NACELLE.front];
  const rows = shares.map(([x, vertical, lateral]): NacelleRow => [x * length, vertical * radius, lateral * radius]);
  if (!profile.turboprop) return rows;
  const tail = COWLING_TAIL.map(([t, r]): NacelleRow => [-0.5 * length - 1.2 * t * radius, r * radius, r * radius]);
  const front = FRONT * length;
  const ring = MathUtils.lerp(rows.at(-1)![1], SPINNER.radiusM, 0.3);
  const spinner = front + PROPELLER.aheadM + SPINNER.aheadM - SPINNER.lengthM / 2;
  const rim = 0.9 * SPINNER.radiusM; // lies inside the spinner, whose edge covers it
  return [...tail, ...rows, [front, ring, ring], [spinner + 0.02, rim, rim]];
}

function addPropeller({ model, family, profile, materials, parts }: AirframeBuild, { x, y, z }: EnginePosition) {
  const { propellerRadius: radius = PROPELLER.radiusM, propellerBlades: bladeCount = PROPELLER.blades } = profile;
  const plane = x + FRONT * nacelleLength(profile) + PROPELLER.aheadM;
  addPropellerRotor(model, [plane, y, z], radius, { blade: materials.rubber, tip: materials.secondary, bladeCount });
  parts.add('metal', () => new ConeGeometry(SPINNER.radiusM, SPINNER.lengthM, 16), {
    position: [plane + SPINNER.aheadM, y, z],
    rotation: [0, 0, -Math.PI / 2],
  });
  if (family !== 'DHC6') addWingFairing(parts, [x, wingRootHeight(profile) - 0.2, z]);
  return Array.from({ length: PROPELLER.rimPoints }, (_, k): Triple => {
    const angle = (k / PROPELLER.rimPoints) * 2 * Math.PI;
    return [plane, y + radius * Math.cos(angle), z + radius * Math.sin(angle)];
  });
}

function addJet({ model, profile, materials, parts }: AirframeBuild, { x, y, z }: EnginePosition): void {
  const length = nacelleLength(profile);
  const radius = profile.engine;
  const front = x + FRONT * length;
  const facing = (position: Triple) => ({ position, rotation: [0, FORWARD, 0] as const });
  const floor = profile.flatEngine ? FLAT_BOTTOM * radius : -Infinity;
  const lip = () => flattened(new TorusGeometry(0.86 * radius, 0.075 * radius, 6, 24), 0.86 * radius, floor);
  parts.add('metal', lip, facing([front - 0.03, y, z]));
  parts.add('fanFace', () => flattened(new CircleGeometry(0.81 * radius, 24), 0.81 * radius, floor), {
    ...facing([front - 0.2, y, z]),
  });
  for (let k = 0; k < BLADES; k++) {
    const angle = (k / BLADES) * 2 * Math.PI;
    const out = 0.42 * radius;
    parts.add('metal', () => new BoxGeometry(0.07, 0.59 * radius, 0.08 * radius), {
      position: [front - 0.17, y + out * Math.cos(angle), z + out * Math.sin(angle)],
      rotation: [angle, 0, 0],
    });
  }
  addJetFanRotor(model, [front - 0.15, y, z], radius, materials.metal, profile.flatEngine ? -FLAT_BOTTOM : undefined);
  parts.add('metal', () => new SphereGeometry(1, 10, 6), {
    position: [front - 0.08, y, z],
    scale: [0.3 * radius, 0.22 * radius, 0.22 * radius],
  });
  parts.add('metal', () => new ConeGeometry(0.45 * radius, 0.4 * length, 16), {
    position: [x - 0.54 * length, y, z],
    rotation: [0, 0, Math.PI / 2],
  });
  parts.add('fanFace', () => new CircleGeometry(NOZZLE.radius * radius, 24), {
    position: [x + NOZZLE.x * length, y, z],
    rotation: [0, -FORWARD, 0],
  });
  if (!profile.chevrons) return;
  for (let k = 0; k < CHEVRONS; k++) {
    const angle = (k / CHEVRONS) * 2 * Math.PI;
    const corner = (along: number, out: number, turn: number): Triple => [
      x + along * length,
      y + out * radius * Math.cos(angle + turn),
      z + out * radius * Math.sin(angle + turn),
    ];
    parts.add('body', () =>
      extrudedPlate([corner(-0.4, 0.7, 0), corner(-0.58, 0.6, 0.1), corner(-0.4, 0.7, 0.2)], 0.04),
    );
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
  parts.add('secondary', () => extrudedPlate(outline, 0.4, 'z'));
}

/**
 * Flattens the bottom of a ring without making it thinner: moves its points up so that its centre line stays above
 * `floor`.
 */
function flattened(ring: BufferGeometry, radius: number, floor: number): BufferGeometry {
  const { position } = ring.attributes;
  for (let i = 0; i < position.count; i++) {
    const [x, y] = [position.getX(i), position.getY(i)];
    const middle = (radius * y) / (Math.hypot(x, y) || 1);
    if (y < 0 && middle < floor) position.setY(i, y + floor - middle);
  }
  return ring;
}

function addPylon({ profile, parts }: AirframeBuild, { x, y, z, wing }: EnginePosition): void {
  const length = nacelleLength(profile);
  const radius = profile.engine;
  if (profile.rearEngines) {
    const skin = 0.77 * (profile.width / 2);
    const position = [x, y, (Math.sign(z) * (skin + Math.abs(z))) / 2] as const;
    parts.add('secondary', () => new BoxGeometry(0.5 * length, 0.2, Math.abs(z) - skin), { position });
    return;
  }
  const across = z - 0.14;
  const outline: Triple[] = [
    [x - 0.2 * length, y + 0.45 * radius, across],
    [x + 0.27 * length, y + 0.7 * radius, across],
    [wing.leading - 0.25, wing.y, across],
    [wing.leading - 0.5 * length, wing.y, across],
  ];
  parts.add('secondary', () => extrudedPlate(outline, 0.28, 'z'));
}
