/*
 * Runs `updateSideVehicles` on simulated aprons to check when a fuel truck may show beside an
 * aircraft. Both aprons have paving data but no fleet, so the truck must wait until a search has
 * found its path away. The tests step that search themselves between updates and pass in the time,
 * while variables read by the apron's functions open or block the way midway.
 */
import { Group } from 'three';
import { expect, test } from 'vitest';
import { buildAircraftModel } from '../../aircraft/aircraft-model';
import type { PlanPoint } from '../../core/plan';
import { createServicePool } from '../fleet/service-pool';
import { createServiceModel } from '../vehicles/service-models';
import { type Apron, createServiceEntry } from './service-entries';
import { advanceExitSearch, isSearchingForExit, updateSideVehicles } from './side-vehicles';
import type { ServicePlan } from './turnaround';

test('a fuel truck without a path away from an aircraft serves the next one, and returns when there may be a path', () => {
  let hasGate = false;
  // Free ground is a disc of 100 m around the first aircraft, and everything beyond x = 200, where
  // the second one stands at 400. The gate opens a strip 10 m wide between them.
  const isFree = ([x, z]: PlanPoint) => x > 200 || Math.hypot(x, z) < 100 || (hasGate && x > 0 && Math.abs(z) < 5);
  const truck = { modelName: '燃油車', kind: 'fuel', createModel: createServiceModel } as const;
  const apron = {
    pavement: { available: true, point: () => true },
    canPlace: isFree,
    isPointFree: isFree,
    vehiclePools: { fuel: createServicePool({ ...truck, parent: new Group() }) },
    leavingActors: { records: new Set(), resume() {}, retire() {} },
    fleet: null,
    aircraftPaths: { isInPath: () => false },
    // The walled aircraft does not move, so only a changed version lets its blocked search be
    // repeated.
    getObstacleVersion: () => String(hasGate),
    clock: () => 0,
  } as unknown as Apron;
  const [walled, other] = [0, 400].map((x) => {
    const entry = createServiceEntry(`at ${x}`, buildAircraftModel('A320', 0), { flightId: '' });
    entry.ownerPose = { point: [x, 0], yaw: 0 };
    return entry;
  });
  let now = 0;
  function servedAfter(seconds: number, wanting: readonly unknown[]) {
    for (const end = now + seconds; now < end; now += 0.1) {
      for (const entry of [walled, other]) {
        const search = entry.fuel.exit?.search;
        if (search?.status === 'pending') entry.fuel.isLaneUsable = search.step(500) === 'ready';
        updateSideVehicles(apron, entry, { phase: '', fuel: wanting.includes(entry) } as ServicePlan, now, 0.1);
      }
    }
    return [walled, other].map(({ fuel }) => fuel.object?.visible === true);
  }

  expect(servedAfter(60, [walled, other])).toEqual([false, true]);
  hasGate = true;
  expect(servedAfter(60, [walled])).toEqual([true, false]);
});

test('a fuel truck waits if its spot gets occupied while its path away from the aircraft is being searched', () => {
  let isSpotOccupied = false;
  const truck = { modelName: '燃油車', kind: 'fuel', createModel: createServiceModel } as const;
  const apron = {
    pavement: { available: true, point: () => true },
    // Path searches pass `strict`, so an occupied spot keeps the truck away without making its
    // search fail.
    canPlace: (...[, , , , , options]: Parameters<Apron['canPlace']>) => options?.strict || !isSpotOccupied,
    isPointFree: () => true,
    vehiclePools: { fuel: createServicePool({ ...truck, parent: new Group() }) },
    leavingActors: { records: new Set() },
    fleet: null,
    aircraftPaths: { isInPath: () => false },
    getObstacleVersion: () => '',
    clock: () => 0,
  } as unknown as Apron;
  const entry = createServiceEntry('K', buildAircraftModel('A320', 0), { flightId: '' });
  const isTruckThereAt = (time: number) => {
    updateSideVehicles(apron, entry, { phase: '', fuel: true }, time, 0.1);
    return entry.fuel.object?.visible;
  };
  expect(isTruckThereAt(0)).toBe(false);
  isSpotOccupied = true;
  entry.ownerPose = { point: [3, 0], yaw: 0 };
  // The move changes the placement key, so a lane is looked for at once. None is free, and `lane`
  // is cleared while the old search is still pending.
  expect(isTruckThereAt(0.1)).toBe(false);
  while (isSearchingForExit(entry)) advanceExitSearch(entry, 500);
  expect(isTruckThereAt(0.2)).toBe(false);
  isSpotOccupied = false;
  // At 2.9 s after the last look, more than `LOOK_AGAIN_S`, a lane is found. The finished search
  // began at the old place, so a new one must succeed first.
  expect(isTruckThereAt(3)).toBe(false);
  while (isSearchingForExit(entry)) advanceExitSearch(entry, 500);
  expect(isTruckThereAt(3.1)).toBe(true);
});
