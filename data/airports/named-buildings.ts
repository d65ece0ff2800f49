import { type PlanPoint, type Polyline, pointInPolygon } from '../../app/src/core/plan';
import type { SceneFeature } from '../../app/src/scene/contracts/scene-data';
import { guessTypeByName } from '../surroundings/context-buildings';
import type { MappedBuilding } from './mapped-buildings';

/** Facts about a mapped building that were collected by hand. `at` is a point inside its outline. */
export type KnownBuilding = {
  at: PlanPoint;
  /** The feature's id. Defaults to "OSM-" and the id of the mapped building. */
  id?: string;
  kind?: string;
  /** Type of a car park, such as "multi-storey". */
  type?: string;
  name?: string;
  height?: number;
  base_height?: number;
  status?: string;
  structure?: string;
  /** Leaves the building out, because another model includes it or because it no longer exists. */
  omit?: true;
};

/** Returns the mapped buildings as features. The facts in `known` replace estimates. */
export function createBuildingFeatures(
  mapped: readonly MappedBuilding[],
  known: readonly KnownBuilding[],
): SceneFeature[] {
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
        // buildings without a type would be drawn without windows
        tags: { building: guessTypeByName(building.name) ?? 'yes' },
        ...record,
      },
    ];
  });
}

/** Returns the buildings that block roads. Buildings with `parts` don't, because they have passages. */
export const selectBuildingsBlockingRoads = (features: readonly SceneFeature[]): { points: Polyline }[] =>
  features.flatMap(({ height, points, parts }) => (height && points && !parts ? [{ points }] : []));

/** Estimates a building's height in metres from its kind, name and footprint, because the map has few heights. */
export function estimateHeight({ area, name }: Pick<MappedBuilding, 'area' | 'name'>, kind: string): number {
  if (kind === 'hangar') return area > 8000 ? 28 : 18;
  if (/航廈|大樓|中心|飯店/.test(name)) return 18;
  if (area > 8000) return 16;
  if (area > 1500) return 12;
  return area > 300 ? 8 : 5;
}
