// @vitest-environment happy-dom
import { Group, Object3D, PerspectiveCamera } from 'three';
import { expect, test } from 'vitest';
import type { AirportSceneData } from '../../scene/contracts/scene-data';
import type { ServicedAircraft } from '../services/serviced-aircraft';
import { createTestAircraft } from '../taoyuan-apron.node';
import { createApronShuttles } from './apron-shuttles';

const NOON = Date.parse('2026-03-20T12:00:00+08:00') / 1000;
const lounge = { kind: 'gate', boarding_type: 'bus', ref: 'C5R', center: [0, 0] };

test.each([
  ['in half an hour', 1800, 70, true],
  ['in more than half an hour', 1801, 70, false],
  ['in two minutes', 120, 70, false],
  ['at an unknown time', undefined, 70, false],
  ['from a stand beside the lounge', 1800, 69, false],
])('whether a bus serves a departure %s', (_, seconds, metresFromLounge, isServed) => {
  const shuttles = createApronShuttles({
    group: new Group(),
    nightLights: new Group(),
    camera: new PerspectiveCamera(),
    data: { features: [lounge], aprons: [] } as unknown as AirportSceneData,
    standLayout: { clear: () => true },
    createModel: () => new Object3D(),
    canPlace: () => true,
    retirement: {} as never,
    aircraftPaths: { isInPath: () => false } as never,
    selectEntity() {},
    moveCamera() {},
    onGate() {},
  });
  const flight = { code: 'BR12', date: '2026-03-20', kind: 'departure', gate: 'C5R', seconds } as const;
  const aircraft: ServicedAircraft = { object: createTestAircraft('A321', [metresFromLounge, 0]), flight };
  shuttles.update([aircraft], NOON);
  expect(shuttles.entries.has('lounge:C5R')).toBe(isServed);
});
