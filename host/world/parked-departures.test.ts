/*
 * Runs the boarding stands of two real airport packages against generated schedules, in a
 * simulated clock that advances second by second. `openStands` builds the page globals and the
 * stand layer, and both tests then alternate `sync`, which brings in a schedule, with `update`,
 * which plays the frames in between. The results are read from the layer's `parked` and `states`
 * maps. The airport packages must already exist under `build/packages`, because they are read from
 * disk.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { Window } from 'happy-dom';
import { Group, PerspectiveCamera } from 'three';
import { expect, test, vi } from 'vitest';
import type { AircraftModel } from '../../app/src/aircraft/aircraft-model';
import { footprintsOverlap } from '../../app/src/aircraft/placement/ground-obstacles';
import { aircraftFootprintOf } from '../../app/src/aircraft/placement/model-placement';
import { createStandPlacer } from '../../app/src/aircraft/placement/stand-placement';
import { aircraftProfileFor } from '../../app/src/aircraft/types/profiles';
import type { SchedulePayload } from '../../app/src/flights/schedule-payload';
import { finishNow } from '../../app/src/scene/blocks/geometry/sliced-build';
import type { AirportSceneData } from '../../app/src/scene/contracts/scene-data';
import { createGroundOccupancyFor } from '../../app/src/traffic/fleet/ground-traffic';
import { createBoardingStands } from '../../app/src/traffic/stands/boarding-stands';
import { REPOSITORY } from '../../data/lib/sources';
import { createScheduleResponse } from './responses/schedules';
import { midnightOf } from './taipei';

/**
 * No compatible stand, stand occupied or reserved, and inconsistent aircraft type data. A state's
 * `short` text must equal one of these exactly.
 */
const REASONS = ['暫無相容機位', '機位已占用或預約', '機型資料不一致'];

/**
 * `now` is a function, so that the occupancy follows the caller's loop variable instead of keeping
 * the time of the call.
 */
function openStands(icao: 'RCSS' | 'RCKH', now: () => number) {
  const window = new Window({ width: 1200, height: 800 });
  const page = { window, document: window.document, innerWidth: 1200, innerHeight: 800 };
  // This must come before the next statement, which already uses the global `document`.
  for (const [name, value] of Object.entries(page)) vi.stubGlobal(name, value);
  document.body.innerHTML = '<div id="labels"></div>';
  const file = join(REPOSITORY, 'build/packages', icao, 'airport.json');
  const data: AirportSceneData = JSON.parse(readFileSync(file, 'utf8'));
  const standLayout = createStandPlacer(data);
  const stands = createBoardingStands({
    data,
    group: new Group(),
    camera: new PerspectiveCamera(),
    standLayout,
    occupancy: createGroundOccupancyFor(icao, standLayout, now),
    // biome-ignore lint/correctness/useYield: one step
    *buildModel() {
      return new Group() as AircraftModel;
    },
    clock: () => 0,
    selectEntity() {},
    onGate() {},
  });
  // Completes the sliced work within the call, so that the following `update` calls see its
  // result. `at` stays fixed for all slices.
  const sync = (schedule: SchedulePayload | undefined, at: number) =>
    finishNow(stands.syncInSlices(schedule, [], () => at));
  return { ...stands, sync };
}

test.each(['RCSS', 'RCKH'] as const)(
  'each departure of %s stands where its type and route belong, or there is a reason for another stand',
  (icao) => {
    let now = midnightOf('2026-03-20') + 9 * 3600;
    const stands = openStands(icao, () => now);
    const placed = new Set<string>();
    // `end` is fixed once, so this covers 1200 steps of a second, from 9:00 to 9:20.
    for (const end = now + 1200; now < end; now += 1) {
      stands.sync(createScheduleResponse(icao, now, false) as SchedulePayload, now);
      for (let frame = 0; frame < 20; frame += 1) stands.update(now + frame / 20, []);
      const everyone = [...stands.parked.values()];
      for (const [key, { short, gate: place }] of stands.states) {
        // An aircraft may be parked under another key than the state's, so the stand's id is the
        // second way to find it.
        const parked = stands.parked.get(key) ?? everyone.find(({ gate }) => gate.id === place);
        if (!parked) {
          expect(REASONS).toContain(short);
          continue;
        }
        // The stand is checked once for a key, in the first second in which an aircraft is found
        // for it.
        if (placed.has(key)) continue;
        placed.add(key);
        const { gate, flight, model } = parked;
        const { span, length } = aircraftProfileFor(model);
        if (icao === 'RCSS') expect(gate.route_types).toContain(flight.route_type); // Kaohsiung only prefers such gates
        // Comparing a pair shows in a failure whether span or length is too large. A stand with an
        // undefined limit fails too, as the comparison is then false.
        expect([span <= gate.max_span!, length <= gate.max_length!]).toEqual([true, true]);
      }
    }
    expect(placed.size).toBeGreaterThan(0);
  },
);

test('for a day at Songshan, simulated aircraft keep their stands, are pushed back, and never touch each other', () => {
  const midnight = midnightOf('2026-03-20');
  let now = midnight + 5.5 * 3600;
  const { parked, sync, update } = openStands('RCSS', () => now);
  const faults = new Set<string>();
  // Keyed by the aircraft object, not the flight's key, so a newly created object may start at a
  // different place.
  const places = new WeakMap<object, string>();
  const left = new Set<string>();
  const reachedRunway = new Set<string>();
  let schedule: SchedulePayload | undefined;

  for (; now < midnight + 23 * 3600; now += 1) {
    // The start, 5:30, is a multiple of 120 s, so the first step creates a schedule before the
    // first `sync`.
    if (now % 120 === 0) schedule = createScheduleResponse('RCSS', now, false) as SchedulePayload;
    if (now % 10 === 0) sync(schedule, now);
    for (let frame = 0; frame < 10; frame += 1) update(now + frame / 10, []);
    for (const [key, aircraft] of parked) {
      const { object, model, flight, departurePlan, pushTravel = 0, groundPlan } = aircraft;
      // Standing aircraft are only tested for shifts. They still count as obstacles below, for
      // those that have begun to leave.
      if (!departurePlan && pushTravel === 0) {
        const place = `${object.position.x},${object.position.z}`;
        // At first sight the place is compared with itself, which gives no fault. Afterwards any
        // change of the coordinates counts.
        if ((places.get(aircraft) ?? place) !== place) faults.add(`${flight.code} shifts on its stand`);
        places.set(aircraft, place);
        continue;
      }
      left.add(key);
      if (groundPlan?.holding) reachedRunway.add(key);
      const footprint = aircraftFootprintOf(object, model);
      for (const other of parked.values()) {
        if (other !== aircraft && footprintsOverlap(footprint, aircraftFootprintOf(other.object, other.model))) {
          faults.add(`${flight.code} touches ${other.flight.code}`);
        }
      }
    }
  }
  expect([...faults]).toEqual([]);
  expect(left.size).toBeGreaterThan(30);
  // With 40 departed flights, for example, at least 33 must have been seen holding.
  expect(reachedRunway.size).toBeGreaterThan(0.8 * left.size);
});
