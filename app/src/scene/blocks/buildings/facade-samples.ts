import type { PlanPoint } from '../../../core/plan';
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
import { type FrontEdge, findBuildingFrontEdge } from './footprints';

type RoofSample = { center: PlanPoint; height: number; id: ContextBuilding['id'] };
type FrontSample = FrontEdge & { base: number };
type TypeCount = { count: number; inferred: number };

/** A front that fills a picture well. */
const TYPICAL_FRONT_M = { over: 8, under: 24 };

/** Counts the facades of an area and notes an example of each kind, for whoever wants to look at one. */
export function createFacadeSamples() {
  const roofs: Partial<Record<RoofMaterial, RoofSample>> = {};
  const windows: Partial<Record<WindowStyle, number>> = {};
  const fronts: Partial<Record<WindowStyle, FrontSample>> = {};
  const types: Record<string, TypeCount> = {};
  let count = 0;

  /** `base` is the highest ground under the building. */
  function add(building: ContextBuilding, base: number): void {
    const facade = classifyBuilding(building);
    const roof = resolveRoofMaterial(building, facade);
    const style = chooseWindowStyle(building, facade, facadeSeed(building, roof));
    count += 1;
    roofs[roof] = { center: building.center, height: buildingHeight(building), id: building.id };
    windows[style] = (windows[style] ?? 0) + 1;
    const type = (types[facade.type] ??= { count: 0, inferred: 0 });
    type.count += 1;
    if (facade.basis === 'illustrative-inference') type.inferred += 1;

    const front = findBuildingFrontEdge(building);
    if (!front) return;
    const isTypical = front.length > TYPICAL_FRONT_M.over && front.length < TYPICAL_FRONT_M.under;
    if (!fronts[style] || isTypical) fronts[style] = { ...front, base };
  }

  return {
    add,
    userData: (bounds: readonly number[]) => ({
      facadePilotRoofSamples: roofs,
      facadePilotWindows: windows,
      facadePilotSamples: fronts,
      facadePilotBounds: bounds,
      facadePilotBuildings: count,
      facadePilotStyles: types,
    }),
  };
}
