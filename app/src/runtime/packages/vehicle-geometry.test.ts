import { BufferGeometry, Float32BufferAttribute, Group, Mesh } from 'three';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { AirportAppRuntime } from '../runtime-object';
import { packNumbers } from './packed-numbers';
import { installVehicleAssets, installVehicleGeometry, registerBundledVehicleGeometry } from './vehicle-assets';
import type { StoredView, VehicleGeometryIndex } from './vehicle-bundle';
import { useBundledGeometry } from './vehicle-geometry';

const OUTDATED = '交通工具資源版本不相容，請更新下載資料。';
const BROKEN = '交通工具幾何資料不完整。';

/** A bundle with one triangle for each mesh of the model "car:sedan". */
function createBundle({ meshes = 1, view = {} }: { meshes?: number; view?: Partial<StoredView> } = {}) {
  const blob = new Float32Array([0, 0, 0, 1, 0, 0, 0, 0, 5]).buffer;
  const position: StoredView = { type: 'Float32Array', offset: 0, length: 9, itemSize: 3, normalized: false, ...view };
  const index: VehicleGeometryIndex = {
    contract: 'airport-vehicles-v1',
    engineRevision: 'r1',
    binaryBytes: blob.byteLength,
    models: { 'car:sedan': Array(meshes).fill('triangle') },
    geometries: { triangle: { attributes: { position } } },
  };
  return { index, blob };
}

const createShape = (corners = 3): BufferGeometry =>
  new BufferGeometry().setAttribute('position', new Float32BufferAttribute(new Float32Array(corners * 3), 3));

beforeEach(() => {
  globalThis.airportAppRuntime = { native: true } as AirportAppRuntime;
});
afterEach(() => {
  globalThis.airportAppRuntime = undefined;
  globalThis.airportVehicleGeometry = undefined;
  globalThis.airportBundledVehicleGeometry = undefined;
  globalThis.airportAdditionalBundledVehicleGeometry = undefined;
  globalThis.airportVehicleAssetCapture = undefined;
});

test('replaces the geometries of meshes by stored ones, which share one buffer', () => {
  const { index, blob } = createBundle({ meshes: 2 });
  installVehicleGeometry(index, blob, 'r1');
  const own = createShape();
  const disposed = vi.fn();
  own.addEventListener('dispose', disposed);
  const lamp = new Mesh(createShape());
  lamp.userData['runtimeLighting'] = true;
  const brand = new Mesh(createShape());
  brand.name = 'brand';
  const [body, door] = [new Mesh(own), new Mesh(own)];
  const model = new Group().add(lamp, body, brand.add(new Mesh(createShape())), door);
  const ownLamp = lamp.geometry;

  expect(useBundledGeometry(model, 'car:sedan')).toBe(model);
  expect(body.geometry).toBe(door.geometry);
  expect((body.geometry.attributes['position']!.array as Float32Array).buffer).toBe(blob);
  expect([lamp.geometry === ownLamp, disposed.mock.calls.length]).toEqual([true, 1]);

  const worn = body.geometry;
  worn.addEventListener('dispose', disposed);
  useBundledGeometry(model, 'car:sedan'); // the geometries are already the stored ones
  expect([body.geometry === worn, disposed.mock.calls.length]).toEqual([true, 1]);

  const list = [createShape(), createShape()];
  useBundledGeometry(list, 'car:sedan');
  expect(list).toEqual([body.geometry, body.geometry]);
});

test('unpacks geometries without a loss, and only when a model uses them', () => {
  const corners = new Float32Array([0, -80.5, 1, 0.125, 75, -1, 0, 0, 5]);
  const order = new Uint16Array([0, 65535, 1]); // these differences overflow 16 bits
  const numbers = [
    packNumbers(corners, { width: 3, stepsPerUnit: 8192, itemSize: 3 }),
    packNumbers(order, { width: 2, stepsPerUnit: 1, itemSize: 1 }),
  ];
  const bytes = Uint8Array.from(numbers.flatMap((part) => [...part]));
  const { index } = createBundle({ view: { packed: { offset: 0, width: 3, stepsPerUnit: 8192 } } });
  index.geometries['triangle']!.index = {
    type: 'Uint16Array',
    offset: 36,
    length: 3,
    itemSize: 1,
    normalized: false,
    packed: { offset: 27, width: 2, stepsPerUnit: 1 },
  };
  const packed = { ...index, binaryBytes: 42, packedBytes: bytes.length };
  expect(() => installVehicleGeometry(packed, bytes.buffer.slice(1), 'r1')).toThrow(OUTDATED);
  installVehicleGeometry(packed, bytes.buffer, 'r1');
  const { blob } = globalThis.airportVehicleGeometry!;
  expect(new Uint8Array(blob).every((byte) => byte === 0)).toBe(true);

  const [worn] = useBundledGeometry([createShape()], 'car:sedan');
  expect(worn!.attributes['position']!.array).toEqual(corners);
  expect(worn!.index!.array).toEqual(order);
  expect((worn!.attributes['position']!.array as Float32Array).buffer).toBe(blob);
});

