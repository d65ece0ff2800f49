import { type BufferAttribute, Group, type Mesh, type Object3D, PerspectiveCamera, Points } from 'three';
import { expect, test } from 'vitest';
import type { AircraftModel } from '../../aircraft-model';
import { type AircraftPose, createAircraftPose } from '../aircraft-pose';
import type { ObservedAircraft } from '../track/observed-aircraft';
import { createLandingAirflow } from './landing-airflow';

const STEP_S = 0.05;
/**
 * This is 70 m/s, or 3.5 m per step, far below the 80 m in one frame that count as a jump.
 */
const SPEED_KMH = 252;

/** At `distance` metres south of the camera, on approach along x. */
function landing(id: string, distance: number, pose: Partial<AircraftPose> = {}): ObservedAircraft {
  const object = new Group() as unknown as AircraftModel;
  const mainGear = [
    [-1, -3, -3],
    [-1, -3, 3],
  ];
  Object.assign(object.userData, {
    wingTips: [
      [-2, 0, -17],
      [-2, 0, 17],
    ],
    mainGear,
  });
  object.position.set(0, 30, distance);
  const approach = { yaw: 0, speed: SPEED_KMH, attitudePhase: 'approach' as const, position: [0, 30, distance] };
  const renderState = Object.assign(createAircraftPose(), approach, pose);
  return { id, observed_at: 1000, source: 'a', position: [0, 30, distance], history: [], object, renderState };
}
const touchdown: Partial<AircraftPose> = {
  ground: true,
  position: [0, 5.2, 0],
  attitudePhase: 'nose-lowering',
  touchdown: true,
  touchdownAt: 7,
  touchdownVerified: true,
};

function setUp(effectQuality?: string) {
  const group = new Group();
  group.userData['effectQuality'] = effectQuality;
  const airflow = createLandingAirflow({ group, camera: new PerspectiveCamera() });
  const run = (aircraft: ObservedAircraft[], seconds = 0.5, options = {}) => {
    // The small margin absorbs rounding errors in the sum, so that 0.5 s gives 10 steps and not
    // 11.
    for (let time = 0; time < seconds - 1e-6; time += STEP_S) {
      for (const { object } of aircraft) object!.position.x += (SPEED_KMH / 3.6) * STEP_S;
      airflow.update(aircraft, STEP_S, options);
    }
  };
  const drawn = (): Mesh[] => {
    const found: Mesh[] = [];
    // Hidden parts are skipped, so a cloud without smoke is not counted, nor is the one that only
    // gets the shader compiled early.
    airflow.root.traverseVisible((part: Object3D) => {
      if ('geometry' in part) found.push(part as Mesh);
    });
    return found;
  };
  const smoke = () => drawn().filter((part) => part instanceof Points);
  return { group, airflow, run, drawn, smoke };
}

test.each([
  ['high', 6, 144],
  ['medium', 3, 96],
  ['low', 1, 48],
  [undefined, 6, 144],
])('%s quality shows the nearest %i aircraft, with %i puffs each', (quality, max, puffs) => {
  const { airflow, run, drawn, smoke } = setUp(quality);
  // Eight aircraft exceed even the highest limit of six, and their mixed order makes the sorted
  // insertion shift entries and drop the farthest.
  const all = [700, 100, 600, 200, 500, 300, 400, 800].map((distance) => landing(String(distance), distance));
  run(all);
  expect(airflow.activeCount).toBe(max);
  expect(airflow.root.children.map(({ name }) => name)).toContain('Landing airflow 100');
  expect(drawn()).toHaveLength(quality === 'low' ? 0 : 2 * max);
  // Collects the arrays themselves, because the check below compares them by identity: a burst has
  // to reuse the buffers and not allocate new ones.
  const buffers = () =>
    airflow.root.children.flatMap(({ children }) =>
      children.flatMap((part) => Object.values((part as Mesh).geometry.attributes).map(({ array }) => array)),
    );
  const before = buffers();
  for (const { renderState } of all) Object.assign(renderState!, touchdown);
  run(all, STEP_S);
  // Each aircraft has two main gears, so high quality draws 2 * 72 = 144 puffs.
  expect(smoke().map(({ geometry }) => geometry.drawRange.count)).toEqual(Array(max).fill(puffs));
  expect(drawn().length).toBeLessThanOrEqual(quality === 'low' ? 1 : 3 * max);
  run(all);
  expect(buffers().every((buffer, index) => buffer === before[index])).toBe(true);
  airflow.dispose();
  expect([airflow.activeCount, airflow.root.parent]).toEqual([0, null]);
});

