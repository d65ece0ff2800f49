import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { gunzipSync } from 'node:zlib';
import { type BufferGeometry, Group, type Mesh, type Object3D } from 'three';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { buildAircraftModel } from '../../app/src/aircraft/aircraft-model';
import { SERVICE_KINDS } from '../../app/src/ground/vehicles/kinds';
import { buildServiceTemplate } from '../../app/src/ground/vehicles/service-models';
import { installVehicleGeometry, registerBuiltInVehicles } from '../../app/src/runtime/packages/vehicle-assets';
import type { VehicleGeometryIndex } from '../../app/src/runtime/packages/vehicle-bundle';
import type { GeometryHolder } from '../../app/src/runtime/packages/vehicle-geometry';
import { BAGGAGE_TRAIN_BUNDLE, VEHICLE_BUNDLE } from '../../app/src/runtime/packages/vehicle-sets';
import type { AirportAppRuntime } from '../../app/src/runtime/runtime-object';
import { addParkedCars } from '../../app/src/scene/blocks/roads/parked-cars';
import { createCoachFleet } from '../../app/src/transit/buses/coach-fleet';
import { REPOSITORY } from '../lib/sources';
import { runSteps } from '../lib/steps';
import { vehiclesStep } from './vehicles-step';

// Types whose cockpit, engines or doors differ from those of the first type of their family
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

let buildFromPackage: Build;
beforeAll(async () => {
  await runSteps([vehiclesStep]);
  const index = JSON.parse(readPackaged('index.json').toString()) as VehicleGeometryIndex;
  installVehicleGeometry(index, new Uint8Array(readPackaged('geometry.bin')).buffer, index.engineRevision);
  registerBuiltInVehicles(VEHICLE_BUNDLE, BAGGAGE_TRAIN_BUNDLE);
  // Loads the builder again, because aircraft of one type share their geometries within a module.
  vi.resetModules();
  ({ buildAircraftModel: buildFromPackage } = await import('../../app/src/aircraft/aircraft-model'));
});
afterAll(() => {
  globalThis.airportAppRuntime = undefined;
  globalThis.airportVehicleGeometry = undefined;
  globalThis.airportVehicleAssetCapture = undefined;
});

const bufferOf = ({ geometry }: GeometryHolder) => (geometry.attributes['position']!.array as Float32Array).buffer;

type Build = typeof buildAircraftModel;

/** Builds an aircraft, and returns its parts whose geometry can come from the package. */
function buildParts(build: Build, designator: string, { native }: { native: boolean }) {
  globalThis.airportAppRuntime = { native } as AirportAppRuntime;
  let parts: readonly GeometryHolder[] = [];
  globalThis.airportVehicleAssetCapture = (_key, meshes) => {
    parts = meshes;
  };
  const { userData } = build(designator);
  return { parts, lowest: userData.supportPoints.reduce((low, y, i) => (i % 3 === 1 ? Math.min(low, y) : low), 0) };
}

test.each(DESIGNATORS)('a packaged %s looks the same as one that is built', (designator) => {
  const built = buildParts(buildAircraftModel, designator, { native: false });
  const packaged = buildParts(buildFromPackage, designator, { native: true });
  expect(packaged.parts.length > 0).toBe(designator !== 'B732');
  expect(packaged.parts).toHaveLength(built.parts.length);
  expect(packaged.lowest).toBeCloseTo(built.lowest, 3);
  for (const [i, { geometry }] of built.parts.entries()) {
    const part = packaged.parts[i]!;
    expect(bufferOf(part)).toBe(globalThis.airportVehicleGeometry!.blob);
    expect(maxDifference(part.geometry, geometry, 'position')).toBeLessThan(0.0001); // metres
    expect(maxDifference(part.geometry, geometry, 'normal')).toBeLessThan(0.0002);
    expect(hasSameTriangles(part.geometry, geometry)).toBe(true);
  }
});

/**
 * Whether both geometries have the same triangles. For so many numbers, a matcher of the test library would take
 * seconds.
 */
function hasSameTriangles(one: BufferGeometry, other: BufferGeometry): boolean {
  const [left, right] = [one, other].map(({ index }) => index?.array);
  if (!left || !right) return left === right;
  const isAlike = left.constructor === right.constructor && left.length === right.length;
  return isAlike && left.every((corner, i) => corner === right[i]);
}

function maxDifference(one: BufferGeometry, other: BufferGeometry, attribute: string): number {
  const [left, right] = [one, other].map(({ attributes }) => attributes[attribute]!.array as Float32Array);
  return left!.reduce((max, value, i) => Math.max(max, Math.abs(value - right![i]!)), 0);
}

test('parked cars use packaged geometries, except for the boxes that are shown at a distance', () => {
  globalThis.airportAppRuntime = { native: true } as AirportAppRuntime;
  const spots = Array.from({ length: 12 }, (_, x) => ({ x, z: 0, angle: 0 }));
  const cars = addParkedCars(new Group(), spots);
  // Not compared with a matcher, because a failure would print all 80 MB.
  const isStored = (part: Object3D) => bufferOf(part as Mesh) === globalThis.airportVehicleGeometry!.blob;
  expect(cars.children.filter((part) => !isStored(part)).map(({ name }) => name)).toEqual(['Parked cars far away']);
});

const GROUND_MODELS = [
  ...[...new Set(Object.values(SERVICE_KINDS).map(({ model }) => model))].map((name) => ({
    name,
    build: () => void buildServiceTemplate(name),
  })),
  { name: 'road coach', build: () => void createCoachFleet({ parent: new Group() }) },
];

test.each(GROUND_MODELS)('a packaged $name has the same shape as one that is built', ({ name, build }) => {
  const [built, packaged] = [false, true].map((native) => {
    globalThis.airportAppRuntime = { native } as AirportAppRuntime;
    let parts: readonly GeometryHolder[] = [];
    globalThis.airportVehicleAssetCapture = (_key, meshes) => {
      parts = meshes;
    };
    build();
    return parts;
  });
  expect(packaged.length > 0).toBe(name !== '登機梯');
  for (const [i, part] of packaged.entries()) {
    expect(bufferOf(part)).toBe(globalThis.airportVehicleGeometry!.blob);
    expect(maxDifference(part.geometry, built[i].geometry, 'position')).toBeLessThan(0.0001);
  }
});

test('the error names the model that a package lacks', () => {
  globalThis.airportAppRuntime = { native: true } as AirportAppRuntime;
  const { models } = globalThis.airportVehicleGeometry!.index;
  const stairs = models['ground:登機梯'];
  Reflect.deleteProperty(models, 'ground:登機梯');
  expect(() => buildServiceTemplate('登機梯')).toThrow('交通工具資源需要更新：ground:登機梯');
  Object.assign(models, { 'ground:登機梯': stairs });
});
