import type { SlicedBuild } from '../geometry/sliced-build';
import type { FarBuilding } from './far-buildings';

/** Buildings as the bytes of their JSON. As objects, a city's were a fifth of all that the browser visits to find garbage. */
export type PackedBuildings = readonly Uint8Array[];

const BUILDINGS_PER_STEP = 256;
const encoder = new TextEncoder();
const decoder = new TextDecoder();

export function packBuildings(buildings: readonly FarBuilding[]): PackedBuildings {
  const packed: Uint8Array[] = [];
  for (let at = 0; at < buildings.length; at += BUILDINGS_PER_STEP) {
    packed.push(encoder.encode(JSON.stringify(buildings.slice(at, at + BUILDINGS_PER_STEP))));
  }
  return packed;
}

export function* unpackInSlices(packed: PackedBuildings): SlicedBuild<FarBuilding[]> {
  const buildings: FarBuilding[] = [];
  for (const bytes of packed) {
    if (buildings.length > 0) yield;
    buildings.push(...(JSON.parse(decoder.decode(bytes)) as FarBuilding[]));
  }
  return buildings;
}
