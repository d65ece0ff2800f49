import { createHash } from 'node:crypto';
import { type BufferAttribute, type BufferGeometry, Group, type Mesh } from 'three';
import { buildAircraftModel } from '../../app/src/aircraft/aircraft-model';
import { aircraftProfiles } from '../../app/src/aircraft/types/profiles';
import { SERVICE_KINDS } from '../../app/src/ground/vehicles/kinds';
import { buildServiceTemplate } from '../../app/src/ground/vehicles/service-models';
import {
  type StoredGeometry,
  type StoredView,
  VEHICLE_CONTRACT,
  type VehicleGeometryIndex,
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
// Far below what a picture shows. Numbers with short fractions halve what a phone downloads.
const STEPS_PER_UNIT: Record<string, number> = { position: 8192, normal: 4096 };

/** Builds every vehicle that the app builds, and writes down the shapes of its meshes. */
export function captureVehicles(): { index: VehicleGeometryIndex; blob: Buffer } {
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
  const { geometries, blob } = bundle.finish();
  const content = { contract: VEHICLE_CONTRACT, binaryBytes: blob.length, models, geometries, surfaces } as const;
  const engineRevision = digest(Buffer.from(JSON.stringify(content) + digest(blob)));
  return { index: { ...content, engineRevision }, blob };
}

const digest = (bytes: Uint8Array): string => createHash('sha256').update(bytes).digest('hex');

/** Equal numbers and equal shapes are stored once. */
function createWriter() {
  const geometries: Record<string, StoredGeometry> = {};
  const places = new Map<string, number>();
  const chunks: Buffer[] = [];
  let end = 0;

  function place(bytes: Buffer): number {
    const id = digest(bytes);
    const known = places.get(id);
    if (known !== undefined) return known;
    const offset = end;
    places.set(id, offset);
    const padding = (ALIGNMENT - (bytes.length % ALIGNMENT)) % ALIGNMENT;
    chunks.push(Buffer.from(bytes), Buffer.alloc(padding)); // a copy: the builders may reuse their arrays
    end += bytes.length + padding;
    return offset;
  }

  function viewOf({ array: built, itemSize, normalized }: BufferAttribute, steps?: number): StoredView {
    const array =
      steps && built instanceof Float32Array ? built.map((value) => Math.round(value * steps) / steps) : built;
    const bytes = Buffer.from(array.buffer, array.byteOffset, array.byteLength);
    return {
      type: array.constructor.name as ViewType,
      offset: place(bytes),
      length: array.length,
      itemSize,
      normalized,
    };
  }

  function add({ attributes, index, groups, drawRange }: BufferGeometry): string {
    const { start, count } = drawRange;
    const geometry: StoredGeometry = {
      attributes: Object.fromEntries(
        Object.entries(attributes).map(([name, attribute]) => [
          name,
          viewOf(attribute as BufferAttribute, STEPS_PER_UNIT[name]),
        ]),
      ),
      index: index && viewOf(index),
      groups: groups.map((group) => ({ ...group, materialIndex: group.materialIndex ?? 0 })),
      drawRange: start === 0 && count === Infinity ? null : { start, count: count === Infinity ? null : count },
    };
    const id = digest(Buffer.from(JSON.stringify(geometry)));
    geometries[id] = geometry;
    return id;
  }

  return { add, finish: () => ({ geometries, blob: Buffer.concat(chunks) }) };
}
