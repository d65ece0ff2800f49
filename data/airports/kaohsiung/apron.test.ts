/*
 * Tests the real Kaohsiung layout and routes, built once from the airport's data and model. The
 * first group covers where aircraft may stand: parking poses, obstacles, pavement, the runway and
 * docking. The second follows routes to and from the stands, partly by running the motion until
 * the aircraft is parked, and ends with the plan of the ground cycle. Most tests collect failures
 * in a list and expect it to be empty, so that a failure names the stands or gates.
 */
import { BoxGeometry, Mesh } from 'three';
import { beforeAll, describe, expect, test } from 'vitest';
import { createGroundPlanner } from '../../../app/src/aircraft/motion/ground/planner';
import { createTaxiMotion } from '../../../app/src/aircraft/motion/ground/taxi-motion';
import { aircraftFootprint, createMovingFootprint } from '../../../app/src/aircraft/placement/footprints';
import { distance } from '../../../app/src/core/plan';
import { createDockingMotion } from '../../../app/src/ground/kaohsiung/layout/docking-motion';
import { overlapsRunwayArea } from '../../../app/src/ground/kaohsiung/layout/pose-clearance';
import { createKaohsiungStandLayout } from '../../../app/src/ground/kaohsiung/layout/stand-layout';
import { addTurbopropEnvelope } from '../../../app/src/ground/kaohsiung/layout/turboprop-envelope';
import { startPoseOnTaxiway } from '../../../app/src/ground/kaohsiung/routes/arrival-routes';
import {
  kaohsiungDepartureStands,
  kaohsiungExtraStandJoins,
  kaohsiungStandJoins,
} from '../../../app/src/ground/kaohsiung/routes/stand-joins';
import { kaohsiungTaxiwaysFor } from '../../../app/src/ground/kaohsiung/routes/type-planners';
import { kaohsiungServiceFootprint } from '../../../app/src/ground/services/service-clearance';
import { createDeparturePreparation } from '../../../app/src/traffic/stands/departure-preparation';
import { buildKaohsiungWithRoutes, type KaohsiungWithRoutes } from './apron';
import { planGroundCycle } from './ground-cycle';
import { buildKaohsiungData } from './kaohsiung';

let apron: KaohsiungWithRoutes;
// All tests share this airport. A test that changes it has to undo the change, or pass on a
// modified copy.
beforeAll(() => {
  apron = buildKaohsiungWithRoutes(buildKaohsiungData().data);
});

const standOf = (ref: string) => apron.layout.stands.find((stand) => stand.ref === ref)!;

describe('the stand layout', () => {
  test('parks the largest aircraft of every stand on its line, with the nose wheel at the stop', () => {
    const { layout } = apron;
    const misplaced = layout.stands.flatMap((stand) => {
      const model = stand.max_aircraft!;
      // The direct placement and the end of the docking manoeuvre must agree with the painted
      // line: the heading within 0.001, the nose wheel within 1 cm of the stop. A missing fit
      // counts as misplaced.
      const fits = [layout.place(model, stand), layout.docking(model, stand)?.pose];
      const isOnLine = fits.every(
        (fit) => fit && distance(fit.u, stand.stand_heading!) < 0.001 && distance(fit.wheels[0], stand.center) < 0.01,
      );
      return isOnLine ? [] : [stand.ref];
    });
    expect(misplaced).toEqual([]);
  });

  test('rejects types that are too large or unknown, and occupied stands', () => {
    const { layout } = apron;
    expect(layout.place('B77W', standOf('21'))).toBeNull();
    expect(layout.place('ZZZZ', standOf('21'))).toBeNull();
    // This aircraft is 900 m away from the origin and overlaps nothing at the stand. Its
    // `stand_id` alone makes the stand occupied.
    const elsewhere = { ...aircraftFootprint('A320', [900, 0], [1, 0]), stand_id: 'STAND-21' };
    expect(layout.place('A320', standOf('21'), [elsewhere])).toBeNull();
    expect(() => createKaohsiungStandLayout(apron.data, {})).toThrow('KHH parking requires current rendered model');
  });

  test("considers the airport's drawn objects, but not the city's", () => {
    const { data, model } = apron;
    const { center } = apron.layout.place('A320', standOf('21'))!;
    const shed = new Mesh(new BoxGeometry(120, 20, 40));
    // The box is 20 m high, so a centre at 10 m puts its base on the ground.
    shed.position.set(center[0], 10, center[1]);
    model.groups.buildings.add(shed);
    // Creates a new layout at each call, so that changes to the model since the last call are
    // taken into account.
    const place = () => createKaohsiungStandLayout(data, model).place('A320', standOf('21'));
    expect(place()).toBeNull();
    shed.userData['cityContext'] = true;
    expect(place()).not.toBeNull();
    // The model is shared, so the shed would block the stand in later tests.
    shed.removeFromParent();
  });

  test("keeps a truck clear of a turboprop's propeller, wherever the truck is placed", () => {
    const moving = createMovingFootprint('AT76');
    // The truck is 7.3 m ahead of the second aircraft's centre and 4.05 m to its side, but about
    // 207 m from the first. The conflict must be found whichever of the two is asked about.
    const truck = kaohsiungServiceFootprint([907.3, 4.05], 0, 'fuel');
    expect(apron.layout.clear(moving(700, 0, 1, 0), [truck])).toBe(true);
    expect(apron.layout.clear(moving(900, 0, 1, 0), [truck])).toBe(false);
    expect(apron.layout.clear(truck, [moving(900, 0, 1, 0)])).toBe(false);
    const once = addTurbopropEnvelope(aircraftFootprint('AT76', [0, 0], [1, 0]));
    // Getting the same object back shows that an envelope is not added twice, which would enlarge
    // the footprint.
    expect(addTurbopropEnvelope(once)).toBe(once);
  });

  test('keeps wheels on pavement, and the whole aircraft off the runway', () => {
    const { clear, paved } = apron.approaches;
    expect([paved([-600, 328]), paved([300, 400])]).toEqual([true, false]);
    expect(clear('A320', [-600, 328], 0)).toBe(true);
    expect(clear('A320', [300, 400], 0)).toBe(false);
    expect(clear('A320', [0, -13], 0)).toBe(false);
    // Moving the box's left edge by less than 1 cm, from 1679.0804 to 1679.09, takes it out of the
    // runway area. This pins down the area's edge at that corner.
    const besideCorner = (minX: number) => overlapsRunwayArea({ minX, maxX: 1800, minZ: -110, maxZ: -100 });
    expect([besideCorner(1679.0804022163686), besideCorner(1679.09)]).toEqual([true, false]);
  });

  test('ends a docking manoeuvre parked at the stop', () => {
    const { approach, pose } = apron.layout.docking('A320', standOf('22'))!;
    const motion = createDockingMotion(approach);
    // 150 samples of 5 s make 750 s, enough to reach the stop.
    const samples = Array.from({ length: 150 }, () => motion.sample(5));
    expect(samples[10].phase).toBe('進位（模型估算）');
    expect(samples.at(-1)).toMatchObject({ point: pose.center, speed: 0, parked: true, phase: '停妥（模型估算）' });
  });
});

