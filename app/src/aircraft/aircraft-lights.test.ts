/*
 * Sets the state of built models with `updateAircraftLights`, then reads the effect from their
 * parts, materials and userData. Spotlights are lent in a second step, which relies on the beams
 * switched by the update before it. The A320 and ATR models are shared, so whatever one test sets
 * on them, including position and rotation, remains for the next.
 */
import { type MeshStandardMaterial, type Object3D, SpotLight } from 'three';
import { expect, test } from 'vitest';
import { type AircraftLightState, assignSpotlights, updateAircraftLights } from './aircraft-lights';
import { buildAircraftModel } from './aircraft-model';

const A320 = buildAircraftModel('A320');
const ATR = buildAircraftModel('AT76');
const CYCLE_S = 1.2;

/** All lights that are on at some moment of a flash cycle. */
function burning(model: Object3D, state: AircraftLightState): string[] {
  const root = model.getObjectByName('Aircraft operational lighting')!;
  const seen = new Set<string>();
  // One whole cycle covers both kinds of flashes, whatever the model's phase offset. The shortest
  // flash lasts 0.055 s, so steps of 0.02 s cannot skip it.
  for (let time = 0; time < CYCLE_S; time += 0.02) {
    updateAircraftLights(model, { ...state, time });
    // Lamps keep their own visibility when the whole group is hidden. With `enabled: false` the
    // navigation lights still count as visible, so the group has to be checked too.
    if (root.visible) for (const part of root.children) if (part.name && part.visible) seen.add(part.name);
  }
  return [...seen].sort();
}
const [NAV, BEACON, STROBES] = ['Navigation lights', 'Anti-collision beacons', 'Strobes'];
const [LANDING, TAXI] = ['Landing lamps', 'Taxi and takeoff lamps'];

// Several values lie just beside a threshold: 66 km/h is above the 65 for runway speed, and 3000 m
// and 3100 m lie on either side of the 3050 m for landing lights.
test.each<[string, Object3D, AircraftLightState, string[]]>([
  ['parked by the schedule, by day', A320, { inferred: true }, []],
  ['parked by the schedule, at night', A320, { inferred: true, night: true }, [NAV]],
  ['pushed back', A320, { phase: '準備後推' }, [NAV, BEACON]],
  ['pushed back, but known to stand', A320, { phase: '準備後推', engineRunning: false }, [NAV]],
  ['taxiing', A320, { speed: 30 }, [NAV, BEACON, TAXI]],
  ['taking off', A320, { speed: 66 }, [NAV, BEACON, STROBES, LANDING]],
  ['an ATR taking off', ATR, { speed: 66 }, [NAV, BEACON, STROBES, LANDING, TAXI]],
  ['on approach', A320, { ground: false, height: 3000, speed: 400 }, [NAV, BEACON, STROBES, LANDING]],
  ['an ATR on approach', ATR, { ground: false, height: 150, speed: 200 }, [NAV, BEACON, STROBES, LANDING, TAXI]],
  ['cruising', A320, { ground: false, height: 3100, speed: 800 }, [NAV, BEACON, STROBES]],
  ['switched off', A320, { enabled: false, speed: 200, night: true }, []],
])('%s', (_, model, state, lights) => {
  expect(burning(model, state)).toEqual([...lights].sort());
});

test('flashes the beacon once and the strobes twice in each cycle', () => {
  const flashesOf = (name: string) => {
    const part = A320.getObjectByName(name)!;
    let flashes = 0;
    let before = false;
    // Starts in a dark part of the cycle. A flash under way at the start would be counted once
    // there and again at the end, giving 11 instead of 10.
    for (let time = 0.6; time < 0.6 + CYCLE_S * 10; time += 0.005) {
      updateAircraftLights(A320, { ground: false, time });
      if (part.visible && !before) flashes++;
      before = part.visible;
    }
    return flashes;
  };
  expect([flashesOf(BEACON), flashesOf(STROBES)]).toEqual([10, 20]);
});

test('lends spotlights to the lamps that are on, at night, on request, and while spotlights are left', () => {
  const lights = Array.from({ length: 5 }, () => new SpotLight(0xffffff, 0));
  const beams = (state: AircraftLightState, first = 0) => {
    updateAircraftLights(A320, { speed: 30, ...state });
    // The returned index is the first free spotlight, so the slice holds just those lent by this
    // call and no leftovers from earlier ones.
    return lights.slice(first, assignSpotlights(A320, lights, first)).map(({ intensity }) => intensity);
  };
  expect(beams({ project: true })).toEqual([]);
  expect(beams({ night: true })).toEqual([]);
  expect(beams({ night: true, project: true })).toEqual([1400, 45, 45]);
  expect(beams({ night: true, project: true, speed: 100 })).toEqual([4200, 4200, 45, 45]);
  // Only the last of five spotlights is left. The taxi beam gets it, because tail beams are served
  // last.
  expect(beams({ night: true, project: true }, 4)).toEqual([1400]);

  const [light] = lights;
  const ahead = () => light.target.position.clone().sub(light.position).setY(0).normalize();
  beams({ night: true, project: true });
  expect(ahead().x).toBeCloseTo(1);
  A320.position.set(500, 4, 300);
  A320.rotation.y = Math.PI / 2;
  beams({ night: true, project: true });
  // A quarter turn about the vertical axis turns the nose from +x to -z.
  expect(ahead().z).toBeCloseTo(-1);
  expect(light.position.distanceTo(A320.position)).toBeLessThan(A320.userData.profile.length / 2);
});

test('lets cabin windows glow at night, except those of freighters', () => {
  const windowsOf = (model: Object3D) => {
    let found: MeshStandardMaterial | undefined;
    model.traverse((part) => {
      const { material } = part as unknown as { material?: MeshStandardMaterial };
      if (material?.name === 'Passenger cabin windows') found = material;
    });
    return found?.emissiveIntensity ?? 0;
  };
  const freighter = buildAircraftModel('B77F');
  // Night comes first, so that the second round also shows that the glow is switched off again.
  for (const [night, glow] of [
    [true, 0.95],
    [false, 0],
  ] as const) {
    updateAircraftLights(A320, { night });
    updateAircraftLights(freighter, { night });
    expect([windowsOf(A320), windowsOf(freighter)]).toEqual([glow, 0]);
  }
});

test('moves the landing gear, also that of a model without lights', () => {
  const model = buildAircraftModel('A320');
  // The gear depends on `userData.profile` and not on the lights, so it has to move without this
  // group.
  model.getObjectByName('Aircraft operational lighting')!.removeFromParent();
  updateAircraftLights(model, { ground: false, height: 3000 });
  expect(model.userData.gearState?.amount).toBe(0);
});
