import { type PlanPoint, withoutClosingPoint } from '../../app/src/core/plan';
import type { Projector } from '../frames';
import type { CityRoad, Level } from '../lib/city-map';
import { packShapes, type Shape } from '../lib/packing';
import type { RecordHead } from '../lib/records';
import type { RecordWriter } from './importer';
import { type MapFeature, polygonsOf, polylinesOf } from './source-folder';

/** For each precision of stored coordinates, the number of steps per metre, or per degree for `microdegree`. */
export const STEPS_FOR_PRECISION = { millimetre: 1000, centimetre: 100, decimetre: 10, halfMetre: 2, microdegree: 1e6 };

export const UNPROJECTED: Projector = ([longitude, latitude]) => [longitude, latitude];

/**
 * Converts the tags of a map feature to the fields of a shape. Returns null for shapes that are not needed. `positions`
 * are the longitudes and latitudes of the feature's line or outline.
 */
type ToFields<Tags, Fields> = (tags: Tags, positions: number[][]) => Fields | null;

export function importAreas<Tags, Fields extends object>(
  features: readonly MapFeature<Tags>[],
  project: Projector,
  describe: ToFields<Tags, Fields>,
): (Fields & Shape)[] {
  return features.flatMap(({ properties, geometry }) =>
    polygonsOf(geometry).flatMap((rings) => {
      const fields = describe(properties, rings[0]);
      const [points, ...holes] = rings.map((ring) => withoutClosingPoint(ring.map(project)));
      return fields ? [{ ...fields, points, ...(holes.length > 0 && { holes }) }] : [];
    }),
  );
}

export function importLines<Tags, Fields extends object>(
  features: readonly MapFeature<Tags>[],
  project: Projector,
  describe: ToFields<Tags, Fields>,
): (Fields & Shape)[] {
  return features.flatMap(({ properties, geometry }) =>
    polylinesOf(geometry).flatMap((line) => {
      const fields = describe(properties, line);
      const points: PlanPoint[] = line.map(project);
      if (Number((properties as RoadTags).oneway) === -1) points.reverse();
      return fields ? [{ ...fields, points }] : [];
    }),
  );
}

export function writeShapes(
  write: RecordWriter,
  name: string,
  head: RecordHead,
  shapes: readonly Shape[],
  stepsPerUnit: number,
): void {
  write.packed(name, head, ...packShapes(shapes, stepsPerUnit));
}

export type RoadTags = {
  id?: string;
  class: string;
  subclass?: string;
  name?: string;
  ref?: string;
  oneway?: number | string;
  ramp?: number | string;
  service?: string;
  access?: string;
  brunnel?: string;
};

const SMALL_STREETS = new Set(['residential', 'living_street']);
const OPEN_ACCESS = new Set([undefined, 'yes', 'permissive', 'designated', 'destination', 'customers', 'official']);

export function toRoadFields(tags: RoadTags): Omit<CityRoad, keyof Shape> {
  return {
    id: tags.id,
    kind: roadKindOf(tags),
    name: tags.name,
    ref: tags.ref,
    oneway: trueOrUndefined(Number(tags.oneway)),
    ramp: trueOrUndefined(Number(tags.ramp) || tags.subclass?.endsWith('_link')),
    service: tags.service,
    restricted: trueOrUndefined(!OPEN_ACCESS.has(tags.access)),
    level: levelOf(tags),
  };
}

function roadKindOf({ class: kind, subclass = '' }: RoadTags): string {
  // "minor" is the extract's class for small streets. Without a more precise subclass, they are unclassified roads.
  if (kind === 'minor') return SMALL_STREETS.has(subclass) ? subclass : 'unclassified';
  return (kind === 'path' && subclass) || kind;
}

export function levelOf({ brunnel }: { brunnel?: string }): Level | undefined {
  return brunnel === 'bridge' || brunnel === 'tunnel' ? brunnel : undefined;
}

/** Returns undefined instead of false, so that the record omits the field. */
export function trueOrUndefined(value: unknown): true | undefined {
  return value ? true : undefined;
}
