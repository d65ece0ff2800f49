import type { PlanPoint } from '../../../core/plan';
import {
  type ContextBuilding,
  chooseWindowStyle,
  classifyBuilding,
  facadeSeed,
  getBuildingHeight,
  type RoofMaterial,
  resolveRoofMaterial,
  type WindowStyle,
} from './classes';
import type { FarBuilding } from './far-buildings';
import { type FrontEdge, findBuildingFrontEdge } from './footprints';

type RoofExample = { center: PlanPoint; height: number; id: ContextBuilding['id'] };
/** The front of a building. `base` is the highest ground under the building. */
type FrontExample = FrontEdge & { base: number };
type TypeCount = { count: number; inferred: number };

/** Buildings with a front of this length, in metres, are preferred as examples: they look good in screenshots. */
const PREFERRED_FRONT_M = { min: 8, max: 24 };

type FacadeStatistics = ReturnType<typeof collectFacadeStatistics>;

const STATISTIC_NAMES = [
  'facadePilotRoofSamples',
  'facadePilotWindows',
  'facadePilotSamples',
  'facadePilotBuildings',
  'facadePilotStyles',
] as const satisfies readonly (keyof FacadeStatistics)[];

/**
 * Adds properties to userData: how many facades there are of each kind, and an example of each. Tools use them to take
 * screenshots of facades. The values are computed when they are first read, because this takes 100 ms for a city.
 */
export function defineLazyFacadeStatistics(userData: Record<string, unknown>, buildings: readonly FarBuilding[]): void {
  let statistics: FacadeStatistics | undefined;
  const getStatistics = () => (statistics ??= collectFacadeStatistics(buildings));
  for (const name of STATISTIC_NAMES) Object.defineProperty(userData, name, { get: () => getStatistics()[name] });
}

function collectFacadeStatistics(buildings: readonly FarBuilding[]) {
  const roofExamples: Partial<Record<RoofMaterial, RoofExample>> = {};
  const frontExamples: Partial<Record<WindowStyle, FrontExample>> = {};
  const windowStyleCounts: Partial<Record<WindowStyle, number>> = {};
  const typeCounts: Record<string, TypeCount> = {};

  for (const { building, top } of buildings) {
    const facade = classifyBuilding(building);
    const roof = resolveRoofMaterial(building, facade);
    const style = chooseWindowStyle(building, facade, facadeSeed(building, roof));
    roofExamples[roof] = { center: building.center, height: getBuildingHeight(building), id: building.id };
    windowStyleCounts[style] = (windowStyleCounts[style] ?? 0) + 1;
    const typeCount = (typeCounts[facade.type] ??= { count: 0, inferred: 0 });
    typeCount.count += 1;
    if (facade.basis === 'illustrative-inference') typeCount.inferred += 1;

    const front = findBuildingFrontEdge(building);
    if (!front) continue;
    const isPreferred = front.length > PREFERRED_FRONT_M.min && front.length < PREFERRED_FRONT_M.max;
    if (!frontExamples[style] || isPreferred)
      frontExamples[style] = { ...front, base: top - getBuildingHeight(building) };
  }

  return {
    facadePilotRoofSamples: roofExamples,
    facadePilotWindows: windowStyleCounts,
    facadePilotSamples: frontExamples,
    facadePilotBuildings: buildings.length,
    facadePilotStyles: typeCounts,
  };
}
