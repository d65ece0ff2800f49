import { createHash } from 'node:crypto';
import { type BufferAttribute, type BufferGeometry, Group, type Mesh } from 'three';
import { buildAircraftModel } from '../../app/src/aircraft/aircraft-model';
import { aircraftProfiles } from '../../app/src/aircraft/types/profiles';
import { SERVICE_KINDS } from '../../app/src/ground/vehicles/kinds';
import { buildServiceTemplate } from '../../app/src/ground/vehicles/service-models';
import { type Packing, packNumbers } from '../../app/src/runtime/packages/packed-numbers';
import {
  type StoredGeometry,
  type StoredView,
  VEHICLE_CONTRACT,
  type VehicleGeometryIndex,
  type ViewArray,
  type ViewType,
} from '../../app/src/runtime/packages/vehicle-bundle';
import { addParkedCars } from '../../app/src/scene/blocks/roads/parked-cars';
import { createCoachFleet } from '../../app/src/transit/buses/coach-fleet';
import { buildKaohsiungLightRailModel } from '../../app/src/transit/kaohsiung-metro/light-rail-model';
import { buildKaohsiungMetroTrainModel } from '../../app/src/transit/kaohsiung-metro/metro-train-model';
import { createAirportMrtTrain } from '../../app/src/transit/kit/airport-line/train-models';
import { buildApmTrain } from '../../app/src/transit/people-mover/train';
import { buildHighCapacityTrain } from '../../app/src/transit/taipei-metro/high-capacity-model';
import { buildWenhuTrain } from '../../app/src/transit/taipei-metro/wenhu-model';

const CARS = 12; // enough for both types
const ALIGNMENT = 4; // bytes: the widest numbers
// Steps far below what a picture shows
const FRACTIONS: Record<string, Omit<Packing, 'itemSize'>> = {
  position: { stepsPerUnit: 8192, width: 3 },
  normal: { stepsPerUnit: 4096, width: 2 },
  uv: { stepsPerUnit: 65536, width: 3 },
  color: { stepsPerUnit: 65536, width: 3 },
};

/** Builds every vehicle that the app builds, and writes down the shapes of its meshes in packed numbers. */
export function captureVehicles(): { index: VehicleGeometryIndex; packed: Buffer } {
  const bundle = createWriter();
  const models: Record<string, string[]> = {};
  const surfaces: Record<string, Record<string, number>> = {};
  globalThis.airportVehicleAssetCapture = (key, meshes) => {
    if (models[key]) return;
    models[key] = meshes.map(({ geometry }) => bundle.add(geometry));
    const names = meshes.map((mesh) => (mesh as Partial<Mesh>).userData?.['surface'] as string | undefined);
    const named = names.flatMap((name, place) => (name ? [[name, place] as const] : []));
    if (named.length) surfaces[key] = Object.fromEntries(named);
  };
  try {
    for (const family of Object.keys(aircraftProfiles)) buildAircraftModel(family);
    addParkedCars(
      new Group(),
      Array.from({ length: CARS }, (_, x) => ({ x, z: 0, angle: 0 })),
    );
    createCoachFleet({ parent: new Group() });
    for (const type of ['commuter', 'express'] as const) createAirportMrtTrain(type);
    buildKaohsiungMetroTrainModel();
    buildKaohsiungLightRailModel();
    buildWenhuTrain();
    buildHighCapacityTrain();
    buildApmTrain();
    for (const { model } of Object.values(SERVICE_KINDS)) buildServiceTemplate(model);
  } finally {
    globalThis.airportVehicleAssetCapture = undefined;
  }
  const { geometries, binaryBytes, packed } = bundle.finish();
  const sizes = { binaryBytes, packedBytes: packed.length };
  const content = { contract: VEHICLE_CONTRACT, ...sizes, models, geometries, surfaces } as const;
  const engineRevision = digest(Buffer.from(JSON.stringify(content) + digest(packed)));
  return { index: { ...content, engineRevision }, packed };
}

const digest = (bytes: Uint8Array): string => createHash('sha256').update(bytes).digest('hex');

/** Equal numbers and equal shapes are stored once. */
function createWriter() {
  const geometries: Record<string, StoredGeometry> = {};
  const places = new Map<string, Pick<StoredView, 'offset' | 'packed'>>();
  const chunks: Uint8Array[] = [];
  let end = 0;
  let packedEnd = 0;

  function place(array: ViewArray, packing: Packing) {
    const numbers = packNumbers(array, packing);
    const id = digest(numbers) + Object.values(packing);
    const known = places.get(id);
    if (known) return known;
    const { itemSize: _, ...packed } = packing;
    const added = { offset: end, packed: { offset: packedEnd, ...packed } };
    places.set(id, added);
    chunks.push(numbers);
    packedEnd += numbers.length;
    end += Math.ceil(array.byteLength / ALIGNMENT) * ALIGNMENT;
    return added;
  }

  function viewOf({ array, itemSize, normalized }: BufferAttribute, name: string): StoredView {
    const whole = { stepsPerUnit: 1, width: array.BYTES_PER_ELEMENT > 2 ? 3 : 2 } as const;
    const packing = array instanceof Float32Array ? FRACTIONS[name] : whole;
    if (!packing) throw new Error(`how fine are the steps of "${name}"?`);
    return {
      type: array.constructor.name as ViewType,
      length: array.length,
      itemSize,
      normalized,
      ...place(array as ViewArray, { ...packing, itemSize }),
    };
  }

  function add({ attributes, index, groups, drawRange }: BufferGeometry): string {
    const { start, count } = drawRange;
    const geometry: StoredGeometry = {
      attributes: Object.fromEntries(
        Object.entries(attributes).map(([name, attribute]) => [name, viewOf(attribute as BufferAttribute, name)]),
      ),
      index: index && viewOf(index, 'index'),
      groups: groups.map((group) => ({ ...group, materialIndex: group.materialIndex ?? 0 })),
      drawRange: start === 0 && count === Infinity ? null : { start, count: count === Infinity ? null : count },
    };
    const id = digest(Buffer.from(JSON.stringify(geometry))).slice(0, 16); // the index lists them by the thousand
    geometries[id] = geometry;
    return id;
  }

  return { add, finish: () => ({ geometries, binaryBytes: end, packed: Buffer.concat(chunks) }) };
}
