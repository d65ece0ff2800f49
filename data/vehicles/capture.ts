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

const CARS = 12; // number of parked cars, enough to include both sedans and SUVs
const ALIGNMENT = 4; // size in bytes of the widest numbers
// Precision of each attribute, far finer than anything visible.
const FLOAT_PACKING: Record<string, Omit<Packing, 'itemSize'>> = {
  position: { stepsPerUnit: 8192, width: 3 },
  normal: { stepsPerUnit: 4096, width: 2 },
  uv: { stepsPerUnit: 65536, width: 3 },
  color: { stepsPerUnit: 65536, width: 3 },
};

/** Builds every vehicle of the app and packs the geometries of its meshes. */
export function captureVehicles(): { index: VehicleGeometryIndex; packed: Buffer } {
  const writer = createGeometryWriter();
  const models: Record<string, string[]> = {};
  const surfaces: Record<string, Record<string, number>> = {};
  globalThis.airportVehicleAssetCapture = (key, meshes) => {
    if (models[key]) return;
    models[key] = meshes.map(({ geometry }) => writer.addGeometry(geometry));
    const surfaceNames = meshes.map((mesh) => (mesh as Partial<Mesh>).userData?.['surface'] as string | undefined);
    const namedSurfaces = surfaceNames.flatMap((name, meshIndex) => (name ? [[name, meshIndex] as const] : []));
    if (namedSurfaces.length) surfaces[key] = Object.fromEntries(namedSurfaces);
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
  const { geometries, binaryBytes, packed } = writer.finish();
  const sizes = { binaryBytes, packedBytes: packed.length };
  const content = { contract: VEHICLE_CONTRACT, ...sizes, models, geometries, surfaces } as const;
  const engineRevision = digest(Buffer.from(JSON.stringify(content) + digest(packed)));
  return { index: { ...content, engineRevision }, packed };
}

const digest = (bytes: Uint8Array): string => createHash('sha256').update(bytes).digest('hex');

/** Collects geometries. Equal arrays and equal geometries are stored only once. */
function createGeometryWriter() {
  const geometries: Record<string, StoredGeometry> = {};
  const knownLocations = new Map<string, Pick<StoredView, 'offset' | 'packed'>>();
  const chunks: Uint8Array[] = [];
  let unpackedLength = 0;
  let packedLength = 0;

  /** Stores an array, unless an equal one is stored already. Returns its positions in the unpacked and packed data. */
  function storeArray(array: ViewArray, packing: Packing) {
    const packedBytes = packNumbers(array, packing);
    const id = digest(packedBytes) + Object.values(packing);
    const knownLocation = knownLocations.get(id);
    if (knownLocation) return knownLocation;
    const { itemSize: _, ...packedFormat } = packing;
    const newLocation = { offset: unpackedLength, packed: { offset: packedLength, ...packedFormat } };
    knownLocations.set(id, newLocation);
    chunks.push(packedBytes);
    packedLength += packedBytes.length;
    unpackedLength += Math.ceil(array.byteLength / ALIGNMENT) * ALIGNMENT;
    return newLocation;
  }

  function storeAttribute({ array, itemSize, normalized }: BufferAttribute, name: string): StoredView {
    const packedBytes = array.BYTES_PER_ELEMENT > 2 ? 3 : 2; // all our integers fit into three bytes
    const integerPacking = { stepsPerUnit: 1, width: packedBytes } as const;
    const packing = array instanceof Float32Array ? FLOAT_PACKING[name] : integerPacking;
    if (!packing) throw new Error(`No packing is defined for the vertex attribute "${name}"`);
    return {
      type: array.constructor.name as ViewType,
      length: array.length,
      itemSize,
      normalized,
      ...storeArray(array as ViewArray, { ...packing, itemSize }),
    };
  }

  function addGeometry({ attributes, index, groups, drawRange }: BufferGeometry): string {
    const { start, count } = drawRange;
    const geometry: StoredGeometry = {
      attributes: Object.fromEntries(
        Object.entries(attributes).map(([name, attribute]) => [
          name,
          storeAttribute(attribute as BufferAttribute, name),
        ]),
      ),
      index: index && storeAttribute(index, 'index'),
      groups: groups.map((group) => ({ ...group, materialIndex: group.materialIndex ?? 0 })),
      drawRange: start === 0 && count === Infinity ? null : { start, count: count === Infinity ? null : count },
    };
    // Shortened, because the index lists thousands of ids.
    const id = digest(Buffer.from(JSON.stringify(geometry))).slice(0, 16);
    geometries[id] = geometry;
    return id;
  }

  return { addGeometry, finish: () => ({ geometries, binaryBytes: unpackedLength, packed: Buffer.concat(chunks) }) };
}
