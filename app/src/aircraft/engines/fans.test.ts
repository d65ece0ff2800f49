/*
 * Runs whole aircraft models through simulated frames and checks the rotor state that the updates
 * leave in their userData. Jets and turboprops share one helper, although they follow different
 * rules for stopping. Rotor speed builds up from zero over successive frames, so the results
 * depend on the order and length of the stages.
 */
import { expect, test } from 'vitest';
import { buildAircraftModel } from '../aircraft-model';
import { type AircraftEngineState, updateAircraftEngines } from './fans';

const PARKED = { ground: true, onApron: true, speed: 0 };

function speedAfter(designator: string, ...stages: [seconds: number, state: AircraftEngineState][]): number {
  const model = buildAircraftModel(designator);
  for (const [seconds, state] of stages) {
    // `state` is spread last, so a stage can replace the usual step of 0.05 s with its own `dt`.
    for (let frame = 0; frame < seconds * 20; frame++) updateAircraftEngines(model, { dt: 0.05, ...state });
  }
  return (model.userData.engineFanState ?? model.userData.propellerState)!.angularSpeed;
}

// On take-off, 200 km/h exceeds the 150 km/h cap, which gives 6 + 8 = 14 rad/s. Propellers ignore
// `engineRunning` and start to slow after 3 s.
test.each<[string, string, [number, AircraftEngineState][], number]>([
  ['in the air', 'A320', [[10, { speed: 400 }]], 12],
  ['on take-off', 'A320', [[10, { ground: true, speed: 200 }]], 14],
  ['just parked', 'A320', [[29, PARKED]], 6],
  ['parked for long', 'A320', [[45, PARKED]], 0],
  ['parked with running engines', 'A320', [[45, { ...PARKED, engineRunning: true }]], 6],
  ['parked by the schedule', 'A320', [[5, { ...PARKED, inferredParked: true }]], 0],
  ['held on a taxiway', 'A320', [[45, { ...PARKED, onApron: false }]], 6],
  ['a turboprop just parked', 'AT76', [[2.9, PARKED]], 24],
  ['a turboprop parked for long', 'AT76', [[8, { ...PARKED, engineRunning: true }]], 0],
])('%s', (_, designator, stages, speed) => {
  expect(speedAfter(designator, ...stages)).toBeCloseTo(speed, 1);
});

test('turns fans in a long frame as far as in 0.1 s, and not at all if the time is NaN', () => {
  for (const designator of ['A320', 'AT76']) {
    // 0.05 s * 20 makes exactly one frame.
    const once = (dt: number) => speedAfter(designator, [0.05, { speed: 400, dt }]);
    expect(once(0.1)).toBeGreaterThan(0);
    expect(once(0.5)).toBe(once(0.1));
    expect(once(Number.NaN)).toBe(0);
  }
});

test('turns propeller blades to reverse thrust, and blurs them at high speed', () => {
  const model = buildAircraftModel('AT76');
  const blade = model.getObjectByName('Variable pitch blade')!;
  const blur = model.getObjectByName('Propeller motion blur')!;
  expect(blur.visible).toBe(false);
  const pitchAt = (reverse: number) => {
    model.userData.propellerReverse = reverse;
    updateAircraftEngines(model, { dt: 0.1 });
    return (blade.rotation.y * 180) / Math.PI;
  };
  // Pitch is 25 - 48 * reverse, so half reverse gives 1 degree. These three updates also spin the
  // propeller past the blur threshold of 4 rad/s, which the next check needs.
  expect([0, 0.5, 1].map(pitchAt)).toEqual([25, 1, -23].map((degrees) => expect.closeTo(degrees)));
  expect(blur.visible).toBe(true);
});
