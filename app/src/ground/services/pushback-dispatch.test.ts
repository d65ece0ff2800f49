import { Object3D } from 'three';
import { expect, test, vi } from 'vitest';
import { createGroundDispatch } from '../../aircraft/motion/ground/pushback-crew';
import { aircraftProfileFor } from '../../aircraft/types/profiles';
import { distance, type PlanPoint } from '../../core/plan';
import { createTestAircraft } from '../taoyuan-apron.node';
import { applyGroundPose, createGroundPose, offsetPose } from '../vehicles/motion';
import { createServiceModel } from '../vehicles/service-models';
import { dispatchOptionsFor, tryToFollowPushbackPlan } from './pushback-dispatch';
import { type AircraftServiceEntry, type Apron, createServiceEntry } from './service-entries';
import { serviceSpotsOf } from './service-spots';

const profile = aircraftProfileFor('A321');
const pushed = createGroundPose();

/** Returns the path of the wing walker after a pushback, on open ground with these bays. */
function wayOfWingWalker(bays: readonly PlanPoint[]): PlanPoint[] {
  const spots = serviceSpotsOf(profile);
  const actorAt = (ahead: number, right: number) => {
    const object = new Object3D();
    applyGroundPose(object, offsetPose(pushed, ahead, right));
    return { object };
  };
  const entry = {
    profile,
    standPose: { point: [0, 200], yaw: 0 },
    tug: actorAt(spots.noseGearAheadM + 6, 0),
    marshal: actorAt(...spots.marshal[0]),
    wing: actorAt(...spots.wing[0]),
  } as unknown as AircraftServiceEntry;
  const apron = {
    fleet: { units: bays.map((point) => ({ home: { point, yaw: 0 } })) },
    getObstacleVersion: () => 0,
    canPlace: () => true,
    clock: () => 0,
  } as unknown as Apron;
  dispatchOptionsFor(apron, entry, pushed);
  const routing = entry.dispatchRouting!;
  while (routing.status === 'pending') routing.step(1000);
  const { stations, exitRoute } = routing.routes.wing!;
  return [...stations, ...exitRoute].map(({ point }) => [...point] as PlanPoint);
}

test("a wing walker stays out of the vehicles' bays, except one in which they already stand", () => {
  const straight = wayOfWingWalker([]);
  const bay = straight[straight.length >> 1];
  const around = wayOfWingWalker([bay]);
  expect(Math.min(...around.map((point) => distance(point, bay)))).toBeGreaterThanOrEqual(5);
  const [[x, z]] = straight;
  expect(wayOfWingWalker([[x + 3, z]]).length).toBeGreaterThan(1);
});

test('the marshaller of a pushed-back aircraft leaves while another aircraft rolls towards them', () => {
  let comes = false;
  const withdraw = vi.fn();
  const apron = {
    aircraftPaths: { isInPath: () => comes },
    crew: { acquire: () => createServiceModel('引導人員'), withdraw },
    canPlace: () => true,
  } as unknown as Apron;
  const entry = createServiceEntry('K', createTestAircraft('A321', [0, 0]), { boardingKey: 'K' });
  const dispatch = createGroundDispatch(pushed, profile).sample(0);
  const stays = [false, true, true, false].map((isComing) => {
    comes = isComing;
    return tryToFollowPushbackPlan(apron, entry, 'marshal', dispatch, 0);
  });
  expect([stays, withdraw.mock.calls.length]).toEqual([[true, false, false, true], 1]);
});