test('a trail begins at its own wing tip, and sinks', () => {
  const { run, drawn } = setUp();
  const aircraft = landing('A', 100);
  run([aircraft], 2);
  // The ribbons are added before the cloud, left one first. After 2 s the aircraft is at x = 140,
  // with its tips at z = 83 and z = 117.
  const [left, right] = drawn().map(({ geometry }) => geometry.attributes['position'] as BufferAttribute);
  const last = 2 * 28;
  expect(left.getZ(last)).toBeLessThan(83.5); // outwards from 83
  expect(right.getZ(last)).toBeGreaterThan(116.5);
  expect(left.getX(last)).toBeLessThan(aircraft.object!.position.x - 90);
  expect(left.getY(last)).toBeLessThan(28.5);
});

test('one touchdown gives one burst, which is over after five seconds', () => {
  const { airflow, run, smoke } = setUp();
  const aircraft = landing('A', 3000, touchdown); // too far for trails
  run([aircraft], STEP_S);
  const births = () => (smoke()[0].geometry.attributes['puff'] as BufferAttribute).getW(0);
  const first = births();
  run([aircraft], 1);
  // `touchdown` stayed true for 20 more frames, but `touchdownAt` is still 7, so no second burst
  // replaced the first.
  expect(births()).toBe(first);
  Object.assign(aircraft.renderState!, { touchdown: false });
  // Without the flag, the effects are kept only because the cloud still had smoke in the frame
  // before. The smoke is about 4 s old after this run, and 6 s after the next.
  run([aircraft], 3);
  expect(smoke()).toHaveLength(1);
  run([aircraft], 2);
  expect([smoke().length, airflow.activeCount]).toEqual([0, 0]);
});

/**
 * An arrival that is only assumed: it gets no trails, and no smoke unless its touchdown is
 * verified or belongs to a simulated landing.
 */
const modelled = { ...touchdown, inferredArrival: true, touchdownVerified: false };
test.each<[why: string, shown: number, aircraft: ObservedAircraft, options?: object]>([
  ['an approach', 1, landing('A', 2300)],
  ['an approach by the model of landings', 1, landing('A', 100, { inferredArrival: true, modelLanding: true })],
  ['an approach that is guessed', 0, landing('A', 100, { inferredArrival: true })],
  ['one too far away', 0, landing('A', 2500)],
  ['one too high', 0, landing('A', 100, { position: [0, 190, 0] })],
  ['one that taxis', 0, landing('A', 100, { speed: 60 })],
  ['one that climbs away', 0, landing('A', 100, { attitudePhase: 'initial-climb' })],
  ['a go-around', 0, { ...landing('A', 100), goAround: { phase: 'pending' } as never }],
  ['a lost one', 0, landing('A', 100, touchdown), { lost: () => true }],
  ['a last position', 0, landing('A', 100, { lastObserved: true })],
  ['smoke too far away', 0, landing('A', 4100, touchdown)],
  ['a modelled arrival', 0, landing('A', 100, modelled)],
  ['a modelled arrival that was seen to touch down', 1, landing('A', 100, { ...modelled, touchdownVerified: true })],
  ['a landing by the model', 1, landing('A', 100, { ...modelled, modelLanding: true, touchdownEstimated: true })],
  ['a modelled place on the ground', 0, landing('A', 100, { ...touchdown, inferredGround: true })],
])('%s: %i', (_why, shown, aircraft, options) => {
  const { airflow, run } = setUp();
  run([aircraft], STEP_S, options);
  expect(airflow.activeCount).toBe(shown);
});

test('trails end when the aircraft jumps, has no reports, or gets them from another source', () => {
  const { run, drawn } = setUp();
  const aircraft = landing('A', 100);
  // The second change puts exactly 60 s between two reports, which already counts as silence. The
  // third is a function because it moves the 3D object, not a field of the report.
  const changes = [{ source: 'b' }, { observed_at: 1060 }, () => aircraft.object!.position.setX(5000)];
  for (const change of changes) {
    // Ten frames build the trails up again after the previous change has cleared them.
    run([aircraft]);
    expect(drawn()).toHaveLength(2);
    if (typeof change === 'function') change();
    else Object.assign(aircraft, change);
    run([aircraft], STEP_S);
    expect(drawn()).toHaveLength(0);
  }
});
