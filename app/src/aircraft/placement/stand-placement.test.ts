/*
 * Runs the stand placer, the gate plans and the guide lines on a small synthetic airport. The
 * airport code decides the path: RCTP gates get a plan with a fixed stop, while RCSS gates are
 * placed from the bridge end. Results are cached by the identity of the site and stand objects, so
 * a changed stand has to be a new object, and repeated calls with the same one return the same
 * fit.
 */
import { expect, test } from 'vitest';
import type { PlanPoint, Polyline } from '../../core/plan';
import type { AirportSceneData, SceneFeature } from '../../scene/contracts/scene-data';
import { aircraftFootprint } from './footprints';
import { createStandPlacer, type StandFit, type StandSite } from './stand-placement';
import { bridgePointsOrdered, rctpGatePlanFor, standGuideSegments } from './taoyuan-gate-plans';

const square = (x: number, z: number, half: number): PlanPoint[] => [
  [x - half, z - half],
  [x + half, z - half],
  [x + half, z + half],
  [x - half, z + half],
];

function gate(ref: string, more: Partial<SceneFeature> = {}): SceneFeature {
  return { id: `GATE-${ref}`, kind: 'gate', ref, terminal: 'T1', center: [0, 0], stand: [0, -40], ...more };
}

/** A site with one wide apron, and a bridge from the terminal towards the stand of every gate. */
function site(features: SceneFeature[], icao: 'RCTP' | 'RCSS' = 'RCTP'): AirportSceneData {
  // The end nearest the stand at [0, -40] is [0, -20], and it is listed first. The test of bridge
  // order relies on this, because such a bridge has to be reversed.
  const bridges = features
    .filter(({ kind }) => kind === 'gate')
    .map(({ id }) => ({
      id: `BRIDGE-${id}`,
      gate_id: id,
      points: [
        [0, -20],
        [0, 0],
      ] as PlanPoint[],
    }));
  return { meta: { icao }, features, bridges, aprons: [{ points: square(0, 0, 400) }], stands: [] } as never;
}

const NOWHERE = null;
// A1 and B2 have size limits, but the 787 family is refused at corner gates before its size is
// compared, and so are turboprops. A4 is not a corner, so the freighter may park there.
test.each([
  ['A388', 'A1', NOWHERE],
  ['B789', 'B2', NOWHERE],
  ['A321', 'B2', false],
  ['AT76', 'A2', NOWHERE],
  ['B77F', 'A4', false],
])('%s at gate %s', (model, ref, adjusted) => {
  const stand = gate(ref);
  // Without bridges, the stop is measured from the gate's own centre.
  const data = { ...site([stand]), bridges: [] };
  const fit = createStandPlacer(data).place(model, stand);
  expect(fit?.adjusted ?? NOWHERE).toBe(adjusted);
  if (!fit) return;
  const { stop, u } = rctpGatePlanFor(data, stand)!;
  expect(fit.wheels[0][0]).toBeCloseTo(stop[0]);
  expect(fit.wheels[0][1]).toBeCloseTo(stop[1]);
  expect([Math.cos(fit.yaw), -Math.sin(fit.yaw)]).toEqual([expect.closeTo(u[0]), expect.closeTo(u[1])]);
});

test('returns the next position while the first one is occupied or refused by the caller', () => {
  const stand = gate('A5');
  const placer = createStandPlacer(site([stand]));
  const first = placer.place('A321', stand)!;
  expect(placer.place('A321', stand)).toBe(first);

  const bowser = aircraftFootprint('DHC6', first.wheels[0], first.u); // in front of the nose
  expect(placer.place('A321', stand, [bowser])?.adjusted).toBe(true);

  const refused: StandFit[] = [];
  // `push` returns the new length, which is at least 1, so this refuses every fit while recording
  // it. The eight fits are the setbacks 0, 2, 4, 6, 9, 12, 16 and 20 m; a gate with a plan has no
  // sideways shifts.
  expect(placer.place('A321', stand, [], (fit) => refused.push(fit) === 0)).toBeNull();
  expect(refused).toHaveLength(8);
  expect(refused[1].wheels[0][1] - first.wheels[0][1]).toBeCloseTo(-2 * first.u[1]);
  // The search has run out by now, but the positions it found are kept and tried again from the
  // first.
  expect(placer.place('A321', stand)).toBe(first);
});

