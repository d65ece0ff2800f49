import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { gunzipSync } from 'node:zlib';
import { type BufferGeometry, Group, type Mesh } from 'three';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { buildAircraftModel } from '../../app/src/aircraft/aircraft-model';
import { addParkedCars } from '../../app/src/airports/taoyuan/parked-cars';
import type { AirportAppRuntime } from '../../app/src/runtime/runtime-object';
import { installVehicleGeometry } from '../../app/src/runtime/vehicle-assets';
import type { VehicleGeometryIndex } from '../../app/src/runtime/vehicle-bundle';
import type { GeometryHolder } from '../../app/src/runtime/vehicle-geometry';
import { REPOSITORY } from '../lib/sources';
import { runSteps } from '../lib/steps';
import { vehiclesStep } from './vehicles-step';

// Types whose cockpit, engines or doors differ from those of their family's first member
const DESIGNATORS = [
  'A20N',
  'A21N',
  'A319',
  'A321',
  'A332',
  'A339',
  'A35K',
  'A388',
  'AT76',
  'B732',
  'B738',
  'B739',
  'B744',
  'B748',
  'B752',
  'B763',
  'B77W',
  'B772',
  'B78X',
  'B789',
  'E190',
  'E195',
  'GL7T',
  'C30J',
  'DHC6',
  'A306',
  'A343',
  'A346',
  'XYZ',
];

const readPackaged = (name: string) =>
  gunzipSync(readFileSync(join(REPOSITORY, 'build/packages/VEHICLES', `${name}.gz`)));

beforeAll(async () => {
  await runSteps([vehiclesStep]);
  const index = JSON.parse(readPackaged('index.json').toString()) as VehicleGeometryIndex;
  installVehicleGeometry(index, new Uint8Array(readPackaged('geometry.bin')).buffer, index.engineRevision);
  globalThis.airportAppRuntime = { native: true } as AirportAppRuntime;
}, 120_000);
afterAll(() => {
  globalThis.airportAppRuntime = undefined;
  globalThis.airportVehicleGeometry = undefined;
  globalThis.airportVehicleAssetCapture = undefined;
});

const bufferOf = ({ geometry }: GeometryHolder) => (geometry.attributes['position']!.array as Float32Array).buffer;

test.each(DESIGNATORS)('an %s looks the same in the shapes that are stored for its family', (designator) => {
  let parts: readonly GeometryHolder[] = [];
  let built: BufferGeometry[] = [];
  globalThis.airportVehicleAssetCapture = (_key, meshes) => {
    parts = meshes;
    built = meshes.map(({ geometry }) => geometry);
  };
  buildAircraftModel(designator);
  expect(parts.length > 0).toBe(designator !== 'B732');
  for (const [i, part] of parts.entries()) {
    expect(bufferOf(part)).toBe(globalThis.airportVehicleGeometry!.blob);
    expect(farthest(part.geometry, built[i]!, 'position')).toBeLessThan(0.0001); // metres
    expect(farthest(part.geometry, built[i]!, 'normal')).toBeLessThan(0.0002);
    expect(part.geometry.index?.array).toEqual(built[i]!.index?.array);
  }
});

function farthest(one: BufferGeometry, other: BufferGeometry, attribute: string): number {
  const [left, right] = [one, other].map(({ attributes }) => attributes[attribute]!.array as Float32Array);
  return left!.reduce((most, value, i) => Math.max(most, Math.abs(value - right![i]!)), 0);
}

test('parked cars wear stored shapes', () => {
  const spots = Array.from({ length: 12 }, (_, x) => ({ x, z: 0, angle: 0 }));
  const cars = addParkedCars(new Group(), spots);
  for (const part of cars.children) expect(bufferOf(part as Mesh)).toBe(globalThis.airportVehicleGeometry!.blob);
});
