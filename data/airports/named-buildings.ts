import { type PlanPoint, type Polyline, pointInPolygon } from '../../app/src/core/plan';
import type { SceneFeature } from '../../app/src/scene/contracts/scene-data';
import { guessTypeByName } from '../surroundings/context-buildings';
import type { MappedBuilding } from './mapped-buildings';

/** What is known by hand about a mapped building; `at` is a place inside its outline. */
export type KnownBuilding = {
  at: PlanPoint;
  /** A feature id, or "OSM-" and the number by which other data knows the building. */
  id?: string;
  kind?: string;
  /** Of a car park. */
  type?: string;
  name?: string;
  height?: number;
  base_height?: number;
  status?: string;
  structure?: string;
  /** The building is drawn by something else or is gone. */
  omit?: true;
};

/** Mapped buildings as features: the known ones as the table says, the others as plain buildings. */
export function buildingFeatures(mapped: readonly MappedBuilding[], known: readonly KnownBuilding[]): SceneFeature[] {
  const records = new Map<MappedBuilding, KnownBuilding>();
  for (const record of known) {
    const building = mapped.find(({ points }) => pointInPolygon(points, ...record.at));
    if (!building)
      throw new Error(`No mapped building stands at ${record.at.join(', ')} (${record.name ?? record.id})`);
    records.set(building, record);
  }
  return mapped.flatMap((building) => {
    const { at: _, omit, ...record } = records.get(building) ?? ({ at: building.center } as KnownBuilding);
    if (omit) return [];
    const kind = record.kind ?? 'building';
    return [
      {
        id: `OSM-${building.id}`,
        kind,
        name: building.name,
        center: building.center,
        points: building.points,
        height: building.height ?? estimateHeight(building, kind),
        accuracy: '外形依開放地圖輪廓；高度為估計',
        tags: { building: guessTypeByName(building.name) ?? 'yes' }, // without a type it would be drawn without windows
        ...record,
      },
    ];
  });
}

/** What no road leads through; those with parts have passages. */
export const closedBuildings = (features: readonly SceneFeature[]): { points: Polyline }[] =>
  features.flatMap(({ height, points, parts }) => (height && points && !parts ? [{ points }] : []));

/** Metres, by what stands on footprints of that size at an airport: the map gives few heights. */
export function estimateHeight({ area, name }: Pick<MappedBuilding, 'area' | 'name'>, kind: string): number {
  if (kind === 'hangar') return area > 8000 ? 28 : 18;
  if (/航廈|大樓|中心|飯店/.test(name)) return 18;
  if (area > 8000) return 16;
  if (area > 1500) return 12;
  return area > 300 ? 8 : 5;
}