test('checks size and paving at remote stands, and puts the front door at the bridge at gates without a plan', () => {
  const remote = {
    ...gate('501', { kind: 'stand', center: [300, 0], max_span: 36, max_length: 45 }),
    placement: 'ins',
    stand_heading: [1, 0] as PlanPoint,
  };
  const ordinary = gate('6');
  const data = site([remote, ordinary], 'RCSS');
  const placer = createStandPlacer(data);
  expect(placer.place('A321', remote)?.wheels[0]).toEqual([expect.closeTo(300), expect.closeTo(0)]);
  expect(placer.place('A333', remote)).toBeNull();
  // The apron ends at x = 400. Setbacks of 0 and 2 m put the nose wheel at 402 and 400, which do
  // not count as inside, so 4 m is the first that works.
  expect(placer.place('A321', { ...remote, center: [402, 0] })?.wheels[0][0]).toBeCloseTo(398); // back on the apron
  expect(placer.place('A321', { ...ordinary, boarding_type: 'bus' })).toBeNull();

  const parked = placer.place('A321', ordinary)!;
  // The nose points from the stand point [0, -40] to the bridge end [0, -20], which is +z. Right
  // of the cockpit is then -x.
  expect(parked.u).toEqual([0, 1]);
  expect(parked.center[0]).toBeLessThan(-3.3); // to the right of the centre line: the bridge is on the aircraft's left
});

test('keeps aircraft clear of buildings, but lets a wing pass over a low roof', () => {
  const building = (base_height: number, height: number): SceneFeature => ({
    id: 'SHED',
    kind: 'building',
    center: [0, 100],
    points: square(0, 100, 5),
    base_height,
    height,
  });
  const clearOf = (shed: SceneFeature, x: number) =>
    createStandPlacer({ ...site([shed]), stands: undefined } as StandSite).clear(
      aircraftFootprint('B77W', [x, 100], [0, 1]),
    );
  expect(clearOf(building(0, 3), 0)).toBe(false);
  // The shed reaches only to x = 5, well outside a fuselage centred on x = 16, so just the height
  // of the wing matters.
  expect(clearOf(building(0, 3), 16)).toBe(true); // the wing
  expect(clearOf(building(0, 8), 16)).toBe(false);
  expect(clearOf(building(30, 8), 0)).toBe(true);
});

test("orders a bridge's points from the terminal to the stand at gates with a plan", () => {
  const data = site([gate('A5'), gate('A6', { boarding_type: 'bus' }), gate('A7', { placement: 'ins' })]);
  const [planned, ...others] = data.bridges;
  expect(bridgePointsOrdered(data, planned)).toEqual([...planned.points].reverse());
  for (const bridge of others) expect(bridgePointsOrdered(data, bridge)).toBe(bridge.points);
  const elsewhere = site([gate('A5')], 'RCSS');
  expect(bridgePointsOrdered(elsewhere, elsewhere.bridges[0])).toBe(elsewhere.bridges[0].points);
});

test('cuts off mapped guide lines where a gate plan has its own', () => {
  const stand = gate('A5');
  const data = site([stand]);
  const { stop, u } = rctpGatePlanFor(data, stand)!;
  // The inverse of `toGateFrame`: `along` is metres behind the stop and `across` is metres to its
  // right.
  const at = (along: number, across: number): PlanPoint => [
    stop[0] - along * u[0] - across * u[1],
    stop[1] - along * u[1] + across * u[0],
  ];
  const lengthOf = ([a, b]: readonly PlanPoint[]) => Math.hypot(a[0] - b[0], a[1] - b[1]);
  const paint = (...points: Polyline) =>
    standGuideSegments({ ...data, stands: [{ points }] })
      .slice(0, -2)
      .map(lengthOf);
  expect(paint(at(0, 5), at(50, -5))).toEqual([]);
  // Markings are removed from 30 m left to 30 m right, so -50 to -30 and 30 to 70 remain.
  expect(paint(at(20, -50), at(20, 70))).toEqual([expect.closeTo(20), expect.closeTo(40)]);
  // The removed area ends 82 m behind the stop, which leaves 82 to 100.
  expect(paint(at(40, 0), at(100, 0))).toEqual([expect.closeTo(18)]);
  // At 31 m to the right the line runs just outside the area and stays whole.
  expect(paint(at(0, 31), at(82, 31))).toEqual([expect.closeTo(82)]);

  const mapped = [at(0, 5), at(50, -5)];
  // A gate that is only planned removes nothing, so the mapped list itself comes back.
  const plannedOnly = { ...site([gate('A5', { status: 'planned' })]), stands: [{ points: mapped }] };
  expect(standGuideSegments(plannedOnly)[0]).toBe(mapped);
});
