import { CylinderGeometry, Quaternion, SphereGeometry, TorusGeometry, Vector3 } from 'three';
import { gearLayoutFor } from '../gear/layout';
import type { AircraftProfile } from '../types/profiles';
import type { AirframeBuild, MaterialRole, Triple } from './build';
import { createExtrudedPlate } from './extruded-plate';
import { ATR_POD_WIDENING, gearPodFor } from './gear-pods';
import type { Side } from './skin-surfaces';
import { wingBodyFairing } from './underside';
import { wingRootHeight } from './wings';

const SIDES: readonly Side[] = [-1, 1];

export function addWingBodyFairing({ profile, parts }: AirframeBuild): void {
  const { middle, radii } = wingBodyFairing(profile);
  // The fairing needs this many segments. With fewer, the gear doors would stand out from it, and the wheel wells of
  // wide-bodies would be visible from above.
  parts.add('secondary', () => new SphereGeometry(1, 64, 32), { position: middle, scale: radii });
}

/** Adds the struts that brace the Twin Otter's wing against its fuselage. */
export function addWingStruts({ family, profile, parts }: AirframeBuild): void {
  if (family !== 'DHC6') return;
  const noseX = profile.length / 2;
  for (const side of SIDES) {
    const foot = [noseX - 7.4, -0.35 * profile.width, 0.375 * side * profile.width] as const;
    parts.add('body', () => createRod(foot, [noseX - 7.2, wingRootHeight(profile), 5.6 * side], 0.055));
  }
}

function createRod(from: Triple, to: Triple, radius: number) {
  const axis = new Vector3(...to).sub(new Vector3(...from));
  const rotation = new Quaternion().setFromUnitVectors(new Vector3(0, 1, 0), axis.clone().normalize());
  return new CylinderGeometry(radius, radius, axis.length(), 8)
    .applyQuaternion(rotation)
    .translate((from[0] + to[0]) / 2, (from[1] + to[1]) / 2, (from[2] + to[2]) / 2);
}

/**
 * Adds parts that only single types have: the seam ring of the oversize freighters, the gear pods of the ATR 72 and the
 * C-130, and the C-130's fuel tanks.
 */
export function addBodyDetails(build: AirframeBuild): void {
  const { family } = build;
  if (family === 'B744LCF') addSeamRing(build, 0.78 * build.profile.length);
  if (family === 'BelugaST') addSeamRing(build, 7.1);
  if (family === 'ATR72') addGearPods(build, 'body', createAtrPodShape);
  if (family === 'C130') {
    addWingTanks(build);
    addGearPods(build, 'secondary', () => new SphereGeometry(1, 16, 8));
  }
}

function addSeamRing({ profile, fuselageSections, parts }: AirframeBuild, distanceFromNose: number): void {
  const ringX = profile.length / 2 - distanceFromNose;
  const nearestSection = fuselageSections.reduce((nearest, section) =>
    Math.abs(section[0] - ringX) < Math.abs(nearest[0] - ringX) ? section : nearest,
  );
  const [sectionX, halfHeight, halfWidth, centreY] = nearestSection;
  parts.add('metal', () => new TorusGeometry(1, 0.007, 4, 64).rotateY(Math.PI / 2), {
    position: [sectionX, centreY, 0],
    scale: [1, halfHeight + 0.02, halfWidth + 0.02],
  });
}

/** Adds the pods beside the fuselage that hold the main gear. `createShape` returns a sphere of radius 1. */
function addGearPods(
  { profile, family, parts }: AirframeBuild,
  material: MaterialRole,
  createShape: (side: Side) => SphereGeometry,
): void {
  for (const leg of gearLayoutFor(profile, family)) {
    const pod = gearPodFor(profile, family, leg);
    const side = leg.z < 0 ? -1 : 1;
    if (pod) parts.add(material, () => createShape(side), { position: pod.middle, scale: pod.radii });
  }
}

/** Returns a sphere of radius 1 whose half towards the fuselage is widened. */
function createAtrPodShape(side: Side): SphereGeometry {
  const shape = new SphereGeometry(1, 20, 12);
  const { position } = shape.attributes;
  for (let i = 0; i < position.count; i++) {
    const z = position.getZ(i);
    const isTowardsFuselage = z * side < 0;
    if (isTowardsFuselage) position.setZ(i, z * ATR_POD_WIDENING);
  }
  return shape;
}

/** Adds a fuel tank under each wing, and the pylon that holds it. */
function addWingTanks({ profile, parts }: AirframeBuild): void {
  for (const side of SIDES) {
    const tankZ = 7.05 * side;
    parts.add('body', () => new SphereGeometry(1, 20, 12), {
      position: [-0.025 * profile.length, wingRootHeight(profile) - 1.65, tankZ],
      scale: [2.9, 0.68, 0.68],
    });
    parts.add('secondary', () => createExtrudedPlate(tankPylonOutline(profile, tankZ), 0.16, 'z'));
  }
}

/** Returns the outline of the pylon between a fuel tank and the wing above it. */
function tankPylonOutline(profile: AircraftProfile, z: number): Triple[] {
  const x = -0.025 * profile.length;
  const wingY = wingRootHeight(profile);
  return [
    [x + 1.6, wingY - 1.2, z],
    [x + 0.8, wingY, z],
    [x - 1.2, wingY, z],
    [x - 1.4, wingY - 1.2, z],
  ];
}
