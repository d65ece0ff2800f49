/*
 * Moves boarding bridges through simulated time and checks when they dock, retract and give up
 * their aircraft. `airport` builds a scene, by default with one gate and one bridge, and its `run`
 * advances the bridges without real timers. They read the shared `aircraft` list through a
 * callback, so a test can move or replace aircraft between two runs. Results come from the bridge
 * records, the position of the cabin instance and the hooks on the aircraft objects.
 */
import { type Box3, Group, type InstancedMesh, Matrix4, Mesh, Object3D, Vector3 } from 'three';
import { beforeEach, expect, test } from 'vitest';
import type { AirportSceneData, BridgeLine, SceneFeature } from '../../contracts/scene-data';
import { type BoardingBridgeHooks, createBoardingBridges, type DockableAircraft } from './boarding-bridges';

/**
 * The points are x and z in metres, from the gate outwards. The last segment, from z = -30 to z =
 * -14, is the part that the moving end replaces.
 */
const bridge = (changes: Partial<BridgeLine> = {}): BridgeLine => ({
  id: 'BRIDGE-1',
  gate_id: 'GATE-1',
  points: [
    [0, -40],
    [0, -30],
    [0, -14],
  ],
  ...changes,
});
const gate: SceneFeature = { id: 'GATE-1', kind: 'gate', center: [0, -40], stand: [0, 5], terminal: 'T2' };

/** An aircraft that points towards +x. Its front left door is slightly in front of the retracted bridge. */
function parked(model: string, changes: Partial<DockableAircraft> = {}): DockableAircraft {
  const object = new Object3D();
  // The nose points towards +x, so the origin lies 12 m behind x = 0, where the bridge ends.
  object.position.set(-12, 3.4, 0);
  return { object, model, gateId: 'GATE-1', ground: true, speed: 0, ...changes };
}

let aircraft: DockableAircraft[] = [];
// The list is shared by the whole file, so aircraft of one test must not remain for the next.
beforeEach(() => {
  aircraft = [];
});

function airport(bridges = [bridge()], { icao = 'RCSS', features = [gate], group = new Group() } = {}) {
  // The cast covers a partial scene that has only the fields listed here.
  const data = { meta: { icao }, bridges, features, aprons: [], stands: [] } as unknown as AirportSceneData;
  // The callback reads the variable on each call, so assigning a new array takes effect without
  // building the airport again.
  const set = createBoardingBridges({ data, group, getAircraft: () => aircraft });
  const run = (seconds: number) => {
    // The margin of 0.05 absorbs rounding errors in `t`, so `run(0.2)` makes exactly two steps.
    for (let t = 0; t < seconds - 0.05; t += 0.1) set.update(0.1);
  };
  return { ...set, group, run };
}

/**
 * `parked` does not set these hooks. The bridges put them into `userData`, so a test has to run
 * some time before it uses them.
 */
const hooksOf = ({ object }: DockableAircraft) => object.userData as BoardingBridgeHooks;
/**
 * The cabins are instances of one mesh, so their position is in the instance matrix and not in an
 * object of their own.
 */
const cabinAt = (root: Group): Vector3 => {
  const matrix = new Matrix4();
  (root.getObjectByName('Boarding bridge cabins') as InstancedMesh).getMatrixAt(0, matrix);
  return new Vector3().setFromMatrixPosition(matrix);
};

test('docks at the front left door, and retracts before the aircraft may leave', () => {
  const jet = parked('A320');
  aircraft = [jet];
  const { records, root, run } = airport();
  const [record] = records;
  expect(cabinAt(root).z).toBe(-14);

  // The two runs enclose the docking time: still moving after 3.4 s, finished by 3.6 s.
  run(3.4);
  expect(record.motion.state).toBe('docking');
  run(0.2);
  expect(record.motion.state).toBe('docked');
  const cabin = cabinAt(root);
  // Half the hull width of 3.95 m plus 2.2 m puts the cabin at z = -4.175, almost 10 m from its
  // retracted place at -14.
  expect(cabin.z).toBeCloseTo(-3.95 / 2 - 2.2, 1); // centre of the cabin, beside the hull
  expect(cabin.x).toBeGreaterThan(-2);
  expect(cabin.y).toBeGreaterThan(2.5);

  // The first call starts the retraction, and its answer stays false until the bridge is back,
  // which again takes between 3.4 and 3.6 s.
  expect(hooksOf(jet).releaseBoardingBridge()).toBe(false);
  run(3.4);
  expect(hooksOf(jet).releaseBoardingBridge()).toBe(false);
  run(0.2);
  expect(hooksOf(jet).releaseBoardingBridge()).toBe(true);
  // The aircraft still stands at the gate, yet the bridge must not return to it until
  // `allowBoardingBridge` is called.
  run(3);
  expect(record.owner).toBeNull();
  hooksOf(jet).allowBoardingBridge();
  run(1.2);
  expect(record.owner).toBe(jet.object);
});

test.each([
  ['a turboprop', parked('AT76')],
  ['a freighter', parked('B77F')],
  ['an aircraft at another gate', parked('A320', { gateId: 'GATE-2' })],
  ['a rolling aircraft', parked('A320', { speed: 4 })],
  ['an aircraft behind a tug', parked('A320', { phase: { tug: {} } })],
  ['an aircraft in the air', parked('A320', { ground: false })],
])('does not dock at %s', (_, row) => {
  aircraft = [row];
  const { records, run } = airport();
  run(2);
  expect(records[0].motion.state).toBe('idle');
});

