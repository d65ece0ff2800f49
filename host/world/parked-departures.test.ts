import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { Window } from 'happy-dom';
import { Group, PerspectiveCamera } from 'three';
import { expect, test, vi } from 'vitest';
import type { AircraftModel } from '../../app/src/aircraft/aircraft-model';
import { createStandPlacer } from '../../app/src/aircraft/placement/stand-placement';
import { aircraftProfileFor } from '../../app/src/aircraft/types/profiles';
import type { SchedulePayload } from '../../app/src/flights/schedule-payload';
import type { AirportSceneData } from '../../app/src/scene/contracts/scene-data';
import { createOccupancyFor } from '../../app/src/traffic/fleet/ground-traffic';
import { createBoardingStands } from '../../app/src/traffic/stands/boarding-stands';
import { REPOSITORY } from '../../data/lib/sources';
import { scheduleAnswer } from './answers/schedules';
import { midnightOf } from './taipei';

const REASONS = ['暫無相容機位', '機位已占用或預約', '機型資料不一致'];

test.each(['RCSS', 'RCKH'] as const)(
  'each departure of %s stands where its type and route belong, or there is a reason why not',
  (icao) => {
    const window = new Window({ width: 1200, height: 800 });
    const page = { window, document: window.document, innerWidth: 1200, innerHeight: 800 };
    for (const [name, value] of Object.entries(page)) vi.stubGlobal(name, value);
    document.body.innerHTML = '<div id="labels"></div>';
    const file = join(REPOSITORY, 'build/packages', icao, 'airport.json');
    const data: AirportSceneData = JSON.parse(readFileSync(file, 'utf8'));
    const standLayout = createStandPlacer(data);
    let now = midnightOf('2026-03-20') + 9 * 3600;
    const stands = createBoardingStands({
      data,
      group: new Group(),
      camera: new PerspectiveCamera(),
      standLayout,
      occupancy: createOccupancyFor(icao, standLayout, () => now),
      buildModel: () => new Group() as AircraftModel,
      onSelect() {},
      onClose() {},
      onGate() {},
      moveCamera() {},
    });

    const placed = new Set<string>();
    for (const end = now + 1200; now < end; now += 1) {
      stands.sync(scheduleAnswer(icao, now, false) as SchedulePayload, [], now);
      for (let frame = 0; frame < 20; frame += 1) stands.update(now + frame / 20, []);
      const everyone = [...stands.parked.values()];
      for (const [key, { short, gate: place }] of stands.states) {
        const parked = stands.parked.get(key) ?? everyone.find(({ gate }) => gate.id === place);
        if (!parked) {
          expect(REASONS).toContain(short);
          continue;
        }
        if (placed.has(key)) continue;
        placed.add(key);
        const { gate, flight, model } = parked;
        const { span, length } = aircraftProfileFor(model);
        if (icao === 'RCSS') expect(gate.route_types).toContain(flight.route_type); // Kaohsiung only prefers them
        expect([span <= gate.max_span!, length <= gate.max_length!]).toEqual([true, true]);
      }
    }
    expect(placed.size).toBeGreaterThan(0);
  },
  60_000,
);