describe('the routes', () => {
  test('leads an aircraft to its stand from every point where it can join', () => {
    const { approaches } = apron;
    expect(kaohsiungStandJoins).toHaveLength(64);
    const failed = [...kaohsiungExtraStandJoins, ...kaohsiungStandJoins].filter(({ model, stand }) => {
      const route = approaches.demonstration(model, stand);
      if (!route) return true;
      const motion = createTaxiMotion(route, approaches);
      // Allows 6000 steps of 0.1 s, or ten minutes. A join fails if it has no route or if the
      // aircraft is not parked by then.
      for (let step = 0; step < 6000; step++) if (motion.sample(0.1).parked) return false;
      return true;
    });
    expect(failed).toEqual([]);
  });

  test('offers no start at a point whose node has moved', () => {
    const [join] = kaohsiungStandJoins;
    expect(startPoseOnTaxiway(apron.data, join)).not.toBeNull();
    // A shift of 1 mm is enough to reject the join, so these points have to be updated whenever
    // the taxiway data moves.
    expect(startPoseOnTaxiway(apron.data, { ...join, point: [join.point[0] + 0.001, join.point[1]] })).toBeNull();
  });

  test('plans all pairs of stands that can depart, and no others', () => {
    const { departures } = apron;
    const reasons = kaohsiungDepartureStands.map(({ model, stand }) => departures.candidate(model, stand).reason);
    // A reason of null means that the pair can be planned. All 14 pairs must give it.
    expect(reasons).toEqual(Array(14).fill(null));
    expect(departures.routeSteps('B738', '12')).toBeNull();
    expect(departures.candidate('A359', '12').reason).toBe('unreviewed-model');
  });

  test('lets an airliner and a turboprop leave every gate, and then their ground crew', () => {
    const { data, layout } = apron;
    const routes = createGroundPlanner({ data, standLayout: layout, modelFor: () => '', staticPreparation: true });
    const preparation = createDeparturePreparation({ data, standLayout: layout, routes, aircraft: () => [] });
    const gates = data.features.filter(({ kind }) => kind === 'gate');
    const shut = gates.flatMap(({ ref, candidate_stands: [stand] = [] }) =>
      ['A320', 'AT76'].flatMap((model) => {
        const fit = layout.place(model, standOf(stand))!;
        let job = preparation.findCheckedRoute(model, fit);
        // The search is spread over steps: null means that it is not finished, so it is advanced
        // and asked again. Any other empty result means that there is no route.
        for (; job === null; job = preparation.findCheckedRoute(model, fit)) preparation.advance();
        return job ? [] : [`${model} at ${ref}`];
      }),
    );
    // Makes sure that the filter found the gates, since an empty list would have nothing shut
    // either.
    expect(gates.map(({ ref }) => ref)).toEqual(expect.arrayContaining(['4', '12', '17', '21', '32']));
    expect(shut).toEqual([]);
  });

  test('keeps jets off one segment of the taxiway between the piers', () => {
    // A taxiway may be cut into several pieces that keep its id, hence a filter instead of a
    // search for one.
    const pieces = (model: string) =>
      kaohsiungTaxiwaysFor(apron.data, model).filter(({ id }) => id === 'TWY-OSM-102244714');
    expect(pieces('AT76')).toHaveLength(1);
    expect(pieces('A320')[0].points).toHaveLength(10);
  });

  test("plans no ground cycle if a vehicle's path is blocked", () => {
    expect(planGroundCycle(apron).stand).toBe('34');
    // Treats everything from z = 395 on as unpaved. The copy leaves the shared airport as it is.
    const paved = ([, z]: readonly [number, number]) => z < 395;
    expect(() => planGroundCycle({ ...apron, approaches: { ...apron.approaches, paved } })).toThrow(/is clear/);
  });
});
