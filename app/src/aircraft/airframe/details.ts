import { CylinderGeometry, Quaternion, SphereGeometry, TorusGeometry, Vector3 } from 'three';
import type { AircraftProfile } from '../types/profiles';
import type { AirframeBuild, Triple } from './build';
import { createExtrudedPlate } from './extruded-plate';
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
 * Adds parts that only single types have: the seam ring of the oversize freighters, the ATR 72's sponsons, and the
 * C-130's fuel tanks and gear pods.
 */
export function addBodyDetails(build: AirframeBuild): void {
  const { family } = build;
  if (family === 'B744LCF') addSeamRing(build, 0.78 * build.profile.length);
  if (family === 'BelugaST') addSeamRing(build, 7.1);
  if (family === 'ATR72') addSponsons(build);
  if (family === 'C130') addTanksAndPods(build);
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

function addSponsons({ profile: { length, width }, planform, parts }: AirframeBuild): void {
  const { main, track } = planform.gear!;
  for (const side of SIDES) {
    parts.add('body', () => createSponsonShape(side), {
      position: [length / 2 - main, -0.275 * width, side * (track / 2 - 0.35)],
      scale: [0.105 * length, 0.48, 0.46],
    });
  }
}

/**
 * Returns a unit sphere that reaches twice as far towards the fuselage, so that there is no gap between fuselage and
 * sponson.
 */
function createSponsonShape(side: Side) {
  const shape = new SphereGeometry(1, 20, 12);
  const { position } = shape.attributes;
  for (let i = 0; i < position.count; i++) {
    const z = position.getZ(i);
    if (z * side < 0) position.setZ(i, 2 * z);
  }
  return shape;
}

function addTanksAndPods({ profile, planform, parts }: AirframeBuild): void {
  const { length, width } = profile;
  for (const side of SIDES) {
    parts.add('body', () => new SphereGeometry(1, 20, 12), {
      position: [-0.025 * length, wingRootHeight(profile) - 1.65, 7.05 * side],
      scale: [2.9, 0.68, 0.68],
    });
    parts.add('secondary', () => createExtrudedPlate(tankPylonOutline(profile, 7.05 * side), 0.16, 'z'));
  }
  for (const side of SIDES) {
    parts.add('secondary', () => new SphereGeometry(1, 16, 8), {
      position: [length / 2 - planform.gear!.main - 0.3, -0.3 * width, 0.475 * side * width],
      scale: [0.145 * length, 0.85, 0.76],
    });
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
