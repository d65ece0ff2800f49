/*
 * Builds each aircraft family and checks that separately defined parts agree: engines with the
 * ground, lamps with the skin, doors with the fuselage and tailplane, the fin with the tail cone,
 * and fixed legs with the fuselage. Some checks measure the finished model, others compare the
 * tables and sections it is built from. In model coordinates x points forwards, y up and z
 * sideways, while the tables for tails and wings give distances that grow towards the rear; `half
 * - distance` converts these to x.
 */
import { Box3, MathUtils, type Mesh, type Object3D, Raycaster, Vector3 } from 'three';
import { expect, test } from 'vitest';
import { type AircraftModel, buildAircraftModel } from './aircraft-model';
import type { Triple } from './airframe/build';
import { aircraftDoorsFor, doorCutPolygons } from './airframe/doors-windows';
import { fuselageSectionsFor, halfWidthAt } from './airframe/fuselage-loft';
import { aircraftTails } from './airframe/tails';
import { bellyAt } from './airframe/underside';
import { gearRigs } from './gear/motion';
import type { AircraftFamily } from './types/families';
import { aircraftPlanforms } from './types/planforms';
import { aircraftProfiles } from './types/profiles';

const MIN_AIR_M = 0.4; // between an engine and the ground

/** Directions from which each lamp must be visible. */
const sideways = ({ z }: Vector3): Triple => (z === 0 ? [-1, 0, 0] : [0, 0, Math.sign(z)]);
const ahead = (): Triple => [1, 0, 0];
/**
 * A beacon above the model's origin must be seen from above, one below it from underneath. A
 * navigation light or strobe on the centre line is looked for from behind.
 */
const LAMPS: Readonly<Record<string, (lamp: Vector3) => Triple>> = {
  'Navigation lights': sideways,
  Strobes: sideways,
  'Anti-collision beacons': ({ y }) => [0, Math.sign(y), 0],
  'Landing lamps': ahead,
  'Taxi and takeoff lamps': ahead,
};

function hiddenLamps(model: AircraftModel): string[] {
  const skin = model.children.filter((part) => part.userData['surface'] || part.name === 'Airline vertical tail');
  return Object.entries(LAMPS).flatMap(([name, facing]) => {
    // Each vertex of a lamp object is one lamp. The positions are used as they are, so the lamp
    // object and the model must stay at the origin. A missing lamp object makes the test throw.
    const { position } = (model.getObjectByName(name) as Mesh).geometry.attributes;
    const lamps = Array.from({ length: position.count }, (_, i) => new Vector3().fromBufferAttribute(position, i));
    const hidden = lamps.filter((lamp) => {
      const ray = new Raycaster(lamp, new Vector3(...facing(lamp)));
      return ray.intersectObjects(skin, false).length > 0;
    });
    return hidden.map((lamp) => `${name} ${lamp.toArray().map((value) => value.toFixed(2))}`);
  });
}

function airBelow(model: AircraftModel): number {
  const lowest = (part: Object3D) => new Box3().setFromObject(part).min.y;
  const parts = model.children.filter((part) => part !== model.userData.gear);
  // Adding `cg` turns a height relative to the model's origin into one above the ground: a lowest
  // point at -2.5 with a `cg` of 3 leaves 0.5 m. The gear is left out because it reaches the
  // ground. Empty groups do not matter, as the minimum of an empty box is infinite.
  return Math.min(...parts.map(lowest)) + model.userData.profile.cg;
}

test.each(Object.keys(aircraftProfiles) as AircraftFamily[])('%s: its parts fit each other', (family) => {
  const model = buildAircraftModel(family);
  const profile = aircraftProfiles[family];
  const rings = fuselageSectionsFor(profile, family);
  const half = profile.length / 2;
  const { fin, horizontal } = aircraftTails[family];
  const tailplaneFront = (x: number) => {
    // The share of the tailplane's half span that lies inside the fuselage at this x. The leading
    // edge is interpolated to that point, since a swept one leaves the fuselage further back than
    // its root.
    const share = halfWidthAt(rings, x, horizontal.y) / (aircraftPlanforms[family].tailSpan / 2);
    return half - MathUtils.lerp(horizontal.rootLE, horizontal.tipLE, share); // where it leaves the fuselage
  };

  expect(airBelow(model)).toBeGreaterThan(MIN_AIR_M);
  expect(hiddenLamps(model)).toEqual([]);

  for (const door of aircraftDoorsFor(profile, family)) {
    const outline = doorCutPolygons([door]).flatMap(({ polygon }) => polygon);
    // A half width of 0 means that the fuselage does not reach this height at this x.
    const beyond = outline.filter(([x, y]) => halfWidthAt(rings, x, y) === 0);
    expect(beyond, `${door.id} lies on the fuselage`).toEqual([]);
    const rearEdge = door.x - door.width / 2;
    // Both must hold: the tailplane's height lies within the door's, and the door's rear edge is
    // further back than the leading edge.
    const behindTailplane = Math.abs(door.y - horizontal.y) < door.height / 2 && rearEdge < tailplaneFront(rearEdge);
    expect(behindTailplane, `${door.id} is behind the tailplane`).toBe(false);
  }

  const [finEndD, finEndY] = fin[3];
  expect(finEndY - bellyAt(profile, rings, half - finEndD), 'the fin stands on the tail cone').toBeGreaterThan(0.1);

  // The remaining checks apply only to gear that does not retract.
  if (!profile.fixedGear) return;
  expect(model.getObjectByName('Drag brace')).toBeUndefined();
  for (const { strutTop } of gearRigs.of(model)!.legs) {
    expect(halfWidthAt(rings, strutTop[0], strutTop[1]), 'legs end in the fuselage').toBeGreaterThan(
      Math.abs(strutTop[2]),
    );
  }
});

test.each(['777', 'B77F', '787', 'B748', 'B748F'] as const)(
  '%s: its raked tip is swept more than its wing',
  (family) => {
    const { wing } = aircraftPlanforms[family];
    const sweep = (from: number, to: number) => {
      const [[fromZ, fromD], [toZ, toD]] = [wing.at(from)!, wing.at(to)!];
      // Distance towards the rear gained per metre of span: 3 m over 4 m gives 0.75.
      return (toD - fromD) / (toZ - fromZ);
    };
    // Compares the last section of the outline with a straight line from the root to where the tip
    // begins, so kinks in between are ignored.
    expect(sweep(-2, -1)).toBeGreaterThan(sweep(0, -2));
  },
);
