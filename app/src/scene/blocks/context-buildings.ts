// Not built yet: mapped buildings around an airport.
import { Group, type Object3D } from 'three';
import type { PlanPoint } from '../scene-data';
import type { ContextBuilding } from './building-classes';
import type { CityLightingState } from './city-lighting';

/**
 * Puts one empty group under the parent and returns it as the handle through which a caller
 * reaches selection, night mode and lighting. The map starts empty and both methods do nothing, so
 * callers can use them without a check. The async variant passes its arguments to the synchronous
 * one, so both give the same result.
 */
export type ContextBuildingOptions = {
  terrainHeight?(x: number, z: number): number;
  softEdges?: boolean;
  edgeOpacity?(center: PlanPoint): number;
  sparseLighting?: boolean;
  exclude?: readonly (readonly PlanPoint[])[];
  unlitAreas?: readonly (readonly PlanPoint[])[];
  selectionId?(building: ContextBuilding): string | null;
  facadePilot?: { bounds: [number, number, number, number]; enabled?: boolean } | null;
};

export type ContextBuildingGroup = Group & {
  selectionGroups: Map<string, Object3D>;
  /** The handle of the drawn windows, for whoever lights them. */
  facadePilot?: unknown;
  night(on: boolean): void;
  lighting(state: CityLightingState): void;
};

export function buildContextBuildings(
  parent: Object3D,
  _buildings: readonly ContextBuilding[],
  _options: ContextBuildingOptions = {},
): ContextBuildingGroup {
  // `Object.assign` returns the `Group` it was given, so the caller holds the very object that
  // hangs under the parent. Each call adds another group.
  const group = Object.assign(new Group(), {
    selectionGroups: new Map<string, Object3D>(),
    night() {},
    lighting() {},
  });
  parent.add(group);
  return group;
}

export type ContextBuildingSteps = {
  yieldControl(): Promise<unknown>;
  onProgress(step: { kind: string; done: number; total: number }): void;
};

/** The same in steps, for a city that takes long to build. */
export async function buildContextBuildingsAsync(
  parent: Object3D,
  buildings: readonly ContextBuilding[],
  options: ContextBuildingOptions,
  _steps: ContextBuildingSteps,
): Promise<ContextBuildingGroup> {
  // Nothing is awaited before this, so the group is already under the parent when the caller
  // receives the promise.
  return buildContextBuildings(parent, buildings, options);
}