test.each([
  ['one mesh too many', 'car:sedan', 2, undefined, '交通工具資源需要更新：car:sedan'],
  ['a model that is not stored', 'car:van', 1, undefined, '交通工具資源需要更新：car:van'],
  ['another number of vertices', 'car:sedan', 1, createShape(4), '交通工具外型不相容：car:sedan'],
])('rejects a model without changing it: %s', (_name, key, count, shape, message) => {
  const { index, blob } = createBundle();
  installVehicleGeometry(index, blob, 'r1');
  const list = Array.from({ length: count }, () => shape ?? createShape());
  const before = [...list];
  expect(() => useBundledGeometry(list, key)).toThrow(message);
  expect(list.every((geometry, i) => geometry === before[i])).toBe(true);
});

test('keeps the geometries in a plain browser, and passes them to the capture function', () => {
  globalThis.airportAppRuntime = undefined;
  const capture = vi.fn();
  globalThis.airportVehicleAssetCapture = capture;
  const shape = createShape();
  expect(useBundledGeometry([shape], 'car:sedan')).toEqual([shape]);
  expect(capture.mock.calls[0]).toMatchObject(['car:sedan', [{ geometry: shape }]]);
});

test.each([
  ['another revision', { engineRevision: 'r2' }, {}, OUTDATED],
  ['one byte short', { binaryBytes: 37 }, {}, OUTDATED],
  ['no models', { models: undefined }, {}, '交通工具資源格式不正確。'],
  ['no position', { geometries: { a: { attributes: {} } } }, {}, '交通工具缺少外型資料。'],
  ['an unaligned offset', {}, { offset: 2, length: 3 }, BROKEN],
  ['numbers beyond the end', {}, { length: 10 }, BROKEN],
  ['an unknown type', {}, { type: 'constructor' }, BROKEN],
  ['five numbers per vertex', {}, { itemSize: 5 }, BROKEN],
])('rejects the whole bundle: %s', (_name, change, view, message) => {
  const { index, blob } = createBundle({ view: view as Partial<StoredView> });
  expect(() => installVehicleGeometry({ ...index, ...change }, blob, 'r1')).toThrow(message);
  expect(globalThis.airportVehicleGeometry).toBeUndefined();
});

test("prefers a model's own bundle to the app's common one, and that to the package", () => {
  const wear = () => {
    const list = [createShape()];
    useBundledGeometry(list, 'car:sedan');
    return (list[0]!.attributes['position']!.array as Float32Array).buffer;
  };
  const [fromPackage, carried, single] = [createBundle(), createBundle(), createBundle()];
  installVehicleGeometry(fromPackage.index, fromPackage.blob, 'r1');
  expect(wear()).toBe(fromPackage.blob);
  registerBundledVehicleGeometry(carried.index, carried.blob);
  expect(wear()).toBe(carried.blob);
  registerBundledVehicleGeometry(single.index, single.blob, { additional: true });
  expect(wear()).toBe(single.blob);
});

const config = { vehicleAssets: { packageVersion: 'v1', engineRevision: 'r1', bytes: 36 } } as never;
const RESOURCES = { '/assets/vehicles/index': 'index.json', '/assets/vehicles/geometry': 'geometry.bin' };

function install({ resources = RESOURCES as Record<string, string>, version = 'v1', status = 200 } = {}) {
  const { index, blob } = createBundle();
  const fetcher = vi.fn(async (address: string) =>
    address.endsWith('json') ? Response.json(index, { status }) : new Response(blob, { status }),
  );
  const maps = {
    vehicleAssets: async () => ({ compatible: true, packageVersion: version, resources }),
    resourceUrl: async ({ airport, path }: { airport: string; path: string }) => ({
      uri: `file:///${airport}/${path}`,
    }),
  };
  return { fetcher, done: installVehicleAssets(maps, config, fetcher as never) };
}

test("loads the package with two requests, and does not take the tug from the app's bundle", async () => {
  const { fetcher, done } = install();
  await done;
  expect(fetcher).toHaveBeenCalledTimes(2);
  expect(globalThis.airportVehicleGeometry?.index.models).toHaveProperty('car:sedan');
  expect(Object.keys(globalThis.airportBundledVehicleGeometry!.index.models)).not.toContain('ground:牽引車');
  expect(Object.keys(globalThis.airportAdditionalBundledVehicleGeometry!)).toEqual(['ground:行李拖車']);
});

test.each([
  [{ version: 'v0' }, '交通工具資源尚未下載完成，請返回下載。'],
  [{ resources: {} }, '交通工具資源缺少檔案，請重新下載。'],
  [{ status: 404 }, '無法讀取交通工具資源。'],
])('rejects with an instruction for the user if the package cannot be read: %j', async (fault, message) => {
  await expect(install(fault).done).rejects.toThrow(message);
});
