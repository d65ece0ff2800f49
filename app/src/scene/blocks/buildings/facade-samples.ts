import type { PlanBounds, PlanPoint } from '../../../core/plan';
import {
  buildingHeight,
  type ContextBuilding,
  chooseWindowStyle,
  classifyBuilding,
  facadeSeed,
  type RoofMaterial,
  resolveRoofMaterial,
  type WindowStyle,
} from './classes';
import type { FarBuilding } from './far-buildings';
import { type FrontEdge, findBuildingFrontEdge } from './footprints';

type RoofSample = { center: PlanPoint; height: number; id: ContextBuilding['id'] };
/** `base` is the highest ground under the building. */
type FrontSample = FrontEdge & { base: number };
type TypeCount = { count: number; inferred: number };

/** A front that fills a picture well. */
const TYPICAL_FRONT_M = { over: 8, under: 24 };

type FacadeSamples = ReturnType<typeof countFacades>;

const NAMES = [
  'facadePilotRoofSamples',
  'facadePilotWindows',
  'facadePilotSamples',
  'facadePilotBuildings',
  'facadePilotStyles',
] as const satisfies readonly (keyof FacadeSamples)[];

/**
 * Offers the number of an area's facades and an example of each kind, for whoever wants to look at one. They are
 * counted when somebody asks: a city's would hold its start up for 100 ms.
 */
export function offerFacadeSamples(
  userData: Record<string, unknown>,
  buildings: readonly FarBuilding[],
  bounds: PlanBounds,
): void {
  let samples: FacadeSamples | undefined;
  const ask = () => (samples ??= countFacades(buildings));
  for (const name of NAMES) Object.defineProperty(userData, name, { get: () => ask()[name] });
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
    roofs[roof] = { center: building.center, height: buildingHeight(building), id: building.id };
    windows[style] = (windows[style] ?? 0) + 1;
    const type = (types[facade.type] ??= { count: 0, inferred: 0 });
    type.count += 1;
    if (facade.basis === 'illustrative-inference') type.inferred += 1;

    const front = findBuildingFrontEdge(building);
    if (!front) continue;
    const isTypical = front.length > TYPICAL_FRONT_M.over && front.length < TYPICAL_FRONT_M.under;
    if (!fronts[style] || isTypical) fronts[style] = { ...front, base: top - buildingHeight(building) };
  }

  return {
    facadePilotRoofSamples: roofs,
    facadePilotWindows: windows,
    facadePilotSamples: fronts,
    facadePilotBuildings: buildings.length,
    facadePilotStyles: types,
  };
}
