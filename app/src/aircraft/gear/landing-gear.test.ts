/*
 * Runs the landing gear through whole flights, single frames and fixed poses, and checks where its
 * legs and doors end up. animateLandingGear moves the gear on from the state that the last call
 * left, whereas poseLandingGear sets an amount directly, from 0 for stowed to 1 for extended.
 * Several tests share one A320, so those that depend on its pose set it first.
 */
import { type Group, Mesh, Raycaster, Vector3 } from 'three';
import { expect, test } from 'vitest';
import { finishNow } from '../../scene/blocks/geometry/sliced-build';
import { buildAircraftModel } from '../aircraft-model';
import { fuselageStations } from '../airframe/fuselage-loft';
import { createUndersideLookup } from '../airframe/underside';
import { wingAt, wingPlanFor } from '../airframe/wings';
import type { AircraftFamily } from '../types/families';
import { aircraftProfiles } from '../types/profiles';
import { buildLandingGearInSlices } from './landing-gear';
import { gearLayoutFor } from './layout';
import { animateLandingGear, type GearStep, gearRigs, noseSteeringAngle, poseLandingGear } from './motion';

const A320 = buildAircraftModel('A320');

/** Lets a new model take off and climb steadily. Returns the last state of its gear. */
function flight(steps: { seconds: number; from: number; climb: number; ground?: boolean }[], dt = 1 / 30) {
  // Each flight needs a new model, because the gear keeps its state between calls. The first call,
  // on the ground, starts it with the gear down.
  const model = buildAircraftModel('A320');
  let time = 100;
  animateLandingGear(model, { ground: true, time });
  for (const { seconds, from, climb, ground = false } of steps) {
    // Half a step of margin keeps rounding errors in s from adding a frame: 1.9 s are 57 steps of
    // 1/30 s.
    for (let s = 0; s < seconds - dt / 2; s += dt) {
      time += dt;
      animateLandingGear(model, { ground, height: from + climb * (s + dt), time });
    }
  }
  return model.userData.gearState!;
}

test.each([
  ['first seen at 3,000 m', 3000, 0],
  ['first seen at 200 m', 200, 1],
])('%s: the gear is in its final position at once', (_, height, amount) => {
  const model = buildAircraftModel('A320');
  expect(animateLandingGear(model, { ground: false, height })?.amount).toBe(amount);
});

test('retracts the gear 2 s after take-off, in 5.5 s, and extends it in 6.5 s', () => {
  const takeOff = { from: 30, climb: 10 };
  expect(flight([{ ...takeOff, seconds: 1.9 }]).amount).toBe(1);
  // The wait of 2 s and the travel of 5.5 s end at 7.5 s, so the gear still moves at 7 s and is up
  // at 7.6 s.
  expect(flight([{ ...takeOff, seconds: 7 }])).toMatchObject({ moving: true, down: false });
  expect(flight([{ ...takeOff, seconds: 7.6 }])).toMatchObject({ amount: 0, moving: false });

  const away = { seconds: 20, from: 600, climb: 0 };
  expect(flight([away, { seconds: 5, from: 500, climb: -5 }]).amount).toBe(0);
  expect(flight([away, { seconds: 6, from: 415, climb: -5 }])).toMatchObject({ moving: true });
  // To be down after 6.6 s, the gear must start to move within 0.1 s of the descent from 415 m.
  expect(flight([away, { seconds: 6.6, from: 415, climb: -5 }])).toMatchObject({ down: true, moving: false });
});

test('moves the gear in a long frame as far as in 0.1 s, and not at all if the time is NaN', () => {
  const amountAfter = (step: GearStep) => {
    poseLandingGear(A320, 1);
    const rig = gearRigs.of(A320)!;
    // Clears what the rig remembers from earlier calls, so that each step starts with the gear
    // down at time 0.
    Object.assign(rig, { amount: 1, lastTime: 0 });
    return animateLandingGear(A320, { ground: false, height: 900, down: false, ...step })?.amount;
  };
  expect(amountAfter({ dt: 0.1 })).toBeCloseTo(1 - 0.1 / 5.5);
  // Without the limit, 0.5 s would bring the amount to 0.91 instead of 0.98.
  expect(amountAfter({ dt: 0.5 })).toBe(amountAfter({ dt: 0.1 }));
  expect(amountAfter({ dt: Number.NaN })).toBe(1);
  expect(amountAfter({ time: Number.NaN })).toBe(1);
});

test('closes the main doors of an A320 with the gear up and down, and its nose doors only with the gear up', () => {
  const { doors } = gearRigs.of(A320)!;
  const openAt = (amount: number, kind: string) => {
    poseLandingGear(A320, amount);
    return doors.filter((door) => door.kind === kind).map(({ hinge }) => Math.abs(hinge.rotation.x) > 0.01);
  };
  expect([0, 0.5, 1].map((amount) => openAt(amount, 'self-closing')[0])).toEqual([false, true, false]);
  expect([0, 0.5, 1].map((amount) => openAt(amount, 'nose')[0])).toEqual([false, true, true]);
});

