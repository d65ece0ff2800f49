import type { PlanBounds, PlanPoint } from '../../../core/plan';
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

type RoofSample = { center: PlanPoint; height: number; id: ContextBuilding['id'] };
/** The front of a building. `base` is the highest ground under the building. */
type FrontSample = FrontEdge & { base: number };
type TypeCount = { count: number; inferred: number };

/** Length of a front that fits well into a picture. */
const TYPICAL_FRONT_M = { min: 8, max: 24 };

type FacadeSamples = ReturnType<typeof countFacades>;

const SAMPLE_NAMES = [
  'facadePilotRoofSamples',
  'facadePilotWindows',
  'facadePilotSamples',
  'facadePilotBuildings',
  'facadePilotStyles',
] as const satisfies readonly (keyof FacadeSamples)[];

/**
 * Defines properties in userData with the number of an area's facades and an example of each kind, for tools that take
 * pictures of them. They are computed when they are first read, because this takes 100 ms for a city.
 */
export function defineFacadeSamples(
  userData: Record<string, unknown>,
  buildings: readonly FarBuilding[],
  bounds: PlanBounds,
): void {
  let samples: FacadeSamples | undefined;
  const getSamples = () => (samples ??= countFacades(buildings));
  for (const name of SAMPLE_NAMES) Object.defineProperty(userData, name, { get: () => getSamples()[name] });
  userData['facadePilotBounds'] = bounds;
}

function countFacades(buildings: readonly FarBuilding[]) {
  const roofs: Partial<Record<RoofMaterial, RoofSample>> = {};
  const windows: Partial<Record<WindowStyle, number>> = {};
  const fronts: Partial<Record<WindowStyle, FrontSample>> = {};
  const types: Record<string, TypeCount> = {};

  for (const { building, top } of buildings) {
    const facade = classifyBuilding(building);
    const roof = resolveRoofMaterial(building, facade);
    const style = chooseWindowStyle(building, facade, facadeSeed(building, roof));
    roofs[roof] = { center: building.center, height: getBuildingHeight(building), id: building.id };
    windows[style] = (windows[style] ?? 0) + 1;
    const type = (types[facade.type] ??= { count: 0, inferred: 0 });
    type.count += 1;
    if (facade.basis === 'illustrative-inference') type.inferred += 1;

    const front = findBuildingFrontEdge(building);
    if (!front) continue;
    const isTypical = front.length > TYPICAL_FRONT_M.min && front.length < TYPICAL_FRONT_M.max;
    if (!fronts[style] || isTypical) fronts[style] = { ...front, base: top - getBuildingHeight(building) };
  }

  return {
    facadePilotRoofSamples: roofs,
    facadePilotWindows: windows,
    facadePilotSamples: fronts,
    facadePilotBuildings: buildings.length,
    facadePilotStyles: types,
  };
}