test('reaches at most 35 m, and not through another aircraft', () => {
  const far = parked('A320');
  // Moves the aircraft from x = -12 to x = 24, which puts the door out of reach.
  far.object.position.x += 36;
  aircraft = [far];
  const { records, run } = airport();
  run(1.2);
  expect(records[0].owner).toBeNull();

  const between = parked('A320', { gateId: 'GATE-9' });
  // Stands at z = -9, between the bridge end at -14 and the hull. It belongs to another gate, so
  // it matters only as an obstacle.
  between.object.position.set(2, 3.4, -9);
  aircraft = [parked('A320'), between];
  run(1.2);
  expect(records[0].owner).toBeNull();
  // Taking away the obstacle alone is enough for docking, so nothing else had prevented it.
  aircraft = aircraft.slice(0, 1);
  run(1.2);
  expect(records[0].owner).toBe(aircraft[0].object);
});

test('retracts when the aircraft moves or turns, even very slowly', () => {
  const jet = parked('A320');
  aircraft = [jet];
  const { records, run } = airport();
  run(4);
  // Seven steps of 0.1 m add up to 0.7 m, which the bridge tolerates; the eighth makes 0.8 m. The
  // speed stays 0 throughout, so the distance must be measured from where the aircraft stood at
  // docking.
  for (let i = 0; i < 7; i++) {
    jet.object.position.x += 0.1;
    run(1.1);
  }
  expect(records[0].owner).toBe(jet.object);
  jet.object.position.x += 0.1;
  run(0.1);
  expect(records[0].motion.state).toBe('retracting');

  // Long enough to retract and be assigned to the same aircraft again at its new position.
  run(5);
  expect(records[0].owner).toBe(jet.object);
  // About 2 degrees, with the position unchanged.
  jet.object.rotateY(0.035);
  run(0.1);
  expect(records[0].owner).toBeNull();
});

test('ignores NaN as a time step, and limits long time steps', () => {
  aircraft = [parked('A320')];
  const [steady, jumping] = [airport(), airport()];
  steady.update(0.1);
  // A step of 0.5 s may move the bridge only as far as one of 0.1 s, and the `NaN` after it must
  // add nothing.
  jumping.update(0.5);
  jumping.update(Number.NaN);
  expect(cabinAt(jumping.root)).toEqual(cabinAt(steady.root));
  // Rules out that the two cabins are equal merely because neither has moved.
  expect(cabinAt(jumping.root).z).not.toBe(-14);
});

test('hides the fixed ends that it replaces, and creates one moving end for bridges that share a position', () => {
  const group = new Group();
  // The marks name positions as x and z with two decimals, outer end first. The first three belong
  // to the moving end, the last two to the fixed part.
  const marks = [
    { boardingSegment: '0.00,-14.00|0.00,-30.00' },
    { boardingTip: '0.00,-14.00' },
    { boardingBridgeStaticCabin: true },
    { boardingSegment: '0.00,-30.00|0.00,-40.00' },
    { boardingTip: '0.00,-30.00' },
  ];
  for (const mark of marks) group.add(Object.assign(new Mesh(), { userData: mark }));
  // Ends about 3 cm from the end of the first bridge, which is close enough to count as the same
  // position.
  const sharing = bridge({ id: 'BRIDGE-2', points: [[9, -30], [0.02, -14.02]] }); // biome-ignore format: short
  const planned = { ...gate, id: 'GATE-P', status: 'planned' };
  // Its gate is only planned, so it gets no moving end although its position is free.
  const ofPlanned = bridge({ id: 'BRIDGE-P', gate_id: 'GATE-P', points: [[50, 0], [60, 0]] }); // biome-ignore format: short
  const { records } = airport([bridge(), sharing, ofPlanned], { group, features: [gate, planned] });
  expect(records.map(({ id }) => id)).toEqual(['BRIDGE-1']);
  // The slice leaves out what the bridges themselves add to the group after these five marks.
  expect(group.children.slice(0, 5).map(({ visible }) => visible)).toEqual([false, false, false, true, true]);
});

test('a retracted bridge spans from its joint to its wheels; without bridges nothing is visible', () => {
  const { root, dispose, group } = airport();
  const boxOf = (name: string) => {
    const mesh = root.getObjectByName(name) as InstancedMesh;
    mesh.computeBoundingBox();
    return mesh.boundingBox as Box3;
  };
  expect(boxOf('Boarding bridge columns').max.y).toBeCloseTo(5.9);
  expect(boxOf('Boarding bridge bogies').min.y).toBeCloseTo(0);
  const tunnel = boxOf('Boarding bridge tunnels');
  // The tunnel starts at the joint and stops 1.5 m short of the bridge end at z = -14.
  expect([tunnel.min.z, tunnel.max.z]).toEqual([-30, -15.5].map((z) => expect.closeTo(z)));
  dispose();
  expect(group.children).toEqual([]);

  const empty = airport([], { icao: 'RCTP' }).root;
  // The three meshes exist even without bridges, so only the root is hidden.
  expect([empty.visible, empty.children.length]).toEqual([false, 3]);
});

test('retracts when the group of its aircraft is hidden', () => {
  const jet = parked('A320');
  const estimates = new Group().add(jet.object);
  aircraft = [jet];
  const { records, run } = airport();
  run(4);
  expect(records[0].owner).toBe(jet.object);
  // Hiding a group leaves the `visible` flag of the aircraft itself true, so the bridge has to
  // take the parents into account.
  estimates.visible = false;
  run(2);
  expect(records[0].owner).toBeNull();
});
