import type { Group, Material, Object3D } from 'three';
import type { ScenarioName } from '../../core/capabilities';
import type { GroundLook } from '../blocks/geometry/ground-look';
import type { LampPost } from '../blocks/lights/lamp-posts';
import type { RoadLampNetwork } from '../blocks/lights/road-lamps';
import type { RoadSegment } from '../blocks/roads/surfaces';
import type { SceneFeature } from './scene-data';
import type { SceneLighting } from './scene-lights';

export type SceneGroupName = 'terrain' | 'airfield' | 'roads' | 'buildings' | 'gates';

export type GroundHeight = (x: number, z: number) => number;

/** The heights of mapped roads. */
export type RoadSurface = {
  roads: readonly RoadSegment[];
  /** On a road, a share `t` of the way from its point i − 1 to its point i. */
  at(road: RoadSegment, i: number, t: number): number;
  /** Of the nearest road close by, or of the terrain where there is none. */
  near(x: number, z: number): number;
};

/** What stands around an airport, once an attachment or the builder has added it. */
export type SceneSurroundings = {
  root: Object3D;
  terrain?: { height: GroundHeight };
  data?: unknown;
  features?: SceneFeature[];
  buildingCount?: number;
  roadCount?: number;
  roadLights?: Pick<RoadLampNetwork, 'lamps'> | undefined;
  [member: string]: unknown;
};

export type StaticBatches = {
  /** Boxes that were replaced. */
  meshes: number;
  /** Instanced meshes that took their place. */
  draws: number;
  savedDraws: number;
};

/** What every airport builder returns, and all that the scene runtime knows of an airport. */
export type SceneModel = SceneLighting & {
  root: Group;
  groups: Record<SceneGroupName, Group> & { aircraft?: Group; bus?: Group };
  features: Map<string, Object3D>;
  selectables: Object3D[];
  materials: Record<string, Material>;
  planned?: Object3D[];
  scenario(name: ScenarioName): void;
  update?(dt: number): void;
  terrainHeight?: GroundHeight;
  dispose?(): void;
  cityLandmarkFeatures?: SceneFeature[];
  passengerBridges?: { count: number; update(dt: number): void; dispose?(): void };
  perimeterWall?: { root: Object3D; plan: unknown; dispose(): void };
  surroundings?: SceneSurroundings;
  city?: SceneSurroundings & {
    streetLights?: Pick<RoadLampNetwork, 'lamps'>;
    landmarks?: { features: SceneFeature[] };
  };
  roadSurface?: RoadSurface;
  /** What all ground surfaces share; surfaces that are added later wear it, too. */
  groundLook?: GroundLook;
  t1BusStation?: { station: Object3D; heightAt: GroundHeight } | null;
  staticBatches?: StaticBatches;
  parkingLighting?: { lamps: readonly LampPost[] };
  airportLighting?: unknown;
  highwayLighting?: { lamps: readonly unknown[]; roadCount: number };
  coreContextFacade?: unknown;
  /** The lamp networks attached so far; later ones leave room for them. */
  contextReviewLights?: Pick<RoadLampNetwork, 'lamps'>[];
};

/** The first that exists: the city's terrain, the surroundings' terrain, the airport's own; else sea level. */
export function terrainHeightAt(model: SceneModel, x: number, z: number): number {
  const terrain = model.city?.terrain ?? model.surroundings?.terrain;
  return terrain ? terrain.height(x, z) : (model.terrainHeight?.(x, z) ?? 0);
}

/** The name under which a feature is shown: that of its model where it has one of its own. Most mapped buildings have none. */
export function featureDisplayName(model: Pick<SceneModel, 'features'>, feature: SceneFeature): string {
  return visualDescription(model, feature.id)?.name || feature.name || '未命名建築';
}

/** What a builder says of the object that it made for a feature, in place of the feature's own words. */
export type VisualDescription = Pick<SceneFeature, 'name' | 'height' | 'height_status' | 'architecture' | 'accuracy'>;

export function visualDescription(model: Pick<SceneModel, 'features'>, id: string): VisualDescription | undefined {
  return model.features.get(id)?.userData['visualDescription'] as VisualDescription | undefined;
}
