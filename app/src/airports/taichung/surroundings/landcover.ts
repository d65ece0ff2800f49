import { boundsOf, type PlanBounds, type PolygonSet, pointInPolygonSet } from '../../../core/plan';
import type { LandcoverArea } from './data';

type Patch = { kind: string; polygon: PolygonSet; box: PlanBounds };

const BUCKET_M = 1000;
const MAX_BUCKET_ROWS = 2 ** 12; // the key of a bucket is column * MAX_BUCKET_ROWS + row

/** Returns a function that finds the land cover at a point: the kind of the first area that contains it, or "grass". */
export function createLandcoverLookup(areas: readonly LandcoverArea[]): (x: number, z: number) => string {
  const buckets = new Map<number, Patch[]>();
  for (const { kind, polygons } of areas) {
    for (const rings of polygons) {
      const box = boundsOf(rings[0]);
      const patch = { kind, polygon: [rings], box };
      for (let column = bucketOf(box[0]); column <= bucketOf(box[1]); column++) {
        for (let row = bucketOf(box[2]); row <= bucketOf(box[3]); row++) {
          const key = column * MAX_BUCKET_ROWS + row;
          const bucket = buckets.get(key);
          if (bucket) bucket.push(patch);
          else buckets.set(key, [patch]);
        }
      }
    }
  }
  return (x, z) => {
    for (const { kind, polygon, box } of buckets.get(bucketOf(x) * MAX_BUCKET_ROWS + bucketOf(z)) ?? []) {
      if (x >= box[0] && x <= box[1] && z >= box[2] && z <= box[3] && pointInPolygonSet(polygon, x, z)) return kind;
    }
    return 'grass';
  };
}

const bucketOf = (metres: number) => Math.floor(metres / BUCKET_M);