test('folds a centre leg before the other main legs', () => {
  const model = buildAircraftModel('A343');
  poseLandingGear(model, 1 - 0.43);
  // At 43% of the way up, the centre leg must already be stowed, while the left one has not yet
  // left its extended position.
  const [, left, , centre] = gearRigs.of(model)!.legs;
  expect(centre.bogie.position.toArray()).toEqual(centre.stowedPosition.map((value) => expect.closeTo(value)));
  expect(left.bogie.position.toArray()).toEqual(left.extendedPosition.map((value) => expect.closeTo(value)));
});

test.each(Object.keys(aircraftProfiles) as AircraftFamily[])('%s: no part of the stowed gear sticks out', (family) => {
  const profile = aircraftProfiles[family];
  const plan = wingPlanFor(profile, family);
  const legs = gearLayoutFor(profile, family);
  const rings = fuselageStations(profile, family);
  const lookup = (z: number) => wingAt(plan, z);
  const model = new Mesh() as unknown as Group;
  const material = new Mesh().material;
  const look = { metal: material, rubber: material, door: material } as never;
  const root = finishNow(buildLandingGearInSlices(model, profile, family, legs, lookup, look, { rings }));
  const underside = createUndersideLookup(profile, family, legs, rings, lookup);
  const corner = new Vector3();
  const deepest = (amount: number) => {
    poseLandingGear(model, amount);
    model.updateMatrixWorld(true);
    let depth = -Infinity;
    root.traverseVisible((part) => {
      if (!(part instanceof Mesh) || part.name === 'Recessed gear wells') return;
      const { position } = part.geometry.attributes;
      for (let i = 0; i < position.count; i++) {
        corner.fromBufferAttribute(position, i).applyMatrix4(part.matrixWorld);
        // Positive for a corner below the skin, so the maximum belongs to the part that sticks out
        // furthest.
        depth = Math.max(depth, underside(corner.x, corner.z) - corner.y);
      }
    });
    return depth;
  };
  // Proves that the measurement finds the wheels. If it found no corners, it would return
  // -Infinity and pass the next check.
  expect(deepest(1)).toBeGreaterThan(0.5);
  if (!profile.fixedGear) expect(deepest(0)).toBeLessThan(0.03);
});

test('opens the skin where the wheels retract, and nowhere else', () => {
  A320.updateMatrixWorld(true);
  const nameAbove = (x: number, z: number) => {
    const ray = new Raycaster(new Vector3(x, -3, z), new Vector3(0, 1, 0));
    // Taking only direct children leaves out the legs and doors, which are in the gear's group.
    // The wells are in that group too, so they are added by name.
    const parts = A320.children.filter((part) => part instanceof Mesh);
    const wells = A320.getObjectByName('Recessed gear wells')!;
    return ray.intersectObjects([...parts, wells])[0].object.name;
  };
  const [bay] = A320.userData.gearBays!;
  const middle = (bay.x0 + bay.x1) / 2;
  expect(nameAbove(middle, 0.01)).toBe('Recessed gear wells');
  expect(nameAbove(middle, bay.z1 + 0.1)).toBe('');
});

test('steers the nose wheel along the curve, equally forwards and backwards, within its limits', () => {
  const legX = 13;
  // With a yaw equal to the angle, the model points along the tangent, as if it rolled round the
  // circle.
  const onCircle = (radius: number, angle: number) => ({
    x: radius * Math.sin(angle),
    z: radius * Math.cos(angle),
    yaw: angle,
  });
  const [a, b] = [onCircle(30, 0), onCircle(30, 0.01)]; // a left turn with the model's origin on the circle
  // The wheel must stand at right angles to the line from the circle's centre to the leg, which
  // takes atan(13 / 30), about 23 degrees.
  expect(noseSteeringAngle(a, b, legX, 0)).toBeCloseTo(Math.atan2(legX, 30));
  expect(noseSteeringAngle(b, a, legX, 0)).toBeCloseTo(Math.atan2(legX, 30));
  // A move of 1 mm is too short to show a direction and gives no angle; one of 50 m in a single
  // step gives straight ahead.
  expect(noseSteeringAngle(a, { ...a, x: a.x + 0.001 }, legX, 0)).toBeNull();
  expect(noseSteeringAngle(a, { ...a, x: a.x + 50 }, legX, 0)).toBe(0);

  const model = buildAircraftModel('A320');
  for (let i = 0; i < 60; i++) {
    // On so tight a circle, a leg 13 m ahead of the origin would need 81 degrees, more than the
    // limit of 75. At 0.05 radians for each frame, the wheel needs at least 27 frames to reach
    // that limit, so 60 are enough.
    const { x, z, yaw } = onCircle(2, i * 0.05);
    model.position.set(x, 0, z);
    model.rotation.y = yaw;
    const before = model.userData.gearState!.steering;
    const { steering } = animateLandingGear(model, { time: i / 60 })!;
    expect(Math.abs(steering - before)).toBeLessThanOrEqual(3 / 60 + 1e-9);
  }
  expect(model.userData.gearState!.steering).toBeCloseTo((75 * Math.PI) / 180);
});
