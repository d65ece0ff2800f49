import { type PlanPoint, withoutClosingPoint } from '../../app/src/core/plan';
import type { Projector } from '../frames';
import type { CityRoad, Level } from '../lib/city-map';
import { packShapes, type Shape } from '../lib/packing';
import type { RecordHead } from '../lib/records';
import type { RecordWriter } from './importer';
import { linesOf, type MapFeature, polygonsOf } from './source-folder';

// What the subjects that read map extracts have in common.

/** Steps to a metre, or to a degree. */
export const EXACT = { millimetre: 1000, centimetre: 100, decimetre: 10, halfMetre: 2, microdegree: 1e6 };

export const UNPROJECTED: Projector = ([longitude, latitude]) => [longitude, latitude];

/** Gives a shape its fields, or leaves it out with null. `positions`: its line or outline as the source has it. */
type Describe<Tags, Fields> = (tags: Tags, positions: number[][]) => Fields | null;

export function areasOf<Tags, Fields extends object>(
  features: readonly MapFeature<Tags>[],
  project: Projector,
  describe: Describe<Tags, Fields>,
): (Fields & Shape)[] {
  return features.flatMap(({ properties, geometry }) =>
    polygonsOf(geometry).flatMap((rings) => {
      const fields = describe(properties, rings[0]);
      const [points, ...holes] = rings.map((ring) => withoutClosingPoint(ring.map(project)));
      return fields ? [{ ...fields, points, ...(holes.length > 0 && { holes }) }] : [];
    }),
  );
}

export function coursesOf<Tags, Fields extends object>(
  features: readonly MapFeature<Tags>[],
  project: Projector,
  describe: Describe<Tags, Fields>,
): (Fields & Shape)[] {
  return features.flatMap(({ properties, geometry }) =>
    linesOf(geometry).flatMap((line) => {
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

export function describeRoad(tags: RoadTags): Omit<CityRoad, keyof Shape> {
  return {
    id: tags.id,
    kind: kindOfRoad(tags),
    name: tags.name,
    ref: tags.ref,
    oneway: flag(Number(tags.oneway)),
    ramp: flag(Number(tags.ramp) || tags.subclass?.endsWith('_link')),
    service: tags.service,
    restricted: flag(!OPEN_ACCESS.has(tags.access)),
    level: levelOf(tags),
  };
}

function kindOfRoad({ class: kind, subclass = '' }: RoadTags): string {
  // The extract calls small streets "minor"; those it gives no closer word for are ordinary ones.
  if (kind === 'minor') return SMALL_STREETS.has(subclass) ? subclass : 'unclassified';
  return (kind === 'path' && subclass) || kind;
}

export function levelOf({ brunnel }: { brunnel?: string }): Level | undefined {
  return brunnel === 'bridge' || brunnel === 'tunnel' ? brunnel : undefined;
}

/** A mark is written only where it is set. */
export function flag(value: unknown): true | undefined {
  return value ? true : undefined;
}
