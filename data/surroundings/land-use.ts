import Flatbush from 'flatbush';
import type { AirportCode } from '../../app/src/core/capabilities';
import { boundsOf, type PlanPoint, type Polyline, pointInPolygonSet, signedArea } from '../../app/src/core/plan';
import { readNearLand } from '../lib/airport-map';
import type { CityLand } from '../lib/city-map';
import { ringsOf } from '../lib/packing';

/** An area with one use. `rings` are its outline and its holes. */
export type LandPatch = { use: string; detail: string; rings: readonly Polyline[]; area: number };

export function readLand(icao: AirportCode): LandPatch[] {
  return readNearLand(icao).map(toLandPatch);
}

export function toLandPatch(land: CityLand): LandPatch {
  return { use: land.use, detail: land.detail ?? '', rings: ringsOf(land), area: Math.abs(signedArea(land.points)) };
}

/** Returns a function for the land use at a point. Where areas overlap, the smallest one wins. */
export function createLandUseLookup(patches: readonly LandPatch[]): (point: PlanPoint) => string {
  const index = indexRings(patches.map(({ rings }) => rings[0]));
  return (point) => {
    let found: LandPatch | undefined;
    for (const candidate of index.search(point[0], point[1], point[0], point[1])) {
      const patch = patches[candidate];
      if ((found && found.area <= patch.area) || !pointInPolygonSet([patch.rings], ...point)) continue;
      found = patch;
    }
    return found?.use ?? '';
  };
}

/** Builds a spatial index of rings or lines by their bounding boxes. */
export function indexRings(rings: readonly Polyline[]): Flatbush {
  const index = new Flatbush(Math.max(rings.length, 1));
  for (const ring of rings) {
    const box = boundsOf(ring);
    index.add(box[0], box[2], box[1], box[3]);
  }
  if (!rings.length) index.add(Infinity, Infinity, Infinity, Infinity);
  index.finish();
  return index;
}
